import { useStore } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { sessionAtomFamily, sessionMetaMapAtom } from '../session/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { useSessionNotifications } from './use-session-notifications.ts';

/** Tells of every turn that ends while the user is elsewhere. */
export function useTurnNotifications(): void {
  const store = useStore();
  const { showSessionNotification } = useSessionNotifications({
    workspaceId: useAppShell()?.activeWorkspaceId ?? null,
  });
  const notify = useEffectEvent(async (sessionId: string) => {
    if (!bridge().isChannelAvailable('notification:getEnabled') || !(await bridge().getNotificationsEnabled())) return;
    // Background sessions are in no list.
    const meta = store.get(sessionMetaMapAtom).get(sessionId);
    const messages = store.get(sessionAtomFamily(sessionId))?.messages ?? [];
    const answer = messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
    if (meta) showSessionNotification(meta, answer?.content);
  });
  useEffect(
    () =>
      bridge().onSessionEvent(({ type, sessionId }) => {
        // After the window's copy of the session has taken the event in.
        if (type !== 'complete') return;
        setTimeout(() => notify(sessionId).catch((error) => console.error('[Notifications] Failed to notify:', error)));
      }),
    [],
  );
}
