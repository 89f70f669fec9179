/*
 * Keeps a conversation and a plan for an entry of the workspace list, as JSON files in a folder
 * named after the entry's id. Paths are built by `getWorkspaceDataPath`, which checks the id
 * first. Saving creates the folder when needed, while reading turns any failure into null, so a
 * caller cannot tell a missing file from a damaged one.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/records.ts';
import { isSafeSlugSegment } from '../utils/slug.ts';
import { DEFAULT_WORKSPACES_DIR } from '../workspaces/paths.ts';
import { joinQuenlowManagedPath } from './paths.ts';

/** A message of a saved conversation; further fields belong to the caller. */
export interface SavedMessage {
  type: string;
  toolName?: string;
  toolInput?: unknown;
  [field: string]: unknown;
}

export interface WorkspaceConversation {
  messages: SavedMessage[];
  tokenUsage: unknown;
  savedAt: number;
}

/** The folder for what belongs to an entry of the workspace list. It lies beside the workspace folders. */
export function getWorkspaceDataPath(workspaceId: string): string {
  // The id becomes a folder name, so it is checked before any path is built. Saving and clearing
  // pass this error on; loading catches it and gives null.
  if (!isSafeSlugSegment(workspaceId)) throw new Error(`Invalid workspace id: ${JSON.stringify(workspaceId)}`);
  return joinQuenlowManagedPath(DEFAULT_WORKSPACES_DIR, workspaceId);
}

/** @contract */
export function ensureWorkspaceDir(workspaceId: string): string {
  const folder = getWorkspaceDataPath(workspaceId);
  mkdirSync(folder, { recursive: true });
  return folder;
}

/**
 * Saves as much as can be saved: a tool input that has no JSON form is replaced by a note. Never fails for the content.
 */
export function saveWorkspaceConversation(workspaceId: string, messages: SavedMessage[], tokenUsage: unknown): void {
  // Outside the `try`: an invalid id or a folder that cannot be made still throws to the caller.
  const path = join(ensureWorkspaceDir(workspaceId), 'conversation.json');
  const save = (saved: SavedMessage[]) => writeJson(path, { messages: saved, tokenUsage, savedAt: Date.now() });
  try {
    save(messages);
    return;
  } catch (error) {
    const types = messages.map((message) => message.type).join(', ');
    console.error('[storage] [CYCLIC STRUCTURE] Failed to save workspace conversation:', error);
    console.error(`[storage] Message count: ${messages.length}, message types: ${types}`);
  }
  try {
    // Only `toolInput` is replaced. A cycle in another field or in `tokenUsage` makes this attempt
    // fail too, which is logged and leaves the earlier file in place.
    save(messages.map(withSerializableInput));
    console.log('[storage] Saved sanitized workspace conversation successfully');
  } catch (error) {
    console.error('[storage] Failed to save even sanitized workspace conversation:', error);
  }
}

function withSerializableInput(message: SavedMessage, index: number): SavedMessage {
  // Falsy inputs such as null, 0 or an empty string cannot hold a cycle, so they need no trial.
  if (!message.toolInput) return message;
  try {
    JSON.stringify(message.toolInput);
    return message;
  } catch (error) {
    const keys = Object.keys(message.toolInput).join(', ');
    console.error(
      `[storage] [CYCLIC STRUCTURE] in message ${index} toolInput (tool: ${message.toolName}), keys: ${keys}, error: ${error}`,
    );
    // A copy, so the caller's message keeps its real input.
    return { ...message, toolInput: { error: '[non-serializable input]' } };
  }
}

export function loadWorkspaceConversation(workspaceId: string): WorkspaceConversation | null {
  const saved = readJson(workspaceId, 'conversation.json');
  return isConversation(saved) ? saved : null;
}

function isConversation(value: unknown): value is WorkspaceConversation {
  // Only `messages` is checked. A cleared file holds `{}`, has no such list and so loads as null.
  return isRecord(value) && Array.isArray(value.messages);
}

export function clearWorkspaceConversation(workspaceId: string): void {
  const path = join(getWorkspaceDataPath(workspaceId), 'conversation.json');
  // The check keeps clearing from creating a file for a workspace that never saved a conversation.
  if (existsSync(path)) atomicWriteFileSync(path, '{}');
  clearWorkspacePlan(workspaceId);
}

export function saveWorkspacePlan(workspaceId: string, plan: unknown): void {
  writeJson(join(ensureWorkspaceDir(workspaceId), 'plan.json'), plan);
}

/** @contract */
export function loadWorkspacePlan(workspaceId: string): unknown {
  return readJson(workspaceId, 'plan.json');
}

/** @contract */
export function clearWorkspacePlan(workspaceId: string): void {
  // `force` makes clearing a plan that does not exist succeed quietly.
  rmSync(join(getWorkspaceDataPath(workspaceId), 'plan.json'), { force: true });
}

function writeJson(path: string, value: unknown): void {
  // The text is complete before the write begins, so a value that cannot be serialized leaves the
  // existing file untouched.
  atomicWriteFileSync(path, JSON.stringify(value, null, 2));
}

/** Null when the file is missing or unreadable. */
function readJson(workspaceId: string, name: string): unknown {
  try {
    return readJsonFileSync(join(getWorkspaceDataPath(workspaceId), name));
  } catch {
    return null;
  }
}
