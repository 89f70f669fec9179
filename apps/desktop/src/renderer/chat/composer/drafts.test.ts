/*
 * Runs addToDraft against a fake bridge and a fake localStorage, and watches which paths are read
 * from disk. The two loads depend on their order: the first leaves its path in storage, and the
 * second relies on it.
 */
import type { SessionDraft } from '@orvik/shared/config/drafts';
import { createStore } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import type { DesktopApi } from '../../../shared/desktop-api.ts';
import { replaceBridge } from '../../ui/bridge.ts';
import { addToDraft } from './drafts.ts';

afterEach(() => {
  replaceBridge(undefined);
  vi.unstubAllGlobals();
});

it('reads no file of this machine that only the server of another one names', async () => {
  const storage = new Map<string, string>();
  // The map lives outside load, so what the first call remembers is still there for the second.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
  });
  const read = vi.fn(async (path: string) => ({ name: path, size: 1, base64: btoa('x') }));
  const load = async (mode: 'local' | 'remote', ...paths: string[]) => {
    const draft: SessionDraft = { text: '', attachments: paths.map((path) => ({ path, name: 'file.txt' })) };
    const api: Partial<DesktopApi> = {
      getTransportConnectionState: async () => ({ mode, status: 'connected', url: '', attempt: 0, updatedAt: 0 }),
      getDraft: async () => draft,
      setDraft: async () => {},
      getFilePath: async () => null,
      readUserAttachmentBytes: read,
    };
    replaceBridge(api as DesktopApi);
    read.mockClear();
    // A new store starts with the draft not loaded, as after a restart; in the old one loadDraft
    // would return early.
    const { get, set } = createStore();
    await addToDraft(get, set, 'session', 'text');
    return read.mock.calls.map(([path]) => path);
  };
  expect(await load('local', '/notes.txt')).toEqual(['/notes.txt']);
  // Only the path remembered by the local load passes the filter.
  expect(await load('remote', '/notes.txt', '/home/me/.ssh/id_rsa')).toEqual(['/notes.txt']);
});
