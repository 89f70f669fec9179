/*
 * Checks which bash prepareWindowsTools settles on, using empty files in place of the programs and
 * the real stored configuration.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { ensureConfigDir, getGitBashPath, saveConfig } from '@orvik/shared/config/storage';
import { expect, test } from 'vitest';
import { prepareWindowsTools } from './windows-tools.ts';

test('takes the shell that is there: the one named, the one that ships along, the one of the settings', () => {
  const git = join(CONFIG_DIR, '../git');
  const [bash, own] = [join(git, 'bin/bash.exe'), join(git, 'own/bash.exe')];
  for (const file of [bash, own, join(git, 'cmd/git.exe')]) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
  }
  ensureConfigDir();
  // Stores a path, runs the preparation and returns the choice. It changes the given env, which
  // the PATH check below relies on.
  const choose = (stored: string, env: NodeJS.ProcessEnv) => {
    saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null, gitBashPath: stored });
    prepareWindowsTools(env);
    return env.CLAUDE_CODE_GIT_BASH_PATH;
  };
  const shipped = { PATH: '/bin', QUENLOW_PORTABLE_GIT_DIR: git };
  // The spread makes a copy, so shipped itself is still unchanged for the next call.
  expect(choose('', { ...shipped, CLAUDE_CODE_GIT_BASH_PATH: own })).toBe(own);
  expect(choose(own, shipped)).toBe(bash);
  expect(shipped.PATH).toBe([join(git, 'cmd'), join(git, 'bin'), '/bin'].join(':'));
  // Nothing ships along here and the named file is missing, so the stored path is used and stays
  // stored.
  expect(choose(own, { CLAUDE_CODE_GIT_BASH_PATH: '/gone/bash.exe' })).toBe(own);
  expect(getGitBashPath()).toBe(own);
  // With no usable candidate at all, both the variable and the stored setting are cleared.
  expect(choose('/gone/bash.exe', {})).toBeUndefined();
  expect(getGitBashPath()).toBeFalsy();
});
