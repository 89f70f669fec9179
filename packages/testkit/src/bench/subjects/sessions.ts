/*
 * Compares loading, saving and listing of stored sessions with a plain read and parse of the same
 * kind of files. It calls the storage code directly, without a server, in a workspace that has to
 * exist before sessions are written to it.
 */
import { readFileSync } from 'node:fs';
import { ensureConfigDir } from '@orvik/shared/config/storage';
import { sessionPersistenceQueue } from '@orvik/shared/sessions/persistence-queue';
import { listSessions, loadSession } from '@orvik/shared/sessions/storage';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { createWorkspaceAtPath } from '@orvik/shared/workspaces/storage';
import { compare } from '../compare.ts';
import { createStoredSession, writeStoredSessions } from '../stored-sessions.ts';

ensureConfigDir();
const root = `${DEFAULT_WORKSPACES_DIR}/one`;
createWorkspaceAtPath(root, 'One');

const large = createStoredSession(root, 'large', 20);
const [largeFile = ''] = writeStoredSessions([large]);
await compare({ name: 'Plain read and parse of a transcript of 20 MB', run: () => readPlainly(largeFile) }, [
  { name: 'Load it', run: () => loadSession(root, 'large') },
  {
    name: 'Save it',
    run: () => {
      // Queueing alone would not show the cost of a save; the returned flush keeps the run going
      // until the queue is through with this session.
      sessionPersistenceQueue.enqueue(large);
      return sessionPersistenceQueue.flush('large');
    },
  },
]);

const files = writeStoredSessions(Array.from({ length: 2000 }, (_, index) => createStoredSession(root, `s${index}`)));
await compare({ name: 'Plain read and parse of 2,000 short sessions', run: () => files.forEach(readPlainly) }, [
  { name: 'List them', run: () => listSessions(root) },
]);

function readPlainly(file: string): void {
  // Skips empty lines, such as the one after a final line break, on which `JSON.parse` would
  // throw.
  for (const line of readFileSync(file, 'utf8').split('\n')) if (line) JSON.parse(line);
}
