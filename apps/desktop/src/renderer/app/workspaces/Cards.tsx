/*
 * Two cards for the workspace dialogs: a button that leads on to something, and a radio input with
 * a label and room for an action.
 */
import { cx } from 'class-variance-authority';
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';

export interface OptionCardProps {
  icon: ReactNode;
  title: ReactNode;
  description: ReactNode;
  onClick: () => void;
  /** `primary` is what most people want. */
  variant?: 'primary' | 'secondary' | undefined;
}

export function OptionCard({ icon, title, description, onClick, variant = 'secondary' }: OptionCardProps) {
  return (
    <button
      type="button"
      className={cx('option-card', variant === 'primary' && 'option-card-primary')}
      onClick={onClick}
    >
      {icon}
      <span className="fill">
        <b>{title}</b>
        <span>{description}</span>
      </span>
      <ChevronRight className="icon-small tone-quiet" />
    </button>
  );
}

export interface RadioCardProps {
  /** The same for all cards of a group. */
  name: string;
  /**
   * The parent keeps the choice and sets this on one card of the group at a time.
   */
  checked: boolean;
  onChange: () => void;
  disabled?: boolean | undefined;
  autoFocus?: boolean | undefined;
  title: ReactNode;
  /** A text stays on one line. */
  subtitle?: ReactNode;
  /** At the right end. */
  action?: ReactNode;
}

/**
 * The rest in `input`, `name` and `autoFocus`, goes to the radio input. `action` stands outside
 * the label, so a click on it doesn't pick the card.
 */
export function RadioCard({ checked, onChange, disabled = false, title, subtitle, action, ...input }: RadioCardProps) {
  // When not disabled, the attribute has to be absent: React would write false as "false", which a
  // selector for the bare attribute matches too.
  return (
    <div className="radio-card" data-disabled={disabled || undefined}>
      <label>
        <input type="radio" className="sr-only" checked={checked} disabled={disabled} onChange={onChange} {...input} />
        <span className="radio-ring" />
        <span className="min-w-0">
          <b className="truncate">{title}</b>
          {typeof subtitle === 'string' ? <span className="block truncate">{subtitle}</span> : subtitle}
        </span>
      </label>
      {action}
    </div>
  );
}
