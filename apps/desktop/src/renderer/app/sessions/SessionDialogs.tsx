/*
 * Shows the dialog that `sessionDialogAtom` asks for: setting the atom opens one, and setting it
 * to null closes it. Renaming takes the first session of the request, deleting takes them all.
 * Both start their work without waiting for it and close at once, so the outcome is not shown in
 * the dialog.
 */
import { useAtom } from 'jotai';
import { useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { ConfirmDialog } from '../../ui/kit/Dialog.tsx';
import { runSessionCommand } from '../session/run-command.ts';
import { getSessionTitle } from '../session/title.ts';
import type { SessionMeta } from '../session/types.ts';
import { RenameDialog } from './RenameDialog.tsx';
import { useSessionActions } from './session-actions.ts';
import { sessionDialogAtom } from './session-dialogs.ts';

/** The questions that session menus ask. One in each window. */
export function SessionDialogs() {
  const [dialog, setDialog] = useAtom(sessionDialogAtom);
  // Undefined with no request and also with an empty list; in both cases neither dialog is drawn.
  const [first] = dialog?.sessions ?? [];
  const close = () => setDialog(null);
  return (
    <>
      {dialog?.type === 'rename' && first && <RenameSession key={first.id} session={first} onClose={close} />}
      {dialog?.type === 'delete' && first && <DeleteSessions sessions={dialog.sessions} onClose={close} />}
    </>
  );
}

/**
 * Mounted only while it is open, so a change of the open state can only mean closing, and
 * `onClose` disregards the value it is passed.
 */
function RenameSession({ session, onClose }: { session: SessionMeta; onClose: () => void }) {
  const t = useT();
  // Read once, on mounting, so that a title that changes meanwhile does not overwrite what is
  // being typed. The key by session id in `SessionDialogs` starts the field afresh for another
  // session.
  const [name, setName] = useState(() => getSessionTitle(session));
  return (
    <RenameDialog
      open
      onOpenChange={onClose}
      title={t('session.renameSession')}
      placeholder={t('session.enterSessionName')}
      value={name}
      onValueChange={setName}
      onSubmit={() => {
        // Trimmed here because `RenameDialog` hands over the text as typed: " Plan " is sent as
        // "Plan".
        void runSessionCommand(session.id, { type: 'rename', name: name.trim() });
        onClose();
      }}
    />
  );
}

function DeleteSessions({ sessions, onClose }: { sessions: readonly SessionMeta[]; onClose: () => void }) {
  const t = useT();
  const { handleDeleteWithToast } = useSessionActions();
  const [first] = sessions;
  // Checking `first` as well tells the type checker that it is there when its title is read below.
  const isOne = sessions.length === 1 && first;
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={
        isOne
          ? t('dialog.deleteSessionConfirmation', { name: getSessionTitle(first) })
          : t('dialog.deleteSessionsConfirmation', { count: sessions.length })
      }
      confirmLabel={t('common.delete')}
      isDanger
      onConfirm={() => {
        // All ids go in one call, not in a call for each session.
        void handleDeleteWithToast(...sessions.map(({ id }) => id));
        onClose();
      }}
    >
      {t('dialog.reset.cannotUndo')}
    </ConfirmDialog>
  );
}
