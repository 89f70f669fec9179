const UNCLOSED_QUOTE_ERROR =
  'Parse error: unclosed quote in browser_tool command. An argument that starts with a quote must end with the same quote (escape inner quotes with \\, or use array mode).';

const ESCAPES: Readonly<Record<string, string>> = {
  n: '\n',
  t: '\t',
  r: '\r',
  '"': '"',
  "'": "'",
  '\\': '\\',
  ';': ';',
};

/** Splits a text at its semicolons into single commands, which keep their quotes and backslashes. */
export function splitBatchCommands(text: string): string[] {
  const pieces: string[] = [];
  let piece = '';
  let atTokenStart = true;
  let index = 0;
  while (index < text.length) {
    const character = text.charAt(index);
    if (character === ';') {
      pieces.push(piece);
      piece = '';
      atTokenStart = true;
      index++;
      continue;
    }
    const end = endOfRun(text, index, atTokenStart);
    piece += text.slice(index, end);
    atTokenStart = end === index + 1 && /\s/.test(character);
    index = end;
  }
  pieces.push(piece);
  return pieces.map((command) => command.trim()).filter((command) => command !== '');
}

/** The words of one command: quotes removed, escapes decoded. */
export function tokenizeCommand(text: string): string[] {
  const tokens: string[] = [];
  let token: string | undefined;
  let index = 0;
  while (index < text.length) {
    const character = text.charAt(index);
    if (/\s/.test(character)) {
      if (token !== undefined) tokens.push(decodeEscapes(token));
      token = undefined;
      index++;
    } else if (isQuote(character) && token === undefined) {
      const end = endOfRun(text, index, true);
      token = text.slice(index + 1, end - 1);
      index = end;
    } else {
      const end = character === '\\' ? index + 2 : index + 1;
      token = (token ?? '') + text.slice(index, end);
      index = end;
    }
  }
  if (token !== undefined) tokens.push(decodeEscapes(token));
  return tokens;
}

/** Where the escaped pair, the quoted run or the single character at `index` ends. */
function endOfRun(text: string, index: number, atTokenStart: boolean): number {
  const character = text.charAt(index);
  if (character === '\\') return index + 2;
  if (!isQuote(character)) return index + 1;
  const close = findClosingQuote(text, index, atTokenStart);
  if (close !== -1) return close + 1;
  if (atTokenStart) throw new Error(UNCLOSED_QUOTE_ERROR);
  return index + 1;
}

/**
 * A quote that starts a word closes only before a blank, a semicolon or the end, so that it may hold further quotes.
 * Any other quote closes at the next one of its word: "Don't" has no closing quote.
 */
function findClosingQuote(text: string, open: number, atTokenStart: boolean): number {
  for (let index = open + 1; index < text.length; index++) {
    const character = text.charAt(index);
    if (character === '\\') index++;
    else if (!atTokenStart && /\s/.test(character)) return -1;
    else if (character === text.charAt(open) && (!atTokenStart || /^(?:[\s;]|$)/.test(text.charAt(index + 1)))) {
      return index;
    }
  }
  return -1;
}

function decodeEscapes(text: string): string {
  return text.replace(/\\(.)/g, (pair, character: string) => ESCAPES[character] ?? pair);
}

function isQuote(character: string): boolean {
  return character === '"' || character === "'";
}
