import type { ReactNode } from 'react';

export interface BlockHeaderProps {
  icon?: ReactNode;
  title: string;
  /** Actions, at the right. */
  children?: ReactNode;
}

/** First row of a block in an answer. */
export function BlockHeader({ icon, title, children }: BlockHeaderProps) {
  return (
    <div className="block-head">
      {icon}
      <span className="truncate" title={title}>
        {title}
      </span>
      <span className="fill" />
      {children}
    </div>
  );
}
