/*
 * Decides whether a shell command may run as one that only reads and, if not, words the refusal.
 * Text that looks like PowerShell is judged as such when PowerShell is available, and then has to
 * pass as bash as well; other text goes straight to the bash validator. The reasons of both
 * validators are mapped onto one type, `BashRejectionReason`, from which the message is built. For
 * a command that no pattern allows, the message code runs the patterns again through an
 * incremental matcher to see how far the closest one got, and keeps those matchers in a shared
 * cache. That second run only serves the explanation and never allows a command.
 */
import { IREGEX } from 'incr-regex-package';
import { debug } from '../utils/debug.ts';
import {
  type BashValidationReason,
  hasControlCharacters,
  NOT_IN_ALLOWLIST,
  validateAsPowerShellInBash,
  validateBashCommand,
} from './bash-validator/read-only.ts';
import { findRepositoryProgram } from './bash-validator/repository-programs.ts';
import type { CompiledBashPattern, CompiledBlockedCommandHint, MergedPermissionsConfig } from './permissions-types.ts';
import { isPowerShellAvailable } from './powershell-parser.ts';
import {
  looksLikePowerShell,
  type PowerShellValidationReason,
  validatePowerShellCommand,
} from './powershell-validator.ts';

interface RelevantPattern {
  source: string;
  comment?: string | undefined;
}

interface PatternMismatchAnalysis {
  matchedPrefix: string;
  /** How many leading characters of the command the closest pattern accepted. */
  failedAtPosition: number;
  /**
   * Empty when the command ends where the pattern wanted more, as with `git` alone against
   * `^git\s+log`.
   */
  failedToken: string;
  bestMatchPattern: RelevantPattern;
  suggestion?: string | undefined;
}

/** Why a shell command may not run in Explore. */
export type BashRejectionReason =
  | { type: 'control_char'; char: string; explanation: string }
  | { type: 'parse_error'; error: string }
  | { type: 'dangerous_operator'; operator: string; operatorType: 'chain' | 'redirect'; explanation: string }
  | { type: 'dangerous_substitution'; pattern: string; explanation: string }
  | { type: 'no_safe_pattern'; command: string; explanation: string }
  | { type: 'repository_program'; explanation: string };

/** Nothing when the command only reads where the shell stands: it then runs unasked in every mode. */
export function getShellRejection(
  command: string,
  rules: MergedPermissionsConfig,
  workingDirectory: string | undefined,
): BashRejectionReason | undefined {
  // The repository is only looked at for a command whose text has passed, so a refusal by text is
  // the one reported.
  return getBashRejectionReason(command, rules) ?? getRepositoryRejection(command, workingDirectory);
}

/** Nothing unless a repository makes a git command, however harmless by its text, start a program. */
export function getRepositoryRejection(
  command: string,
  workingDirectory = process.cwd(),
): BashRejectionReason | undefined {
  // An undefined directory, which `getShellRejection` may hand on, becomes that of the process
  // through the parameter's default.
  const explanation = findRepositoryProgram(command, workingDirectory);
  return explanation === undefined ? undefined : { type: 'repository_program', explanation };
}

/** Judges the text alone. */
export function getBashRejectionReason(
  command: string,
  rules: MergedPermissionsConfig,
): BashRejectionReason | undefined {
  const trimmed = command.trim();
  // Comes before the text is handed to a parser, so a null byte is reported as such and not as a
  // parse error.
  const controlChar = hasControlCharacters(trimmed);
  if (controlChar) return { type: 'control_char', ...controlChar };

  // The guess from the text comes first, so that PowerShell is not asked about for every command.
  if (looksLikePowerShell(trimmed) && isPowerShellAvailable()) {
    debug('[Mode] Judging as PowerShell:', trimmed);
    const rejection = getPowerShellRejectionReason(trimmed, rules);
    // Three outcomes: a reason is final, undefined means that it passed as PowerShell and still
    // has to pass as bash, and "unavailable" goes on to the plain bash check below.
    if (rejection !== 'unavailable') return rejection ?? getRejectionInBash(command, rules);
  }
  // Elsewhere a text like `copy a b` is simply left to the bash check.
  if (process.platform === 'win32' && looksLikeCmdBuiltin(trimmed)) {
    return {
      type: 'parse_error',
      error:
        'Windows CMD syntax (if/for/set/copy/move) is not supported in Explore mode. Use PowerShell equivalents or bash commands instead.',
    };
  }
  // Whole, since bash takes some characters as words that trimming removes: "\u00a0# x; rm f" is no comment.
  for (const text of getBashReadings(command)) {
    // Every reading has to pass. On Windows the rewritten one is judged first, so its reason is
    // reported when both would fail.
    const result = validateBashCommand(text, rules.readOnlyBashPatterns);
    if (!result.allowed) return describeBashReason(result.reason);
  }
  debug('[Mode] Read-only command:', trimmed);
  return undefined;
}

/** On Windows also what was meant: paths keep their backslashes. Bash gets the text as it is, so that has to pass too. */
function getBashReadings(command: string): string[] {
  return process.platform === 'win32' ? [normalizeWindowsPathsForBashParser(command), command] : [command];
}

/** However a text reads as PowerShell, the Bash tool gives it to bash. */
function getRejectionInBash(command: string, rules: MergedPermissionsConfig): BashRejectionReason | undefined {
  const result = validateAsPowerShellInBash(command, rules.readOnlyBashPatterns);
  return result.allowed ? undefined : describeBashReason(result.reason);
}

/**
 * There is no default case, so under strict null checks the compiler reports a new reason type
 * that has not been mapped.
 */
function describeBashReason(reason: BashValidationReason): BashRejectionReason {
  switch (reason.type) {
    case 'parse_error':
      return reason;
    case 'redirect':
      return operatorRejection(reason.op, 'redirect', reason.explanation);
    case 'background_execution':
      return operatorRejection('&', 'chain', reason.explanation);
    case 'command_expansion':
      return substitutionRejection('$()', reason.explanation);
    case 'process_substitution':
      return substitutionRejection('<() or >()', reason.explanation);
    case 'parameter_expansion':
      return substitutionRejection(`\${} / $VAR`, reason.explanation);
    case 'env_assignment':
      return substitutionRejection('VAR=value', reason.explanation);
    case 'unsafe_command':
      return { type: 'no_safe_pattern', command: reason.command, explanation: reason.explanation };
  }
}

/** Judges the command as PowerShell; "unavailable" when there is no PowerShell to do it. */
function getPowerShellRejectionReason(
  command: string,
  rules: MergedPermissionsConfig,
): BashRejectionReason | 'unavailable' | undefined {
  const result = validatePowerShellCommand(command, rules.readOnlyBashPatterns);
  if (result.allowed) {
    debug('[Mode] Read-only PowerShell command:', command);
    return undefined;
  }
  if (result.reason.type === 'powershell_unavailable') {
    debug('[Mode] PowerShell unavailable, falling back to bash validation');
    // A word of its own, because undefined already stands for a command that passed.
    return 'unavailable';
  }
  return describePowerShellReason(result.reason);
}

function describePowerShellReason(
  reason: Exclude<PowerShellValidationReason, { type: 'powershell_unavailable' }>,
): BashRejectionReason {
  switch (reason.type) {
    case 'parse_error':
      return reason;
    case 'redirect':
      // The reason does not carry the operator, so `>>` is shown as `>` too.
      return operatorRejection('>', 'redirect', reason.explanation);
    case 'assignment':
      return operatorRejection('=', 'chain', reason.explanation);
    case 'background_execution':
      return operatorRejection('&', 'chain', reason.explanation);
    case 'subexpression':
      return substitutionRejection('$()', reason.explanation);
    case 'script_block':
      return substitutionRejection('{ }', reason.explanation);
    case 'invoke_expression':
      return substitutionRejection('Invoke-Expression', reason.explanation);
    case 'dot_sourcing':
      return substitutionRejection('. (dot-sourcing)', reason.explanation);
    case 'unsafe_command':
      return { type: 'no_safe_pattern', command: reason.command, explanation: reason.explanation };
  }
}

function operatorRejection(
  operator: string,
  operatorType: 'chain' | 'redirect',
  explanation: string,
): BashRejectionReason {
  return { type: 'dangerous_operator', operator, operatorType, explanation };
}

function substitutionRejection(pattern: string, explanation: string): BashRejectionReason {
  return { type: 'dangerous_substitution', pattern, explanation };
}

/**
 * Only the start of the text is tested, and what follows the name has to fit: `set X=1` and `for
 * /f` match, while `set -e` and `for x in` are left to bash.
 */
function looksLikeCmdBuiltin(command: string): boolean {
  return /^(?:if\s+(?:not\s+)?exist\b|for\s+\/[a-z]\b|set\s+\w+=\w|(?:copy|move|ren|rename|del|erase|rd|rmdir|md|assoc|ftype)\s\w)/i.test(
    command,
  );
}

/** Bash takes a backslash as an escape: drive paths get forward slashes, and a folder's last one no longer escapes the quote. */
export function normalizeWindowsPathsForBashParser(command: string): string {
  let result = '';
  let rest = command;
  // Moves the matched part from `rest` to `result`, changed if asked. Each pattern must start with
  // `^`, since the same number of characters is cut off the front of `rest`. An empty match counts
  // as none, so a true result means progress.
  const copy = (pattern: RegExp, change = (text: string) => text): boolean => {
    const part = pattern.exec(rest)?.[0];
    if (!part) return false;
    result += change(part);
    rest = rest.slice(part.length);
    return true;
  };
  while (rest) {
    // Bash keeps backslashes in single quotes as they are, so this part is copied unchanged, up to
    // the end of the text if the quote is never closed.
    if (copy(/^'[^']*(?:'|$)/)) continue;
    if (copy(/^"/)) {
      while (rest && !copy(/^"/)) {
        // Reads `\"` as a folder's last backslash plus the closing quote: `"C:\my dir\" x` becomes
        // `"C:\my dir/" x`. The string ends here, hence the `break`.
        if (copy(/^\\"/, () => '/"')) break;
        // Pairs are taken together, so that in `"a\\"` the second backslash is not read with the
        // quote; the result is `"a//"`. Other escapes stay, and the last step takes plain text or
        // a single backslash at the very end.
        if (!copy(/^\\\\/, () => '//') && !copy(/^\\./s)) copy(/^[^"\\]+|^\\/);
      }
      continue;
    }
    // An unquoted path ends at white space or a shell operator, so in `type C:\a|more` only `C:\a`
    // changes. If no path starts here, one character is copied, line breaks included, which keeps
    // the loop moving.
    if (!copy(/^[a-z]:\\[^\s|&;()<>]*/i, (path) => path.replaceAll('\\', '/'))) copy(/^./s);
  }
  return result;
}

function firstWord(text: string): string {
  return text.trim().split(/\s+/)[0] ?? '';
}

/**
 * Searches the pattern sources for the command's first word, so a short name can also turn up
 * inside a longer one, as `go` does in `cargo`. An empty word would match every source and is sent
 * back early.
 */
function findRelevantPatterns(command: string, patterns: readonly CompiledBashPattern[]): RelevantPattern[] {
  const word = firstWord(command).toLowerCase();
  if (!word) return [];
  return patterns
    .filter(({ source }) => source.toLowerCase().includes(word))
    .slice(0, 3)
    .map(({ source, comment }) => ({ source, comment }));
}

function findBlockedCommandHint(
  command: string,
  rules: MergedPermissionsConfig,
): CompiledBlockedCommandHint | undefined {
  // `/bin/sed` is looked up as `sed`. The name is in lower case here, so a hint whose `command`
  // has capitals is not found.
  const name = firstWord(command).toLowerCase().split('/').at(-1);
  // The first hint for the name wins, unless its exception matches the command.
  return rules.blockedCommandHints.find((hint) => hint.command === name && !hint.whenNotMatchingRegex?.test(command));
}

/** Matchers are slow to build; null for a pattern that the library does not take. */
const matchers = new WeakMap<CompiledBashPattern, IREGEX | null>();

function getMatcher(pattern: CompiledBashPattern): IREGEX | null {
  let matcher = matchers.get(pattern);
  if (matcher === undefined) {
    try {
      // A leading `^`, a final `$` and each `\b` are removed: `^git\b` is built as `git`. The
      // matcher can therefore accept more than the real pattern, which is tolerable only because
      // it does no more than explain.
      matcher = new IREGEX(pattern.source.replace(/^\^/, '').replace(/\$$/, '').replaceAll('\\b', ''));
      matcher.reset();
    } catch {
      matcher = null;
    }
    matchers.set(pattern, matcher);
  }
  return matcher;
}

function acceptedPrefix(pattern: CompiledBashPattern, command: string): { count: number; prefix: string } {
  const matcher = getMatcher(pattern);
  if (!matcher) return { count: 0, prefix: '' };
  // The matcher is shared between calls and keeps its progress, so it has to start afresh for each
  // command.
  matcher.reset();
  const [, count, prefix] = matcher.matchStr(command);
  return { count, prefix: prefix || command.slice(0, count) };
}

function analyzePatternMismatch(
  command: string,
  patterns: readonly CompiledBashPattern[],
): PatternMismatchAnalysis | undefined {
  const trimmed = command.trim();
  let best = { count: 0, prefix: '' };
  let closest: CompiledBashPattern | undefined;
  for (const pattern of patterns) {
    const accepted = acceptedPrefix(pattern, trimmed);
    // On a tie the earlier pattern stays. Since `best` starts at 0, a pattern that accepted
    // nothing, or has no matcher, never becomes the closest.
    if (accepted.count <= best.count) continue;
    best = accepted;
    closest = pattern;
  }
  if (!closest) return undefined;
  // For `git stat x` with 4 characters accepted, the rest is `stat x` and the token `stat`.
  const failedToken = firstWord(trimmed.slice(best.count));
  return {
    matchedPrefix: best.prefix,
    failedAtPosition: best.count,
    failedToken,
    bestMatchPattern: { source: closest.source, comment: closest.comment },
    suggestion: generateMismatchSuggestion(trimmed, failedToken, closest),
  };
}

const WITH_SUBCOMMANDS = ['git', 'gh', 'docker', 'kubectl', 'npm', 'yarn', 'cargo'];
/**
 * Order matters: the first word that fits is the one suggested.
 */
const COMMON_SUBCOMMANDS = ['status', 'log', 'diff', 'show', 'branch', 'list', 'view', 'get', 'describe'];

function generateMismatchSuggestion(command: string, token: string, pattern: CompiledBashPattern): string | undefined {
  const first = firstWord(command).toLowerCase();
  // A flag stands where the subcommand was expected. The candidate is the first word that is
  // neither a flag nor holds a slash, so `git -C /w log` passes over `/w` and suggests `git log
  // ...`.
  if (WITH_SUBCOMMANDS.includes(first) && token.startsWith('-')) {
    const candidate = command
      .split(/\s+/)
      .slice(1)
      .find((word) => !word.startsWith('-') && !word.includes('/'));
    return candidate
      ? `The pattern expects \`${first} <subcommand>\` directly, but found flag \`${token}\` first. Try running from within the target directory, or use: \`${first} ${candidate} ...\``
      : `The pattern expects a subcommand after \`${first}\`, but found flag \`${token}\`. Run from the target directory or switch to Ask/Execute mode.`;
  }
  if (!pattern.comment || token.startsWith('-')) return undefined;
  const comment = pattern.comment.toLowerCase();
  const typed = token.toLowerCase();
  // Looks for a slip in typing: the pattern's comment must name the word, the first two letters
  // must agree, and the lengths may differ by at most two. With `diff` in the comment, `dif` leads
  // to `diff`.
  const meant = COMMON_SUBCOMMANDS.find(
    (word) =>
      comment.includes(word) &&
      Math.abs(word.length - typed.length) <= 2 &&
      word !== typed &&
      word.slice(0, 2) === typed.slice(0, 2),
  );
  return meant && `Did you mean \`${first} ${meant}\` instead of \`${first} ${token}\`?`;
}

function formatPermissionGuidance({ permissionPaths }: MergedPermissionsConfig): string {
  if (!permissionPaths) return '';
  // Begins with an empty line to set this part off from the cause above it once the caller joins
  // the lines.
  return [
    '',
    'To see what commands are allowed in Explore mode, read:',
    `  • ${permissionPaths.workspacePath}`,
    `  • ${permissionPaths.appDefaultPath}`,
    '',
    'To understand the permission system and how to customize:',
    `  • ${permissionPaths.docsPath}`,
  ].join('\n');
}

/** The refusal that the model reads. */
export function formatBashRejectionMessage(rejection: BashRejectionReason, rules: MergedPermissionsConfig): string {
  const switchHint = `Switch to Ask or Allow All mode (${rules.shortcutHint}) to run it.`;
  switch (rejection.type) {
    case 'control_char':
      return `Bash command blocked: contains "${rejection.char}" character. ${rejection.explanation}. ${switchHint}`;
    case 'repository_program':
      // No full stop is added here, unlike in the case above, so the explanation has to bring its
      // own.
      return `Bash command blocked: ${rejection.explanation} ${switchHint}`;
    case 'dangerous_operator':
      return `Bash command blocked: contains "${rejection.operator}" operator. This ${rejection.explanation}. Run commands separately or switch to Ask mode.`;
    case 'dangerous_substitution':
      return `Bash command blocked: contains ${rejection.pattern} syntax. ${rejection.explanation}. ${switchHint}`;
    case 'parse_error':
      return [
        `Bash command blocked: could not parse command safely (${rejection.error}).`,
        ...(isKnownBashParserTokenizerBug(rejection.error) ? TOKENIZER_BUG_LINES : []),
        '',
        switchHint,
      ].join('\n');
    case 'no_safe_pattern':
      // `rejection.command` is the one command that was refused, which can be a part of the whole
      // text. The hint and the closest pattern are both looked up for that part.
      return [
        `Bash command \`${rejection.command}\` is not in the read-only allowlist.`,
        ...describeHint(findBlockedCommandHint(rejection.command, rules)),
        ...describeCause(rejection, rules),
        formatPermissionGuidance(rules),
        '',
        switchHint,
      ].join('\n');
  }
}

/**
 * Only adds advice to the message; the command stays refused.
 */
function isKnownBashParserTokenizerBug(error: string): boolean {
  return error.toLowerCase().includes('doublequoting');
}

const TOKENIZER_BUG_LINES = [
  '',
  'This looks like a known fault of the bash parser in reading quotes, not necessarily like unsafe intent.',
  'Try using single quotes for regex/text arguments instead of double quotes.',
  'Problematic patterns often involve `$` (and sometimes `)`) inside double-quoted strings.',
  'Example: `rg -n "a|b|$|c" ...` → `rg -n \'a|b|$|c\' ...`',
];

/**
 * Parts that are not set leave no heading behind, and neither does an empty `tryInstead`.
 */
function describeHint(hint: CompiledBlockedCommandHint | undefined): string[] {
  if (!hint) return [];
  return [
    '',
    `Why: ${hint.reason}`,
    ...(hint.context ? [`Context: ${hint.context}`] : []),
    ...(hint.tryInstead?.length ? ['Try instead:', ...hint.tryInstead.map((item) => `  • ${item}`)] : []),
    ...(hint.example ? [`Example: \`${hint.example}\``] : []),
  ];
}

/** A command whose arguments were refused may well match a pattern: then only the refusal itself helps. */
function describeCause(
  { command, explanation }: Extract<BashRejectionReason, { type: 'no_safe_pattern' }>,
  { readOnlyBashPatterns }: MergedPermissionsConfig,
): string[] {
  // Compared with the shared constant, so a validator has to pass that exact text on for the
  // closest pattern to be looked up.
  if (explanation !== NOT_IN_ALLOWLIST) return ['', explanation];
  // When no pattern accepted even one character, patterns that mention the command's name are
  // listed instead.
  const mismatch = analyzePatternMismatch(command, readOnlyBashPatterns);
  return mismatch
    ? describeMismatch(mismatch)
    : describeRelevantPatterns(findRelevantPatterns(command, readOnlyBashPatterns));
}

function describeMismatch(analysis: PatternMismatchAnalysis): string[] {
  // `failedAtPosition` serves twice: after `git ` it is both the count of 4 accepted characters
  // and the position, counted from zero, where the failed token begins.
  const { matchedPrefix, failedAtPosition, failedToken, suggestion, bestMatchPattern } = analysis;
  return [
    '',
    ...(matchedPrefix ? [`Matched: \`${matchedPrefix}\` (${failedAtPosition} chars)`] : []),
    ...(failedToken ? [`Failed at: \`${failedToken}\` (position ${failedAtPosition})`] : []),
    ...(suggestion ? ['', suggestion] : []),
    ...(bestMatchPattern.comment ? ['', `Closest allowlist hint (heuristic): ${bestMatchPattern.comment}`] : []),
  ];
}

/**
 * Sources longer than 80 characters are cut to 77 plus three dots, so none takes more than 80.
 */
function describeRelevantPatterns(patterns: readonly RelevantPattern[]): string[] {
  if (patterns.length === 0) return [];
  return [
    '',
    'Heuristic relevant pattern(s):',
    ...patterns.flatMap(({ source, comment }) => [
      `  Pattern: \`${source.length > 80 ? `${source.slice(0, 77)}...` : source}\``,
      ...(comment ? [`  → ${comment}`] : []),
    ]),
    '',
    'The command must match an allowlist pattern exactly from the start.',
  ];
}
