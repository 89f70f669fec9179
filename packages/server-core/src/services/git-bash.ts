import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { clearGitBashPath, getGitBashPath, setGitBashPath } from '@orvik/shared/config/storage';
import type { GitBashCheck } from '@orvik/shared/protocol/areas/desktop';
import { findFirstUsableGitBashPath } from './windows.ts';

const LOOKUP_TIMEOUT_MS = 5000;

/** Agents that start afterwards read the path from their environment. */
const PATH_VARIABLE = 'CLAUDE_CODE_GIT_BASH_PATH';

/** Keeps the path for agents of this run and of later ones. */
export function useGitBash(path: string): void {
  process.env[PATH_VARIABLE] = path;
  setGitBashPath(path);
}

/** The shell for agents on Windows: the one in use, the user's choice, or one that is installed. */
export async function findGitBash(platform: NodeJS.Platform = process.platform): Promise<GitBashCheck> {
  if (platform !== 'win32') return { found: true, path: null, platform };
  const path =
    findFirstUsableGitBashPath([process.env[PATH_VARIABLE], process.env.QUENLOW_BUNDLED_GIT_BASH_PATH]) ??
    findFirstUsableGitBashPath([getGitBashPath()]) ??
    findFirstUsableGitBashPath(usualPlaces()) ??
    findFirstUsableGitBashPath([await lookUp()]);
  if (path) {
    useGitBash(path);
  } else {
    delete process.env[PATH_VARIABLE];
    clearGitBashPath();
  }
  return { found: path !== null, path, platform };
}

function usualPlaces(): string[] {
  const { LOCALAPPDATA, PROGRAMFILES } = process.env;
  return [
    'C:\\Program Files\\Git\\bin\\bash.exe',
    'C:\\Program Files (x86)\\Git\\bin\\bash.exe',
    ...(LOCALAPPDATA ? [win32.join(LOCALAPPDATA, 'Programs\\Git\\bin\\bash.exe')] : []),
    ...(PROGRAMFILES ? [win32.join(PROGRAMFILES, 'Git\\bin\\bash.exe')] : []),
  ];
}

/** Windows has a bash.exe of its own, which runs another system: only Git's counts. */
async function lookUp(): Promise<string | undefined> {
  try {
    const { stdout } = await promisify(execFile)('where', ['bash'], { timeout: LOOKUP_TIMEOUT_MS, windowsHide: true });
    const [first = ''] = stdout.split('\n');
    return /git/i.test(first) ? first : undefined;
  } catch {
    return undefined;
  }
}
