import { cx } from 'class-variance-authority';
import { Columns2, Highlighter, Rows2 } from 'lucide-react';
import { lazy, type MouseEvent, Suspense, useEffect, useEffectEvent, useMemo } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { useTheme } from '../../ui/theme/ThemeProvider.tsx';
import { languageFromExtension } from '../blocks/languages.ts';

const DiffRenderer = lazy(() => import('../blocks/diff-renderer.tsx'));

const READY_MS = 100;

export interface DiffViewerProps {
  original: string;
  modified: string;
  /** "file" when absent. */
  filePath?: string | undefined;
  /** From the file's name when absent. */
  language?: string | undefined;
  diffStyle?: 'unified' | 'split' | undefined;
  /** The window's when absent. */
  theme?: 'light' | 'dark' | undefined;
  /** Name of a highlighter theme, whose colours the words get; without one the text has one ink. */
  shikiTheme?: string | undefined;
  disableBackground?: boolean | undefined;
  /** True when absent. */
  disableFileHeader?: boolean | undefined;
  onFileHeaderClick?: ((filePath: string) => void) | undefined;
  /** Once, soon after the viewer has first shown. */
  onReady?: (() => void) | undefined;
  className?: string | undefined;
}

/** What changed between two versions of a file. */
export function DiffViewer(props: DiffViewerProps) {
  const {
    original,
    modified,
    filePath = 'file',
    language = languageFromExtension(filePath),
    theme,
    shikiTheme,
  } = props;
  const { diffStyle = 'unified', disableBackground = false, disableFileHeader = true, onFileHeaderClick } = props;
  const { onReady, className } = props;
  const { isDark } = useTheme();
  const source = useMemo(() => ({ original, modified, filePath }), [original, modified, filePath]);
  const options = useMemo(
    () => ({
      diffStyle,
      diffIndicators: 'bars' as const,
      hunkSeparators: 'line-info-basic' as const,
      disableBackground,
      disableFileHeader,
      ...(shikiTheme && { theme: shikiTheme }),
    }),
    [diffStyle, disableBackground, disableFileHeader, shikiTheme],
  );

  const ready = useEffectEvent(() => onReady?.());
  useEffect(() => {
    const timer = setTimeout(() => ready(), READY_MS);
    return () => clearTimeout(timer);
  }, []);

  const openFile = (event: MouseEvent) => {
    // The header lies in a tree of the renderer's own.
    const isHeader = event.nativeEvent
      .composedPath()
      .some((target) => target instanceof Element && target.hasAttribute('data-diffs-header'));
    if (isHeader) onFileHeaderClick?.(filePath);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the header inside is what is clicked
    // biome-ignore lint/a11y/useKeyWithClickEvents: the file can also be opened from the overlay's header
    <div className={cx('diff-viewer', className)} style={{ colorScheme: theme }} onClick={openFile}>
      <Suspense>
        <DiffRenderer
          source={source}
          isDark={theme ? theme === 'dark' : isDark}
          options={options}
          language={shikiTheme && language}
          hasHeaderLink={onFileHeaderClick !== undefined}
        />
      </Suspense>
    </div>
  );
}

export interface DiffToolbarProps {
  additions: number;
  deletions: number;
  diffStyle: 'unified' | 'split';
  onDiffStyleChange: (diffStyle: 'unified' | 'split') => void;
  disableBackground: boolean;
  onBackgroundChange: (disableBackground: boolean) => void;
}

/** How a diff is shown; for the header of its overlay. */
export function DiffToolbar(props: DiffToolbarProps) {
  const { additions, deletions, diffStyle, onDiffStyleChange, disableBackground, onBackgroundChange } = props;
  const t = useT();
  const isUnified = diffStyle === 'unified';
  return (
    <div className="flex items-center gap-1">
      <span className="counts mr-2">
        <span className="tone-destructive">−{deletions}</span> <span className="tone-success">+{additions}</span>
      </span>
      <IconButton
        label={isUnified ? t('diff.switchToSplit') : t('diff.switchToUnified')}
        onClick={() => onDiffStyleChange(isUnified ? 'split' : 'unified')}
      >
        {isUnified ? <Columns2 /> : <Rows2 />}
      </IconButton>
      <IconButton
        label={disableBackground ? t('diff.enableBackground') : t('diff.disableBackground')}
        className={disableBackground ? 'text-disabled' : undefined}
        onClick={() => onBackgroundChange(!disableBackground)}
      >
        <Highlighter />
      </IconButton>
    </div>
  );
}
