/*
 * Readies a session's sources for a turn: switches on those that invoked skills require, renews
 * access tokens that ran out, and hands the servers of the enabled sources to the agent. The
 * functions work on the session that the caller passes and don't call each other. The first one
 * writes the session's list of enabled slugs, while the other two start from what enabledSources
 * returns. Sources that can't be used or renewed are logged as warnings.
 */
import type { AgentBackend } from '@orvik/shared/agent/backend/types';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { announceSources, applySources, countServers, enabledSources } from './session-sources.ts';

/** Switches on the sources that the message's skills need. */
export function enableSkillSources(core: SessionCore, session: ManagedSession, skillSlugs: readonly string[]): void {
  if (skillSlugs.length === 0) return;
  const { rootPath } = session.workspace;
  const { skills, sources } = core.ports;
  try {
    const enabled = session.enabledSourceSlugs ?? [];
    const required = skillSlugs.flatMap(
      (slug) => skills.loadSkillBySlug(rootPath, slug, session.workingDirectory)?.metadata.requiredSources ?? [],
    );
    // The Set drops slugs that several skills share: if the skills need a, b and b, c while a is
    // enabled, b and c remain.
    const missing = [...new Set(required)].filter((slug) => !enabled.includes(slug));
    const usable = sources
      .getSourcesBySlugs(rootPath, missing)
      .filter(sources.isSourceUsable)
      .map(({ config }) => config.slug);
    const unusable = missing.filter((slug) => !usable.includes(slug));
    if (unusable.length > 0) {
      core.log.warn(`Skill requires sources that are not usable (missing or unauthenticated): ${unusable.join(', ')}`);
    }
    // Without this return, windows would be told of a change although the list is as it was.
    if (usable.length === 0) return;
    session.enabledSourceSlugs = [...enabled, ...usable];
    core.log.info(`Pre-enabled sources for skill invocation: ${usable.join(', ')}`);
    announceSources(core, session);
  } catch (error) {
    // The error goes no further, so a broken skill or source doesn't keep the caller from going
    // on.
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
  // Zero can mean that nothing had run out or that no renewal succeeded; the warning above tells
  // the two apart.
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
  const servers = await applySources(core, session, agent, enabled);
  core.log.info(`Applied ${countServers(servers)} sources to session ${session.id} (${enabled.length} enabled)`);
}
