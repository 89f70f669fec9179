/*
 * Loads status icons for workspaces and shares them between the components that show them. The
 * hook reads the cache while rendering and, if the icon is missing, starts a load from an effect;
 * the finished load is stored and announced, which renders the icon. When statuses change, the
 * cache is emptied, and the missing values make the effects load again.
 */
import { DEFAULT_ICON_SVGS } from '@orvik/shared/statuses/default-icons';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import { ICON_EXTENSIONS } from '@orvik/shared/utils/icon-constants';
import { useEffect, useSyncExternalStore } from 'react';
import { bridge } from '../../ui/bridge.ts';
import { FALLBACK_ICON, type IconValue, loadWorkspaceIcon, readIconValue } from '../../ui/icons/icon-value.ts';

const ICON_FOLDER = 'statuses/icons';

type IconStatus = Pick<SessionStatusDef, 'id' | 'icon'>;

/** Icons that the workspaces' folders hold, shared by all rows that show them. */
class StatusIcons {
  #icons = new Map<string, IconValue>();
  /**
   * Keys being read now, so that many rows with the same status cause one read.
   */
  readonly #pending = new Set<string>();
  readonly #listeners = new Set<() => void>();
  /**
   * Tells a load whether the cache was emptied while it was waiting; its result is then dropped.
   */
  #generation = 0;

  #stopWatching: (() => void) | undefined;

  /**
   * A field with an arrow function keeps one identity, without which useSyncExternalStore would
   * subscribe anew on each render.
   */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    this.#stopWatching ??= bridge().onStatusesChanged(() => this.#invalidate());
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0) return;
      this.#stopWatching?.();
      this.#stopWatching = undefined;
    };
  };

  get(key: string): IconValue | undefined {
    return this.#icons.get(key);
  }

  /**
   * A failure is logged and caches nothing. The value stays undefined, so the announcement causes
   * no render and no endless retry.
   */
  async load(key: string, workspaceId: string, status: IconStatus): Promise<void> {
    if (this.#icons.has(key) || this.#pending.has(key)) return;
    this.#pending.add(key);
    const generation = this.#generation;
    try {
      const icon = await readStatusIcon(workspaceId, status);
      if (generation === this.#generation) this.#icons.set(key, icon);
    } catch (error) {
      console.error(`[StatusIcon] Failed to load icon of status ${status.id}:`, error);
    } finally {
      // After an invalidation the key may belong to a newer load: one begun in generation 0 must
      // not clear the mark set in generation 1.
      if (generation === this.#generation) this.#pending.delete(key);
      this.#announce();
    }
  }

  /** The files may have changed: every icon in view is read again. */
  #invalidate(): void {
    this.#generation += 1;
    this.#icons = new Map();
    this.#pending.clear();
    this.#announce();
  }

  #announce(): void {
    for (const listener of this.#listeners) listener();
  }
}

async function readStatusIcon(workspaceId: string, { id, icon }: IconStatus): Promise<IconValue> {
  const own = readIconValue(icon);
  if (own?.kind === 'emoji') return own;
  const paths = ICON_EXTENSIONS.map((extension) => `${ICON_FOLDER}/${id}${extension}`);
  const file = (await loadWorkspaceIcon(workspaceId, paths)) ?? own;
  // The window draws these itself, at once and for less.
  const isDefault = file?.kind === 'file' && file.rawSvg?.trim() === DEFAULT_ICON_SVGS.get(id);
  // The fallback is cached like any icon, so a status without a file is not searched for again
  // until statuses change.
  return isDefault || !file ? FALLBACK_ICON : file;
}

const statusIcons = new StatusIcons();

export function useStatusIconValue(workspaceId: string | null | undefined, status: IconStatus): IconValue {
  const { id, icon } = status;
  // The icon setting is part of the key, so changing it leads to a new load.
  const key = `${workspaceId}:${id}:${icon ?? ''}`;
  const value = useSyncExternalStore(statusIcons.subscribe, () => statusIcons.get(key));
  useEffect(() => {
    if (workspaceId && !value) void statusIcons.load(key, workspaceId, { id, icon });
  }, [workspaceId, key, id, icon, value]);
  return value ?? FALLBACK_ICON;
}
