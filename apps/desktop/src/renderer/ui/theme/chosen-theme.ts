/*
 * Loads the preset and the override through the bridge and keeps them in state. Each change notice
 * and each new workspace id starts a full reload, and only the latest load may set the state.
 */
import type { PresetTheme } from '@orvik/shared/config/theme';
import { useEffect, useState } from 'react';
import { bridge } from '../bridge.ts';

export interface ChosenTheme {
  preset?: PresetTheme | undefined;
  override?: PresetTheme | undefined;
}

/** The colour theme of the workspace, or that of the application, for the `ThemeProvider`. Follows every change. */
export function useChosenTheme(workspaceId: string | null): ChosenTheme {
  const [theme, setTheme] = useState<ChosenTheme>({});
  useEffect(() => {
    let generation = 0;
    const load = async () => {
      generation += 1;
      // Taken before the wait: if load 1 finishes after load 2 has begun, 1 no longer equals 2 and
      // its result is dropped.
      const own = generation;
      try {
        const loaded = await loadChosenTheme(workspaceId);
        // A newer choice was made meanwhile.
        if (own === generation) setTheme(loaded);
      } catch (error) {
        // The theme loaded before stays in force.
        console.error('[Theme] Failed to load the colour theme:', error);
      }
    };
    void load();
    const listeners = [
      bridge().onAppThemeChange(load),
      bridge().onThemePreferencesChange(load),
      bridge().onWorkspaceThemeChange(load),
    ];
    return () => {
      // Loads number from 1, so none still under way matches -1 after the cleanup.
      generation = -1;
      for (const stop of listeners) stop();
    };
  }, [workspaceId]);
  return theme;
}

async function loadChosenTheme(workspaceId: string | null): Promise<ChosenTheme> {
  const [own, common, override] = await Promise.all([
    workspaceId ? bridge().getWorkspaceColorTheme(workspaceId) : null,
    bridge().getColorTheme(),
    bridge().getAppTheme(),
  ]);
  // Has to wait for the names: the workspace's own goes before the common one.
  const preset = await bridge().loadPresetTheme(own ?? common);
  return { preset: preset?.theme, override: override ?? undefined };
}
