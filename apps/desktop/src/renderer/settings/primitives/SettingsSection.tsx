import { cx } from 'class-variance-authority';
import type { ReactNode } from 'react';

export interface SettingsSectionProps {
  title: ReactNode;
  description?: ReactNode;
  /** At the right of the heading. */
  action?: ReactNode;
  /** `danger`: what stands here destroys something. */
  variant?: 'default' | 'danger' | undefined;
  className?: string | undefined;
  /** Usually one `SettingsCard`. */
  children: ReactNode;
}

/** One topic of a settings page. */
export function SettingsSection(props: SettingsSectionProps) {
  const { title, description, action, variant, className, children } = props;
  return (
    <section className={className}>
      <header className={cx('section-head', !description && 'items-center')}>
        <div className="min-w-0">
          <h2 className={cx(variant === 'danger' && 'tone-destructive')}>{title}</h2>
          {description && <p>{description}</p>}
        </div>
        {action}
      </header>
      {children}
    </section>
  );
}

/** Stacks the rows of a section, with lines between them. */
export function SettingsCard({ className, children }: { className?: string | undefined; children: ReactNode }) {
  return <div className={cx('card', className)}>{children}</div>;
}
