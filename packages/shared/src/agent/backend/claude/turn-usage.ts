/*
 * Turns the token counts of the Claude SDK into the usage figures that the app reports. The counts
 * of one request are normalised first and then joined with the result message that closes a turn.
 * Figures of the turn itself prefer the last request, while the cumulative ones are summed over
 * the models that the result lists. Without such a list at most the cost is cumulative.
 */
import type { SDKResultMessage } from '@anthropic-ai/claude-agent-sdk';
import type { TurnUsage } from '../events.ts';

/** What one request gave the model to read. */
export interface InputUsage {
  inputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
}

/**
 * A cache count that is null or absent becomes 0, so the sums below never meet NaN.
 */
export function inputUsage(usage: {
  input_tokens: number;
  cache_read_input_tokens?: number | null;
  cache_creation_input_tokens?: number | null;
}): InputUsage {
  return {
    inputTokens: usage.input_tokens,
    cacheReadTokens: usage.cache_read_input_tokens ?? 0,
    cacheCreationTokens: usage.cache_creation_input_tokens ?? 0,
  };
}

/**
 * The API counts cached tokens apart from `input_tokens`, so all three belong to the prompt's
 * size: 10 fresh, 200 read and 30 written make 240.
 */
export function totalInput({ inputTokens, cacheReadTokens, cacheCreationTokens }: InputUsage): number {
  return inputTokens + cacheReadTokens + cacheCreationTokens;
}

/** What a turn has used, and the process in all its turns. The last request tells how full the context is. */
export function turnUsage(
  { subtype, usage, modelUsage = {}, total_cost_usd: totalCost }: SDKResultMessage,
  lastInput: InputUsage | undefined,
): TurnUsage {
  const models = Object.values(modelUsage);
  // Without a last request the result's own usage has to do.
  const input = lastInput ?? inputUsage(usage);
  const ownUsage: TurnUsage = {
    inputTokens: totalInput(input),
    outputTokens: usage.output_tokens,
    cacheReadTokens: input.cacheReadTokens,
    cacheCreationTokens: input.cacheCreationTokens,
    costUsd: totalCost,
    contextWindow: models[0]?.contextWindow || undefined,
  };
  // A failure that cost nothing gets no cumulative cost at all, so its 0 can't be taken for a
  // total; a success reports even 0.
  if (models.length === 0) {
    return totalCost > 0 || subtype === 'success' ? { ...ownUsage, cumulativeCostUsd: totalCost } : ownUsage;
  }

  const sum = (
    field: 'inputTokens' | 'outputTokens' | 'cacheReadInputTokens' | 'cacheCreationInputTokens' | 'costUSD',
  ) => models.reduce((total, model) => total + (model[field] ?? 0), 0);
  const cacheReads = sum('cacheReadInputTokens');
  const cacheCreations = sum('cacheCreationInputTokens');
  return {
    ...ownUsage,
    costUsd: sum('costUSD'),
    cumulativeInputTokens: sum('inputTokens') + cacheReads + cacheCreations,
    cumulativeOutputTokens: sum('outputTokens'),
    cumulativeCacheReadTokens: cacheReads,
    cumulativeCacheCreationTokens: cacheCreations,
    cumulativeCostUsd: sum('costUSD'),
  };
}
