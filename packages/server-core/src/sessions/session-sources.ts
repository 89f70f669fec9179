/*
 * Keeps a session's list of enabled slugs and the servers of its live agent in step. A change
 * comes as a whole new list, as a reload after the sources on disk changed, or as a request for
 * one more source. In each case the slugs are resolved to sources, servers are built for them, and
 * the agent gets the servers together with the slugs that are usable. Changes to the list end in
 * announceSources, which saves the session and tells windows; a reload leaves the list alone and
 * announces nothing.
 */
import { cleanupSourceRuntimeArtifacts } from '@orvik/shared/agent/backend/source-artifacts';
import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import type { LoadedSource, SourceServers } from '@orvik/shared/ports/sources';
import { getSessionPath } from '@orvik/shared/sessions/paths';
import type { SessionCore } from './core.ts';
import { ensureMessagesLoaded } from './load.ts';
import type { ManagedSession } from './managed-session.ts';

/** What the model hears when it switched on a source that it had tested. */
export type SourceActivationResult = { ok: true; availability: 'next-turn' } | { ok: false; reason: string };

/** Replaces the list of a session's sources; a live agent gets them at once. */
export async function setSessionSources(core: SessionCore, sessionId: string, slugs: string[]): Promise<void> {
  const session = core.sessions.get(sessionId);
  if (!session) throw new Error(`Session not found: ${sessionId}`);
  core.log.info(`Setting sources for session ${sessionId}:`, slugs);
  ensureMessagesLoaded(core, session);
  const { rootPath } = session.workspace;
  // Has to be worked out before the list is overwritten: going from crm to wiki and off gives crm
  // as disabled.
  const disabled = (session.enabledSourceSlugs ?? []).filter((slug) => !slugs.includes(slug));
  session.enabledSourceSlugs = slugs;
  if (disabled.length > 0) {
    // A failed cleanup is only logged, so the new list still reaches the agent and the windows.
    try {
      await cleanupSourceRuntimeArtifacts(rootPath, disabled);
    } catch (error) {
      core.log.warn('Failed to clean up source runtime artifacts:', error);
    }
  }

  // Read after the wait for the cleanup, so the agent that the session has by now is the one that
  // gets the sources.
  const { agent } = session;
  if (agent) {
    const all = core.ports.sources.loadAllSources(rootPath);
    // The agent is told of every source in the workspace, and gets servers only for the enabled
    // ones below.
    agent.setAllSources(all);
    const servers = await applySources(core, session, agent, enabledSources(core, session));
    core.log.info(`Applied ${countServers(servers)} sources to active agent (${all.length} total)`);
  }
  announceSources(core, session);
}

/** After the sources on disk changed. Without an agent there is nothing to do: every turn builds its servers anew. */
export async function reloadSessionSources(core: SessionCore, session: ManagedSession): Promise<void> {
  const { agent } = session;
  if (!agent) return;
  const { sources } = core.ports;
  const all = sources.loadAllSources(session.workspace.rootPath);
  agent.setAllSources(all);
  // Picks from the list that was just loaded, so a slug whose source is gone from disk matches
  // nothing but stays in the session's list. Unusable sources are left out before the build,
  // whereas setSessionSources leaves them out only of the slugs that it reports as usable.
  const active = all.filter(
    (source) => session.enabledSourceSlugs?.includes(source.config.slug) && sources.isSourceUsable(source),
  );
  const servers = await applySources(core, session, agent, active);
  core.log.info(`Sources reloaded for session ${session.id}: ${countServers(servers)}`);
}

export async function reloadSourcesForWorkspace(core: SessionCore, workspaceRootPath: string): Promise<void> {
  // Walks a copy, because sessions can come and go while a reload is awaited. They are reloaded
  // one after another.
  for (const session of [...core.sessions.values()]) {
    if (session.workspace.rootPath !== workspaceRootPath) continue;
    // Looked at when the session's turn comes, not when the loop starts, so one that began
    // processing meanwhile is skipped too.
    if (session.isProcessing) {
      core.log.info(`Skipping source reload for session ${session.id} (processing)`);
      continue;
    }
    await reloadSessionSources(core, session);
  }
}

/** The model reached for a source that the session doesn't have yet. True when it has it now. */
export async function onSourceActivationRequest(
  core: SessionCore,
  session: ManagedSession,
  slug: string,
): Promise<boolean> {
  const { sources } = core.ports;
  const { rootPath } = session.workspace;
  // Decides what a failure does to the list: a slug that was there before the request stays there.
  const wasEnabled = session.enabledSourceSlugs?.includes(slug) ?? false;
  core.log.info(`Source activation in session ${session.id}: ${slug}${wasEnabled ? ' (enabled, checking it)' : ''}`);
  const source = sources.loadSource(rootPath, slug);
  if (!source) {
    core.log.warn(`Source ${slug} not found in workspace`);
    return false;
  }
  if (!sources.isSourceUsable(source)) {
    core.log.warn(`Source ${slug} is not usable (disabled or requires authentication)`);
    return false;
  }

  // The list is changed before the build, since enabledSources reads it from the session. The set
  // keeps the order and drops repeats: crm plus wiki gives crm, wiki, and crm plus crm stays crm.
  session.enabledSourceSlugs = [...new Set([...(session.enabledSourceSlugs ?? []), slug])];
  // Filters the list as it is at that moment instead of restoring an old one, so a change made
  // during the build isn't lost.
  const undo = () => {
    if (!wasEnabled) session.enabledSourceSlugs = session.enabledSourceSlugs?.filter((other) => other !== slug);
  };
  try {
    const { agent } = session;
    const active = enabledSources(core, session);
    // Not applySources: the servers have to be checked before the agent gets them, and the session
    // may have no agent at all.
    const servers = await buildServers(core, session, agent, active);
    // A source that failed is recognised by having a server in neither map; the errors of the
    // build are only logged.
    if (!(slug in servers.mcpServers) && !(slug in servers.apiServers)) {
      core.log.warn(`Source ${slug} failed to build`);
      undo();
      return false;
    }
    // Hands over the servers of all enabled sources, not just those of the new one.
    await agent?.setSourceServers(servers.mcpServers, servers.apiServers, usableSlugs(core, active));
  } catch (error) {
    // A build or handover that rejects takes the slug out again as well, and the caller gets the
    // error without anything being announced.
    undo();
    throw error;
  }
  announceSources(core, session);
  return true;
}

/** For the session tool that has tested a source. The turn then starts again, with the source's tools. */
export async function activateSourceInSession(
  core: SessionCore,
  session: ManagedSession,
  slug: string,
): Promise<SourceActivationResult> {
  const { agent } = session;
  // Covers a session without an agent too, as the optional chain then gives undefined.
  if (!agent?.onSourceActivationRequest) return { ok: false, reason: 'Agent has no activation callback wired' };
  if (!(await agent.onSourceActivationRequest(slug))) {
    const reason =
      'Activation failed — source may be unusable (disabled/unauthenticated) or server build failed. Check session logs.';
    return { ok: false, reason };
  }
  const userMessage = agent.getCurrentTurnUserMessage();
  core.log.info(`Source ${slug} was activated by a tool of session ${session.id}`);
  // Without a user message there is nothing to start again with, yet the source stays active and
  // the result is still ok.
  if (userMessage) agent.setPendingSourceActivationRestart({ sourceSlug: slug, userMessage });
  return { ok: true, availability: 'next-turn' };
}

/** Gives an agent the servers of the sources; of those that can't be used it only learns that they exist. */
export async function applySources(
  core: SessionCore,
  session: ManagedSession,
  agent: AgentBackend,
  sources: readonly LoadedSource[],
): Promise<SourceServers> {
  const servers = await buildServers(core, session, agent, sources);
  await agent.setSourceServers(servers.mcpServers, servers.apiServers, usableSlugs(core, sources));
  return servers;
}

/**
 * Works without an agent, in which case no summarize callback is passed. Errors of single sources
 * don't stop the others: they are logged, and the servers that were built are returned.
 */
async function buildServers(
  core: SessionCore,
  session: ManagedSession,
  agent: AgentBackend | null,
  sources: readonly LoadedSource[],
): Promise<SourceServers> {
  const servers = await core.ports.sources.buildServersFromSources(
    sources,
    getSessionPath(session.workspace.rootPath, session.id),
    session.tokenRefreshManager,
    agent?.getSummarizeCallback(),
  );
  if (servers.errors.length > 0) core.log.warn('Source build errors:', servers.errors);
  return servers;
}

/**
 * Usability isn't checked here, so callers that need only usable slugs pass the result through
 * usableSlugs.
 */
export function enabledSources(core: SessionCore, session: ManagedSession): LoadedSource[] {
  return core.ports.sources.getSourcesBySlugs(session.workspace.rootPath, session.enabledSourceSlugs ?? []);
}

function usableSlugs(core: SessionCore, sources: readonly LoadedSource[]): string[] {
  // The port's method is passed without its object, so an implementation must not rely on "this".
  return sources.filter(core.ports.sources.isSourceUsable).map(({ config }) => config.slug);
}

/**
 * For logs: two entries in mcpServers and none in apiServers give "2 MCP + 0 API".
 */
export function countServers({ mcpServers, apiServers }: SourceServers): string {
  return `${Object.keys(mcpServers).length} MCP + ${Object.keys(apiServers).length} API`;
}

export function announceSources(core: SessionCore, session: ManagedSession): void {
  core.persistSession(session);
  // A copy, so the event doesn't share its array with the session.
  const enabledSourceSlugs = [...(session.enabledSourceSlugs ?? [])];
  core.sendEvent({ type: 'sources_changed', sessionId: session.id, enabledSourceSlugs }, session.workspace.id);
}
