import { type FSWatcher, readdirSync, statSync, watch } from 'node:fs';
import { join, sep } from 'node:path';
import { hasErrorCode } from './errors.ts';

export interface TreeWatchOptions {
  /** Folders for which this is false are not entered. */
  enters?: (relativePath: string) => boolean;
  /** A folder can no longer be watched, or never could. */
  onError?: (error: Error) => void;
}

export interface TreeWatch {
  dispose(): void;
}

/**
 * Reports the path, relative to the folder, of everything that changes in it, down to `depth` levels of folders below.
 * A path may be reported more than once for one change. Throws when the folder itself cannot be watched.
 */
export function watchTree(
  folder: string,
  depth: number,
  onPath: (relativePath: string) => void,
  options: TreeWatchOptions = {},
): TreeWatch {
  // On Linux, Node's recursive watch says nothing more about a file after it was replaced once.
  if (process.platform === 'linux') return new FlatWatches(folder, depth, onPath, options);
  const watcher = watch(folder, { recursive: depth > 0 }, (_event, path) => {
    if (path) onPath(path);
  });
  watcher.on('error', (error) => options.onError?.(error));
  return { dispose: () => watcher.close() };
}

/** One watch for each folder. */
class FlatWatches implements TreeWatch {
  private readonly root: string;
  private readonly onPath: (relativePath: string) => void;
  private readonly options: TreeWatchOptions;
  /** By path relative to the root, which is "". */
  private readonly watchers = new Map<string, FSWatcher>();

  constructor(root: string, depth: number, onPath: (relativePath: string) => void, options: TreeWatchOptions) {
    this.root = root;
    this.onPath = onPath;
    this.options = options;
    this.open('', depth);
    this.enterFolders('', depth, false);
  }

  dispose(): void {
    for (const watcher of this.watchers.values()) watcher.close();
    this.watchers.clear();
  }

  private open(path: string, depth: number): void {
    const watcher = watch(join(this.root, path), (event, name) => {
      if (!name) return;
      const changed = join(path, name);
      this.onPath(changed);
      // Something came or went under this name. A folder that was made anew needs a new watch.
      if (event === 'rename' && depth > 0) {
        this.close(changed);
        this.enter(changed, depth - 1, true);
      }
    });
    watcher.on('error', (error) => this.options.onError?.(error));
    this.watchers.set(path, watcher);
  }

  private close(path: string): void {
    if (!this.watchers.has(path)) return;
    for (const [watched, watcher] of this.watchers) {
      if (watched !== path && !watched.startsWith(`${path}${sep}`)) continue;
      watcher.close();
      this.watchers.delete(watched);
    }
  }

  private enter(path: string, depth: number, isNew: boolean): void {
    if (this.options.enters?.(path) === false) return;
    try {
      if (!statSync(join(this.root, path), { throwIfNoEntry: false })?.isDirectory()) return;
      this.open(path, depth);
      this.enterFolders(path, depth, isNew);
    } catch (error) {
      // The folder may have gone again, which its parent reports.
      if (!hasErrorCode(error, 'ENOENT') && error instanceof Error) this.options.onError?.(error);
    }
  }

  /** What a new folder held before its watch was open has not been reported by anyone. */
  private enterFolders(path: string, depth: number, isNew: boolean): void {
    if (depth === 0 && !isNew) return;
    for (const name of readdirSync(join(this.root, path))) {
      const child = join(path, name);
      if (isNew) this.onPath(child);
      if (depth > 0) this.enter(child, depth - 1, isNew);
    }
  }
}
