import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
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
  const inner = join(root, 'inner');
  git(root, 'clone', '-q', git(root, 'remote', 'get-url', 'origin'), inner);
  git(root, 'add', 'inner');
  git(root, 'config', 'core.fsmonitor', join(root, 'monitor.sh'));
  for (const [folder, filter] of [
    [root, 'a=b'],
    [inner, 'c'],
  ] as const) {
    writeFileSync(join(folder, '.git/info/attributes'), `*.txt filter=${filter}`);
    git(folder, 'config', `filter.${filter}.clean`, join(root, 'monitor.sh'));
    git(folder, 'config', `filter.${filter}.required`, 'true');
    // A changed time stamp makes an ordinary `git status` read the file and rewrite the index.
    utimesSync(join(folder, 'a.txt'), 1, 1);
  }
  const before = readFileSync(join(root, '.git/index'));
  expect(await formatVolatileGitDeveloperContext(root)).toContain('untrackedFiles: 1');
  expect(readFileSync(join(root, '.git/index')).equals(before)).toBe(true);
  expect(existsSync(marker)).toBe(false);
});

test('missing objects are not fetched', async () => {
  const root = newClone();
  const marker = join(root, '../ran');
  const tree = git(root, 'rev-parse', 'HEAD^{tree}');
  rmSync(join(root, '.git/objects', tree.slice(0, 2), tree.slice(2)));
  git(root, 'config', 'core.repositoryFormatVersion', '1');
  git(root, 'config', 'extensions.partialClone', 'origin');
  git(root, 'config', 'remote.origin.uploadpack', `touch '${marker}'; false`);
  expect(await formatVolatileGitDeveloperContext(root)).toContain('worktreeState: unknown');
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
