import type { SetupNeeds, SignInResult } from '@orvik/shared/protocol/areas/sign-in';
import type { PushArgs, RequestArgs, RequestResult } from '@orvik/shared/protocol/channel-types';
import type { TransportConnectionState } from '@orvik/shared/protocol/rpc';
import type { ImportSessionResult } from '@orvik/shared/protocol/session-records';
import type { CHANNEL_MAP } from '../transport/channel-map.ts';
import type { PagePdfExport, PagePdfResult, TransferProgress } from './host-channels.ts';

/** The object `desktopAPI`, through which a window page reaches everything outside itself. */
export type DesktopApi = Omit<ClientApi<typeof CHANNEL_MAP>, keyof BridgeApi> & BridgeApi;

/** The API that a table of methods and channels stands for. */
export type ClientApi<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends string ? ClientMethod<Name, Table[Name]> : ClientApi<Table[Name]>;
};

type ClientMethod<Name, Channel extends string> = Name extends `on${infer Event}`
  ? Event extends Capitalize<Event>
    ? (callback: (...args: PushArgs<Channel>) => void) => () => void
    : Call<Channel>
  : Call<Channel>;

type Call<Channel extends string> = (...args: RequestArgs<Channel>) => Promise<RequestResult<Channel>>;

/** Methods that are more than one call on one channel. */
export interface BridgeApi {
  getSetupNeeds(): Promise<SetupNeeds>;
  /** Whether the server that serves the channel has it; may change with the workspace. */
  isChannelAvailable(channel: string): boolean;
  getRuntimeEnvironment(): 'desktop';
  getTransportConnectionState(): Promise<TransportConnectionState>;
  /** Calls back at once with the current state; returns the function that stops it. */
  onTransportConnectionStateChanged(callback: (state: TransportConnectionState) => void): () => void;
  reconnectTransport(): Promise<void>;
  /** Signs in to a source of the workspace in the user's browser. Never rejects. */
  performOAuth(request: SourceSignInRequest): Promise<SignInResult>;
  /** Opens the Claude sign-in page; the code that it shows goes to `exchangeClaudeCode`. */
  startClaudeOAuth(): Promise<RequestResult<'onboarding:startClaudeOAuth'>>;
  startChatGptOAuth(connectionSlug: string): Promise<SignInResult>;
  relaunchApp(): Promise<void>;
  removeWorkspace(workspaceId: string): Promise<boolean>;
  invokeOnServer(url: string, token: string, channel: string, ...args: unknown[]): Promise<unknown>;
  transferSessionToWorkspace(
    sessionId: string,
    targetWorkspaceId: string,
    sessionIndex?: number,
    sessionCount?: number,
  ): Promise<ImportSessionResult>;
  exportPagePdf(page: PagePdfExport): Promise<PagePdfResult>;
  onTransferProgress(callback: (progress: TransferProgress) => void): () => void;
  getSystemWarnings(): Promise<{ vcredistMissing: boolean; downloadUrl?: string | undefined }>;
  getWindowVibrancy(): 'under-window' | 'mica' | null;
  changeLanguage(language: string): Promise<void>;
  /** Path on disk of a file that was dropped or chosen; null when it has none. */
  getFilePath(file: File): Promise<string | null>;
}

export interface SourceSignInRequest {
  sourceSlug: string;
  /** The session and its request that the sign-in answers. */
  sessionId?: string | undefined;
  authRequestId?: string | undefined;
  /** End a running sign-in to the same source and start anew. */
  restart?: boolean | undefined;
}
