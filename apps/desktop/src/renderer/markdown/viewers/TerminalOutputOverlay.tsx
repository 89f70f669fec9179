/*
 * Shows a command and its output like a terminal, inside a preview overlay. The output is split
 * into segments by its colour codes, and each segment becomes a span with its own style. The kind
 * of tool selects the badge in the header and changes nothing about the output.
 */
import { FolderSearch, Search, SquareTerminal } from 'lucide-react';
import { useMemo } from 'react';
import { useT } from '../../ui/i18n.ts';
import { Badge } from '../../ui/kit/Badge.tsx';
import type { OverlayTypeBadge } from '../overlays/OverlayHeader.tsx';
import { PreviewOverlay } from '../overlays/PreviewOverlay.tsx';
import { parseAnsi } from './ansi.ts';
import { ContentFrame } from './ContentFrame.tsx';
import type { ResultOverlayProps } from './types.ts';

export type TerminalToolType = 'bash' | 'grep' | 'glob';

/**
 * The record type demands an entry for each kind, so a kind added to `TerminalToolType` does not
 * compile until it has a badge here.
 */
const BADGES: Readonly<Record<TerminalToolType, OverlayTypeBadge>> = {
  bash: { icon: <SquareTerminal />, label: 'Bash', variant: 'gray' },
  grep: { icon: <Search />, label: 'Grep', variant: 'green' },
  glob: { icon: <FolderSearch />, label: 'Glob', variant: 'purple' },
};

export interface TerminalOutputOverlayProps extends ResultOverlayProps {
  command: string;
  /** May carry colour codes. */
  output: string;
  /**
   * Shown only when it is known and not zero: 2 gives "exit 2", while 0 and undefined give
   * nothing.
   */
  exitCode?: number | undefined;
  toolType?: TerminalToolType | undefined;
  description?: string | undefined;
}

/** A command with what it printed. */
export function TerminalOutputOverlay(props: TerminalOutputOverlayProps) {
  const { command, output, exitCode, toolType = 'bash', description = '' } = props;
  const { isOpen, onClose, theme, embedded, error } = props;
  const t = useT();
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      embedded={embedded}
      typeBadge={BADGES[toolType]}
      title={description}
      error={error === undefined ? undefined : { label: 'Command Failed', message: error }}
    >
      <ContentFrame title={t('overlay.terminal')}>
        <div className="terminal" style={{ colorScheme: theme }}>
          <pre className="command-line">{command}</pre>
          <TerminalText text={output} />
          {exitCode !== undefined && exitCode !== 0 && <Badge tone="destructive">exit {exitCode}</Badge>}
        </div>
      </ContentFrame>
    </PreviewOverlay>
  );
}

/**
 * Segments are rendered in the order of the text, and a colour that is undefined sets no style, so
 * the span inherits it.
 */
function TerminalText({ text }: { text: string }) {
  // Parsed again only when the text changes, not when the overlay renders for another reason such
  // as a new theme.
  const segments = useMemo(() => parseAnsi(text), [text]);
  return (
    <pre className="terminal-output">
      {segments.map(({ text, fg, bg, bold }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a segment is its place in the text
        <span key={index} style={{ color: fg, backgroundColor: bg, fontWeight: bold ? 700 : undefined }}>
          {text}
        </span>
      ))}
    </pre>
  );
}
