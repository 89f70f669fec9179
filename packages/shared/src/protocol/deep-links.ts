import { isInternalScheme } from '../utils/url-safety.ts';
import type { DeepLinkNavigation } from './areas/desktop.ts';
import { isRouteHead } from './routes.ts';

/** Where a link of the application leads. One without `view` and `action` only names a workspace. */
export interface DeepLinkTarget extends DeepLinkNavigation {
  /** Absent: the window that is in use. */
  workspaceId?: string | undefined;
  /** Open a new window, with the session alone or with everything around it. */
  windowMode?: 'focused' | 'full' | undefined;
}

/** The end of a sign-in in the browser, which its own listener takes. */
const SIGN_IN_HOST = 'auth-callback';

/** Said of the link itself, not of what it opens. */
const RESERVED_PARAMS = ['window', 'sidebar'];

/** Would let a link from a mail, a page or an answer start an agent, and with which rights. */
const LAUNCH_PARAMS = ['send', 'mode'];

/** Null for anything but a link that the application understands. */
export function parseDeepLink(link: string): DeepLinkTarget | null {
  const url = URL.parse(link.trim());
  if (!url || !isInternalScheme(url.protocol)) return null;
  const mode = url.searchParams.get('window');
  const windowMode = mode === 'focused' || mode === 'full' ? { windowMode: mode } : undefined;
  const segments = [url.host, ...url.pathname.split('/').filter(Boolean)];
  const target = segments[0] === 'workspace' ? parseWorkspace(segments.slice(1), url) : parseRoute(segments, url);
  return target && { ...target, ...windowMode };
}

export function isSignInLink(link: string): boolean {
  const url = URL.parse(link.trim());
  return url !== null && isInternalScheme(url.protocol) && url.host === SIGN_IN_HOST;
}

/**
 * What a link may do that the application didn't make itself: open views and fill in texts, but never send them or choose
 * the rights of an agent.
 */
export function restrictForeignLink<Target extends DeepLinkNavigation>(target: Target): Target {
  if (!target.actionParams) return target;
  const params = Object.entries(target.actionParams).filter(([name]) => !LAUNCH_PARAMS.includes(name));
  return { ...target, actionParams: Object.fromEntries(params) };
}

function parseWorkspace([id, ...route]: string[], url: URL): DeepLinkTarget | null {
  const workspaceId = id && decode(id);
  return workspaceId ? { workspaceId, ...parseRoute(route, url) } : null;
}

function parseRoute(segments: string[], url: URL): DeepLinkNavigation | null {
  const [head, action, id] = segments;
  if (isRouteHead(head)) return { view: segments.join('/') };
  if (head !== 'action') return null;
  const params = [...url.searchParams].filter(([name]) => !RESERVED_PARAMS.includes(name));
  const actionParams = Object.fromEntries(id ? [['id', id], ...params] : params);
  return { ...(action && { action }), ...(Object.keys(actionParams).length > 0 && { actionParams }) };
}

function decode(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}
