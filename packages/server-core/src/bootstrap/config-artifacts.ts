/*
 * Brings the configuration folder to a usable state at server start. The bundled assets root is
 * set first, then the shared helpers run one after another, and last a global configuration is
 * written if none can be loaded. An existing configuration is left untouched.
 */
import { ensureDefaultPermissions } from '@orvik/shared/agent/permissions-config';
import { ensureConfigDir, ensurePresetThemes, loadStoredConfig, saveConfig } from '@orvik/shared/config/storage';
import { initializeReleaseNotes } from '@orvik/shared/release-notes/release-notes';
import type { Logger } from '@orvik/shared/utils/debug';
import { setBundledAssetsRoot } from '@orvik/shared/utils/paths';

/** Brings the configuration folder up to this version: guides, defaults, permissions, icons, themes, and a configuration. */
export function prepareConfigDir(logger: Logger): void {
  // Unset or empty, the variable changes nothing.
  const assetsRoot = process.env.ORVIK_BUNDLED_ASSETS_ROOT;
  if (assetsRoot) setBundledAssetsRoot(assetsRoot);
  ensureConfigDir();
  initializeReleaseNotes();
  ensureDefaultPermissions();
  ensurePresetThemes();
  logger.info('[bootstrap] Config artifacts initialized');
  const isNew = ensureGlobalConfig();
  logger.info(isNew ? '[bootstrap] Initialized missing global config' : '[bootstrap] Global config found');
}

/** Whether there was none. */
export function ensureGlobalConfig(): boolean {
  if (loadStoredConfig()) return false;
  // No workspace exists yet, so neither id has anything to point to.
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  return true;
}
