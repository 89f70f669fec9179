import { randomUUID } from 'node:crypto';

/** A question about a tool call that belongs to no agent. */
interface ToolPermissionQuestion {
  requestId: string;
  toolName: string;
  command: string;
  description: string;
}

let handler: ((question: ToolPermissionQuestion) => void) | undefined;

const pending = new Map<string, (allowed: boolean) => void>();

/** Installs who answers the questions of this process; without one every call is refused. */
export function setGlobalPermissionHandler(ask: ((question: ToolPermissionQuestion) => void) | undefined): void {
  handler = ask;
}

export async function requestToolPermission(toolName: string, command: string, description: string): Promise<boolean> {
  if (!handler) return false;
  const requestId = `perm-${toolName}-${randomUUID()}`;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  pending.set(requestId, resolve);
  handler({ requestId, toolName, command, description });
  return promise;
}

export function resolveGlobalPermission(requestId: string, allowed: boolean): void {
  pending.get(requestId)?.(allowed);
  pending.delete(requestId);
}

/**
 * Drops every question unanswered.
 * @contract
 */
export function clearGlobalPermissions(): void {
  pending.clear();
}
