/*
 * Lists, stores and deletes the files in a project's assets folder. No index is kept: names, sizes
 * and times are read from the disk at every call. Uploading and deleting clean the given name with
 * the same function, so both arrive at the same file unless the upload had to add a number.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, parse } from 'node:path';
import { assertQuenlowManagedPath, joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from '../utils/debug.ts';
import { getMimeType, statOrUndefined } from '../utils/files.ts';
import { ensureProjectAssetsDir, getProjectAssetsPath } from './paths.ts';
import { projectExists } from './storage.ts';
import type { ProjectAsset } from './types.ts';

/** The content comes from the first of the three that is given. */
export interface AssetUpload {
  filename: string;
  base64?: string | undefined;
  text?: string | undefined;
  /** A file to copy. */
  sourcePath?: string | undefined;
}

const MAX_FILENAME_LENGTH = 255;

/** Newest first. */
export function listProjectAssets(workspaceRootPath: string, slug: string): ProjectAsset[] {
  // Creates the folder when it is missing, so a project without assets gives an empty list instead
  // of an error.
  const folder = ensureProjectAssetsDir(workspaceRootPath, slug);
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile())
    .flatMap((entry) => {
      try {
        return [describeAsset(joinQuenlowManagedPath(folder, entry.name))];
      } catch (error) {
        debug('[listProjectAssets] Failed to stat asset:', entry.name, error);
        return [];
      }
    })
    .sort((a, b) => b.uploadedAt - a.uploadedAt);
}

/** Never replaces a file: the asset may get another name than the given one. */
export function uploadProjectAsset(workspaceRootPath: string, slug: string, upload: AssetUpload): ProjectAsset {
  // Has to come first, since the next line would create folders for an unknown slug.
  if (!projectExists(workspaceRootPath, slug)) throw new Error(`Project not found: ${slug}`);
  const folder = ensureProjectAssetsDir(workspaceRootPath, slug);
  const path = resolveUniqueAssetPath(folder, sanitizeAssetFilename(upload.filename));
  // `wx` makes the write fail if the name was taken after it was chosen. The content is read
  // before the file is opened, so a failed read leaves no empty file.
  writeFileSync(path, readContent(upload), { flag: 'wx' });
  return describeAsset(path);
}

export function deleteProjectAsset(workspaceRootPath: string, slug: string, filename: string): void {
  const safeName = sanitizeAssetFilename(filename);
  const path = joinQuenlowManagedPath(getProjectAssetsPath(workspaceRootPath, slug), safeName);
  if (!existsSync(path)) return;
  if (basename(path) !== safeName) throw new Error(`Refusing to delete asset outside assets directory: ${filename}`);
  try {
    rmSync(path);
  } catch (error) {
    debug('[deleteProjectAsset] Failed to delete asset:', error);
    throw error;
  }
}

/** A name that stays in its folder and is not hidden. */
export function sanitizeAssetFilename(name: string): string {
  // Control characters go before the leading dots, or a dot behind one would survive. For `..`
  // nothing is left, and a random name takes its place.
  const safeName = name
    .replace(/^.*[/\\]/s, '')
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/^\.+/, '');
  return safeName.slice(0, MAX_FILENAME_LENGTH) || `asset_${randomUUID().slice(0, 8)}`;
}

export function resolveUniqueAssetPath(folder: string, filename: string): string {
  // Only the last extension is split off: a second `a.tar.gz` becomes `a.tar-2.gz`, a third
  // `a.tar-3.gz`.
  const { name, ext } = parse(filename);
  let path = joinQuenlowManagedPath(folder, filename);
  for (let number = 2; existsSync(path); number++) path = joinQuenlowManagedPath(folder, `${name}-${number}${ext}`);
  return path;
}

function readContent({ base64, text, sourcePath }: AssetUpload): string | Uint8Array {
  // Compared with undefined, so an empty string still counts as content and gives an empty file.
  if (base64 !== undefined) return Buffer.from(base64, 'base64');
  if (text !== undefined) return text;
  if (!sourcePath) throw new Error('uploadProjectAsset requires one of: base64, text, sourcePath');
  assertQuenlowManagedPath(sourcePath);
  // Reading a pipe would hold up the server for ever.
  if (!statOrUndefined(sourcePath)?.isFile()) throw new Error(`Source file does not exist: ${sourcePath}`);
  return readFileSync(sourcePath);
}

function describeAsset(path: string): ProjectAsset {
  // The modification time serves as the upload time, so a later edit moves the asset up the list.
  const { size, mtimeMs } = statSync(path);
  return {
    filename: basename(path),
    sizeBytes: size,
    mimeType: getMimeType(path),
    uploadedAt: mtimeMs,
    absolutePath: path,
  };
}
