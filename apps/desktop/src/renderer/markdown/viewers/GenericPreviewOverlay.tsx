/*
 * Shows a text as a code block in a preview overlay, or two texts in columns. One language is
 * settled first, from the caller, the title or the text itself, in this order. It then serves the
 * badge and the blocks alike, so both columns are highlighted by the same rules.
 */
import { useMemo } from 'react';
import { useT } from '../../ui/i18n.ts';
import { CodeBlock } from '../blocks/CodeBlock.tsx';
import { languageFromExtension } from '../blocks/languages.ts';
import { PreviewOverlay } from '../overlays/PreviewOverlay.tsx';
import { ContentFrame } from './ContentFrame.tsx';
import { detectLanguage } from './detect-language.ts';
import type { ResultOverlayProps } from './types.ts';

export interface GenericPreviewOverlayProps extends ResultOverlayProps {
  content: string;
  language?: string | undefined;
  title?: string | undefined;
  /** Shows two texts side by side instead of `content`. */
  diffMode?: boolean | undefined;
  /**
   * Read only in `diffMode`, like `modifiedContent`; an absent one is shown as empty text.
   */
  originalContent?: string | undefined;
  modifiedContent?: string | undefined;
}

/** Any text or code. */
export function GenericPreviewOverlay(props: GenericPreviewOverlayProps) {
  const { content, title, diffMode = false, originalContent = '', modifiedContent = '' } = props;
  const { isOpen, onClose, theme, embedded, error } = props;
  const t = useT();
  const shownTitle = title || t('overlay.preview');
  // In `diffMode` the language is detected from the modified text, as `content` is not shown then.
  const sample = diffMode ? modifiedContent : content;
  // An empty string falls through to the next source just as undefined does. The title is tried
  // before the text is examined.
  const language = useMemo(
    () => props.language || languageFromTitle(title) || detectLanguage(sample),
    [props.language, title, sample],
  );
  const block = (code: string) => <CodeBlock code={code} language={language} mode="minimal" forcedTheme={theme} />;
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      embedded={embedded}
      typeBadge={{ label: language, variant: 'gray' }}
      title={shownTitle}
      error={error === undefined ? undefined : { label: 'Tool Failed', message: error }}
    >
      <ContentFrame title={t('overlay.preview')} maxWidth={diffMode ? 1400 : undefined}>
        {diffMode ? (
          <div className="text-columns">
            <section>
              <h3>Original</h3>
              {block(originalContent)}
            </section>
            <section>
              <h3>Modified</h3>
              {block(modifiedContent)}
            </section>
          </div>
        ) : (
          block(content)
        )}
      </ContentFrame>
    </PreviewOverlay>
  );
}

/** Undefined when the title is no file's name, or says nothing. */
function languageFromTitle(title = ''): string | undefined {
  // 'src/run.ts' is looked up by its extension, but 'Result' has neither slash nor dot and gives
  // undefined. A lookup that ends in 'text' is dropped too, so that the content can still decide.
  const language = /[/.]/.test(title) ? languageFromExtension(title) : 'text';
  return language === 'text' ? undefined : language;
}
