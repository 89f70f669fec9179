/*
 * Drives the updater against a real HTTP server on the loopback address, with releases signed by a
 * key made for this run. Each test starts with a fresh folder and an empty set of files, which
 * `offer` fills with a signed release and a shell script as its installer. `createUpdater` reads
 * the stubbed environment and records state changes and callbacks in one list, so tests can check
 * their order. The download and the installer run in the background, which is why many
 * expectations poll with `vi.waitFor`.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FakeShell } from '@orvik/desktop-shell/fake-shell';
import { APP_ROOT } from '@orvik/shared/config/paths';
import { APP_VERSION } from '@orvik/shared/version';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AutoUpdater, openUpdateFeed } from './auto-update.ts';

const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const DISABLED = 'Auto-update is disabled until a trusted Quenlow update feed is configured';

let folder: string;
let server: Server;
/** What the feed's server answers, by path. */
let files: Record<string, string>;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvik-update-'));
  files = {};
  server = createServer((request, response) => {
    // A path without an entry answers 404, so a test that offers nothing sees a missing feed.
    const content = files[request.url ?? ''];
    response.writeHead(content === undefined ? 404 : 200).end(content);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which is known only once the server listens; the
  // feed URL below needs it.
  await once(server, 'listening');
  vi.stubEnv('QUENLOW_ENABLE_UPDATER', '1');
  vi.stubEnv('QUENLOW_UPDATE_FEED_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}/latest.json`);
  vi.stubEnv('QUENLOW_UPDATE_PUBLIC_KEY', publicKey.export({ format: 'der', type: 'spki' }).toString('base64'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  server.close();
  // `close` only stops new connections; this ends those that are still open.
  server.closeAllConnections();
});

/** Offers an installer that notes how it was called. */
function offer(version: string, key = privateKey): void {
  // The script writes its arguments into a file, from which the tests read the process id and the
  // mode it was given.
  const installer = `#!/bin/sh\necho "$@" > '${folder}/installed'\n`;
  const sha256 = createHash('sha256').update(installer).digest('hex');
  // The size counts characters, which equals bytes as long as the folder's path is plain ASCII.
  const release = JSON.stringify({ version, file: 'setup.run', size: installer.length, sha256 });
  // Ed25519 takes no separate digest, hence null. The signature covers this exact string, and the
  // feed carries the release as a string, so no second serialization can alter the signed bytes.
  const signature = sign(null, Buffer.from(release), key).toString('base64');
  // Replaces the whole map, so changes a test made to earlier files are gone after a new offer.
  files = { '/latest.json': JSON.stringify({ release, signature }), '/setup.run': installer };
}

function createUpdater() {
  const shell = new FakeShell({
    userData: '',
    sessionData: '',
    cache: folder,
    logs: '',
    crashDumps: '',
    documents: '',
  });
  const states: string[] = [];
  const updater = new AutoUpdater({
    shell,
    feed: openUpdateFeed(shell),
    push: (channel, _target, ..._args) => {
      // The updater stores its new state before it pushes, so `getInfo` already shows it here.
      // Progress goes over another channel and stays out of the list.
      if (channel === 'update:available') states.push(updater.getInfo().downloadState);
    },
    onReady: () => states.push('menu'),
    prepareToEnd: async () => void states.push('clean-up'),
    onInstallFailed: async () => void states.push('failed'),
  });
  return { shell, states, updater };
}

test('downloads a newer release and installs it', async () => {
  offer('99.0.0');
  const { shell, states, updater } = createUpdater();
  expect(await updater.check()).toMatchObject({
    available: true,
    latestVersion: '99.0.0',
    downloadState: 'downloading',
  });
  // `check` returns once the download has begun, without waiting for it, so there is nothing to
  // install yet.
  await expect(updater.install()).rejects.toThrow('No update ready to install');
  await vi.waitFor(() => expect(updater.getInfo()).toMatchObject({ downloadState: 'ready', downloadProgress: 100 }));
  await updater.install();
  // 'menu' follows 'ready' because the state is pushed before `onReady` runs, and the clean-up
  // comes before the installer starts.
  expect(states).toEqual(['downloading', 'ready', 'menu', 'installing', 'clean-up']);
  expect(shell.calls).toEqual([['exit', 0]]);
  await vi.waitFor(() =>
    expect(readFileSync(join(folder, 'installed'), 'utf8')).toBe(`${APP_ROOT} ${process.pid} restart\n`),
  );

  // A second updater on the same cache folder finds the finished file and becomes ready without
  // downloading again.
  const next = createUpdater();
  expect(await next.updater.check()).toMatchObject({ downloadState: 'ready' });
  await next.updater.installOnQuit();
  // The file still holds the line ending in 'restart' from the first installation, so the wait is
  // for the new ending.
  await vi.waitFor(() => expect(readFileSync(join(folder, 'installed'), 'utf8')).toMatch(/ stay-closed\n$/));
});

test('takes nothing for an update but the file of the release', async () => {
  const cache = join(folder, 'pending-update');
  mkdirSync(cache);
  writeFileSync(join(cache, 'other.zip'), 'old');
  // The name matches the release but the content doesn't, so this file must not pass for a
  // finished download.
  writeFileSync(join(cache, 'setup.run'), 'old');
  offer('99.0.0');
  const { states, updater } = createUpdater();
  // Changed after `offer`, so the signed release stays valid while the served file no longer fits
  // its size and hash.
  files['/setup.run'] = 'forged';
  await updater.check();
  await vi.waitFor(() => expect(updater.getInfo().error).toBe('The download is not the file of its release'));

  offer('99.0.0');
  await updater.check();
  await vi.waitFor(() => expect(updater.getInfo()).toMatchObject({ downloadState: 'ready' }));
  // Each state change drops the previous error, so a successful retry leaves none behind.
  expect(updater.getInfo()).not.toHaveProperty('error');
  // The file changes after it was found good, which shows that `install` checks it once more.
  // 'failed' is recorded before the error reaches the caller.
  writeFileSync(join(cache, 'setup.run'), 'forged');
  await expect(updater.install()).rejects.toThrow('The downloaded update has changed');
  expect(states.at(-1)).toBe('failed');
});

// The offers are functions because this table is built at load time, before `beforeEach` has made
// the folder and the server.
test.each([
  [
    'the running version',
    () => offer(APP_VERSION),
    { available: false, latestVersion: APP_VERSION, downloadState: 'idle' },
  ],
  ['an older version', () => offer('0.0.9'), { available: false, latestVersion: '0.0.9', downloadState: 'idle' }],
  [
    'a foreign signature',
    () => offer('99.0.0', generateKeyPairSync('ed25519').privateKey),
    { available: false, downloadState: 'error', error: 'The update feed has no valid signature' },
  ],
  ['nothing', () => {}, { downloadState: 'error', error: 'The update feed answered with status 404' }],
])('installs nothing when the feed offers %s', async (_what, prepare, expected) => {
  prepare();
  expect(await createUpdater().updater.check()).toMatchObject(expected);
});

test('does nothing unless it is switched on', async () => {
  offer('99.0.0');
  // Only the exact value '1' switches updates on. With 'true' there is no feed, so `check` returns
  // the initial state and `install` refuses.
  vi.stubEnv('QUENLOW_ENABLE_UPDATER', 'true');
  const { updater } = createUpdater();
  expect(await updater.check()).toMatchObject({ available: false, downloadState: 'idle' });
  await expect(updater.install()).rejects.toThrow(DISABLED);
});
