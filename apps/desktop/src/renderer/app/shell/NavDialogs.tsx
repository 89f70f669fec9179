/*
 * Draws whichever question the sidebar has open, one at a time, from a single value held by the
 * caller; null means none. The kind of dialog picks the branch, and its data travels in the same
 * value, so a dialog cannot open without the label or view it is about. An answer goes through one
 * helper, which closes the dialog and leaves the request running.
 */
import type { LabelNode } from '@orvik/shared/labels/types';
import type { SessionView } from '@orvik/shared/views/storage';
import { useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { ConfirmDialog } from '../../ui/kit/Dialog.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { RenameDialog } from '../sessions/RenameDialog.tsx';

/**
 * A view is deleted by saving the list without it, so this kind carries the whole list and not
 * just the view.
 */
export type NavDialog =
  | { type: 'addLabel'; parent?: LabelNode | undefined }
  | { type: 'deleteLabel'; label: LabelNode }
  | { type: 'deleteView'; view: SessionView; views: readonly SessionView[] };

export interface NavDialogsProps {
  dialog: NavDialog | null;
  workspaceId: string;
  onClose: () => void;
}

/** What the menus of the sidebar ask for before they change labels and views. */
export function NavDialogs({ dialog, workspaceId, onClose }: NavDialogsProps) {
  const t = useT();
  // The request has already started when it arrives here as an argument. The dialog closes without
  // waiting for it, so a failure can only show up as a toast.
  const run = (change: Promise<unknown>) => {
    onClose();
    change.catch(toast.failure);
  };
  switch (dialog?.type) {
    case 'addLabel': {
      // Without a parent the id stays undefined, and the request names no parent.
      const parentId = dialog.parent?.id;
      return (
        <AddLabel onClose={onClose} onSubmit={(name) => run(bridge().createLabel(workspaceId, { name, parentId }))} />
      );
    }
    case 'deleteLabel':
      return (
        <ConfirmDialog
          open
          onOpenChange={onClose}
          title={t('dialog.deleteLabel.title', { name: dialog.label.name })}
          confirmLabel={t('common.delete')}
          isDanger
          onConfirm={() => run(bridge().deleteLabel(workspaceId, dialog.label.id))}
        >
          {t('dialog.deleteLabel.description')}
        </ConfirmDialog>
      );
    case 'deleteView': {
      // With views a, b and c and b to be deleted, a and c are saved in their old order.
      const { view, views } = dialog;
      return (
        <ConfirmDialog
          open
          onOpenChange={onClose}
          title={t('dialog.deleteView.title', { name: view.name })}
          confirmLabel={t('common.delete')}
          isDanger
          onConfirm={() =>
            run(
              bridge().saveViews(
                workspaceId,
                views.filter(({ id }) => id !== view.id),
              ),
            )
          }
        >
          {t('dialog.deleteView.description')}
        </ConfirmDialog>
      );
    }
    default:
      return null;
  }
}

/**
 * The typed name lives here and not in the caller, so it begins empty each time the dialog is
 * mounted.
 */
function AddLabel({ onClose, onSubmit }: { onClose: () => void; onSubmit: (name: string) => void }) {
  const t = useT();
  const [name, setName] = useState('');
  return (
    <RenameDialog
      open
      onOpenChange={onClose}
      title={t('editPopover.label.addLabel')}
      placeholder={t('common.enterName')}
      submitLabel={t('common.create')}
      value={name}
      onValueChange={setName}
      onSubmit={() => onSubmit(name.trim())}
    />
  );
}
