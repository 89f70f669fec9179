import { randomBytes } from 'node:crypto';
import { closeSync, existsSync, openSync, readFileSync, readSync } from 'node:fs';
import { dirname } from 'node:path';
import { toPlainWords } from '../agent/mentions.ts';
import { parsePermissionMode } from '../agent/mode-types.ts';
import type { Message } from '../protocol/messages.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, safeJsonParse } from '../utils/files.ts';
import { expandPath, normalizePath, toPortablePath } from '../utils/paths.ts';
import { isRecord } from '../utils/records.ts';
import { cutText } from '../utils/text.ts';
import { getSessionFilePath } from './paths.ts';
import {
  type LastMessageRole,
  SESSION_PERSISTENT_FIELDS,
  type SessionFields,
  type SessionHeader,
  type SessionPersistentField,
  type StoredMessage,
  type StoredSession,
} from './types.ts';

/** Stands in a session file for the session's own folder, so that the folder can move. */
export const SESSION_PATH_TOKEN = '{{SESSION_PATH}}';

/** Enough for nearly every first line. */
const HEADER_CHUNK_BYTES = 8192;
const PREVIEW_LENGTH = 150;
const LINE_FEED = 0x0a;
const PIECE_LENGTH = 1024 * 1024;

const LAST_MESSAGE_ROLES: readonly LastMessageRole[] = ['user', 'assistant', 'plan', 'tool', 'error'];

/** The first line of a session file; null when it cannot be read. */
export function readSessionHeader(file: string): SessionHeader | null {
  try {
    return parseHeader(readFirstLine(file), dirname(file));
  } catch (error) {
    debug('[jsonl] Failed to read session header:', file, error);
    return null;
  }
}

/** Null when the session's file is missing or cannot be read. */
export function readSession(workspaceRootPath: string, sessionId: string): StoredSession | null {
  const file = getSessionFilePath(workspaceRootPath, sessionId);
  const session = existsSync(file) ? readSessionJsonl(file) : null;
  // A file that was moved or copied here names its former place.
  return session && { ...session, id: sessionId, workspaceRootPath };
}

/** Null when the first line cannot be read; a damaged message costs only itself. */
export function readSessionJsonl(file: string): StoredSession | null {
  try {
    const [first, ...lines] = readFileSync(file, 'utf8').split('\n').filter(Boolean);
    if (first === undefined) return null;
    const folder = dirname(file);
    const header = parseHeader(first, folder);
    const { tokenUsage = emptyTokenUsage(), todoState } = header;
    const workingDirectory = header.workingDirectory && expandPath(header.workingDirectory);
    return {
      ...pickSessionFields(header),
      workspaceRootPath: expandPath(header.workspaceRootPath),
      workingDirectory,
      sdkCwd: header.sdkCwd ? expandPath(header.sdkCwd) : workingDirectory,
      sessionStatus: header.sessionStatus ?? todoState,
      messages: parseMessagesResilient(lines.map((line) => expandSessionPath(line, folder))),
      tokenUsage,
    };
  } catch (error) {
    debug('[jsonl] Failed to read session:', file, error);
    return null;
  }
}

/** Writes a whole session at once. Running sessions are saved through the persistence queue instead. */
export function writeSessionJsonl(file: string, session: StoredSession): void {
  const pieces = formatSessionFile(createSessionHeader(session), session.messages, dirname(file));
  atomicWriteFileSync(file, [...pieces].join(''));
}

/**
 * The text of a session file that lies in `folder`, in pieces: a long transcript takes a while, and whoever writes piece
 * by piece lets others run in between.
 */
export function* formatSessionFile(
  header: SessionHeader,
  messages: readonly StoredMessage[],
  folder: string,
): Generator<string> {
  let piece = '';
  for (const line of [header, ...messages]) {
    piece += `${makeSessionPathPortable(JSON.stringify(line), folder)}\n`;
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = '';
  }
  yield piece;
}

export function createSessionHeader(session: StoredSession): SessionHeader {
  const { messages, tokenUsage } = session;
  const lastType = messages.at(-1)?.type;
  return {
    ...pickSessionFields(session),
    workspaceRootPath: toPortablePath(session.workspaceRootPath),
    lastUsedAt: Date.now(),
    messageCount: messages.length,
    lastMessageRole: LAST_MESSAGE_ROLES.find((role) => role === lastType),
    preview: toPreview(messages.find(({ type }) => type === 'user')?.content),
    tokenUsage,
    lastFinalMessageId: messages.findLast((message) => message.type === 'assistant' && !message.isIntermediate)?.id,
  };
}

/** The persistent fields that a record has, in their fixed order. */
export function pickSessionFields(record: SessionFields): SessionFields;
export function pickSessionFields(record: Partial<SessionFields>): Partial<SessionFields>;
export function pickSessionFields(record: Partial<SessionFields>): Partial<SessionFields> {
  const picked: Partial<SessionFields> = {};
  for (const field of SESSION_PERSISTENT_FIELDS) {
    if (record[field] !== undefined) copySessionField(record, picked, field);
  }
  return picked;
}

export function copySessionField<Field extends SessionPersistentField>(
  from: Partial<SessionFields>,
  to: Partial<SessionFields>,
  field: Field,
): void {
  to[field] = from[field];
}

/** Puts the token in place of the session's folder in one line of JSON. */
export function makeSessionPathPortable(line: string, folder: string): string {
  if (!folder) return line;
  // A path stands in the line as JSON writes it: with "/", or with its backslashes doubled.
  const [path, windowsPath] = [jsonText(normalizePath(folder)), jsonText(folder)];
  const portable = replaceFolder(line, path);
  return windowsPath === path ? portable : replaceFolder(portable, windowsPath);
}

/** Leaves alone the folders whose names only begin like this one's. */
function replaceFolder(line: string, path: string): string {
  return line.replaceAll(path, (_path, position: number) => {
    const next = line.slice(position + path.length, position + path.length + 2);
    return /^(?:[\w-]|\.\w)/.test(next) ? path : SESSION_PATH_TOKEN;
  });
}

/** Puts the folder that the file lies in now in place of the token. */
export function expandSessionPath(line: string, folder: string): string {
  const path = jsonText(normalizePath(folder));
  return line.replaceAll(SESSION_PATH_TOKEN, () => path);
}

/** The beginning of a session's first message, as lists show it. */
export function toPreview(content: string | undefined): string | undefined {
  return cutText(toPlainWords(content ?? ''), PREVIEW_LENGTH) || undefined;
}

/** Brings the modes of a header into their present names, in place; what names no mode is removed. */
export function normalizeHeaderPermissionModes<Header extends Partial<SessionFields>>(header: Header): Header {
  for (const field of ['permissionMode', 'previousPermissionMode'] as const) {
    const stored: unknown = header[field];
    const mode = typeof stored === 'string' ? parsePermissionMode(stored) : null;
    if (mode) header[field] = mode;
    else delete header[field];
  }
  return header;
}

export function parseMessagesResilient(lines: readonly string[]): StoredMessage[] {
  return lines.flatMap((line) => {
    try {
      const message = JSON.parse(line);
      if (isStoredMessage(message)) return [message];
    } catch {
      // Reported below, like JSON that is no message.
    }
    debug('[jsonl] Skipping corrupted message line (truncated?):', line.slice(0, 100));
    return [];
  });
}

export function generateMessageId(): string {
  const digits = Array.from(randomBytes(6), (byte) => (byte % 36).toString(36)).join('');
  return `msg-${Date.now()}-${digits}`;
}

export function messageToStored(message: Message): StoredMessage {
  // JSON leaves out what has no value. Every message of a session is copied at each of its saves, and a copy without
  // these fields takes several times as long.
  const stored = { ...message, type: message.role, role: undefined, isStreaming: undefined, isPending: undefined };
  return stored;
}

export function storedToMessage(stored: StoredMessage): Message {
  const { type, ...fields } = stored;
  // Whoever wrote the file may have meant something else by it; nothing of it gets lost.
  const text: unknown = stored.content ?? '';
  const content = typeof text === 'string' ? text : JSON.stringify(text);
  return { ...fields, content, role: type, timestamp: stored.timestamp ?? Date.now() };
}

export function emptyTokenUsage(): StoredSession['tokenUsage'] {
  return {
    cumulativeInputTokens: 0,
    inputTokens: 0,
    outputTokens: 0,
    totalTokens: 0,
    contextTokens: 0,
    costUsd: 0,
    cumulativeCacheReadTokens: 0,
    cumulativeCacheCreationTokens: 0,
  };
}

function readFirstLine(file: string): string {
  const descriptor = openSync(file, 'r');
  try {
    const chunks: Buffer[] = [];
    for (;;) {
      const buffer = Buffer.allocUnsafe(HEADER_CHUNK_BYTES);
      const chunk = buffer.subarray(0, readSync(descriptor, buffer));
      const end = chunk.indexOf(LINE_FEED);
      chunks.push(end === -1 ? chunk : chunk.subarray(0, end));
      if (end !== -1 || chunk.length === 0) return Buffer.concat(chunks).toString('utf8');
    }
  } finally {
    closeSync(descriptor);
  }
}

function parseHeader(line: string, folder: string): SessionHeader {
  const header = safeJsonParse(expandSessionPath(line, folder));
  if (!isHeader(header)) throw new Error('The first line is not a session header');
  return normalizeHeaderPermissionModes(header);
}

function isHeader(value: unknown): value is SessionHeader {
  return isRecord(value);
}

function isStoredMessage(value: unknown): value is StoredMessage {
  return isRecord(value);
}

/** A text as it stands inside a JSON string. */
function jsonText(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}
