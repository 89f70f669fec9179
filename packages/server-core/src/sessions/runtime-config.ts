import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

/** Brings a live agent in line with today's settings, or disposes it so that the next turn gets a new one. */
export async function tryRefreshAgentRuntime(
  _core: SessionCore,
  _session: ManagedSession,
  _reason: string,
): Promise<void> {
  throw new Error('tryRefreshAgentRuntime is being written');
}

/** After a connection was saved: refreshes the sessions that run on it. */
export async function refreshConnectionRuntime(_core: SessionCore, _slug: string): Promise<void> {
  throw new Error('refreshConnectionRuntime is being written');
}

/** Ends a session's agent with everything that belongs to it. The next turn gets a new one. Never rejects. */
export async function disposeManagedAgentRuntime(
  _core: SessionCore,
  _session: ManagedSession,
  _reason: string,
): Promise<void> {
  throw new Error('disposeManagedAgentRuntime is being written');
}
