/*
 * Draws the changes of one file with the diff library, in themes that let the window's background
 * through. A patch or a pair of versions is parsed into the library's own form and given a
 * language, then drawn with the defaults below and the caller's options over them. The themes and
 * the library's messages are shared by all diffs of the window, whereas the parsed diff and the
 * options belong to one component.
 */
import {
  DEFAULT_THEMES,
  type DiffsTheme,
  type FileDiffMetadata,
  getSingularPatch,
  i18n,
  parseDiffFromFile,
  registerCustomTheme,
  resolveTheme,
  setLanguageOverride,
} from '@pierre/diffs';
import { FileDiff, type FileDiffOptions } from '@pierre/diffs/react';
import { useEffect, useMemo } from 'react';
import { useT } from '../../ui/i18n.ts';

let hasThemes = false;

/** Makes "orvik-dark" and "orvik-light": the renderer's own themes on the window's paper. */
export function registerDiffThemes(): void {
  // Called on every render of `DiffRenderer`; only the first call registers.
  if (hasThemes) return;
  hasThemes = true;
  for (const mode of ['dark', 'light'] as const) {
    const name = `orvik-${mode}`;
    const load = async (): Promise<DiffsTheme> => {
      const theme = await resolveTheme(DEFAULT_THEMES[mode]);
      const colors = { ...theme.colors, 'editor.background': 'transparent' };
      // The inner theme carries a name and background of its own, so both are replaced here as
      // well as on the outside.
      const textmate = theme.textmate && { ...theme.textmate, name, bg: 'transparent', colors };
      return { ...theme, name, bg: 'transparent', colors, ...(textmate && { textmate }) };
    };
    registerCustomTheme(name, load, 'diffs');
  }
}

/** For the tree that the renderer draws in, which no style sheet of the page reaches. */
const STYLES = `
  :host { --diffs-fg: var(--diff-text); }
  [data-separator=simple] { min-height: 0; margin-block: 6px; border-top: 1px solid var(--border); background: none; }
  [data-separator=simple]:first-child { display: none; }
  [data-separator-content], [data-expand-button] { border: 0 !important; background: none !important; }
  [data-diff-span] { border-radius: 0; }
  /* Changed lines of a dark window as faint as --diff-add and --diff-del. */
  [data-line] { --mix-dark: 85% !important; }
  [data-disable-line-numbers] [data-gutter] { display: none !important; }
  [data-indicators=classic] [data-line] { padding-inline: calc(15px + 2ch) 15px; }
  [data-indicators=classic] [data-line]::before { left: 15px !important; color: inherit !important; }
`;

const HEADER_LINK = `
  [data-diffs-header] { cursor: pointer; }
  [data-diffs-header]:hover [data-title] { text-decoration: underline; }
`;

export interface DiffRendererProps {
  /** One file's changes, or its two versions. */
  source: string | { original: string; modified: string; filePath: string };
  isDark: boolean;
  options: FileDiffOptions<undefined, undefined>;
  /** Colours words too. Without it the text has one ink, and colour means change. */
  language?: string | undefined;
  /**
   * Only changes the look of the header, which is hidden unless `options` sets `disableFileHeader`
   * to false.
   */
  hasHeaderLink?: boolean | undefined;
}

/** Loaded when the first diff shows. */
export default function DiffRenderer(props: DiffRendererProps) {
  const { source, isDark, options, language = 'text', hasHeaderLink } = props;
  // Not in an effect: those of a child run before its parent's, so `FileDiff` could ask for a
  // theme by name before it is registered.
  registerDiffThemes();
  const t = useT();
  useEffect(() => {
    i18n.set({
      locale: document.documentElement.lang,
      messages: {
        // The renderer puts the number in.
        unmodifiedLines: t('diff.unmodifiedLines', { lines: '{count}' }),
        expandAll: t('diff.expandAll'),
        expandLine: t('diff.showFullLine'),
        noNewlineAtEndOfFile: t('diff.noNewlineAtEnd'),
      },
    });
  }, [t]);
  // A patch is compared by its text, but a pair of versions by identity: a caller that builds the
  // object anew in each render has it parsed each time.
  const fileDiff = useMemo(() => setLanguageOverride(parseSource(source), language), [source, language]);
  // `options` is spread last, so a caller's value wins over the default of the same name, even
  // when it is undefined.
  const allOptions = useMemo<typeof options>(
    () => ({
      theme: isDark ? 'orvik-dark' : 'orvik-light',
      themeType: isDark ? 'dark' : 'light',
      lineDiffType: 'word',
      overflow: 'scroll',
      disableFileHeader: true,
      unsafeCSS: hasHeaderLink ? STYLES + HEADER_LINK : STYLES,
      ...options,
    }),
    [isDark, hasHeaderLink, options],
  );
  return <FileDiff fileDiff={fileDiff} options={allOptions} />;
}

function parseSource(source: DiffRendererProps['source']): FileDiffMetadata {
  if (typeof source === 'string') return getSingularPatch(source);
  const { original, modified, filePath: name } = source;
  // Both versions get the same name, so the two differ in their contents alone.
  return parseDiffFromFile({ name, contents: original }, { name, contents: modified });
}
