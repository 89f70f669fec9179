import { findClosingDelimiter } from './delimited.ts';
import { type Argument, type OptionTable, scanArguments } from './options.ts';

const UNINSPECTED = 'loads AWK source or native code that cannot be inspected safely';
/** gawk connects to a host for a file such as "/inet/tcp/0/host/80", and the name may carry what was read. */
const NETWORK = 'awk may only read files whose names stand in the command, since others may be network connections';
const explain = (names: string[], what: string) => Object.fromEntries(names.map((name) => [name, `${name} ${what}`]));

const AWK_OPTIONS: OptionTable = {
  flags: 'bchkMnNOPrsStV',
  values: 'eFvW',
  long: 'version help posix traditional re-interval characters-as-bytes csv bignum non-decimal-data optimize no-optimize sandbox use-lc-numeric lint? field-separator= assign= source=',
  refused: {
    ...explain(['-f', '-E', '-l', '-i', '--file', '--exec', '--include', '--load'], UNINSPECTED),
    ...explain(['-d', '-p', '-o', '-D'], 'writes AWK diagnostic output to a file'),
    ...explain(['--dump-variables', '--profile', '--pretty-print', '--debug'], 'writes diagnostic output to a file'),
  },
  dashValues: ['-e', '--source'],
  stopsAtOperand: true,
};

export function getDangerousAwkReason(words: readonly string[]): string | undefined {
  const { refusal, programs } = readAwkArguments(words);
  if (refusal) return refusal;
  if (words.some((word) => /^\/inet[46]?\/(?:tcp|udp)\//.test(word))) return NETWORK;
  for (const program of programs) {
    const reason = getDangerousAwkProgramReason(program.text);
    if (reason) return reason;
  }
  return undefined;
}

/** The program texts of an awk command, with their places among its arguments. */
export function readAwkArguments(words: readonly string[]): { refusal?: string; programs: Argument[] } {
  const { refusal, options, operands } = scanArguments('awk', words.slice(1), AWK_OPTIONS);
  if (refusal) return { refusal, programs: [] };
  for (const { name, text } of options) {
    if (name !== '-W' || /^(?:version|help|usage)$/.test(text)) continue;
    const reason = /^exec(?:[=,]|$)/i.test(text)
      ? 'mawk -W exec loads an external AWK program'
      : `awk -W ${text} is not on the list of options that only read`;
    return { refusal: reason, programs: [] };
  }
  const sources = options.filter(({ name }) => name === '-e' || name === '--source');
  return { programs: sources.length > 0 ? sources : operands.slice(0, 1) };
}

interface AwkToken {
  kind: 'word' | 'string' | 'regex' | 'newline' | 'symbol';
  value: string;
  /** How many parentheses are open around it. */
  depth: number;
}

export function getDangerousAwkProgramReason(program: string): string | undefined {
  const tokens = tokenizeAwkSafetySyntax(program);
  if (!tokens) return 'awk program is unclear: a "/" or a backslash could be read in two ways';
  /** The print statement that the current token may still belong to. */
  let print: AwkToken | undefined;
  let isInGetline = false;
  for (const [index, token] of tokens.entries()) {
    const { kind, value, depth } = token;
    if (kind === 'word') {
      if (value === 'system') return 'awk system() executes arbitrary shell commands';
      if (value === 'print' || value === 'printf') print = token;
      if (value === 'getline') isInGetline = true;
      if (value === 'ARGV' || value === 'SYMTAB') return NETWORK;
    }
    if (kind !== 'symbol') continue;
    if (value === '@') {
      const name = tokens[index + 1]?.value;
      return name === 'include' || name === 'load'
        ? `awk @${name} ${UNINSPECTED}`
        : 'awk @ calls a function whose name is only known when the program runs';
    }
    const inPrint = print !== undefined && depth <= print.depth;
    if (value === '|' || value === '|&') {
      const next = tokens.slice(index + 1).find((later) => later.kind !== 'newline');
      if (next?.value === 'getline' || !print) return 'awk command pipes to getline execute external commands';
      return `awk ${print.value} pipe executes an external command`;
    }
    if (inPrint && (value === '>' || value === '>>'))
      return `awk ${print?.value} redirection writes to an arbitrary file`;
    // A line break does not end the statement for sure: after a comma, for one, it goes on.
    if (inPrint && (value === ';' || value === '}')) print = undefined;
    if (value === ';' || value === '}') isInGetline = false;
    if (isInGetline && value === '<' && !isPlainFile(tokens[index + 1], tokens[index + 2])) return NETWORK;
  }
  return undefined;
}

function isPlainFile(name: AwkToken | undefined, next: AwkToken | undefined): boolean {
  if (name?.kind !== 'string' || /\\|^"\/inet/.test(name.value)) return false;
  return next === undefined || next.kind === 'newline' || (next.kind === 'symbol' && !/^[($]$/.test(next.value));
}

/** Words after which a "/" opens a regular expression. After a name or a value it divides. */
const BEFORE_REGEX = new Set(
  'print printf return in else do case exit delete BEGIN END BEGINFILE ENDFILE and or not'.split(' '),
);
/** Words that may stand alone or take something: versions differ on what a "/" after them is. */
const UNCLEAR_BEFORE_SLASH = new Set([
  'getline',
  'length',
  'next',
  'nextfile',
  'break',
  'continue',
  'func',
  'function',
]);

/** The tokens of a program, or nothing when a "/" or a backslash could be taken in two ways. */
export function tokenizeAwkSafetySyntax(source: string): AwkToken[] | undefined {
  const tokens: AwkToken[] = [];
  /** For each open parenthesis, whether it holds the condition of a statement. */
  const conditions: boolean[] = [];
  let closedCondition = false;
  let position = 0;

  /** What a "/" means after the tokens so far. */
  const slash = (): 'regex' | 'division' | 'unclear' => {
    const previous = tokens.at(-1);
    if (!previous || previous.kind === 'newline') return 'regex';
    if (previous.kind === 'word') {
      if (UNCLEAR_BEFORE_SLASH.has(previous.value)) return 'unclear';
      return BEFORE_REGEX.has(previous.value) ? 'regex' : 'division';
    }
    if (previous.kind !== 'symbol') return 'division';
    if (previous.value === ')') return closedCondition ? 'regex' : 'division';
    if (previous.value === ']' || previous.value === '++' || previous.value === '--') return 'division';
    return previous.value === '$' ? 'unclear' : 'regex';
  };

  /** After anything but a variable that begins a statement, gawk may take "/=" for the start of an expression. */
  const isPlainAssignment = () => tokens.at(-1)?.kind === 'word' && /^[\n{};(]?$/.test(tokens.at(-2)?.value ?? '');

  while (position < source.length) {
    const rest = source.slice(position);
    let kind: AwkToken['kind'] = 'symbol';
    let value = /^(?:[ \t\r]|\\\r?\n)+|^#[^\n]*/.exec(rest)?.[0];
    if (value !== undefined) {
      position += value.length;
      continue;
    }
    if (rest.startsWith('\n')) {
      kind = 'newline';
      value = '\n';
    } else if (rest.startsWith('"')) {
      kind = 'string';
      value = /^"(?:[^"\\\n]|\\.)*"/s.exec(rest)?.[0];
    } else if (rest.startsWith('/')) {
      const meaning = slash();
      if (meaning === 'unclear') return undefined;
      if (meaning === 'division' && rest.startsWith('/=') && !isPlainAssignment()) return undefined;
      if (meaning === 'regex') kind = 'regex';
      value = meaning === 'regex' ? readRegex(rest) : '/';
    } else if (/^[A-Za-z_]/.test(rest)) {
      kind = 'word';
      value = /^\w+/.exec(rest)?.[0];
    } else if (/^\.?\d/.test(rest)) {
      kind = 'string';
      value = /^(?:0[xX][\da-fA-F]+|[\d.]+(?:[eE][+-]?\d+)?)/.exec(rest)?.[0];
    } else if (!rest.startsWith('\\')) {
      value = /^(?:>>|\|&|==|!=|<=|>=|!~|&&|\|\||\+\+|--|.)/s.exec(rest)?.[0];
    }
    if (value === undefined) return undefined;

    if (value === '(' && kind === 'symbol') {
      const before = tokens.at(-1);
      tokens.push({ kind, value, depth: conditions.length });
      conditions.push(before?.kind === 'word' && ['if', 'while', 'for', 'switch'].includes(before.value));
    } else {
      if (value === ')' && kind === 'symbol') closedCondition = conditions.pop() ?? false;
      tokens.push({ kind, value, depth: conditions.length });
    }
    position += value.length;
  }
  return tokens;
}

function readRegex(rest: string): string | undefined {
  const end = findClosingDelimiter(rest.slice(1), '/', 'regex');
  return end === undefined ? undefined : rest.slice(0, end + 2);
}
