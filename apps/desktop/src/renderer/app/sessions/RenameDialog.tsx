/*
 * Draws a modal that asks for a name in one text field. The owner holds both the text and the open
 * state; typing, cancelling and submitting go back to it through callbacks. The primary button and
 * the Enter key depend on the same test for blanks, so neither can submit an empty name.
 * Submitting neither closes the dialog nor trims the text, so the owner has to do both.
 */
import { CornerDownLeft } from 'lucide-react';
import { useRef } from 'react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { Dialog } from '../../ui/kit/Dialog.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import { useRegisterModal } from '../../ui/layers/modals.tsx';

export interface RenameDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  value: string;
  onValueChange: (value: string) => void;
  /** Called with a value that is more than blanks. The owner closes the dialog. */
  onSubmit: () => void;
  placeholder?: string | undefined;
  submitLabel?: string | undefined;
}

/** Asks for a name. */
export function RenameDialog(props: RenameDialogProps) {
  const { open, onOpenChange, title, value, onValueChange, onSubmit, placeholder, submitLabel } = props;
  const t = useT();
  const field = useRef<HTMLInputElement>(null);
  useRegisterModal(open, () => onOpenChange(false));
  // Trims for the test alone: "  " is refused, while " a " passes and still has its blanks in
  // `value`.
  const isValid = value.trim() !== '';
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={title}
      onOpenAutoFocus={(event) => {
        // Sets aside the dialog's own choice of focus. The whole text is selected instead, so that
        // typing replaces the old name.
        event.preventDefault();
        field.current?.select();
      }}
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>{t('common.cancel')}</Button>
          <Button variant="primary" disabled={!isValid} onClick={onSubmit}>
            {submitLabel ?? t('common.save')}
            <CornerDownLeft className="icon-small" />
          </Button>
        </>
      }
    >
      <TextField
        ref={field}
        aria-label={title}
        placeholder={placeholder ?? t('common.enterName')}
        value={value}
        onValueChange={onValueChange}
        onKeyDown={(event) => {
          // An Enter that confirms an input method's composition, as in Japanese, must not submit
          // the half-written name.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing && isValid) onSubmit();
        }}
      />
    </Dialog>
  );
}
