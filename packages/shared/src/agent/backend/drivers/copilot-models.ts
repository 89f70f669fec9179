import { z } from 'zod';
import { getBaseUrlFromToken } from '../../../auth/copilot-token.ts';
import type { ModelDefinition } from '../../../config/models.ts';
import { createLogger } from '../../../utils/debug.ts';
import type { FetchModelsRequest } from './types.ts';

/** The service answers known editors only. */
const COPILOT_HEADERS = {
  'User-Agent': 'GitHubCopilotChat/0.35.0',
  'Editor-Version': 'vscode/1.107.0',
  'Editor-Plugin-Version': 'copilot-chat/0.35.0',
  'Copilot-Integration-Id': 'vscode-chat',
};

const EXCLUDED_MODELS = /^gpt-(?:4|3\.5)/;
const DEFAULT_CONTEXT_WINDOW = 200_000;

const copilotModel = z.object({
  id: z.string(),
  name: z.string().nullish(),
  supportedReasoningEfforts: z.array(z.unknown()).nullish(),
  supported_reasoning_efforts: z.array(z.unknown()).nullish(),
  policy: z.object({ state: z.string().nullish() }).nullish(),
  capabilities: z.object({ limits: z.object({ max_context_window_tokens: z.number().nullish() }).nullish() }).nullish(),
});
const modelsAnswer = z.object({
  models: z.array(copilotModel).nullish(),
  data: z.array(copilotModel).nullish(),
});

type CopilotModel = z.infer<typeof copilotModel>;

const log = createLogger('copilot-models');

/** The models that the account's policy allows. */
export async function fetchCopilotModels(
  gitHubToken: string,
  { signIns, timeoutMs }: Pick<FetchModelsRequest, 'signIns' | 'timeoutMs'>,
): Promise<ModelDefinition[]> {
  const { access } = await signIns.refreshGitHubCopilotToken(gitHubToken, { timeoutMs });
  const models = await listModels(apiUrlOf(access), access, timeoutMs);
  logPolicies(models);
  return models
    .filter(({ id, policy }) => policy?.state === 'enabled' && !EXCLUDED_MODELS.test(id))
    .map((model) => {
      const name = model.name || model.id;
      const efforts = model.supportedReasoningEfforts ?? model.supported_reasoning_efforts ?? [];
      return {
        id: model.id,
        name,
        shortName: name,
        description: '',
        provider: 'omni',
        contextWindow: model.capabilities?.limits?.max_context_window_tokens || DEFAULT_CONTEXT_WINDOW,
        supportsThinking: efforts.length > 0,
      };
    });
}

async function listModels(apiUrl: string, token: string, timeoutMs: number): Promise<CopilotModel[]> {
  const response = await fetch(`${apiUrl}/models`, {
    headers: { ...COPILOT_HEADERS, Authorization: `Bearer ${token}` },
    signal: AbortSignal.timeout(timeoutMs),
  });
  if (!response.ok) {
    const text = await response.text().catch(() => '');
    throw new Error(`Copilot API ${response.status}: ${text.slice(0, 300)}`);
  }
  const { models, data } = modelsAnswer.parse(await response.json());
  return models ?? data ?? [];
}

function apiUrlOf(token: string): string {
  const url = getBaseUrlFromToken(token);
  if (!url) throw new Error('Could not extract API base URL from Copilot token (missing proxy-ep)');
  return url;
}

/** Accounts of organisations often allow few models: the log tells which policy hid the others. */
function logPolicies(models: CopilotModel[]): void {
  const byState = Map.groupBy(models, ({ policy }) => policy?.state ?? 'no-policy');
  const groups = [...byState].map(
    ([state, group]) => `${state}=${group.length}(${group.map(({ id }) => id).join(',')})`,
  );
  log.info(`${models.length} models: ${groups.join('; ')}`);
}
