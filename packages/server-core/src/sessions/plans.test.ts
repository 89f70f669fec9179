/*
 * Drives the plan functions against a test core whose agents play scripted turns. One test hands a
 * plan over in the middle of a turn, one accepts a plan in several permission modes, and one takes
 * a plan through the wait for compaction and the claim to run it. Sessions are built anew before a
 * test and disposed of after it. The last test compares the copy in memory with the stored one,
 * because the functions keep both.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SessionCompletionEvent } from './core.ts';
import type { ManagedSession } from './managed-session.ts';
import {
  acceptPlan,
  clearPendingPlanExecution,
  getPendingPlanExecution,
  markCompactionComplete,
  markPendingPlanExecutionDispatched,
  setPendingPlanExecution,
} from './plans.ts';
import { sendMessage } from './send.ts';
import { onSessionComplete } from './session-listeners.ts';

let sessions: TestSessions;
let session: ManagedSession;

beforeEach(async () => {
  sessions = await createTestSessions();
  session = sessions.addSession();
});
afterEach(() => sessions.dispose());

test('a submitted plan ends the turn with the plan on the table', async () => {
  const { core, script, events, agents, workspace } = sessions;
  const completions: SessionCompletionEvent[] = [];
  onSessionComplete(core, (event) => completions.push(event));
  const planPath = join(workspace.rootPath, 'plan.md');
  writeFileSync(planPath, '# Plan');
  script.turns.push([
    { type: 'tool_start', toolName: 'mcp__session__SubmitPlan', toolUseId: 'call', input: { planPath } },
    { wait: 60_000 },
  ]);
  // The promise is kept and not awaited yet: the scripted turn sits in a wait of 60 seconds, which
  // leaves time to act while the tool call is still executing.
  const turn = sendMessage(core, session.id, 'Make a plan');
  await vi.waitFor(() => expect(session.messages.at(-1)?.toolStatus).toBe('executing'));

  // A file that cannot be read is logged and nothing more: the call stays open and the session
  // keeps processing, so a second submission can still succeed.
  agents[0]?.onPlanSubmitted?.(join(workspace.rootPath, 'missing.md'));
  await vi.waitFor(() => expect(sessions.logs.join('\n')).toContain('Failed to read plan file'));
  expect(session.isProcessing).toBe(true);

  agents[0]?.onPlanSubmitted?.(planPath);
  await turn;
  expect(events.slice(-3)).toMatchObject([
    { type: 'tool_result', toolUseId: 'call', result: 'Plan submitted for review' },
    { type: 'plan_submitted', message: { role: 'plan', content: '# Plan', planPath } },
    { type: 'complete' },
  ]);
  const call = session.messages.find(({ toolUseId }) => toolUseId === 'call');
  expect(call).toMatchObject({ toolStatus: 'completed', toolResult: 'Plan submitted for review' });
  expect([session.isProcessing, session.lastMessageRole]).toEqual([false, 'plan']);
  expect(completions).toMatchObject([{ reason: 'interrupted' }]);
});

// Acceptance leaves `safe` for the previous mode, or for `allow-all` when there is none. A session
// in `ask` stays there, even though a previous mode is known.
test.each<[PermissionMode, PermissionMode | undefined, PermissionMode]>([
  ['safe', 'guarded', 'guarded'],
  ['safe', undefined, 'allow-all'],
  ['ask', 'guarded', 'ask'],
])('a plan accepted in mode %s after %s runs in %s', async (permissionMode, previousPermissionMode, mode) => {
  Object.assign(session, { permissionMode, previousPermissionMode });
  await acceptPlan(sessions.core, session.id);
  expect(session.messages[0]).toMatchObject({ role: 'user', content: 'Plan approved, please execute.' });
  expect(session.permissionMode).toBe(mode);
});

test('a plan that waits for the compaction is started once', async () => {
  const { core, workspace } = sessions;
  const { id } = session;
  const claim = () => markPendingPlanExecutionDispatched(core, id);
  // Storage decides the claim, so the session is written out before a plan is attached to it.
  await core.saveNow(session);
  await setPendingPlanExecution(core, id, '/plan.md', 'draft');
  expect(await claim()).toBe(false);
  await markCompactionComplete(core, id);
  session.isProcessing = true;
  expect(await claim()).toBe(false);
  session.isProcessing = false;
  // Of two claims made at the same time one wins, which keeps two windows from starting the same
  // plan.
  expect(await Promise.all([claim(), claim()])).toEqual([true, false]);

  const dispatched = {
    planPath: '/plan.md',
    draftInputSnapshot: 'draft',
    awaitingCompaction: false,
    executionDispatched: true,
  };
  expect(getPendingPlanExecution(core, id)).toEqual(dispatched);
  // With the copy in memory gone, the getter falls back to storage. The equal result shows that
  // the claim was stored too.
  session.pendingPlanExecution = undefined;
  expect(getPendingPlanExecution(core, id)).toEqual(dispatched);
  await clearPendingPlanExecution(core, id);
  expect(getPendingPlanExecution(core, id)).toBeNull();
  expect(loadSession(workspace.rootPath, id)?.pendingPlanExecution).toBeUndefined();
});
