/*
 * Validates a received bundle as a whole and then installs its sources, skills and automations, in
 * that order. Each kind reports into its own bucket of imported, skipped, failed and warnings, so
 * one bad source does not stop the next. Sources and skills share `installFolder`, which builds a
 * folder under a temporary name and lets a callback fill and check it before it is moved into
 * place. Automations live in one file and are merged elsewhere.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { assertQuenlowManagedPath, joinQuenlowManagedPath } from '../config/paths.ts';
import { restoreFiles } from '../utils/bundle-files.ts';
import { messageOf } from '../utils/errors.ts';
import { getWorkspaceSkillsPath, getWorkspaceSourcesPath } from '../workspaces/paths.ts';
import { importAutomations } from './import-automations.ts';
import type {
  ImportBucketResult,
  ResourceImportMode,
  ResourceImportResult,
  ResourceKinds,
  SkillEntry,
  SourceEntry,
} from './types.ts';
import { isValidResourceBundle, validateResourceBundle } from './validate.ts';

export interface ResourceImportFunctions extends ResourceKinds {
  /** `workspaceId` is the name of the workspace's folder. */
  clearSourceCredentials(workspaceId: string, slug: string): Promise<void>;
}

/**
 * Installs a received bundle. Never rejects: every problem stands in the result, and each resource is either replaced
 * whole or left as it was.
 */
export async function importResources(
  workspaceRootPath: string,
  bundle: unknown,
  mode: ResourceImportMode,
  functions: ResourceImportFunctions,
): Promise<ResourceImportResult> {
  assertQuenlowManagedPath(workspaceRootPath);
  const result = { sources: emptyResult(), skills: emptyResult(), automations: emptyResult() };
  const { errors } = validateResourceBundle(bundle, functions);
  if (!isValidResourceBundle(bundle, errors)) {
    const failure = { id: '*', error: `Invalid bundle: ${errors.join('; ')}` };
    // Nothing has been written at this point. The id `*` stands for the whole bundle, and the
    // failure is put in all three buckets, whichever kind caused it.
    for (const bucket of Object.values(result)) bucket.failed.push(failure);
    return result;
  }
  const { sources = [], skills = [], automations = [] } = bundle.resources;
  // One after another, so the entries of the result keep the order of the bundle.
  for (const entry of sources) await importSource(workspaceRootPath, entry, mode, functions, result.sources);
  for (const entry of skills) importSkill(workspaceRootPath, entry, mode, result.skills);
  if (automations.length > 0) importAutomations(workspaceRootPath, automations, mode, functions, result.automations);
  return result;
}

async function importSource(
  workspaceRootPath: string,
  entry: SourceEntry,
  mode: ResourceImportMode,
  functions: ResourceImportFunctions,
  result: ImportBucketResult,
): Promise<void> {
  const { slug, config, files } = entry;
  const outcome = installFolder(getWorkspaceSourcesPath(workspaceRootPath), slug, mode, result, (folder) => {
    restoreFiles(folder, files);
    // Last, so that none of the files can stand in for the checked record.
    writeFileSync(joinQuenlowManagedPath(folder, 'config.json'), JSON.stringify(config, null, 2));
    // Runs while the folder is still temporary: throwing here discards it and leaves an existing
    // source untouched.
    const { valid, errors } = functions.validateSourceConfig(config);
    if (valid) return;
    throw new Error(`Invalid source config: ${errors.map(({ path, message }) => `${path}: ${message}`).join(', ')}`);
  });
  // Credentials stored for the old source must not carry over to a new config under the same slug.
  // An added source has no predecessor, and a skipped or failed one keeps what it had.
  if (outcome !== 'replaced') return;
  try {
    // `resolve` comes first so that a relative path such as `.` still yields the folder's name.
    await functions.clearSourceCredentials(basename(resolve(workspaceRootPath)), slug);
  } catch (error) {
    // Only a warning, because the new folder is already in place.
    result.warnings.push(`Source '${slug}': failed to clear credentials: ${messageOf(error)}`);
  }
}

function importSkill(
  workspaceRootPath: string,
  { slug, files }: SkillEntry,
  mode: ResourceImportMode,
  result: ImportBucketResult,
): void {
  installFolder(getWorkspaceSkillsPath(workspaceRootPath), slug, mode, result, (folder) => {
    restoreFiles(folder, files);
    if (!existsSync(joinQuenlowManagedPath(folder, 'SKILL.md'))) throw new Error('SKILL.md missing after restore');
  });
}

/** Fills a folder beside its final place and moves it there. */
function installFolder(
  root: string,
  slug: string,
  mode: ResourceImportMode,
  result: ImportBucketResult,
  fill: (folder: string) => void,
): 'added' | 'replaced' | 'none' {
  // Lies in the same root as the target, so the move is a rename between neighbours and not a
  // copy. The leading dot keeps a leftover out of an export of all folders.
  const temporary = joinQuenlowManagedPath(root, `.tmp-${randomUUID().slice(0, 8)}`);
  try {
    const target = joinQuenlowManagedPath(root, slug);
    const replaces = existsSync(target);
    if (replaces && mode === 'skip') {
      result.skipped.push(slug);
      return 'none';
    }
    // Also creates the root when the workspace has no folder of this kind yet.
    mkdirSync(temporary, { recursive: true });
    fill(temporary);
    if (replaces) replaceFolder(temporary, target);
    else renameSync(temporary, target);
    result.imported.push(slug);
    return replaces ? 'replaced' : 'added';
  } catch (error) {
    result.failed.push({ id: slug, error: messageOf(error) });
    return 'none';
  } finally {
    // After a successful move nothing is left under this name, which `force` tolerates; after a
    // failure it removes the half-filled folder.
    rmSync(temporary, { recursive: true, force: true });
  }
}

/** The old folder is deleted only when the new one is in its place, and comes back when that fails. */
function replaceFolder(temporary: string, target: string): void {
  const old = `${temporary}-old`;
  // The old folder has to make way first, since a directory cannot be renamed onto one that has
  // content.
  renameSync(target, old);
  try {
    renameSync(temporary, target);
  } catch (error) {
    // Puts the old folder back, then passes the error on so that `installFolder` records the slug
    // as failed.
    renameSync(old, target);
    throw error;
  }
  rmSync(old, { recursive: true, force: true });
}

/**
 * Builds new arrays on each call, because the buckets are filled in place and must not share them.
 */
function emptyResult(): ImportBucketResult {
  return { imported: [], skipped: [], failed: [], warnings: [] };
}
