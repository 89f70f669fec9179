/*
 * Runs the project functions against real folders and checks what ends up on the disk. Each test
 * starts with a fresh workspace under the home directory, so slugs and files of one test can't
 * collide with those of another. Within a test the steps build on each other, and their order
 * matters.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { deleteProjectAsset, listProjectAssets, sanitizeAssetFilename, uploadProjectAsset } from './assets.ts';
import { appendProjectMemoryEntry, loadProjectMemory } from './memory.ts';
import { getProjectMemoryPath, getProjectPath } from './paths.ts';
import { createProject, deleteProject, loadProjectById, loadWorkspaceProjects, updateProject } from './storage.ts';

const workspace = () => mkdtempSync(join(homedir(), 'projects-'));

test('a project keeps its id and folder through every change', () => {
  const root = workspace();
  const first = createProject(root, { name: 'Research', workingDirectory: join(homedir(), 'code') });
  const second = createProject(root, { name: 'Research' });
  // The second project of the same name gets a number, and a name without usable characters falls
  // back to `project`.
  expect([first.slug, second.slug, createProject(root, { name: '!?' }).slug]).toEqual([
    'research',
    'research-2',
    'project',
  ]);
  expect(first.id).toMatch(/^proj_[0-9a-f]{8}$/);
  // The directory was given as an absolute path but is stored relative to the home directory.
  expect(readFileSync(join(getProjectPath(root, 'research'), 'config.json'), 'utf8')).toContain('"~/code"');

  // Of these four fields only the name may take effect; the id, slug and creation time have to
  // survive the attempt.
  updateProject(root, 'research', { name: 'Other', id: 'x', slug: 'y', createdAt: 0 });
  expect(loadProjectById(root, first.id)).toMatchObject({
    config: {
      id: first.id,
      slug: 'research',
      createdAt: first.createdAt,
      name: 'Other',
      workingDirectory: first.workingDirectory,
    },
    workspaceId: basename(root),
  });
  expect(() => updateProject(root, 'nowhere', {})).toThrow('Project not found: nowhere');
  expect(() => deleteProject(root, '../sessions')).toThrow('slug');

  // None of these folders holds a readable `config.json`, and the list has to pass over them
  // without throwing.
  for (const folder of ['con', 'empty', 'damaged']) mkdirSync(join(root, 'projects', folder));
  writeFileSync(join(root, 'projects/damaged/config.json'), '{');
  deleteProject(root, 'research-2');
  expect(
    loadWorkspaceProjects(root)
      .map((project) => project.config.slug)
      .sort(),
  ).toEqual(['project', 'research']);
});

test('notes are parted by one empty line', () => {
  const root = workspace();
  const { slug } = createProject(root, { name: 'P' });
  expect(loadProjectMemory(root, slug)).toBeNull();
  // The line break in the heading has to become a space, or the heading would end early. The entry
  // has 28 characters but 33 bytes, because the dash and the three German letters take more than
  // one byte each.
  const first = appendProjectMemoryEntry(root, slug, ' 2026\n— Chat ', ' Größe zählt \n');
  expect(first).toMatchObject({
    heading: '2026 — Chat',
    bytesAppended: Buffer.byteLength('## 2026 — Chat\n\nGröße zählt\n'),
  });
  appendProjectMemoryEntry(root, slug, 'B', 'two');
  // Leaves the file without a final line break, so the next entry has to add two of them instead
  // of one.
  writeFileSync(first.path, `${readFileSync(first.path, 'utf8')}by hand`);
  appendProjectMemoryEntry(root, slug, 'C', 'three');
  expect(loadProjectMemory(root, slug)).toBe(
    '## 2026 — Chat\n\nGröße zählt\n\n## B\n\ntwo\nby hand\n\n## C\n\nthree\n',
  );
});

test('a long memory loses its middle', () => {
  const root = workspace();
  const { slug } = createProject(root, { name: 'P' });
  const text = Array.from({ length: 5000 }, (_, index) => `w${String(index).padStart(4, '0')}.`).join('');
  writeFileSync(getProjectMemoryPath(root, slug), text);
  const marker = '\n\n…[MEMORY.md is over the 5000-token cap; its middle is omitted]…\n\n';
  expect([text.length, marker.length]).toEqual([30_000, 67]);
  // Of 30,000 characters 19,932 are kept: 30 percent, rounded down to 5,979, from the beginning
  // and the other 13,953 from the end.
  expect(loadProjectMemory(root, slug)).toBe(text.slice(0, 5979) + marker + text.slice(-13_953));
  // Both cuts fall inside a character.
  writeFileSync(getProjectMemoryPath(root, slug), `x${'🙂'.repeat(15_000)}y`);
  // Each emoji takes two UTF-16 units, and a cut between them would leave a lone surrogate, for
  // which `isWellFormed` is false.
  expect(loadProjectMemory(root, slug)?.isWellFormed()).toBe(true);
});

test('assets stay in their folder and never replace each other', () => {
  const root = workspace();
  const { slug } = createProject(root, { name: 'P' });
  const upload = (filename: string, text = 'x') => uploadProjectAsset(root, slug, { filename, text }).filename;
  // The uploads run in order, so the second `a.tar.gz` finds the first one on the disk.
  // Backslashes count as separators on every platform.
  expect([upload('../../etc/passwd'), upload('C:\\x\\.env'), upload('a.tar.gz'), upload('a.tar.gz')]).toEqual([
    'passwd',
    'env',
    'a.tar.gz',
    'a.tar-2.gz',
  ]);
  expect(sanitizeAssetFilename('..')).toMatch(/^asset_[0-9a-f]{8}$/);
  const picture = uploadProjectAsset(root, slug, { filename: 'p.png', base64: 'AQI=' });
  // `utimesSync` takes seconds while `uploadedAt` is in milliseconds, hence the three extra zeros
  // below. The late time puts the picture ahead of the earlier uploads.
  utimesSync(picture.absolutePath, 2_000_000_000, 2_000_000_000);
  expect(listProjectAssets(root, slug)[0]).toEqual({
    filename: 'p.png',
    sizeBytes: 2,
    mimeType: 'image/png',
    uploadedAt: 2_000_000_000_000,
    absolutePath: picture.absolutePath,
  });
  expect(uploadProjectAsset(root, slug, { filename: 'copy', sourcePath: picture.absolutePath }).sizeBytes).toBe(2);
  expect(() => uploadProjectAsset(root, slug, { filename: 'x' })).toThrow('requires one of');
  expect(() => uploadProjectAsset(root, 'nowhere', { filename: 'x', text: '' })).toThrow('Project not found');

  // The name is reduced to `config.json` within the assets folder, where no such file exists, so
  // the call does nothing and the project's own config stays.
  deleteProjectAsset(root, slug, '../config.json');
  deleteProjectAsset(root, slug, 'p.png');
  expect([existsSync(join(getProjectPath(root, slug), 'config.json')), existsSync(picture.absolutePath)]).toEqual([
    true,
    false,
  ]);
});
