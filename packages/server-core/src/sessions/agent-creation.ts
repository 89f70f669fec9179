import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

/** The session's agent, brought up to date, or a new one. Rejects when none can be made; the session then has none. */
export async function getOrCreateAgent(_core: SessionCore, _session: ManagedSession): Promise<AgentBackend> {
  throw new Error('getOrCreateAgent is being written');
}
