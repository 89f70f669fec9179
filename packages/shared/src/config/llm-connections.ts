import type { ModelDefinition } from './models.ts';

/**
 * Which backend serves a connection. "anthropic" is the Claude backend, also for compatible endpoints;
 * "omni" one of the multi-provider client's providers; "omni_compat" an endpoint that the user names.
 */
export type LlmProviderType = 'anthropic' | 'omni' | 'omni_compat';

export type LlmAuthType =
  | 'api_key'
  | 'api_key_with_endpoint'
  /** A key that the endpoint expects as a bearer token. */
  | 'bearer_token'
  | 'oauth'
  | 'iam_credentials'
  | 'service_account_file'
  /** Credentials that the provider's client finds in the process environment. */
  | 'environment'
  | 'none';

export type ModelSelectionMode = 'automaticallySyncedFromProvider' | 'userDefined3Tier';

export type CustomEndpointApi = 'openai-completions' | 'anthropic-messages';

export interface CustomEndpoint {
  api: CustomEndpointApi;
  /** Whether the endpoint's models accept images unless a model says otherwise. */
  supportsImages?: boolean;
}

/** What a message sent during a running turn does: steer that turn, or wait for the next. */
export type MidStreamBehavior = 'steer' | 'queue';

/** One configured way of reaching a model provider. Its secrets lie in the credential store under the slug. */
export interface LlmConnection {
  /** Never changes after creation: credentials and session headers refer to it. */
  slug: string;
  name: string;
  providerType: LlmProviderType;
  /** Connection type of the oldest form ("anthropic", "openai", "openai-compat"). */
  type?: string;
  authType: LlmAuthType;
  /** Milliseconds since the epoch, like the other times here. */
  createdAt: number;
  baseUrl?: string;
  models?: (string | ModelDefinition)[];
  /** Model of new sessions. */
  defaultModel?: string;
  /** Whether a refresh replaces `models`, or the user's own choice stays. */
  modelSelectionMode?: ModelSelectionMode;
  /** The multi-provider client's provider id; on "omni_compat" connections the endpoint's protocol family. */
  omniAuthProvider?: string;
  customEndpoint?: CustomEndpoint;
  /** Absent: the provider type's default. */
  midStreamBehavior?: MidStreamBehavior;
  oauthAccountUuid?: string;
  oauthAccountEmail?: string;
  oauthOrganizationUuid?: string;
  oauthOrganizationName?: string;
  oauthProfileVerifiedAt?: number;
  lastUsedAt?: number;
}

/** A connection as windows receive it; the added fields are never stored. */
export interface LlmConnectionWithStatus extends LlmConnection {
  isDefault: boolean;
  isAuthenticated: boolean;
}
