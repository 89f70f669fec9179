import type { CustomEndpoint, ModelSelectionMode } from '@orvik/shared/config/llm-connections';
import type { LlmConnectionSetup, LlmSetupTestParams } from '@orvik/shared/protocol/areas/connections';

/** How a model is reached. */
export type LlmSetupMethod =
  'anthropic_api_key' | 'claude_oauth' | 'omni_chatgpt_oauth' | 'omni_copilot_oauth' | 'omni_api_key';

/** The server makes connections from these templates; further ones of a kind have a number behind. */
const TEMPLATE_SLUGS: Readonly<Record<LlmSetupMethod, string>> = {
  anthropic_api_key: 'anthropic-api',
  claude_oauth: 'claude-max',
  omni_chatgpt_oauth: 'chatgpt-plus',
  omni_copilot_oauth: 'github-copilot',
  omni_api_key: 'omni-api-key',
};

/** What the form about an endpoint hands over. */
export interface EndpointSetupValues {
  /** Empty for providers that take no key. */
  apiKey: string;
  /** Null takes the address of an edited connection away. */
  baseUrl?: string | null | undefined;
  connectionDefaultModel?: string | undefined;
  models?: string[] | undefined;
  omniAuthProvider?: string | undefined;
  modelSelectionMode?: ModelSelectionMode | undefined;
  customEndpoint?: CustomEndpoint | undefined;
  bedrockAuthMethod?: 'iam_credentials' | 'environment' | undefined;
  awsRegion?: string | undefined;
  iamCredentials?: LlmConnectionSetup['iamCredentials'];
}

export type SaveOptions = Omit<EndpointSetupValues, 'apiKey'> & Pick<LlmConnectionSetup, 'oauthIdentity'>;

/** A slug that no stored connection has: a second account must not take the place and the key of the first. */
export function newConnectionSlug(method: LlmSetupMethod, takenSlugs: readonly string[]): string {
  const template = TEMPLATE_SLUGS[method];
  if (!takenSlugs.includes(template)) return template;
  let number = 2;
  while (takenSlugs.includes(`${template}-${number}`)) number += 1;
  return `${template}-${number}`;
}

export function buildSetupPayload(
  method: LlmSetupMethod,
  slug: string,
  credential: string | undefined,
  options: SaveOptions,
): LlmConnectionSetup {
  const { connectionDefaultModel: defaultModel, baseUrl, models, customEndpoint, oauthIdentity, ...omni } = options;
  switch (method) {
    case 'anthropic_api_key':
      return { slug, credential, baseUrl, defaultModel, models, customEndpoint };
    case 'claude_oauth':
      return { slug, credential, oauthIdentity };
    case 'omni_chatgpt_oauth':
    case 'omni_copilot_oauth':
      return { slug, credential };
    case 'omni_api_key':
      return { slug, credential, baseUrl, defaultModel, models, customEndpoint, ...omni };
  }
}

/** Tests what the save will create: an endpoint's protocol decides which backend serves it. */
export function buildTestRequest(
  method: LlmSetupMethod,
  { apiKey, baseUrl, models, omniAuthProvider, customEndpoint }: EndpointSetupValues,
  connectionSlug: string | undefined,
): LlmSetupTestParams {
  const isAnthropic = customEndpoint ? customEndpoint.api === 'anthropic-messages' : method === 'anthropic_api_key';
  return {
    provider: isAnthropic ? 'anthropic' : 'omni',
    apiKey,
    baseUrl: baseUrl ?? undefined,
    model: models?.[0],
    omniAuthProvider,
    customEndpoint,
    connectionSlug,
  };
}
