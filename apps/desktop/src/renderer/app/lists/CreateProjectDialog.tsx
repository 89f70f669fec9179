/*
 * Asks for a new project's name with the dialog that also renames sessions. The typed text lives
 * in an inner component that is mounted only while `open` is true, and goes to the caller trimmed.
 */
import { useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { RenameDialog } from '../sessions/RenameDialog.tsx';

export interface CreateProjectDialogProps {
  open: boolean;
  /**
   * Nothing here hides the dialog: it stays until the parent sets `open` to false.
   */
  onCancel: () => void;
  onSubmit: (name: string) => void;
}

/** Asks for the name of a new project. */
export function CreateProjectDialog({ open, ...answers }: CreateProjectDialogProps) {
  // Begins with an empty field each time.
  return open && <NewProject {...answers} />;
}

function NewProject({ onCancel, onSubmit }: Omit<CreateProjectDialogProps, 'open'>) {
  const t = useT();
  const [name, setName] = useState('');
  return (
    <RenameDialog
      open
      onOpenChange={onCancel}
      title={t('projectsList.createDialogTitle')}
      placeholder={t('projectsList.createDialogNamePlaceholder')}
      submitLabel={t('projectsList.createButton')}
      value={name}
      onValueChange={setName}
      onSubmit={() => onSubmit(name.trim())}
    />
  );
}
