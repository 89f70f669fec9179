import type { Workspace } from '../../config/stored-config.ts';
import type { PreparedMcpOAuth } from '../../ports/sign-ins.ts';
import type { McpValidationResult } from '../../ports/sources.ts';
import type { OAuthIdentity } from './connections.ts';

/** How a sign-in ended. */
export interface SignInResult {
  success: boolean;
  error?: string | undefined;
  /** Address of the account, where the server learnt it. */
  email?: string | undefined;
}

export interface OAuthStartRequest {
  sourceSlug: string;
  callbackUrl: string;
  sessionId?: string | undefined;
  authRequestId?: string | undefined;
  /** Wait for a live sign-in of the same source instead of starting another. */
  joinLive?: boolean | undefined;
  /** End the live sign-in and start anew. */
  restart?: boolean | undefined;
}

export type OAuthStartResult =
  | { joined: true; flowId: string; expiresInMs?: number | undefined }
  | { joined?: false | undefined; authUrl: string; state: string; flowId: string; expiresInMs?: number | undefined };

/** How the application is signed in, with secrets masked. */
export interface AuthState {
  billing: {
    /** Of the default connection; null without one. */
    type: 'api_key' | 'oauth_token' | null;
    hasCredentials: boolean;
    apiKey: string | null;
    claudeOAuthToken: string | null;
    migrationRequired?: unknown;
  };
  workspace: { hasWorkspace: boolean; active: Workspace | null };
}

/** What the first-run set-up still has to do. */
export interface SetupNeeds {
  needsBillingConfig: boolean;
  needsCredentials: boolean;
  isFullyConfigured: boolean;
  needsMigration?: unknown;
}

export type McpOAuthStart =
  | ({ success: true } & Pick<
      PreparedMcpOAuth,
      'authUrl' | 'state' | 'codeVerifier' | 'tokenEndpoint' | 'clientId' | 'redirectUri'
    >)
  | { success: false; error: string };

export interface SignInRequests {
  'onboarding:getAuthState': () => { authState: AuthState; setupNeeds: SetupNeeds };
  'oauth:start': (request: OAuthStartRequest) => OAuthStartResult;
  'oauth:status': (request: { flowId: string }) => {
    live: boolean;
    expiresInMs?: number | undefined;
    outcome?: SignInResult | undefined;
  };
  'oauth:cancel': (request: { flowId: string; state: string; error?: string | undefined }) => void;
  'oauth:complete': (request: { flowId: string; code: string; state: string }) => SignInResult;
  'onboarding:validateMcp': (mcpUrl: string, accessToken?: string) => McpValidationResult;
  /** The caller listens on the port and exchanges the code itself. */
  'onboarding:startMcpOAuth': (mcpUrl: string, callbackPort: number) => McpOAuthStart;
  'onboarding:startClaudeOAuth': () => { success: boolean; authUrl?: string | undefined; error?: string | undefined };
  'onboarding:exchangeClaudeCode': (
    authorizationCode: string,
    connectionSlug: string,
  ) => {
    success: boolean;
    /** Masked: the server keeps the token, also when the mask is sent back as a credential. */
    token?: string | undefined;
    identity?: OAuthIdentity | undefined;
    error?: string | undefined;
  };
  'onboarding:hasClaudeOAuthState': () => boolean;
  'onboarding:clearClaudeOAuthState': () => { success: true };
  'onboarding:deferSetup': () => { success: true };
}

export interface SignInPushes {
  'copilot:deviceCode': [code: { userCode: string; verificationUri: string }];
}
