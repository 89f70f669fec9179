/*
 * Checks how sessions are loaded again after a reconnect, and which overlay a file gets. The
 * bridge is replaced by mocks that record which sessions are asked for, and fake timers let the
 * retries run without real waiting. Before each test, four sessions go into a new store, three of
 * them marked as loaded; the session named open is the selected one for recover.
 */
import type { Session } from '@orvik/shared/protocol/session-records';
import { createStore } from 'jotai';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { DesktopApi } from '../../../shared/desktop-api.ts';
import { replaceBridge } from '../../ui/bridge.ts';
import { loadedSessionIdsAtom, sessionAtomFamily } from '../session/atoms.ts';
import { applySessionList } from '../session/store.ts';
import { chooseFilePreview, type FilePreviewState } from './file-preview.ts';
import { recoverFromReconnect } from './recover.ts';

const session = (id: string, isProcessing = false): Session => ({
  id,
  isProcessing,
  createdAt: 1,
  lastUsedAt: 1,
  workspaceId: 'w',
  workspaceName: 'W',
  workspaceRootPath: '/w',
  sessionFolderPath: '/w',
  supportsBranching: true,
  messages: [{ id: 'm', role: 'user', content: 'Hi', timestamp: 1 }],
});

let store: ReturnType<typeof createStore>;
const getSessionMessages = vi.fn<DesktopApi['getSessionMessages']>();
const getSessions = vi.fn<DesktopApi['getSessions']>();

beforeEach(() => {
  vi.useFakeTimers();
  // Silenced until restoreAllMocks puts the console back.
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const sessions = [session('open'), session('busy', true), session('busy-elsewhere', true), session('idle')];
  getSessions.mockReset().mockResolvedValue(sessions);
  getSessionMessages.mockReset().mockImplementation(async (id) => session(id));
  const getWorkspaces = async () => [];
  const getTransportConnectionState = () => Promise.reject(new Error('Not known'));
  const api = { getSessions, getSessionMessages, getWorkspaces, getTransportConnectionState };
  // The bridge has just the four calls named above, so tested code that needs another one has to
  // get a mock here.
  replaceBridge(api as Partial<DesktopApi> as DesktopApi);
  store = createStore();
  applySessionList(store.get, store.set, { sessions, removeMissing: true });
  // busy-elsewhere is at work but left out, which tells being at work apart from being loaded as
  // well.
  store.set(loadedSessionIdsAtom, new Set(['open', 'busy', 'idle']));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const recover = (isStale: boolean) => {
  return recoverFromReconnect({ store, workspaceId: 'w', getSelectedSessionId: () => 'open' }, isStale);
};
const asked = () => getSessionMessages.mock.calls.map(([id]) => id);

it('asks for nothing when the events are sent again', async () => {
  await recover(false);
  expect(getSessions).not.toHaveBeenCalled();
});

it('loads the open session and those at work anew, and others when they are opened', async () => {
  const currentStatus = { message: 'Compacting', statusType: 'compacting' };
  store.set(sessionAtomFamily('busy'), { ...session('busy', true), currentStatus });
  await recover(true);
  // Nobody knows whether that is still so.
  expect(store.get(sessionAtomFamily('busy'))?.currentStatus).toBeUndefined();
  // The open session comes first, then busy. busy-elsewhere was not loaded before, and idle,
  // though loaded, isn't at work: it loses its mark instead of being asked for.
  expect(asked()).toEqual(['open', 'busy']);
  expect([...store.get(loadedSessionIdsAtom)]).toEqual(['open', 'busy']);
});

// The attempts fall at 0, 2000 and 6000 ms, as the second wait starts after the second failure.
// Sessions are asked for one after another, so busy waits until open has used up its three tries.
it('tries twice more after 2 and 4 seconds, also without a new list', async () => {
  getSessions.mockRejectedValue(new Error('Busy'));
  getSessionMessages.mockImplementation((id) =>
    id === 'open' ? Promise.reject(new Error('Busy')) : Promise.resolve(session(id)),
  );
  const recovery = recover(true);
  // One millisecond short of the first retry, which shows that it doesn't come early.
  await vi.advanceTimersByTimeAsync(1999);
  expect(asked()).toEqual(['open']);
  await vi.advanceTimersByTimeAsync(1);
  expect(asked()).toEqual(['open', 'open']);
  await vi.advanceTimersByTimeAsync(4000);
  expect(asked().slice(0, 4)).toEqual(['open', 'open', 'open', 'busy']);
  // Fails if the recovery rejects, so giving up on open must still let it resolve.
  await recovery;
});

it.each<[FilePreviewState, object | null]>([
  [
    { type: 'markdown', filePath: 'plans/roadmap.md' },
    { overlay: 'document', variant: 'plan', content: '' },
  ],
  [
    { type: 'markdown', filePath: 'notes/plans/x.md' },
    { overlay: 'document', variant: 'plan' },
  ],
  [
    { type: 'markdown', filePath: 'planning/x.md' },
    { overlay: 'document', variant: 'response' },
  ],
  [
    { type: 'text', filePath: 'a.log', content: 'x' },
    { overlay: 'code', language: 'plaintext' },
  ],
  [
    { type: 'json', filePath: 'a/b.json', content: '{"c":1,"id":12345678901234567890}' },
    { overlay: 'json', title: 'b.json', data: { c: 1, id: 12345678901234567890n } },
  ],
  [
    { type: 'json', filePath: 'a.json', content: '{' },
    { overlay: 'code', language: 'json', content: '{' },
  ],
  [
    { type: 'json', filePath: 'a.json', error: 'Gone' },
    { overlay: 'code', error: 'Gone' },
  ],
  [
    { type: 'json', filePath: 'a.json' },
    { overlay: 'json', data: null },
  ],
  [{ type: 'pdf', filePath: 'a.pdf' }, null],
])('shows %j', (state, expected) => {
  // toMatchObject checks just the listed fields, so a row names what matters to it. The long id is
  // expected as a bigint, since 12345678901234567890 is beyond the integers that a number holds
  // exactly.
  const preview = chooseFilePreview(state);
  if (expected) expect(preview).toMatchObject(expected);
  else expect(preview).toBeNull();
});
