/*
 * Checks permission rules at three levels: the application's defaults, a workspace and each of its
 * sources. The functions for files differ in path and reported name and share
 * validatePermissionsFile, which passes the text on to validatePermissionsContent. A missing file
 * is only a warning there.
 */
import { existsSync, readFileSync } from 'node:fs';
import {
  getDefaultPermissionsPath,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
} from '../../agent/permissions-config.ts';
import { PermissionsConfigSchema, validatePermissionsConfig } from '../../agent/permissions-types.ts';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';
import type { ValidationResult } from '../validation-types.ts';
import { errorIssue, listFolders, mergeReports, validateFile, validateJson, warningIssue } from './report.ts';

export function validatePermissionsContent(text: string, file = 'permissions.json'): ValidationResult {
  // The text before the first colon becomes the path of the issue: 'a.b: bad' is reported at 'a.b'
  // with the full text as its message. Without a colon the whole text serves as both.
  return validateJson(text, file, PermissionsConfigSchema, (config) =>
    validatePermissionsConfig(config).map((problem) => errorIssue(file, problem.split(':', 1)[0] ?? problem, problem)),
  );
}

/** @contract */
export function isValidPermissionsFile(path: string): boolean {
  // A failed read gives false, so a missing file is not valid here, whereas the functions below
  // report it with a warning and stay valid.
  try {
    return validatePermissionsContent(readFileSync(path, 'utf8')).valid;
  } catch {
    return false;
  }
}

/** @contract */
export function validateDefaultPermissions(): ValidationResult {
  return validatePermissionsFile(getDefaultPermissionsPath(), 'permissions/default.json');
}

/** @contract */
export function validateWorkspacePermissions(workspaceRootPath: string): ValidationResult {
  return validatePermissionsFile(getWorkspacePermissionsPath(workspaceRootPath), 'permissions.json');
}

/** @contract */
export function validateSourcePermissions(workspaceRootPath: string, sourceSlug: string): ValidationResult {
  const path = getSourcePermissionsPath(workspaceRootPath, sourceSlug);
  return validatePermissionsFile(path, `sources/${sourceSlug}/permissions.json`);
}

/** The application's rules, then the workspace's, then those of each of its sources. */
export function validateAllPermissions(workspaceRootPath: string): ValidationResult {
  const sources = getWorkspaceSourcesPath(workspaceRootPath);
  // The existence check is needed because listFolders throws on a missing folder. Each source
  // without a permissions file adds a warning of its own.
  return mergeReports([
    validateDefaultPermissions(),
    validateWorkspacePermissions(workspaceRootPath),
    ...(existsSync(sources) ? listFolders(sources) : []).map((slug) =>
      validateSourcePermissions(workspaceRootPath, slug),
    ),
  ]);
}

function validatePermissionsFile(path: string, file: string): ValidationResult {
  const missing = warningIssue(file, '', 'Permissions file does not exist (using defaults)');
  return validateFile(path, missing, (text) => validatePermissionsContent(text, file));
}
