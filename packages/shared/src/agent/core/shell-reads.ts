import { isAbsolute } from 'node:path';
import { expandPath } from '../../utils/paths.ts';
import {
  type BashNode,
  type BashRedirect,
  type BashSimpleCommand,
  type BashWord,
  parseBash,
} from '../bash-validator/parser.ts';

const FILE_READERS = new Set(['cat', 'bat', 'less', 'more', 'nl', 'head', 'tail', 'sed']);
const MENTIONS_FILE_READER = /\b(?:cat|bat|less|more|nl|head|tail|sed)\b/;
const HOME_PREFIX = /^(?:~|\$HOME|\$\{HOME\})(?=\/|$)/;

/** The files that a shell command prints for the agent to see, by absolute path. */
export function getBashReadPaths(command: string): string[] {
  if (!MENTIONS_FILE_READER.test(command) || command.includes('<<')) return [];
  try {
    return parseBash(command).commands.flatMap(collectReads);
  } catch {
    // A command that the parser can't read proves nothing.
    return [];
  }
}

/** Whether what a command prints goes into a file instead of to the agent. */
export function sendsStdoutToFile(redirects: readonly BashRedirect[]): boolean {
  return redirects.some(({ op, fd, file }) => {
    if (op === '&>' || op === '&>>') return true;
    if (op === '<>') return fd === 1;
    if (fd !== undefined && fd !== 1) return false;
    return op === '>' || op === '>>' || op === '>|' || (op === '>&' && !/^(?:\d+|-)$/.test(file?.text ?? ''));
  });
}

export function redirectsOf(command: BashSimpleCommand): BashRedirect[] {
  return [...command.prefix, ...command.suffix].filter((part) => part.type === 'redirect');
}

function collectReads(node: BashNode): string[] {
  switch (node.type) {
    case 'command':
      return readerFiles(node) ?? [];
    case 'logical':
      return [node.left, node.right].flatMap(collectReads);
    case 'compound':
      return sendsStdoutToFile(node.redirects) ? [] : node.commands.flatMap(collectReads);
    case 'subshell':
      return sendsStdoutToFile(node.redirects) ? [] : collectReads(node.list);
    case 'pipeline':
      // What follows in the pipeline must print it too: `cat f | head`, not `cat f | wc -l`.
      return node.commands.flatMap((element, index) =>
        node.commands.slice(index + 1).every((later) => later.type === 'command' && readerFiles(later))
          ? collectReads(element)
          : [],
      );
    case 'unsupported':
      return [];
  }
}

/** The files that a reader prints; undefined for any other command. */
function readerFiles(command: BashSimpleCommand): string[] | undefined {
  const redirects = redirectsOf(command);
  if (!command.name || command.async || sendsStdoutToFile(redirects)) return undefined;

  let words = [command.name, ...command.suffix.filter((part) => part.type === 'word')].map(wordText);
  if (words[0] === 'command') words = words.slice(words[1] === '-p' ? 2 : 1);
  const [program, ...args] = words;
  const name = program?.split('/').at(-1);
  if (!name || !FILE_READERS.has(name)) return undefined;

  const operands = name === 'sed' ? sedInputFiles(args) : readerOperands(args);
  if (!operands) return undefined;
  const inputs = redirects.filter(({ op }) => op === '<').map(({ file }) => file && wordText(file));
  return [...operands, ...inputs].flatMap(toReadPath);
}

/** Undefined for a word whose value only the shell knows; the home folder is known. */
function wordText({ text, expansions }: BashWord): string | undefined {
  const isKnown = expansions.every(({ kind, name }) => kind === 'parameter' && name === 'HOME');
  return isKnown ? text : undefined;
}

function toReadPath(operand: string | undefined): string[] {
  if (operand === undefined) return [];
  return isAbsolute(operand) || HOME_PREFIX.test(operand) ? [expandPath(operand)] : [];
}

function readerOperands(args: readonly (string | undefined)[]): (string | undefined)[] {
  const end = args.indexOf('--');
  const beforeEnd = end === -1 ? args : args.slice(0, end);
  return [...beforeEnd.filter((arg) => !arg?.startsWith('-')), ...(end === -1 ? [] : args.slice(end + 1))];
}

/** Undefined when the command edits its files in place. */
function sedInputFiles(args: readonly (string | undefined)[]): (string | undefined)[] | undefined {
  const operands: (string | undefined)[] = [];
  let scriptFromOption = false;
  for (let index = 0; index < args.length; index++) {
    const arg = args[index];
    if (arg === '--') {
      operands.push(...args.slice(index + 1));
      break;
    }
    const long = /^--([^=]+)(=?)/.exec(arg ?? '');
    const short = /^-([A-Za-z].*)$/.exec(arg ?? '')?.[1];
    if (long?.[1]) {
      // GNU sed takes any unambiguous beginning of a long option.
      if ('in-place'.startsWith(long[1])) return undefined;
      if ('expression'.startsWith(long[1]) || (long[1] !== 'f' && 'file'.startsWith(long[1]))) {
        scriptFromOption = true;
        if (!long[2]) index++;
      }
    } else if (short) {
      const letter = /[iIef]/.exec(short);
      if (letter?.[0].toLowerCase() === 'i') return undefined;
      if (letter) {
        scriptFromOption = true;
        if (letter.index === short.length - 1) index++;
      }
    } else {
      operands.push(arg);
    }
  }
  return scriptFromOption ? operands : operands.slice(1);
}
