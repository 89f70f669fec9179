/** In increasing order of reasoning: the position is the rank. */
export const THINKING_LEVEL_IDS = ['off', 'low', 'medium', 'high', 'xhigh', 'max'] as const;

/** How much reasoning a model may spend on a turn. */
export type ThinkingLevel = (typeof THINKING_LEVEL_IDS)[number];

export const DEFAULT_THINKING_LEVEL: ThinkingLevel = 'medium';

/** What older configuration files call "medium". */
const LEGACY_THINK = 'think';

/** Display records; the texts stand in the locale tables. @contract */
export const THINKING_LEVELS: readonly { id: ThinkingLevel; nameKey: string; descriptionKey: string }[] =
  THINKING_LEVEL_IDS.map((id) => ({ id, nameKey: `thinking.${id}`, descriptionKey: `thinking.${id}Desc` }));

/** Effort of adaptive thinking; null leaves thinking off. */
export const THINKING_TO_EFFORT: Readonly<Record<ThinkingLevel, Exclude<ThinkingLevel, 'off'> | null>> = {
  off: null,
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'max',
};

/** For models that take a number of thinking tokens instead of an effort. */
const TOKEN_BUDGETS: Readonly<Record<'haiku' | 'default', Readonly<Record<ThinkingLevel, number>>>> = {
  haiku: { off: 0, low: 2_000, medium: 4_000, high: 6_000, xhigh: 7_000, max: 8_000 },
  default: { off: 0, low: 4_000, medium: 10_000, high: 20_000, xhigh: 26_000, max: 32_000 },
};

export function isValidThinkingLevel(value: unknown): value is ThinkingLevel {
  return THINKING_LEVEL_IDS.some((id) => id === value);
}

/** For every level that is read from a file or a request: undefined sends the caller to its next source. */
export function normalizeThinkingLevel(value: unknown): ThinkingLevel | undefined {
  if (value === LEGACY_THINK) return 'medium';
  return isValidThinkingLevel(value) ? value : undefined;
}

/** @contract */
export function getThinkingLevelNameKey(level: string): string {
  return `thinking.${level}`;
}
export function getThinkingTokens(level: ThinkingLevel, modelId: string): number {
  return TOKEN_BUDGETS[modelId.toLowerCase().includes('haiku') ? 'haiku' : 'default'][level];
}
