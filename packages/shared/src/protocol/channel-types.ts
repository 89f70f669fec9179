import type { ConnectionPushes, ConnectionRequests } from './areas/connections.ts';
import type { DesktopPushes, DesktopRequests } from './areas/desktop.ts';
import type { FileRequests } from './areas/files.ts';
import type { ProjectPushes, ProjectRequests } from './areas/projects.ts';
import type { ServerRequests } from './areas/server.ts';
import type { SessionPushes, SessionRequests } from './areas/sessions.ts';
import type { SettingsPushes, SettingsRequests } from './areas/settings.ts';
import type { SignInPushes, SignInRequests } from './areas/sign-in.ts';
import type { TransferRequests } from './areas/transfer.ts';
import type { WorkspacePushes, WorkspaceRequests } from './areas/workspaces.ts';
import type { RpcChannel } from './channels.ts';

/**
 * Request channel → the call as a function type. The files in `areas/` describe the channels; a new file joins the
 * `extends` lists. A channel that none describes takes and gives `unknown`.
 */
interface RpcRequestTypes
  extends ConnectionRequests,
    DesktopRequests,
    FileRequests,
    ProjectRequests,
    ServerRequests,
    SessionRequests,
    SettingsRequests,
    SignInRequests,
    TransferRequests,
    WorkspaceRequests {}

/** Pushed channel → the listener's arguments, likewise. */
interface RpcPushTypes
  extends ConnectionPushes,
    DesktopPushes,
    ProjectPushes,
    SessionPushes,
    SettingsPushes,
    SignInPushes,
    WorkspacePushes {
  /** Raised by the client itself after every reconnection; true when events were missed. */
  '__transport:reconnected': [stale: boolean];
}

export type RequestArgs<C extends string> = C extends keyof RpcRequestTypes
  ? Parameters<RpcRequestTypes[C]>
  : unknown[];

export type RequestResult<C extends string> = C extends keyof RpcRequestTypes
  ? ReturnType<RpcRequestTypes[C]>
  : unknown;

export type PushArgs<C extends string> = C extends keyof RpcPushTypes ? RpcPushTypes[C] : unknown[];

/** @contract Fails to compile when an area describes a channel that the table lacks. */
export type DescribedChannel = Known<keyof RpcRequestTypes | Exclude<keyof RpcPushTypes, '__transport:reconnected'>>;
type Known<C extends RpcChannel> = C;
