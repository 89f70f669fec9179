import type { Ports } from '@orvik/shared/ports/ports';
import type { SignInsPort } from '@orvik/shared/ports/sign-ins';
import type { ModelRefreshService } from '../model-fetchers/refresh-service.ts';
import type { ServerPlatform } from '../runtime/platform.ts';
import type { SessionManager } from '../sessions/SessionManager.ts';

/** What every handler family gets; one record for the life of the server. */
export interface HandlerDeps {
  sessionManager: SessionManager;
  platform: ServerPlatform;
  ports: Ports;
  modelRefresh: ModelRefreshService;
  /** Source sign-ins that wait for a browser. */
  oauthFlowStore: ReturnType<SignInsPort['createFlowStore']>;
  /** The desktop's windows; absent without any. */
  windowManager?: WindowDirectory | undefined;
  /** Calls back with the id of every client that goes. */
  onClientDisconnected(listener: (clientId: string) => void): void;
  /** Ends what a family keeps running, when the server stops. */
  onServerStop(end: () => void | Promise<void>): void;
}

/** Which window of this process shows which workspace. */
export interface WindowDirectory {
  /** Null for a window that is unknown. */
  getWorkspaceForWindow(webContentsId: number): string | null;
  /** Also takes in a window that exists and was not known. */
  updateWindowWorkspace(webContentsId: number, workspaceId: string): void;
  getAllWindowsForWorkspace(workspaceId: string): readonly unknown[];
}
