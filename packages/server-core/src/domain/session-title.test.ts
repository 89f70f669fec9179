import { expect, test } from 'vitest';
import { shouldActivateBrowserOverlay } from './browser-overlay.ts';
import { sanitizeForTitle } from './session-title.ts';

test.each([
  ['[file:/a b.txt]  ', ''],
  ['Fix <edit_request>\nold\n</edit_request> it', 'Fix it'],
  ['a < b <b>c</b>', 'a c'],
  ['1 < 2', '1 < 2'],
  ['[skill:My Space:writer] poem', 'poem'],
  ['[source:mail] new  letters [folder:/x]', 'new letters'],
])('the title text of "%s" is "%s"', (message, title) => {
  expect(sanitizeForTitle(message)).toBe(title);
});

test.each([
  ['browser_tool', { command: 'click @e1' }, true],
  ['mcp__session__browser_tool', { command: ' Navigate https://a.example' }, true],
  ['browser_tool', { command: 'OPEN' }, false],
  ['browser_tool', { command: ' ' }, false],
  ['browser_tool', {}, false],
  ['Bash', { command: 'click' }, false],
])('%s %j takes the browser in hand: %s', (tool, input, expected) => {
  expect(shouldActivateBrowserOverlay(tool, input)).toBe(expected);
});
