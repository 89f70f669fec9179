/*
 * Finds the Windows programs and libraries that agents and document tools need, by looking at
 * names and files without running anything. validateGitBashPath judges one path and
 * findFirstUsableGitBashPath applies it to a list, while the shipped Git and the Visual C++
 * runtime have their own lookups. A missing file is reported in the result, not thrown.
 */
import { existsSync } from 'node:fs';
import { join, resolve, win32 } from 'node:path';
import { appSettings } from '@orvik/shared/config/app-settings';
import { statOrUndefined } from '@orvik/shared/utils/files';

export type GitBashValidation = { valid: true; path: string } | { valid: false; error: string };

/** A Git for Windows that ships with the application. All paths are absolute. */
export interface BundledPortableGit {
  root: string;
  bashPath: string;
  gitPath: string;
  cmdDir: string;
  binDir: string;
}

export interface VCRedistCheck {
  installed: boolean;
  message: string;
  /** Only when the runtime is missing. */
  downloadUrl?: string | undefined;
}

/** Whether a path that the user names leads to the shell in which agents run their commands. */
export function validateGitBashPath(path: string): GitBashValidation {
  const trimmed = path.trim();
  // The name has to start the path or follow a separator, so notbash.exe fails while a bare
  // bash.exe passes.
  if (!/(^|[\\/])bash\.exe$/i.test(trimmed)) return { valid: false, error: 'Path must point to bash.exe' };
  const stats = statOrUndefined(trimmed);
  if (!stats) return { valid: false, error: 'File does not exist at the specified path' };
  return stats.isFile() ? { valid: true, path: trimmed } : { valid: false, error: 'Path must point to a file' };
}

/**
 * The order of the candidates is their priority. An undefined one becomes an empty path, fails the
 * name check and is passed over.
 */
export function findFirstUsableGitBashPath(candidates: readonly (string | undefined)[]): string | null {
  for (const candidate of candidates) {
    const check = validateGitBashPath(candidate ?? '');
    if (check.valid) return check.path;
  }
  return null;
}

export function resolveBundledPortableGit(candidateRoots: readonly (string | undefined)[]): BundledPortableGit | null {
  for (const candidate of candidateRoots) {
    // An empty root would resolve to the current directory.
    if (!candidate) continue;
    const root = resolve(candidate);
    const cmdDir = join(root, 'cmd');
    const binDir = join(root, 'bin');
    const git = { root, bashPath: join(binDir, 'bash.exe'), gitPath: join(cmdDir, 'git.exe'), cmdDir, binDir };
    // A root with just one of the two programs is passed over, and the search goes on with the
    // next.
    if (statOrUndefined(git.bashPath)?.isFile() && statOrUndefined(git.gitPath)?.isFile()) return git;
  }
  return null;
}

export function checkVCRedistInstalled(
  host: Pick<NodeJS.Process, 'platform' | 'arch' | 'env'> = process,
): VCRedistCheck {
  if (host.platform !== 'win32') return { installed: true, message: 'Not applicable on this platform' };
  // Either folder is enough. An unset or empty SystemRoot falls back to C:\Windows.
  const found = ['System32', 'SysWOW64']
    .map((folder) => join(host.env.SystemRoot || win32.join('C:', 'Windows'), folder, 'vcruntime140.dll'))
    .find((path) => existsSync(path));
  if (found) return { installed: true, message: `Found vcruntime140.dll at ${found}` };
  // Any architecture other than arm64 gets the x64 installer.
  const downloadUrl = appSettings.vcRedistInstallers[host.arch === 'arm64' ? 'arm64' : 'x64'];
  return {
    installed: false,
    message: `Microsoft Visual C++ Redistributable is not installed. Document conversion tools (PDF, PPTX, DOCX, XLSX) will not work correctly. Please install it from: ${downloadUrl}`,
    downloadUrl,
  };
}
