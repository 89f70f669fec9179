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

const TOASTS = {
  onFlag: ['toast.sessionFlagged', 'toast.sessionFlaggedDesc', 'onUnflag'],
  onUnflag: ['toast.sessionFlagRemoved', 'toast.sessionFlagRemovedDesc', 'onFlag'],
  onArchive: ['toast.sessionArchived', 'toast.sessionArchivedDesc', 'onUnarchive'],
  onUnarchive: ['toast.sessionRestored', 'toast.sessionRestoredDesc', 'onArchive'],
} as const;

/** The actions with a toast about each, and Undo where there is a way back. An action that is missing does nothing. */
export function useSessionActionToasts(actions: SessionActions) {
  const withToast = (name: keyof typeof TOASTS) => (sessionId: string) => {
    const action = actions[name];
    if (!action) return;
    action(sessionId);
    const [title, description, opposite] = TOASTS[name];
    const undo = actions[opposite];
    toast.success(t(title), {
      description: t(description),
      action: undo && { label: t('toast.undo'), onClick: () => undo(sessionId) },
    });
  };
  return {
    handleFlagWithToast: withToast('onFlag'),
    handleUnflagWithToast: withToast('onUnflag'),
    handleArchiveWithToast: withToast('onArchive'),
    handleUnarchiveWithToast: withToast('onUnarchive'),
    async handleDeleteWithToast(sessionId: string): Promise<boolean> {
      const isDeleted = (await actions.onDelete?.(sessionId)) ?? false;
      if (isDeleted) toast.success(t('toast.sessionDeleted'));
      return isDeleted;
    },
  };
}
