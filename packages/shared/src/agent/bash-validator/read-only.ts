import { debug } from '../../utils/debug.ts';
import type { CompiledBashPattern } from '../permissions-types.ts';
import { getUnsafeCommandReason } from './command-rules.ts';
import {
  type BashCompoundList,
  type BashNode,
  type BashRedirect,
  type BashSimpleCommand,
  type BashWord,
  parseBash,
} from './parser.ts';

export type BashValidationReason =
  | { type: 'parse_error'; error: string }
  | { type: 'background_execution'; explanation: string }
  | { type: 'redirect'; op: string; explanation: string }
  | { type: 'env_assignment'; explanation: string }
  | { type: 'command_expansion'; explanation: string }
  | { type: 'process_substitution'; explanation: string }
  | { type: 'parameter_expansion'; explanation: string }
  | { type: 'unsafe_command'; command: string; explanation: string };

export type BashValidationResult = { allowed: true } | { allowed: false; reason: BashValidationReason };

export const NOT_IN_ALLOWLIST = 'Command is not in the read-only allowlist';

/** Whether every command of the text only reads. What passes here runs without anybody being asked. */
export function validateBashCommand(command: string, patterns: readonly CompiledBashPattern[]): BashValidationResult {
  return judge(command, { patterns, writtenFor: 'bash' });
}

/**
 * The same for text that was written for PowerShell but that the Bash tool will hand to bash: command names match in
 * any letter case, and what bash could not run anyway may stand.
 */
export function validateAsPowerShellInBash(
  command: string,
  patterns: readonly CompiledBashPattern[],
): BashValidationResult {
  return judge(command, { patterns, writtenFor: 'powershell' });
}

interface Rules {
  patterns: readonly CompiledBashPattern[];
  writtenFor: 'bash' | 'powershell';
}

function judge(command: string, rules: Rules): BashValidationResult {
  let commands: BashNode[];
  try {
    commands = parseBash(command).commands;
  } catch (error) {
    debug('[BashValidator] Parse error:', error);
    return refuse({ type: 'parse_error', error: error instanceof Error ? error.message : String(error) });
  }
  const reason = firstReason(commands, (node) => findReason(node, rules));
  return reason ? refuse(reason) : { allowed: true };
}

function refuse(reason: BashValidationReason): BashValidationResult {
  return { allowed: false, reason };
}

function firstReason<T>(
  items: readonly T[],
  find: (item: T) => BashValidationReason | undefined,
): BashValidationReason | undefined {
  for (const item of items) {
    const reason = find(item);
    if (reason) return reason;
  }
  return undefined;
}

function findReason(node: BashNode, rules: Rules): BashValidationReason | undefined {
  switch (node.type) {
    case 'command':
      return findCommandReason(node, rules);
    case 'logical':
      return findReason(node.left, rules) ?? findReason(node.right, rules);
    case 'pipeline':
      return firstReason(node.commands, (child) => findReason(child, rules));
    case 'subshell':
      return findListReason(node.list, rules) ?? firstReason(node.redirects, (item) => findRedirectReason(item, rules));
    case 'compound':
      return findListReason(node, rules);
    case 'unsupported':
      debug('[BashValidator] Unknown node type (blocked):', node.kind);
      return {
        type: 'parse_error',
        error: `Unsupported shell construct: "${node.kind}". Only simple commands, pipelines, logical expressions (&&/||), and subshells are supported in Explore mode`,
      };
  }
}

function findListReason(list: BashCompoundList, rules: Rules): BashValidationReason | undefined {
  return (
    firstReason(list.commands, (child) => findReason(child, rules)) ??
    firstReason(list.redirects, (item) => findRedirectReason(item, rules))
  );
}

function findCommandReason(command: BashSimpleCommand, rules: Rules): BashValidationReason | undefined {
  if (command.async) {
    return {
      type: 'background_execution',
      explanation: 'Background execution (&) runs commands asynchronously which could hide malicious activity',
    };
  }
  const { name } = command;
  const reason =
    (name && findExpansion(name)) ??
    firstReason(command.prefix, (item) =>
      item.type === 'redirect'
        ? findRedirectReason(item, rules)
        : {
            type: 'env_assignment',
            explanation: `Environment variable assignment "${item.text}" modifies command behavior (e.g., PATH hijacking, LD_PRELOAD injection)`,
          },
    ) ??
    firstReason(command.suffix, (item) =>
      item.type === 'redirect' ? findRedirectReason(item, rules) : findExpansion(item),
    );
  if (reason) return reason;

  const words = [...(name ? [name] : []), ...command.suffix.filter((item) => item.type === 'word')];
  const text = words.map((word) => word.text).join(' ');
  const unsafe = getUnsafeCommandReason(words);
  if (unsafe) return { type: 'unsafe_command', command: text, explanation: unsafe };
  const allows = rules.writtenFor === 'bash' ? allowsCommand : allowsInAnyCase;
  if (rules.patterns.some((pattern) => allows(pattern, name?.text ?? '', text))) return undefined;
  // PowerShell prints a text that stands alone; bash looks for a program of that name, and none has blanks in it.
  if (rules.writtenFor === 'powershell' && words.length === 1 && /^[^/\\]*\s[^/\\]*$/.test(text)) return undefined;
  return { type: 'unsafe_command', command: text, explanation: NOT_IN_ALLOWLIST };
}

/** The first part of a word that makes it depend on other commands, on variables or on the shell's own rewriting. */
export function findExpansion(word: BashWord): BashValidationReason | undefined {
  const [expansion] = word.expansions;
  switch (expansion?.kind) {
    case undefined:
      return undefined;
    case 'command':
      return {
        type: 'command_expansion',
        explanation: `Command substitution $(...) executes embedded commands (found in: ${word.text})`,
      };
    case 'process':
      return {
        type: 'process_substitution',
        explanation: `Process substitution executes commands (found in: ${word.text})`,
      };
    case 'braces':
      return {
        type: 'parse_error',
        error: `Brace list becomes several arguments (found in: ${word.text}); write them out or quote the word`,
      };
    case 'arithmetic':
      // A whole word is some number; inside a word its digits could change what the rest means.
      if (word.expansions.length === 1 && /^\$\(\([^()]*\)\)$/.test(word.text)) return undefined;
  }
  return {
    type: 'parameter_expansion',
    explanation: `Variable expansion \${...} makes command behavior dependent on environment state (found in: ${word.text})`,
  };
}

const REDIRECT_EXPLANATIONS: Record<string, string> = {
  '>': 'overwrites file contents',
  '>>': 'appends to file',
  '>&': 'redirects file descriptors',
  '>|': 'forces overwrite (clobber)',
  '<<': 'here-document could inject arbitrary content',
};

function findRedirectReason(redirect: BashRedirect, rules: Rules): BashValidationReason | undefined {
  const { op, file } = redirect;
  if (isRedirectSafe(redirect) || (rules.writtenFor === 'powershell' && file?.text.toLowerCase() === '$null')) {
    return undefined;
  }
  const explanation = REDIRECT_EXPLANATIONS[op] ?? `redirect operator "${op}" modifies file I/O`;
  return { type: 'redirect', op, explanation };
}

function isRedirectSafe({ op, file }: BashRedirect): boolean {
  if (!file || findExpansion(file)) return false;
  if (op === '<') return !isNetworkPath(file.text);
  return file.text === '/dev/null' || (/^[<>]&$/.test(op) && /^\d+$/.test(file.text));
}

/** Bash opens a connection for such a file, and a host's name may carry what the agent has read. */
export function isNetworkPath(path: string): boolean {
  return /^\/dev\/(?:tcp|udp)\//.test(path);
}

/** Generic help patterns of older rule files: they would let any command through that carries a help option. */
const LEGACY_GENERIC_HELP_PATTERNS = ['--help\\b', '-h\\b$'];

function matchesBashAllowlistPattern(pattern: CompiledBashPattern, command: string): boolean {
  return !LEGACY_GENERIC_HELP_PATTERNS.includes(pattern.source) && pattern.regex.test(command);
}

/**
 * A pattern for "ls" may also find it in the program paths `ls/run.sh` and `'ls x/run.sh'`: unless the name is one plain
 * word, the match has to reach its end, and a name with blanks is none that a pattern means.
 */
export function allowsCommand(pattern: CompiledBashPattern, name: string, command: string): boolean {
  if (!matchesBashAllowlistPattern(pattern, command)) return false;
  if (/^\w*$/.test(name)) return true;
  if (/\s/.test(name)) return false;
  const match = pattern.regex.exec(command);
  return match !== null && match.index + match[0].length >= name.length;
}

/** The first halves of the names that PowerShell gives its own commands. */
export const POWERSHELL_VERBS = `Get|Set|New|Remove|Add|Clear|Write|Read|Out|ConvertTo|ConvertFrom|Test|Select|Where|ForEach|Sort|Group|Measure|Compare|Format|Export|Import|Start|Stop|Invoke|Enable|Disable|Register|Unregister|Update|Find|Install|Uninstall|Save|Publish|Push|Pop`;
const POWERSHELL_COMMAND = new RegExp(`^(?:${POWERSHELL_VERBS})-\\w+$`, 'i');

/**
 * PowerShell finds a command by its name in any letter case. Options are another matter: `-f` and `-F` of a program
 * differ, only PowerShell's own commands take them in any case, too.
 */
export function allowsInAnyCase(pattern: CompiledBashPattern, name: string, command: string): boolean {
  const lower = name.toLowerCase();
  if (allowsCommand(pattern, name, command)) return true;
  if (allowsCommand(pattern, lower, lower + command.slice(name.length))) return true;
  if (!POWERSHELL_COMMAND.test(name)) return false;
  const regex = new RegExp(pattern.regex.source, `${pattern.regex.flags.replace('i', '')}i`);
  return allowsCommand({ ...pattern, regex }, name, command);
}

/** The words of a text that is one plain command: no assignment, redirection, expansion or background run. */
export function parseSimpleCommand(command: string): string[] | undefined {
  let commands: BashNode[];
  try {
    commands = parseBash(command).commands;
  } catch {
    return undefined;
  }
  const [only] = commands;
  if (commands.length !== 1 || only?.type !== 'command' || only.async || !only.name || only.prefix.length > 0) {
    return undefined;
  }
  const words = [only.name, ...only.suffix].filter((item) => item.type === 'word');
  if (words.length !== only.suffix.length + 1 || words.some(findExpansion)) return undefined;
  return words.map((word) => word.text);
}

export function hasControlCharacters(command: string): { char: string; explanation: string } | undefined {
  if (!command.includes('\0')) return undefined;
  return { char: '\\0', explanation: 'Null byte can truncate strings unexpectedly' };
}
