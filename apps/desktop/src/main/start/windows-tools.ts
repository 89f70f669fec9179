/*
 * Writes what it finds into the given env, which child processes can then inherit: the bundled
 * Git, the bash to use, and whether the Visual C++ runtime is missing. The bundled Git comes first
 * because its bash is a candidate in the choice that follows.
 */
import { delimiter, join } from 'node:path';
import {
  checkVCRedistInstalled,
  findFirstUsableGitBashPath,
  resolveBundledPortableGit,
} from '@orvik/server-core/services/windows';
import { APP_ROOT } from '@orvik/shared/config/paths';
import { clearGitBashPath, getGitBashPath } from '@orvik/shared/config/storage';
import { mainLog } from '../logger.ts';

/** On Windows, finds the shell in which agents run their commands, and what the document tools lack. */
export function prepareWindowsTools(env: NodeJS.ProcessEnv = process.env): void {
  const git = resolveBundledPortableGit([
    env.QUENLOW_PORTABLE_GIT_DIR,
    join(APP_ROOT, 'apps/desktop/vendor/portable-git'),
    join(APP_ROOT, 'vendor/portable-git'),
  ]);
  if (git) {
    env.QUENLOW_BUNDLED_GIT_ROOT = git.root;
    env.QUENLOW_BUNDLED_GIT_BASH_PATH = git.bashPath;
    env.QUENLOW_BUNDLED_GIT_PATH = git.gitPath;
    // In front of the existing PATH, so the bundled programs are found before installed ones of
    // the same name.
    env.PATH = [git.cmdDir, git.binDir, env.PATH].join(delimiter);
  }
  chooseGitBash(env);

  const runtime = checkVCRedistInstalled();
  if (runtime.installed) return;
  mainLog.warn('[vcredist]', runtime.message);
  env.ORVIK_VCREDIST_MISSING = '1';
  if (runtime.downloadUrl) env.ORVIK_VCREDIST_URL = runtime.downloadUrl;
}

function chooseGitBash(env: NodeJS.ProcessEnv): void {
  // Order decides: the path already named in env, then the bundled one, and the stored setting
  // only when neither is usable.
  const given = findFirstUsableGitBashPath([env.CLAUDE_CODE_GIT_BASH_PATH, env.QUENLOW_BUNDLED_GIT_BASH_PATH]);
  const stored = getGitBashPath();
  const usable = given ?? findFirstUsableGitBashPath([stored]);
  if (usable) {
    env.CLAUDE_CODE_GIT_BASH_PATH = usable;
    return;
  }
  // Reached when no candidate works. A dead path must not be passed on to agents, nor be tried
  // again at the next start.
  delete env.CLAUDE_CODE_GIT_BASH_PATH;
  if (!stored) return;
  clearGitBashPath();
  mainLog.warn(`Cleared invalid persisted Git Bash path: ${stored}`);
}
