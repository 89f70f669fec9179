/*
 * Checks how shipped guides and release notes reach the configuration directory and what is then
 * shown of them. A temporary folder plays the part of the bundled assets, and `ship` fills it
 * before each initialization. Copies are written below `CONFIG_DIR`, where the tests look for
 * them.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CONFIG_DIR } from '../config/paths.ts';
import {
  getCombinedReleaseNotes,
  getLatestReleaseVersion,
  initializeReleaseNotes,
} from '../release-notes/release-notes.ts';
import { setBundledAssetsRoot } from '../utils/paths.ts';
import { getGuidePath, initializeDocs } from './docs.ts';

const root = mkdtempSync(join(tmpdir(), 'assets-'));
// Has to come before the first use of the guides, because they are read once and then kept in
// memory.
setBundledAssetsRoot(root);

function ship(folder: string, texts: Record<string, string>): void {
  mkdirSync(join(root, 'resources', folder), { recursive: true });
  for (const [name, text] of Object.entries(texts)) writeFileSync(join(root, 'resources', folder, name), text);
}

test('guides are copied over changed ones once per process, and prompts name only those that ship', () => {
  ship('docs', { 'labels.md': 'shipped' });
  const docs = join(CONFIG_DIR, 'docs');
  mkdirSync(docs, { recursive: true });
  writeFileSync(join(docs, 'labels.md'), 'changed');
  writeFileSync(join(docs, 'own.md'), 'own');
  initializeDocs();
  expect(readdirSync(docs).sort()).toEqual(['labels.md', 'own.md']);
  expect(readFileSync(join(docs, 'labels.md'), 'utf8')).toBe('shipped');
  rmSync(join(docs, 'labels.md'));
  // The second call returns at once, so the deleted copy stays away.
  initializeDocs();
  expect(readdirSync(docs)).toEqual(['own.md']);

  // The answer depends on what ships, not on the copy, which was just deleted.
  expect(getGuidePath('labels')).toBe('~/.orvik-agent/docs/labels.md');
  expect(getGuidePath('pages')).toBeUndefined();
});

test('the ten newest release notes are shown, newest first, each under a heading', () => {
  const versions = Array.from({ length: 8 }, (_, patch) => `0.9.${patch}`);
  ship('release-notes', Object.fromEntries(versions.map((version) => [`${version}.md`, 'text'])));
  // 0.10.0 must rank above 0.9.7, though as text it sorts lower. With ten newer versions, 0.2.30
  // drops out of the display, and "next.md" isn't among the eleven files copied.
  ship('release-notes', { '0.10.0.md': '\n# Own heading', '0.15.1.md': 'text', '0.2.30.md': 'old', 'next.md': 'next' });
  initializeReleaseNotes();
  expect(readdirSync(join(CONFIG_DIR, 'release-notes'))).toHaveLength(11);
  expect(getLatestReleaseVersion()).toBe('0.15.1');
  const notes = getCombinedReleaseNotes().split('\n\n---\n\n');
  expect(notes).toHaveLength(10);
  expect([notes[0], notes[1], notes[9]]).toEqual(['# v0.15.1\n\ntext', '\n# Own heading', '# v0.9.0\n\ntext']);
});
