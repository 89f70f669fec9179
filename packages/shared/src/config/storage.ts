/** The configuration store of the host. Every call reads the files anew; nothing is cached. */
export { scrubTokensFromConfigBackups } from './config-backups.ts';
export { loadConfigDefaults } from './config-defaults.ts';
export { clearAllConfig, ensureConfigDir } from './config-dir.ts';
export { getConfigPath, loadStoredConfig, saveConfig, updateStoredConfig } from './config-file.ts';
export { deleteConfigFile } from './config-write.ts';
export * from './drafts.ts';
export * from './preferences.ts';
export { getServerConfig, getWorkspaceRemoteServer, setServerConfig } from './server-config.ts';
export * from './settings.ts';
export * from './theme-files.ts';
export { ensureToolIcons, getToolIconsDir } from './tool-icons.ts';
export * from './workspace-data.ts';
export * from './workspace-list.ts';
