/*
 * Brings together what the composer shows about the folder its agent works in, and the ways to
 * change it. The directory comes in with the options and is not kept here: a choice goes out
 * through the callback and returns as a new option. Home folder and branch are looked up over the
 * bridge after drawing, so both start out blank and stay so if the lookup fails.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { getPathName } from '../../ui/platform-path.ts';
import { useRecentFolders } from './recent-folders.ts';
import { useFolderPicker } from './use-folder-picker.tsx';

export interface WorkingDirectory {
  /** Empty while the agent works in the session's own folder. */
  name: string;
  /** For people: from the home folder on. */
  shortPath: string;
  branch: string | null;
  homeDir: string;
  /** Sorted by name. */
  recentFolders: readonly string[];
  canReset: boolean;
  choose(path: string): void;
  reset(): void;
  forget(path: string): void;
  browse(): Promise<void>;
  /** To be rendered for `browse`. */
  dialog: ReactNode;
}

export interface WorkingDirectoryOptions {
  workingDirectory: string | undefined;
  onWorkingDirectoryChange: (path: string) => void;
  sessionFolderPath: string | undefined;
  workspaceId: string;
}

/** Where the agent of a session works, and where else it could. */
export function useWorkingDirectory(options: WorkingDirectoryOptions): WorkingDirectory {
  const { workingDirectory, onWorkingDirectoryChange, sessionFolderPath, workspaceId } = options;
  const recent = useRecentFolders(workspaceId);
  const [homeDir, setHomeDir] = useState('');
  const [branch, setBranch] = useState<string | null>(null);
  // The session's own folder counts as not set: it gets no name, no branch lookup and no reset.
  const isSet = Boolean(workingDirectory) && workingDirectory !== sessionFolderPath;

  useEffect(() => {
    bridge().getServerHomeDir().then(setHomeDir, logFailure);
  }, []);
  useEffect(() => {
    let isCurrent = true;
    // Cleared before the lookup, or the old branch would stand beside the new folder's name until
    // the answer comes.
    setBranch(null);
    if (workingDirectory && isSet) {
      bridge()
        .getGitBranch(workingDirectory)
        .then((found) => isCurrent && setBranch(found), logFailure);
    }
    // A slow answer for a folder that has been left must not overwrite the branch of the one after
    // it.
    return () => {
      isCurrent = false;
    };
  }, [workingDirectory, isSet]);

  const recentFolders = useMemo(
    () => recent.folders.toSorted((a, b) => getPathName(a).toLowerCase().localeCompare(getPathName(b).toLowerCase())),
    [recent.folders],
  );
  const choose = (path: string) => {
    recent.add(path);
    onWorkingDirectoryChange(path);
  };
  return {
    name: workingDirectory && isSet ? getPathName(workingDirectory) : '',
    shortPath: shortenPath(workingDirectory ?? '', homeDir),
    branch,
    homeDir,
    recentFolders,
    canReset: isSet && Boolean(sessionFolderPath),
    choose,
    reset: () => sessionFolderPath && onWorkingDirectoryChange(sessionFolderPath),
    forget: recent.remove,
    ...useFolderPicker({ onChoose: choose, initialPath: workingDirectory || homeDir }),
  };
}

export function shortenPath(path: string, homeDir: string): string {
  // The rest must be empty or begin with a separator: with the home `/home/ann`, `/home/ann/src`
  // becomes `~/src`, while `/home/anna` stays whole. An empty `homeDir` leaves each path as it is.
  const isInside = homeDir && path.startsWith(homeDir) && /^(?:[\\/]|$)/.test(path.slice(homeDir.length));
  return isInside ? `~${path.slice(homeDir.length)}` : path;
}

/** The chip then names the folder alone. */
function logFailure(error: unknown): void {
  console.error('[Composer] Failed to look up the working directory:', error);
}
