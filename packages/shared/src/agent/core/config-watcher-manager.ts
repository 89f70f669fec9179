/*
 * Owns the life of one workspace watcher and passes its reports on to handlers that may change at
 * any time. start creates the watcher through the injected createWatcher and gives it a fixed set
 * of forwarders; a forwarder writes a debug line and then looks up the current handler in the
 * shared callbacks field. updateCallbacks therefore takes effect without a restart. Calling start
 * while a watcher runs, or stop while none does, has no effect.
 */
import type { ConfigWatcherCallbacks } from '../../config/watcher-types.ts';
import type { LoadedSkill } from '../../ports/skills.ts';
import type { LoadedSource } from '../../ports/sources.ts';
import { debug } from '../../utils/debug.ts';

interface ConfigWatcherManagerConfig {
  workspaceRootPath: string;
  /** A headless agent watches nothing. */
  isHeadless?: boolean | undefined;
  onDebug?: ((line: string) => void) | undefined;
  /** Starts a watcher of the workspace's files. */
  createWatcher: (workspaceRootPath: string, callbacks: ConfigWatcherCallbacks) => { stop(): void };
}

export interface ConfigWatcherManagerCallbacks {
  /** Null: the source is gone. */
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  onSkillChange?: (slug: string, skill: LoadedSkill | null) => void;
  onSkillsListChange?: (skills: LoadedSkill[]) => void;
  onWorkspacePermissionsChange?: (workspaceId: string) => void;
  onSourcePermissionsChange?: (sourceSlug: string) => void;
  onDefaultPermissionsChange?: () => void;
  onValidationError?: (file: string, errors: string[]) => void;
  onError?: (file: string, error: Error) => void;
}

/** An agent's own handle on the watcher of its workspace. Handlers can be replaced while it runs. */
export class ConfigWatcherManager {
  readonly #config: ConfigWatcherManagerConfig;
  #callbacks: ConfigWatcherManagerCallbacks;
  /**
   * Undefined means that nothing runs; start, stop and isRunning all decide by this field.
   */
  #watcher: { stop(): void } | undefined;

  constructor(config: ConfigWatcherManagerConfig, callbacks: ConfigWatcherManagerCallbacks = {}) {
    this.#config = config;
    this.#callbacks = callbacks;
  }

  start(): void {
    // A second watcher would overwrite the reference to the first, which could then no longer be
    // stopped from here.
    if (this.#watcher) return;
    // Leaves the watcher field unset, so isRunning stays false and a later stop does nothing.
    if (this.#config.isHeadless) {
      this.#debug('Config watching disabled in headless mode');
      return;
    }
    this.#watcher = this.#config.createWatcher(this.#config.workspaceRootPath, this.#forwarders());
    this.#debug('Config watcher started');
  }

  stop(): void {
    if (!this.#watcher) return;
    this.#watcher.stop();
    this.#watcher = undefined;
    this.#debug('Config watcher stopped');
  }

  isRunning(): boolean {
    return this.#watcher !== undefined;
  }

  /** The given handlers replace those of the same names. */
  updateCallbacks(callbacks: ConfigWatcherManagerCallbacks): void {
    // Merges into a new object, so the one passed to the constructor is not changed. A name left
    // out keeps its handler, while a key present with the value undefined drops it.
    this.#callbacks = { ...this.#callbacks, ...callbacks };
  }

  getWorkspaceRootPath(): string {
    return this.#config.workspaceRootPath;
  }

  #forwarders(): ConfigWatcherCallbacks {
    // Null marks a removed item and reads as 'deleted'; a loaded source or skill reads as
    // 'updated', whether or not it was there before.
    const outcome = (item: unknown) => (item ? 'updated' : 'deleted');
    return {
      onSourceChange: (slug, source) => {
        this.#debug(`Source changed: ${slug} ${outcome(source)}`);
        this.#callbacks.onSourceChange?.(slug, source);
      },
      onSourcesListChange: (sources) => {
        this.#debug(`Sources list changed: ${sources.length} sources`);
        this.#callbacks.onSourcesListChange?.(sources);
      },
      onSkillChange: (slug, skill) => {
        this.#debug(`Skill changed: ${slug} ${outcome(skill)}`);
        this.#callbacks.onSkillChange?.(slug, skill);
      },
      onSkillsListChange: (skills) => {
        this.#debug(`Skills list changed: ${skills.length} skills`);
        this.#callbacks.onSkillsListChange?.(skills);
      },
      onWorkspacePermissionsChange: (workspaceId) => {
        this.#debug(`Workspace permissions changed: ${workspaceId}`);
        this.#callbacks.onWorkspacePermissionsChange?.(workspaceId);
      },
      onSourcePermissionsChange: (sourceSlug) => {
        this.#debug(`Source permissions changed: ${sourceSlug}`);
        this.#callbacks.onSourcePermissionsChange?.(sourceSlug);
      },
      onDefaultPermissionsChange: () => {
        this.#debug('Default permissions changed');
        this.#callbacks.onDefaultPermissionsChange?.();
      },
      onValidationError: (file, result) => {
        // Handlers get only the message texts: errors with the messages 'a' and 'b' arrive as
        // ['a', 'b'], and the debug line shows "a, b". Warnings are not passed on.
        const messages = result.errors.map(({ message }) => message);
        this.#debug(`Config validation error: ${file} - ${messages.join(', ')}`);
        this.#callbacks.onValidationError?.(file, messages);
      },
      onError: (file, error) => {
        this.#debug(`Config file error: ${file} - ${error.message}`);
        this.#callbacks.onError?.(file, error);
      },
    };
  }

  #debug(line: string): void {
    const text = `[ConfigWatcherManager] ${line}`;
    // The prefixed line goes to the config's own listener, if there is one, and to the shared
    // debug function as well.
    this.#config.onDebug?.(text);
    debug(text);
  }
}
