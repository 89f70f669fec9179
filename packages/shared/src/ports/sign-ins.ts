/** Sign-ins to model accounts, and the store of source sign-ins that wait for a browser. */
export interface SignInsPort {
  /** Refreshed first when it has expired. */
  getValidClaudeOAuthToken(connectionSlug: string): Promise<ClaudeOAuthToken>;
  /** Exchanges the GitHub token for a new Copilot token. */
  refreshGitHubCopilotToken(
    gitHubToken: string,
    options?: { timeoutMs?: number; signal?: AbortSignal },
  ): Promise<CopilotTokens>;

  /** Gives the address that the user opens; the code that the user brings back goes to `exchangeClaudeCode`. */
  prepareClaudeOAuth(): string;
  exchangeClaudeCode(code: string, onStatus?: (message: string) => void): Promise<ClaudeAccountTokens>;
  hasValidOAuthState(): boolean;
  /** Cancels a started Claude sign-in. */
  clearOAuthState(): void;

  prepareChatGptOAuth(): { authUrl: string; state: string; codeVerifier: string };
  exchangeChatGptTokens(code: string, codeVerifier: string): Promise<ChatGptTokens>;

  /** The signal cancels it. */
  loginGitHubCopilot(options: {
    onDeviceCode: (code: { userCode: string; verificationUri: string }) => void;
    onProgress?: (message: string) => void;
    signal?: AbortSignal;
  }): Promise<CopilotTokens>;

  createFlowStore(): { dispose(): void };

  /** Everything up to the address that the user opens: discovery, registration, secrets of the flow. */
  prepareMcpOAuth(mcpUrl: string, options: { callbackPort: number }): Promise<PreparedMcpOAuth>;
}

export interface PreparedMcpOAuth {
  authUrl: string;
  state: string;
  codeVerifier: string;
  tokenEndpoint: string;
  clientId: string;
  redirectUri: string;
}

export interface ClaudeOAuthToken {
  accessToken?: string | undefined;
  /** The stored credential is of an older kind: the user has to sign in again. */
  migrationRequired?: { message: string } | undefined;
}

export interface CopilotTokens {
  /** The Copilot token. */
  access: string;
  /** The GitHub token. */
  refresh: string;
  expires: number;
}

export interface ClaudeAccountTokens {
  accessToken: string;
  refreshToken?: string | undefined;
  expiresAt?: number | undefined;
  scopes?: string[] | undefined;
  account?: { uuid: string; emailAddress: string } | undefined;
  organization?: { uuid: string; name: string } | undefined;
}

export interface ChatGptTokens {
  idToken: string;
  accessToken: string;
  refreshToken?: string | undefined;
  expiresAt?: number | undefined;
}

export const noSignIns: SignInsPort = {
  getValidClaudeOAuthToken: async () => ({}),
  refreshGitHubCopilotToken: async () => unavailable('GitHub Copilot'),
  prepareClaudeOAuth: () => unavailable('Claude'),
  exchangeClaudeCode: async () => unavailable('Claude'),
  hasValidOAuthState: () => false,
  clearOAuthState: () => {},
  prepareChatGptOAuth: () => unavailable('ChatGPT'),
  exchangeChatGptTokens: async () => unavailable('ChatGPT'),
  loginGitHubCopilot: async () => unavailable('GitHub Copilot'),
  createFlowStore: () => ({ dispose: () => {} }),
  prepareMcpOAuth: async () => {
    throw new Error('Signing in to MCP servers is not available.');
  },
};

function unavailable(account: string): never {
  throw new Error(`Signing in with a ${account} account is not available. Use an API key instead.`);
}
