/*
 * Checks how Git Bash, a shipped Git and the Visual C++ runtime are found, using empty files in
 * one temporary folder. The platform is passed as an argument, so the Windows cases do not depend
 * on the system that runs them. The tests share the folder and keep apart by using different
 * subfolders.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { ensureConfigDir, getGitBashPath, saveConfig, setGitBashPath } from '@orvik/shared/config/storage';
import { afterEach, expect, test, vi } from 'vitest';
import { findGitBash } from './git-bash.ts';
import { checkVCRedistInstalled, resolveBundledPortableGit, validateGitBashPath } from './windows.ts';

// Also undoes what findGitBash wrote to a stubbed variable, since the value from before the first
// stub comes back.
afterEach(() => vi.unstubAllEnvs());

const root = mkdtempSync(join(tmpdir(), 'orvik-windows-'));
const addFile = (path: string) => {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, '');
  return file;
};

test('a path to Git Bash is checked', () => {
  const bash = addFile('mine/BASH.EXE');
  // A folder with the right name gets past the name check and reaches the check for a file.
  mkdirSync(join(root, 'folder/bash.exe'), { recursive: true });
  expect(validateGitBashPath(` ${bash} `)).toEqual({ valid: true, path: bash });
  // The first two files were never created, yet the error is about the name: it is checked before
  // the disk.
  for (const [path, error] of [
    [join(root, 'mine/sh.exe'), 'Path must point to bash.exe'],
    [join(root, 'mine/notbash.exe'), 'Path must point to bash.exe'],
    [join(root, 'gone/bash.exe'), 'File does not exist at the specified path'],
    [join(root, 'folder/bash.exe'), 'Path must point to a file'],
  ] as const) {
    expect(validateGitBashPath(path)).toEqual({ valid: false, error });
  }
});

test('agents get the shell that is found, also after a restart', async () => {
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  vi.stubEnv('PATH', '');
  vi.stubEnv('CLAUDE_CODE_GIT_BASH_PATH', join(root, 'gone/bash.exe'));
  setGitBashPath(join(root, 'gone too/bash.exe'));
  expect(await findGitBash('win32')).toEqual({ found: false, path: null, platform: 'win32' });
  // Paths that lead nowhere are expected to be cleared from both the environment and the saved
  // settings.
  expect([process.env.CLAUDE_CODE_GIT_BASH_PATH, getGitBashPath()]).toEqual([undefined, undefined]);

  const bundled = addFile('bundled/bin/bash.exe');
  vi.stubEnv('QUENLOW_BUNDLED_GIT_BASH_PATH', bundled);
  expect(await findGitBash('win32')).toMatchObject({ found: true, path: bundled });
  // The environment serves the running process, the saved setting a later start.
  expect([process.env.CLAUDE_CODE_GIT_BASH_PATH, getGitBashPath()]).toEqual([bundled, bundled]);
  expect(await findGitBash('linux')).toEqual({ found: true, path: null, platform: 'linux' });
});

test('a shipped Git is complete or none', () => {
  addFile('half/bin/bash.exe');
  addFile('whole/bin/bash.exe');
  const gitPath = addFile('whole/cmd/git.exe');
  // Two empty entries are skipped and half has no git.exe, so the fourth root is the answer.
  expect(resolveBundledPortableGit([undefined, '', join(root, 'half'), join(root, 'whole')])).toMatchObject({
    gitPath,
  });
  expect(resolveBundledPortableGit([join(root, 'half')])).toBeNull();
});

test('the runtime library counts in either system folder', () => {
  const host = { platform: 'win32' as const, arch: 'arm64' as const, env: { SystemRoot: root } };
  expect(checkVCRedistInstalled(host)).toMatchObject({
    installed: false,
    downloadUrl: expect.stringContaining('arm64'),
  });
  // Added after the check for a missing library. System32 does not exist here, so SysWOW64 alone
  // has to be enough.
  addFile('SysWOW64/vcruntime140.dll');
  expect(checkVCRedistInstalled(host)).toMatchObject({ installed: true });
  expect(checkVCRedistInstalled({ ...host, platform: 'linux' })).toMatchObject({ installed: true });
});
