/*
 * Tests the PowerShell checks without a real PowerShell: a small Node script named `pwsh` is put
 * first on the PATH and prints prepared syntax trees. The trees are looked up by the exact command
 * text, and a text without one is answered with the parse error 'bad'. Setup has to finish before
 * the first probe, because the program found is kept for the whole process. The last test passes
 * the same texts through the bash check, which must agree before a command may run.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { initBashParser } from './bash-validator/parser.ts';
import { isPowerShellAvailable, setPowerShellValidatorRoot } from './powershell-parser.ts';
import {
  extractPowerShellReadTarget,
  looksLikePowerShell,
  validatePowerShellCommand,
  validatePowerShellWriteCommand,
} from './powershell-validator.ts';
import { getBashRejectionReason } from './rejection-guidance.ts';

/**
 * Open like the parser's own node type, so a tree may leave out fields that no check here depends
 * on.
 */
type Tree = Record<string, unknown> & { Type: string };

/** Trees as the parser script prints them, for the fields that matter. */
const word = (Value: string): Tree => ({ Type: 'StringConstantExpressionAst', Text: Value, Value });
const variable = (name: string): Tree => ({ Type: 'VariableExpressionAst', Text: `$${name}`, VariablePath: name });
/**
 * `Argument` is filled only for the colon form, `-Path:a.txt`. In `-Path a.txt` the value is a
 * separate element that follows the parameter.
 */
const parameter = (name: string, Argument?: Tree): Tree => ({
  Type: 'CommandParameterAst',
  Text: `-${name}`,
  ParameterName: name,
  Argument: Argument ?? null,
});
/**
 * Strings are shorthand: '-Raw' becomes a parameter node, 'a.txt' a word, and ready-made nodes
 * stay as they are. `more` is spread last so that it can replace the empty redirections.
 */
const command = (elements: (string | Tree)[], more: object = {}): Tree => ({
  Type: 'CommandAst',
  CommandElements: elements.map((item) => {
    if (typeof item !== 'string') return item;
    return item.startsWith('-') ? parameter(item.slice(1)) : word(item);
  }),
  InvocationOperator: 'Unknown',
  Redirections: [],
  ...more,
});
/**
 * Wraps a bare expression, such as a quoted text at the head of a pipeline, which is not a
 * command.
 */
const value = (Expression: Tree): Tree => ({ Type: 'CommandExpressionAst', Expression, Redirections: [] });
const pipeline = (...PipelineElements: Tree[]): Tree => ({ Type: 'PipelineAst', PipelineElements, Background: false });
/**
 * PowerShell puts statements outside any named block into the end block, so the others are null.
 */
const script = (...Statements: Tree[]): Tree => ({
  Type: 'ScriptBlockAst',
  ParamBlock: null,
  BeginBlock: null,
  ProcessBlock: null,
  EndBlock: { Type: 'NamedBlockAst', Statements },
});
/**
 * Returns only the field, to be spread over a command or an expression.
 */
const toFile = (target: string): object => ({
  Redirections: [{ Type: 'FileRedirectionAst', Location: { Type: 'StringConstantExpressionAst', Text: target } }],
});

const read = command(['Get-Content', 'a.txt']);
/**
 * Each key must equal the text that reaches the parser. For a command wrapped in `pwsh -Command
 * "…"` that is the inner text, so those tests also prove the unwrapping.
 */
const trees: Record<string, Tree> = {
  'Get-Content a.txt | Sort-Object': script(pipeline(read, command(['Sort-Object']))),
  'Get-Content a.txt > $NULL': script(pipeline(command(['Get-Content', 'a.txt'], toFile('$NULL')))),
  'Get-Content a.txt > b.txt': script(pipeline(command(['Get-Content', 'a.txt'], toFile('b.txt')))),
  "'x' > b.txt": script(pipeline({ ...value(word('x')), ...toFile('b.txt') })),
  'Remove-Item x': script(pipeline(command(['Remove-Item', 'x']))),
  'Get-Content (Remove-Item x)': script(
    pipeline(
      command(['Get-Content', { Type: 'ParenExpressionAst', Pipeline: pipeline(command(['Remove-Item', 'x'])) }]),
    ),
  ),
  "[IO.File]::Delete('x')": script(
    pipeline(value({ Type: 'InvokeMemberExpressionAst', Text: 'call', Member: word('Delete') })),
  ),
  '$a = 1': script({ Type: 'AssignmentStatementAst' }),
  'Get-Content a.txt | Out-File plan.md': script(pipeline(read, command(['Out-File', 'plan.md']))),
  "'some text' | Set-Content -Path out.md": script(
    pipeline(value(word('some text')), command(['Set-Content', '-Path', 'out.md'])),
  ),
  "'reboot' | Out-File plan.md": script(pipeline(value(word('reboot')), command(['Out-File', 'plan.md']))),
  'Get-Content a.txt | Out-File -Encoding utf8 plan.md': script(
    pipeline(read, command(['Out-File', '-Encoding', 'utf8', 'plan.md'])),
  ),
  'Get-Content a.txt | Out-File -Append Env:x': script(pipeline(read, command(['Out-File', '-Append', 'Env:x']))),
  'Get-Content a.txt | Out-File -FilePath a -Path b': script(
    pipeline(read, command(['Out-File', '-FilePath', 'a', '-Path', 'b'])),
  ),
  'Get-Content a.txt | Out-File $x': script(pipeline(read, command(['Out-File', variable('x')]))),
  "Get-Content 'a.txt'": script(pipeline(read)),
  'Get-Content -Raw a.txt': script(pipeline(command(['Get-Content', '-Raw', 'a.txt']))),
  'Get-Content -Path:a.txt': script(pipeline(command(['Get-Content', parameter('Path', word('a.txt'))]))),
  'find . -delete | Out-File plan.md': script(
    pipeline(command(['find', '.', '-delete']), command(['Out-File', 'plan.md'])),
  ),
  // PowerShell takes typographic quotes for quotes, bash does not.
  'Get-Content “; id; ”': script(pipeline(command(['Get-Content', '; id; ']))),
};

/**
 * `find` is listed so that the refusal of `find . -delete` below cannot come from an unknown name.
 */
const patterns = ['^Get-Content\\b', '^Sort-Object\\b', '^find\\b'].map((source) => ({
  regex: new RegExp(source),
  source,
}));
const folder = mkdtempSync(join(tmpdir(), 'pwsh-'));

beforeAll(async () => {
  await initBashParser();
  writeFileSync(join(folder, 'trees.json'), JSON.stringify(trees));
  // Called without `-File` it prints nothing and exits with 0, which is enough for the probe. With
  // it, the last argument is the command, as `runParser` puts it there. An unknown text still
  // reports success, with an empty tree, so that the parse errors are what gets judged.
  const program = `#!${process.execPath}
const trees = JSON.parse(require('fs').readFileSync(${JSON.stringify(join(folder, 'trees.json'))}, 'utf8'));
const ast = trees[process.argv.at(-1)];
if (process.argv.includes('-File')) {
  console.log(JSON.stringify(ast ? { success: true, ast } : { success: true, ast: {}, parseErrors: [{ Message: 'bad' }] }));
}
`;
  // The mode makes the script executable; without that the shell could not start it.
  writeFileSync(join(folder, 'pwsh'), program, { mode: 0o755 });
  // In front, so that this `pwsh` wins over an installed one.
  process.env.PATH = `${folder}${delimiter}${process.env.PATH}`;
  // Without a root `runParser` throws before it starts anything. The .ps1 file itself need not
  // exist, since the script never opens it.
  setPowerShellValidatorRoot(folder);
});
afterAll(() => rmSync(folder, { recursive: true }));

// Also sets the program for later tests: until a probe has succeeded, `parsePowerShell` answers
// that PowerShell is not available.
test('finds the installed PowerShell', () => {
  expect(isPowerShellAvailable()).toBe(true);
});

// A redirection to `$NULL` creates no file and passes in any case of letters. A command nested in
// parentheses is judged by itself and named in the reason.
test.each([
  ['Get-Content a.txt | Sort-Object', undefined],
  ['Get-Content a.txt > $NULL', undefined],
  ['Get-Content a.txt > b.txt', { type: 'redirect', target: 'b.txt' }],
  ["'x' > b.txt", { type: 'redirect', target: 'b.txt' }],
  ['Remove-Item x', { type: 'unsafe_command', explanation: 'Cmdlet "Remove-Item" can modify system state' }],
  ['Get-Content (Remove-Item x)', { type: 'unsafe_command', command: 'Remove-Item x' }],
  ["[IO.File]::Delete('x')", { type: 'invoke_expression' }],
  ['$a = 1', { type: 'assignment' }],
  ['Get-Content "', { type: 'parse_error', error: 'bad' }],
])('judges %j', (text, reason) => {
  // `toMatchObject` compares only the fields given, so a row can state just the part of the reason
  // it is about.
  expect(validatePowerShellCommand(text, patterns)).toMatchObject(
    reason ? { allowed: false, reason } : { allowed: true },
  );
});

// The target may stand alone, follow `-Path`, or come after another parameter's value: in
// `-Encoding utf8 plan.md`, utf8 belongs to the encoding.
test.each([
  ['Get-Content a.txt | Out-File plan.md', 'plan.md'],
  ["'some text' | Set-Content -Path out.md", 'out.md'],
  ['Get-Content a.txt | Out-File -Encoding utf8 plan.md', 'plan.md'],
  ['pwsh -NoProfile -Command "Get-Content a.txt | Out-File plan.md"', 'plan.md'],
])('names the target of %j', (text, target) => {
  expect(validatePowerShellWriteCommand(text, patterns)).toEqual({ allowed: true, targetPaths: [target] });
});

// `Env:x` names an environment variable, not a file, and `-FilePath a -Path b` gives two targets.
// In bash a quoted first word is a command name, so `'reboot'` would run a program there.
test.each([
  ['Get-Content a.txt | Out-File -Append Env:x', 'Writer target must be one unambiguous static path'],
  ['Get-Content a.txt | Out-File -FilePath a -Path b', 'Writer target must be one unambiguous static path'],
  ['Get-Content a.txt | Out-File $x', 'Variable expansion'],
  ['Remove-Item x', 'Command is not in the read-only allowlist'],
  ['pwsh -Command "find . -delete | Out-File plan.md"', 'a command that is not read-only'],
  // Bash would run these before PowerShell reads anything.
  ["'reboot' | Out-File plan.md", 'Command is not in the read-only allowlist'],
  ['pwsh -Command "Get-Content $(id) | Out-File plan.md"', 'The shell would change the command'],
])('refuses to write for %j', (text, reason) => {
  const result = validatePowerShellWriteCommand(text, patterns);
  // A refused command must not report a target, even where one could be read from it.
  expect(result).toMatchObject({ allowed: false, targetPaths: [] });
  expect(result.reason).toContain(reason);
});

// Undefined means that no target could be named, not that the command is refused: `-Raw` only
// reads, yet gives none. A NUL byte must not lead to an exception, though Node throws when one is
// in a spawn argument.
test.each([
  [`powershell -NoProfile -Command "Get-Content 'a.txt'"`, 'a.txt'],
  ['Get-Content -Path:a.txt', 'a.txt'],
  ['Get-Content -Raw a.txt', undefined],
  ['Remove-Item x', undefined],
  ['Get-Content a\0b', undefined],
  [`powershell -ExecutionPolicy Bypass -Command "Get-Content 'a.txt'"`, undefined],
])('reads the target of %j', (text, target) => {
  expect(extractPowerShellReadTarget(text)).toBe(target);
});

// Only a guess: the second row is a bash test, but `-gt` is an operator in both languages and it
// counts as PowerShell.
test.each([
  ['ls | Select-Object Name', true],
  ['[ "$n" -gt 1 ]', true],
  ['gci src', true],
  ['git log --oneline | head', false],
  ["awk '{print $1}' f", false],
])('guesses whether %j is PowerShell: %s', (text, expected) => {
  expect(looksLikePowerShell(text)).toBe(expected);
});

test('a text that reads as harmless PowerShell must be harmless in bash as well', () => {
  const rules = { readOnlyBashPatterns: patterns, blockedCommandHints: [] };
  // Leaves everything but the bash patterns empty, so the verdict rests on them and on how the
  // text is parsed.
  const judge = (text: string) =>
    getBashRejectionReason(text, {
      ...rules,
      blockedTools: new Set(),
      readOnlyMcpPatterns: [],
      readOnlyMcpVerbs: [],
      allowedApiEndpoints: [],
      displayName: 'Explore',
      shortcutHint: 'SHIFT+TAB',
    });
  expect(judge('Get-Content a.txt | Sort-Object')).toBeUndefined();
  // Bash splits at the semicolons and finds three commands; the middle one, `id`, matches no
  // pattern and is the one named.
  expect(judge('Get-Content “; id; ”')).toMatchObject({ type: 'no_safe_pattern', command: 'id' });
});
