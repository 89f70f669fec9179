import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { getProjectContextFilesPrompt, invalidateContextFileCache } from './context-files.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'orvik-context-'));
});

function write(...files: string[]): void {
  for (const file of files) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), '');
  }
}

async function listed(folder = ''): Promise<string[]> {
  const prompt = await getProjectContextFilesPrompt(join(root, folder));
  return [...prompt.matchAll(/^- (.*)$/gm)].map((match) => match[1] ?? '');
}

test('in a repository, a folder gets the files above and below it but not those of its neighbours', async () => {
  write('.git/HEAD', 'AGENTS.md', 'packages/CLAUDE.md', 'packages/a/AGENTS.md', 'packages/a/src/CLAUDE.md');
  write('packages/b/AGENTS.md', 'packages/ab/AGENTS.md', 'docs/readme.md');
  const above = ['AGENTS.md (root)', 'packages/CLAUDE.md', 'packages/a/AGENTS.md', 'packages/a/src/CLAUDE.md'];
  expect(await listed('packages/a')).toEqual(above);
  expect(await listed()).toHaveLength(6);
  expect(await getProjectContextFilesPrompt(join(root, 'packages/a'))).toContain(
    `\n<project_context_files working_directory="${root}/packages/a" context_root="${root}">\n- AGENTS.md (root)\n`,
  );

  rmSync(join(root, 'AGENTS.md'));
  invalidateContextFileCache(root);
  expect(await listed('docs')).toEqual(['packages/CLAUDE.md']);
});

test('the 30 shallowest files are listed, whatever the case of their names, without links and built folders', async () => {
  write('Agents.MD', 'node_modules/x/AGENTS.md', 'sub/dist/CLAUDE.md', '.hidden/CLAUDE.md', 'deep/er/est/CLAUDE.md');
  write(...Array.from({ length: 40 }, (_, index) => `p${index + 10}/CLAUDE.md`));
  symlinkSync(root, join(root, 'circle'));
  const files = await listed();
  expect(files).toHaveLength(30);
  expect(files.slice(0, 2)).toEqual(['Agents.MD (root)', 'p10/CLAUDE.md']);
  expect(files.at(-1)).toBe('p38/CLAUDE.md');
});

test('a result is kept, an empty one too, until it is invalidated; a failed search is not', async () => {
  expect(await listed('later')).toEqual([]);
  write('later/AGENTS.md');
  expect(await listed('later')).toEqual(['AGENTS.md (root)']);
  write('later/CLAUDE.md');
  expect(await listed('later')).toEqual(['AGENTS.md (root)']);
  invalidateContextFileCache(join(root, 'later'));
  expect(await listed('later')).toHaveLength(2);
});

test('names can not close the block', async () => {
  write('a"b/AGENTS.md');
  const prompt = await getProjectContextFilesPrompt(join(root, 'a"b'));
  expect(prompt).toContain('a&quot;b');
  expect(prompt).not.toContain('a"b');
});
