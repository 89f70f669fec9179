import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { DirectoryListing, FileSearchResult } from '@orvik/shared/protocol/areas/files';
import { expandPath } from '@orvik/shared/utils/paths';
import { validatePathFormat } from '../utils/paths.ts';

const MAX_RESULTS = 50;
const MAX_ENTRIES = 500;

/** What programs put there, and nobody looks for. */
const SKIPPED = new Set('node_modules dist build __pycache__ vendor coverage out'.split(' '));

/** Files and folders whose name or relative path holds the text, those near the top first found. Never fails. */
export async function searchFiles(basePath: string, query: string): Promise<FileSearchResult[]> {
  const wanted = query.toLowerCase();
  const results: FileSearchResult[] = [];
  let level = [''];
  while (level.length > 0 && results.length < MAX_RESULTS) {
    const searched = await Promise.all(level.map((folder) => searchFolder(basePath, folder, wanted)));
    const matching = searched.flatMap((folder) => folder.matching).slice(0, MAX_RESULTS - results.length);
    results.push(...matching.map((entry) => ({ ...entry, path: join(basePath, entry.relativePath) })));
    level = searched.flatMap(({ folders }) => folders);
  }
  return results.sort((a, b) => a.type.localeCompare(b.type) || a.name.length - b.name.length);
}

interface SearchedFolder {
  matching: Omit<FileSearchResult, 'path'>[];
  /** Relative paths of those in it. */
  folders: string[];
}

/** Each folder by itself, as soon as it is read: thousands of them in one go would hold up the server. */
async function searchFolder(basePath: string, folder: string, wanted: string): Promise<SearchedFolder> {
  const matching: SearchedFolder['matching'] = [];
  const folders: string[] = [];
  for (const entry of await listEntries(join(basePath, folder))) {
    const { name } = entry;
    if (name.startsWith('.') || SKIPPED.has(name)) continue;
    const relativePath = folder ? `${folder}/${name}` : name;
    // A link is a file here: it may lead out of the folder or in a circle.
    const type = entry.isDirectory() ? 'directory' : 'file';
    if (type === 'directory') folders.push(relativePath);
    if (relativePath.toLowerCase().includes(wanted)) matching.push({ name, type, relativePath });
  }
  return { matching, folders };
}

async function listEntries(path: string): Promise<Dirent[]> {
  try {
    return await readdir(path, { withFileTypes: true });
  } catch {
    return [];
  }
}

/** The folders in a folder of this machine, for choosing one. */
export async function listDirectory(path: string): Promise<DirectoryListing> {
  const expanded = /^~(\/|$)/.test(path) ? expandPath(path) : path.trim();
  const format = validatePathFormat(expanded);
  if (!format.valid) throw new Error(format.reason);
  const currentPath = resolve(expanded);
  const found = await Promise.all(
    (await readdir(currentPath, { withFileTypes: true })).map(async (entry) => {
      const folder = { name: entry.name, path: join(currentPath, entry.name), isSymlink: entry.isSymbolicLink() };
      return entry.isDirectory() || (folder.isSymlink && (await isDirectory(folder.path))) ? [folder] : [];
    }),
  );
  const entries = found.flat().sort((a, b) => a.name.localeCompare(b.name, undefined, { sensitivity: 'base' }));
  const breadcrumbs = listBreadcrumbs(currentPath);
  return {
    currentPath,
    parentPath: breadcrumbs.at(-2)?.path ?? null,
    breadcrumbs,
    platform: process.platform,
    truncated: entries.length > MAX_ENTRIES,
    totalEntries: entries.length,
    entries: entries.slice(0, MAX_ENTRIES),
  };
}

async function isDirectory(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isDirectory() ?? false;
}

/** From the root of the file system down. */
function listBreadcrumbs(path: string): { name: string; path: string }[] {
  const parent = dirname(path);
  return parent === path ? [{ name: path, path }] : [...listBreadcrumbs(parent), { name: basename(path), path }];
}
