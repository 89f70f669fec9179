import { lstat, readdir, readFile } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { SessionFile } from '@orvik/shared/protocol/session-records';
import { hasErrorCode } from '@orvik/shared/utils/errors';
import { atomicWriteFileSync } from '@orvik/shared/utils/files';
import { type TreeWatch, watchTree } from '@orvik/shared/utils/watch-tree';
import type { HandlerDeps } from '../deps.ts';

const TRANSCRIPT = 'session.jsonl';
const NOTES = 'notes.md';
/** Links may lead in circles. */
const MAX_WATCH_DEPTH = 8;
const QUIET_MS = 100;

/** The files beside a session's transcript: list, notes, and one watch for each client. */
export function registerSessionFilesHandlers(
  server: RpcServer,
  {
    sessionManager,
    platform: { logger },
    onClientDisconnected,
    onServerStop,
  }: Pick<HandlerDeps, 'sessionManager' | 'platform' | 'onClientDisconnected' | 'onServerStop'>,
): void {
  server.handle('sessions:getFiles', async (_context, sessionId) => {
    const folder = sessionManager.getSessionPath(sessionId);
    if (!folder) return [];
    try {
      return await scanSessionDirectory(folder);
    } catch (error) {
      logger.error('Failed to get session files:', error);
      return [];
    }
  });

  server.handle('sessions:getNotes', async (_context, sessionId) => {
    const folder = sessionManager.getSessionPath(sessionId);
    if (!folder) return '';
    try {
      return await readFile(join(folder, NOTES), 'utf8');
    } catch (error) {
      // Shown as empty, notes that can't be read would be replaced by the next ones.
      if (!hasErrorCode(error, 'ENOENT')) throw error;
      return '';
    }
  });

  server.handle('sessions:setNotes', (_context, sessionId, text) => {
    const folder = sessionManager.getSessionPath(sessionId);
    if (!folder) throw new Error(`Session not found: ${sessionId}`);
    atomicWriteFileSync(join(folder, NOTES), text);
  });

  const watches = new Map<string, TreeWatch>();
  const endWatch = (clientId: string): void => {
    watches.get(clientId)?.dispose();
    watches.delete(clientId);
  };
  onClientDisconnected(endWatch);
  onServerStop(() => [...watches.keys()].forEach(endWatch));

  server.handle('sessions:unwatchFiles', ({ clientId }) => endWatch(clientId));
  server.handle('sessions:watchFiles', ({ clientId }, sessionId) => {
    endWatch(clientId);
    const folder = sessionManager.getSessionPath(sessionId);
    if (!folder) return;
    const tell = () => server.push('sessions:filesChanged', { to: 'client', clientId }, sessionId);
    try {
      watches.set(clientId, watchSessionFiles(folder, tell));
    } catch (error) {
      logger.error('Failed to start session file watcher:', error);
    }
  });
}

/** Calls back once a burst of changes is over. */
function watchSessionFiles(folder: string, onChange: () => void): TreeWatch {
  let timer: NodeJS.Timeout | undefined;
  const watch = watchTree(folder, MAX_WATCH_DEPTH, (path) => {
    if (path.includes(TRANSCRIPT) || path.split(sep).some((name) => name.startsWith('.'))) return;
    clearTimeout(timer);
    timer = setTimeout(onChange, QUIET_MS);
  });
  return {
    dispose() {
      clearTimeout(timer);
      watch.dispose();
    },
  };
}

/** Folders first, each part by name; without the transcript, hidden files and folders that hold nothing. */
async function scanSessionDirectory(folder: string): Promise<SessionFile[]> {
  // The transcript has a copy beside it while it is saved.
  const names = (await readdir(folder)).filter((name) => !name.startsWith(TRANSCRIPT) && !name.startsWith('.'));
  const files = await Promise.all(names.map((name) => describeFile(join(folder, name))));
  return files
    .filter((file) => file !== undefined)
    .sort((a, b) => a.type.localeCompare(b.type) || a.name.localeCompare(b.name));
}

async function describeFile(path: string): Promise<SessionFile | undefined> {
  const name = basename(path);
  // A link is listed as a file: it may lead out of the session or in a circle.
  const stats = await lstat(path).catch(() => undefined);
  // Gone since the folder was read.
  if (!stats) return undefined;
  if (!stats.isDirectory()) return { name, path, type: 'file', size: stats.size };
  const children = await scanSessionDirectory(path);
  return children.length > 0 ? { name, path, type: 'directory', children } : undefined;
}
