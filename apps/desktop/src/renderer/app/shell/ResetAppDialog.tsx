/*
 * Guards the reset with an addition: the confirm button stays disabled until the typed number
 * equals the sum. The outer component mounts the inner one only while open, which is what discards
 * the old numbers and the old answer. Both the button and the Enter key lead to the same callback.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Trans } from 'react-i18next';
import { useT } from '../../ui/i18n.ts';
import { ConfirmDialog } from '../../ui/kit/Dialog.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import { useRegisterModal } from '../../ui/layers/modals.tsx';

export interface ResetAppDialogProps {
  open: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Asks for a small sum before everything is deleted, so that no stray click does it. */
export function ResetAppDialog({ open, ...answers }: ResetAppDialogProps) {
  // Another sum and an empty field each time.
  return open && <OpenDialog {...answers} />;
}

function OpenDialog({ onConfirm, onCancel }: Omit<ResetAppDialogProps, 'open'>) {
  const t = useT();
  // Drawn in the initializer, once per mount. Drawn in the body, the numbers would change with
  // each key the user types.
  const [[a, b]] = useState(() => [drawNumber(), drawNumber()] as const);
  const [answer, setAnswer] = useState('');
  // For 12 and 30 the answer is 42. An empty field parses to NaN, which equals nothing, so it
  // stays locked. The Enter handler checks this too, because disabling the button does not stop a
  // key in the field.
  const isCorrect = Number.parseInt(answer, 10) === a + b;
  useRegisterModal(true, onCancel);
  return (
    <ConfirmDialog
      open
      onOpenChange={onCancel}
      icon={<TriangleAlert className="tone-destructive" />}
      title={t('dialog.reset.title')}
      confirmLabel={t('dialog.reset.title')}
      isDanger
      disabled={!isCorrect}
      onConfirm={onConfirm}
    >
      <div className="grid gap-3">
        <p>
          <Trans i18nKey="dialog.reset.description" components={{ strong: <strong /> }} />
        </p>
        <ul className="list-disc pl-4">
          <li>{t('dialog.reset.workspaces')}</li>
          <li>{t('dialog.reset.credentials')}</li>
          <li>{t('dialog.reset.preferences')}</li>
        </ul>
        <p className="rounded-medium bg-destructive-tint px-3 py-2">
          <strong>{t('dialog.reset.backupWarning')}</strong> {t('dialog.reset.cannotUndo')}
        </p>
        <TextField
          label={t('dialog.reset.confirmSolve', { a: String(a), b: String(b) })}
          placeholder={t('dialog.reset.enterAnswer')}
          inputMode="numeric"
          value={answer}
          onValueChange={setAnswer}
          onKeyDown={({ key }) => key === 'Enter' && isCorrect && onConfirm()}
        />
      </div>
    </ConfirmDialog>
  );
}

/** From 10 to 59. */
function drawNumber(): number {
  // Math.random stays below 1, so the floor gives 0 to 49.
  return 10 + Math.floor(Math.random() * 50);
}
