import { useStore } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { stripMarkdown } from '../../chat/turns/work-log-preview.ts';
import { bridge } from '../../ui/bridge.ts';
import { t } from '../../ui/i18n.ts';
import { sessionAtomFamily, sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { useSessionNotifications } from './use-session-notifications.ts';

/** Tells of every turn that ends, or stops for a question, while the user is elsewhere. */
export function useTurnNotifications(): void {
  const store = useStore();
  const { showSessionNotification } = useSessionNotifications({
    workspaceId: useAppShell()?.activeWorkspaceId ?? null,
  });
  const notify = useEffectEvent(async (sessionId: string, getText: () => string | undefined) => {
    if (!bridge().isChannelAvailable('notification:getEnabled') || !(await bridge().getNotificationsEnabled())) return;
    // Background sessions are in no list.
    const meta = store.get(sessionMetaMapAtom).get(sessionId);
    if (meta) showSessionNotification(meta, getText());
  });
  const readAnswer = useEffectEvent((sessionId: string) => {
    const messages = store.get(sessionAtomFamily(sessionId))?.messages ?? [];
    const answer = messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
    return answer && stripMarkdown(answer.content);
  });
  useEffect(() => {
    // A question comes again to a window that loads its session.
    const asked = new Set<string>();
    return bridge().onSessionEvent((event) => {
      const { type, sessionId } = event;
      if (type === 'permission_request') {
        if (asked.has(event.request.requestId)) return;
        asked.add(event.request.requestId);
      } else if (type !== 'complete') return;
      const getText = () => (type === 'complete' ? readAnswer(sessionId) : t('session.runState.needsYou'));
      // After the window's copy of the session has taken the event in.
      setTimeout(() =>
        notify(sessionId, getText).catch((error) => console.error('[Notifications] Failed to notify:', error)),
      );
    });
  }, []);
}
