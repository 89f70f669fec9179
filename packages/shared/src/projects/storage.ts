import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { expandPath, toPortablePath } from '../utils/paths.ts';
import { isRecord } from '../utils/records.ts';
import { generateUniqueSlug, isSafeSlugSegment } from '../utils/slug.ts';
import {
  assertQuenlowWorkingDirectoryAllowed,
  assertQuenlowWorkingDirectoryConfigured,
} from '../workspaces/external-working-directory.ts';
import { getWorkspaceProjectsPath } from '../workspaces/paths.ts';
import { ensureProjectAssetsDir, getProjectAssetsPath, getProjectPath } from './paths.ts';
import type { LoadedProject, ProjectConfig, ProjectInput } from './types.ts';

/** Null when the record is missing or cannot be used. */
export function loadProjectConfig(workspaceRootPath: string, slug: string): ProjectConfig | null {
  const file = configFile(workspaceRootPath, slug);
  if (!existsSync(file)) return null;
  try {
    const config = readJsonFileSync(file);
    if (!isProjectConfig(config)) throw new Error('Not a project record');
    if (!config.workingDirectory) return config;
    const workingDirectory = expandPath(config.workingDirectory);
    assertQuenlowWorkingDirectoryConfigured(workspaceRootPath, workingDirectory);
    return { ...config, workingDirectory };
  } catch (error) {
    debug('[loadProjectConfig] Failed to read project config:', slug, error);
    return null;
  }
}

export function saveProjectConfig(workspaceRootPath: string, config: ProjectConfig): void {
  const file = configFile(workspaceRootPath, config.slug);
  const stored: ProjectConfig = { ...config, updatedAt: Date.now() };
  if (config.workingDirectory) {
    stored.workingDirectory = toPortablePath(
      assertQuenlowWorkingDirectoryAllowed(workspaceRootPath, expandPath(config.workingDirectory)),
    );
  }
  mkdirSync(getProjectPath(workspaceRootPath, config.slug), { recursive: true });
  atomicWriteFileSync(file, JSON.stringify(stored, null, 2));
}

export function projectExists(workspaceRootPath: string, slug: string): boolean {
  return existsSync(configFile(workspaceRootPath, slug));
}

export function loadProject(workspaceRootPath: string, slug: string): LoadedProject | null {
  const config = loadProjectConfig(workspaceRootPath, slug);
  return (
    config && {
      config,
      folderPath: getProjectPath(workspaceRootPath, slug),
      assetsPath: getProjectAssetsPath(workspaceRootPath, slug),
      workspaceRootPath,
      workspaceId: basename(resolve(workspaceRootPath)),
    }
  );
}

export function loadProjectById(workspaceRootPath: string, projectId: string): LoadedProject | null {
  return loadWorkspaceProjects(workspaceRootPath).find((project) => project.config.id === projectId) ?? null;
}

/** Leaves out what is no project. */
export function loadWorkspaceProjects(workspaceRootPath: string): LoadedProject[] {
  return projectFolders(workspaceRootPath)
    .filter(isSafeSlugSegment)
    .flatMap((slug) => loadProject(workspaceRootPath, slug) ?? []);
}

export function createProject(workspaceRootPath: string, input: ProjectInput): ProjectConfig {
  const { name, description, workingDirectory, details, colorTheme } = input;
  const now = Date.now();
  const config: ProjectConfig = {
    id: `proj_${randomUUID().slice(0, 8)}`,
    slug: generateProjectSlug(workspaceRootPath, name),
    name,
    description,
    workingDirectory,
    details,
    colorTheme,
    createdAt: now,
    updatedAt: now,
  };
  saveProjectConfig(workspaceRootPath, config);
  ensureProjectAssetsDir(workspaceRootPath, config.slug);
  return config;
}

export function updateProject(workspaceRootPath: string, slug: string, patch: Partial<ProjectConfig>): ProjectConfig {
  const stored = loadProjectConfig(workspaceRootPath, slug);
  if (!stored) throw new Error(`Project not found: ${slug}`);
  const { id, createdAt } = stored;
  const config: ProjectConfig = { ...stored, ...patch, id, slug, createdAt, updatedAt: Date.now() };
  saveProjectConfig(workspaceRootPath, config);
  return config;
}

/** Deletes the project with its memory and assets. Sessions are set free by `unbindProjectFromSessions`. */
export function deleteProject(workspaceRootPath: string, slug: string): void {
  rmSync(getProjectPath(workspaceRootPath, slug), { recursive: true, force: true });
}

export function generateProjectSlug(workspaceRootPath: string, name: string): string {
  return generateUniqueSlug(name, new Set(projectFolders(workspaceRootPath)), 'project');
}

function configFile(workspaceRootPath: string, slug: string): string {
  return joinQuenlowManagedPath(getProjectPath(workspaceRootPath, slug), 'config.json');
}

function projectFolders(workspaceRootPath: string): string[] {
  const folder = getWorkspaceProjectsPath(workspaceRootPath);
  const entries = existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [];
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

function isProjectConfig(value: unknown): value is ProjectConfig {
  return isRecord(value);
}
