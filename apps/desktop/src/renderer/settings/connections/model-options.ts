import { getDefaultModelsForConnection, type LlmConnection, modelIdOf } from '@orvik/shared/config/llm-connections';
import { getModelDisplayName } from '@orvik/shared/config/models';

export interface ModelOption {
  /** The model's id. */
  value: string;
  label: string;
  description: string;
  /** Text key of the description, where it is translated. */
  descriptionKey?: string | undefined;
}

/** What a select for the connection's model offers: its own models, else those that its provider is known for. */
export function modelOptionsForConnection(
  connection: Pick<LlmConnection, 'models' | 'providerType' | 'omniAuthProvider'> | null | undefined,
): ModelOption[] {
  if (!connection) return [];
  const { models, providerType, omniAuthProvider } = connection;
  const offered = models?.length ? models : getDefaultModelsForConnection(providerType, omniAuthProvider);
  return offered.map((model) => {
    if (typeof model === 'string') return { value: model, label: getModelDisplayName(model), description: '' };
    const { name, description, descriptionKey } = model;
    return { value: modelIdOf(model), label: name, description, descriptionKey };
  });
}
