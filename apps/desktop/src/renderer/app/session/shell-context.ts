import type { LlmConnectionWithStatus } from '@orvik/shared/config/llm-connections';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { LabelNode } from '@orvik/shared/labels/types';
import type { LoadedSkill } from '@orvik/shared/ports/skills';
import type { LoadedSource } from '@orvik/shared/ports/sources';
import type { StoredAttachment } from '@orvik/shared/protocol/messages';
import type { CreateSessionOptions, SendMessageOptions, Session } from '@orvik/shared/protocol/session-records';
import type { SessionStatusDef } from '@orvik/shared/statuses/types';
import type { FileAttachment } from '@orvik/shared/utils/files';
import type { SessionView } from '@orvik/shared/views/storage';
import { createContext, type ReactNode, useContext } from 'react';
import type { SessionOptions } from './types.ts';

/** What everything inside the window's shell may read and do. The window root provides it. */
export interface AppShellState {
  workspaces: readonly Workspace[];
  activeWorkspaceId: string | null;
  activeWorkspaceSlug: string | null;
  /** One layer at a time: the window is narrower than 940 px. */
  isCompactMode: boolean;

  llmConnections: readonly LlmConnectionWithStatus[];
  /** The user has put the set-up off: nothing can answer. */
  isWithoutModel: boolean;
  /** In display order. */
  sessionStatuses: readonly SessionStatusDef[];
  /** The label tree. */
  labels: readonly LabelNode[];
  /** The saved filters. */
  views: readonly SessionView[];
  sources: readonly LoadedSource[];
  skills: readonly LoadedSkill[];

  /** By session id; a session without an entry has the defaults. */
  sessionOptions: ReadonlyMap<string, SessionOptions>;
  onSessionOptionsChange(sessionId: string, change: Partial<SessionOptions>): void;
  onSessionStatusChange(sessionId: string, statusId: string): void;
  onSessionLabelsChange(sessionId: string, labels: string[]): void;

  onCreateSession(workspaceId: string, options?: CreateSessionOptions): Promise<Session>;
  /** Shows the message at once; rejects when the server did not take it. */
  onSendMessage(sessionId: string, text: string, message?: MessageExtras): Promise<void>;

  /** The window changes to another workspace, once its server has agreed. */
  onSelectWorkspace(workspaceId: string): Promise<void>;
  /** Asks for the list anew: after one was added, changed or removed. */
  onRefreshWorkspaces(): Promise<void>;
  /** In an overlay, or with the system's program for it. A relative path belongs to the folder, such as a session's. */
  onOpenFile(path: string, folder?: string): void;
  onOpenUrl(url: string): void;

  /** Stands first in every panel's header. */
  leadingAction?: ReactNode;
  /** Stands last there. */
  rightSidebarButton?: ReactNode;
}

export interface MessageExtras extends SendMessageOptions {
  attachments?: FileAttachment[] | undefined;
  storedAttachments?: StoredAttachment[] | undefined;
}

export const AppShellContext = createContext<AppShellState | null>(null);

/** Null outside the shell, as in set-up. */
export function useAppShell(): AppShellState | null {
  return useContext(AppShellContext);
}
