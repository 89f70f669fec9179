/*
 * Measures what sessions cost beside plain work of a like size: one message, text streamed by many
 * sessions at once, and work on one large transcript. A first server is started to create the
 * workspace and is ended before the large session is written there; a second one then goes on with
 * that folder. The comparisons share this server, its client and its script, and run one after
 * another. A run that stops at acceptance leaves its turn going, so `settle` waits for the rest.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { getSessionFilePath } from '@orvik/shared/sessions/paths';
import { startHeadlessServer } from '../../headless-server.ts';
import type { ScriptStep } from '../../scripted-agent.ts';
import { openBareSockets } from '../bare-sockets.ts';
import { compare } from '../compare.ts';
import { Counter } from '../counter.ts';
import { createStoredSession, writeStoredSessions } from '../stored-sessions.ts';

const SESSIONS = 20;
const PIECES = 2000;

const bare = await openBareSockets();
const [socket] = bare.sockets;
const {
  dispose: end,
  workspace: { rootPath },
} = await startHeadlessServer();
await end();
const [largeFile = ''] = writeStoredSessions([createStoredSession(rootPath, 'large', 50)]);
const { server, client, workspace, script, dispose } = await startHeadlessServer({ isRestart: true });

/**
 * Counts ends of turns over all sessions, without telling them apart, so turns of two comparisons
 * must not overlap.
 */
const completed = new Counter();
client.on('session:event', (event) => {
  if (event.type === 'complete') completed.count();
});
const send = (sessionId: string) => client.invoke('sessions:sendMessage', sessionId, 'Where are the sessions listed?');
const createSession = async () => (await client.invoke('sessions:create', workspace.id, { name: 'Named' })).id;

const ids = await Promise.all(Array.from({ length: SESSIONS }, createSession));
const smallFile = getSessionFilePath(rootPath, ids[0] ?? '');
/**
 * Set by a run before it sends and awaited by `settle`, which therefore has to come after a run.
 */
let turnEnd: Promise<void>;
const settle = async () => {
  await turnEnd;
  await server.sessionManager.flushAllSessions();
};
await compare(
  {
    name: 'Echo of a bare WebSocket and a plain write, flushed to the disk',
    run: async () => {
      writeFileSync(`${smallFile}.copy`, readFileSync(smallFile), { flush: true });
      // The wait can follow the send: no echo is delivered before this code yields.
      socket?.send('message');
      await bare.received.expect(1);
    },
  },
  [
    {
      name: 'Message to a session, until it is accepted',
      run: () => {
        turnEnd = completed.expect(1);
        return send(ids[0] ?? '');
      },
      settle,
    },
  ],
);

const pieces = Array.from(
  { length: PIECES },
  (): ScriptStep => ({ type: 'text_delta', text: 'A few words ', turnId: 't' }),
);
await compare(
  {
    name: `${SESSIONS * PIECES} pieces of text over a bare WebSocket`,
    run: async () => {
      const text = JSON.stringify({ type: 'text_delta', sessionId: ids[0], delta: 'A few words ', turnId: 't' });
      for (let count = 0; count < SESSIONS * PIECES; count++) socket?.send(text);
      await bare.received.expect(SESSIONS * PIECES);
    },
  },
  [
    {
      name: `${SESSIONS} sessions that stream ${PIECES} pieces each`,
      run: async () => {
        // One turn for each session: 20 turns of 2,000 pieces make the 40,000 that the bare socket
        // sends above.
        script.turns = ids.map(() => [...pieces, { type: 'complete' }]);
        // The wait is set up before the messages go out, as a turn may end while other sessions
        // are still being asked.
        const allEnd = completed.expect(SESSIONS);
        await Promise.all(ids.map(send));
        await allEnd;
      },
    },
  ],
);

/**
 * 50 calls with a pause of 20 ms in each make the second that the name below speaks of. Start and
 * result share their `toolUseId`, and `flat` turns the 50 lists of three into 150 steps.
 */
const toolCalls = Array.from({ length: 50 }, (_, index): ScriptStep[] => {
  const call = { toolName: 'Grep', toolUseId: `call-${index}` };
  return [
    { type: 'tool_start', ...call, input: { pattern: 'listSessions' } },
    { wait: 20 },
    { type: 'tool_result', ...call, result: 'src/sessions/storage.ts', isError: false },
  ];
}).flat();
await compare(
  {
    name: 'Plain read and parse of a transcript of 50 MB',
    run: () =>
      readFileSync(largeFile, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line)),
  },
  [
    { name: 'Its way into a window', run: () => client.invoke('sessions:getMessages', 'large') },
    { name: 'Its mark as unread', run: () => client.invoke('sessions:command', 'large', { type: 'markUnread' }) },
    {
      name: 'Message to its session, until it is accepted',
      run: () => {
        turnEnd = completed.expect(1);
        return send('large');
      },
      settle,
    },
    {
      name: 'Turn of a second with 50 tool calls in it',
      run: async () => {
        script.turns = [[...toolCalls, { type: 'complete' }]];
        turnEnd = completed.expect(1);
        await send('large');
        await turnEnd;
      },
      settle,
    },
  ],
  5,
);
await dispose();
bare.dispose();
