/*
 * Works out where the files of a session lie within its workspace, and creates the folders for
 * them. Whatever takes a session id goes through getSessionPath, so a bad id throws before the
 * disk is touched. The getters for paths only compute them, and a returned path need not exist
 * until one of the ensure functions has run.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { joinQuenlowManagedPath } from '../config/paths.ts';
import { getWorkspaceSessionsPath } from '../workspaces/paths.ts';
import { validateSessionId } from './ids.ts';

/** The session's folder. Like every path here, only for an id that is safe in a path. */
export function getSessionPath(workspaceRootPath: string, sessionId: string): string {
  validateSessionId(sessionId);
  return joinQuenlowManagedPath(getWorkspaceSessionsPath(workspaceRootPath), sessionId);
}

export function getSessionFilePath(workspaceRootPath: string, sessionId: string): string {
  return joinQuenlowManagedPath(getSessionPath(workspaceRootPath, sessionId), 'session.jsonl');
}

export function getSessionAttachmentsPath(workspaceRootPath: string, sessionId: string): string {
  return joinQuenlowManagedPath(getSessionPath(workspaceRootPath, sessionId), 'attachments');
}

export function getSessionPlansPath(workspaceRootPath: string, sessionId: string): string {
  return joinQuenlowManagedPath(getSessionPath(workspaceRootPath, sessionId), 'plans');
}

export function getSessionDataPath(workspaceRootPath: string, sessionId: string): string {
  return joinQuenlowManagedPath(getSessionPath(workspaceRootPath, sessionId), 'data');
}

/** @contract */
export function getSessionDownloadsPath(workspaceRootPath: string, sessionId: string): string {
  return joinQuenlowManagedPath(getSessionPath(workspaceRootPath, sessionId), 'downloads');
}

export function ensureSessionsDir(workspaceRootPath: string): string {
  return ensureFolder(getWorkspaceSessionsPath(workspaceRootPath));
}

/** The session's folder with all that belongs in it. */
export function ensureSessionDir(workspaceRootPath: string, sessionId: string): string {
  const folder = ensureFolder(getSessionPath(workspaceRootPath, sessionId));
  // Checked one by one, so a session folder that has only some of them gets the rest.
  for (const name of ['plans', 'attachments', 'long_responses', 'data', 'downloads']) {
    ensureFolder(joinQuenlowManagedPath(folder, name));
  }
  return folder;
}

/**
 * Creates the session's own folder along the way if it is missing, but none of its other
 * subfolders.
 */
export function ensureAttachmentsDir(workspaceRootPath: string, sessionId: string): string {
  return ensureFolder(getSessionAttachmentsPath(workspaceRootPath, sessionId));
}

/** Names of all folders among the sessions, of those too that hold no session. */
export function getExistingSessionIds(workspaceRootPath: string): Set<string> {
  const folder = getWorkspaceSessionsPath(workspaceRootPath);
  // Reading a missing folder would throw, and a workspace may have no sessions folder yet.
  if (!existsSync(folder)) return new Set();
  const entries = readdirSync(folder, { withFileTypes: true });
  // The names are not validated: a folder called "a b" is listed, though getSessionPath throws for
  // it.
  return new Set(entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name));
}

function ensureFolder(folder: string): string {
  // With recursive, missing parents are made too, and a folder that appears between the check and
  // the call is no error.
  if (!existsSync(folder)) mkdirSync(folder, { recursive: true });
  return folder;
}
