/*
 * Text inputs with a label, a description and an error, tied together for screen readers.
 * `useFieldIds` derives the ids and the invalid state from the props; the input takes them as
 * attributes, and `FieldFrame` puts the same ids on the texts around it. `SecretField` is a
 * `TextField` that switches its type. The text itself stays with the owner or the browser, as with
 * a plain input.
 */
import { cx } from 'class-variance-authority';
import { Eye, EyeOff } from 'lucide-react';
import { type ComponentProps, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { useT } from '../i18n.ts';
import { IconButton } from './Button.tsx';

interface FieldExtras {
  /** Stands above; without one, give an `aria-label`. */
  label?: ReactNode;
  description?: ReactNode;
  /** Marks the field and says what is wrong. */
  error?: ReactNode;
  /**
   * Gets the text alone; `onChange` still gets the event.
   */
  onValueChange?: ((value: string) => void) | undefined;
}

export interface TextFieldProps extends FieldExtras, Omit<ComponentProps<'input'>, 'type' | 'size'> {
  type?: 'text' | 'search' | 'url' | 'email' | 'number' | 'date' | 'password';
  /** Inside, at the left. */
  icon?: ReactNode;
  /** Inside, at the right. */
  action?: ReactNode;
}

export function TextField(props: TextFieldProps) {
  // What is left in `input` goes to the element itself. `className` isn't among it: it styles the
  // frame around label, field and error.
  const { label, description, error, onValueChange, onChange, icon, action, className, ...input } = props;
  const ids = useFieldIds(props);
  return (
    <FieldFrame {...{ label, description, error, className }} ids={ids}>
      <span className="field" aria-invalid={ids.isInvalid} aria-disabled={input.disabled}>
        {icon}
        <input
          type="text"
          {...input}
          {...ids.control}
          onChange={(event) => {
            // Both handlers run, the one with the event first.
            onChange?.(event);
            onValueChange?.(event.target.value);
          }}
        />
        {action}
      </span>
    </FieldFrame>
  );
}

export interface SecretFieldProps extends Omit<TextFieldProps, 'type' | 'action'> {
  /** Names of the eye button. */
  showLabel?: string | undefined;
  hideLabel?: string | undefined;
}

/** Dots until the eye button shows the text. */
export function SecretField(props: SecretFieldProps) {
  const t = useT();
  const { showLabel = t('common.show'), hideLabel = t('common.hide'), ...field } = props;
  // Hidden again whenever the field is mounted anew.
  const [isRevealed, setRevealed] = useState(false);
  // The caller's props can override the two settings before the spread, but not `type` and
  // `action` after it, which must agree with `isRevealed`. The eye button is out of the Tab order,
  // so Tab leads from the field to the next control.
  return (
    <TextField
      autoComplete="off"
      spellCheck={false}
      {...field}
      type={isRevealed ? 'text' : 'password'}
      action={
        <IconButton
          isSmall
          tabIndex={-1}
          label={isRevealed ? hideLabel : showLabel}
          onClick={() => setRevealed(!isRevealed)}
        >
          {isRevealed ? <EyeOff /> : <Eye />}
        </IconButton>
      }
    />
  );
}

export interface TextAreaProps extends FieldExtras, ComponentProps<'textarea'> {}

export function TextArea(props: TextAreaProps) {
  const { label, description, error, onValueChange, onChange, className, ...area } = props;
  const ids = useFieldIds(props);
  // `ids.control` is spread after the caller's props, so that the element has the ids which the
  // label and texts refer to.
  return (
    <FieldFrame {...{ label, description, error, className }} ids={ids}>
      <span className="field field-area" aria-invalid={ids.isInvalid} aria-disabled={area.disabled}>
        <textarea
          {...area}
          {...ids.control}
          onChange={(event) => {
            onChange?.(event);
            onValueChange?.(event.target.value);
          }}
        />
      </span>
    </FieldFrame>
  );
}

function useFieldIds(props: TextFieldProps | TextAreaProps) {
  const { id, description, error, disabled, 'aria-invalid': invalid } = props;
  const ownId = useId();
  // Without an `id` from the caller, the generated one links the parts; it stays the same between
  // renders.
  const controlId = id ?? ownId;
  useKeptFocus(controlId, disabled ?? false);
  // An error marks the field even if the caller passes `aria-invalid` as false.
  const isInvalid = error ? true : invalid;
  // With the id `name` and both texts this gives `name-description name-error`; with neither, the
  // attribute is left out. The endings must match those in `FieldFrame`.
  const texts = [description && `${controlId}-description`, error && `${controlId}-error`].filter(Boolean);
  const control = { id: controlId, 'aria-invalid': isInvalid, 'aria-describedby': texts.join(' ') || undefined };
  return { control, isInvalid };
}

/** A field that is switched off while it has the focus, as during a check, takes it back afterwards. */
function useKeptFocus(id: string, isDisabled: boolean): void {
  // A ref, because noting the focus needs no render. It is set anew each time the field is
  // switched off. On the way back the focus returns only if it rests on the body, so a control the
  // user has moved to keeps it.
  const hadFocus = useRef(false);
  useLayoutEffect(() => {
    // The browser takes the focus away only with the next frame.
    if (isDisabled) hadFocus.current = document.activeElement?.id === id;
    else if (hadFocus.current && document.activeElement === document.body) document.getElementById(id)?.focus();
  }, [id, isDisabled]);
}

interface FieldFrameProps extends Pick<FieldExtras, 'label' | 'description' | 'error'> {
  ids: ReturnType<typeof useFieldIds>;
  className: string | undefined;
  children: ReactNode;
}

/**
 * The error has the role `alert`, so screen readers announce it when it appears, without a move of
 * the focus.
 */
function FieldFrame({ label, description, error, ids, className, children }: FieldFrameProps) {
  const { id } = ids.control;
  return (
    <div className={cx('w-full', className)}>
      {label && (
        <label className="field-label" htmlFor={id}>
          {label}
        </label>
      )}
      {description && (
        <p className="mb-1 type-small text-tertiary" id={`${id}-description`}>
          {description}
        </p>
      )}
      {children}
      {error && (
        <p className="field-error" id={`${id}-error`} role="alert">
          {error}
        </p>
      )}
    </div>
  );
}
