/*
 * Draws the text fields of settings pages in two layouts: label and description above a wide
 * field, through FieldGroup, or beside a short field, with the attributes that settings rows
 * share. Each field gets an id from useId that ties its label to it. The components keep no text
 * of their own; the caller passes the value and hears of changes through onChange.
 */
import { cx } from 'class-variance-authority';
import { type ComponentProps, type ReactNode, useId } from 'react';
import { SecretField, TextArea, TextField } from '../../ui/kit/Field.tsx';
import { rowProps } from './SettingsRow.tsx';

interface FieldProps {
  label?: ReactNode;
  description?: ReactNode;
  value: string;
  onChange: (value: string) => void;
  placeholder?: string | undefined;
  disabled?: boolean | undefined;
  /** Marks the field and says what is wrong. */
  error?: ReactNode;
  className?: string | undefined;
  /** With the padding of a card's rows. */
  inCard?: boolean | undefined;
}

export interface SettingsInputProps
  extends FieldProps,
    Pick<ComponentProps<typeof TextField>, 'type' | 'onBlur' | 'onKeyDown'> {
  /** At the right of the field. */
  action?: ReactNode;
}

/** A field as wide as its place. One of the type "password" can be revealed. */
export function SettingsInput(props: SettingsInputProps) {
  // What stays in field, such as value, placeholder, disabled and error, goes on to the kit's
  // field. The error is not drawn here but left to that field.
  const { label, description, onChange, type = 'text', action, className, inCard, ...field } = props;
  const id = useId();
  // The kit's fields report a new text through onValueChange, so onChange is handed over under
  // that name.
  const shared = { ...field, id, onValueChange: onChange };
  return (
    <FieldGroup {...{ id, label, description, className, inCard }}>
      <div className="flex items-start gap-2">
        {type === 'password' ? <SecretField {...shared} /> : <TextField {...shared} type={type} />}
        {action}
      </div>
    </FieldGroup>
  );
}

/** @contract */
export function SettingsSecretInput(props: Omit<SettingsInputProps, 'type' | 'action' | 'onKeyDown'>) {
  // The order matters: a caller's placeholder replaces the default, while type comes after the
  // spread, so that the field stays one that hides its text.
  return <SettingsInput placeholder="Enter value..." {...props} type="password" />;
}

export interface SettingsInputRowProps extends FieldProps {
  type?: SettingsInputProps['type'];
  onBlur?: SettingsInputProps['onBlur'];
}

/** A short field at the right of its name. */
export function SettingsInputRow(props: SettingsInputRowProps) {
  // Here error is taken out of the rest, unlike in SettingsInput, because the row writes the
  // message itself and tells the field no more than that it is invalid.
  const { label, description, onChange, type = 'text', error, className, inCard, ...field } = props;
  const id = useId();
  // The ids of the texts that are really drawn, for aria-describedby. With the id r1 and an error
  // but no description this is ['r1-problem']; with neither text the attribute is left out.
  const texts = [description && `${id}-hint`, error && `${id}-problem`].filter(Boolean);
  return (
    <div {...rowProps({ className, inCard })}>
      <div className="fill">
        <label htmlFor={id}>{label}</label>
        {description && (
          <span className="settings-description" id={`${id}-hint`}>
            {description}
          </span>
        )}
        {error && (
          <span className="settings-description tone-destructive" id={`${id}-problem`} role="alert">
            {error}
          </span>
        )}
      </div>
      <span className="settings-control settings-control-field" data-layout="settings-control">
        <TextField
          {...field}
          id={id}
          type={type}
          aria-invalid={error ? true : undefined}
          aria-describedby={texts.join(' ') || undefined}
          onValueChange={onChange}
        />
      </span>
    </div>
  );
}

export interface SettingsTextareaProps extends FieldProps {
  /** A longer text is marked, not cut: whoever saves it must refuse it. */
  maxLength?: number | undefined;
  rows?: number | undefined;
}

/** @contract */
export function SettingsTextarea(props: SettingsTextareaProps) {
  // maxLength must not slip into area: on a textarea the browser would stop the typing at the
  // limit, and a text that is too long could not be marked.
  const { label, description, value, onChange, maxLength, rows = 4, className, inCard, ...area } = props;
  const id = useId();
  // Length counts UTF-16 units, so many an emoji counts as two. With a maxLength of 10, ten units
  // are accepted and eleven are marked; without a maxLength nothing is too long and no counter
  // shows.
  const isTooLong = maxLength !== undefined && value.length > maxLength;
  return (
    <FieldGroup {...{ id, label, description, className, inCard }}>
      <div className={cx('settings-textarea', maxLength !== undefined && 'settings-textarea-counted')}>
        <TextArea
          {...area}
          id={id}
          rows={rows}
          value={value}
          aria-invalid={isTooLong || undefined}
          onValueChange={onChange}
        />
        {maxLength !== undefined && (
          <output className={cx('settings-counter', isTooLong && 'tone-destructive')} htmlFor={id}>
            {value.length}/{maxLength}
          </output>
        )}
      </div>
    </FieldGroup>
  );
}

interface FieldGroupProps extends Pick<FieldProps, 'label' | 'description' | 'className' | 'inCard'> {
  id: string;
  children: ReactNode;
}

/**
 * The label points at id, but the group doesn't set that id on anything: the caller must give the
 * same id to the field among the children, or a click on the label does nothing.
 */
function FieldGroup({ id, label, description, className, inCard, children }: FieldGroupProps) {
  return (
    <div className={cx('settings-field', inCard && 'settings-field-card', className)}>
      {label && (
        <label className="field-label" htmlFor={id}>
          {label}
        </label>
      )}
      {description && <p className="settings-description mb-1">{description}</p>}
      {children}
    </div>
  );
}
