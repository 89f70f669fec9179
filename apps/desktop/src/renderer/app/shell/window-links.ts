import type { DeepLinkNavigation } from '@orvik/shared/protocol/areas/desktop';
import type { DesktopApi } from '../../../shared/desktop-api.ts';
import { routes } from '../navigation/route-table.ts';

/** Where the application sends this window: by links, and by clicks on notifications. */
export interface WindowLinks {
  /** Hands over what has come so far and what will come, until the returned function is called. */
  take(follow: (navigation: DeepLinkNavigation) => void): () => void;
}

/** To be called before the page's first render: a new window is sent somewhere as soon as it is there. */
export function listenToLinks(api: Pick<DesktopApi, 'onDeepLinkNavigate' | 'onNotificationNavigate'>): WindowLinks {
  const waiting: DeepLinkNavigation[] = [];
  let current: ((navigation: DeepLinkNavigation) => void) | undefined;
  const receive = (navigation: DeepLinkNavigation) => {
    if (current) current(navigation);
    else waiting.push(navigation);
  };
  api.onDeepLinkNavigate(receive);
  api.onNotificationNavigate(({ sessionId, route }) => receive({ view: route || routes.view.allSessions(sessionId) }));
  return {
    take(follow) {
      current = follow;
      for (const navigation of waiting.splice(0)) follow(navigation);
      return () => {
        if (current === follow) current = undefined;
      };
    },
  };
}
