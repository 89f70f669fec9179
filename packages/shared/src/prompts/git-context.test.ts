import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { formatStableGitDeveloperContext, formatVolatileGitDeveloperContext } from './git-context.ts';

const newFolder = () => realpathSync(mkdtempSync(join(tmpdir(), 'orvik-git-')));

function git(folder: string, ...args: string[]): string {
  const identity = ['-c', 'user.name=Test', '-c', 'user.email=test@example.invalid'];
  return execFileSync('git', [...identity, '-C', folder, ...args], { encoding: 'utf8', stdio: 'pipe' }).trim();
}

/** A clone on branch main, with its origin beside it. */
function newClone(): string {
  const origin = newFolder();
  git(origin, 'init', '-q', '-b', 'main');
  writeFileSync(join(origin, 'a.txt'), 'a');
  git(origin, 'add', '.');
  git(origin, 'commit', '-qm', 'first');
  const clone = join(newFolder(), 'clone');
  git(origin, 'clone', '-q', origin, clone);
  return clone;
}

test('the stable block tells where the repository is, without the credentials of its origin', async () => {
  const root = newClone();
  git(root, 'remote', 'set-url', 'origin', 'https://u:tok@h.example/r.git');
  mkdirSync(join(root, 'packages/a'), { recursive: true });
  const link = join(newFolder(), 'link');
  symlinkSync(root, link);

  const block = (await formatStableGitDeveloperContext(join(link, 'packages/a'))) ?? '';
  expect(block.split('\n').slice(0, 9)).toEqual([
    '<developer_context kind="git_repository" scope="stable">',
    `repoRoot: ${root}`,
    `repoParent: ${dirname(root)}`,
    `selectedWorkingDirectory: ${root}/packages/a`,
    'selectedPathWithinRepo: packages/a',
    'origin: https://***@h.example/r.git',
    'defaultBranch: main',
    '',
    'Guidance:',
  ]);
  expect(await formatStableGitDeveloperContext(root)).toContain('selectedPathWithinRepo: .\n');
  expect(await formatStableGitDeveloperContext(newFolder())).toBeUndefined();
});

test('the volatile block counts every change and shows twenty paths', async () => {
  const root = newClone();
  expect((await formatVolatileGitDeveloperContext(root))?.split('\n')).toEqual([
    '<developer_context kind="git_repository" scope="volatile">',
    'branch: main',
    'upstream: origin/main',
    'worktreeState: clean',
    'stagedFiles: 0',
    'unstagedFiles: 0',
    'untrackedFiles: 0',
    '</developer_context>',
  ]);

  git(root, 'commit', '-q', '--allow-empty', '-m', 'second');
  writeFileSync(join(root, 'a.txt'), 'b');
  git(root, 'add', 'a.txt');
  writeFileSync(join(root, 'a.txt'), 'c');
  for (let index = 0; index < 25; index++) writeFileSync(join(root, `文件${index}.txt`), '');
  const block = (await formatVolatileGitDeveloperContext(root)) ?? '';
  expect(block).toContain('ahead: 1\nworktreeState: dirty\nstagedFiles: 1\nunstagedFiles: 1\nuntrackedFiles: 25\n');
  expect(block.match(/^- /gm)).toHaveLength(20);
  expect(block).toContain('\n- 文件0.txt\n');
});

test('a look at the state writes nothing and runs no program that the repository names', async () => {
  const root = newClone();
  const marker = join(root, '../ran');
  writeFileSync(join(root, 'monitor.sh'), `#!/bin/sh\ntouch '${marker}'\n`, { mode: 0o755 });
  git(root, 'config', 'core.fsmonitor', join(root, 'monitor.sh'));
  // A changed time stamp makes an ordinary `git status` rewrite the index.
  utimesSync(join(root, 'a.txt'), 1, 1);
  const before = readFileSync(join(root, '.git/index'));
  expect(await formatVolatileGitDeveloperContext(root)).toContain('untrackedFiles: 1');
  expect(readFileSync(join(root, '.git/index')).equals(before)).toBe(true);
  expect(existsSync(marker)).toBe(false);
});

test('a detached head shows its commit; a damaged repository shows what is known without git', async () => {
  const root = newClone();
  git(root, 'checkout', '-q', '--detach');
  expect(await formatVolatileGitDeveloperContext(root)).toContain(
    `branch: detached@${git(root, 'rev-parse', '--short', 'HEAD')}\nworktreeState`,
  );

  const damaged = newFolder();
  writeFileSync(join(damaged, '.git'), 'gitdir: /nowhere');
  expect(await formatVolatileGitDeveloperContext(damaged)).toContain('scope="volatile">\nworktreeState: unknown\n');
  expect(await formatStableGitDeveloperContext(damaged)).toContain(
    `repoRoot: ${damaged}\nrepoParent: ${dirname(damaged)}\nselectedWorkingDirectory: ${damaged}\nselectedPathWithinRepo: .\n\n`,
  );
});
