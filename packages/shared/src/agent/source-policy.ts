/*
 * Decides whether a call to a source runs at once or waits for the user's approval. API calls are
 * judged by method and allowlist, MCP tools by the tool gate, and both give the same kind of
 * decision.
 */
import type { ToolInput } from './core/pre-tool-use-types.ts';
import { isApiEndpointAllowed, rulesFor } from './permissions-merge.ts';
import type { PermissionsContext } from './permissions-types.ts';
import { shouldAllowToolInMode, type ToolGateOptions } from './tool-gate.ts';

/** Whether a call to a source may run without the user's approval. */
export type SourcePolicyDecision =
  | { decision: 'allow'; reason: 'read-only' | 'endpoint-allowlisted' }
  /** The text under which the call is shown. */
  | { decision: 'requires-approval'; description: string };

export function evaluateApiEndpointPolicy(
  method: string | undefined,
  path: string | undefined,
  permissionsContext?: PermissionsContext,
): SourcePolicyDecision {
  // A missing or empty method counts as GET and is allowed before the rules are consulted.
  const upper = (method || 'GET').toUpperCase();
  if (upper === 'GET') return { decision: 'allow', reason: 'read-only' };
  if (isApiEndpointAllowed(upper, path ?? '', rulesFor(permissionsContext))) {
    return { decision: 'allow', reason: 'endpoint-allowlisted' };
  }
  return { decision: 'requires-approval', description: `${upper} ${path ?? ''}` };
}

export function evaluateMcpToolPolicy(
  toolName: string,
  input: ToolInput,
  options: ToolGateOptions = {},
): SourcePolicyDecision {
  // The mode is fixed to "safe", so the answer does not depend on the mode the session is in.
  if (shouldAllowToolInMode(toolName, input, 'safe', options).allowed)
    return { decision: 'allow', reason: 'read-only' };
  // For example, "mcp__files__read_page" is shown as "files/read_page"; single underscores stay.
  const shownName = toolName.replace(/^mcp__/, '').replaceAll('__', '/');
  return { decision: 'requires-approval', description: `MCP: ${shownName}` };
}
