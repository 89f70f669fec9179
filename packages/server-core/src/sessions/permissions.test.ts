/*
 * Checks who is asked for a permission, which agent gets the answer and which mode counts in the
 * end. Each test starts with fresh sessions and one session that has a scripted agent; `ask` and
 * `askAdmin` play the agent's side, `respondToPermission` the user's. The outcome is read from the
 * sent events, from the answers that the agent recorded and, for administrator commands, from the
 * audit log. `risks` and `asksForRisks` let a test hold back the risk assessment and change the
 * session while it runs.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { initBashParser } from '@orvik/shared/agent/bash-validator/parser';
import type { ToolPermissionRequest } from '@orvik/shared/agent/core/pre-tool-use-types';
import { cleanupModeState, getPermissionModeDiagnostics, setPermissionMode } from '@orvik/shared/agent/mode-manager';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { noDecisions } from '@orvik/shared/ports/decisions';
import { createTestSessions, type ScriptedAgent, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { getOrCreateAgent } from './agent-creation.ts';
import type { ManagedSession } from './managed-session.ts';
import {
  clearPendingPermissionRequestsForSession,
  getSessionPermissionModeState,
  onPermissionRequest,
  resendPendingPermissionRequests,
  respondToPermission,
  setSessionPermissionMode,
} from './permissions.ts';
import { disposeManagedAgentRuntime } from './runtime-config.ts';

const INSTALL = 'brew install --cask some-app';
let sessions: TestSessions;
let session: ManagedSession;
/**
 * Left open by the setup, so that a test decides when the assessment ends and what happens before
 * that.
 */
let risks: PromiseWithResolvers<string[] | undefined>;
let asksForRisks: boolean;

beforeAll(initBashParser);
beforeEach(async () => {
  risks = Promise.withResolvers();
  asksForRisks = false;
  const decisions = {
    ...noDecisions,
    // Reads the variable at each call, so the nested `beforeEach` can still turn the badges on
    // after the sessions were made.
    isDecisionFeatureActive: () => asksForRisks,
    assessPermissionRisks: () => risks.promise,
  };
  sessions = await createTestSessions({ ports: { decisions } });
  session = await startSession();
});
afterEach(async () => {
  vi.useRealTimers();
  await sessions.dispose();
});

async function startSession(fields: Partial<ManagedSession> = {}): Promise<ManagedSession> {
  const started = sessions.addSession(fields);
  // Without an agent `respondToPermission` returns false before it looks at the request.
  await getOrCreateAgent(sessions.core, started);
  return started;
}

/**
 * Counts on from test to test, so no two requests in this file share an id.
 */
let lastId = 0;
/** Asks for a tool call and returns the request's id. */
function ask(fields: Partial<ToolPermissionRequest> = {}, asking = session): string {
  const requestId = `request-${++lastId}`;
  const request = { requestId, toolName: 'Bash', command: 'rm x', description: 'Remove x', type: 'bash' } as const;
  onPermissionRequest(sessions.core, asking, { ...request, ...fields });
  return requestId;
}
const askAdmin = (command = INSTALL, asking = session) => ask({ type: 'admin_approval', command }, asking);

const answers = (asking = session) => agentOf(asking)?.callsOf('respondToPermission');
/**
 * Searches the agents that were created instead of reading `session.agent`, so the answers stay
 * readable after a test has set that field to null.
 */
function agentOf({ id }: ManagedSession): ScriptedAgent | undefined {
  return sessions.agents.find((agent) => agent.config.session?.id === id);
}
const prompted = () =>
  sessions.events.flatMap((event) => (event.type === 'permission_request' ? event.request.requestId : []));

test('an answer reaches the agent that asked, and no other session can give it', async () => {
  const { core } = sessions;
  const other = await startSession();
  const id = ask();
  expect(prompted()).toEqual([id]);
  // The refused attempt must leave the request pending, because the right session still answers it
  // below.
  expect(respondToPermission(core, other.id, id, true, true)).toBe(false);
  expect([answers(), answers(other)]).toEqual([[], []]);
  expect(respondToPermission(core, session.id, id, true, true)).toBe(true);
  expect(answers()).toEqual([[id, true, true]]);
  expect(respondToPermission(core, 'unknown', id, true, true)).toBe(false);
});

test.each<[string, Partial<ManagedSession>]>([
  ['an automation', { triggeredBy: { automationName: 'Nightly' } }],
  ['a task run', { taskRunId: 'run' }],
  ['an unattended parent', { unattended: true }],
])('nobody is asked for the session of %s', async (_starter, fields) => {
  const unattended = await startSession(fields);
  // The denial is given within the request itself, so there is nothing to wait for.
  const id = ask({}, unattended);
  expect(answers(unattended)).toEqual([[id, false, false]]);
  expect(prompted()).toEqual([]);
});

test('a window that loads the session is shown the open prompts, and only those', async () => {
  const { core, pushes } = sessions;
  const [open, answered] = [ask(), ask()];
  // A prompt that is open in another session must not turn up among the resent ones.
  ask({}, await startSession());
  respondToPermission(core, session.id, answered, false, false);
  const resent = () => {
    // Emptied first, so that only the pushes of this one call are compared.
    pushes.length = 0;
    resendPendingPermissionRequests(core, session.id, 'late');
    return pushes.map(({ target, args }) => [target, args[0]]);
  };
  const event = { type: 'permission_request', sessionId: session.id };
  expect(resent()).toEqual([
    [
      { to: 'client', clientId: 'late' },
      expect.objectContaining({ ...event, request: expect.objectContaining({ requestId: open }) }),
    ],
  ]);
  // The prompt was shown under the former epoch. It is still pending, but no longer resent.
  session.stopEpoch = 1;
  expect(resent()).toEqual([]);
});

describe('with risk badges', () => {
  beforeEach(() => {
    asksForRisks = true;
  });

  test('the prompt waits for them', async () => {
    const id = ask();
    expect(prompted()).toEqual([]);
    risks.resolve(['deletes']);
    // The prompt is sent after an `await`, so it is not there yet right after `resolve`.
    await vi.waitFor(() => expect(prompted()).toEqual([id]));
    expect(sessions.events.at(-1)).toMatchObject({ request: { risks: ['deletes'] } });
  });

  // With `denied`, the agent that asked gets a refusal, since its call still waits. With `silent`,
  // the entry had already left the map, and neither agent nor window hears anything.
  test.each<[string, () => void, 'denied' | 'silent']>([
    [
      'the turn was stopped',
      () => {
        session.stopEpoch = 1;
      },
      'denied',
    ],
    [
      'the session has another agent',
      () => {
        session.agent = null;
      },
      'denied',
    ],
    ['the requests were cleared', () => clearPendingPermissionRequestsForSession(sessions.core, session.id), 'silent'],
  ])('there is no prompt any more when %s', async (_reason, happen, outcome) => {
    const id = ask();
    happen();
    risks.resolve(undefined);
    await vi.waitFor(() => expect(sessions.core.pendingPermissionRequests.size).toBe(0));
    // When the requests were cleared, the map is empty from the start and the wait above proves
    // little; this gives the code behind the assessment one more turn before the checks.
    await Promise.resolve();
    expect(answers()).toEqual(outcome === 'denied' ? [[id, false, false]] : []);
    expect(prompted()).toEqual([]);
  });
});

describe('administrator commands', () => {
  const audited = () => {
    const text = readFileSync(join(CONFIG_DIR, 'logs', 'privileged-actions.jsonl'), 'utf8');
    const lines = text
      .trim()
      .split('\n')
      .map((line): { event: string; sessionId: string } => JSON.parse(line));
    // The log can hold lines of other sessions too, so only those of this test's session count.
    return lines.filter(({ sessionId }) => sessionId === session.id).map(({ event }) => event);
  };

  // Minutes asked for, then minutes granted: 0 opens no window, 0.5 is rounded down to 0 and
  // raised to 1, 10 stays as it is, and 500 is cut to 60.
  test.each([
    [0, 0],
    [0.5, 1],
    [10, 10],
    [500, 60],
  ])('remembered for %d minutes, a command needs no new approval for %d', async (rememberForMinutes, minutes) => {
    // Only `Date` is faked. It stands still until it is set, so the end of a window can be hit to
    // the millisecond, while other timers run on.
    vi.useFakeTimers({ toFake: ['Date'] });
    const { core } = sessions;
    const first = askAdmin();
    expect(respondToPermission(core, session.id, first, true, false, { rememberForMinutes })).toBe(true);

    // Exactly the end of the window, which still counts: for 10 minutes that is 600000 ms after
    // the approval.
    vi.setSystemTime(Date.now() + minutes * 60_000);
    const second = askAdmin();
    expect(prompted()).toEqual(minutes ? [first] : [first, second]);
    if (minutes) {
      expect(answers()?.at(-1)).toEqual([second, true, false]);
      await vi.waitFor(() => expect(audited()).toContain('privileged_auto_approved_remember_window'));
    }
    // One millisecond later the window is over, so the same command prompts again. The other two
    // never had a window: one command differs by a single space, the other comes from another
    // session.
    vi.setSystemTime(Date.now() + 1);
    const others = [askAdmin(), askAdmin('brew install  --cask some-app'), askAdmin(INSTALL, await startSession())];
    expect(prompted().slice(-3)).toEqual(others);
  });

  // After 120001 ms the broker no longer accepts the approval, so the agent is told no although
  // the user said yes.
  test.each<[string, () => void, boolean]>([
    ['in time', () => {}, true],
    ['too late', () => vi.setSystemTime(Date.now() + 120_001), false],
  ])('an approval that comes %s counts accordingly', (_when, wait, counts) => {
    vi.useFakeTimers({ toFake: ['Date'] });
    const id = askAdmin();
    wait();
    expect(respondToPermission(sessions.core, session.id, id, true, false)).toBe(counts);
    expect(answers()).toEqual([[id, counts, false]]);
  });
});

describe('permission mode', () => {
  const changes = () => sessions.events.filter(({ type }) => type === 'permission_mode_changed');

  test('one change gives one event, whoever makes it', () => {
    setSessionPermissionMode(sessions.core, session.id, 'safe');
    // Session and mode state both have `safe` by now, so this call returns before it sends an
    // event.
    setSessionPermissionMode(sessions.core, session.id, 'safe');
    expect(changes()).toMatchObject([{ permissionMode: 'safe', previousPermissionMode: 'ask', changedBy: 'user' }]);
    expect(agentOf(session)?.getPermissionMode()).toBe('safe');
    // This change starts at the agent and reaches the session through the agent's callback.
    agentOf(session)?.setPermissionMode('guarded');
    expect(changes()).toHaveLength(2);
    expect(session.permissionMode).toBe('guarded');
  });

  test('the mode that the session has wins over a state that strayed', () => {
    setSessionPermissionMode(sessions.core, session.id, 'safe');
    // Changes the mode state alone; the session still keeps `safe`.
    setPermissionMode(session.id, 'allow-all');
    expect(getSessionPermissionModeState(sessions.core, session.id)).toMatchObject({
      permissionMode: 'safe',
      changedBy: 'restore',
    });
    setPermissionMode(session.id, 'allow-all');
    setSessionPermissionMode(sessions.core, session.id, 'safe');
    expect(getPermissionModeDiagnostics(session.id)).toMatchObject({
      permissionMode: 'safe',
      lastChangedBy: 'restore',
    });
    // One event for the first change and one for the repair by the last
    // `setSessionPermissionMode`. The repair made while reading the state sends none.
    expect(changes()).toHaveLength(2);
    expect(getSessionPermissionModeState(sessions.core, 'unknown')).toBeNull();
  });

  test('a change between two agents starts from the mode that the session had', async () => {
    setSessionPermissionMode(sessions.core, session.id, 'guarded');
    await disposeManagedAgentRuntime(sessions.core, session, 'test');
    // With agent and mode state gone, only the session still knows `guarded`. The next change has
    // to put it back first, or it could not be recorded as the previous mode.
    cleanupModeState(session.id);
    setSessionPermissionMode(sessions.core, session.id, 'safe');
    expect(session).toMatchObject({ permissionMode: 'safe', previousPermissionMode: 'guarded' });
  });
});
