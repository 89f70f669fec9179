/*
 * Tracks whether a window has the focus and redraws the unread badge, by listening to bridge
 * events while the server offers `notification:show`. Badge events carry a count; the icon is
 * drawn here in the renderer and handed back over the bridge. The focus state also gates the
 * returned callback, which stays silent while a window is focused.
 */
import { useCallback, useEffect, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import type { SessionMeta } from '../session/types.ts';
import { drawDockBadge, drawWindowsBadgeOverlay } from './badges.ts';
import { useServerChannels } from './channels.ts';

const MAX_BODY_LENGTH = 100;

export interface SessionNotificationsOptions {
  workspaceId: string | null;
  enabled?: boolean | undefined;
}

/** Tells of sessions while no window has the focus, and draws the number of unread ones where the system can't. */
export function useSessionNotifications({ workspaceId, enabled = true }: SessionNotificationsOptions) {
  // Starts as focused, so nothing is shown until the bridge has told otherwise.
  const [isWindowFocused, setWindowFocused] = useState(true);
  const isSupported = useServerChannels()('notification:show');

  useEffect(() => {
    if (!isSupported) return;
    const fail = (what: string) => (error: unknown) => console.error(`[Notifications] Failed to ${what}:`, error);
    bridge().getWindowFocusState().then(setWindowFocused).catch(fail('learn of the focus'));
    const stops = [
      bridge().onWindowFocusChange(setWindowFocused),
      bridge().onBadgeDraw(({ count, iconDataUrl }) => {
        drawDockBadge(iconDataUrl, count)
          .then((icon) => bridge().setDockIconWithBadge(icon))
          .catch(fail('draw badge'));
      }),
      bridge().onBadgeDrawWindows(({ count }) => {
        // `Promise.try` turns an error thrown while drawing into a rejection, so it reaches the
        // same `catch` as a failed bridge call.
        Promise.try(() => bridge().setDockIconWithBadge(drawWindowsBadgeOverlay(count))).catch(
          fail('draw Windows badge overlay'),
        );
      }),
    ];
    // Asked for after the draw listeners are in place, so a draw event that follows finds them.
    bridge().refreshBadge().catch(fail('refresh the badge'));
    return () => {
      for (const stop of stops) stop();
    };
  }, [isSupported]);

  const showSessionNotification = useCallback(
    (session: Pick<SessionMeta, 'id' | 'name'>, text?: string) => {
      if (!enabled || isWindowFocused || !workspaceId || !isSupported) return;
      bridge()
        .showNotification(session.name || 'New message', formatBody(text), workspaceId, session.id)
        .catch((error) => console.error('[Notifications] Failed to show:', error));
    },
    [enabled, isWindowFocused, workspaceId, isSupported],
  );
  return { isWindowFocused, showSessionNotification };
}

function formatBody(text = ''): string {
  // The default covers a missing text, `||` an empty one too.
  const body = text || 'Quenlow has a new message for you';
  // The dots count towards the limit: 101 characters become 97 plus 3, while a body of exactly 100
  // stays whole.
  return body.length > MAX_BODY_LENGTH ? `${body.slice(0, MAX_BODY_LENGTH - 3)}...` : body;
}
