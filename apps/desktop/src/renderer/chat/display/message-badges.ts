import type { ContentBadge } from '@orvik/shared/protocol/messages';

/** A mention and where it stands in the text. */
export interface PlacedBadge {
  type: string;
  label: string;
  start: number;
  end: number;
  collapsedLabel?: string | undefined;
  /** Of files and folders. */
  filePath?: string | undefined;
  iconDataUrl?: string | undefined;
}

/** In the order of the text. A badge whose mention is not where it says is looked for; one that is nowhere is left out. */
export function findBadges(text: string, badges: readonly ContentBadge[]): PlacedBadge[] {
  const placed: PlacedBadge[] = [];
  const inOrder = badges
    .map((badge) => ({ badge, start: typeof badge.start === 'number' ? badge.start : 0 }))
    .sort((a, b) => a.start - b.start);
  for (const { badge, start: stored } of inOrder) {
    const { rawText, label } = badge;
    const from = placed.at(-1)?.end ?? 0;
    const start = stored >= from && text.startsWith(rawText, stored) ? stored : text.indexOf(rawText, from);
    if (!rawText || start === -1) continue;
    placed.push({
      type: readText(badge.type) ?? '',
      label,
      start,
      end: start + rawText.length,
      collapsedLabel: readText(badge.collapsedLabel),
      filePath: readText(badge.filePath),
      iconDataUrl: readText(badge.iconDataUrl),
    });
  }
  return placed;
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}

/** Without the folders of the workspace and the session, which say nothing to the reader. */
export function shortenBadgePath(path: string): string {
  return path.replace(/^.*\.orvik-agent\/workspaces\/[^/]+\/(?:sessions\/[^/]+\/)?/, '');
}
