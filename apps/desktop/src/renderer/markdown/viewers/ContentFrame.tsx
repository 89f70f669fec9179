import { cx } from 'class-variance-authority';
import type { ReactNode } from 'react';

export interface ContentFrameProps {
  /** Small, above the content. */
  title?: string | undefined;
  /** In pixels; 850 when absent. */
  maxWidth?: number | undefined;
  minWidth?: number | undefined;
  /** As wide as its content instead of as `maxWidth`. */
  fitContent?: boolean | undefined;
  leftSidebar?: ReactNode;
  rightSidebar?: ReactNode;
  children: ReactNode;
}

/** The sheet on which an overlay shows its content. */
export function ContentFrame(props: ContentFrameProps) {
  const { title, maxWidth = 850, minWidth, fitContent, leftSidebar, rightSidebar, children } = props;
  const width = fitContent
    ? { width: 'fit-content', maxWidth: '100%', minWidth: minWidth && `min(${minWidth}px, 100%)` }
    : { width: '100%', maxWidth };
  return (
    <div className="content-frame">
      <div className="content-frame-row" style={width}>
        {leftSidebar && <aside className="content-frame-side content-frame-left">{leftSidebar}</aside>}
        <section className={cx('content-card', fitContent && 'content-card-fit')}>
          {title && <h2>{title}</h2>}
          {children}
        </section>
        {rightSidebar && <aside className="content-frame-side content-frame-right">{rightSidebar}</aside>}
      </div>
    </div>
  );
}
