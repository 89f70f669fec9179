/*
 * Builds the paths of a project's folder, assets and notes. All of them start from
 * `getProjectPath`, so the slug is checked before anything is joined or created.
 */
import { mkdirSync } from 'node:fs';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { assertSafeSlugSegment } from '../utils/slug.ts';
import { getWorkspaceProjectsPath } from '../workspaces/paths.ts';

/** The project's folder. Like every path here, only for a slug that is safe in a path. */
export function getProjectPath(workspaceRootPath: string, slug: string): string {
  assertSafeSlugSegment(slug, 'project');
  return joinQuenlowManagedPath(getWorkspaceProjectsPath(workspaceRootPath), slug);
}

export function getProjectAssetsPath(workspaceRootPath: string, slug: string): string {
  return joinQuenlowManagedPath(getProjectPath(workspaceRootPath, slug), 'assets');
}

export function getProjectMemoryPath(workspaceRootPath: string, slug: string): string {
  return joinQuenlowManagedPath(getProjectPath(workspaceRootPath, slug), 'MEMORY.md');
}

/**
 * The one function here that writes to the disk. It also creates missing parents, even for a slug
 * without a project, and accepts a folder that already exists.
 */
export function ensureProjectAssetsDir(workspaceRootPath: string, slug: string): string {
  const folder = getProjectAssetsPath(workspaceRootPath, slug);
  mkdirSync(folder, { recursive: true });
  return folder;
}
