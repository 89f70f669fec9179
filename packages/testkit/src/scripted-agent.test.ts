/*
 * Plays three turns with one scripted agent and checks which event types reach the reader: a steer
 * given back, an abort in mid-turn, and the built-in answer once the script is used up.
 */
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import { expect, test } from 'vitest';
import { createTestSessions } from './scripted-agent.ts';

async function play(events: AsyncIterable<AgentEvent>): Promise<string[]> {
  const types: string[] = [];
  for await (const event of events) types.push(event.type);
  return types;
}

test('a scripted agent plays its turns, hands back steers and ends when it is stopped', async () => {
  const sessions = await createTestSessions({ script: { steering: 'hand-back' } });
  const agent = sessions.core.createClaudeAgent({ workspace: sessions.workspace, ports: sessions.core.ports });

  sessions.script.turns.push([{ wait: 20 }, { type: 'complete' }], [{ wait: 60_000 }, { type: 'complete' }]);
  const first = play(agent.chat('one'));
  await Promise.resolve();
  expect(agent.redirect('also this', { messageId: 'm1' })).toBe(true);
  expect(await first).toEqual(['steer_undelivered', 'complete']);

  const second = play(agent.chat('two'));
  await Promise.resolve();
  agent.forceAbort('user_stop');
  // The abort wins over the minute's wait, and with `onAbort` at its default `end` the sequence
  // stops without a `complete`.
  expect(await second).toEqual([]);
  // Both scripted turns have been shifted off by now, the aborted one too.
  expect(await play(agent.chat('three'))).toEqual(['text_complete', 'complete']);
  expect(sessions.agents[0]?.callsOf('chat').map(([message]) => message)).toEqual(['one', 'two', 'three']);
  await sessions.dispose();
});
