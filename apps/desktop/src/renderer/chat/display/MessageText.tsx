/*
 * Shows the user's text with its mentions as badges in the line. The text is cut at the places
 * `findBadges` returns, and each stretch between them is rendered as Markdown by itself. Without
 * badges the whole text goes through Markdown in one piece.
 */
import type { ContentBadge } from '@orvik/shared/protocol/messages';
import { AtSign, File, Folder, SquareTerminal, Zap } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { Markdown, type MarkdownProps } from '../../markdown/Markdown.tsx';
import { useT } from '../../ui/i18n.ts';
import { findBadges, type PlacedBadge, shortenBadgePath } from './message-badges.ts';

interface MessageTextProps extends Pick<MarkdownProps, 'onUrlClick' | 'onFileClick'> {
  text: string;
  badges?: readonly ContentBadge[] | undefined;
}

/** A text of the user, with each mention as a small badge in its line. */
export function MessageText({ text, badges = [], ...handlers }: MessageTextProps) {
  const placed = findBadges(text, badges);
  if (placed.length === 0) {
    return (
      <Markdown mode="minimal" showTags {...handlers}>
        {text}
      </Markdown>
    );
  }
  let position = 0;
  return (
    <div className="message-runs">
      {placed.map((badge) => {
        const run = text.slice(position, badge.start);
        position = badge.end;
        return (
          <Fragment key={badge.start}>
            <Run text={run} {...handlers} />
            <Badge badge={badge} onFileClick={handlers.onFileClick} />
          </Fragment>
        );
      })}
      <Run text={text.slice(position)} {...handlers} />
    </div>
  );
}

/** Markdown drops the blanks around its text, which part it from the badges here. */
function Run({ text, ...handlers }: Omit<MessageTextProps, 'badges'>) {
  const words = text.trim();
  // A run of blanks alone, as between two neighbouring badges, is returned as it is, so the badges
  // stay apart.
  if (!words) return text;
  const start = text.indexOf(words);
  return (
    <>
      {text.slice(0, start)}
      <Markdown mode="minimal" showTags {...handlers}>
        {words}
      </Markdown>
      {text.slice(start + words.length)}
    </>
  );
}

/**
 * Types without an entry here fall back to the at sign.
 */
const ICONS: Readonly<Record<string, ReactNode>> = {
  file: <File />,
  folder: <Folder />,
  command: <SquareTerminal />,
  skill: <Zap />,
};

function Badge({ badge, onFileClick }: { badge: PlacedBadge; onFileClick: MessageTextProps['onFileClick'] }) {
  const t = useT();
  const { type, label, collapsedLabel, filePath, iconDataUrl } = badge;
  const content = (
    <>
      {iconDataUrl ? <img src={iconDataUrl} alt="" /> : (ICONS[type] ?? <AtSign />)}
      <span className="truncate">{label}</span>
    </>
  );
  // Decided before the file path is looked at: a context badge is muted, has no icon and cannot be
  // clicked, even if it carries a path.
  if (type === 'context') {
    return (
      <span className="message-badge message-badge-muted" title={t('chat.contextBadge')}>
        <span className="truncate">{collapsedLabel ?? label}</span>
      </span>
    );
  }
  const title = filePath ? shortenBadgePath(filePath) : label;
  // A button needs both a path and someone to open it; otherwise the badge is plain text with a
  // tooltip.
  if (!filePath || !onFileClick) {
    return (
      <span className="message-badge" title={title}>
        {content}
      </span>
    );
  }
  return (
    <button type="button" className="message-badge" title={title} onClick={() => onFileClick(filePath)}>
      {content}
    </button>
  );
}
