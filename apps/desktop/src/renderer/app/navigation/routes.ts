/*
 * Translates between three forms of a place in the window: the route text, the flat
 * NavigationRoute and the nested NavigationState. Reading goes from text straight to state in
 * parseRoute; writing goes from state through navigationStateToRoute to the flat form and then to
 * buildRoute. Reading and writing must agree: an id that is encoded on one side has to be decoded
 * on the other, and a new navigator needs a branch in both. The functions keep no state, and text
 * with an unknown head becomes the list of all sessions instead of an error.
 */
import type { RouteHead } from '@orvik/shared/protocol/routes';
import type { NavigationRoute, NavigationState, Route, SessionFilter } from './types.ts';

/**
 * Used in building, parsing and converting alike, so that a route without a category means the
 * same place in all three.
 */
const DEFAULT_PLUGIN_CATEGORY = 'office';

/** Labels, views, plugins and role agents have ids that may hold a slash. */
export function buildRoute(route: NavigationRoute): Route {
  const { details } = route;
  switch (route.navigator) {
    case 'settings':
      return details ? `settings/${details.type}` : 'settings';
    case 'sources':
      return withItem(withType('sources', route.sourceFilter?.sourceType), 'source', details);
    case 'automations':
      return withItem(withType('automations', route.automationFilter?.automationType), 'automation', details);
    case 'skills':
      return withItem('skills', 'skill', details);
    case 'projects':
      return withItem('projects', 'project', details);
    case 'pages':
      return withItem('pages', 'page', details);
    case 'plugins':
      // Without a category the details are dropped as well, so an item can be addressed only
      // together with its category.
      if (!route.pluginCategory) return `plugins/${DEFAULT_PLUGIN_CATEGORY}`;
      return withItem(`plugins/${route.pluginCategory}`, 'plugin', encodeId(details));
    case 'roleAgents':
      return withItem('role-agents', 'source', encodeId(details));
    case 'mail':
      return 'mail';
    case 'functionCenter':
      return 'function-center';
    case 'whatsNew':
      return 'whats-new';
    default:
      // The board has a single address: filter and details are not written, and parseRoute reads
      // it back with all sessions and no details.
      if (route.viewMode === 'board') return 'board';
      if (!route.sessionFilter) return 'allSessions';
      return withItem(buildFilter(route.sessionFilter), 'session', details);
  }
}

/**
 * Label and view ids are encoded so that they stay one segment: 'a/b' becomes 'label/a%2Fb'. State
 * ids are written as they are, and parseFilter accordingly does not decode them.
 */
function buildFilter(filter: SessionFilter): Route {
  switch (filter.kind) {
    case 'flagged':
    case 'archived':
      return filter.kind;
    case 'state':
      return `state/${filter.stateId}`;
    case 'label':
      return `label/${encodeURIComponent(filter.labelId)}`;
    case 'view':
      return `view/${encodeURIComponent(filter.viewId)}`;
    default:
      return 'allSessions';
  }
}

function withType(head: RouteHead, type: string | undefined): Route {
  return type ? `${head}/${type}` : head;
}

/**
 * The id goes in unchanged; a caller whose ids need encoding passes the details through encodeId
 * first.
 */
function withItem(base: Route, keyword: string, details: NavigationRoute['details']): Route {
  return details ? (`${base}/${keyword}/${details.id}` as const) : base;
}

/**
 * Returns a copy, so the caller's route keeps its plain id; null stays null.
 */
function encodeId(details: NavigationRoute['details']): NavigationRoute['details'] {
  return details && { ...details, id: encodeURIComponent(details.id) };
}

/** What a panel with this route shows. A text that is no route leads to all sessions. */
export function parseRoute(route: string): NavigationState {
  const [head, ...rest] = route.split('/');
  switch (head) {
    case 'settings':
      // `||` also turns the empty segment of 'settings/' into null. Segments behind the page are
      // ignored.
      return { navigator: 'settings', subpage: rest[0] || null };
    case 'sources': {
      const { scope: sourceType, id } = splitItem(rest, 'source');
      return {
        navigator: 'sources',
        filter: sourceType ? { kind: 'type', sourceType } : undefined,
        details: id ? { type: 'source', sourceSlug: id } : null,
      };
    }
    case 'automations': {
      const { scope: automationType, id } = splitItem(rest, 'automation');
      return {
        navigator: 'automations',
        filter: automationType ? { kind: 'type', automationType } : undefined,
        details: id ? { type: 'automation', automationId: id } : null,
      };
    }
    case 'skills': {
      const { id } = splitItem(rest, 'skill');
      return { navigator: 'skills', details: id ? { type: 'skill', skillSlug: id } : null };
    }
    case 'projects': {
      const { id } = splitItem(rest, 'project');
      return { navigator: 'projects', details: id ? { type: 'project', projectSlug: id } : null };
    }
    case 'pages': {
      const { id } = splitItem(rest, 'page');
      return { navigator: 'pages', details: id ? { type: 'page', pageSlug: id } : null };
    }
    case 'plugins': {
      const { scope, id } = splitItem(rest, 'plugin');
      // 'plugins' and 'plugins/plugin/x' have no scope and get the default category, so the state
      // holds one in either case.
      const category = scope || DEFAULT_PLUGIN_CATEGORY;
      return { navigator: 'plugins', category, details: id ? { type: 'plugin', pluginId: decode(id) } : null };
    }
    case 'role-agents': {
      const { id } = splitItem(rest, 'source');
      return { navigator: 'roleAgents', details: id ? { type: 'visibleRoleAgent', sourceId: decode(id) } : null };
    }
    case 'mail':
      return { navigator: 'mail', details: null };
    case 'function-center':
      return { navigator: 'functionCenter', details: null };
    case 'whats-new':
      return { navigator: 'whatsNew', details: null };
    case 'board':
      return { navigator: 'sessions', filter: { kind: 'allSessions' }, viewMode: 'board', details: null };
    default:
      return parseSessions(head, rest);
  }
}

/**
 * `rest` is what follows the head. An invalid filter discards everything behind it, including a
 * session.
 */
function parseSessions(kind: string | undefined, rest: string[]): NavigationState {
  const filter = parseFilter(kind, rest[0]);
  if (!filter) return { navigator: 'sessions', filter: { kind: 'allSessions' }, details: null };
  // These kinds use up the first segment as their own id, so it must go before the keyword is
  // sought. For 'state/session/session/s1' the rest is session, session, s1; without the slice the
  // first one would pass for the keyword and the id would come out as 'session/s1'.
  const hasOwnId = filter.kind === 'state' || filter.kind === 'label' || filter.kind === 'view';
  const { id } = splitItem(hasOwnId ? rest.slice(1) : rest, 'session');
  return { navigator: 'sessions', filter, details: id ? { type: 'session', sessionId: id } : null };
}

/**
 * Null means that the text is no valid filter; an empty id counts as missing.
 */
function parseFilter(kind: string | undefined, id: string | undefined): SessionFilter | null {
  if (kind === 'allSessions' || kind === 'flagged' || kind === 'archived') return { kind };
  if (kind === 'state' && id) return { kind, stateId: id };
  if (kind === 'label' && id) return { kind, labelId: decode(id) };
  if (kind === 'view' && id) return { kind, viewId: decode(id) };
  return null;
}

/** `[type /] keyword / id`, where everything behind the keyword is the id. */
function splitItem(segments: string[], keyword: string): { scope?: string | undefined; id?: string | undefined } {
  // With the keyword 'source', [source, github] starts at 0 and has no scope, while [mcp, source,
  // github] starts at 1 with the scope 'mcp'. A lone [source] is taken as a scope, since no id
  // follows it.
  const start = segments[0] === keyword && segments.length > 1 ? 0 : 1;
  const scope = start === 1 ? segments[0] : undefined;
  // Joining again keeps slashes in ids that are not encoded: [skill, pack, tidy] gives
  // 'pack/tidy'.
  return { scope, id: segments[start] === keyword ? segments.slice(start + 1).join('/') : undefined };
}

/**
 * Malformed escapes, as in '100%', make decodeURIComponent throw; the text then serves as the id
 * unchanged.
 */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/**
 * Gives the same state as parseRoute would for the text of a route that came from a state. Ids are
 * passed on without decoding, because the flat form holds them plain.
 */
export function routeToNavigationState(route: NavigationRoute): NavigationState {
  const { navigator, details } = route;
  switch (navigator) {
    case 'settings':
      return { navigator, subpage: details?.type ?? null };
    case 'sources':
      return {
        navigator,
        filter: route.sourceFilter,
        details: details && { type: 'source', sourceSlug: details.id },
      };
    case 'automations':
      return {
        navigator,
        filter: route.automationFilter,
        details: details && { type: 'automation', automationId: details.id },
      };
    case 'skills':
      return { navigator, details: details && { type: 'skill', skillSlug: details.id } };
    case 'projects':
      return { navigator, details: details && { type: 'project', projectSlug: details.id } };
    case 'pages':
      return { navigator, details: details && { type: 'page', pageSlug: details.id } };
    case 'plugins':
      return {
        navigator,
        category: route.pluginCategory || DEFAULT_PLUGIN_CATEGORY,
        details: details && { type: 'plugin', pluginId: details.id },
      };
    case 'roleAgents':
      return { navigator, details: details && { type: 'visibleRoleAgent', sourceId: details.id } };
    case 'mail':
    case 'functionCenter':
    case 'whatsNew':
      return { navigator, details: null };
    default: {
      const filter = route.sessionFilter ?? { kind: 'allSessions' };
      // An open session wins over the board: the view mode is left out, as a board has no address
      // with details.
      if (details) return { navigator: 'sessions', filter, details: { type: 'session', sessionId: details.id } };
      // The flat form allows any string as view mode; the state knows only 'board'.
      const viewMode = route.viewMode === 'board' ? route.viewMode : undefined;
      return { navigator: 'sessions', filter, viewMode, details: null };
    }
  }
}

/**
 * Inverse of routeToNavigationState. Filters are passed on as the same objects, not copied.
 */
export function navigationStateToRoute(state: NavigationState): NavigationRoute {
  const { navigator } = state;
  switch (navigator) {
    case 'settings':
      return { navigator, details: state.subpage ? { type: state.subpage, id: state.subpage } : null };
    case 'sources':
      return { navigator, sourceFilter: state.filter, details: toItem('source', state.details?.sourceSlug) };
    case 'automations':
      return {
        navigator,
        automationFilter: state.filter,
        details: toItem('automation', state.details?.automationId),
      };
    case 'skills':
      return { navigator, details: toItem('skill', state.details?.skillSlug) };
    case 'projects':
      return { navigator, details: toItem('project', state.details?.projectSlug) };
    case 'pages':
      return { navigator, details: toItem('page', state.details?.pageSlug) };
    case 'plugins':
      return { navigator, pluginCategory: state.category, details: toItem('plugin', state.details?.pluginId) };
    case 'roleAgents':
      return { navigator, details: toItem('visibleRoleAgent', state.details?.sourceId) };
    case 'sessions': {
      const { filter, viewMode, details } = state;
      return { navigator, sessionFilter: filter, viewMode, details: toItem('session', details?.sessionId) };
    }
    // Mail, the function center and what's new have no items, so the navigator alone is enough.
    default:
      return { navigator, details: null };
  }
}

/**
 * Lets callers pass `state.details?.…` directly: no details gives undefined, and that becomes
 * null.
 */
function toItem(type: string, id: string | undefined): NavigationRoute['details'] {
  return id === undefined ? null : { type, id };
}

export interface ViewDescriptor {
  type: 'view';
  name: string;
  id?: string | undefined;
  params: Record<string, string>;
}

/**
 * For each navigator, first the name with an item open, then the name of its list. Sessions and
 * settings are missing because describeNavigationState handles them before it looks here.
 */
const VIEW_NAMES = {
  sources: ['source-info', 'sources'],
  skills: ['skill-info', 'skills'],
  automations: ['automation-info', 'automations'],
  projects: ['project-info', 'projects'],
  pages: ['page-info', 'pages'],
  plugins: ['plugin-info', 'plugins'],
  roleAgents: ['visible-role-agent', 'role-agents'],
  mail: ['mail', 'mail'],
  functionCenter: ['function-center', 'function-center'],
  whatsNew: ['whats-new', 'whats-new'],
} as const;

/** Names what a route shows, for reports and for telling one kind of view from another. */
export function describeNavigationState(route: NavigationRoute): ViewDescriptor {
  const { navigator, details, sessionFilter, pluginCategory } = route;
  if (navigator === 'settings') {
    // The bare list of settings and the page 'app' share the name 'settings'; other pages go by
    // their own name.
    const subpage = details?.type ?? 'app';
    return { type: 'view', name: subpage === 'app' ? 'settings' : subpage, params: {} };
  }
  if (navigator !== 'sessions') {
    const [itemName, listName] = VIEW_NAMES[navigator];
    const params: Record<string, string> = pluginCategory ? { category: pluginCategory } : {};
    if (!details || navigator === 'mail') return { type: 'view', name: listName, params };
    return { type: 'view', name: itemName, id: details.id, params };
  }
  if (!sessionFilter) return { type: 'view', name: 'allSessions', params: {} };
  const { kind, ...ids } = sessionFilter;
  if (details) return { type: 'view', name: 'session', id: details.id, params: { filter: kind, ...ids } };
  return { type: 'view', name: kind, id: Object.values(ids)[0], params: {} };
}
