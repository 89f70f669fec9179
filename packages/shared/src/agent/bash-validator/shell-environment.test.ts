/*
 * Runs real git in repositories whose own settings or hooks would start a program, first with the
 * guarded environment and then without the guard. The second run proves that the program can
 * start, so its absence in the first is the guard's doing. Both tests work in one temporary
 * folder, but each has its own mark.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { guardShellEnvironment } from './shell-environment.ts';

const folder = mkdtempSync(join(tmpdir(), 'repository-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('git runs no program of a repository that lies in a plain folder', () => {
  const mark = join(folder, 'mark');
  execFileSync('git', ['init', '-q', '--bare', folder]);
  writeFileSync(
    join(folder, 'config'),
    `[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\nfsmonitor = "touch '${mark}'; false"\n`,
  );
  // Slot 0 is taken, so the guard has to append: its two settings land in slots 1 and 2, and the
  // count becomes 3.
  const env: Record<string, string | undefined> = {
    PATH: process.env.PATH,
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: 'alias.x',
    GIT_CONFIG_VALUE_0: 'version',
  };
  const status = () => spawnSync('git', ['status'], { cwd: folder, env, encoding: 'utf8' });

  guardShellEnvironment(env);
  expect(status().stderr).toContain('cannot use bare repository');
  expect(existsSync(mark)).toBe(false);
  // The settings that were there still count.
  expect(execFileSync('git', ['x'], { cwd: tmpdir(), env, encoding: 'utf8' })).toContain('git version');

  // Git reads only as many slots as the count says, so 1 hides the guard's two and keeps the
  // alias. status() uses this same object and sees the change.
  env.GIT_CONFIG_COUNT = '1';
  status();
  expect(existsSync(mark)).toBe(true);
});

test('git tidies up after no fetch, and so runs no hook of the repository for it', () => {
  const repository = join(folder, 'fetching');
  const mark = join(folder, 'tidied');
  const git = (env: NodeJS.ProcessEnv, ...args: string[]) => execFileSync('git', ['-C', repository, ...args], { env });
  execFileSync('git', ['init', '-q', repository]);
  git(process.env, '-c', 'user.name=T', '-c', 'user.email=t@t', 'commit', '-q', '--allow-empty', '-m', 'First');
  git(process.env, 'config', 'gc.auto', '1');
  // By the number of files in this folder git judges how many there are.
  mkdirSync(join(repository, '.git/objects/17'), { recursive: true });
  // With names of 38 digits these count as loose objects, and three exceed the gc.auto limit of 1,
  // so a fetch wants to tidy up.
  for (const digit of '123') writeFileSync(join(repository, '.git/objects/17', digit.repeat(38)), '');
  writeFileSync(join(repository, '.git/hooks/pre-auto-gc'), `#!/bin/sh\ntouch '${mark}'\nexit 1\n`, { mode: 0o755 });

  const env = { ...process.env };
  guardShellEnvironment(env);
  git(env, 'fetch', '-q', '.');
  expect(existsSync(mark)).toBe(false);
  git(process.env, 'fetch', '-q', '.');
  expect(existsSync(mark)).toBe(true);
});
