/*
 * Runs prompt automations from the event to the finished session, with a scripted agent in place
 * of a real one. The setup fakes the automations port just far enough to catch the callback that
 * takes ready prompts and to collect history entries in memory. `fire` calls that callback and
 * waits for the entries, and the tests then look up the sessions that the entries name. Sessions,
 * history and watcher are built anew for each test, while the connections that one test adds lie
 * outside of them and must be removed by hand.
 */
import { addLlmConnection, deleteLlmConnection } from '@orvik/shared/config/llm-storage';
import { getLabel } from '@orvik/shared/labels/storage';
import type { AutomationHistoryEntry, AutomationSystemOptions, PendingPrompt } from '@orvik/shared/ports/automations';
import { createAbsentPorts } from '@orvik/shared/ports/ports';
import type { LoadedSkill } from '@orvik/shared/ports/skills';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedSession } from './managed-session.ts';
import { executePromptAutomation, getWorkspaceAutomationSummary } from './prompt-automations.ts';
import { setupConfigWatcher } from './workspace-watch.ts';

let sessions: TestSessions;
let history: AutomationHistoryEntry[];
let onPromptsReady: AutomationSystemOptions['onPromptsReady'];

beforeEach(async () => {
  history = [];
  const absent = createAbsentPorts();
  const { automations } = absent;
  sessions = await createTestSessions({
    ports: {
      automations: {
        ...automations,
        // Keeps `onPromptsReady`, so that `fire` can call it without a real event. The rest comes
        // from the absent port's own system, except for the config and the running state, on which
        // the summary test relies.
        create(options) {
          onPromptsReady = options.onPromptsReady;
          // Two automations for one event and one for another: the summary must flatten them to 2
          // + 1 = 3.
          const getConfig = () => ({ automations: { LabelAdd: [{}, {}], SchedulerTick: [{}] } });
          return { ...automations.create(options), getConfig, isDisposed: () => false };
        },
        appendAutomationHistoryEntry: async (_root, entry) => void history.push(entry),
      },
    },
  });
  const { core, workspace } = sessions;
  setupConfigWatcher(core, workspace.rootPath, workspace.id);
});
afterEach(async () => {
  for (const watcher of sessions.core.configWatchers.values()) watcher.stop();
  await sessions.dispose();
});

/**
 * The defaults make a prompt that simply runs: the empty payload names no session, so the loop
 * guard starts at depth 1, and without a `semanticCondition` the model is not asked. `fields`
 * comes last and wins.
 */
const prompt = (matcherId: string, fields: Partial<PendingPrompt> = {}): PendingPrompt => ({
  matcherId,
  automationName: `Automation ${matcherId}`,
  prompt: `Prompt of ${matcherId}`,
  mentions: [],
  event: 'LabelAdd',
  eventPayload: {},
  ...fields,
});

/** Lets an event set off automations, and returns what the history says of them. */
async function fire(...prompts: PendingPrompt[]): Promise<AutomationHistoryEntry[]> {
  // A test may fire several times and the history grows on, so the entries of this event start
  // here.
  const before = history.length;
  onPromptsReady?.(prompts);
  // A prompt with a `matcherId` leaves one entry whether it ran, was skipped or failed, so the
  // count tells when all are settled. Entries come in the order in which the prompts settle, which
  // need not be the order given.
  await vi.waitFor(() => expect(history).toHaveLength(before + prompts.length));
  return history.slice(before);
}

/**
 * Throws for an entry without a session too, so a prompt that was skipped by mistake fails the
 * test here.
 */
function get(id: string | undefined): ManagedSession {
  const session = sessions.core.sessions.get(id ?? '');
  if (!session) throw new Error(`No session ${id}`);
  return session;
}

test('automations that set each other off stop after three sessions', async () => {
  let sessionId: string | undefined;
  for (const [depth, id] of [
    [1, 'a'],
    [2, 'b'],
    [3, 'c'],
  ] as const) {
    // Each event is about the session that the round before created: no session gives depth 1, the
    // session of `a` gives 2 and that of `b` gives 3. Then `d` would be the fourth in the chain.
    const [entry] = await fire(prompt(id, { eventPayload: { sessionId } }));
    expect(entry).toMatchObject({ id, ok: true, prompt: `Prompt of ${id}` });
    expect(get(entry?.sessionId).triggeredBy).toMatchObject({ automationId: id, event: 'LabelAdd', depth });
    sessionId = entry?.sessionId;
  }
  const [last] = await fire(prompt('d', { eventPayload: { sessionId } }));
  // A skipped prompt is no failure, hence `ok: true` next to the reason.
  expect(last).toMatchObject({ ok: true, skipped: 'automation chain deeper than 3 sessions (loop guard)' });
  expect(last?.sessionId).toBeUndefined();
});

test('an automation does not react to its own sessions, nor to those that they start', async () => {
  const [entry] = await fire(prompt('a'));
  const child = sessions.addSession({ parentSessionId: entry?.sessionId });
  // Neither of the two sessions has a trigger of its own, so the guard has to climb two parents to
  // find `a`.
  const grandchild = sessions.addSession({ parentSessionId: child.id });
  for (const sessionId of [entry?.sessionId, grandchild.id]) {
    // The skip of `a` is recorded before its first wait, while `b` must create a session first, so
    // the entries come in this order.
    const [own, other] = await fire(
      prompt('a', { eventPayload: { sessionId } }),
      prompt('b', { eventPayload: { sessionId } }),
    );
    expect(own?.skipped).toBe('the event is about a session this automation created (loop guard)');
    // Climbing to a parent adds no depth: the session of `a` has 1, and `b` gets 2 from the
    // grandchild as well.
    expect(get(other?.sessionId).triggeredBy?.depth).toBe(2);
  }
});

test('the model judges an automation once for all its prompts; without an answer they run', async () => {
  const { core } = sessions;
  // The spy wraps the port's own function, which answers again once a one-time mock is used up.
  const ask = vi.fn(core.ports.decisions.checkAutomationCondition);
  core.ports.decisions = { ...core.ports.decisions, checkAutomationCondition: ask };
  const { id: sessionId } = sessions.addSession({
    name: 'Trip',
    messages: [{ id: 'm', role: 'user', content: 'Where to?', timestamp: 1 }],
  });
  const conditional = { semanticCondition: { question: 'Is it urgent?' }, eventPayload: { sessionId } };
  // The first two prompts share an automation and thus one question; `b` has no condition and runs
  // in either case.
  const fireAll = () => fire(prompt('a', conditional), prompt('a', conditional), prompt('b'));

  ask.mockResolvedValueOnce({ run: false, probability: 0.42 });
  const skipped = 'condition not met ("yes" probability 0.42)';
  // Sorting puts `undefined` last, so the check doesn't depend on which prompt settles first.
  expect((await fireAll()).map((entry) => entry.skipped).sort()).toEqual([skipped, skipped, undefined]);
  expect(ask).toHaveBeenCalledTimes(1);
  expect(ask.mock.calls[0]?.[1]).toMatchObject({ session: { name: 'Trip', lastUserMessage: 'Where to?' } });
  ask.mockRejectedValueOnce(new Error('No model'));
  for (const entry of await fireAll()) expect(entry.sessionId).toBeDefined();
});

test('a prompt runs as a session of its own, with what it mentions and in its chat topic', async () => {
  const { core, workspace, agents } = sessions;
  const skill: LoadedSkill = {
    slug: 'report',
    metadata: { name: 'Report', description: '' },
    content: '',
    path: '',
    source: 'global',
  };
  core.ports.skills = { ...core.ports.skills, loadAllSkills: () => [skill] };
  // A chat that can't be bound must not keep the prompt from being sent, which the last two checks
  // prove.
  core.automationBinder = vi.fn(() => Promise.reject(new Error('No chat')));
  // `report` is a known skill, `nobody` is unknown and gets dropped, and the topic loses its
  // spaces.
  const fields = { mentions: ['report', 'nobody'], labels: ['weekly-report'], telegramTopic: ' News ' };
  const [entry] = await fire(prompt('a', fields));
  const session = get(entry?.sessionId);
  expect(session).toMatchObject({ name: 'Automation a', permissionMode: 'safe', enabledSourceSlugs: [] });
  expect(session.labels).toEqual(['weekly-report']);
  expect(getLabel(workspace.rootPath, 'weekly-report')?.name).toBe('Weekly Report');
  const topic = { workspaceId: workspace.id, sessionId: session.id, topicName: 'News' };
  expect(core.automationBinder).toHaveBeenCalledWith(topic);
  expect(session.lastSent?.options).toEqual({ skillSlugs: ['report'] });
  expect(agents[0]?.callsOf('chat')[0]?.[0]).toBe('Prompt of a');
});

test('a prompt that can not run says so in the history and stops no other', async () => {
  addLlmConnection({ slug: 'claude', name: 'Claude', providerType: 'anthropic', authType: 'api_key' });
  addLlmConnection({ slug: 'gpt', name: 'GPT', providerType: 'omni', authType: 'api_key' });
  // Only `a` names a connection that can't run here; `b` names none and must go through beside it.
  const entries = await fire(prompt('a', { llmConnection: 'gpt' }), prompt('b'));
  // Removed before the checks, so that a failing one leaves no connections behind for later tests.
  for (const slug of ['claude', 'gpt']) deleteLlmConnection(slug);
  expect(entries).toHaveLength(2);
  expect(entries).toContainEqual(expect.objectContaining({ id: 'a', ok: false, error: expect.stringMatching(/Omni/) }));
  expect(entries).toContainEqual(expect.objectContaining({ id: 'b', ok: true }));
});

test('a test run settles as soon as the session exists', async () => {
  const { core, workspace, script } = sessions;
  const go = Promise.withResolvers<void>();
  // The turn hangs until `go` is resolved. If the run waited for its completion, the call below
  // would never settle.
  script.turns.push([{ wait: go.promise }, { type: 'complete' }]);
  const { id: workspaceId, rootPath: workspaceRootPath } = workspace;
  const input = { workspaceId, workspaceRootPath, prompt: 'x'.repeat(60), waitForCompletion: false };
  const session = get((await executePromptAutomation(core, input)).sessionId);
  // Without an automation name the prompt gives the title: 60 characters are over the limit of 50,
  // so it is cut and gets dots. No chain depth was given, which counts as 1.
  expect(session).toMatchObject({ name: `Automation: ${'x'.repeat(50)}...`, triggeredBy: { depth: 1 } });
  await vi.waitFor(() => expect(session.isProcessing).toBe(true));
  go.resolve();
  await vi.waitFor(() => expect(session.isProcessing).toBe(false));
});

test('the summary counts automations while they run', async () => {
  const { core, workspace } = sessions;
  expect(getWorkspaceAutomationSummary(core, workspace)).toEqual({ automationCount: 3, schedulerRunning: true });
  const none = { automationCount: 0, schedulerRunning: false };
  expect(getWorkspaceAutomationSummary(core, { rootPath: '/nowhere' })).toEqual(none);
});
