import { readdir } from 'node:fs/promises';
import { join, relative, resolve } from 'node:path';
import { debug } from '../utils/debug.ts';
import { messageOf } from '../utils/errors.ts';
import { normalizePath } from '../utils/paths.ts';
import { withTimeLimit } from '../utils/waiting.ts';
import { findGitRepositoryRoot } from './git-context.ts';
import { escapePromptXmlAttr, sanitizePromptLine } from './sanitize.ts';

const CONTEXT_FILE_CACHE_TTL = 5 * 60 * 1000;
const MAX_CONTEXT_FILES = 30;
/** A home folder or a network drive can't be walked to its end while a turn waits. */
const SEARCH_TIME_MS = 1500;
/** Keeps a wide tree from taking every file thread of the process. */
const FOLDERS_AT_ONCE = 32;

const CONTEXT_FILE_NAME = /^(?:agents|claude)\.md$/i;
const EXCLUDED_DIRECTORIES = new Set([
  'node_modules',
  '.git',
  'dist',
  'build',
  '.next',
  'coverage',
  'vendor',
  '.cache',
  '.turbo',
  'out',
  '.output',
]);

interface CachedSearch {
  startedAt: number;
  files: Promise<string[]>;
}

const searches = new Map<string, CachedSearch>();

/** The list of instruction files that concern a working directory, for the system prompt; "" without any. */
export async function getProjectContextFilesPrompt(workingDirectory: string | undefined): Promise<string> {
  if (!workingDirectory) return '';
  const { contextRoot, contextFiles } = await findRelevantProjectContextFiles(workingDirectory);
  if (contextFiles.length === 0) return '';
  const lines = contextFiles.map((file) => {
    const path = sanitizePromptLine(file, ['project_context_files']);
    return path.includes('/') ? `- ${path}` : `- ${path} (root)`;
  });
  const directory = escapePromptXmlAttr(workingDirectory);
  return `
<project_context_files working_directory="${directory}" context_root="${escapePromptXmlAttr(contextRoot)}">
${lines.join('\n')}
</project_context_files>`;
}

/** Makes the next prompt look again; without a directory, everywhere. */
export function invalidateContextFileCache(directory?: string): void {
  if (directory === undefined) {
    searches.clear();
    debug('[contextFileCache] Cleared all cached entries');
  } else {
    searches.delete(directory);
    debug('[contextFileCache] Invalidated cache for', directory);
  }
}

/** In a repository, the files on the way to the working directory and below it; the paths are relative to its root. */
async function findRelevantProjectContextFiles(
  workingDirectory: string,
): Promise<{ contextRoot: string; contextFiles: string[] }> {
  const selected = resolve(workingDirectory);
  const contextRoot = (await findGitRepositoryRoot(selected)) ?? selected;
  const files = await findAllProjectContextFiles(contextRoot);
  const selectedPath = normalizePath(relative(contextRoot, selected));
  if (selectedPath === '') return { contextRoot, contextFiles: files };

  const relevant = files.filter((file) => {
    const folder = file.slice(0, Math.max(file.lastIndexOf('/'), 0));
    return folder === '' || `${selectedPath}/`.startsWith(`${folder}/`) || folder.startsWith(`${selectedPath}/`);
  });
  return { contextRoot, contextFiles: relevant.length > 0 ? relevant : files.slice(0, 1) };
}

/** The shallowest instruction files below a directory. */
async function findAllProjectContextFiles(directory: string): Promise<string[]> {
  const cached = searches.get(directory);
  if (cached && Date.now() - cached.startedAt < CONTEXT_FILE_CACHE_TTL) {
    const files = await cached.files;
    debug('[findAllProjectContextFiles] Cache hit for', directory, files.length);
    return files;
  }
  const search: CachedSearch = {
    startedAt: Date.now(),
    files: searchContextFiles(directory).catch((error: unknown) => {
      debug('[findAllProjectContextFiles] Error searching directory:', messageOf(error));
      if (searches.get(directory) === search) searches.delete(directory);
      return [];
    }),
  };
  searches.set(directory, search);
  return search.files;
}

async function searchContextFiles(directory: string): Promise<string[]> {
  const search = { found: [] as string[], timeIsUp: false };
  await withTimeLimit(SEARCH_TIME_MS, walkLevels(directory, search), () => {
    search.timeIsUp = true;
  });
  const files = search.found.slice(0, MAX_CONTEXT_FILES);
  debug('[findAllProjectContextFiles] Found', search.found.length, 'returned', files.length);
  return files;
}

/** Adds whole levels only, so that a search cut short still gives the same list the next time. */
async function walkLevels(root: string, search: { found: string[]; timeIsUp: boolean }): Promise<void> {
  let level = [''];
  while (level.length > 0 && search.found.length < MAX_CONTEXT_FILES) {
    const files: string[] = [];
    const folders: string[] = [];
    for (let start = 0; start < level.length; start += FOLDERS_AT_ONCE) {
      const batch = level.slice(start, start + FOLDERS_AT_ONCE);
      const listings = await Promise.all(batch.map((folder) => listFolder(root, folder)));
      if (search.timeIsUp) return;
      for (const listing of listings) {
        files.push(...listing.files);
        folders.push(...listing.folders);
      }
    }
    search.found.push(...files.sort((a, b) => a.localeCompare(b)));
    level = folders;
  }
}

async function listFolder(root: string, folder: string): Promise<{ files: string[]; folders: string[] }> {
  const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((error: unknown) => {
    if (folder === '') throw error;
    return [];
  });
  const pathOf = (name: string) => (folder ? `${folder}/${name}` : name);
  return {
    files: entries
      .filter((entry) => !entry.isDirectory() && CONTEXT_FILE_NAME.test(entry.name))
      .map((entry) => pathOf(entry.name)),
    // A symbolic link is no directory here: it may lead out of the project or in a circle.
    folders: entries
      .filter((entry) => entry.isDirectory() && isSearched(entry.name))
      .map((entry) => pathOf(entry.name)),
  };
}

function isSearched(folderName: string): boolean {
  return !folderName.startsWith('.') && !EXCLUDED_DIRECTORIES.has(folderName);
}
