/*
 * Judges shell text as PowerShell by walking the syntax tree that the parser returns: whether it
 * only reads, whether it is a pipeline ending in one file write, or which file it reads. The read
 * check is a recursive walk that stops at the first reason to refuse and notes the commands it
 * judged in an array shared by the whole walk. The write check strips a `powershell -Command`
 * wrapper, compares the result with what bash would pass on, and uses the same walk for the
 * elements before the writer. These checks need PowerShell and ask for it first; the guess whether
 * a text looks like PowerShell rests on patterns alone.
 */
import { getUnsafeCommandReason } from './bash-validator/command-rules.ts';
import type { BashWord } from './bash-validator/parser.ts';
import {
  allowsInAnyCase,
  NOT_IN_ALLOWLIST,
  POWERSHELL_VERBS,
  parseSimpleCommand,
  validateAsPowerShellInBash,
} from './bash-validator/read-only.ts';
import type { BashWriteValidationResult } from './bash-validator/write.ts';
import type { CompiledBashPattern } from './permissions-types.ts';
import {
  childrenOf,
  isPowerShellAvailable,
  nodesIn,
  parsePowerShell,
  parsePowerShellCleanly,
  type SyntaxNode,
  textOf,
} from './powershell-parser.ts';

export type PowerShellValidationReason =
  | { type: 'powershell_unavailable'; explanation: string }
  | { type: 'parse_error'; error: string }
  | { type: 'background_execution' | 'assignment' | 'subexpression' | 'script_block'; explanation: string }
  | { type: 'dot_sourcing' | 'invoke_expression'; explanation: string }
  | { type: 'redirect'; target: string; explanation: string }
  | { type: 'unsafe_command'; command: string; explanation: string };

/**
 * One entry per command that was judged by its name. A command refused earlier, for its operator,
 * a redirect or a construct among its elements, leaves no entry.
 */
interface SubcommandResult {
  command: string;
  allowed: boolean;
  reason?: string;
}

/**
 * `subcommandResults` is absent when no command got as far as being judged by name: `$a = 1`
 * yields only the reason.
 */
export type PowerShellValidationResult = { subcommandResults?: SubcommandResult[] } & (
  | { allowed: true }
  | { allowed: false; reason: PowerShellValidationReason }
);

/**
 * The text must not begin or end with white space, or the set would hold an empty string. In
 * `HARMLESS_METHODS` that would let a method through whose name could not be read, since such a
 * name is looked up as an empty string.
 */
const words = (text: string) => new Set(text.split(/\s+/));

/**
 * Entries are in lower case because lookups lower the name first. This list is consulted before
 * the patterns, so an allowlist pattern cannot let one of these names through.
 */
const DANGEROUS_CMDLETS = words(`out-file set-content add-content new-item copy-item move-item remove-item rename-item
  clear-content invoke-expression iex invoke-command icm start-process start saps invoke-item ii invoke-webrequest iwr
  invoke-restmethod irm set-itemproperty new-itemproperty remove-itemproperty stop-process kill stop-service
  start-service restart-service set-service del rd rm rmdir erase ri mi ni sp`);
const READ_CMDLETS = words('get-content gc type');
/**
 * These names are in `DANGEROUS_CMDLETS` too, so a writer passes only as the last element of a
 * write pipeline, which the read walk does not visit.
 */
const WRITE_CMDLETS = words('out-file set-content add-content');
/** Methods of texts, numbers and dates. Any other may write (`WriteAllText`, `Delete`) or run something. */
const HARMLESS_METHODS =
  words(`tostring trim trimstart trimend split replace toupper tolower startswith endswith contains
  substring padleft padright indexof lastindexof equals gettype join format round floor ceiling abs max min adddays
  addhours addminutes`);
const WRITER_PATH_PARAMETERS = words('filepath path literalpath');
/**
 * Parameters that take no value, so the argument after them may be the path. Any parameter missing
 * here is taken to use up the next argument.
 */
const WRITER_SWITCHES = words('append force noclobber nonewline passthru whatif confirm');
/**
 * Refused at any depth of a write pipeline, even where the read check would not object, as with
 * `'a'.Trim()`.
 */
const REFUSED_IN_WRITES =
  words(`SubExpressionAst ScriptBlockExpressionAst AssignmentStatementAst InvokeMemberExpressionAst
  MemberExpressionAst IfStatementAst ForEachStatementAst WhileStatementAst`);

/** Whether a PowerShell command only reads. */
export function validatePowerShellCommand(
  command: string,
  patterns: readonly CompiledBashPattern[],
): PowerShellValidationResult {
  if (!isPowerShellAvailable()) {
    return {
      allowed: false,
      reason: { type: 'powershell_unavailable', explanation: 'PowerShell is not available on this system' },
    };
  }
  const parsed = parsePowerShellCleanly(command, 'Unknown parse error');
  if ('error' in parsed) return { allowed: false, reason: { type: 'parse_error', error: parsed.error } };
  const subcommandResults: SubcommandResult[] = [];
  // Fills `subcommandResults` as it searches, so it has to run before the result is put together.
  // Commands after the first refusal get no entry.
  const reason = findReason(parsed.ast, patterns, subcommandResults);
  return {
    ...(reason ? { allowed: false, reason } : { allowed: true }),
    ...(subcommandResults.length > 0 && { subcommandResults }),
  };
}

/**
 * Walks depth first and returns the first reason found. A node's own reason goes before those of
 * its children: `$a = $(x)` is reported as an assignment, not as a subexpression.
 */
function findReason(
  node: SyntaxNode,
  patterns: readonly CompiledBashPattern[],
  results: SubcommandResult[],
): PowerShellValidationReason | undefined {
  let own: PowerShellValidationReason | undefined;
  let inner = childrenOf(node);
  switch (node.Type) {
    case 'ScriptBlockAst': {
      // Named blocks are walked first, in the order begin, process, end. The filter then takes
      // them out of the remaining children by identity, so that no block is walked twice and no
      // command is noted twice.
      const blocks = [node.BeginBlock, node.ProcessBlock, node.EndBlock].flatMap(nodesIn);
      inner = [...blocks, ...inner.filter((child) => !blocks.includes(child))];
      break;
    }
    case 'PipelineAst':
      if (node.Background === true) {
        own = { type: 'background_execution', explanation: 'Background execution (&) could hide malicious activity' };
      }
      break;
    case 'CommandAst':
      // The whole command is judged first, then whatever its elements contain: for `Get-Content
      // (Get-Item x)` the outer command is matched as one text, and `Get-Item x` is then judged on
      // its own.
      own = findCommandReason(node, patterns, results);
      // The elements themselves have been looked at: what they hold has not.
      inner = inner.flatMap(childrenOf);
      break;
    case 'AssignmentStatementAst':
      own = { type: 'assignment', explanation: 'Variable assignment could modify state' };
      break;
    case 'SubExpressionAst':
      own = { type: 'subexpression', explanation: '$(...) subexpressions execute embedded commands' };
      break;
    case 'ScriptBlockExpressionAst':
      own = { type: 'script_block', explanation: 'Script blocks { } can execute arbitrary code' };
      break;
    // A node type without a case here gets a reason only if it is one of the constructs below;
    // otherwise the walk goes on to its children.
    default:
      own = findDangerousConstruct(node);
  }
  if (own) return own;
  for (const child of inner) {
    const reason = findReason(child, patterns, results);
    if (reason) return reason;
  }
  return undefined;
}

/**
 * The order matters: operator, constructs, named cmdlets, the rules shared with bash, and the
 * allowlist last. A pattern can therefore only allow what none of the earlier checks refused.
 */
function findCommandReason(
  node: SyntaxNode,
  patterns: readonly CompiledBashPattern[],
  results: SubcommandResult[],
): PowerShellValidationReason | undefined {
  if (node.InvocationOperator === 'Dot') {
    return { type: 'dot_sourcing', explanation: 'Dot-sourcing (.) executes scripts in current scope' };
  }
  if (node.InvocationOperator === 'Ampersand') {
    return { type: 'script_block', explanation: 'Call operator (&) executes commands/scripts' };
  }
  const elements = nodesIn(node.CommandElements);
  // Redirections come before elements, so `gc $(x) > f` is refused for the redirect to `f`. Only
  // the parts themselves are looked at here; what lies inside them is left to the walk in
  // `findReason`.
  for (const part of [...nodesIn(node.Redirections), ...elements]) {
    const reason = findDangerousConstruct(part);
    if (reason) return reason;
  }
  const texts = elements
    .map((element) => {
      // The value comes without its quotes, so `Get-Content 'a b'` is matched as `Get-Content a
      // b`. Variables become `$` and their path, and everything else stays as it was typed.
      if (element.Type === 'StringConstantExpressionAst') return textOf(element.Value);
      if (element.Type === 'VariableExpressionAst') return `$${textOf(element.VariablePath)}`;
      return element.Text ?? '';
    })
    .filter((text) => text !== '');
  // Patterns see single spaces however the command was spaced: `gc    a` is matched as `gc a`.
  const command = texts.join(' ');
  const name = texts[0] ?? '';
  if (DANGEROUS_CMDLETS.has(name.toLowerCase())) {
    const explanation = `Cmdlet "${name}" can modify system state`;
    results.push({ command, allowed: false, reason: explanation });
    return { type: 'unsafe_command', command, explanation };
  }
  // These rules look at the arguments as separate words, and may refuse one that a pattern for the
  // start of the command would let through.
  const unsafe = getUnsafeCommandReason(texts.map(toBashWord));
  if (unsafe) {
    results.push({ command, allowed: false, reason: unsafe });
    return { type: 'unsafe_command', command, explanation: unsafe };
  }
  // One matching pattern is enough; with an empty list every command is refused.
  const allowed = patterns.some((pattern) => allowsInAnyCase(pattern, name, command));
  results.push({ command, allowed, ...(!allowed && { reason: 'Not in read-only allowlist' }) });
  return allowed ? undefined : { type: 'unsafe_command', command, explanation: NOT_IN_ALLOWLIST };
}

/** The tree does not say whether a wildcard was quoted. */
function toBashWord(text: string): BashWord {
  // Position of the first `*`, `?` or `[`: 1 for `a*.txt`. A wildcard in quotes counts as well.
  // Position 0 is valid, hence the comparison with zero instead of a truth test.
  const wildcardAt = text.search(/[*?[]/);
  return { type: 'word', text, raw: text, expansions: [], ...(wildcardAt >= 0 && { wildcardAt }) };
}

/**
 * Looks at this one node and not at its children. Undefined means that the node itself is none of
 * these constructs; what it contains still has to be walked.
 */
function findDangerousConstruct(node: SyntaxNode): PowerShellValidationReason | undefined {
  const text = node.Text ?? '';
  switch (node.Type) {
    case 'SubExpressionAst':
      return {
        type: 'subexpression',
        explanation: `$(...) subexpression executes embedded commands (found: ${text})`,
      };
    case 'ScriptBlockExpressionAst':
      return { type: 'script_block', explanation: `Script block { } can execute arbitrary code (found: ${text})` };
    case 'ExpandableStringExpressionAst':
      // `"$a b"` only inserts a variable and passes, while `"$(x) b"` has a subexpression among
      // its nested expressions.
      if (!nodesIn(node.NestedExpressions).some(({ Type }) => Type === 'SubExpressionAst')) return undefined;
      return { type: 'subexpression', explanation: `String contains $(...) subexpression (found: ${text})` };
    case 'InvokeMemberExpressionAst':
      // `$x.ToString()` passes and `[IO.File]::Delete('f')` does not. A name computed at run time,
      // as in `$x.$m()`, is compared as `$m` and so refused, as is a call without a readable name.
      if (HARMLESS_METHODS.has(nodesIn(node.Member)[0]?.Text?.toLowerCase() ?? '')) return undefined;
      return { type: 'invoke_expression', explanation: `Method invocation could execute code (found: ${text})` };
    case 'FileRedirectionAst': {
      const target = nodesIn(node.Location)[0]?.Text ?? 'unknown';
      // `2>$null` throws the output away and creates no file. A merge such as `2>&1` is another
      // node type and does not reach this case.
      if (target.toLowerCase() === '$null') return undefined;
      return { type: 'redirect', target, explanation: `File redirection to "${target}" writes to filesystem` };
    }
  }
  return undefined;
}

/**
 * One match is enough, and bash text can match too: `[ 1 -eq 2 ]` does. A caller therefore still
 * has to judge the text as bash. None of these may get the `g` flag, with which `test` would
 * remember a position between calls.
 */
const POWERSHELL_SIGNS = [
  new RegExp(`(?:^|[|;]\\s*)(?:${POWERSHELL_VERBS})-\\w`, 'i'),
  /\$\w+\s*\|/,
  /\s-(?:eq|ne|gt|lt|ge|le|like|notlike|match|notmatch|contains|notcontains|in|notin|replace|split|join)\s/i,
  /\b(?:Where|Select|ForEach|Sort|Group|Measure)-Object\b/i,
  /\b(?:gci|gcm|gps|gsv|gjb)\b/i,
];

/** A guess from the text alone; starts no process. */
export function looksLikePowerShell(command: string): boolean {
  // Looking at the first opening is enough, because a closing sign that follows a later opening
  // follows the first one as well.
  const hasPair = (open: string, close: string) => {
    const start = command.indexOf(open);
    return start >= 0 && command.includes(close, start + open.length);
  };
  return (
    POWERSHELL_SIGNS.some((sign) => sign.test(command)) ||
    hasPair('@(', ')') ||
    hasPair('@{', '}') ||
    command.split('\n').some((line, index) => {
      // In two steps: as one expression it is slow on a long line.
      const wrapper = /(?:powershell|pwsh)(?:\.exe)?["']?\s/i.exec(line);
      const hasCommand = wrapper && /-Command(?:\W|$)/i.test(line.slice(wrapper.index + wrapper[0].length));
      // On the first line the wrapper counts wherever it stands. On later lines a quote has to
      // come before it: `"C:\x\pwsh.exe" -Command y` counts there, a bare `pwsh -Command y` does
      // not.
      return hasCommand && (index === 0 || /["']/.test(line.slice(0, wrapper.index)));
    })
  );
}

/**
 * Takes a quoted path or a bare program name, then any of three flags, then `-Command`; the group
 * is all the text after it. With another flag, such as `-File`, nothing matches and the text is
 * treated as having no wrapper.
 */
const WRAPPER =
  /^\s*(?:"[^"]*(?:powershell|pwsh)(?:\.exe)?"|(?:powershell|pwsh)(?:\.exe)?)\s+(?:-(?:NoProfile|NonInteractive|NoLogo)\s+)*-Command\s+(\S[\s\S]*)$/i;

/** The inner command of `powershell -Command "..."`. */
function unwrapPowerShellCommand(command: string): string | undefined {
  const rest = WRAPPER.exec(command)?.[1]?.trimEnd();
  if (rest === undefined) return undefined;
  const quote = /^["']/.exec(rest)?.[0];
  if (!quote) return rest.replaceAll('\\"', '"');
  // A lone quote both starts and ends with itself, hence the length check. Without a closing quote
  // at the very end, the text counts as not wrapped.
  if (rest.length < 2 || !rest.endsWith(quote)) return undefined;
  // `pwsh -Command "gc \"a b\""` gives `gc "a b"`.
  return rest.slice(1, -1).replaceAll('\\"', '"');
}

/** Whether the text is one pipeline that reads and ends in a writer with a single, static target. */
export function validatePowerShellWriteCommand(
  command: string,
  patterns: readonly CompiledBashPattern[],
): BashWriteValidationResult {
  if (!isPowerShellAvailable()) return refuse('PowerShell is not available');
  const inner = unwrapPowerShellCommand(command);
  // With a wrapper, bash starts only PowerShell, so the inner text just has to arrive unchanged.
  // Without one, bash itself would read the text, which then has to pass as bash too.
  const mistaken = inner === undefined ? findBashMistake(command, patterns) : findWrapperMistake(command, inner);
  if (mistaken) return refuse(mistaken);
  return validateWritePipeline(inner ?? command, patterns);
}

function refuse(reason: string): BashWriteValidationResult {
  return { allowed: false, targetPaths: [], reason };
}

/** The Bash tool hands the text to bash first: PowerShell must get exactly the inner command that is judged here. */
function findWrapperMistake(command: string, inner: string): string | undefined {
  const received = parseSimpleCommand(command);
  // The inner command must arrive as one word, right after `-Command`. For `pwsh -Command gc a`
  // the inner command is `gc a` but the last word is `a`, so it is refused, as is a text that
  // cannot be parsed into words.
  const isSame = received?.at(-1) === inner && /^-command$/i.test(received.at(-2) ?? '');
  return isSame ? undefined : 'The shell would change the command before PowerShell reads it';
}

/** What bash would run of the text, if it ran any of it, must be harmless too. */
function findBashMistake(command: string, patterns: readonly CompiledBashPattern[]): string | undefined {
  // Added for this check only: the text has to end in one of these writers, which the caller's
  // read-only patterns need not cover.
  const writers = { regex: /^(?:out-file|set-content|add-content)\b/i, source: 'writers' };
  const result = validateAsPowerShellInBash(command, [...patterns, writers]);
  if (result.allowed) return undefined;
  return 'error' in result.reason ? result.reason.error : result.reason.explanation;
}

function validateWritePipeline(command: string, patterns: readonly CompiledBashPattern[]): BashWriteValidationResult {
  // Removes one wrapper per call. The text gets shorter each time, so the recursion ends.
  const nested = unwrapPowerShellCommand(command);
  if (nested !== undefined) return validateWritePipeline(nested, patterns);
  const parsed = parsePowerShellCleanly(command, 'PowerShell parse failed');
  if ('error' in parsed) return refuse(parsed.error);

  const { ParamBlock, BeginBlock, ProcessBlock, EndBlock } = parsed.ast;
  const blocks = [BeginBlock, ProcessBlock, EndBlock].flatMap(nodesIn);
  const statements = nodesIn(blocks[0]?.Statements);
  const [pipeline] = statements;
  const elements = nodesIn(pipeline?.PipelineElements);
  const writer = elements.at(-1);
  // Everything below relies on there being exactly one pipeline: `gc a; gc b | Out-File c` has two
  // statements and is refused, because only the last pipeline would be examined as a write.
  if (
    nodesIn(ParamBlock).length > 0 ||
    blocks.length !== 1 ||
    statements.length !== 1 ||
    pipeline?.Type !== 'PipelineAst' ||
    pipeline.Background === true ||
    !writer
  ) {
    return refuse('Write exception requires one foreground pipeline');
  }
  // Covers the writer's arguments as well, which the loop over the earlier elements leaves out.
  const nestedDanger = findNestedDanger(pipeline, elements);
  if (nestedDanger) return refuse(nestedDanger);

  if (writer.Type !== 'CommandAst') return refuse('Pipeline must end in a supported file writer');
  const [name, ...args] = nodesIn(writer.CommandElements);
  if (name?.Type !== 'StringConstantExpressionAst' || !WRITE_CMDLETS.has(textOf(name.Value).toLowerCase())) {
    return refuse('Pipeline must end in Out-File, Set-Content, or Add-Content');
  }
  if (writer.InvocationOperator && writer.InvocationOperator !== 'Unknown') {
    return refuse('Writer invocation operator is not allowed');
  }
  // A file redirect on the writer would be a second target that `targetPaths` does not name.
  // `2>&1` and `2>$null` write no file and pass.
  if (
    nodesIn(writer.Redirections).some((part) => part.Type !== 'MergingRedirectionAst' && findDangerousConstruct(part))
  ) {
    return refuse('Writer contains an additional file redirect');
  }
  for (const element of elements.slice(0, -1)) {
    if (element.Type !== 'CommandAst' && element.Type !== 'CommandExpressionAst') {
      return refuse(`Unsupported pipeline element: ${element.Type}`);
    }
    // The array is thrown away, since a write result does not list the commands that were judged.
    if (findReason(element, patterns, [])) return refuse('Pipeline contains a command that is not read-only');
  }
  const target = extractStaticWriterTarget(args);
  return target
    ? { allowed: true, targetPaths: [target] }
    : refuse('Writer target must be one unambiguous static path');
}

/**
 * `elements` stays the same through the recursion, so the pipeline's own commands are recognised
 * by identity. Any other command is nested, like `gi a` in `gc (gi a) | Out-File b`.
 */
function findNestedDanger(node: SyntaxNode, elements: readonly SyntaxNode[]): string | undefined {
  for (const child of childrenOf(node)) {
    if (REFUSED_IN_WRITES.has(child.Type)) return `Nested ${child.Type} is not allowed in a write command`;
    if (child.Type === 'CommandAst' && !elements.includes(child)) {
      return 'Nested command execution is not allowed in a write command';
    }
    const reason = findNestedDanger(child, elements);
    if (reason) return reason;
  }
  return undefined;
}

/**
 * Undefined for anything that is not a parameter, which is how the callers tell values from
 * parameters.
 */
function parameterName(node: SyntaxNode | undefined): string | undefined {
  return node?.Type === 'CommandParameterAst' ? textOf(node.ParameterName).toLowerCase() : undefined;
}

function extractStaticWriterTarget(args: readonly SyntaxNode[]): string | undefined {
  // The value is either attached, as in `-Path:a`, or the next argument. Each named path gets an
  // entry even without a value, so `Out-File -FilePath` is refused here and does not fall through
  // to the search by position.
  const named = args.flatMap((arg, index) =>
    WRITER_PATH_PARAMETERS.has(parameterName(arg) ?? '') ? [nodesIn(arg.Argument)[0] ?? args[index + 1]] : [],
  );
  if (named.length > 0) return named.length === 1 ? staticPath(named[0]) : undefined;
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index];
    const parameter = parameterName(arg);
    if (parameter === undefined) return staticPath(arg);
    // In `Out-File -Encoding utf8 -Append a.txt`, `encoding` is no switch, so `utf8` is skipped;
    // `append` is one, so `a.txt` is looked at next and becomes the target.
    if (nodesIn(arg?.Argument).length === 0 && !WRITER_SWITCHES.has(parameter)) index += 1;
  }
  return undefined;
}

/**
 * Accepts only a path that is known without running anything: `"a.txt"` is, `"$x.txt"` is not.
 */
function staticPath(node: SyntaxNode | undefined): string | undefined {
  const isStatic =
    node?.Type === 'StringConstantExpressionAst' ||
    (node?.Type === 'ExpandableStringExpressionAst' && nodesIn(node.NestedExpressions).length === 0);
  // Without this step `FileSystem::C:\a` would be refused below, as a path on a drive called
  // `FileSystem`.
  const path = isStatic ? textOf(node.Value).replace(/^FileSystem::/i, '') : '';
  // Another provider's drive (Env:, HKLM:) or a path relative to a drive's current folder.
  const isElsewhere = /^[a-z][a-z\d-]*:/i.test(path) && !/^[a-z]:[\\/]/i.test(path);
  return path === '' || isElsewhere ? undefined : path;
}

/** The file that a simple `Get-Content` (or `gc`, `type`) reads. */
export function extractPowerShellReadTarget(command: string): string | undefined {
  if (!isPowerShellAvailable()) return undefined;
  const inner = unwrapPowerShellCommand(command);
  if (inner !== undefined) return extractPowerShellReadTarget(inner);
  const { success, ast } = parsePowerShell(command);
  // Only the first element of the first pipeline counts: `gc a | sort` gives `a`.
  const first = success && ast ? nodesIn(firstPipeline(ast)?.PipelineElements)[0] : undefined;
  if (first?.Type !== 'CommandAst') return undefined;
  const [name, ...args] = nodesIn(first.CommandElements);
  if (name?.Type !== 'StringConstantExpressionAst' || !READ_CMDLETS.has(textOf(name.Value).toLowerCase())) {
    return undefined;
  }
  // A named path wins wherever it stands, so this search comes before the one by position.
  for (const [index, arg] of args.entries()) {
    if (!/^(?:literal)?path$/.test(parameterName(arg) ?? '')) continue;
    const next = args[index + 1];
    // A parameter that follows directly is not taken as the value.
    const value = nodesIn(arg.Argument)[0] ?? (parameterName(next) === undefined ? next : undefined);
    if (value) return writtenValue(value);
  }
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index];
    if (arg && parameterName(arg) === undefined) return writtenValue(arg);
    // Skips the parameter's value: in `gc -TotalCount 5 a` the `5` is passed over and `a` is
    // returned.
    index += 1;
  }
  return undefined;
}

/**
 * PowerShell puts statements outside any named block into the end block, so that one is searched
 * first. A statement of another type is passed over: `$a = 1; gc b` yields the pipeline `gc b`.
 */
function firstPipeline(node: SyntaxNode): SyntaxNode | undefined {
  if (node.Type === 'PipelineAst') return node;
  const inner =
    node.Type === 'ScriptBlockAst'
      ? [node.EndBlock, node.ProcessBlock, node.BeginBlock]
      : node.Type === 'NamedBlockAst'
        ? [node.Statements]
        : [];
  for (const child of inner.flatMap(nodesIn)) {
    const found = firstPipeline(child);
    if (found) return found;
  }
  return undefined;
}

/**
 * Unlike `staticPath`, gives back what was written even if it is not fixed: `$f` stays `$f`. An
 * empty text becomes undefined.
 */
function writtenValue(node: SyntaxNode): string | undefined {
  const isText = node.Type === 'StringConstantExpressionAst' || node.Type === 'ExpandableStringExpressionAst';
  const value = isText ? textOf(node.Value) : (node.Text ?? '').replace(/^["']/, '').replace(/["']$/, '');
  return value || undefined;
}
