import {
  getColorTheme,
  getWorkspaces,
  loadAppTheme,
  loadPresetTheme,
  loadPresetThemes,
  setColorTheme,
} from '@orvik/shared/config/storage';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { getWorkspaceColorTheme, setWorkspaceColorTheme } from '@orvik/shared/workspaces/storage';
import { requireConfig } from '../../utils/require-config.ts';

export function registerThemeHandlers(server: RpcServer): void {
  /** By id alone: a theme follows its workspace through renaming. */
  const findRoot = (workspaceId: string) => getWorkspaces().find(({ id }) => id === workspaceId)?.rootPath;

  server.handle('theme:getApp', () => loadAppTheme());
  server.handle('theme:getPresets', () => loadPresetThemes());
  server.handle('theme:loadPreset', (_context, themeId) => loadPresetTheme(themeId));
  server.handle('theme:getColorTheme', () => getColorTheme());
  server.handle('theme:setColorTheme', (_context, themeId) => {
    requireConfig();
    setColorTheme(themeId);
  });
  server.handle('theme:broadcastPreferences', (_context, preferences) =>
    server.push('theme:preferencesChanged', { to: 'all' }, preferences),
  );

  server.handle('theme:getWorkspaceColorTheme', (_context, workspaceId) => {
    const root = findRoot(workspaceId);
    return (root && getWorkspaceColorTheme(root)) || null;
  });
  server.handle('theme:setWorkspaceColorTheme', (_context, workspaceId, themeId) => {
    const root = findRoot(workspaceId);
    if (root) setWorkspaceColorTheme(root, themeId);
  });
  server.handle('theme:getAllWorkspaceThemes', () =>
    Object.fromEntries(getWorkspaces().map(({ id, rootPath }) => [id, getWorkspaceColorTheme(rootPath)])),
  );
  server.handle('theme:broadcastWorkspaceTheme', (_context, workspaceId, themeId) =>
    server.push('theme:workspaceThemeChanged', { to: 'all' }, { workspaceId, themeId }),
  );
}
