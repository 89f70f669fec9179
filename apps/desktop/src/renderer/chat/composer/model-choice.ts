import {
  getDefaultModelsForConnection,
  type LlmConnection,
  type LlmConnectionWithStatus,
  modelIdOf,
  modelSupportsImages,
  resolveEffectiveConnectionSlug,
} from '@orvik/shared/config/llm-connections';
import { getModelById, getModelDisplayName, type ModelDefinition } from '@orvik/shared/config/models';
import type { WindowSession } from '../../app/session/types.ts';

/** Models from which on a search field helps. */
export const MANY_MODELS = 8;

/** A model that a session can use, through one connection. */
export interface ModelChoice {
  connection: LlmConnectionWithStatus;
  modelId: string;
  name: string;
  definition: ModelDefinition | undefined;
  isConnectionDefault: boolean;
  supportsImages: boolean;
}

export interface WorkspaceModelDefaults {
  model?: string | undefined;
  defaultLlmConnection?: string | undefined;
}

/** What the connection offers, in its order; at least its default model. */
export function getModelChoices(connection: LlmConnectionWithStatus): ModelChoice[] {
  const { models, defaultModel, providerType, omniAuthProvider } = connection;
  const listed = models?.length ? models : getDefaultModelsForConnection(providerType, omniAuthProvider);
  const hasDefault = !defaultModel || listed.some((model) => modelIdOf(model) === defaultModel);
  return (hasDefault ? listed : [defaultModel, ...listed]).map((model) => toModelChoice(connection, model));
}

function toModelChoice(connection: LlmConnectionWithStatus, model: string | ModelDefinition): ModelChoice {
  const modelId = modelIdOf(model);
  return {
    connection,
    modelId,
    name: typeof model === 'string' ? getModelDisplayName(model) : model.name,
    definition: typeof model === 'string' ? getModelById(model) : model,
    isConnectionDefault: modelId === connection.defaultModel,
    supportsImages: modelSupportsImages(connection, modelId),
  };
}

/** What the next message of the session goes to; undefined while no connection is there. */
export function getCurrentModel(
  session: Pick<WindowSession, 'model' | 'llmConnection'>,
  connections: readonly LlmConnectionWithStatus[],
  defaults: WorkspaceModelDefaults,
): ModelChoice | undefined {
  const slug = resolveEffectiveConnectionSlug(session.llmConnection, defaults.defaultLlmConnection, connections);
  const connection = connections.find((each) => each.slug === slug);
  if (!connection) return undefined;
  const choices = getModelChoices(connection);
  const modelId = session.model ?? defaults.model ?? connection.defaultModel ?? choices[0]?.modelId;
  if (!modelId) return undefined;
  return choices.find((choice) => choice.modelId === modelId) ?? toModelChoice(connection, modelId);
}

/** Only endpoints of the user's own leave it open whether their models take images. */
export function canToggleImages({ providerType }: Pick<LlmConnection, 'providerType'>): boolean {
  return providerType === 'omni_compat';
}
