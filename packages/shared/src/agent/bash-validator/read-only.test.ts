/*
 * Checks the verdicts built on the parser: which commands pass against a small allowlist, which
 * reason a refused one gets, when a text counts as one plain command, and how letter case matters
 * for text written for PowerShell.
 */
import { beforeAll, expect, test } from 'vitest';
import { initBashParser } from './parser.ts';
import { parseSimpleCommand, validateAsPowerShellInBash, validateBashCommand } from './read-only.ts';

beforeAll(initBashParser);

/**
 * `--help\b` is one of the generic sources that matching ignores, so `rm --help` stays refused
 * although the expression fits it.
 */
const patterns = ['^(?:ls|cat|echo|cd|diff|git log)\\b', '^tree(?: \\S+)*$', '--help\\b'].map((source) => ({
  regex: new RegExp(source),
  source,
}));

// The last two texts hold no command at all, so no reason is found and they pass.
test.each([
  'ls; ls -la src/*.ts',
  'git log -3 && cat a | cat',
  '(cd src && ls) 2>/dev/null',
  'cat < notes.txt 2>&1',
  'echo $((2*3))',
  '',
  '# only a comment',
])('allows %j', (command) => {
  expect(validateBashCommand(command, patterns)).toEqual({ allowed: true });
});

// The third column is a part of the reported reason. `echo a$((1))` is refused because the digits
// join other text, while `$((2*3))` as a whole word passes above.
test.each([
  ['ls && rm x y', 'unsafe_command', 'rm x y'],
  ['rm --help', 'unsafe_command', 'rm --help'],
  // A folder of the project may be named like an allowed command.
  ['ls/run.sh', 'unsafe_command', 'ls/run.sh'],
  ["'tree x/run.sh'", 'unsafe_command', 'tree x/run.sh'],
  ['ls &', 'background_execution', '(&)'],
  ['FOO=1 ls', 'env_assignment', '"FOO=1"'],
  ['ls > out.txt', 'redirect', 'overwrites file contents'],
  ['(echo hi) > f', 'redirect', 'overwrites file contents'],
  ['{ echo hi; } >> f', 'redirect', 'appends to file'],
  ['cat <<< text', 'redirect', 'redirect operator "<<<" modifies file I/O'],
  ['ls 2> $HOME', 'redirect', 'overwrites'],
  ['echo $(whoami)', 'command_expansion', 'found in: $(whoami)'],
  ['echo $(( $(id) ))', 'command_expansion', 'Command substitution'],
  ['echo a$((1))', 'parameter_expansion', 'found in: a$((1))'],
  ['echo "$HOME"', 'parameter_expansion', 'found in: $HOME'],
  ['diff <(ls a) <(ls b)', 'process_substitution', 'Process substitution'],
  ['echo {a,b}', 'parse_error', 'Brace list'],
  ['for i in a; do ls; done', 'parse_error', 'Unsupported shell construct: "for_statement"'],
  ['ls "', 'parse_error', 'unclosed'],
])('refuses %j as %s', (command, type, text) => {
  const result = validateBashCommand(command, patterns);
  expect(result).toMatchObject({ allowed: false, reason: { type } });
  // The expected text is escaped like the serialized reason and loses its outer quotes, so
  // `"FOO=1"` is searched for as `\"FOO=1\"`.
  expect(JSON.stringify(Object.values(result.allowed ? {} : result.reason))).toContain(
    JSON.stringify(text).slice(1, -1),
  );
});

test('gives the words of one plain command only', () => {
  expect(parseSimpleCommand(`git log "-1" 'a b'`)).toEqual(['git', 'log', '-1', 'a b']);
  for (const command of ['ls > x', 'A=1 ls', 'ls &', 'ls | head', 'echo $(id)', 'ls; ls', 'ls "']) {
    expect(parseSimpleCommand(command)).toBeUndefined();
  }
});

// A Verb-Noun name matches in any case together with its options; for other programs only the name
// is lowered, so `Tar -tf` fits the pattern but `-tF` does not.
test.each([
  ['GET-CONTENT -RAW a', true],
  ['Tar -tf a.tar', true],
  // This one runs a program.
  ['tar -tF a.tar', false],
])('of text written for PowerShell, bash may run %j: %s', (command, expected) => {
  const sources = [/^Get-Content(?: -Raw)? a$/, /^tar -tf \S+$/];
  const allowed = sources.map((regex) => ({ regex, source: regex.source }));
  expect(validateAsPowerShellInBash(command, allowed).allowed).toBe(expected);
});
