/*
 * Types the channels for workspaces and for what belongs to them: settings, statuses, labels,
 * views and images. `Workspace` is the full record, and `WorkspaceInfo` is derived from it by
 * leaving fields out. Lists are fetched on request, and the pushes say only which workspace has
 * changed.
 */
import type { EntityColor } from '../../colors/types.ts';
import type { Workspace, WorkspaceRemoteServer } from '../../config/stored-config.ts';
import type { LabelNode, LabelValueType } from '../../labels/types.ts';
import type { SessionStatusDef } from '../../statuses/types.ts';
import type { SessionView } from '../../views/storage.ts';
import type { WorkspaceSessionDefaults } from '../../workspaces/types.ts';

/** What `window:switchWorkspace` answers. */
export interface WorkspaceSwitchResult {
  workspaceId: string;
  /** The server that holds the workspace; null for a local one. */
  remoteServer: WorkspaceRemoteServer | null;
}

/** A workspace as other machines see it: without paths and keys of this one. */
export type WorkspaceInfo = Omit<Workspace, 'rootPath' | 'createdAt' | 'remoteServer'>;

/**
 * The colour theme is left out here and has its own channels, `theme:getWorkspaceColorTheme` and
 * its setter. Other session defaults appear by themselves when they are added to
 * `WorkspaceSessionDefaults`. `workspaceSettings:update` takes any string and an `unknown` value,
 * so these types don't check an update.
 */
export interface WorkspaceSettings extends Omit<WorkspaceSessionDefaults, 'colorTheme'> {
  name: string;
  localMcpEnabled: boolean;
}

/**
 * Holds no id: a client continues with the `LabelNode` that `labels:create` returns.
 */
export interface LabelInput {
  name: string;
  color?: EntityColor | undefined;
  valueType?: LabelValueType | undefined;
  parentId?: string | undefined;
}

/** Where a workspace is asked for, its id and its name both do. */
export interface WorkspaceRequests {
  'workspaces:get': () => Workspace[];
  'workspaces:create': (
    folderPath: string,
    name: string,
    remoteServer?: WorkspaceRemoteServer,
    intent?: 'open-existing-folder',
  ) => Workspace;
  'workspaces:checkSlug': (slug: string) => { exists: boolean; path: string };
  'workspaces:updateRemote': (workspaceId: string, remoteServer: WorkspaceRemoteServer) => { success: true };
  'server:getWorkspaces': () => WorkspaceInfo[];
  'server:createWorkspace': (name: string) => WorkspaceInfo;
  'server:homeDir': () => string;
  'workspace:readImage': (workspace: string, relativePath: string) => string | null;
  'workspace:writeImage': (workspace: string, relativePath: string, base64: string, mimeType: string) => void;
  'workspaceSettings:get': (workspace: string) => WorkspaceSettings | null;
  'workspaceSettings:update': (workspace: string, key: string, value: unknown) => void;
  'statuses:list': (workspace: string) => SessionStatusDef[];
  'statuses:reorder': (workspace: string, orderedIds: string[]) => void;
  'labels:list': (workspace: string) => LabelNode[];
  'labels:create': (workspace: string, input: LabelInput) => LabelNode;
  'labels:delete': (workspace: string, labelId: string) => { stripped: number };
  'views:list': (workspace: string) => SessionView[];
  /** Announced as `labels:changed`. */
  'views:save': (workspace: string, views: SessionView[]) => void;
  'toolIcons:getMappings': () => { id: string; displayName: string; iconDataUrl: string; commands: string[] }[];
  'logo:getUrl': (serviceUrl: string, provider?: string) => string | null;
}

/**
 * Both pushes carry the workspace's id, even though requests also accept its name, so compare
 * against the id. After `labels:changed`, reload the views too, since saving them raises the same
 * push.
 */
export interface WorkspacePushes {
  'statuses:changed': [workspaceId: string];
  'labels:changed': [workspaceId: string];
}
