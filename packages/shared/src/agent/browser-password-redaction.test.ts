import { expect, test } from 'vitest';
import { splitBatchCommands, tokenizeCommand } from './browser-command-language.ts';
import { keepPasswordEntryLines, redactBrowserPasswordFills } from './browser-password-redaction.ts';

test.each([
  ['fill @e5 "Hello world"', [['fill', '@e5', 'Hello world']]],
  ["fill @e5 Don't do this", [['fill', '@e5', "Don't", 'do', 'this']]],
  ["fill @e5 'Don't do this'", [['fill', '@e5', "Don't do this"]]],
  [
    'fill @e1 "a;b;c"; click @e2;;',
    [
      ['fill', '@e1', 'a;b;c'],
      ['click', '@e2'],
    ],
  ],
  ["screenshot-region --selector div[data-x='a;b']", [['screenshot-region', '--selector', "div[data-x='a;b']"]]],
  ['type x\\;y\\n', [['type', 'x;y\n']]],
  ['""', [['']]],
])('%s is read as its author meant it', (text, commands) => {
  expect(splitBatchCommands(text).map(tokenizeCommand)).toEqual(commands);
});

test('a quote that starts a word must close', () => {
  expect(() => splitBatchCommands('click @e1; fill @e5 "unterminated')).toThrow('unclosed quote');
  expect(() => tokenizeCommand('"abc"def')).toThrow('unclosed quote');
});

const FILLED_E2 = 'Filled password field @e2 (6 characters)';
const TYPED = 'Entered text into a password field (3 characters)';

test.each([
  [
    'fill @e1 alice; fill @e2 secret; click @e3',
    FILLED_E2,
    'fill @e1 alice; fill @e2 [password: 6 characters]; click @e3',
  ],
  ['fill @e2 "p w"', FILLED_E2, 'fill @e2 [password: 3 characters]'],
  ['  FILL  @e2 x ;snapshot', FILLED_E2, '  FILL  @e2 [password: 1 characters] ;snapshot'],
  [['fill', '@e2', 'a', 'b'], FILLED_E2, ['fill', '@e2', '[password: 3 characters]']],
  ['type abc; paste d e', TYPED, 'type [password: 3 characters]; paste [password: 3 characters]'],
  ['fill @e1 alice; type abc', FILLED_E2, undefined],
  ['fill @e2 [password: 6 characters]', FILLED_E2, undefined],
])('of %j no password stays', (command, result, expected) => {
  const redacted = redactBrowserPasswordFills('mcp__session__browser_tool', { command, other: 1 }, result);
  expect(redacted).toEqual(expected && { command: expected, other: 1 });
});

test('a shortened result still leads to the passwords', () => {
  const shortened = keepPasswordEntryLines(`a\n${FILLED_E2}\n${FILLED_E2}\n${TYPED}`, 'short');
  expect(shortened).toBe('short\n\nFilled password field @e2\nEntered text into a password field');
  expect(keepPasswordEntryLines('a', 'short')).toBe('short');
});
