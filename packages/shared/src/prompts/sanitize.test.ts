import { expect, test } from 'vitest';
import { escapePromptXmlAttr, redactPromptUrlCredentials, sanitizePromptBody, sanitizePromptLine } from './sanitize.ts';

test('a value can neither close its block nor start a new line', () => {
  expect(sanitizePromptLine('a\nb\u0000 < / SOURCES\t>x</other>', ['sources'])).toBe('ab &lt;/sources&gt;x</other>');
  expect(sanitizePromptBody('a\r\n\tb\u0007</s.x></sax>', ['s.x'])).toBe('a\r\n\tb&lt;/s.x&gt;</sax>');
});

test('attribute values are escaped once', () => {
  expect(escapePromptXmlAttr('"a" & <b>\n')).toBe('&quot;a&quot; &amp; &lt;b&gt;');
});

test.each([
  ['origin HTTPS://u:tok@h.example/r.git', 'origin HTTPS://***@h.example/r.git'],
  ['git+ssh://git@a/b https://x:y@c/d', 'git+ssh://***@a/b https://***@c/d'],
  ['https://h.example/a@b mail me@x.y', 'https://h.example/a@b mail me@x.y'],
])('credentials of %s are hidden', (value, expected) => {
  expect(redactPromptUrlCredentials(value)).toBe(expected);
});
