/*
 * Describes the calls and pushes through which a client manages model connections, as types alone,
 * so nothing here exists at run time. A connection can be saved whole or sent as a partial set-up,
 * and a set-up can be tried with its own test parameters. The ChatGPT sign-in is a chain: starting
 * it yields `flowId` and `state`, completing it hands both back with the code, and cancelling
 * needs the `state` alone. After a change the push carries no data, so a listener has to ask again
 * for what it shows.
 */
import type {
  CustomEndpoint,
  LlmAuthType,
  LlmConnection,
  LlmConnectionWithStatus,
  ModelSelectionMode,
} from '../../config/llm-connections.ts';
import type { ThinkingLevel } from '../../config/thinking-levels.ts';

/**
 * A failure travels as a value. `error` is optional even when `success` is false, so a caller
 * needs a text of its own to fall back on.
 */
type Outcome = { success: boolean; error?: string | undefined };

/** The guided set-up of a connection. An absent field stays as it is. */
export interface LlmConnectionSetup {
  slug: string;
  updateOnly?: boolean | undefined;
  /** Null removes the address. */
  baseUrl?: string | null | undefined;
  /** A key or an access token; a masked key counts as unchanged. */
  credential?: string | undefined;
  /** Null removes it. */
  defaultModel?: string | null | undefined;
  /** Null removes them. */
  models?: LlmConnection['models'] | null | undefined;
  modelSelectionMode?: ModelSelectionMode | undefined;
  customEndpoint?: CustomEndpoint | undefined;
  omniAuthProvider?: string | undefined;
  bedrockAuthMethod?: LlmAuthType | undefined;
  oauthIdentity?: OAuthIdentity | undefined;
  awsRegion?: string | undefined;
  /**
   * The two keys can only be given together, while the session token may be missing. Leaving out
   * the whole object keeps what is stored.
   */
  iamCredentials?: { accessKeyId: string; secretAccessKey: string; sessionToken?: string | undefined } | undefined;
}

/**
 * `onboarding:exchangeClaudeCode` returns this shape and `LlmConnectionSetup` accepts it, so a
 * client can pass an identity on unchanged. Every level may be absent; read it with optional
 * chaining.
 */
export interface OAuthIdentity {
  account?: { uuid?: string | undefined; emailAddress?: string | undefined } | undefined;
  organization?: { uuid?: string | undefined; name?: string | undefined } | undefined;
}

/** A model of the multi-provider catalogue. Costs are in dollars for a million tokens. */
export interface ProviderModel {
  id: string;
  name: string;
  /**
   * With a value of 3, a prompt of 200,000 tokens costs 0.2 × 3 = 0.60 dollars.
   */
  costInput: number;
  costOutput: number;
  contextWindow: number;
  reasoning: boolean;
}

/**
 * Unlike `LlmConnectionSetup`, this has no null for "remove": a field is either given or absent.
 * The secret is called `apiKey` here and `credential` there, so one object can't simply be passed
 * as the other.
 */
export interface LlmSetupTestParams {
  provider: 'anthropic' | 'omni';
  apiKey?: string | undefined;
  baseUrl?: string | undefined;
  model?: string | undefined;
  omniAuthProvider?: string | undefined;
  customEndpoint?: CustomEndpoint | undefined;
  /** The connection that is being edited. */
  connectionSlug?: string | undefined;
}

/**
 * Each key is a channel name, and its function type gives the arguments and the result.
 * `setWorkspaceDefault` accepts a null slug, whereas `setDefault` needs a real one.
 */
export interface ConnectionRequests {
  'LLM_Connection:list': () => LlmConnection[];
  'LLM_Connection:listWithStatus': () => LlmConnectionWithStatus[];
  'LLM_Connection:get': (slug: string) => LlmConnection | null;
  /** Masked; the clear key never leaves the server. */
  'LLM_Connection:getApiKey': (slug: string) => string | null;
  'LLM_Connection:save': (connection: LlmConnection) => Outcome;
  'LLM_Connection:delete': (slug: string) => Outcome;
  'LLM_Connection:test': (slug: string) => Outcome;
  'LLM_Connection:setDefault': (slug: string) => Outcome;
  'LLM_Connection:setWorkspaceDefault': (workspaceId: string, slug: string | null) => Outcome;
  'LLM_Connection:refreshModels': (slug: string) => Outcome;
  'settings:setupLlmConnection': (setup: LlmConnectionSetup) => Outcome;
  'settings:testLlmConnectionSetup': (params: LlmSetupTestParams) => Outcome;
  'settings:getDefaultThinkingLevel': () => ThinkingLevel;
  'settings:setDefaultThinkingLevel': (level: ThinkingLevel) => { success: true };
  'omni:getApiKeyProviders': () => { key: string; label: string; placeholder: string }[];
  'omni:getProviderBaseUrl': (provider: string) => string | undefined;
  /** The most expensive first. */
  'omni:getProviderModels': (provider: string) => { models: ProviderModel[]; totalCount: number };
  'chatgpt:startOAuth': (connectionSlug: string) => { authUrl: string; state: string; flowId: string };
  'chatgpt:completeOAuth': (request: { flowId: string; code: string; state: string }) => Outcome;
  'chatgpt:cancelOAuth': (request: { state: string }) => { success: true };
  'chatgpt:getAuthStatus': (connectionSlug: string) => {
    authenticated: boolean;
    expiresAt?: number | undefined;
    hasRefreshToken?: boolean | undefined;
  };
  'chatgpt:logout': (connectionSlug: string) => { success: boolean };
  'copilot:startOAuth': (connectionSlug: string) => Outcome;
  'copilot:cancelOAuth': () => { success: true };
  'copilot:getAuthStatus': (connectionSlug: string) => { authenticated: boolean };
  'copilot:logout': (connectionSlug: string) => { success: boolean };
}

export interface ConnectionPushes {
  'LLM_Connection:changed': [];
}
