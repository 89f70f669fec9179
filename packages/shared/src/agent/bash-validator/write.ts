import type { CompiledBashPattern } from '../permissions-types.ts';
import { getUnsafeCommandReason } from './command-rules.ts';
import { type BashNode, type BashRedirect, type BashSimpleCommand, type BashWord, parseBash } from './parser.ts';
import { allowsCommand, findExpansion, isNetworkPath } from './read-only.ts';

export interface BashWriteValidationResult {
  allowed: boolean;
  /** The files written, as the shell will resolve them; empty whenever the command is refused. */
  targetPaths: string[];
  reason?: string;
}

const PROGRAM_FOLDERS = ['', '/bin/', '/usr/bin/'];
const inProgramFolders = (names: string[]) =>
  new Set(PROGRAM_FOLDERS.flatMap((folder) => names.map((name) => folder + name)));

const SHELL_WRAPPERS = inProgramFolders(['bash', 'sh', 'zsh', 'dash']);
const SAFE_REDIRECT_PRODUCERS = inProgramFolders(['cat', 'echo', 'printf']);
const WRITE_REDIRECT_OPS = new Set(['>', '>>', '>|']);
const INPUT_REDIRECT_OPS = new Set(['<', '<<', '<<-', '<<<']);

/**
 * Whether the text is one read-only command whose only writes are redirections to paths that can be named.
 * Whether those paths may be written is for the caller to say.
 */
export function validateBashWriteCommand(
  command: string,
  patterns: readonly CompiledBashPattern[],
): BashWriteValidationResult {
  const heredoc = validateQuotedHeredocWrite(command);
  if (heredoc) return heredoc;
  let commands: BashNode[];
  try {
    commands = parseBash(command).commands;
  } catch (error) {
    return refuse(error instanceof Error ? error.message : String(error));
  }
  const [only] = commands;
  if (commands.length !== 1 || only?.type !== 'command') return refuse('Write exception requires one command');
  return validateWriteCommand(only, patterns);
}

function refuse(reason: string): BashWriteValidationResult {
  return { allowed: false, targetPaths: [], reason };
}

const QUOTED_HEREDOC = /^cat[ \t]+<<'([A-Za-z_]\w*)'[ \t]*>>?[ \t]*(?:"([^"\r\n]*)"|'([^'\r\n]*)'|([^\s;&|<>]+))\r?\n/;

/** `cat <<'EOF' > file`: the shell expands nothing in the body, so only the target and the end matter. */
function validateQuotedHeredocWrite(command: string): BashWriteValidationResult | undefined {
  const header = QUOTED_HEREDOC.exec(command);
  if (!header) return undefined;
  const [line, delimiter = '', doubleQuoted, singleQuoted, bare] = header;
  const body = command
    .slice(line.length)
    .replace(/\r?\n$/, '')
    .split(/\r?\n/);
  if (body.indexOf(delimiter) !== body.length - 1) {
    return refuse('Heredoc delimiter must terminate the command');
  }
  const target = doubleQuoted ?? singleQuoted ?? bare ?? '';
  // A backslash before the closing quote would carry the string on into the body.
  const isStatic =
    !/[$`\0]/.test(target) &&
    !doubleQuoted?.endsWith('\\') &&
    (bare === undefined || (!/['"\\*?[\]{}()!#]/.test(bare) && isPlainStart(bare)));
  if (!isStatic || target === '') return refuse('Heredoc target must be a static path');
  return { allowed: true, targetPaths: [bare === undefined ? quotedPath(target) : target] };
}

/** Unquoted, `~name` is another user's home; in zsh `=name` is a program's path and `>!` an operator. */
function isPlainStart(written: string): boolean {
  return !/^(?:[=!]|~[^/])/.test(written);
}

/** In quotes `~` is a folder of that name, not the home folder. */
function quotedPath(target: string): string {
  return target.startsWith('~') ? `./${target}` : target;
}

function validateWriteCommand(
  command: BashSimpleCommand,
  patterns: readonly CompiledBashPattern[],
): BashWriteValidationResult {
  const { name } = command;
  if (command.async || !name || findExpansion(name)) {
    return refuse('Unsafe write command name or background execution');
  }
  const redirects: BashRedirect[] = [];
  const words: BashWord[] = [name];
  for (const item of [...command.prefix, ...command.suffix]) {
    if (item.type === 'redirect') redirects.push(item);
    else if (item.type === 'word' && !findExpansion(item)) words.push(item);
    else return refuse('Write command contains an unsafe expansion');
  }

  const program = name.text.replaceAll('\\', '/').toLowerCase();
  if (SHELL_WRAPPERS.has(program)) {
    const [, flags, script] = words;
    // Plain sh reads $'...' differently, so what looks quoted there may not be.
    const isScript = flags && /^-[elux]*c[elux]*$/.test(flags.text) && script && !script.text.includes("$'");
    if (redirects.length > 0 || words.length !== 3 || !isScript) {
      return refuse('Shell wrapper must contain only one -c script');
    }
    return validateBashWriteCommand(script.text, patterns);
  }

  const targetPaths: string[] = [];
  for (const { op, file } of redirects) {
    if (!file || findExpansion(file)) return refuse('Redirect target contains an unsafe expansion');
    if (INPUT_REDIRECT_OPS.has(op)) {
      if (isNetworkPath(file.text)) return refuse('Redirect opens a network connection');
      continue;
    }
    if (!WRITE_REDIRECT_OPS.has(op)) return refuse(`Unsupported redirect operator: ${op}`);
    if (file.wildcardAt !== undefined || !isPlainStart(file.raw)) {
      return refuse('Redirect target contains an unsafe expansion');
    }
    if (file.text !== '/dev/null') targetPaths.push(file.raw.startsWith('~') ? file.text : quotedPath(file.text));
  }
  if (targetPaths.length === 0) return refuse('No output redirect found');

  const unsafe = getUnsafeCommandReason(words);
  if (unsafe) return refuse(unsafe);
  const text = words.map((word) => word.text).join(' ');
  const isProducer =
    SAFE_REDIRECT_PRODUCERS.has(program) || patterns.some((pattern) => allowsCommand(pattern, name.text, text));
  return isProducer ? { allowed: true, targetPaths } : refuse('Write command base is not read-only');
}
