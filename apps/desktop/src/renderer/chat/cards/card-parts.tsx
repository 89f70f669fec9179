import { cx } from 'class-variance-authority';
import { Info, type LucideIcon } from 'lucide-react';
import { type MouseEvent, type ReactNode, useEffect, useId, useRef } from 'react';
import { showHiddenCharacters } from './hidden-characters.ts';

export type CardTone = 'info' | 'danger' | 'success' | 'quiet';

export interface CardProps {
  tone: CardTone;
  icon: ReactNode;
  title: string;
  aside?: ReactNode;
  /** With a frame of its own, where no composer gives it one. */
  standalone?: boolean | undefined;
  /** Name by which the guided tour finds it. */
  tutorialId?: string | undefined;
  children: ReactNode;
}

/** Something that the agent waits for. */
export function Card({ tone, icon, title, aside, standalone = false, tutorialId, children }: CardProps) {
  const titleId = useId();
  const card = useRef<HTMLElement>(null);
  useEffect(() => {
    // The text field that had the focus has made place. The card takes it and not a button: nobody who was typing
    // should answer by that.
    if (document.activeElement === document.body) card.current?.focus({ preventScroll: true });
  }, []);
  const hasOwnClick = useRef(false);
  // The second click of a double click was meant for the card that stood here before.
  const dropForeignClick = (event: MouseEvent) => {
    if (event.detail <= 1) hasOwnClick.current = true;
    else if (!hasOwnClick.current) event.stopPropagation();
  };
  return (
    <section
      ref={card}
      role="alertdialog"
      aria-labelledby={titleId}
      tabIndex={-1}
      className={cx('request', standalone && 'composer-card')}
      data-tone={tone}
      data-tutorial={tutorialId}
      onClickCapture={dropForeignClick}
    >
      <header>
        <span className={cx('tile', `tile-${tone}`)}>{icon}</span>
        <span id={titleId}>{title}</span>
        {aside && <span className="type-small text-tertiary">{aside}</span>}
      </header>
      {children}
    </section>
  );
}

export function CommandBlock({ children }: { children: string }) {
  return <pre className="command">{showHiddenCharacters(children)}</pre>;
}

export function CardTip({ icon: Icon = Info, children }: { icon?: LucideIcon; children: ReactNode }) {
  return (
    <footer className="tip">
      <Icon className="icon-small" />
      {children}
    </footer>
  );
}

const NOTICE_TONES: Readonly<Record<CardTone, string>> = {
  info: 'tone-info',
  danger: 'tone-destructive',
  success: 'tone-success',
  quiet: 'tone-quiet',
};

export interface NoticeRowProps {
  tone: CardTone;
  icon: LucideIcon;
  title: string;
  subtitle?: string | undefined;
  subtitleSecondary?: string | undefined;
  className?: string | undefined;
  children?: ReactNode;
}

/** How something stands, in up to three lines. */
export function NoticeRow({
  tone,
  icon: Icon,
  title,
  subtitle,
  subtitleSecondary,
  className,
  children,
}: NoticeRowProps) {
  return (
    <div className={cx('notice-row', className)}>
      <Icon className={NOTICE_TONES[tone]} />
      <div className="fill">
        <b>{title}</b>
        {subtitle && <p>{subtitle}</p>}
        {subtitleSecondary && <p>{subtitleSecondary}</p>}
      </div>
      {children}
    </div>
  );
}
