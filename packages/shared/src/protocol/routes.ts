/** What a route of a window begins with. A link of the application that begins with one of them opens that route. */
export const ROUTE_HEADS = [
  'allSessions',
  'flagged',
  'archived',
  'state',
  'label',
  'view',
  'board',
  'settings',
  'sources',
  'skills',
  'plugins',
  'automations',
  'projects',
  'pages',
  'mail',
  'role-agents',
  'function-center',
  'whats-new',
] as const;

export type RouteHead = (typeof ROUTE_HEADS)[number];

export function isRouteHead(segment: string | undefined): segment is RouteHead {
  return ROUTE_HEADS.some((head) => head === segment);
}
