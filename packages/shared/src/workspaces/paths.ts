/*
 * Computes where workspaces and their subfolders lie. The default root is fixed from `CONFIG_DIR`
 * when the module loads, so changing the environment afterwards does not move it, while the legacy
 * root depends on the home folder alone. Code that needs a folder to exist, such as
 * `createWorkspaceAtPath`, creates it.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { assertQuenlowManagedPath, CONFIG_DIR, joinQuenlowManagedPath } from '../config/paths.ts';

/** Where workspaces lie unless the user chose another place. */
export const DEFAULT_WORKSPACES_DIR = join(CONFIG_DIR, 'workspaces');

/** Where they lay before the configuration folder could be moved. */
export const LEGACY_WORKSPACES_DIR = join(homedir(), '.orvik-agent', 'workspaces');

/** @contract */
export function getDefaultWorkspacesDir(): string {
  return DEFAULT_WORKSPACES_DIR;
}

export function getWorkspacePath(workspaceId: string): string {
  return joinQuenlowManagedPath(DEFAULT_WORKSPACES_DIR, workspaceId);
}

export function getWorkspaceSourcesPath(workspaceRootPath: string): string {
  return workspaceFolder(workspaceRootPath, 'sources');
}

export function getWorkspaceSessionsPath(workspaceRootPath: string): string {
  return workspaceFolder(workspaceRootPath, 'sessions');
}

export function getWorkspaceSkillsPath(workspaceRootPath: string): string {
  return workspaceFolder(workspaceRootPath, 'skills');
}

export function getWorkspaceProjectsPath(workspaceRootPath: string): string {
  return workspaceFolder(workspaceRootPath, 'projects');
}

function workspaceFolder(workspaceRootPath: string, name: string): string {
  // The root goes through the check before a name is appended, for all four getters that come
  // through here.
  assertQuenlowManagedPath(workspaceRootPath);
  return joinQuenlowManagedPath(workspaceRootPath, name);
}
