/*
 * Drives message sending from end to end against a fresh set of sessions whose agents follow a
 * script. A test puts steps into the script, sends, waits until the completion listener has
 * reported, and then compares the events, the transcript in memory and on disk, and the calls the
 * agent received. The script has to be filled before the send, because the turn consumes it.
 * Smaller tests call the helpers for retry claims, attachment filtering and plain-text detection
 * directly, without running a turn.
 */
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import type { LlmConnection } from '@orvik/shared/config/llm-connections';
import { addLlmConnection } from '@orvik/shared/config/llm-storage';
import type { FolderSourceConfig, LoadedSource } from '@orvik/shared/ports/sources';
import type { SendMessageOptions } from '@orvik/shared/protocol/session-records';
import { loadSession } from '@orvik/shared/sessions/storage';
import type { FileAttachment } from '@orvik/shared/utils/files';
import { createTestSessions, type ScriptStep, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SessionCompletionEvent } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import { filterAttachmentsForModelInput } from './run-turn.ts';
import { claimAutoRetryPending, sendMessage } from './send.ts';
import { canSteerTextPayload } from './send-busy.ts';
import { onSessionComplete } from './session-listeners.ts';
import { cancelProcessing } from './turn-end.ts';

/**
 * A scripted step that waits on this holds its turn open, so a second message is sure to arrive
 * while the turn runs. Such a turn has to be ended from outside.
 */
const never = new Promise<never>(() => {});
const image: FileAttachment = { type: 'image', path: '/a.png', name: 'a.png', mimeType: 'image/png', size: 1 };
const note: FileAttachment = { type: 'text', path: '/a.txt', name: 'a.txt', mimeType: 'text/plain', size: 1 };

let sessions: TestSessions;
let session: ManagedSession;
/**
 * Filled by the listener registered for each test, and emptied with it, so counts start at zero.
 */
let completions: SessionCompletionEvent[];

beforeEach(async () => {
  sessions = await createTestSessions();
  session = sessions.addSession({ name: 'Named' });
  completions = [];
  onSessionComplete(sessions.core, (event) => completions.push(event));
});
afterEach(async () => {
  // Spies on the core come off first, so that disposing runs with its real methods.
  vi.restoreAllMocks();
  await sessions.dispose();
});

const eventsOf = (type: string) => sessions.events.filter((event) => event.type === type);
/**
 * Reads the session back from disk, so a change that lives only in memory does not pass.
 */
const stored = () => loadSession(sessions.workspace.rootPath, session.id);
/**
 * Passes no onAck, so a turn that fails would reject this call.
 */
const send = (text: string, options?: SendMessageOptions) => sendMessage(sessions.core, session.id, text, { options });
/**
 * Counts from the start of the test, not from the last call: a second wait in the same test needs
 * ended(2). The length must match exactly.
 */
const ended = (count = 1) => vi.waitFor(() => expect(completions).toHaveLength(count));

test('a message is on disk before it is acknowledged, and acknowledged before anybody hears of it', async () => {
  // Snapshots are taken inside the callback, because once the call has settled, the order of
  // saving, acknowledging and announcing can no longer be seen.
  const atAck: unknown[] = [];
  const onAck = (id: string) => {
    const known = stored()?.messages.map((message) => message.id === id);
    atAck.push(known, sessions.events.length, sessions.agents.length);
  };
  const options = { optimisticMessageId: 'bubble' };
  await sendMessage(sessions.core, session.id, 'Hello', { onAck, options, callerClientId: 'window' });
  // One message on disk and it has the acknowledged id, while no event has gone out and no agent
  // has been made.
  expect(atAck).toEqual([[true], 0, 0]);
  expect(eventsOf('user_message')).toMatchObject([
    { status: 'accepted', optimisticMessageId: 'bubble', message: { role: 'user', content: 'Hello' } },
  ]);
  expect(sessions.core.browserHostByCanvas.get(session.id)).toBe('window');
  await ended();
  expect(session).toMatchObject({ isProcessing: false, lastMessageRole: 'assistant' });
});

test('a message that cannot be saved fails its call and leaves the session free', async () => {
  // Only the first save fails; later ones work again.
  vi.spyOn(sessions.core, 'saveNow').mockRejectedValueOnce(new Error('Disk full'));
  const onAck = vi.fn();
  await expect(sendMessage(sessions.core, session.id, 'Hello', { onAck })).rejects.toThrow('Disk full');
  expect(onAck).not.toHaveBeenCalled();
  await ended();
  // The message is taken out of the transcript again and no agent is made, yet the completion is
  // still reported, which is what the wait above relies on.
  expect([session.isProcessing, session.messages, sessions.agents.length]).toEqual([false, [], 0]);
  await expect(sendMessage(sessions.core, 'nobody', 'Hello')).rejects.toThrow('Session nobody not found');
});

test.each([{ acknowledged: true }, { acknowledged: false }])(
  'an agent that cannot be made fails the turn, told once (acknowledged: $acknowledged)',
  async ({ acknowledged }) => {
    sessions.script.prepare = () => {
      throw new Error('No executable');
    };
    const extra = acknowledged ? { onAck: () => {} } : {};
    const call = sendMessage(sessions.core, session.id, 'Hello', extra);
    // An acknowledged call has already resolved, so the failure can reach its caller only through
    // events. Without an acknowledgement the same failure also rejects the call.
    if (acknowledged) await call;
    else await expect(call).rejects.toThrow('No executable');
    await ended();
    // The slice drops the user's own message. An array must match in length too, so a second error
    // event would fail here.
    expect(sessions.events.filter(({ type }) => type !== 'connection_changed').slice(1)).toMatchObject([
      { type: 'error', error: 'No executable' },
      { type: 'complete' },
    ]);
    expect(completions[0]?.reason).toBe('error');
    // A window that opens the session later learns of it too.
    expect(session.lastMessageRole).toBe('error');
    expect(session.messages.at(-1)).toMatchObject({ role: 'error', content: 'No executable' });
  },
);

const answer: AgentEvent = { type: 'text_complete', text: 'Answer', isIntermediate: false };

// The cause decides, not the wording: an error with the cause 'redirect' counts as an interruption
// and shows nothing, while one that merely says it was aborted is reported as an error. A stream
// that stops without a complete event is an interruption even though an answer came.
test.each<{ name: string; turn: ScriptStep[]; reason: string; error?: string }>([
  { name: 'completes', turn: [answer, { type: 'complete' }], reason: 'complete' },
  { name: 'ends without completing', turn: [answer], reason: 'interrupted' },
  {
    name: 'was aborted by this server',
    turn: [{ throws: new Error('x', { cause: 'redirect' }) }],
    reason: 'interrupted',
  },
  {
    name: 'was aborted by the provider',
    turn: [{ throws: new Error('Request was aborted.') }],
    reason: 'error',
    error: 'Request was aborted.',
  },
])('a turn that $name ends as "$reason"', async ({ turn, reason, error }) => {
  sessions.script.turns.push(turn);
  await send('Hello');
  await ended();
  expect(completions[0]?.reason).toBe(reason);
  expect(eventsOf('error').map((event) => 'error' in event && event.error)).toEqual(error ? [error] : []);
  // Sent exactly once, whatever the reason.
  expect(eventsOf('complete')).toHaveLength(1);
});

test.each([
  {
    status: 400,
    message: 'image exceeds 5 MB',
    title: 'Image Too Large',
    content: 'Image Too Large: image exceeds 5 MB',
  },
  { status: 400, message: 'bad tool', title: 'Invalid Request', content: 'Request Error: bad tool' },
  { status: 529, message: 'overloaded' },
])(
  'a turn without an answer shows what the provider refused ($status $message)',
  async ({ title, content, ...failure }) => {
    const { interceptor } = sessions.core.ports;
    // What is left of the row after title and content is the provider's failure: status and
    // message.
    const getLastApiError = () => ({ ...failure, statusText: '', timestamp: 0 });
    sessions.core.ports.interceptor = { ...interceptor, getLastApiError };
    // The turn completes without any text, the case in which the last provider error is consulted.
    sessions.script.turns.push([{ type: 'complete' }]);
    await send('Hello');
    await ended();
    // The 529 row has no title and expects neither an event nor a transcript entry.
    expect(eventsOf('typed_error')).toMatchObject(title ? [{ error: { title, canRetry: false } }] : []);
    expect(session.messages.slice(1)).toMatchObject(content ? [{ role: 'error', content, errorTitle: title }] : []);
  },
);

test('only a compaction keeps a plan that waits for it, and it gets no reminder', async () => {
  const pendingPlanExecution = { planPath: '/plan.md', awaitingCompaction: true, executionDispatched: false };
  Object.assign(session, { pendingPlanExecution, wasInterrupted: true });
  await send('/compact keep the plan');
  expect(stored()?.pendingPlanExecution).toEqual(pendingPlanExecution);
  await send('Something else');
  expect(stored()?.pendingPlanExecution).toBeUndefined();
  const reminder = { turnContext: expect.stringContaining('interrupted by the user') };
  // The third argument of each chat call. The compaction gets none, and the reminder goes to the
  // message after it, so the interruption flag outlives the compaction.
  expect(sessions.agents[0]?.callsOf('chat').map(([, , options]) => options)).toEqual([undefined, reminder]);
});

test("a skill's sources are switched on, renewed and given to the agent before its turn", async () => {
  const source = (slug: string): LoadedSource => {
    const config: FolderSourceConfig = { id: slug, slug, name: slug, enabled: true, provider: slug, type: 'mcp' };
    return { config, guide: null, folderPath: '', workspaceRootPath: '', workspaceId: '' };
  };
  const { ports } = sessions.core;
  const metadata = { name: 'x', description: '', requiredSources: ['mail', 'locked'] };
  const skill = { slug: 'x', metadata, content: '', path: '', source: 'global' } as const;
  ports.skills = { ...ports.skills, loadSkillBySlug: () => skill };
  ports.sources = {
    ...ports.sources,
    getSourcesBySlugs: (_root, slugs) => slugs.map(source),
    // With 'old' already on and 'locked' unusable, the skill's two sources add only 'mail', giving
    // old, mail.
    isSourceUsable: ({ config }) => config.slug !== 'locked',
    // One server per slug, so the agent's call shows which sources were passed on.
    buildServersFromSources: async (enabled) => ({
      mcpServers: Object.fromEntries(enabled.map(({ config }) => [config.slug, { type: 'http', url: 'http://x' }])),
      apiServers: {},
      errors: [],
    }),
  };
  // The renewal of 'old' fails, but the source stays enabled and is still handed to the agent; the
  // failure shows up only as a warning in the log.
  const refreshSources = vi.fn(async () => ({ refreshed: [], failed: [{ source: source('old'), reason: 'revoked' }] }));
  const getSourcesNeedingRefresh = async () => [source('old')];
  session.tokenRefreshManager = { ...session.tokenRefreshManager, getSourcesNeedingRefresh, refreshSources };
  session.enabledSourceSlugs = ['old'];

  await send('Hello', { skillSlugs: ['x'] });
  expect(eventsOf('sources_changed')).toMatchObject([{ enabledSourceSlugs: ['old', 'mail'] }]);
  expect(refreshSources).toHaveBeenCalledOnce();
  expect(sessions.agents[0]?.callsOf('setSourceServers').at(-1)).toMatchObject([
    { old: {}, mail: {} },
    {},
    ['old', 'mail'],
  ]);
  expect(sessions.logs).toContain('warn: [OAuth] Some sources failed token refresh: old (revoked)');
});

test('a message is sent once when window and server both repeat it for a new source', () => {
  session.autoRetryPending = { content: 'again', deadlineMs: 2000, committed: false };
  const claims = [
    ['other', 1000],
    ['again', 1000],
    ['again', 1999],
    ['again', 2000],
  ] as const;
  // Order matters, as each claim sees what the one before it left. Another text passes without
  // using up the record, the first 'again' is sent, its repeat at 1999 is dropped, and at 2000 the
  // deadline has passed, so it is sent.
  expect(claims.map(([text, now]) => claimAutoRetryPending(session, text, now))).toEqual([
    'send',
    'send',
    'drop',
    'send',
  ]);
  expect(session.autoRetryPending).toBeUndefined();
});

test('images are left out for a custom model that cannot read them', () => {
  const own = { slug: 'own', name: 'Own', providerType: 'omni_compat', authType: 'none', createdAt: 0 } as const;
  const model = { name: '', shortName: '', description: '', provider: 'omni', contextWindow: 0 } as const;
  // A model listed as a bare string says nothing about images and is treated as unable to read
  // them.
  const connection: LlmConnection = { ...own, models: ['blind', { ...model, id: 'seeing', supportsImages: true }] };
  const filter = (modelId: string, ...attachments: FileAttachment[]) =>
    filterAttachmentsForModelInput(attachments, connection, modelId);
  expect(filter('blind', image, note)).toEqual({ attachments: [note], omittedImages: [image] });
  // When nothing remains, the attachments are undefined rather than an empty list.
  expect(filter('blind', image)).toEqual({ attachments: undefined, omittedImages: [image] });
  expect(filter('seeing', image)).toEqual({ attachments: [image], omittedImages: [] });
});

describe('a message during a turn', () => {
  // Runs after the outer setup, which creates the session and script changed here.
  beforeEach(() => {
    const fields = { providerType: 'anthropic', authType: 'api_key' } as const;
    addLlmConnection({ slug: 'steer', name: 'steer', midStreamBehavior: 'steer', ...fields });
    session.llmConnection = 'steer';
    sessions.script.turns.push([{ wait: never }]);
  });

  async function startTurn(): Promise<void> {
    void send('first');
    // Processing alone is not enough: until the session is chatting, a message is queued without
    // asking the agent.
    await vi.waitFor(() => expect(session.isChatting).toBe(true));
  }

  test.each<{ name: string; options?: SendMessageOptions; isCompacting?: boolean; status: string }>([
    { name: 'plain text joins the turn', status: 'accepted' },
    { name: 'a message with a skill waits', options: { skillSlugs: ['x'] }, status: 'queued' },
    { name: 'nothing joins a compaction', isCompacting: true, status: 'queued' },
  ])('$name', async ({ options, isCompacting = false, status }) => {
    await startTurn();
    const [agent] = sessions.agents;
    if (agent) agent.isCompacting = isCompacting;
    await send('second', options);
    expect(eventsOf('user_message').at(-1)).toMatchObject({ status, message: { isQueued: status === 'queued' } });
    // Both waiting cases are settled before the agent is asked, so redirect must not have been
    // called at all.
    expect(agent?.callsOf('redirect')).toHaveLength(status === 'queued' ? 0 : 1);
    expect(stored()?.messages.at(-1)).toMatchObject({ content: 'second', isQueued: status === 'queued' });
    // The scripted turn would not end by itself.
    await cancelProcessing(sessions.core, session.id);
  });

  test('ends a turn that cannot take it, and follows with a reminder', async () => {
    // The agent is asked and declines. That marks the session as interrupted and queues the
    // message, so the next chat carries the reminder.
    sessions.script.steering = 'refuse';
    await startTurn();
    await send('second');
    await ended();
    const reminder = { turnContext: expect.stringContaining('interrupted by the user') };
    expect(sessions.agents[0]?.callsOf('chat').slice(1)).toEqual([['second', undefined, reminder]]);
  });

  test('waits without disturbing an agent that has not been asked yet', async () => {
    // Removes the endless turn from the setup, so these turns can finish.
    sessions.script.turns = [];
    // Gives the session an agent beforehand; otherwise the missing redirect could be explained by
    // there being none yet.
    await send('before');
    await ended();
    void send('first');
    // Sent without waiting for chatting, so it lands while the turn is still being prepared.
    await send('second');
    // Three chats but two completions: 'before' accounts for one, 'first' and the queued 'second'
    // together for the other.
    await ended(2);
    const [agent] = sessions.agents;
    expect([agent?.callsOf('redirect'), agent?.callsOf('chat').length]).toEqual([[], 3]);
  });
});

// Empty lists, false and undefined count as absent, and the optimistic id is ignored. Any other
// option with a value, such as a thinking level, makes the message wait for its own turn.
test.each<{ options?: SendMessageOptions; attachments?: FileAttachment[]; isPlain: boolean }>([
  { isPlain: true },
  {
    options: { optimisticMessageId: 'x', hidden: false, badges: [], skillSlugs: [], thinkingLevel: undefined },
    isPlain: true,
  },
  { options: { hidden: true }, isPlain: false },
  { options: { thinkingLevel: 'low' }, isPlain: false },
  { options: { badges: [{ rawText: '@a', label: 'a' }] }, isPlain: false },
  { attachments: [note], isPlain: false },
])('what counts as text alone: $options $attachments.length', ({ options, attachments, isPlain }) => {
  expect(canSteerTextPayload(attachments, undefined, options)).toBe(isPlain);
});
