import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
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

  env.GIT_CONFIG_COUNT = '1';
  status();
  expect(existsSync(mark)).toBe(true);
});
