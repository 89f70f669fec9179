import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import { buildRoute } from './routes.ts';

export interface NewSessionParams {
  /** Text for the composer. */
  input?: string | undefined;
  /** Send the text at once. */
  send?: boolean | undefined;
  mode?: PermissionMode | undefined;
}

/** Routes by what they are for. `navigate` takes them, and so does a link of the application behind its scheme. */
export const routes = {
  view: {
    allSessions: (sessionId?: string): string =>
      buildRoute({ navigator: 'sessions', details: sessionId ? { type: 'session', id: sessionId } : null, ...ALL }),
    settings: (page?: string): string =>
      buildRoute({ navigator: 'settings', details: page ? { type: page, id: page } : null }),
  },
  action: {
    newSession({ input, send, mode }: NewSessionParams = {}): string {
      const params = new URLSearchParams({
        ...(input && { input }),
        ...(send && { send: 'true' }),
        ...(mode && { mode }),
      });
      return params.size > 0 ? `${NEW_SESSION}?${params}` : NEW_SESSION;
    },
  },
};

const ALL = { sessionFilter: { kind: 'allSessions' } } as const;
const NEW_SESSION = 'action/new-session';

/** What a route asks for that opens no view; null for a view. */
export function parseAction(route: string): { action: string; params: Record<string, string> } | null {
  const [path = '', query] = route.split('?');
  const [head, action = '', id] = path.split('/');
  if (head !== 'action') return null;
  return { action, params: { ...(id && { id }), ...Object.fromEntries(new URLSearchParams(query)) } };
}
