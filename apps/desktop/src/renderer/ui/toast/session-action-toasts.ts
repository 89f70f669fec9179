/*
 * Runs a caller's session callbacks and reports each outcome in a toast. The four reversible
 * actions share one path: look up the callback by name, call it for each id, then take the texts
 * and the opposite callback from a table. Deletion goes its own way, because it is asynchronous,
 * can fail for single sessions and has no Undo.
 */
import { t } from '../i18n.ts';
import { toast } from './toast.ts';

export interface SessionActions {
  onFlag?: ((sessionId: string) => void) | undefined;
  onUnflag?: ((sessionId: string) => void) | undefined;
  onArchive?: ((sessionId: string) => void) | undefined;
  onUnarchive?: ((sessionId: string) => void) | undefined;
  /** Resolves to whether the session is gone. */
  onDelete?: ((sessionId: string) => Promise<boolean>) | undefined;
}

/**
 * Each row holds the title for one session, the title for several, the description and the action
 * that reverses it.
 */
const TOASTS = {
  onFlag: ['toast.sessionFlagged', 'toast.sessionsFlagged', 'toast.sessionFlaggedDesc', 'onUnflag'],
  onUnflag: ['toast.sessionFlagRemoved', 'toast.sessionsFlagRemoved', 'toast.sessionFlagRemovedDesc', 'onFlag'],
  onArchive: ['toast.sessionArchived', 'toast.sessionsArchived', 'toast.sessionArchivedDesc', 'onUnarchive'],
  onUnarchive: ['toast.sessionRestored', 'toast.sessionsRestored', 'toast.sessionRestoredDesc', 'onArchive'],
} as const;

/**
 * The actions with a toast about each, and Undo where there is a way back. Several sessions share one toast, whose Undo is
 * for them all. An action that is missing does nothing.
 */
export function useSessionActionToasts(actions: SessionActions) {
  const withToast =
    (name: keyof typeof TOASTS) =>
    (...sessionIds: string[]) => {
      const action = actions[name];
      if (!action) return;
      for (const id of sessionIds) action(id);
      const [one, several, description, opposite] = TOASTS[name];
      // Without the opposite callback the toast has no button.
      const undo = actions[opposite];
      toast.success(sessionIds.length === 1 ? t(one) : t(several, { count: sessionIds.length }), {
        description: t(description),
        action: undo && {
          label: t('toast.undo'),
          onClick: () => {
            // Calls the bare callback, not the wrapped one, so undoing shows no second toast.
            for (const id of sessionIds) undo(id);
          },
        },
      });
    };
  return {
    handleFlagWithToast: withToast('onFlag'),
    handleUnflagWithToast: withToast('onUnflag'),
    handleArchiveWithToast: withToast('onArchive'),
    handleUnarchiveWithToast: withToast('onUnarchive'),
    async handleDeleteWithToast(...sessionIds: string[]): Promise<boolean> {
      // A missing callback counts as not deleted; one rejection rejects the whole call before a
      // toast is shown.
      const outcomes = await Promise.all(sessionIds.map(async (id) => (await actions.onDelete?.(id)) ?? false));
      const count = outcomes.filter((isDeleted) => isDeleted).length;
      if (count > 0)
        toast.success(sessionIds.length === 1 ? t('toast.sessionDeleted') : t('toast.sessionsDeleted', { count }));
      // With three ids and two deleted, the toast counts 2 and this is false.
      return count === sessionIds.length;
    },
  };
}
