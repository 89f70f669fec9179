import type { ClaudeTokenGetter } from '../../../config/claude-auth-env.ts';
import type { LlmConnection } from '../../../config/llm-connections.ts';
import type { ModelDefinition } from '../../../config/models.ts';
import type { SignInsPort } from '../../../ports/sign-ins.ts';
import type { ConnectionTestResult } from '../connection-test.ts';
import type { BackendRuntime } from '../types.ts';

/** What a connection's provider may be asked with; read by the caller from the credential store. */
export interface ConnectionCredentials {
  apiKey?: string | undefined;
  oauthAccessToken?: string | undefined;
  oauthRefreshToken?: string | undefined;
}

export interface FetchModelsRequest {
  connection: LlmConnection;
  credentials: ConnectionCredentials;
  /** For each request. */
  timeoutMs: number;
  signIns: Pick<SignInsPort, 'refreshGitHubCopilotToken'>;
}

export interface FetchedModels {
  models: ModelDefinition[];
  /** The model that the provider suggests as default. */
  serverDefault?: string | undefined;
}

/** Settings that a user is about to save. */
export interface ConnectionSettings {
  apiKey: string;
  model: string;
  baseUrl?: string | undefined;
  omniAuthProvider?: string | undefined;
  timeoutMs: number;
}

/** What differs between the two backend families below their agent classes. */
export interface BackendDriver {
  /** Fails when the backend can't run on this machine. */
  buildRuntime(connection: LlmConnection | null): BackendRuntime;
  fetchModels(request: FetchModelsRequest): Promise<FetchedModels>;
  /** Undefined where only a real completion can tell. */
  testSettings(settings: ConnectionSettings): Promise<ConnectionTestResult | undefined>;
  validateStoredConnection(connection: LlmConnection, getClaudeToken: ClaudeTokenGetter): Promise<ConnectionTestResult>;
}
