/*
 * Plays credential cards and sign-ins from the agent's question to the user's answer, and checks
 * what the card, the agent and the credential store are left with. Each test gets a fresh core
 * with a scripted agent and one session. A test puts up a card with ask, settles it by the
 * returned id, and reads the outcome from the session's messages through statusOf and said. The
 * sources port calls whatever markAuthenticated holds at that moment, so a test can make it fail
 * halfway.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { addLlmConnection, deleteLlmConnection } from '@orvik/shared/config/llm-storage';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import type { CredentialType } from '@orvik/shared/credentials/types';
import { noSources } from '@orvik/shared/ports/sources';
import type { CredentialInputResponse, SourceAuthRequest } from '@orvik/shared/protocol/messages';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getOrCreateAgent } from './agent-creation.ts';
import {
  completeAuthRequest,
  completeAuthRequestsForSource,
  onAuthRequest,
  reinitializeAuth,
  resolveConnectionEnvironment,
  respondToCredential,
} from './auth-requests.ts';
import type { ManagedSession } from './managed-session.ts';
import { sendMessage } from './send.ts';

let sessions: TestSessions;
let session: ManagedSession;
let markAuthenticated: (rootPath: string, slug: string) => boolean;

beforeEach(async () => {
  markAuthenticated = () => true;
  // Looks the variable up at each call. Passing markAuthenticated itself would bind the first
  // function, and a later reassignment in a test would have no effect.
  const markSourceAuthenticated = (rootPath: string, slug: string) => markAuthenticated(rootPath, slug);
  sessions = await createTestSessions({ ports: { sources: { ...noSources, markSourceAuthenticated } } });
  session = sessions.addSession();
});
afterEach(() => sessions.dispose());

function ask(fields: Partial<SourceAuthRequest> = {}, asking = session): string {
  const requestId = randomUUID();
  const source = { sourceSlug: 'crm', sourceName: 'CRM' };
  // The overrides come last, so a test can change the type, the mode or the source of the default
  // bearer card.
  const request = {
    type: 'credential',
    mode: 'bearer',
    requestId,
    sessionId: asking.id,
    ...source,
    ...fields,
  } as const;
  onAuthRequest(sessions.core, asking, request);
  return requestId;
}
const statusOf = (requestId: string, asking = session) =>
  asking.messages.find(({ authRequestId }) => authRequestId === requestId)?.authStatus;
/**
 * The outcome of a card reaches the agent as a user message, so this list shows both the test's
 * own messages and those reports.
 */
const said = (asking = session) => asking.messages.flatMap(({ role, content }) => (role === 'user' ? content : []));

test('a credential goes from the card to the store and appears nowhere else', async () => {
  const { core, script, events } = sessions;
  const secret = `secret-${randomUUID()}`;
  // The turn would last a minute by itself; that it ends in time shows that the card ended it.
  script.turns.push([{ wait: 60_000 }]);
  const turn = sendMessage(core, session.id, 'Look into the CRM');
  await vi.waitFor(() => expect(sessions.agents[0]?.isProcessing()).toBe(true));
  const requestId = ask();
  await turn;
  // The turn is handed off before the card is announced, so clients learn of its end first.
  const types = events.map(({ type }) => type);
  expect(types.indexOf('complete')).toBeLessThan(types.indexOf('auth_request'));
  expect(sessions.agents[0]?.callsOf('interruptForHandoff')).toEqual([['auth_request']]);

  const answer = { value: secret };
  // Both answers start before either has waited for anything. The first clears the pending request
  // at once, so the second finds none and yields false.
  const results = await Promise.all([1, 2].map(() => respondToCredential(core, session.id, requestId, answer)));
  expect(results).toEqual([true, false]);
  // The report about the card starts another turn, which has to end before the agent's calls are
  // compared.
  await vi.waitFor(() => expect(session.isProcessing).toBe(false));
  const text = 'Authentication completed for crm. Credentials have been saved.';
  expect(sessions.agents[0]?.callsOf('chat').map(([message]) => message)).toEqual(['Look into the CRM', text]);
  expect(session.enabledSourceSlugs).toEqual(['crm']);
  expect(statusOf(requestId)).toBe('completed');

  const workspaceId = basename(sessions.workspace.rootPath);
  const id = { type: 'source_bearer', workspaceId, sourceId: 'crm' } as const;
  expect((await getCredentialManager().get(id))?.value).toBe(secret);
  // Writes the session out first, so that its file is among those searched. The check for
  // session.jsonl shows that the search really covers it; otherwise an empty result would prove
  // nothing.
  await core.flushAllSessions();
  const files = readdirSync(CONFIG_DIR, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(files.map(({ name }) => name)).toContain('session.jsonl');
  // Reading as latin1 maps each byte to one character, so binary files can be searched for the
  // secret as well.
  const traces = [
    ...files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1')),
    JSON.stringify(sessions.pushes),
    sessions.logs.join('\n'),
  ];
  expect(traces.filter((trace) => trace.includes(secret))).toEqual([]);
});

// Each row gives the card, the answer, and the type and text expected in the store. A named header
// is stored as its bare value, k, while unnamed ones are stored together as JSON. The query mode
// has no form of its own and is stored as a plain API key.
test.each<[Partial<SourceAuthRequest>, CredentialInputResponse, CredentialType, string]>([
  [{ mode: 'basic' }, { username: 'u', password: 'p' }, 'source_basic', '{"username":"u","password":"p"}'],
  [{ mode: 'multi-header', headerName: 'X-Key' }, { headers: { 'X-Key': 'k' } }, 'source_apikey', 'k'],
  [{ mode: 'multi-header' }, { headers: { A: '1', B: '2' } }, 'source_apikey', '{"A":"1","B":"2"}'],
  [{ mode: 'query' }, { value: 'v' }, 'source_apikey', 'v'],
])('what %j asks for is stored as the source reads it', async (request, response, type, value) => {
  const requestId = ask(request);
  await respondToCredential(sessions.core, session.id, requestId, response);
  const workspaceId = basename(sessions.workspace.rootPath);
  expect((await getCredentialManager().get({ type, workspaceId, sourceId: 'crm' }))?.value).toBe(value);
});

test('a card that fails or is cancelled tells the agent so', async () => {
  const cancelled = ask();
  await respondToCredential(sessions.core, session.id, cancelled, { cancelled: true });
  // Replaced only after the first card was cancelled. For the second, the credential is stored and
  // then the marking throws, and its text is what the agent gets to read.
  markAuthenticated = () => {
    throw new Error('disk full');
  };
  const failed = ask();
  await respondToCredential(sessions.core, session.id, failed, { value: 'x' });
  expect([statusOf(cancelled), statusOf(failed)]).toEqual(['cancelled', 'failed']);
  expect(said()).toEqual(['Authentication cancelled for crm.', 'Authentication failed for crm: disk full']);
  expect(session.enabledSourceSlugs).toBeUndefined();
});

test('the end of an older request leaves a newer card open', async () => {
  // The second card takes over as the session's pending request; the older one can then be found
  // only by its open card in the messages.
  const [older, newer] = [ask({ type: 'oauth' }), ask()];
  const { core } = sessions;
  const result = { requestId: older, sourceSlug: 'crm', success: false, error: 'denied' };
  await completeAuthRequest(core, session.id, result);
  // The repeated result finds neither an open card nor a pending request, so the agent is told
  // once.
  await completeAuthRequest(core, session.id, result);
  expect(said()).toEqual(['Authentication failed for crm: denied']);
  expect(await respondToCredential(core, session.id, newer, { value: 'x' })).toBe(true);
});

test('one sign-in resumes every session of the workspace that waits for it', async () => {
  const { core, workspace } = sessions;
  // Two of the five are to be resumed: one that waits for a sign-in, and one known only by its
  // bound card. The others wait for typed credentials, for another source, or for nothing.
  const [waiting, bound, typing, elsewhere, idle] = [1, 2, 3, 4, 5].map(() => sessions.addSession());
  if (!waiting || !bound || !typing || !elsewhere || !idle) throw new Error('unreachable');
  ask({ type: 'oauth' }, waiting);
  const boundId = ask({ type: 'oauth' }, bound);
  // The request is gone but its card is still open, so only the list of bound cards leads to it.
  bound.pendingAuthRequest = undefined;
  ask({}, typing);
  const elsewhereId = ask({ type: 'oauth', sourceSlug: 'wiki' }, elsewhere);

  const cards = [
    { sessionId: bound.id, authRequestId: boundId },
    { sessionId: elsewhere.id, authRequestId: elsewhereId },
  ];
  const resumed = completeAuthRequestsForSource(core, workspace.id, 'crm', { email: 'a@b.c' }, cards);
  expect(resumed).toEqual([waiting.id, bound.id]);
  // The first call has settled the cards before it returned, so a repetition straight after it
  // resumes nobody.
  expect(completeAuthRequestsForSource(core, workspace.id, 'crm', {}, cards)).toEqual([]);
  const text = 'Authentication completed for crm. Signed in as a@b.c. Credentials have been saved.';
  await vi.waitFor(() => expect([said(waiting), said(bound)]).toEqual([[text], [text]]));
  // A sign-in for the same source does not answer a card that asks for typed credentials, and a
  // bound card for another source is left alone too.
  expect([said(typing), said(elsewhere)]).toEqual([[], []]);
});

test("a connection's credentials reach new agents, and never this process's environment", async () => {
  // A copy, because process.env is a live object and would equal itself after any change.
  const before = { ...process.env };
  const { core } = sessions;
  addLlmConnection({ slug: 'claude', name: 'Claude', providerType: 'anthropic', authType: 'bearer_token' });
  await getCredentialManager().setLlmApiKey('claude', 'key');
  const old = await getOrCreateAgent(core, session);
  await reinitializeAuth(core, 'claude');
  expect(await getOrCreateAgent(core, session)).not.toBe(old);
  const environment = await resolveConnectionEnvironment(core);
  expect(environment).toMatchObject({ ANTHROPIC_AUTH_TOKEN: 'key', ANTHROPIC_API_KEY: '', ANTHROPIC_BASE_URL: '' });
  // The match above ignores further variables, so the count pins how many there are, blank ones
  // included.
  expect(Object.keys(environment)).toHaveLength(8);
  // An unknown connection gives blank values instead of an error.
  expect(Object.values(await resolveConnectionEnvironment(core, 'gone')).join('')).toBe('');
  expect(process.env).toEqual(before);
  deleteLlmConnection('claude');
});
