import {
  getProviderDriver,
  type ResolvedBackendContext,
  resolveBackendContext,
} from '@orvik/shared/agent/backend/factory';
import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import type { McpClientPool } from '@orvik/shared/ports/sources';
import { loadWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import { countRunningBackgroundWork } from './background-tasks.ts';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { recoverPendingSteers } from './turn-end.ts';

/** Connection, provider and model on which a session runs by today's settings. */
export function resolveSessionRuntime(session: ManagedSession): ResolvedBackendContext {
  return resolveBackendContext({
    sessionConnectionSlug: session.llmConnection,
    workspaceDefaultConnectionSlug: loadWorkspaceConfig(session.workspace.rootPath)?.defaults?.defaultLlmConnection,
    managedModel: session.model,
  });
}

/** Two texts that differ when the settings behind an agent have changed: at all, or so that it takes a new agent. */
export function runtimeSignatures(
  context: ResolvedBackendContext,
): Required<Pick<ManagedSession, 'backendRuntimeSignature' | 'backendRestartSignature'>> {
  const { connection, provider, authType, resolvedModel } = context;
  const { slug, providerType, omniAuthProvider } = connection ?? {};
  return {
    backendRuntimeSignature: JSON.stringify({
      provider,
      authType,
      resolvedModel,
      connection: connection && describeConnection(connection),
    }),
    backendRestartSignature: JSON.stringify({ provider, authType, slug, providerType, omniAuthProvider }),
  };
}

/** Brings a live agent in line with today's settings, or disposes it so that the next turn gets a new one. */
export async function tryRefreshAgentRuntime(
  core: SessionCore,
  session: ManagedSession,
  reason: string,
): Promise<void> {
  for (;;) {
    const running = core.agentRefreshLocks.get(session.id);
    if (!running) break;
    await running;
  }
  const refresh = refreshRuntime(core, session, reason);
  const settled = refresh.catch(() => {});
  core.agentRefreshLocks.set(session.id, settled);
  try {
    await refresh;
  } finally {
    if (core.agentRefreshLocks.get(session.id) === settled) core.agentRefreshLocks.delete(session.id);
  }
}

/** After a connection was saved: refreshes the sessions that run on it. */
export async function refreshConnectionRuntime(core: SessionCore, slug: string): Promise<void> {
  for (const session of [...core.sessions.values()]) {
    // A turn that is being prepared has its agent in hand already; the next one looks for itself.
    if (session.llmConnection !== slug || session.isProcessing) continue;
    try {
      await tryRefreshAgentRuntime(core, session, 'connection update');
    } catch (error) {
      core.log.warn(`Runtime refresh of session ${session.id} failed:`, error);
    }
  }
}

/** The credentials of a connection have changed: its live agents, which hold the old ones, end before their next turn. */
export function expireAgentsOfConnection(core: SessionCore, slug: string): void {
  for (const session of core.sessions.values()) {
    if (session.agent && session.llmConnection === slug) session.backendRestartSignature = 'credentials changed';
  }
}

/** Ends a session's agent with everything that belongs to it. The next turn gets a new one. Never rejects. */
export async function disposeManagedAgentRuntime(
  core: SessionCore,
  session: ManagedSession,
  reason: string,
): Promise<void> {
  const { agent, mcpPool } = session;
  if (agent) recoverPendingSteers(core, session);
  // Before the first wait: nobody may take up an agent that is about to end.
  session.agent = null;
  session.mcpPool = undefined;
  session.envOverrides = undefined;
  session.backendRuntimeSignature = undefined;
  session.backendRestartSignature = undefined;
  await releaseAgent(core, session, { agent, mcpPool }, reason);
}

/** Ends an agent that its session does not hold, or no longer. Never rejects. */
export async function releaseAgent(
  core: SessionCore,
  session: ManagedSession,
  { agent, mcpPool }: { agent: AgentBackend | null | undefined; mcpPool: McpClientPool | undefined },
  reason: string,
): Promise<void> {
  const attempt = async (step: string, work: () => Promise<void> | void) => {
    try {
      await work();
    } catch (error) {
      core.log.warn(`Failed to ${step} of session ${session.id} (${reason}):`, error);
    }
  };
  const ended = attempt('dispose the agent', () =>
    agent?.disposeForRestart ? agent.disposeForRestart() : agent?.dispose(),
  );
  core.ports.sessionTools.unregisterSessionScopedToolCallbacks(session.id);
  await ended;
  await attempt('disconnect the sources', () => mcpPool?.disconnectAll());
}

async function refreshRuntime(core: SessionCore, session: ManagedSession, reason: string): Promise<void> {
  const { agent } = session;
  if (!agent) return;
  const context = resolveSessionRuntime(session);
  const signatures = runtimeSignatures(context);
  const { backendRuntimeSignature, backendRestartSignature } = session;
  if (backendRuntimeSignature === undefined || backendRestartSignature === undefined) {
    Object.assign(session, signatures);
    return;
  }
  const needsRestart = backendRestartSignature !== signatures.backendRestartSignature;
  if (!needsRestart && backendRuntimeSignature === signatures.backendRuntimeSignature) return;

  if (agent.isProcessing()) {
    core.log.info(`Runtime refresh of session ${session.id} waits until it is idle (${reason})`);
    return;
  }
  if (!needsRestart && (await updateInPlace(core, session, agent, context))) {
    if (session.agent === agent) Object.assign(session, signatures);
    core.log.info(`Refreshed the runtime of session ${session.id} (${reason})`);
    return;
  }
  // It would end with the agent's process.
  if (countRunningBackgroundWork(core, session) > 0) {
    core.log.info(`Runtime refresh of session ${session.id} waits for its background work (${reason})`);
    return;
  }
  core.log.info(`The settings of session ${session.id} take a new agent (${reason})`);
  await disposeManagedAgentRuntime(
    core,
    session,
    needsRestart ? 'restart-required runtime change' : 'runtime config refresh',
  );
}

async function updateInPlace(
  core: SessionCore,
  session: ManagedSession,
  agent: AgentBackend,
  { connection, provider, authType, resolvedModel }: ResolvedBackendContext,
): Promise<boolean> {
  if (!agent.updateRuntimeConfig) return false;
  try {
    return await agent.updateRuntimeConfig({
      model: resolvedModel,
      providerType: connection?.providerType,
      authType,
      runtime: connection ? getProviderDriver(provider, connection).buildRuntime(connection) : undefined,
    });
  } catch (error) {
    core.log.warn(`The agent of session ${session.id} did not take its new settings:`, error);
    return false;
  }
}

/** What of a connection matters to its live agents. */
function describeConnection(connection: LlmConnection): object {
  const { slug, providerType, authType, defaultModel, baseUrl, omniAuthProvider, customEndpoint, models } = connection;
  const described = { slug, providerType, authType, defaultModel };
  if (providerType !== 'omni_compat') return described;
  return {
    ...described,
    baseUrl,
    omniAuthProvider,
    customEndpoint: customEndpoint && { api: customEndpoint.api, supportsImages: customEndpoint.supportsImages },
    // Sorted: another order of the list changes nothing.
    models: (models ?? [])
      .map((model) => {
        if (typeof model === 'string') return { id: model };
        const { id, contextWindow, supportsImages } = model;
        return { id, contextWindow, supportsImages };
      })
      .sort((a, b) => a.id.localeCompare(b.id)),
  };
}
