import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { isAdaptiveThinkingAlwaysOnModel, isClaudeModel } from '../../../config/models.ts';
import { getThinkingTokens, THINKING_TO_EFFORT, type ThinkingLevel } from '../../../config/thinking-levels.ts';

/** How much a turn may think, as the agent SDK takes it; empty for a model that is not told. */
export interface ClaudeThinkingOptions extends Pick<Options, 'effort' | 'maxThinkingTokens'> {
  thinking?: { type: 'adaptive' } | { type: 'disabled' };
}

export function resolveClaudeThinkingOptions(turn: {
  level: ThinkingLevel;
  model: string;
  /** As little thinking as the model allows, whatever the level. */
  minimize: boolean;
}): ClaudeThinkingOptions {
  const { level, model, minimize } = turn;
  if (!isClaudeModel(model)) return {};
  const isAlwaysOn = isAdaptiveThinkingAlwaysOnModel(model);
  const isAdaptive = isAlwaysOn || !model.toLowerCase().includes('haiku');
  const effort = minimize ? null : THINKING_TO_EFFORT[level];
  if (!isAdaptive) return { maxThinkingTokens: effort ? getThinkingTokens(level, model) : 0 };
  if (!effort && !isAlwaysOn) return { thinking: { type: 'disabled' } };
  return { thinking: { type: 'adaptive' }, effort: effort ?? 'low' };
}

/** Options with the same key need no update of a running process. */
export function claudeThinkingKey({ thinking, effort, maxThinkingTokens }: ClaudeThinkingOptions): string {
  return JSON.stringify({
    effort: effort ?? null,
    tokens: maxThinkingTokens ?? null,
    disabled: thinking?.type === 'disabled',
  });
}
