/*
 * Shows a patch as a coloured diff under a head with its path, its counts and a copy button. The
 * code goes two ways: the normalized patch feeds the renderer and the height kept for it, while
 * the code as written feeds the counts, the copy button and the plain code block that the boundary
 * falls back to.
 */
import { cx } from 'class-variance-authority';
import { FileText } from 'lucide-react';
import { lazy, Suspense, useMemo } from 'react';
import { useTheme } from '../../ui/theme/ThemeProvider.tsx';
import { CopyButton } from '../overlays/CopyButton.tsx';
import { BlockBoundary } from './BlockBoundary.tsx';
import { CodeBlock } from './CodeBlock.tsx';
import { getDiffStats, normalizePatch } from './patch.ts';

/**
 * Its `Suspense` has no fallback, so until the module is there only the `minHeight` of the box
 * holds the place.
 */
const DiffRenderer = lazy(() => import('./diff-renderer.tsx'));

/** As the style sheet has them. */
const LINE_HEIGHT = 20;
const PADDING = 12;

/**
 * One object for all renders: `DiffRenderer` memoizes its options on this identity, and an object
 * made in the component would defeat that.
 */
const OPTIONS = {
  diffStyle: 'unified',
  diffIndicators: 'classic',
  hunkSeparators: 'simple',
  disableBackground: false,
  // Most patches of an answer do not know their place in the file.
  disableLineNumbers: true,
} as const;

export interface MarkdownDiffBlockProps {
  code: string;
  className?: string | undefined;
}

export function MarkdownDiffBlock({ code, className }: MarkdownDiffBlockProps) {
  const { isDark } = useTheme();
  const patch = useMemo(() => normalizePatch(code), [code]);
  const stats = useMemo(() => getDiffStats(code), [code]);
  // Three lines under a hunk header give 3 * 20 + 12 = 72 pixels, so the text below moves little
  // when the diff comes in.
  const minHeight = useMemo(() => countDrawnLines(patch) * LINE_HEIGHT + PADDING, [patch]);
  return (
    <BlockBoundary
      message="[MarkdownDiffBlock] PatchDiff render failed, falling back to CodeBlock:"
      fallback={<CodeBlock code={code} language="diff" className={className} />}
    >
      <section className={cx('rich-block', className)}>
        <div className="block-head">
          <FileText />
          {/* Cut at its start: the end of a long path tells more. */}
          <span className="truncate" dir="rtl" title={stats.path}>
            <bdi>{stats.path ?? 'diff'}</bdi>
          </span>
          <DiffCounts additions={stats.additions} deletions={stats.deletions} />
          <span className="fill" />
          <CopyButton content={code} isSmall />
        </div>
        <div style={{ minHeight }}>
          <Suspense>
            <DiffRenderer source={patch} isDark={isDark} options={OPTIONS} />
          </Suspense>
        </div>
      </section>
    </BlockBoundary>
  );
}

export interface DiffCountsProps {
  additions: number;
  deletions: number;
}

/** The lines that a change adds and takes away. */
export function DiffCounts({ additions, deletions }: DiffCountsProps) {
  // A file that is only renamed has neither, and gets no empty span.
  if (additions === 0 && deletions === 0) return null;
  return (
    <span className="counts">
      {additions > 0 && <span className="tone-success">+{additions}</span>}
      {additions > 0 && deletions > 0 && ' '}
      {deletions > 0 && <span className="tone-destructive">−{deletions}</span>}
    </span>
  );
}

function countDrawnLines(patch: string): number {
  // Without `trimEnd` a line break at the end would count as one more line. File headers above the
  // first hunk and the hunk headers themselves are left out.
  const lines = patch.trimEnd().split('\n');
  const firstHunk = lines.findIndex((line) => line.startsWith('@@'));
  return lines.slice(firstHunk).filter((line) => !line.startsWith('@@')).length;
}
