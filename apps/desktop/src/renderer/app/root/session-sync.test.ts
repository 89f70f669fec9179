import { createConnection, createServer, type Server, type Socket } from 'node:net';
import type { BridgeHost } from '@orvik/desktop/bridge/bridge-host';
import { createDesktopApi } from '@orvik/desktop/bridge/desktop-api';
import { WsRpcClient } from '@orvik/server-core/transport/client';
import { openNodeSocket } from '@orvik/server-core/transport/node-socket';
import type { AgentEvent } from '@orvik/shared/agent/backend/events';
import type { Message } from '@orvik/shared/protocol/messages';
import { type HeadlessServer, startHeadlessServer } from '@orvik/testkit/headless-server';
import { createStore } from 'jotai';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { bridge, replaceBridge } from '../../ui/bridge.ts';
import { toast } from '../../ui/toast/toast.ts';
import {
  loadedSessionIdsAtom,
  permissionRequestsAtomFamily,
  sessionAtomFamily,
  sessionMetaMapAtom,
} from '../session/atoms.ts';
import { loadSessionMessages } from '../session/load-messages.ts';
import { changeLabels, createSession, sendMessage } from './session-actions.ts';
import { startSessionSync } from './session-sync.ts';

/** How long the server remembers a lost client, in milliseconds. */
const memory = vi.hoisted(() => ({ ms: 60_000 }));
vi.mock('@orvik/shared/protocol/envelope', async (load) => ({
  ...(await load<typeof import('@orvik/shared/protocol/envelope')>()),
  get DISCONNECTED_CLIENT_TTL_MS() {
    return memory.ms;
  },
}));

let server: HeadlessServer;
let line: Awaited<ReturnType<typeof openLine>>;
let client: WsRpcClient;
let store: ReturnType<typeof createStore>;
let sessionId: string;
let stopSync: () => void;

beforeAll(async () => {
  server = await startHeadlessServer();
});
afterAll(() => server?.dispose());

beforeEach(async () => {
  // The sync tells much of what it does.
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  line = await openLine(server.server.port);
  const { token } = server.server;
  const options = { token, workspaceId: server.workspace.id, openSocket: openNodeSocket };
  client = new WsRpcClient(`ws://127.0.0.1:${line.port}`, options);
  const host: BridgeHost = {
    settings: {
      entryUrl: '',
      webContentsId: 1,
      workspaceId: '',
      port: 0,
      token: '',
      remoteServer: null,
      environment: {},
    },
    on: () => () => {},
    notify: () => {},
    request: () => Promise.reject(new Error('There is no desktop')),
  };
  replaceBridge(createDesktopApi(client, host));
  store = createStore();
  stopSync = startSessionSync({ store, workspaceId: server.workspace.id, getSelectedSessionId: () => sessionId });
  sessionId = (await createSession(store, server.workspace.id)).id;
  await loadSessionMessages(store.get, store.set, sessionId);
});
afterEach(async () => {
  stopSync();
  client.destroy();
  await line.close();
  replaceBridge(undefined);
});

/** A wire to the server that can be cut. */
async function openLine(port: number) {
  const sockets = new Set<Socket>();
  let isCut = false;
  const relay: Server = createServer((socket) => {
    if (isCut) return void socket.destroy();
    const onward = createConnection(port, '127.0.0.1');
    for (const end of [socket, onward]) {
      sockets.add(end);
      end
        .on('error', () => {})
        .on('close', () => {
          socket.destroy();
          onward.destroy();
          sockets.delete(end);
        });
    }
    socket.pipe(onward).pipe(socket);
  });
  await new Promise<void>((resolve) => relay.listen(0, '127.0.0.1', resolve));
  const address = relay.address();
  const cut = () => {
    isCut = true;
    for (const socket of sockets) socket.destroy();
  };
  return {
    port: typeof address === 'object' && address ? address.port : 0,
    cut,
    mend() {
      isCut = false;
    },
    close() {
      cut();
      return new Promise((resolve) => relay.close(resolve));
    },
  };
}

const held = () => store.get(sessionAtomFamily(sessionId));
const shown = (messages: readonly Message[] = []) =>
  messages.map(({ role, content, toolStatus, toolResult }) => [role, toolResult ?? content, toolStatus]);
const serverSession = () => server.client.invoke('sessions:getMessages', sessionId);
const delta = (text: string, turnId: string): AgentEvent => ({ type: 'text_delta', text, turnId });
const complete = (text: string, turnId: string, isIntermediate = false): AgentEvent => {
  return { type: 'text_complete', text, turnId, isIntermediate };
};

test.each([
  ['the turn goes on', 'after the second answer began'],
  ['the turn is over', 'after the end'],
])('a window that was cut off during a turn shows what the server has: %s', async (_name, mendedAt) => {
  const steps = { cut: Promise.withResolvers<void>(), mended: Promise.withResolvers<void>() };
  const isMendedEarly = mendedAt !== 'after the end';
  server.script.turns.push([
    delta('Let me ', 't1'),
    { wait: steps.cut.promise },
    delta('look.', 't1'),
    complete('Let me look.', 't1', true),
    { type: 'tool_start', toolName: 'Read', toolUseId: 'r1', input: { file_path: 'a.txt' }, turnId: 't1' },
    { type: 'tool_result', toolUseId: 'r1', toolName: 'Read', result: 'text', isError: false },
    delta('It says ', 't2'),
    ...(isMendedEarly ? [{ wait: steps.mended.promise }] : []),
    delta('"text".', 't2'),
    complete('It says "text".', 't2'),
    { type: 'complete' },
  ]);
  await sendMessage(store, sessionId, 'What does it say?');
  await expect.poll(() => held()?.messages.at(-1)?.content).toBe('Let me ');

  memory.ms = 300;
  line.cut();
  steps.cut.resolve();
  await expect.poll(async () => (await serverSession())?.messages.at(-1)?.content).toMatch(/^It says/);
  // Until the server has forgotten the window.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(held()?.messages.at(-1)?.content).toBe('Let me ');
  line.mend();
  await expect.poll(() => held()?.messages.at(-1)?.content).toMatch(/^It says/);
  if (isMendedEarly) expect(held()?.messages.at(-1)).toMatchObject({ content: 'It says ', isStreaming: true });
  steps.mended.resolve();

  await expect.poll(() => held()?.isProcessing).toBe(false);
  expect(shown(held()?.messages)).toEqual([
    ['user', 'What does it say?', undefined],
    ['assistant', 'Let me look.', undefined],
    ['tool', 'text', 'completed'],
    ['assistant', 'It says "text".', undefined],
  ]);
  expect(shown(held()?.messages)).toEqual(shown((await serverSession())?.messages));
});

test('a short loss is made good by the events themselves', async () => {
  const cut = Promise.withResolvers<void>();
  server.script.turns.push([
    delta('One ', 't'),
    { wait: cut.promise },
    delta('two', 't'),
    complete('One two', 't'),
    { type: 'complete' },
  ]);
  await sendMessage(store, sessionId, 'Count');
  await expect.poll(() => held()?.messages.at(-1)?.content).toBe('One ');
  const loaded = store.get(loadedSessionIdsAtom);
  memory.ms = 60_000;
  line.cut();
  line.mend();
  cut.resolve();
  await expect.poll(() => held()?.isProcessing).toBe(false);
  expect(shown(held()?.messages)).toEqual(shown((await serverSession())?.messages));
  expect(store.get(loadedSessionIdsAtom)).toBe(loaded);
});

test('a window follows what happens to sessions elsewhere', async () => {
  const other = await server.client.invoke('sessions:create', server.workspace.id, { name: 'Shoes' });
  await expect.poll(() => store.get(sessionMetaMapAtom).get(other.id)?.name).toBe('Shoes');
  await server.client.invoke('sessions:command', other.id, { type: 'rename', name: 'Boots' });
  await expect.poll(() => store.get(sessionMetaMapAtom).get(other.id)?.name).toBe('Boots');
  await server.client.invoke('sessions:command', other.id, { type: 'markUnread' });
  await expect.poll(() => store.get(sessionMetaMapAtom).get(other.id)?.hasUnread).toBe(true);
  await server.client.invoke('sessions:delete', other.id);
  await expect.poll(() => store.get(sessionMetaMapAtom).has(other.id)).toBe(false);
  expect(await loadSessionMessages(store.get, store.set, other.id)).toBeNull();
});

test('labels chosen one after the other add up, and a refused choice is taken back', async () => {
  vi.spyOn(toast, 'error').mockImplementation(() => '');
  const add = (label: string) => changeLabels(store, sessionId, [...(held()?.labels ?? []), label]);
  await Promise.all([add('bug'), add('urgent')]);
  expect((await serverSession())?.labels).toEqual(['bug', 'urgent']);
  await expect.poll(() => held()?.labels).toEqual(['bug', 'urgent']);
  client.destroy();
  await add('late');
  expect(held()?.labels).toEqual(['bug', 'urgent']);
});

test('a question of the agent comes again to a window that lists or loads its session, and goes with the answer', async () => {
  const answered = Promise.withResolvers<void>();
  const call = { toolName: 'Bash', toolUseId: 'b1', turnId: 't' };
  server.script.turns.push([
    { type: 'tool_start', ...call, input: { command: 'rm a' } },
    { wait: answered.promise },
    { type: 'tool_result', ...call, result: 'gone', isError: false },
    complete('Done', 't'),
    { type: 'complete' },
  ]);
  await sendMessage(store, sessionId, 'Remove it');
  const requests = () => store.get(permissionRequestsAtomFamily(sessionId)).map(({ requestId }) => requestId);
  const request = { requestId: 'perm-b1', toolName: 'Bash', command: 'rm a', description: '', type: 'bash' } as const;
  await expect.poll(() => held()?.messages.at(-1)?.role).toBe('tool');
  server.agents.at(-1)?.onPermissionRequest?.(request);
  await expect.poll(requests).toEqual(['perm-b1']);
  // As after the window was loaded anew.
  store.set(permissionRequestsAtomFamily(sessionId), []);
  await bridge().getSessions();
  await expect.poll(requests).toEqual(['perm-b1']);
  store.set(permissionRequestsAtomFamily(sessionId), []);
  await loadSessionMessages(store.get, store.set, sessionId, { force: true });
  expect(requests()).toEqual(['perm-b1']);
  await loadSessionMessages(store.get, store.set, sessionId, { force: true });
  expect(requests()).toEqual(['perm-b1']);
  answered.resolve();
  await expect.poll(requests).toEqual([]);
});

test('a question of a sub-agent in the background outlasts the turn that started it', async () => {
  const launch = { toolName: 'Agent', toolUseId: 'a1', turnId: 't' };
  const call = { toolName: 'Bash', toolUseId: 'b2', turnId: 't', parentToolUseId: 'a1' };
  const asked = Promise.withResolvers<void>();
  server.script.turns.push([
    { type: 'tool_start', ...launch, input: {} },
    { type: 'tool_start', ...call, input: { command: 'rm b' } },
    { wait: asked.promise },
    { type: 'tool_result', ...launch, result: 'Async agent launched successfully. agentId: x1', isError: false },
    { type: 'task_backgrounded', toolUseId: 'a1', taskId: 'x1', turnId: 't' },
    complete('It works on', 't'),
    { type: 'complete' },
  ]);
  await sendMessage(store, sessionId, 'Let somebody remove it');
  await expect.poll(() => held()?.messages.at(-1)?.toolUseId).toBe('b2');
  const request = { requestId: 'perm-b2', toolName: 'Bash', command: 'rm b', description: '', type: 'bash' } as const;
  server.agents.at(-1)?.onPermissionRequest?.(request);
  const requests = () => store.get(permissionRequestsAtomFamily(sessionId)).map(({ requestId }) => requestId);
  await expect.poll(requests).toEqual(['perm-b2']);
  asked.resolve();
  await expect.poll(() => held()?.isProcessing).toBe(false);
  expect(requests()).toEqual(['perm-b2']);
  const isOpen = (message?: Message) => message?.toolUseId === 'b2' && message.toolStatus === 'executing';
  expect(held()?.messages.some(isOpen)).toBe(true);
  expect((await serverSession())?.messages.some(isOpen)).toBe(true);
});
