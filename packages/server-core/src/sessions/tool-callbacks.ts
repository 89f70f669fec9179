import type { SpawnSessionRequest, SpawnSessionResult } from '@orvik/shared/agent/backend/types';
import type { SessionScopedToolCallbacks } from '@orvik/shared/ports/session-tools';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { activateSourceInSession } from './session-sources.ts';

/** What the tools of a session's agent can do here. Everything is looked up when a tool calls, not before. */
export function buildSessionToolCallbacks(core: SessionCore, session: ManagedSession): SessionScopedToolCallbacks {
  const { sources, decisions } = core.ports;
  const mcpSources = sources.buildMcpSourceToolCallbacks(
    () => session.mcpPool,
    () => session.enabledSourceSlugs,
  );
  const decide = decisions.buildDecisionToolCallbacks({ sessionId: session.id, log: (line) => core.log.info(line) });
  return {
    ...(mcpSources && { mcpSources }),
    ...(decide && { decide }),
    activateSourceInSessionFn: (slug) => activateSourceInSession(core, session, slug),
  };
}

/** Starts another session for the agent. */
export async function spawnSession(
  _core: SessionCore,
  _session: ManagedSession,
  _request: SpawnSessionRequest,
): Promise<SpawnSessionResult> {
  throw new Error('spawn_session is not available in this context.');
}
