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

export interface SignInRequests {
  'oauth:start': (request: OAuthStartRequest) => OAuthStartResult;
  'oauth:status': (request: { flowId: string }) => {
    live: boolean;
    expiresInMs?: number | undefined;
    outcome?: SignInResult | undefined;
  };
  'oauth:cancel': (request: { flowId: string; state: string; error?: string | undefined }) => void;
  'oauth:complete': (request: { flowId: string; code: string; state: string }) => SignInResult;
  'onboarding:startClaudeOAuth': () => { success: boolean; authUrl?: string | undefined; error?: string | undefined };
  'onboarding:exchangeClaudeCode': (
    authorizationCode: string,
    connectionSlug: string,
  ) => {
    success: boolean;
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
