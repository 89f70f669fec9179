/*
 * Checks that invisible control and format characters are written out as escapes, while line
 * breaks, tabs and joined emoji stay.
 */
import { expect, it } from 'vitest';
import { showHiddenCharacters } from './hidden-characters.ts';

it.each([
  ['ls "\u202e\u2066a\u2069"; rm -rf ~', 'ls "\\u{202e}\\u{2066}a\\u{2069}"; rm -rf ~'],
  ['ls\r\b\brm \u{e0041}', 'ls\\u{d}\\u{8}\\u{8}rm \\u{e0041}'],
  ['echo "👩‍💻 שלום 中文"\r\n\tls\n', 'echo "👩‍💻 שלום 中文"\r\n\tls\n'],
])('%j reads as %j', (command, shown) => {
  expect(showHiddenCharacters(command)).toBe(shown);
});
