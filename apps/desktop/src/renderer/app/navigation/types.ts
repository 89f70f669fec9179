import type { RouteHead } from '@orvik/shared/protocol/routes';

/** Which sessions a list shows. */
export type SessionFilter =
  | { kind: 'allSessions' }
  | { kind: 'flagged' }
  | { kind: 'archived' }
  | { kind: 'state'; stateId: string }
  | { kind: 'label'; labelId: string }
  | { kind: 'view'; viewId: string };

/** Stands for any label or view. */
export const ANY_ID = '__all__';

/** What a panel shows: a navigator, and the item that is open in it. */
export type NavigationState =
  | {
      navigator: 'sessions';
      filter: SessionFilter;
      viewMode?: 'board' | undefined;
      details: { type: 'session'; sessionId: string } | null;
    }
  | {
      navigator: 'settings';
      /** Null: the list of pages. */
      subpage: string | null;
    }
  | {
      navigator: 'sources';
      filter?: { kind: 'type'; sourceType: string } | undefined;
      details: { type: 'source'; sourceSlug: string } | null;
    }
  | { navigator: 'skills'; details: { type: 'skill'; skillSlug: string } | null }
  | { navigator: 'plugins'; category: string; details: { type: 'plugin'; pluginId: string } | null }
  | {
      navigator: 'automations';
      filter?: { kind: 'type'; automationType: string } | undefined;
      details: { type: 'automation'; automationId: string } | null;
    }
  | { navigator: 'projects'; details: { type: 'project'; projectSlug: string } | null }
  | { navigator: 'pages'; details: { type: 'page'; pageSlug: string } | null }
  | { navigator: 'mail'; details: null }
  | { navigator: 'roleAgents'; details: { type: 'visibleRoleAgent'; sourceId: string } | null }
  | { navigator: 'functionCenter'; details: null }
  | { navigator: 'whatsNew'; details: null };

/** The state in flat form, from which the route text is built. */
export interface NavigationRoute {
  navigator: NavigationState['navigator'];
  /** For settings, `type` and `id` both hold the page. */
  details: { type: string; id: string } | null;
  sessionFilter?: SessionFilter | undefined;
  viewMode?: string | undefined;
  sourceFilter?: { kind: 'type'; sourceType: string } | undefined;
  automationFilter?: { kind: 'type'; automationType: string } | undefined;
  pluginCategory?: string | undefined;
}

/** A route text, such as "flagged/session/s1". */
export type Route = RouteHead | `${RouteHead}/${string}`;
