import { buildRoute, navigationStateToRoute } from './routes.ts';
import type { NavigationState } from './types.ts';

/** In which columns a route shows; null for one that the window has no screen for. */
export function placeRoute(
  state: NavigationState,
  isCompact: boolean,
): { list?: string | undefined; panel?: string | undefined } | null {
  const route = navigationStateToRoute(state);
  switch (state.navigator) {
    case 'sessions':
      return {
        list: buildRoute({ ...route, viewMode: undefined, details: null }),
        panel: state.details ? buildRoute(route) : undefined,
      };
    case 'settings': {
      // With room for both, the list alone would be half a screen.
      const page = state.subpage ?? (isCompact ? null : 'app');
      return { list: 'settings', panel: page ? `settings/${page}` : undefined };
    }
    case 'projects':
      return { list: 'projects' };
    case 'whatsNew':
      return { panel: 'whats-new' };
    default:
      return null;
  }
}
