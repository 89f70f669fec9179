/*
 * Turns a diagram's source into a picture, and shows the source as a code block while there is
 * none. `useDiagram` first asks for a picture that is already known; failing that, it waits for a
 * pause in the changes, has one drawn and keeps it in state. The same picture serves the block and
 * the viewer over the whole window.
 */
import { cx } from 'class-variance-authority';
import { Maximize2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { useTheme } from '../../ui/theme/ThemeProvider.tsx';
import { CopyButton } from '../overlays/CopyButton.tsx';
import { DiagramViewer } from '../overlays/DiagramViewer.tsx';
import { CodeBlock } from './CodeBlock.tsx';
import { drawDiagram, getDiagram } from './mermaid.ts';

export interface MarkdownMermaidBlockProps {
  code: string;
  className?: string | undefined;
  /** Shows the button that opens the diagram over the whole window. */
  showExpandButton?: boolean | undefined;
}

/** A source that is still being written changes with every word. */
const PAUSE_MS = 250;

export function MarkdownMermaidBlock({ code, className, showExpandButton = true }: MarkdownMermaidBlockProps) {
  const t = useT();
  const { isDark } = useTheme();
  const [isExpanded, setExpanded] = useState(false);
  const svg = useDiagram(code, isDark);
  if (!svg) return <CodeBlock code={code} language="mermaid" className={className} />;
  return (
    <section className={cx('rich-block diagram-block', className)}>
      <Picture svg={svg} />
      <div className="code-block-actions" data-touch-reveal="true" data-search-exclude="true">
        <CopyButton content={code} title={t('common.copyCode')} isSmall />
        {showExpandButton && (
          <IconButton label={t('preview.openMermaidFullscreen')} isSmall onClick={() => setExpanded(true)}>
            <Maximize2 />
          </IconButton>
        )}
      </div>
      <DiagramViewer isOpen={isExpanded} onClose={() => setExpanded(false)} svg={svg} code={code} />
    </section>
  );
}

/** Undefined until there is a picture, and for a source with an error. */
function useDiagram(code: string, isDark: boolean): string | undefined {
  // The last picture stays while a changed source waits for its own, so the block does not fall
  // back to code with every word.
  const [drawn, setDrawn] = useState<string>();
  const known = getDiagram(code, isDark);
  useEffect(() => {
    if (known) {
      // Kept in state as well, to have something to show when the code moves on to a source that
      // is not known yet.
      setDrawn(known);
      return;
    }
    // A timer can be cleared, but a drawing under way goes on; the flag drops its late result,
    // which could otherwise replace a newer one. Changes at 0, 100 and 200 ms start one drawing,
    // at 450 ms.
    let isCurrent = true;
    const timer = setTimeout(() => {
      drawDiagram(code, isDark).then(
        (svg) => isCurrent && setDrawn(svg),
        (error: unknown) => {
          console.warn('[MarkdownMermaidBlock] The diagram cannot be drawn:', error);
          // Brings the code block back in place of a picture that no longer fits the source.
          if (isCurrent) setDrawn(undefined);
        },
      );
    }, PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [code, isDark, known]);
  // `known` goes first, as the state may still hold the picture of the code or theme before, until
  // the effect has run.
  return known ?? drawn;
}

function Picture({ svg }: { svg: string }) {
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the library has cleaned it
  return <div className="diagram" dangerouslySetInnerHTML={{ __html: svg }} />;
}
