import { z } from 'zod';
import { appSettings } from '../../../config/app-settings.ts';
import { type ClaudeTokenGetter, claudeAuthEnv, resolveAuthEnvVars } from '../../../config/claude-auth-env.ts';
import { getQuenlowAnthropicCompatProfile, type LlmConnection } from '../../../config/llm-connections.ts';
import {
  DEFAULT_MODEL,
  getModelById,
  type ModelDefinition,
  normalizeDeprecatedModelId,
} from '../../../config/models.ts';
import { getCredentialManager } from '../../../credentials/manager.ts';
import { type ConnectionTestResult, testClaudeConnection, validateAnthropicConnection } from '../connection-test.ts';
import { fetchFromEndpoint } from '../endpoint-request.ts';
import { resolveClaudeBinaryPath } from '../runtime-paths.ts';
import type { BackendDriver, ConnectionSettings, FetchedModels, FetchModelsRequest } from './types.ts';

const PAGE_SIZE = 100;
const DEFAULT_CONTEXT_WINDOW = 200_000;

const modelsPage = z.object({
  data: z.array(
    z.object({ id: z.string(), display_name: z.string().nullish(), max_input_tokens: z.number().nullish() }),
  ),
  has_more: z.boolean().nullish(),
  last_id: z.string().nullish(),
});

type ListedModel = z.infer<typeof modelsPage>['data'][number];

/** Claude models and Anthropic-compatible endpoints, served by the Claude agent. */
export const anthropicDriver: BackendDriver = {
  buildRuntime() {
    if (!resolveClaudeBinaryPath()) {
      throw new Error('Claude Agent SDK native binary not found. The app package may be corrupted.');
    }
    return {};
  },
  fetchModels,
  testSettings,
  validateStoredConnection,
};

async function fetchModels(request: FetchModelsRequest): Promise<FetchedModels> {
  const listed = await listModels(request);
  if (listed.length === 0) throw new Error('No models returned from Anthropic API');
  const models = listed
    .filter(({ id }) => /^claude-(?!1|2|instant)/.test(id) && normalizeDeprecatedModelId(id) === id)
    .filter(({ id }, index, offered) => offered.findIndex((model) => model.id === id) === index)
    .map(toDefinition);
  return { models, serverDefault: (models.find(({ id }) => id === DEFAULT_MODEL) ?? models[0])?.id };
}

async function listModels({ connection, credentials, timeoutMs }: FetchModelsRequest): Promise<ListedModel[]> {
  const secret = connection.authType === 'oauth' ? credentials.oauthAccessToken : credentials.apiKey;
  const auth = claudeAuthEnv(connection, secret);
  const token = auth?.ANTHROPIC_AUTH_TOKEN ?? auth?.CLAUDE_CODE_OAUTH_TOKEN;
  if (!token && !auth?.ANTHROPIC_API_KEY) throw new Error('Anthropic credentials required to fetch models');
  const headers = {
    'anthropic-version': '2023-06-01',
    ...(token ? { authorization: `Bearer ${token}` } : { 'x-api-key': auth?.ANTHROPIC_API_KEY ?? '' }),
  };

  const baseUrl = connection.baseUrl?.trim() || appSettings.anthropicApiUrl;
  const models: ListedModel[] = [];
  const cursors = new Set<string>();
  let after: string | undefined;
  do {
    if (after) cursors.add(after);
    const query = new URLSearchParams({ limit: String(PAGE_SIZE), ...(after && { after_id: after }) });
    const response = await fetchFromEndpoint(baseUrl, `/v1/models?${query}`, {
      headers,
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!response.ok) throw new Error(`Anthropic /v1/models failed: ${response.status} ${response.statusText}`);
    const page = modelsPage.parse(await response.json());
    models.push(...page.data);
    after = (page.has_more && page.last_id) || undefined;
    // An endpoint that repeats a cursor would never come to an end.
  } while (after && !cursors.has(after));
  return models;
}

function toDefinition({ id, display_name, max_input_tokens }: ListedModel): ModelDefinition {
  return (
    getModelById(id) ?? {
      id,
      name: display_name || id,
      shortName: deriveShortName(id),
      description: '',
      provider: 'anthropic',
      contextWindow: max_input_tokens || DEFAULT_CONTEXT_WINDOW,
    }
  );
}

/** "claude-3-5-haiku-20241022" gives "Haiku". */
function deriveShortName(id: string): string {
  const stem = id
    .replace('claude-', '')
    .replace(/-\d{8}$/, '')
    .replace(/-latest$/, '');
  const family = stem
    .replace(/^[\d.-]+/, '')
    .replace(/-[\d.]+$/, '')
    .replace(/^-/, '');
  return family ? family.charAt(0).toUpperCase() + family.slice(1) : stem;
}

async function testSettings({ apiKey, model, baseUrl, timeoutMs }: ConnectionSettings): Promise<ConnectionTestResult> {
  const profile = getQuenlowAnthropicCompatProfile(baseUrl);
  const authType = profile?.authMode === 'auth_token' ? 'bearer_token' : 'api_key';
  const envVars = claudeAuthEnv({ authType, baseUrl }, apiKey);
  if (!envVars) return { success: false, error: 'API key is required' };
  const smallModel = profile?.miniModel ?? model;
  // An endpoint of its own doesn't know the models that the agent uses beside the given one.
  const tiers = baseUrl && {
    ANTHROPIC_DEFAULT_OPUS_MODEL: model,
    ANTHROPIC_DEFAULT_SONNET_MODEL: model,
    ANTHROPIC_DEFAULT_HAIKU_MODEL: smallModel,
    CLAUDE_CODE_SUBAGENT_MODEL: smallModel,
  };
  return testClaudeConnection({ model, envVars: { ...envVars, ...tiers }, timeoutMs });
}

async function validateStoredConnection(
  connection: LlmConnection,
  getClaudeToken: ClaudeTokenGetter,
): Promise<ConnectionTestResult> {
  if (connection.authType === 'oauth') {
    const token = await getClaudeToken(connection.slug);
    if (token.accessToken) return { success: true };
    const error = token.migrationRequired?.message ?? 'OAuth token expired. Please re-authenticate.';
    return { success: false, error };
  }
  const auth = await resolveAuthEnvVars(connection, getCredentialManager(), getClaudeToken);
  if (!auth.success) return { success: false, error: 'Could not retrieve credentials' };
  if (connection.authType === 'environment') {
    const key = process.env.ANTHROPIC_API_KEY;
    if (!key) return { success: false, error: 'ANTHROPIC_API_KEY environment variable not set' };
    auth.envVars.ANTHROPIC_API_KEY = key;
  }
  return validateAnthropicConnection({ model: connection.defaultModel ?? DEFAULT_MODEL, envVars: auth.envVars });
}
