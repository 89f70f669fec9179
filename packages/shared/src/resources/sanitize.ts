import type { AutomationMatcher } from '../ports/automations.ts';
import { isRecord } from '../utils/records.ts';

/** Where a source's record may hold secrets, and what the warning says about them. */
const SECRET_SOURCE_FIELDS = [
  { path: ['api', 'googleOAuthClientSecret'], warning: 'googleOAuthClientSecret' },
  { path: ['api', 'oauth', 'clientSecret'], warning: 'api.oauth.clientSecret' },
  { path: ['mcp', 'env'], warning: 'mcp.env (may contain secrets)' },
  { path: ['mcp', 'headers'], warning: 'mcp.headers (may contain auth tokens)' },
  { path: ['api', 'defaultHeaders'], warning: 'api.defaultHeaders (may contain auth tokens)' },
  { path: ['api', 'testEndpoint', 'headers'], warning: 'api.testEndpoint.headers (may contain auth tokens)' },
];

const SECRET_HEADER =
  /^cookie$|authorization|(?:^|[-_])auth(?:$|[-_])|token|secret|password|credential|api[-_]?key|(?:^|[-_])key(?:$|[-_])/i;
/** A value that is filled in from the environment when the request is sent. */
const TEMPLATED = /\$[A-Z_{]/;

/** A copy without secrets and without what holds only for this installation. */
export function sanitizeSourceConfig(config: object, warnings: string[]): Record<string, unknown> {
  const { connectionError, lastTestedAt, connectionStatus, ...copy }: Record<string, unknown> = structuredClone({
    ...config,
  });
  copy.isAuthenticated = false;
  if ([copy.mcp, copy.api].some(needsSignIn)) copy.connectionStatus = 'needs_auth';
  for (const { path, warning } of SECRET_SOURCE_FIELDS) {
    if (removeAt(copy, path)) warnings.push(`Source '${copy.slug}': stripped ${warning}`);
  }
  return copy;
}

/** A copy in which webhooks have no literal credentials. */
export function sanitizeAutomationMatcher(
  matcher: AutomationMatcher,
  label: string,
  warnings: string[],
): AutomationMatcher {
  const copy = structuredClone(matcher);
  const actions: unknown[] = Array.isArray(copy.actions) ? copy.actions : [];
  for (const action of actions) {
    if (!isRecord(action) || action.type !== 'webhook') continue;
    if (action.auth !== undefined) {
      delete action.auth;
      warnings.push(`Automation '${label}': stripped webhook auth credentials`);
    }
    if (!isRecord(action.headers)) continue;
    for (const [name, value] of Object.entries(action.headers)) {
      if (!SECRET_HEADER.test(name) || TEMPLATED.test(String(value))) continue;
      delete action.headers[name];
      warnings.push(`Automation '${label}': stripped webhook header '${name}'`);
    }
    if (Object.keys(action.headers).length === 0) delete action.headers;
  }
  return copy;
}

function needsSignIn(settings: unknown): boolean {
  return isRecord(settings) && settings.authType !== undefined && settings.authType !== 'none';
}

/** Says whether there was anything to remove. */
function removeAt(record: Record<string, unknown>, [key = '', ...rest]: string[]): boolean {
  const value = record[key];
  if (rest.length > 0) return isRecord(value) && removeAt(value, rest);
  delete record[key];
  return isRecord(value) ? Object.keys(value).length > 0 : Boolean(value);
}
