/*
 * Checks with a fake API that `listenToLinks` queues navigations while nobody follows them and
 * hands each over once, in order.
 */
import type { DeepLinkNavigation } from '@orvik/shared/protocol/areas/desktop';
import { expect, test } from 'vitest';
import { listenToLinks } from './window-links.ts';

test('a link that comes before the window can follow it is followed later, once', () => {
  let open = (_link: DeepLinkNavigation) => {};
  let click = (_target: { workspaceId: string; sessionId: string; route?: string }) => {};
  const links = listenToLinks({
    onDeepLinkNavigate(callback) {
      open = callback;
      return () => {};
    },
    onNotificationNavigate(callback) {
      click = callback;
      return () => {};
    },
  });
  const followed: unknown[] = [];
  const follow = ({ view }: DeepLinkNavigation) => followed.push(view);
  // Nobody has called `take` yet, so this one waits in the queue.
  open({ view: 'settings/ai' });
  const stop = links.take(follow);
  click({ workspaceId: 'w', sessionId: 's1' });
  stop();
  // Comes after `stop`, so it is queued for the next `take`. Its route wins over the view built
  // from the session id.
  click({ workspaceId: 'w', sessionId: 's1', route: 'flagged' });
  links.take(follow);
  expect(followed).toEqual(['settings/ai', 'allSessions/session/s1', 'flagged']);
});
