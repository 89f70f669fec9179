/*
 * Turns the token counts of a session into the state of a context indicator, then into its texts.
 * getContextUsage picks the used count and the limit and derives the percent;
 * getContextUsageLabels takes that result and puts it into words. Null means unknown throughout
 * and is kept apart from zero.
 */
import { getModelContextWindow } from '@orvik/shared/config/models';
import type { TokenUsage } from '@orvik/shared/protocol/messages';
import { t } from '../../ui/i18n.ts';

/**
 * Compared with the rounded percent, so 159,000 of 200,000 (79.5) already warns.
 */
const WARNING_PERCENT = 80;
const FALLBACK_LIMIT = 200_000;

/** How full the model's context is. */
export interface ContextUsage {
  visible: boolean;
  usedTokens: number | null;
  limitTokens: number | null;
  limitKind: 'context' | 'compaction';
  percent: number | null;
  isEstimate: boolean;
  isStale: boolean;
  canCompact: boolean;
  showWarning: boolean;
}

export function getContextUsage(
  tokenUsage: TokenUsage | undefined,
  { model, isCompacting }: { model: string | undefined; isCompacting: boolean },
): ContextUsage {
  const record = tokenUsage?.contextUsage;
  // A null or invalid figure in the record falls back to the input tokens; a zero in it counts and
  // is kept.
  const usedTokens = toCount(record?.usedTokens) ?? toCount(tokenUsage?.inputTokens);
  const ownLimit = toCount(tokenUsage?.contextWindow) ?? (model && getModelContextWindow(model)) ?? FALLBACK_LIMIT;
  // A record's limit is taken even when it is unknown, without a fallback. Otherwise a window of 0
  // or an empty model name, which pass the ?? above, end here at the default.
  const limitTokens = record ? toCount(record.limitTokens) : ownLimit || FALLBACK_LIMIT;
  // An unknown or zero limit gives null instead of a division by zero. Nothing caps the result at
  // 100.
  const percent = usedTokens !== null && limitTokens ? Math.round((usedTokens / limitTokens) * 100) : null;
  const isStale = record?.isStale ?? false;
  return {
    visible: record !== undefined || usedTokens !== null,
    usedTokens,
    limitTokens,
    limitKind: record?.limitKind ?? 'context',
    percent,
    isEstimate: record?.isEstimate ?? true,
    isStale,
    canCompact: record?.canCompact === true,
    showWarning: percent !== null && percent >= WARNING_PERCENT && !isStale && !isCompacting,
  };
}

/**
 * Turns NaN, infinite and negative numbers into null, so that ?? can move on to the next source.
 */
function toCount(value: number | null | undefined): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null;
}

export interface ContextUsageLabels {
  window: string;
  usage: string;
  percent: string;
  qualifier: string;
}

export function getContextUsageLabels(usage: ContextUsage): ContextUsageLabels {
  const { usedTokens, limitTokens, limitKind, percent, isEstimate, isStale } = usage;
  // A false entry is filtered out below, so no separator is left over.
  const qualifiers = [isEstimate && t('chat.contextUsage.estimated'), isStale && t('chat.contextUsage.stale')];
  return {
    window: t(`chat.contextUsage.${limitKind}Window`),
    usage: describeTokens(usedTokens, limitTokens),
    percent: percent === null ? '' : t('chat.contextUsage.percentUsed', { percent }),
    qualifier: qualifiers.filter(Boolean).join(' · '),
  };
}

function describeTokens(used: number | null, limit: number | null): string {
  if (used === null) return t('chat.contextUsage.unknown');
  if (limit) return t('chat.contextUsage.tokensOfLimit', { used: formatTokens(used), limit: formatTokens(limit) });
  return t('chat.tokensUsed', { displayCount: formatTokens(used) });
}

/** "950", "42.5k", "1M": the same in all languages, like the names of models. */
function formatTokens(count: number): string {
  if (count < 1000) return String(count);
  // From 999,950 on, one decimal would round up to "1000k"; the switch gives "1M", while 999,949
  // is still "999.9k".
  const isMillions = count >= 999_950;
  return `${Number((count / (isMillions ? 1_000_000 : 1000)).toFixed(1))}${isMillions ? 'M' : 'k'}`;
}
