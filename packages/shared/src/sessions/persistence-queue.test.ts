/*
 * Runs the persistence queue against real session files and checks what ends up on disk. Snapshots
 * go in through enqueue or change and are written after a pause, or sooner when a flush asks for
 * it. Some tests play a second writer by writing the session file directly between two flushes.
 * Others put a plain file where the session's folder belongs, so that writes fail until it is
 * removed.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { getHeaderMetadataSignature } from './header-metadata.ts';
import { emptyTokenUsage, readSessionHeader, readSessionJsonl, writeSessionJsonl } from './jsonl.ts';
import { getSessionFilePath, getSessionPath } from './paths.ts';
import { SessionPersistenceQueue } from './persistence-queue.ts';
import { replaceFileRecoverably, writeTemporaryFile } from './replace-file.ts';
import type { StoredSession } from './types.ts';

type Fields = Pick<StoredSession, 'name' | 'labels' | 'model'>;

const ID = '260305-swift-falcon';

/**
 * The default pause of a minute outlasts a test, so only a flush writes. Tests that need the timer
 * pass a short pause.
 */
function setUp(debounceMs = 60_000) {
  const root = mkdtempSync(join(homedir(), 'queue-'));
  // Messages are numbered by position, m0, m1 and so on, so a longer snapshot continues a shorter
  // one under the same ids.
  const snapshot = (texts: string[], fields: Partial<StoredSession> = {}): StoredSession => ({
    id: ID,
    workspaceRootPath: root,
    createdAt: 1,
    lastUsedAt: 1,
    tokenUsage: emptyTokenUsage(),
    messages: texts.map((content, index) => ({ id: `m${index}`, type: 'user', content })),
    ...fields,
  });
  const file = getSessionFilePath(root, ID);
  const stored = () => readSessionJsonl(file);
  const texts = () => stored()?.messages.map((message) => message.content);
  return { root, file, queue: new SessionPersistenceQueue(debounceMs), snapshot, stored, texts };
}

test('writes the last of several snapshots after a pause, and at once when flushed', async () => {
  const { queue, snapshot, file, texts } = setUp(50);
  for (const text of ['a', 'b', 'c']) queue.enqueue(snapshot([text]));
  // Enqueuing writes nothing by itself, and the three snapshots share one pause, after which only
  // the last counts.
  expect(existsSync(file)).toBe(false);
  await vi.waitFor(() => expect(texts()).toEqual(['c']));
  queue.enqueue(snapshot(['d']));
  const flushed = queue.flush(ID);
  // Comes in right after the flush was called, with no await in between; once that flush resolves,
  // the file must already hold "e".
  queue.enqueue(snapshot(['e']));
  await flushed;
  expect(texts()).toEqual(['e']);
  expect(readdirSync(join(file, '..')).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

test('a flush does not wait for the changes that follow it', async () => {
  const { queue, snapshot } = setUp();
  queue.enqueue(snapshot(['a']));
  let isFlushed = false;
  const flushed = queue.flush(ID).then(() => {
    isFlushed = true;
  });
  // Enqueues a new snapshot on each turn of the event loop. A flush that waited until nothing was
  // pending would never resolve, and this loop would not end.
  while (!isFlushed) {
    queue.enqueue(snapshot(['b']));
    await new Promise(setImmediate);
  }
  await flushed;
  queue.cancel(ID);
});

test('a session that never pauses is written all the same', async () => {
  const { queue, snapshot, file } = setUp(500);
  // Only the timers and the clock are faked; setImmediate stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    // The snapshots come 400 ms apart, less than the pause of 500, so a timer that each of them
    // restarted would not fire in between. Within the 6 seconds that 15 steps take, the queue has
    // to write anyway.
    for (let step = 0; step < 15; step++) {
      queue.enqueue(snapshot([`${step}`]));
      vi.advanceTimersByTime(400);
    }
  } finally {
    vi.useRealTimers();
  }
  // The write was started under the fake clock but finishes in real time, so it has to be waited
  // for.
  await vi.waitFor(() => expect(existsSync(file)).toBe(true));
  queue.cancel(ID);
});

test('a change never brings back an older transcript', async () => {
  const { root, queue, snapshot, stored, texts } = setUp();
  queue.enqueue(snapshot(['question']));
  await queue.flush(ID);
  const markRead = () => queue.change(root, ID, (session) => ({ ...session, hasUnread: false }));

  queue.enqueue(snapshot(['question', 'answer']));
  // The answer is only in the pending snapshot. A change that started from the file would bring
  // back the transcript with the question alone.
  markRead();
  await queue.flush(ID);
  expect(texts()).toEqual(['question', 'answer']);

  queue.enqueue(snapshot(['question', 'answer', 'more']));
  const writing = queue.flush(ID);
  // The write has taken the snapshot, and the file does not have it yet.
  await vi.waitFor(() => expect(queue.hasPending(ID)).toBe(false), { interval: 0 });
  // This change has to start from the snapshot that is being written, or "more" would be lost.
  markRead();
  await writing;
  // The flush awaited before was called ahead of the change, so the change needs one of its own.
  await queue.flush(ID);
  expect(texts()).toEqual(['question', 'answer', 'more']);
  expect(stored()?.hasUnread).toBe(false);
  // With neither a snapshot nor a file there is nothing to start from, and false says so.
  expect(queue.change(root, 'no-such-session', (session) => session)).toBe(false);
});

/**
 * Each case lists what the queue writes first, what a second writer then puts in the file, what
 * memory enqueues next, and what must be on disk in the end. A name or label that memory has not
 * changed since its last write gives way to the file: in the third case the labels are still "a"
 * in memory and become "b", while the name went from "x" to "y" and stays "y".
 */
const foreignEdits: [name: string, written: Fields, foreign: Fields, next: Fields, expected: Fields][] = [
  [
    'a foreign edit wins over an unchanged value',
    { labels: ['a'] },
    { labels: ['b'] },
    { labels: ['a'] },
    { labels: ['b'] },
  ],
  ['a value removed on disk stays away', { name: 'x' }, { name: undefined }, { name: 'x' }, { name: undefined }],
  [
    'each field for itself',
    { name: 'x', labels: ['a'] },
    { name: 'x', labels: ['b'] },
    { name: 'y', labels: ['a'] },
    { name: 'y', labels: ['b'] },
  ],
  ['other fields come from memory', { model: 'm1' }, { model: 'm2' }, { model: 'm3' }, { model: 'm3' }],
];

test.each(foreignEdits)('two writers: %s', async (_name, written, foreign, next, expected) => {
  const { queue, snapshot, file, stored, texts } = setUp();
  queue.enqueue(snapshot([], written));
  await queue.flush(ID);
  // Goes past the queue, as another process would, so the file no longer matches what the queue
  // wrote last.
  writeSessionJsonl(file, snapshot([], foreign));
  // Twice: the second write finds the file as the first one left it, and memory still has the old value.
  for (const text of ['one', 'two']) {
    queue.enqueue(snapshot([text], next));
    await queue.flush(ID);
    const after = stored();
    expect([after?.name, after?.labels, after?.model]).toEqual([expected.name, expected.labels, expected.model]);
    // Whichever side wins the other fields, the transcript comes from memory.
    expect(texts()).toEqual([text]);
  }
});

test('a change that starts from the file wins over earlier foreign edits', async () => {
  const { root, queue, snapshot, file, stored } = setUp();
  queue.enqueue(snapshot([], { labels: ['a'] }));
  await queue.flush(ID);
  writeSessionJsonl(file, snapshot([], { labels: ['b'] }));
  // The callback gets the session with the foreign "b" already in it, so "c" is a newer decision
  // and not a stale value. The same labels coming through enqueue could not be told apart that
  // way.
  queue.change(root, ID, (session) => ({ ...session, labels: ['c'] }));
  await queue.flush(ID);
  expect(stored()?.labels).toEqual(['c']);
});

test('the first write of a process keeps its own values', async () => {
  const { queue, snapshot, file, stored } = setUp();
  queue.enqueue(snapshot([], { labels: ['disk'] }));
  await queue.flush(ID);
  // A second queue has no earlier write to compare with, so it cannot tell the labels in the file
  // from a foreign edit and keeps its own.
  const other = new SessionPersistenceQueue();
  other.enqueue(snapshot([], { labels: ['local'] }));
  await other.flush(ID);
  expect(existsSync(file) && stored()?.labels).toEqual(['local']);
});

test('what a write replaces is still known as its own until it has gone', async () => {
  const { queue, snapshot, file } = setUp();
  queue.enqueue(snapshot(['a'], { name: 'First title' }));
  await queue.flush(ID);
  // Asks whether the header now in the file is one the queue knows as its own. The old title stays
  // there until the new file takes its place, so both have to count during the write. A header
  // that cannot be read gives null, which fails the test as well.
  const isOwn = () => {
    const header = readSessionHeader(file);
    return header && queue.isOwnHeader(ID, getHeaderMetadataSignature(header));
  };
  queue.enqueue(snapshot(['a'], { name: 'Better title' }));
  const results: unknown[] = [];
  let isWriting = true;
  const written = queue.flush(ID).finally(() => {
    isWriting = false;
  });
  // Looks once per turn of the event loop, to see the file at as many stages of the write as
  // possible.
  while (isWriting) {
    results.push(isOwn());
    await new Promise(setImmediate);
  }
  await written;
  expect(new Set(results)).toEqual(new Set([true]));
});

test('a failed write is reported once, to the next flush', async () => {
  // With a pause of 1 ms the timer does the writing, so a write can fail while no flush is waiting
  // to receive the error.
  const { root, queue, snapshot, texts } = setUp(1);
  queue.enqueue(snapshot(['a']));
  await queue.flush(ID);
  const folder = getSessionPath(root, ID);
  rmSync(folder, { recursive: true });
  // A file under the folder's name keeps the session file from being created.
  writeFileSync(folder, 'in the way');
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const signature = queue.getLastWrittenSignature(ID);
  queue.enqueue(snapshot(['b'], { name: 'b' }));
  await vi.waitFor(() => expect(log).toHaveBeenCalled());
  // The signature stands for what was last written, so a failed attempt must leave it alone.
  expect(queue.getLastWrittenSignature(ID)).toBe(signature);
  // The error from the timer's write was kept for this flush. The next one finds it already
  // reported and resolves.
  await expect(queue.flush(ID)).rejects.toThrow();
  await queue.flush(ID);

  queue.enqueue(snapshot(['c']));
  // Everyone who waits for a write learns that it failed.
  const results = await Promise.allSettled([queue.flush(ID), queue.flush(ID)]);
  expect(results.map((result) => result.status)).toEqual(['rejected', 'rejected']);

  // What could not be written is still the newest state.
  rmSync(folder);
  // Nothing of the session is on disk at this point, so the messages can only come from memory.
  queue.change(root, ID, (session) => ({ ...session, isFlagged: true }));
  await queue.flushAll();
  expect(texts()).toEqual(['c']);
  log.mockRestore();
});

test('a failed write is not reported any more once a later one has made up for it', async () => {
  const { root, queue, snapshot, texts } = setUp(1);
  const folder = getSessionPath(root, ID);
  // Makes the parent only, so that a file can take the place of the session's folder.
  mkdirSync(dirname(folder), { recursive: true });
  writeFileSync(folder, 'in the way');
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  queue.enqueue(snapshot(['a']));
  await vi.waitFor(() => expect(log).toHaveBeenCalled());
  log.mockRestore();
  rmSync(folder);
  queue.enqueue(snapshot(['a', 'b']));
  // No flush has received the first error yet. The newer snapshot contains all that the failed one
  // had, so this flush resolves.
  await queue.flush(ID);
  expect(texts()).toEqual(['a', 'b']);
});

test('a removed session stays removed until its folder is made anew', async () => {
  const { root, file, queue, snapshot, texts } = setUp();
  const folder = getSessionPath(root, ID);
  queue.enqueue(snapshot(['a']));
  const writing = queue.flush(ID);
  // Waits until the write has taken the snapshot, so that the removal comes in the middle of it.
  await vi.waitFor(() => expect(queue.hasPending(ID)).toBe(false), { interval: 0 });
  // Without force, rmSync throws if the folder is missing, so it must exist when the callback
  // runs. The write under way must not bring it back afterwards.
  await queue.remove(root, ID, () => rmSync(folder, { recursive: true }));
  await writing;
  // A snapshot that arrives after the removal must be dropped, since writing it would create the
  // folder again.
  queue.enqueue(snapshot(['late']));
  await queue.flushAll();
  expect(existsSync(folder)).toBe(false);

  // Once the folder exists again, the id counts as a live session and its snapshots are written as
  // before.
  mkdirSync(folder);
  writeSessionJsonl(file, snapshot(['imported']));
  queue.enqueue(snapshot(['imported', 'more']));
  await queue.flush(ID);
  expect(texts()).toEqual(['imported', 'more']);
});

test('sessions of one id in two workspaces do not mix', async () => {
  const [a, b] = [setUp(), setUp()];
  a.queue.enqueue(a.snapshot(['a']));
  // Goes into the same queue under the same id, and differs only in its workspace. One flush by id
  // has to write both, each into its own folder.
  a.queue.enqueue(b.snapshot(['b']));
  await a.queue.flush(ID);
  expect([a.texts(), b.texts()]).toEqual([['a'], ['b']]);
});

test('replacing a file fails without harm', async () => {
  const { root } = setUp();
  const [target, temporary] = [join(root, 'target'), join(root, 'new')];
  writeFileSync(target, 'old');
  // The target already exists, and a temporary file may only be created new, so its content stays
  // "old".
  await expect(writeTemporaryFile(target, 'x')).rejects.toThrow('EEXIST');
  // The new file is missing, so both renamings fail.
  await expect(replaceFileRecoverably(temporary, target)).rejects.toThrow('ENOENT');
  expect(readFileSync(target, 'utf8')).toBe('old');
  // No copy that was set aside may be left next to the target.
  expect(readdirSync(root)).toEqual(['target']);
});
