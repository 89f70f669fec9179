/*
 * Keeps a short list of folders for each workspace in localStorage and shares it between
 * components through an atom. Reading takes the atom's list or else the stored one; each change
 * starts from storage, is written back and then put into the atom, which renders its users again.
 */
import { atom, useAtom } from 'jotai';
import { useMemo } from 'react';

const MAX_FOLDERS = 10;

/**
 * Holds only workspaces changed since the start; the others are read from storage.
 */
const foldersAtom = atom<ReadonlyMap<string, readonly string[]>>(new Map());

export interface RecentFolders {
  /** The latest first. */
  folders: readonly string[];
  add(path: string): void;
  remove(path: string): void;
}

/** Where the user let agents work in the workspace; kept on this machine. */
export function useRecentFolders(workspaceId: string): RecentFolders {
  const [known, setKnown] = useAtom(foldersAtom);
  const folders = useMemo(() => known.get(workspaceId) ?? readFolders(workspaceId), [known, workspaceId]);
  return useMemo(() => {
    const save = (change: (latest: readonly string[]) => readonly string[]) => {
      // Another window may have added one.
      const changed = change(readFolders(workspaceId)).slice(0, MAX_FOLDERS);
      localStorage.setItem(getKey(workspaceId), JSON.stringify(changed));
      // A new Map, because Jotai compares by identity and would miss a change in place.
      setKnown((all) => new Map(all).set(workspaceId, changed));
    };
    return {
      folders,
      // Adding a known folder moves it to the front.
      add: (path) => save((latest) => [path, ...latest.filter((each) => each !== path)]),
      remove: (path) => save((latest) => latest.filter((each) => each !== path)),
    };
  }, [folders, workspaceId, setKnown]);
}

function getKey(workspaceId: string): string {
  return `orvik-recent-folders:${workspaceId}`;
}

function readFolders(workspaceId: string): string[] {
  try {
    // A missing key counts as an empty list, and so does broken JSON.
    const stored: unknown = JSON.parse(localStorage.getItem(getKey(workspaceId)) ?? '[]');
    return Array.isArray(stored) ? stored.filter((path) => typeof path === 'string') : [];
  } catch {
    return [];
  }
}
