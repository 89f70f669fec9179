/*
 * Keeps, for each message id, a pointer into the backend's own conversation, in one JSON file per
 * backend under the session's meta folder. Reads and saves for both backends go through the same
 * generic helpers, which differ only by path and schema. Nothing is cached: a read parses the file
 * again, and a save reads, changes and rewrites it synchronously.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicWriteFileSync, readJsonObject } from '@orvik/shared/utils/files';
import { z } from 'zod';
import { CLAUDE_TURN_ANCHORS_FILE, OMNI_TURN_ANCHORS_FILE, TURN_ANCHORS_VERSION } from './constants.ts';

/** Where an answer ended in the conversation that the Claude backend keeps. */
export type ClaudeTurnAnchor = z.infer<typeof claudeAnchor>;

/**
 * Empty strings are refused, both when saving and when reading back.
 */
const claudeAnchor = z.object({ sdkSessionId: z.string().min(1), sdkMessageUuid: z.string().min(1) });
const omniAnchor = z.string().min(1);
/**
 * Values stay unknown here so that one bad entry does not fail the whole file; readAnchors checks
 * them one by one.
 */
const anchorFile = z.object({ anchors: z.record(z.string(), z.unknown()) });

export function getClaudeTurnAnchor(sessionPath: string, messageId: string): ClaudeTurnAnchor | undefined {
  return readAnchors(claudeAnchorsPath(sessionPath), claudeAnchor).get(messageId);
}

/** Entry of the runtime's session tree. */
export function getOmniTurnAnchor(sessionPath: string, messageId: string): string | undefined {
  return readAnchors(omniAnchorsPath(sessionPath), omniAnchor).get(messageId);
}

export function saveClaudeTurnAnchor(sessionPath: string, messageId: string, anchor: ClaudeTurnAnchor): void {
  saveAnchor(claudeAnchorsPath(sessionPath), claudeAnchor, messageId, anchor);
}

export function saveOmniTurnAnchor(sessionPath: string, messageId: string, anchor: string): void {
  saveAnchor(omniAnchorsPath(sessionPath), omniAnchor, messageId, anchor);
}

/** Gives a branch the anchors of the messages that it took over. */
export function copyOmniTurnAnchorsForBranch(
  sourceSessionPath: string,
  branchSessionPath: string,
  messageIds: readonly string[],
): void {
  const copied = new Set(messageIds);
  // Ids without an anchor are simply skipped. If none is left no file is written; otherwise the
  // branch's file is replaced, not merged.
  const anchors = [...readAnchors(omniAnchorsPath(sourceSessionPath), omniAnchor)].filter(([id]) => copied.has(id));
  if (anchors.length > 0) writeAnchors(omniAnchorsPath(branchSessionPath), new Map(anchors));
}

function claudeAnchorsPath(sessionPath: string): string {
  return join(sessionPath, 'meta', CLAUDE_TURN_ANCHORS_FILE);
}

function omniAnchorsPath(sessionPath: string): string {
  return join(sessionPath, 'meta', OMNI_TURN_ANCHORS_FILE);
}

/** By message id. What can't be read counts as not there: a branch then takes over the whole conversation. */
function readAnchors<Anchor>(path: string, schema: z.ZodType<Anchor>): Map<string, Anchor> {
  const anchors = new Map<string, Anchor>();
  // Entries that fail the schema are dropped, so the next save writes the file without them.
  for (const [messageId, value] of Object.entries(anchorFile.safeParse(readJsonObject(path)).data?.anchors ?? {})) {
    const anchor = schema.safeParse(value);
    if (messageId && anchor.success) anchors.set(messageId, anchor.data);
  }
  return anchors;
}

function saveAnchor<Anchor>(path: string, schema: z.ZodType<Anchor>, messageId: string, value: Anchor): void {
  const anchor = schema.safeParse(value);
  // An invalid anchor is ignored without an error.
  if (!messageId || !anchor.success) return;
  const anchors = readAnchors(path, schema);
  // Both sides come out of the same schema and so have the same key order, which makes the texts
  // comparable. A message without an anchor gives undefined and never matches.
  if (JSON.stringify(anchors.get(messageId)) === JSON.stringify(anchor.data)) return;
  // Setting an existing key keeps its position in the map, and with it the order in the file.
  writeAnchors(path, anchors.set(messageId, anchor.data));
}

function writeAnchors(path: string, anchors: ReadonlyMap<string, unknown>): void {
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, JSON.stringify({ version: TURN_ANCHORS_VERSION, anchors: Object.fromEntries(anchors) }));
}
