/*
 * Runs bundling against real session folders on disk. One test follows a session through
 * serializing, a JSON round trip, validation and relocation; the others cover refusal, by size
 * when serializing and by form when validating.
 */
import { mkdirSync, mkdtempSync, truncateSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { relocateBundleMessages, serializeSession, validateBundle } from './bundle.ts';
import { emptyTokenUsage, writeSessionJsonl } from './jsonl.ts';
import { ensureSessionDir, getSessionFilePath } from './paths.ts';

function storedSession() {
  // The folder lies under the home directory so that the stored workspace path can be shortened to
  // the `~/` form expected below.
  const root = mkdtempSync(join(homedir(), 'bundle-'));
  const folder = ensureSessionDir(root, 's1');
  writeSessionJsonl(getSessionFilePath(root, 's1'), {
    id: 's1',
    workspaceRootPath: root,
    createdAt: 1,
    lastUsedAt: 1,
    messages: [{ id: 'm1', type: 'plan', content: '', planPath: join(folder, 'plans/p.md') }],
    tokenUsage: emptyTokenUsage(),
  });
  return { root, folder };
}

test('a bundle carries the session with its files, and its paths can follow it', () => {
  const { root, folder } = storedSession();
  mkdirSync(join(folder, 'tmp'));
  // Only the attachment may survive: `tmp` is a skipped folder, names starting with
  // `session.jsonl` are skipped as transcripts, and the hidden file is expected to be left out
  // too.
  for (const file of ['attachments/a.png', '.hidden', 'session.jsonl.7.ab.tmp', 'tmp/x'])
    writeFileSync(join(folder, file), 'x');
  const bundle = serializeSession(root, 's1');
  expect(bundle?.files.map((file) => file.relativePath)).toEqual(['attachments/a.png']);
  expect(bundle?.session.header).toMatchObject({ id: 's1', workspaceRootPath: expect.stringMatching(/^~\//) });

  // Passing through JSON gives the plain value an importer would get.
  const received: unknown = JSON.parse(JSON.stringify(bundle));
  if (!validateBundle(received)) throw new Error('refused');
  expect(relocateBundleMessages(received, '/new/place')[0]?.planPath).toBe('/new/place/plans/p.md');
  expect(serializeSession(root, 'missing')).toBeNull();
});

test('a session that is too large is refused before its files are read', () => {
  const { root, folder } = storedSession();
  const file = join(folder, 'data/dump.bin');
  writeFileSync(file, '');
  // Takes no room on the disk, and can't be read into memory.
  truncateSync(file, 5 * 1024 ** 3);
  // Null rather than an exception shows that sizes are measured before contents are collected.
  expect(serializeSession(root, 's1')).toBeNull();
});

test('values of another form are refused', () => {
  const { root } = storedSession();
  const bundle = serializeSession(root, 's1');
  const session = bundle?.session;
  // The unchanged bundle passes, so each refusal below comes from its one altered part.
  expect(validateBundle(bundle)).toBe(true);
  const refused = [
    null,
    { ...bundle, version: 2 },
    { ...bundle, files: undefined },
    { ...bundle, sourceFolder: 1 },
    { ...bundle, sourceFolder: 'x' },
    { ...bundle, session: { ...session, messages: undefined } },
    { ...bundle, session: { ...session, header: { ...session?.header, id: '../x' } } },
    { ...bundle, session: { ...session, header: { id: 's1' } } },
  ];
  // `filter` keeps what was accepted, so a failure prints the value that slipped through.
  expect(refused.filter(validateBundle)).toEqual([]);
});
