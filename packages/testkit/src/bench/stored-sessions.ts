/*
 * Builds artificial sessions of a chosen size and writes them where the application looks for its
 * own, so that benchmarks have transcripts to load. Content and timestamps are fixed, so the same
 * arguments give the same messages each time.
 */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { emptyTokenUsage, writeSessionJsonl } from '@orvik/shared/sessions/jsonl';
import { getSessionFilePath } from '@orvik/shared/sessions/paths';
import type { StoredMessage, StoredSession } from '@orvik/shared/sessions/types';

/**
 * 40 lines of 74 characters, 2,960 in all. The quotes and line breaks have to be escaped in JSON.
 */
const RESULT = 'src/sessions/storage.ts:42:  export function "listSessions"(root: string)\n'.repeat(40);

/** A session whose transcript is a round of question, tool calls and answer after another, until it has the size. */
export function createStoredSession(workspaceRootPath: string, id: string, megabytes = 0): StoredSession {
  const messages: StoredMessage[] = [];
  // Counts only the tool results, 29,600 characters a round, so the file grows somewhat larger.
  // One megabyte gives 34 rounds of 12 messages; zero still gives one round.
  for (let size = 0; size <= megabytes * 1e6; size += 10 * RESULT.length) {
    const turnId = `turn-${messages.length}`;
    // Reads the length before the push, so each message gets its own index as id and a time one
    // millisecond after the last.
    const next = () => ({ id: `message-${messages.length}`, timestamp: 1_760_000_000_000 + messages.length, turnId });
    messages.push({ ...next(), type: 'user', content: 'Where are the sessions listed, and who calls it?' });
    for (let call = 0; call < 10; call++) {
      messages.push({
        ...next(),
        type: 'tool',
        content: 'Running Grep...',
        toolName: 'Grep',
        toolUseId: `${turnId}-${call}`,
        toolInput: { pattern: 'listSessions', path: 'src' },
        toolStatus: 'completed',
        toolResult: RESULT,
      });
    }
    messages.push({ ...next(), type: 'assistant', content: 'In `src/sessions/storage.ts`, for every window.' });
  }
  const time = messages[0]?.timestamp ?? 0;
  return {
    id,
    name: `Session ${id}`,
    workspaceRootPath,
    createdAt: time,
    lastUsedAt: time,
    permissionMode: 'ask',
    sessionStatus: 'todo',
    labels: ['bug'],
    messages,
    tokenUsage: emptyTokenUsage(),
  };
}

/** Writes sessions to the disk and returns their files. */
export function writeStoredSessions(sessions: Iterable<StoredSession>): string[] {
  return Array.from(sessions, (session) => {
    const file = getSessionFilePath(session.workspaceRootPath, session.id);
    mkdirSync(dirname(file), { recursive: true });
    writeSessionJsonl(file, session);
    return file;
  });
}
