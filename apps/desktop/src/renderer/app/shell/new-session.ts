/*
 * Hands out a callback that starts a chat. It focuses the open session if that one is still blank,
 * and otherwise creates one, puts the text into its draft or sends it, and shows it. What fails on
 * the way ends in a toast.
 */
import { isPermissionMode } from '@orvik/shared/agent/mode-types';
import { useStore } from 'jotai';
import { useCallback } from 'react';
import { addToDraft } from '../../chat/composer/drafts.ts';
import { focusComposer } from '../../chat/composer/focus-input.ts';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { toast } from '../../ui/toast/toast.ts';
import { routes } from '../navigation/route-table.ts';
import { selectedSessionIdAtom } from '../root/selected-session.ts';
import { sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import type { SessionMeta } from '../session/types.ts';

/** Creates a session and shows it. The parameters may come from a link: each is checked. */
export function useNewSession(show: (route: string, options: { newPanel?: boolean }) => void) {
  const store = useStore();
  const shell = useAppShell();
  const workspaceId = shell?.activeWorkspaceId;
  const { onCreateSession, onSendMessage, isWithoutModel } = shell ?? {};
  return useCallback(
    async ({ input, send, mode }: Record<string, string | undefined> = {}, newPanel = false): Promise<void> => {
      if (!workspaceId || !onCreateSession || !onSendMessage) return;
      try {
        const openId = store.get(selectedSessionIdAtom);
        // Only a plain request reuses the open session: a text, a mode or a new panel asks for one
        // of its own. The draft is fetched last, after the cheap conditions.
        if (!newPanel && !input && !mode && openId && (await isUntouched(store.get(sessionMetaMapAtom).get(openId))))
          return focusComposer(openId);
        const permissionMode = isPermissionMode(mode) ? mode : undefined;
        const { id } = await onCreateSession(workspaceId, { permissionMode });
        // Without a model nothing could answer, so the text goes into the draft even if the link
        // says to send it.
        const isSent = send === 'true' && !isWithoutModel;
        if (input && !isSent) await addToDraft(store.get, store.set, id, input);
        show(routes.view.allSessions(id), { newPanel });
        if (input && isSent) await onSendMessage(id, input);
      } catch (error) {
        toast.failure(error, t('projectInfo.newSessionFailed'));
      }
    },
    [store, workspaceId, onCreateSession, onSendMessage, isWithoutModel, show],
  );
}

/** Another new chat would only be one more of the same. */
async function isUntouched(meta: SessionMeta | undefined): Promise<boolean> {
  // A session without metadata counts as touched, which leads to a new one.
  if (!meta || meta.messageCount > 0 || meta.name || meta.isProcessing || meta.isArchived) return false;
  const draft = await bridge().getDraft(meta.id);
  return !draft?.text && !draft?.attachments?.length;
}
