import { type BashSimpleCommand, parseBash } from '../bash-validator/parser.ts';
import { redirectsOf, sendsStdoutToFile } from '../core/shell-reads.ts';
import { extractPowerShellReadTarget, looksLikePowerShell } from '../powershell-validator.ts';

/** A shell command that only prints a file, or part of it. */
export interface ReadCommandInfo {
  /** As written in the command. */
  filePath: string;
  /** Counted from 1. */
  startLine?: number | undefined;
  /** Inclusive. */
  endLine?: number | undefined;
  /** The whole command, also when the read stood inside a shell's `-c`. */
  originalCommand: string;
}

type ReadRange = Pick<ReadCommandInfo, 'filePath' | 'startLine' | 'endLine'>;

/** One reading command and nothing after it. The test also spares every other command the slow PowerShell parser. */
const POWERSHELL_READ = /^[^|>;&\n]*\b(?:get-content|gc|type)\b[^|>;&\n]*$/i;
const SHELL_EXECUTABLES = new Set(['/bin/zsh', '/bin/bash', '/bin/sh', 'zsh', 'bash', 'sh']);

/** Recognises a command that can be shown as the reading of one file; undefined for every other. */
export function parseReadCommand(command: string): ReadCommandInfo | undefined {
  if (POWERSHELL_READ.test(command) && looksLikePowerShell(command)) {
    const filePath = extractPowerShellReadTarget(command);
    if (filePath) return { filePath, originalCommand: command };
  }
  const simple = parseSingleCommand(command);
  if (!simple?.name || sendsStdoutToFile(redirectsOf(simple))) return undefined;

  const words = simple.suffix.filter((part) => part.type === 'word');
  // The display would hide what a substitution runs.
  if (words.some(({ expansions }) => expansions.some(({ kind }) => kind === 'command' || kind === 'process'))) {
    return undefined;
  }
  const args = words.map(({ text }) => text);
  if (SHELL_EXECUTABLES.has(simple.name.text)) {
    const flag = args.findIndex((arg) => /^-.*c$/.test(arg));
    const inner = flag === -1 ? undefined : args[flag + 1];
    const read = inner === undefined ? undefined : parseReadCommand(inner);
    return read && { ...read, originalCommand: command };
  }
  const read = readRange(simple.name.text, args);
  return read && { ...read, originalCommand: command };
}

function parseSingleCommand(command: string): BashSimpleCommand | undefined {
  try {
    const { commands } = parseBash(command);
    return commands.length === 1 && commands[0]?.type === 'command' ? commands[0] : undefined;
  } catch {
    return undefined;
  }
}

function readRange(program: string, args: readonly string[]): ReadRange | undefined {
  const [first = '', second = '', filePath] = args;
  switch (program) {
    case 'cat':
      return args.length === 1 && !first.startsWith('-') ? { filePath: first } : undefined;
    case 'sed': {
      const lines = /^(\d+)(?:,(\d+))?p$/.exec(second);
      if (args.length !== 3 || first !== '-n' || !filePath || !lines) return undefined;
      return { filePath, startLine: Number(lines[1]), endLine: Number(lines[2] ?? lines[1]) };
    }
    case 'head':
    case 'tail': {
      const read = countedLines(args);
      if (!read) return undefined;
      return program === 'head'
        ? { filePath: read.filePath, startLine: 1, endLine: read.count }
        : { filePath: read.filePath };
    }
    default:
      return undefined;
  }
}

/** `-n 5 file` or `-5 file` */
function countedLines(args: readonly string[]): { filePath: string; count: number } | undefined {
  const [option = '', filePath, ...others] = args[0] === '-n' ? [`-${args[1]}`, ...args.slice(2)] : args;
  const count = /^-(\d+)$/.exec(option)?.[1];
  return count && filePath && others.length === 0 ? { filePath, count: Number(count) } : undefined;
}
