/**
 * Holds one localStorage entry that maps session ids to attached paths; every write replaces the
 * whole map, and every check reads it anew.
 */
const STORAGE_KEY = 'orvik-draft-files';

/** Keeps on this machine which files stand in a session's composer. */
export function rememberAttached(sessionId: string, paths: readonly string[]): void {
  // Taking the session out first lets an empty list delete its entry.
  const { [sessionId]: _previous, ...others } = readAttached();
  localStorage.setItem(STORAGE_KEY, JSON.stringify(paths.length > 0 ? { ...others, [sessionId]: paths } : others));
}

export function isAttachedHere(sessionId: string, path: string): boolean {
  return readAttached()[sessionId]?.includes(path) ?? false;
}

function readAttached(): Readonly<Record<string, readonly string[]>> {
  return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}');
}
