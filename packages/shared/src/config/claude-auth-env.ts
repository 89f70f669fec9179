import type { CredentialManager } from '../credentials/manager.ts';
import type { SignInsPort } from '../ports/sign-ins.ts';
import type { LlmAuthType, LlmConnection } from './llm-connections.ts';

/** The variables by which the Claude subprocess learns its endpoint and its credential. */
const CONNECTION_KEYS = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'ANTHROPIC_BASE_URL',
] as const;

/** The models that the subprocess takes for its tiers and subagents. */
const MODEL_TIER_KEYS = [
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'CLAUDE_CODE_SUBAGENT_MODEL',
] as const;

/** They would send the Claude subprocess to Amazon Bedrock, which only the multi-provider backend serves. */
const CLAUDE_BEDROCK_ROUTING_ENV_KEYS = [
  'CLAUDE_CODE_USE_BEDROCK',
  'AWS_BEARER_TOKEN_BEDROCK',
  'ANTHROPIC_BEDROCK_BASE_URL',
] as const;

/** Sent where an endpoint wants a key but needs none. */
const KEYLESS_PLACEHOLDER = 'not-needed';

/** The values are secrets: they go into environments and never into a log. */
export type ClaudeAuthEnv = Partial<Record<(typeof CONNECTION_KEYS)[number], string>>;

export type ResolvedClaudeAuth = { envVars: ClaudeAuthEnv } & ({ success: true } | { success: false; warning: string });

/** Gives a Claude account's access token, refreshed when it has expired. */
export type ClaudeTokenGetter = SignInsPort['getValidClaudeOAuthToken'];

/** What a connection sets in the environment of the Claude subprocess; nothing for multi-provider connections. */
export async function resolveAuthEnvVars(
  connection: LlmConnection,
  credentials: Pick<CredentialManager, 'getLlmApiKey'>,
  getClaudeToken: ClaudeTokenGetter,
): Promise<ResolvedClaudeAuth> {
  const { slug, providerType, authType, baseUrl } = connection;
  if (providerType !== 'anthropic') return { success: true, envVars: {} };

  const secret = authType === 'oauth' ? (await getClaudeToken(slug)).accessToken : await credentials.getLlmApiKey(slug);
  const envVars = claudeAuthEnv({ authType, baseUrl }, secret);
  if (envVars) return { success: true, envVars };
  return {
    success: false,
    envVars: baseUrl ? { ANTHROPIC_BASE_URL: baseUrl } : {},
    warning: authType === 'oauth' ? `Failed to get OAuth token for: ${slug}` : `No API key found for: ${slug}`,
  };
}

/**
 * The same for settings whose secret is at hand; undefined when they need a secret and have none. Fails for one that
 * can't be sent.
 */
export function claudeAuthEnv(
  { authType, baseUrl }: { authType: LlmAuthType; baseUrl?: string | undefined },
  storedSecret?: string,
): ClaudeAuthEnv | undefined {
  const secret = storedSecret?.trim();
  assertSendable(secret);
  const endpoint: ClaudeAuthEnv = baseUrl ? { ANTHROPIC_BASE_URL: baseUrl } : {};
  switch (authType) {
    case 'oauth':
      return secret ? { ...endpoint, CLAUDE_CODE_OAUTH_TOKEN: secret } : undefined;
    case 'bearer_token':
      return secret ? { ...endpoint, ANTHROPIC_AUTH_TOKEN: secret } : undefined;
    case 'api_key':
    case 'api_key_with_endpoint': {
      const key = secret || (baseUrl && KEYLESS_PLACEHOLDER);
      return key ? { ...endpoint, ANTHROPIC_API_KEY: key } : undefined;
    }
    case 'none':
      return baseUrl ? { ...endpoint, ANTHROPIC_API_KEY: KEYLESS_PLACEHOLDER } : endpoint;
    default:
      return endpoint;
  }
}

/** Whoever is given such a secret repeats it in an error, which then stands in logs and transcripts. */
export function assertSendable(secret = ''): void {
  if (/^[\x20-\x7e]*$/.test(secret)) return;
  throw new Error('The key holds a line break or another character that no key has. Copy it again.');
}

/**
 * Blanks what is not set: a subprocess must inherit neither the key nor the host nor the models of another connection,
 * whose variables may stand in this process's environment.
 */
export function isolateClaudeEnv(envVars: Record<string, string>): Record<string, string> {
  const blank = Object.fromEntries([...CONNECTION_KEYS, ...MODEL_TIER_KEYS].map((key) => [key, '']));
  return { ...blank, ...envVars };
}

export function clearClaudeBedrockRoutingEnvVars(env: Record<string, string | undefined>): void {
  for (const key of CLAUDE_BEDROCK_ROUTING_ENV_KEYS) delete env[key];
}
