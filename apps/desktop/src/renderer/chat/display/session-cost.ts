/*
 * Works out what a session cost and gathers its token counts for display. A positive cost from the
 * provider wins; otherwise the counts are multiplied by the price list, and the cost is unknown if
 * a needed count or price is missing. Each count passes through toCount first, so a missing or
 * non-finite number becomes null and never reaches the sums.
 */
import type { TokenUsage } from '@orvik/shared/protocol/messages';

/** What a model's tokens cost. */
export interface PriceList {
  inputUsdPerMillionTokens: number;
  outputUsdPerMillionTokens: number;
  /**
   * Leaving a cache price out differs from 0: it makes the estimate unknown as soon as such tokens
   * were used.
   */
  cacheReadUsdPerMillionTokens?: number | undefined;
  cacheCreationUsdPerMillionTokens?: number | undefined;
  currency: string;
  /** Who publishes the prices, and as of when. */
  source: string;
  version: string;
}

export type SessionCost =
  | { available: false }
  | { available: true; kind: 'reported'; amount: number; currency: string }
  | { available: true; kind: 'estimated'; amount: number; currency: string; source: string; version: string };

export interface UsageSummary<Context> {
  cumulativeInputTokens: number | null;
  cumulativeOutputTokens: number | null;
  cumulativeCacheReadTokens: number | null;
  cumulativeCacheCreationTokens: number | null;
  context: Context;
  cost: SessionCost;
}

const UNKNOWN: SessionCost = { available: false };

/** What the provider says the session cost, else an estimate. The amount is not rounded. */
export function computeSessionCost(usage: TokenUsage | undefined, prices: PriceList | undefined): SessionCost {
  const reported = toCount(usage?.costUsd);
  // Zero does not count as a report, so a session with a cost of 0 still gets an estimate.
  if (reported && reported > 0) return { available: true, kind: 'reported', amount: reported, currency: 'USD' };
  const input = toCount(usage?.cumulativeInputTokens);
  const output = toCount(usage?.outputTokens);
  if (!prices || input === null || output === null) return UNKNOWN;

  // Missing cache counts pass as 0, unlike input and output, without which there is no estimate.
  const cacheRead = toCount(usage?.cumulativeCacheReadTokens) ?? 0;
  const cacheCreation = toCount(usage?.cumulativeCacheCreationTokens) ?? 0;
  const { cacheReadUsdPerMillionTokens: readPrice, cacheCreationUsdPerMillionTokens: creationPrice } = prices;
  // Charging nothing for tokens without a price would give too low an amount, so no amount is
  // given at all.
  if ((cacheRead > 0 && readPrice === undefined) || (cacheCreation > 0 && creationPrice === undefined)) return UNKNOWN;

  // The input's total has the cached tokens in it.
  const uncached = Math.max(0, input - cacheRead - cacheCreation);
  // Prices are per million tokens, so the sum is divided once at the end. At 3 and 15, 1,000,000
  // uncached input and 100,000 output tokens give 4,500,000, or 4.5.
  const total =
    uncached * prices.inputUsdPerMillionTokens +
    output * prices.outputUsdPerMillionTokens +
    cacheRead * (readPrice ?? 0) +
    cacheCreation * (creationPrice ?? 0);
  const { currency, source, version } = prices;
  return { available: true, kind: 'estimated', amount: total / 1_000_000, currency, source, version };
}

/** A session's usage for people; `context` is what the composer's badge says of it. @contract */
export function summarizeUsage<Context>(
  usage: TokenUsage | undefined,
  context: Context,
  prices: PriceList | undefined,
): UsageSummary<Context> {
  return {
    cumulativeInputTokens: toCount(usage?.cumulativeInputTokens),
    cumulativeOutputTokens: toCount(usage?.outputTokens),
    cumulativeCacheReadTokens: toCount(usage?.cumulativeCacheReadTokens),
    cumulativeCacheCreationTokens: toCount(usage?.cumulativeCacheCreationTokens),
    context,
    cost: computeSessionCost(usage, prices),
  };
}

function toCount(value: number | undefined): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}
