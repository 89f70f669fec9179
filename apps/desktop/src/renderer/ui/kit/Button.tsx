import { cx } from 'class-variance-authority';
import { LoaderCircle } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Tooltip } from './Tooltip.tsx';

export interface ButtonProps extends ComponentProps<'button'> {
  /** `primary` is the one next step: at most one in view. */
  variant?: 'primary' | 'secondary' | 'ghost' | 'danger';
  /** Fills its column: the one button of a set-up step. */
  isLarge?: boolean;
  /** Turns a wheel and takes no clicks; say in the text what it waits for. */
  isLoading?: boolean;
}

export function Button({
  variant = 'secondary',
  isLarge,
  isLoading,
  className,
  disabled,
  onClick,
  children,
  ...props
}: ButtonProps) {
  return (
    <button
      type="button"
      className={cx('button', `button-${variant}`, isLarge && 'button-large', className)}
      disabled={disabled}
      // It keeps the focus while it works, so it isn't disabled.
      aria-disabled={isLoading || undefined}
      aria-busy={isLoading || undefined}
      onClick={isLoading ? (event) => event.preventDefault() : onClick}
      {...props}
    >
      {isLoading && <LoaderCircle className="icon-small spin" />}
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'title' | 'aria-label'> {
  /** Name for screen readers, and the tooltip. */
  label: string;
  /** Keys that do the same, shown in the tooltip. */
  keys?: readonly string[] | undefined;
  /** 24 instead of 28 px. */
  isSmall?: boolean;
  /** The icon. */
  children: ReactNode;
}

export function IconButton({ label, keys, isSmall, className, children, ...props }: IconButtonProps) {
  return (
    <Tooltip content={label} keys={keys}>
      <button
        type="button"
        aria-label={label}
        className={cx('icon-button', isSmall && 'icon-button-small', className)}
        {...props}
      >
        {children}
      </button>
    </Tooltip>
  );
}

/** Shows a value and opens a menu: the trigger of a `Menu`, `Popover` or `Picker`. */
export function Chip({ className, ...props }: ComponentProps<'button'>) {
  return <button type="button" className={cx('chip', className)} {...props} />;
}
