/**
 * A second reading of a command line, by the shell's own rules for words.
 *
 * The syntax tree says how commands are joined; what a word holds once quotes are gone is read here. The parser
 * then lets a command pass only where both readings agree, so that a gap in the grammar cannot hide an argument.
 */

export interface BashExpansion {
  kind: 'command' | 'process' | 'parameter' | 'arithmetic' | 'braces';
  /** Of a plain `$NAME` or `${NAME}` only. */
  name?: string;
}

export interface WordToken {
  type: 'word';
  start: number;
  end: number;
  /** The word as written, quotes included. */
  raw: string;
  /** The word with quotes removed; expansions stand in it as written. */
  text: string;
  expansions: BashExpansion[];
  /** Where in `text` the first unquoted wildcard stands. */
  wildcardAt?: number;
}

export interface OperatorToken {
  type: 'operator';
  start: number;
  end: number;
  text: string;
  /** Of a redirection: the descriptor written before it. */
  fd?: number;
}

export type Token = WordToken | OperatorToken;

/** An expansion that the syntax tree found, by the offset at which it starts. */
export type KnownExpansions = ReadonlyMap<number, { end: number; expansion: BashExpansion }>;

export interface LexedCommand {
  tokens: Token[];
  /** The command with here-documents turned into plain input redirections; every offset stays as it was. */
  withoutHeredocs: string;
}

export class BashSyntaxError extends Error {
  override name = 'BashSyntaxError';
}

const OPERATOR = /;;&|;;|;&|&>>|&>|&&|&|\|\||\|&|\||<<<|<<-|<<|<&|<>|<|>>|>&|>\||>|[;()\n]/y;
const REDIRECT = /[<>]/;
const BLANK = /[ \t]/;
/** What may follow a `$` that stands for itself; in zsh more begins an expansion than in bash: `$=a`, `$^a`, `$é`. */
const AFTER_PLAIN_DOLLAR = /^(?:$|[ \t\n"'|)\]}/.,:;&<>]|\\[^\n])/;
const ANSI_C_ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', '\\': '\\', "'": "'", '"': '"' };

export function isRedirect(token: Token): boolean {
  return token.type === 'operator' && REDIRECT.test(token.text);
}

export function lexBash(source: string, known: KnownExpansions): LexedCommand {
  const tokens: Token[] = [];
  const blanked = source.split('');
  const heredocs: { operator: OperatorToken; delimiter: WordToken }[] = [];
  let position = 0;

  while (position < source.length) {
    const char = source.charAt(position);
    if (BLANK.test(char)) {
      position += 1;
    } else if (source.startsWith('\\\n', position)) {
      position += 2;
    } else if (char === '#') {
      const end = source.indexOf('\n', position);
      position = end < 0 ? source.length : end;
    } else {
      const operator = known.has(position) ? undefined : readOperator(source, position);
      const token = operator ?? readWord(source, position, known);
      position = token.end;
      const previous = tokens.at(-1);
      if (operator && isRedirect(operator)) takeDescriptor(tokens, operator);
      tokens.push(token);
      // The shell ends such a redirection at the dash: in "<&--delete" an argument follows.
      if (token.type === 'word' && /^[<>]&$/.test(previous?.text ?? '') && token.raw.startsWith('-')) {
        throw new BashSyntaxError('closing of a descriptor');
      }
      if (token.type === 'word' && previous?.type === 'operator' && /^<<-?$/.test(previous.text)) {
        heredocs.push({ operator: previous, delimiter: token });
        blanked.fill(' ', previous.end - previous.text.length + 1, previous.end);
      }
      if (operator?.text === '\n') {
        for (const heredoc of heredocs.splice(0)) {
          const end = skipHeredoc(source, position, heredoc.operator.text === '<<-', heredoc.delimiter);
          blanked.fill(' ', position, end);
          position = end;
        }
      }
    }
  }
  if (heredocs.length > 0) throw new BashSyntaxError('here-document without a body');
  return { tokens, withoutHeredocs: blanked.join('') };
}

function readOperator(source: string, start: number): OperatorToken | undefined {
  OPERATOR.lastIndex = start;
  const text = OPERATOR.exec(source)?.[0];
  if (!text) return undefined;
  if (source.startsWith('\\\n', start + text.length) && text !== '\n') {
    throw new BashSyntaxError('line continuation right after an operator');
  }
  return { type: 'operator', start, end: start + text.length, text };
}

/** The word right before a redirection may be its descriptor (`2>`), or a variable that would receive one (`{fd}>`). */
function takeDescriptor(tokens: Token[], operator: OperatorToken): void {
  const previous = tokens.at(-1);
  if (previous?.type !== 'word' || previous.end !== operator.start || operator.text.startsWith('&')) return;
  if (/^\{.*\}$/s.test(previous.raw)) throw new BashSyntaxError('redirection into a variable');
  if (!/^\d+$/.test(previous.raw)) return;
  tokens.pop();
  operator.fd = Number(previous.raw);
  operator.start = previous.start;
}

function readWord(source: string, start: number, known: KnownExpansions): WordToken {
  let position = start;
  let text = '';
  // The word's unquoted characters in their places; quoted ones stand as "x".
  let unquoted = '';
  const expansions: BashExpansion[] = [];

  const literal = (value: string) => {
    text += value;
    unquoted += 'x'.repeat(value.length);
  };
  const expand = (): boolean => {
    const found = known.get(position);
    if (!found) return false;
    literal(source.slice(position, found.end));
    expansions.push(found.expansion);
    position = found.end;
    return true;
  };
  const refuseHiddenExpansion = () => {
    const char = source.charAt(position);
    const next = source.slice(position + 1, position + 3);
    if (char === '`' || (char === '$' && !AFTER_PLAIN_DOLLAR.test(next))) {
      throw new BashSyntaxError(`unclear expansion at "${source.slice(position, position + 20)}"`);
    }
  };

  while (position < source.length) {
    const char = source.charAt(position);
    if (expand()) continue;
    if (/[ \t\n;&|<>()]/.test(char)) break;
    if (char === '\0') throw new BashSyntaxError('null byte');
    if (char === "'") {
      const end = source.indexOf("'", position + 1);
      if (end < 0) throw new BashSyntaxError('unclosed single quote');
      literal(source.slice(position + 1, end));
      position = end + 1;
    } else if (char === '"') {
      position += 1;
      while (source.charAt(position) !== '"') {
        if (position >= source.length) throw new BashSyntaxError('unclosed double quote');
        if (expand()) continue;
        refuseHiddenExpansion();
        if (/^\\[$`"\\\n]/.test(source.slice(position, position + 2))) {
          if (source.charAt(position + 1) !== '\n') literal(source.charAt(position + 1));
          position += 2;
        } else {
          literal(source.charAt(position));
          position += 1;
        }
      }
      position += 1;
    } else if (source.startsWith("$'", position)) {
      position += 2;
      while (source.charAt(position) !== "'") {
        if (position >= source.length) throw new BashSyntaxError('unclosed single quote');
        const escaped = source.charAt(position) === '\\';
        const value = escaped ? ANSI_C_ESCAPES[source.charAt(position + 1)] : source.charAt(position);
        if (value === undefined) throw new BashSyntaxError(`unsupported escape in $'...'`);
        literal(value);
        position += escaped ? 2 : 1;
      }
      position += 1;
    } else if (source.startsWith('$"', position)) {
      throw new BashSyntaxError('translated string $"..."');
    } else if (source.startsWith('\\\n', position)) {
      // It could join what reads as two things, and in zsh a command begins after "a}\<newline>".
      throw new BashSyntaxError('line continuation without a blank before it');
    } else if (char === '\\') {
      if (position + 1 >= source.length) throw new BashSyntaxError('backslash at the end');
      literal(source.charAt(position + 1));
      position += 2;
    } else {
      refuseHiddenExpansion();
      text += char;
      unquoted += char;
      position += 1;
    }
  }

  if (hasBraceList(unquoted)) expansions.push({ kind: 'braces' });
  const wildcardAt = findWildcard(unquoted);
  return {
    type: 'word',
    start,
    end: position,
    raw: source.slice(start, position),
    text,
    expansions,
    ...(wildcardAt >= 0 && { wildcardAt }),
  };
}

function findWildcard(unquoted: string): number {
  // With extended globs of zsh, `^x` stands for all files but x.
  if (unquoted.startsWith('^')) return 0;
  const open = unquoted.indexOf('[');
  const any = unquoted.search(/[*?]/);
  const isSet = open >= 0 && unquoted.lastIndexOf(']') > open;
  return isSet && (any < 0 || open < any) ? open : any;
}

/** `{a,b}` and `{1..3}` become several words; `HEAD^{tree}` and `{}` stay as they are. */
function hasBraceList(unquoted: string): boolean {
  let depth = 0;
  let separated = false;
  for (let index = 0; index < unquoted.length; index += 1) {
    const char = unquoted.charAt(index);
    if (char === '{') depth += 1;
    else if (char === '}') {
      if (separated) return true;
      depth = Math.max(0, depth - 1);
    } else if (depth > 0 && (char === ',' || unquoted.startsWith('..', index))) separated = true;
  }
  return false;
}

function skipHeredoc(source: string, start: number, stripTabs: boolean, delimiter: WordToken): number {
  const quoted = delimiter.raw !== delimiter.text;
  let position = start;
  while (position < source.length) {
    const newline = source.indexOf('\n', position);
    const end = newline < 0 ? source.length : newline;
    const line = source.slice(position, end);
    if ((stripTabs ? line.replace(/^\t+/, '') : line) === delimiter.text) {
      const body = source.slice(start, position);
      if (!quoted && /(?<!\\)(?:\\\\)*(?:`|\$[\w({[*@#?$!-])/.test(body)) {
        delimiter.expansions.push({ kind: body.includes('`') || body.includes('$(') ? 'command' : 'parameter' });
      }
      return end;
    }
    // The shell joins such a line with the next one before it looks for the delimiter.
    if (!quoted && line.endsWith('\\')) throw new BashSyntaxError('line continuation in a here-document');
    position = end + 1;
  }
  throw new BashSyntaxError(`here-document is not ended by "${delimiter.text}"`);
}
