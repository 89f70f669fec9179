import type { LlmConnection } from '../../../config/llm-connections.ts';
import { type ModelDefinition, stripOmniPrefix } from '../../../config/models.ts';
import { getCatalogueModels, getOmniModels } from '../../../config/omni-catalogue.ts';
import { createLogger } from '../../../utils/debug.ts';
import { messageOf } from '../../../utils/errors.ts';
import type { ConnectionTestResult } from '../connection-test.ts';
import { fetchFromEndpoint } from '../endpoint-request.ts';
import { resolveOmniRuntimePaths } from '../runtime-paths.ts';
import type { BackendRuntime } from '../types.ts';
import { fetchCopilotModels } from './copilot-models.ts';
import type { BackendDriver, ConnectionSettings, FetchedModels, FetchModelsRequest } from './types.ts';

const log = createLogger('omni-driver');

/** Models of all other providers, served by the agent server. */
export const omniDriver: BackendDriver = {
  buildRuntime,
  fetchModels,
  testSettings,
  // Its credentials are proven by the first message.
  validateStoredConnection: async () => ({ success: true }),
};

function buildRuntime(connection: LlmConnection | null): BackendRuntime {
  return {
    paths: resolveOmniRuntimePaths(),
    omniAuthProvider: connection?.omniAuthProvider,
    baseUrl: connection?.baseUrl,
    customEndpoint: connection?.customEndpoint,
    customModels: connection?.models?.map(toCustomModel),
  };
}

/** Only what the agent server can't know of a model by itself. */
function toCustomModel(model: string | ModelDefinition) {
  if (typeof model === 'string') return model;
  const { id, contextWindow, supportsImages } = model;
  if (!contextWindow && supportsImages === undefined) return id;
  return { id, ...(contextWindow && { contextWindow }), ...(supportsImages !== undefined && { supportsImages }) };
}

async function fetchModels(request: FetchModelsRequest): Promise<FetchedModels> {
  const { connection, credentials } = request;
  const gitHubToken = credentials.oauthRefreshToken ?? credentials.oauthAccessToken;
  if (connection.omniAuthProvider === 'github-copilot' && gitHubToken) {
    return { models: await copilotModels(gitHubToken, request) };
  }
  const models = getOmniModels(connection.omniAuthProvider);
  if (models.length > 0) return { models };
  throw new Error(`No Omni models found for provider: ${connection.omniAuthProvider ?? 'all'}`);
}

/** What the account may use now, else what the catalogue knows of the provider. */
async function copilotModels(gitHubToken: string, request: FetchModelsRequest): Promise<ModelDefinition[]> {
  try {
    const live = await fetchCopilotModels(gitHubToken, request);
    if (live.length > 0) return live;
  } catch (error) {
    log.warn('Live list of GitHub Copilot models failed:', messageOf(error));
  }
  const known = getOmniModels('github-copilot');
  if (known.length === 0) throw new Error('No Copilot models available from any source.');
  log.warn(`Falling back to ${known.length} GitHub Copilot models of the catalogue`);
  return known;
}

/** One small request where the provider speaks Anthropic's protocol. */
async function testSettings(settings: ConnectionSettings): Promise<ConnectionTestResult | undefined> {
  const { omniAuthProvider, baseUrl, apiKey, timeoutMs } = settings;
  if (!omniAuthProvider) return undefined;
  const requested = stripOmniPrefix(settings.model);
  const known = getCatalogueModels(omniAuthProvider);
  const model = known.find(({ id }) => id === requested) ?? known[0];
  if (model?.api !== 'anthropic-messages') return undefined;
  const endpoint = baseUrl || model.baseUrl || known[0]?.baseUrl;
  if (!endpoint) return { success: false, error: 'Could not determine API endpoint for provider' };

  const modelId = omniAuthProvider === 'minimax-cn' ? requested.replace(/^MiniMax-/, '') : requested;
  try {
    const response = await fetchFromEndpoint(endpoint, '/v1/messages', {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' },
      body: JSON.stringify({ model: modelId, max_tokens: 16, messages: [{ role: 'user', content: 'Say ok' }] }),
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (response.ok) return { success: true };
    const text = await response.text().catch(() => '');
    return { success: false, error: `${response.status} ${text}`.slice(0, 500) };
  } catch (error) {
    const timedOut = error instanceof Error && error.name === 'TimeoutError';
    return { success: false, error: timedOut ? 'Connection test timed out' : messageOf(error) };
  }
}
