import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

/** Switches on the sources that the message's skills need. */
export function enableSkillSources(core: SessionCore, session: ManagedSession, skillSlugs: readonly string[]): void {
  if (skillSlugs.length === 0) return;
  const { rootPath, id: workspaceId } = session.workspace;
  const { skills, sources } = core.ports;
  try {
    const enabled = session.enabledSourceSlugs ?? [];
    const required = skillSlugs.flatMap(
      (slug) => skills.loadSkillBySlug(rootPath, slug, session.workingDirectory)?.metadata.requiredSources ?? [],
    );
    const missing = [...new Set(required)].filter((slug) => !enabled.includes(slug));
    const usable = sources
      .getSourcesBySlugs(rootPath, missing)
      .filter(sources.isSourceUsable)
      .map(({ config }) => config.slug);
    const unusable = missing.filter((slug) => !usable.includes(slug));
    if (unusable.length > 0) {
      core.log.warn(`Skill requires sources that are not usable (missing or unauthenticated): ${unusable.join(', ')}`);
    }
    if (usable.length === 0) return;
    session.enabledSourceSlugs = [...enabled, ...usable];
    core.log.info(`Pre-enabled sources for skill invocation: ${usable.join(', ')}`);
    core.persistSession(session);
    const event = { type: 'sources_changed', enabledSourceSlugs: session.enabledSourceSlugs } as const;
    core.sendEvent({ ...event, sessionId: session.id }, workspaceId);
  } catch (error) {
    core.log.warn(`Failed to pre-enable skill sources for session ${session.id}:`, error);
  }
}

/** Renews access tokens that run out, and says how many. A source whose token can't be renewed stays as it is. */
export async function refreshCredentials(core: SessionCore, session: ManagedSession): Promise<number> {
  const sources = enabledSources(core, session);
  const expired = sources.length > 0 ? await session.tokenRefreshManager.getSourcesNeedingRefresh(sources) : [];
  if (expired.length === 0) return 0;
  const { refreshed, failed } = await session.tokenRefreshManager.refreshSources(expired);
  if (failed.length > 0) {
    const reasons = failed.map(({ source, reason }) => `${source.config.slug} (${reason})`);
    core.log.warn(`[OAuth] Some sources failed token refresh: ${reasons.join(', ')}`);
  }
  return refreshed.length;
}

/** Gives the agent the tools of the session's sources. */
export async function applySourceServers(
  core: SessionCore,
  session: ManagedSession,
  agent: AgentBackend,
): Promise<void> {
  const enabled = enabledSources(core, session);
  if (enabled.length === 0) return;
  const { sources } = core.ports;
  const { mcpServers, apiServers, errors } = await sources.buildServersFromSources(
    enabled,
    getSessionPath(session.workspace.rootPath, session.id),
    session.tokenRefreshManager,
    agent.getSummarizeCallback(),
  );
  if (errors.length > 0) core.log.warn('Source build errors:', errors);
  const usable = enabled.filter(sources.isSourceUsable).map(({ config }) => config.slug);
  await agent.setSourceServers(mcpServers, apiServers, usable);
  const [mcpCount, apiCount] = [Object.keys(mcpServers).length, Object.keys(apiServers).length];
  core.log.info(`Applied ${mcpCount} MCP + ${apiCount} API sources to session ${session.id} (${usable.length} total)`);
}

function enabledSources(core: SessionCore, session: ManagedSession): LoadedSource[] {
  return core.ports.sources.getSourcesBySlugs(session.workspace.rootPath, session.enabledSourceSlugs ?? []);
}
