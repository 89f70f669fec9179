/*
 * Checks how a session's list of enabled sources is replaced, reloaded from disk and extended by
 * the model. A fake sources port supplies four sources, and a scripted agent records what it is
 * given. A new session with only "crm" enabled is made before each test, and the tests make its
 * agent themselves through getOrCreateAgent. Results are read from the agent's recorded calls, the
 * session's own list and the sources_changed events.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type LoadedSource, noSources, type SourcesPort } from '@orvik/shared/ports/sources';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getOrCreateAgent } from './agent-creation.ts';
import type { ManagedSession } from './managed-session.ts';
import { activateSourceInSession, reloadSourcesForWorkspace, setSessionSources } from './session-sources.ts';

let sessions: TestSessions;
let session: ManagedSession;

/** "off" is switched off, and the server of "broken" can't be built. */
const SLUGS = ['crm', 'wiki', 'off', 'broken'];
const toSource = (slug: string): LoadedSource => ({
  config: { id: slug, name: slug, slug, enabled: slug !== 'off', provider: slug, type: 'mcp' },
  guide: null,
  folderPath: '',
  workspaceRootPath: '',
  workspaceId: '',
});
const sources: SourcesPort = {
  ...noSources,
  loadSource: (_root, slug) => (SLUGS.includes(slug) ? toSource(slug) : null),
  loadAllSources: () => SLUGS.map(toSource),
  getSourcesBySlugs: (_root, slugs) => slugs.filter((slug) => SLUGS.includes(slug)).map(toSource),
  // "broken" counts as usable here, so it passes the usability check and fails only when its
  // server is missing after the build.
  isSourceUsable: ({ config }) => config.enabled,
  buildServersFromSources: async (given) => {
    // Dropped slugs leave no entry in errors, so the code under test has to notice the missing
    // server itself.
    const built = given.map(({ config }) => config.slug).filter((slug) => slug !== 'broken' && slug !== 'off');
    const server = { type: 'http', url: 'http://localhost' } as const;
    return { mcpServers: Object.fromEntries(built.map((slug) => [slug, server])), apiServers: {}, errors: [] };
  },
};

beforeEach(async () => {
  sessions = await createTestSessions({ ports: { sources } });
  session = sessions.addSession({ enabledSourceSlugs: ['crm'] });
});
afterEach(() => sessions.dispose());

/**
 * A function, because beforeEach replaces sessions for each test and the agent is made later
 * still.
 */
const agent = () => sessions.agents[0];
const announced = () =>
  sessions.events.flatMap((event) => (event.type === 'sources_changed' ? [event.enabledSourceSlugs] : []));

test('a new list reaches the live agent, and a source that is off keeps no cached secret', async () => {
  const { core, workspace } = sessions;
  const cache = join(workspace.rootPath, 'sources', 'crm', '.credential-cache.json');
  mkdirSync(dirname(cache), { recursive: true });
  writeFileSync(cache, '{}');
  await getOrCreateAgent(core, session);
  // "crm" is absent from the new list and so counts as disabled, which is why its cache file has
  // to go.
  await setSessionSources(core, session.id, ['wiki', 'off', 'unknown']);
  expect(existsSync(cache)).toBe(false);
  // The port drops "unknown" and the usability filter drops "off", which leaves "wiki" for the
  // agent. The event below still carries the list as it was given.
  expect(agent()?.getActiveSourceSlugs()).toEqual(['wiki']);
  expect(agent()?.callsOf('setSourceServers').at(-1)?.[2]).toEqual(['wiki']);
  expect(agent()?.getAllSources()).toHaveLength(SLUGS.length);
  expect(announced()).toEqual([['wiki', 'off', 'unknown']]);
  await setSessionSources(core, session.id, []);
  expect(agent()?.getActiveSourceSlugs()).toEqual([]);
  await expect(setSessionSources(core, 'gone', [])).rejects.toThrow('Session not found: gone');
});

test('sources that change on disk reach idle agents only', async () => {
  const { core, workspace } = sessions;
  await getOrCreateAgent(core, session);
  session.isProcessing = true;
  await reloadSourcesForWorkspace(core, workspace.rootPath);
  // Still empty after the reload, so neither making the agent nor the skipped reload has handed
  // over servers.
  expect(agent()?.callsOf('setSourceServers')).toEqual([]);
  session.isProcessing = false;
  await reloadSourcesForWorkspace(core, workspace.rootPath);
  expect(agent()?.getActiveSourceSlugs()).toEqual(['crm']);
});

// Columns: the slug asked for, whether it gets activated, and the session's list afterwards.
// Asking for "crm", which is already enabled, succeeds without doubling it.
test.each([
  ['wiki', true, ['crm', 'wiki']],
  ['crm', true, ['crm']],
  ['off', false, ['crm']],
  ['broken', false, ['crm']],
  ['unknown', false, ['crm']],
])('the model reaches for the source %s', async (slug, activates, enabled) => {
  const { core } = sessions;
  const live = await getOrCreateAgent(core, session);
  // The restart needs a user message to repeat; without one the activation would succeed but set
  // no restart.
  live.getCurrentTurnUserMessage = () => 'Look it up';
  const result = await activateSourceInSession(core, session, slug);
  expect(result.ok).toBe(activates);
  // For "broken" the slug is in the list during the build and is taken out again, so the list ends
  // as it began.
  expect(session.enabledSourceSlugs).toEqual(enabled);
  expect(announced()).toEqual(activates ? [enabled] : []);
  const restart = [{ sourceSlug: slug, userMessage: 'Look it up' }];
  expect(agent()?.callsOf('setPendingSourceActivationRestart')).toEqual(activates ? [restart] : []);
});
