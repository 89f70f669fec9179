/*
 * Checks how a fetched transcript is merged with the window's copy, and how the session list and
 * the loaded mark follow. Each test gets a new jotai store and a bridge that has a single mocked
 * method, so the real loading and store code runs against an answer that the test sets. The tests
 * then call `load` and read the result or the store's atoms.
 */
import type { Message } from '@orvik/shared/protocol/messages';
import type { Session } from '@orvik/shared/protocol/session-records';
import { createStore } from 'jotai';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { DesktopApi } from '../../../shared/desktop-api.ts';
import { replaceBridge } from '../../ui/bridge.ts';
import { loadedSessionIdsAtom, sessionAtomFamily, sessionMetaMapAtom } from './atoms.ts';
import { loadSessionMessages } from './load-messages.ts';
import { applySessionList } from './store.ts';
import type { WindowMessage } from './types.ts';

const id = 's1';
const NOW = 100_000;
const message = (fields: Partial<WindowMessage>): WindowMessage => {
  return { id: 'm', role: 'assistant', content: '', timestamp: NOW, ...fields };
};
/**
 * `isProcessing` is true unless a case says otherwise, so the merges below run as in the middle of
 * a turn.
 */
const session = (messages: Message[], fields: Partial<Session> = {}): Session => ({
  id,
  createdAt: 1,
  lastUsedAt: 1,
  workspaceId: 'w',
  workspaceName: 'W',
  workspaceRootPath: '/w',
  sessionFolderPath: '/w/s1',
  supportsBranching: true,
  isProcessing: true,
  messages,
  ...fields,
});

let store: ReturnType<typeof createStore>;
const getSessionMessages = vi.fn<DesktopApi['getSessionMessages']>();

beforeEach(() => {
  store = createStore();
  replaceBridge({ getSessionMessages } as Partial<DesktopApi> as DesktopApi);
});
afterEach(() => {
  getSessionMessages.mockReset();
  // The atom family belongs to the module and outlasts the store, so its atom has to be removed by
  // hand.
  sessionAtomFamily.remove(id);
});

const load = (options?: { force: boolean }) => loadSessionMessages(store.get, store.set, id, options);
const isLoaded = () => store.get(loadedSessionIdsAtom).has(id);
const list = (sessions: Session[], removeMissing = true) => {
  applySessionList(store.get, store.set, { sessions, removeMissing });
};

const user = (fields: Partial<WindowMessage>) => message({ role: 'user', content: 'ok', ...fields });
const finished = message({ id: 'a1', content: 'Hello there', turnId: 't1' });

// After the name come the window's messages, the server's answer and the expected ids in order.
// The ids tell which copy won. A local stream of turn `t1` goes once the answer holds a finished
// text of `t1`, while one of `t2` stays behind it. In the last case `l1` already has `serverId`
// `u1`, so `l2` can't take `u1` for its own confirmation although the texts are equal, and it
// stays.
it.each<[string, WindowMessage[], Message[], string[]]>([
  ['what the window missed', [finished], [user({ id: 'u1' }), finished], ['u1', 'a1']],
  [
    'text that streams in',
    [message({ id: 'l', content: 'And', turnId: 't2', isStreaming: true })],
    [finished],
    ['a1', 'l'],
  ],
  [
    'text that was finished meanwhile',
    [message({ id: 'l', content: 'Hello', turnId: 't1', isStreaming: true })],
    [finished],
    ['a1'],
  ],
  [
    'what the server streams itself',
    [message({ id: 'l', content: 'B', turnId: 't2', isStreaming: true })],
    [message({ id: 's', content: 'A B', turnId: 't2', isStreaming: true })],
    ['s'],
  ],
  ['a message on its way', [user({ id: 'l', isPending: true })], [finished], ['a1', 'l']],
  ['a message that arrived', [user({ id: 'l', isPending: true })], [user({ id: 'u1', timestamp: NOW + 900 })], ['u1']],
  [
    'one of two equal messages',
    [user({ id: 'l1', serverId: 'u1' }), user({ id: 'l2', isPending: true })],
    [user({ id: 'u1' })],
    ['u1', 'l2'],
  ],
])('merges %s', async (_name, local, answer, expected) => {
  store.set(sessionAtomFamily(id), session(local));
  getSessionMessages.mockResolvedValue(session(answer));
  expect((await load())?.messages.map((each) => each.id)).toEqual(expected);
  expect(isLoaded()).toBe(true);
});

it('asks once for all who ask at the same time, again after a failure, and whenever it must', async () => {
  // Only the first call fails. Both loads share its promise, so both reject after one request, and
  // the settled promise is then forgotten so that the next load can ask again.
  getSessionMessages.mockRejectedValueOnce(new Error('No connection'));
  await expect(Promise.all([load(), load()])).rejects.toThrow('No connection');
  expect(getSessionMessages).toHaveBeenCalledTimes(1);

  getSessionMessages.mockResolvedValue(session([finished]));
  // These two share the second request, and the load after them finds the session marked as loaded
  // and asks for nothing. The count stays at 2 until `force` clears that mark.
  await Promise.all([load(), load()]);
  await load();
  expect(getSessionMessages).toHaveBeenCalledTimes(2);
  await load({ force: true });
  expect(getSessionMessages).toHaveBeenCalledTimes(3);
});

it('keeps messages that the server has yet to save, and asks again next time', async () => {
  store.set(sessionAtomFamily(id), session([finished]));
  // An empty answer counts as behind when the window has messages: the local ones are kept, but
  // the session isn't marked as loaded.
  getSessionMessages.mockResolvedValue(session([]));
  expect((await load())?.messages).toEqual([finished]);
  expect(isLoaded()).toBe(false);
});

it('drops a session that is gone', async () => {
  list([session([]), session([], { id: 's2' })]);
  getSessionMessages.mockResolvedValue(null);
  expect(await load()).toBeNull();
  expect([...store.get(sessionMetaMapAtom).keys()]).toEqual(['s2']);
});

it('takes over a list without losing transcripts, nor sessions that it may lack', async () => {
  list([session([], { name: 'Old' }), session([], { id: 's2' }), session([], { id: 's3', hidden: true })]);
  getSessionMessages.mockResolvedValue(session([finished]));
  await load();
  // With `removeMissing` false, `s2` stays although this list lacks it. The count is the larger of
  // the listed 0 and the 1 message held, so the transcript isn't belied by the list. `s3` never
  // shows because it is hidden.
  list([session([], { name: 'New', messageCount: 0 })], false);
  const metas = store.get(sessionMetaMapAtom);
  expect([...metas.keys()]).toEqual([id, 's2']);
  expect(metas.get(id)).toMatchObject({ name: 'New', messageCount: 1, lastFinalMessageId: 'a1' });
  expect(store.get(sessionAtomFamily(id))?.messages).toEqual([finished]);

  // This time the list is complete, so `s1` goes, and its loaded mark with it.
  list([session([], { id: 's2' })]);
  expect([...store.get(sessionMetaMapAtom).keys()]).toEqual(['s2']);
  expect(isLoaded()).toBe(false);
});
