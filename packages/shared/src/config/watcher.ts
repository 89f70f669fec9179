import { mkdirSync, readdirSync } from 'node:fs';
import { getAppPermissionsDir } from '../agent/permissions-config.ts';
import type { Ports } from '../ports/ports.ts';
import { debug } from '../utils/debug.ts';
import { expandPath, normalizePath } from '../utils/paths.ts';
import { perf } from '../utils/perf.ts';
import { type TreeWatch, watchTree } from '../utils/watch-tree.ts';
import { getWorkspacePath, getWorkspaceSkillsPath, getWorkspaceSourcesPath } from '../workspaces/paths.ts';
import { CONFIG_DIR } from './paths.ts';
import { getAppThemesDir, loadStoredConfig } from './storage.ts';
import { listFolders } from './validators/report.ts';
import {
  type ChangeHandler,
  findAppChange,
  findPermissionsChange,
  findThemeChange,
  findWorkspaceChange,
  type WatchedState,
} from './watcher-changes.ts';
import type { ConfigWatcherCallbacks } from './watcher-types.ts';

const DEBOUNCE_MS = 100;

/** Folders of a workspace whose content is reported. Others may be large: a workspace can lie in a project. */
const WATCHED_FOLDERS = ['sources', 'skills', 'pages', 'sessions', 'statuses', 'labels'];

/** Who watches which workspace folder. */
const activeWatchers = new Map<string, string>();

/** The subsystems that load what the watcher reports. */
export type WatcherPorts = Pick<Ports, 'sources' | 'skills' | 'pages'>;

/**
 * Reports changes of the configuration on disk, whoever makes them: of one workspace, and of the application's own
 * files.
 */
export class ConfigWatcher {
  private readonly state: WatchedState;
  private readonly timers = new Map<string, NodeJS.Timeout>();
  private watches: TreeWatch[] = [];
  private isRunning = false;

  /** @param workspaceIdOrPath a path when it holds a slash, else the name of a folder in the default location */
  constructor(workspaceIdOrPath: string, callbacks: ConfigWatcherCallbacks, ports: WatcherPorts) {
    const isPath = /[/\\]/.test(workspaceIdOrPath);
    const workspaceDir = isPath ? expandPath(workspaceIdOrPath) : getWorkspacePath(workspaceIdOrPath);
    this.state = {
      workspaceId: workspaceIdOrPath.split(/[/\\]/).at(-1) || workspaceIdOrPath,
      workspaceDir,
      sourcesDir: getWorkspaceSourcesPath(workspaceDir),
      skillsDir: getWorkspaceSkillsPath(workspaceDir),
      callbacks,
      ports,
      tell: (file, listener) => this.guard(file, listener),
      knownSources: new Set(),
      knownSkills: new Set(),
      knownThemes: new Set(),
      lastConnections: '',
    };
  }

  start(): void {
    if (this.isRunning) return;
    this.isRunning = true;
    const { workspaceDir, workspaceId } = this.state;
    const span = perf.span('configWatcher.start', { workspaceId });
    const owner = activeWatchers.get(workspaceDir);
    if (owner !== undefined) {
      debug(
        `[ConfigWatcher] WARNING: duplicate watcher for ${workspaceDir} (already owned by: ${owner}, new: ${workspaceId})`,
      );
    }
    activeWatchers.set(workspaceDir, workspaceId);
    try {
      this.openWatches();
      span.mark('openWatches');
      this.takeInventory();
      span.mark('takeInventory');
    } catch (error) {
      this.stop();
      throw error;
    } finally {
      span.end();
    }
    debug(`[ConfigWatcher] Started for ${workspaceDir}`);
  }

  stop(): void {
    if (!this.isRunning) return;
    this.isRunning = false;
    activeWatchers.delete(this.state.workspaceDir);
    for (const timer of this.timers.values()) clearTimeout(timer);
    this.timers.clear();
    for (const watch of this.watches) watch.dispose();
    this.watches = [];
    this.state.knownSources.clear();
    this.state.knownSkills.clear();
    this.state.knownThemes.clear();
  }

  getWorkspaceSlug(): string {
    return this.state.workspaceId;
  }

  /** For writers in this process: what they changed is handled even where the system's watch misses it. */
  notifyFileChange(relativePath: string): void {
    if (this.isRunning) this.schedule(findWorkspaceChange(normalizePath(relativePath)));
  }

  private openWatches(): void {
    const { workspaceDir } = this.state;
    this.watch('global configs', CONFIG_DIR, 0, (name) => this.schedule(findAppChange(name)));
    this.watch('workspace directory', workspaceDir, 2, (path) => this.notifyFileChange(path));
    this.watch('app themes directory', getAppThemesDir(), 0, (name) => this.schedule(findThemeChange(name)));
    this.watch('app permissions directory', getAppPermissionsDir(), 0, (name) =>
      this.schedule(findPermissionsChange(name)),
    );
  }

  private watch(what: string, folder: string, depth: number, onPath: (path: string) => void): void {
    mkdirSync(folder, { recursive: true });
    const onError = (error: unknown) => debug(`[ConfigWatcher] Error watching ${what}:`, error);
    const enters = (path: string) => WATCHED_FOLDERS.includes(path.split(/[/\\]/, 1)[0] ?? '');
    try {
      this.watches.push(watchTree(folder, depth, onPath, { enters, onError }));
    } catch (error) {
      onError(error);
    }
  }

  /** What is there now, to tell additions from removals later. */
  private takeInventory(): void {
    const { sourcesDir, skillsDir, knownSources, knownSkills, knownThemes } = this.state;
    for (const [folder, known] of [
      [sourcesDir, knownSources],
      [skillsDir, knownSkills],
    ] as const) {
      mkdirSync(folder, { recursive: true });
      for (const name of listFolders(folder)) known.add(name);
    }
    for (const name of readdirSync(getAppThemesDir())) {
      if (name.endsWith('.json')) knownThemes.add(name.replace('.json', ''));
    }
    try {
      const config = loadStoredConfig();
      this.state.lastConnections = config ? JSON.stringify(config.llmConnections ?? []) : '';
    } catch (error) {
      // A damaged config.json must not keep every workspace from starting.
      this.state.lastConnections = '';
      debug('[ConfigWatcher] Starting without a list of connections:', error);
    }
  }

  /** Runs the handler once, after the last of a burst of changes with the same key. */
  private schedule(change: ChangeHandler | undefined): void {
    if (!change) return;
    const { key, file, handle, delay = DEBOUNCE_MS } = change;
    clearTimeout(this.timers.get(key));
    const run = () => {
      this.timers.delete(key);
      this.guard(file, () => handle(this.state));
    };
    this.timers.set(key, setTimeout(run, delay));
  }

  /** A failure, of a loader or of a listener, now or later, concerns this one change only. */
  private guard(file: string, action: () => void | Promise<void>): void {
    const fail = (error: unknown) => {
      debug(`[ConfigWatcher] Failed to handle a change of ${file}:`, error);
      try {
        this.state.callbacks.onError?.(file, error instanceof Error ? error : new Error(String(error)));
      } catch (listenerError) {
        debug('[ConfigWatcher] onError failed:', listenerError);
      }
    };
    try {
      Promise.resolve(action()).catch(fail);
    } catch (error) {
      fail(error);
    }
  }
}

export function createConfigWatcher(
  workspaceIdOrPath: string,
  callbacks: ConfigWatcherCallbacks,
  ports: WatcherPorts,
): ConfigWatcher {
  const watcher = new ConfigWatcher(workspaceIdOrPath, callbacks, ports);
  watcher.start();
  return watcher;
}
