import { type CSSProperties, memo, useEffect, useMemo, useRef, useState } from 'react';
import { useTheme } from '../../ui/theme/ThemeProvider.tsx';
import { CodeHighlighter, type CodeLine, getHighlighted } from './highlight.ts';

export interface HighlightedCodeProps {
  code: string;
  language?: string | undefined;
  /** The window's when absent. */
  theme?: 'light' | 'dark' | undefined;
  /** Name of a highlighter theme, instead of the one that goes with `theme`. */
  shikiTheme?: string | undefined;
  /** Once, when the code has its colours or has failed to get them. */
  onReady?: (() => void) | undefined;
}

/** Lines that are drawn, and drawn again, together. */
const CHUNK_LINES = 50;

/** Code in its colours, as plain text until they are known. */
export function HighlightedCode(props: HighlightedCodeProps) {
  const { code, language = 'text' } = props;
  const colored = useColoredLines(props, language);
  const chunks = useMemo(() => {
    const lines = code.split('\n');
    const count = Math.ceil(lines.length / CHUNK_LINES);
    return Array.from({ length: count }, (_, index) => {
      const text = lines.slice(index * CHUNK_LINES, (index + 1) * CHUNK_LINES).join('\n');
      return index < count - 1 ? `${text}\n` : text;
    });
  }, [code]);
  return chunks.map((text, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a chunk is its place in the code
    <CodeChunk key={index} text={text} lines={colored.slice(index * CHUNK_LINES, (index + 1) * CHUNK_LINES)} />
  ));
}

function useColoredLines({ code, theme, shikiTheme, onReady }: HighlightedCodeProps, language: string) {
  const window = useTheme();
  const isDark = theme ? theme === 'dark' : window.isDark;
  const themeName = shikiTheme ?? (isDark === window.isDark ? window.shikiTheme : `github-${theme}`);
  const request = useMemo(() => ({ code, language, theme: themeName, isDark }), [code, language, themeName, isDark]);
  const [highlighter] = useState(() => new CodeHighlighter());
  // Only to render again: the lines come from the cache.
  const [, setDone] = useState<unknown>();
  const cached = getHighlighted(request);
  const isReady = cached !== undefined || language === 'text';
  const notifyReady = useRef(onReady);

  useEffect(() => {
    if (isReady) return;
    const abort = new AbortController();
    const finish = () => !abort.signal.aborted && setDone(request);
    highlighter.highlight(request, abort.signal).then(finish, (error: unknown) => {
      console.warn(`Code in "${request.language}" stays without colours:`, error);
      notifyReady.current?.();
    });
    return () => abort.abort();
  }, [highlighter, request, isReady]);

  useEffect(() => {
    if (!isReady) return;
    const frame = requestAnimationFrame(() => {
      notifyReady.current?.();
      notifyReady.current = undefined;
    });
    return () => cancelAnimationFrame(frame);
  }, [isReady]);
  return cached ?? highlighter.getLines(request);
}

interface CodeChunkProps {
  text: string;
  /** Fewer than the text has when the rest has no colours yet. */
  lines: readonly CodeLine[];
}

const CodeChunk = memo(function CodeChunk({ text, lines }: CodeChunkProps) {
  if (lines.length === 0) return <span className="code-chunk">{text}</span>;
  const known = lines.reduce((length, line) => length + line.reduce((sum, token) => sum + token.text.length, 1), 0);
  return (
    <span className="code-chunk">
      {lines.map((line, index) => [
        index > 0 && '\n',
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place in the code
        <Line key={index} tokens={line} />,
      ])}
      {text.slice(known - 1)}
    </span>
  );
}, isSameChunk);

function isSameChunk(previous: CodeChunkProps, next: CodeChunkProps): boolean {
  return (
    previous.text === next.text &&
    previous.lines.length === next.lines.length &&
    previous.lines.every((line, index) => line === next.lines[index])
  );
}

/** Of code that is being written, only the new lines are drawn. */
const Line = memo(function Line({ tokens }: { tokens: CodeLine }) {
  // biome-ignore lint/suspicious/noArrayIndexKey: a token is its place in the line
  return tokens.map((token, place) => <Token key={place} {...token} />);
});

function Token({ text, color, isItalic, isBold }: CodeLine[number]) {
  if (!color && !isItalic && !isBold) return text;
  const style: CSSProperties = {
    color,
    fontStyle: isItalic ? 'italic' : undefined,
    fontWeight: isBold ? 600 : undefined,
  };
  return <span style={style}>{text}</span>;
}
