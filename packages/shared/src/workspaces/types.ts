import type { PermissionMode } from '../agent/mode-types.ts';
import type { ThinkingLevel } from '../config/thinking-levels.ts';

/** The file `config.json` in a workspace's root folder. Keys that are not listed survive every load and save. */
export interface WorkspaceConfig {
  /** "ws_" and eight hexadecimal digits; not the id that the workspace list uses. */
  id: string;
  name: string;
  /** Made from the first name, never changed. */
  slug: string;
  defaults?: WorkspaceSessionDefaults | undefined;
  /** Whether tool servers may run as processes on this machine. Absent means yes. */
  localMcpServers?: { enabled: boolean } | undefined;
  createdAt: number;
  updatedAt: number;
}

/** What new sessions of the workspace start with. */
export interface WorkspaceSessionDefaults {
  model?: string | undefined;
  /** Slug of the connection. */
  defaultLlmConnection?: string | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  permissionMode?: PermissionMode | undefined;
  /** The modes that the user steps through: two or more. */
  cyclablePermissionModes?: PermissionMode[] | undefined;
  enabledSourceSlugs?: string[] | undefined;
  /** Absolute in memory, "~/..." in the file where it lies under the home folder. */
  workingDirectory?: string | undefined;
  /** Colour theme of the workspace's windows. */
  colorTheme?: string | undefined;
}

export interface LoadedWorkspace {
  config: WorkspaceConfig;
  sourceSlugs: string[];
  sessionCount: number;
}

export interface WorkspaceSummary {
  slug: string;
  name: string;
  sourceCount: number;
  sessionCount: number;
  createdAt: number;
  updatedAt: number;
}
