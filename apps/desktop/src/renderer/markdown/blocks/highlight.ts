import type { GrammarState, ThemedToken } from 'shiki/core';

/** A run of text in one style; without a colour it has the one of the text around it. */
export interface CodeToken {
  text: string;
  color?: string | undefined;
  isItalic?: boolean | undefined;
  isBold?: boolean | undefined;
}

export type CodeLine = readonly CodeToken[];

export interface HighlightRequest {
  code: string;
  language: string;
  /** Name of a highlighter theme. */
  theme: string;
  isDark: boolean;
}

const MAX_CACHED = 200;
/** Shared by all blocks; the one used longest ago is first. */
const cache = new Map<string, readonly CodeLine[]>();

function cacheKey({ theme, language, code }: HighlightRequest): string {
  return `${theme}:${language}:${code}`;
}

export function getHighlighted(request: HighlightRequest): readonly CodeLine[] | undefined {
  const key = cacheKey(request);
  const lines = cache.get(key);
  if (lines) {
    cache.delete(key);
    cache.set(key, lines);
  }
  return lines;
}

/** So long may a run keep the page from answering. */
const SLICE_MS = 8;
const SLICE_LINES = 20;
/** Longer lines are data. */
const MAX_LINE_LENGTH = 2000;

/** Colours a text that may still grow, such as one that a model is writing: no line is read twice. */
export class CodeHighlighter {
  /** Whole lines that are done. */
  #text = '';
  #lines: CodeLine[] = [];
  #state: GrammarState | undefined;
  #style = '';
  #cachedKey: string | undefined;

  /** The lines that are done and still at the start of the code. */
  getLines({ code, language, theme }: HighlightRequest): readonly CodeLine[] {
    return this.#style === `${theme}:${language}` && code.startsWith(this.#text) ? this.#lines : [];
  }

  /** Undefined when it was stopped; what has been done by then is kept. */
  async highlight(request: HighlightRequest, signal: AbortSignal): Promise<readonly CodeLine[] | undefined> {
    const { code, isDark } = request;
    const { loadHighlighter } = await import('./shiki.ts');
    const { highlighter, language, theme } = await loadHighlighter(request.language, request.theme, isDark);
    if (signal.aborted) return undefined;

    if (this.getLines(request).length === 0) {
      this.#text = '';
      this.#lines = [];
      this.#state = undefined;
      this.#style = `${request.theme}:${request.language}`;
    }
    const read = (text: string) => {
      const { tokens, fg, grammarState } = highlighter.codeToTokens(text, {
        lang: language,
        theme,
        tokenizeMaxLineLength: MAX_LINE_LENGTH,
        ...(this.#state && { grammarState: this.#state }),
      });
      return { state: grammarState, lines: tokens.map((line) => toCodeLine(line, fg, theme)) };
    };

    let sliceStart = performance.now();
    while (true) {
      const text = takeLines(code, this.#text.length, SLICE_LINES);
      if (text === '') break;
      const { state, lines } = read(text.slice(0, -1));
      this.#text += text;
      this.#lines = this.#lines.concat(lines);
      this.#state = state;
      if (performance.now() - sliceStart < SLICE_MS) continue;
      await new Promise((resolve) => setTimeout(resolve));
      if (signal.aborted) return undefined;
      sliceStart = performance.now();
    }
    const result = [...this.#lines, ...read(code.slice(this.#text.length)).lines];
    this.#remember(request, result);
    return result;
  }

  /** A longer text takes the place of its own beginning. */
  #remember(request: HighlightRequest, lines: readonly CodeLine[]): void {
    const key = cacheKey(request);
    if (this.#cachedKey !== undefined && key.startsWith(this.#cachedKey)) cache.delete(this.#cachedKey);
    this.#cachedKey = key;
    cache.set(key, lines);
    const [oldest] = cache.keys();
    if (cache.size > MAX_CACHED && oldest !== undefined) cache.delete(oldest);
  }
}

/** Whole lines with their line breaks; empty when only an unfinished one is left. */
function takeLines(code: string, start: number, count: number): string {
  let end = start;
  for (let taken = 0; taken < count; taken += 1) {
    const lineBreak = code.indexOf('\n', end);
    if (lineBreak === -1) break;
    end = lineBreak + 1;
  }
  return code.slice(start, end);
}

/** Colours of the usual themes that are too faint to read on paper. */
const READABLE: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  'github-light': { '#d73a49': '#cb2f3e', '#6a737d': '#5f6770', '#e36209': '#b84a00' },
  'github-dark': { '#6a737d': '#959da5' },
};

const ITALIC = 1;
const BOLD = 2;

function toCodeLine(tokens: readonly ThemedToken[], plainColor: string | undefined, theme: string): CodeLine {
  const line: CodeToken[] = [];
  for (const { content, color: themeColor = '', fontStyle = 0 } of tokens) {
    const name = themeColor.toLowerCase();
    const color = name === plainColor?.toLowerCase() ? undefined : (READABLE[theme]?.[name] ?? name) || undefined;
    const isItalic = (fontStyle & ITALIC) !== 0;
    const isBold = (fontStyle & BOLD) !== 0;
    const last = line.at(-1);
    const isSame = last?.color === color && last?.isItalic === isItalic && last.isBold === isBold;
    if (last && (isSame || content.trim() === '')) last.text += content;
    else line.push({ text: content, color, isItalic, isBold });
  }
  return line;
}
