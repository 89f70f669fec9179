import { loadSession } from '@orvik/shared/sessions/storage';
import { createTestSessions, type TestSessions } from '@orvik/testkit/scripted-agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const hooks = { onSessionStarted: vi.fn(), onSessionStopped: vi.fn() };
let sessions: TestSessions;

beforeEach(async () => {
  sessions = await createTestSessions({ hooks });
});

afterEach(() => sessions.dispose());

test('lists show no transcripts, and one session shows its own', async () => {
  const messages = [{ id: 'm1', role: 'user' as const, content: 'Hi', timestamp: 1 }];
  const old = sessions.addSession({ messages, lastMessageAt: 1 });
  const recent = sessions.addSession({ isArchived: true, lastMessageAt: 2 });
  const { manager, workspace } = sessions;
  expect(manager.getSessions(workspace.id)).toMatchObject([{ id: recent.id }, { id: old.id, messages: [] }]);
  expect(manager.getSessions('other')).toEqual([]);
  expect(await manager.getSession(old.id)).toMatchObject({ messages, workspaceName: 'Test', supportsBranching: true });
  expect(await manager.getSession('unknown')).toBeNull();
});

test('message times rise even when the clock does not, and the host hears of work once', () => {
  const { core } = sessions;
  vi.spyOn(Date, 'now').mockReturnValueOnce(1000).mockReturnValueOnce(1000).mockReturnValueOnce(500);
  expect([core.monotonic(), core.monotonic(), core.monotonic()]).toEqual([1000, 1001, 1002]);
  vi.restoreAllMocks();

  const session = sessions.addSession();
  for (const processing of [false, true, true, false, false]) core.setProcessing(session, processing);
  expect([hooks.onSessionStarted.mock.calls.length, hooks.onSessionStopped.mock.calls.length]).toEqual([1, 1]);
});

test('the end of the server ends running turns, and what waited behind them waits on disk', async () => {
  const { manager, core, script } = sessions;
  const session = sessions.addSession({ name: 'Busy' });
  script.turns.push([
    { type: 'tool_start', toolName: 'Bash', toolUseId: 'call', input: { command: 'sleep 60' } },
    { type: 'text_delta', text: 'Half an answer' },
    { wait: 60_000 },
    { type: 'complete' },
  ]);
  const turn = manager.sendMessage(session.id, 'Work');
  await vi.waitFor(() => expect(session.streaming?.text).toBe('Half an answer'));
  core.enqueuePersist(session);
  session.messages.push({ id: 'm2', role: 'user', content: 'And then', timestamp: 2, isQueued: true });
  session.messageQueue.push({ message: 'And then', messageId: 'm2' });

  const ends = [manager.cleanup(), manager.cleanup()];
  expect(ends[0]).toBe(ends[1]);
  await ends[0];
  await manager.flushAllSessions();
  expect(loadSession(sessions.workspace.rootPath, session.id)?.messages.slice(1)).toMatchObject([
    { toolUseId: 'call', toolStatus: 'error', toolResult: 'Interrupted' },
    { id: 'm2', isQueued: true },
    { content: 'Half an answer' },
    { content: 'Response interrupted' },
  ]);
  await turn;
  await new Promise((resolve) => setImmediate(resolve));
  expect(sessions.agents).toHaveLength(1);
  expect(sessions.agents[0]?.callsOf('dispose')).toHaveLength(1);
  expect(session.messageQueue).toHaveLength(1);
});
