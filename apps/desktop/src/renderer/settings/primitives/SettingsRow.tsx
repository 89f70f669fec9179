/*
 * Lays out one line of a settings card, with texts at the left and a value, control or switch at
 * the right. The rows here take their outer attributes from rowProps, which is exported so that
 * other kinds of row look alike and are found in the same way. SettingsRow is a plain line or one
 * large button, while SettingsToggleRow ties its texts to a switch through one id.
 */
import { cx } from 'class-variance-authority';
import { Info } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Switch } from '../../ui/kit/Choice.tsx';
import { Popover } from '../../ui/kit/Popover.tsx';

export interface RowTexts {
  label: ReactNode;
  description?: ReactNode;
  className?: string | undefined;
  /** False: without the padding that rows of a card have. */
  inCard?: boolean | undefined;
}

export interface SettingsRowProps extends RowTexts {
  /** Makes the whole row a button. */
  onClick?: (() => void) | undefined;
  /** The control. */
  children?: ReactNode;
  /** After the control. */
  action?: ReactNode;
}

/** A name with its value or control at the right. */
export function SettingsRow({ label, description, onClick, children, action, ...frame }: SettingsRowProps) {
  // Built of spans, since it may end up in a button, where HTML allows no block elements.
  const content = (
    <>
      <span className="fill">
        {label}
        {description && <span className="settings-description">{description}</span>}
      </span>
      {(children || action) && (
        <span className="settings-control" data-layout="settings-control">
          {children}
          {action}
        </span>
      )}
    </>
  );
  // With onClick the children land inside a button, and HTML forbids a control within another. A
  // row that holds a switch or a select therefore has to do without onClick.
  if (!onClick) return <div {...rowProps(frame)}>{content}</div>;
  // className is taken apart to be joined with settings-button; a className set after the spread
  // would otherwise replace the classes of the row.
  const { className, ...rest } = rowProps(frame);
  return (
    <button type="button" {...rest} className={cx(className, 'settings-button')} onClick={onClick}>
      {content}
    </button>
  );
}

export interface SettingsToggleRowProps extends RowTexts {
  /** Opens from a small button beside the label. */
  tooltip?: ReactNode;
  /** A small line with figures below the description. */
  note?: ReactNode;
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  disabled?: boolean | undefined;
}

export function SettingsToggleRow(props: SettingsToggleRowProps) {
  const { label, description, tooltip, note, checked, onCheckedChange, disabled = false, ...frame } = props;
  const t = useT();
  // Both the label and the description name this id in htmlFor, so that a click on either text
  // reaches the switch. The tooltip's button stands beside the label, not in it, so that opening
  // it doesn't toggle anything.
  const id = useId();
  return (
    <div {...rowProps(frame)}>
      <div className={cx('fill', disabled && 'opacity-50')}>
        <span className="flex items-center gap-1">
          <label htmlFor={id}>{label}</label>
          {tooltip && (
            <Popover
              className="popover w-80 type-small"
              trigger={
                <IconButton isSmall className="-my-1" label={t('common.info')}>
                  <Info className="icon-small" />
                </IconButton>
              }
            >
              {tooltip}
            </Popover>
          )}
        </span>
        {description && (
          <label className="settings-description" htmlFor={id} id={`${id}-description`}>
            {description}
          </label>
        )}
        {note && <span className="settings-description tabular-nums">{note}</span>}
      </div>
      <Switch
        id={id}
        data-layout="settings-control"
        checked={checked}
        onCheckedChange={onCheckedChange}
        disabled={disabled}
        aria-describedby={description ? `${id}-description` : undefined}
      />
    </div>
  );
}

/** Attributes of every row; styles and tests find rows and their controls by `data-layout`. */
export function rowProps({ className, inCard = true }: Pick<RowTexts, 'className' | 'inCard'>) {
  // The default also covers an explicit undefined, so a component may pass on an inCard it was not
  // given: row-bare is added for false, not for undefined.
  return { className: cx('row', !inCard && 'row-bare', className), 'data-layout': 'settings-row' };
}
