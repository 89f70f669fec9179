/** The configuration store of the host. Every call reads the files anew; nothing is cached. */
export * from './config-defaults.ts';
export * from './config-dir.ts';
export * from './config-file.ts';
export * from './drafts.ts';
export * from './preferences.ts';
export { getServerConfig, getWorkspaceRemoteServer, setServerConfig } from './server-config.ts';
export * from './settings.ts';
export * from './theme-files.ts';
export * from './tool-icons.ts';
export * from './workspace-data.ts';
export * from './workspace-list.ts';
