/*
 * Draws a notice in the conversation: an icon and tone by type, an optional title, Markdown text,
 * and room below for buttons or details, which the error notice uses.
 */
import { CircleCheck, Info, type LucideIcon, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Markdown } from '../../markdown/Markdown.tsx';

export type NoticeType = 'info' | 'warning' | 'error' | 'success';

/**
 * Keyed by the full `NoticeType`, so a type added there without a look here does not compile.
 */
const LOOKS: Readonly<Record<NoticeType, { icon: LucideIcon; tone: string }>> = {
  info: { icon: Info, tone: 'tone-quiet' },
  warning: { icon: TriangleAlert, tone: 'tone-info' },
  error: { icon: TriangleAlert, tone: 'tone-destructive' },
  success: { icon: CircleCheck, tone: 'tone-success' },
};

export interface NoticeBoxProps {
  type: NoticeType;
  /** Above the text. */
  title?: string | undefined;
  /** Markdown. */
  text: string;
  onUrlClick?: ((url: string) => void) | undefined;
  /** Below it. */
  children?: ReactNode;
}

/** What the application has to say about the conversation. */
export function NoticeBox({ type, title, text, onUrlClick, children }: NoticeBoxProps) {
  const { icon: Icon, tone } = LOOKS[type];
  // The alert role makes screen readers announce an error when it appears; the other types do not
  // interrupt.
  return (
    <div className="notice" data-type={type} role={type === 'error' ? 'alert' : undefined}>
      <Icon className={tone} />
      <div className="fill">
        {title && <b>{title}</b>}
        {text && (
          <Markdown mode="minimal" showTags onUrlClick={onUrlClick}>
            {text}
          </Markdown>
        )}
        {children}
      </div>
    </div>
  );
}
