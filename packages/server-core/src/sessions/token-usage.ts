/*
 * Keeps a session's token counts and sends them to the windows. The updates all write to the one
 * `tokenUsage` object of the session, which is made when first needed. The two context updates
 * also send an event, whereas `addTurnUsage` only changes the numbers and leaves sending and
 * saving to its caller.
 */
import type { TurnUsage } from '@orvik/shared/agent/backend/events';
import type { ContextUsageSnapshot, UsageUpdate } from '@orvik/shared/agent/usage';
import type { TokenUsage } from '@orvik/shared/protocol/messages';
import { emptyTokenUsage } from '@orvik/shared/sessions/jsonl';
import type { SessionCore } from './core.ts';
import type { ManagedSession } from './managed-session.ts';

export function updateContextUsage(
  core: SessionCore,
  session: ManagedSession,
  contextUsage: ContextUsageSnapshot,
): void {
  const usage = tokenUsageOf(session);
  usage.contextUsage = contextUsage;
  const { inputTokens, contextWindow } = usage;
  pushUsage(core, session, { inputTokens, contextWindow, contextUsage });
  // Only this update persists the session; `updateInputTokens` leaves its numbers in memory.
  core.persistSession(session);
}

export function updateInputTokens(
  core: SessionCore,
  session: ManagedSession,
  { inputTokens, contextWindow }: UsageUpdate,
): void {
  const usage = tokenUsageOf(session);
  usage.inputTokens = inputTokens;
  // A window that is missing or zero leaves the last known size in place.
  if (contextWindow) usage.contextWindow = contextWindow;
  pushUsage(core, session, { inputTokens, contextWindow, contextUsage: usage.contextUsage });
}

/** Adds a finished turn. Totals that the backend keeps itself count more than sums made here. */
export function addTurnUsage(session: ManagedSession, turn: TurnUsage): void {
  const usage = tokenUsageOf(session);
  // A total reported by the backend wins. Otherwise the turn is added to a known sum, so 1000 and
  // 200 give 1200. With neither it stays undefined, since a sum begun midway would leave out
  // earlier turns.
  const total = (known: number | undefined, reported: number | undefined, added: number | undefined) =>
    reported ?? (known === undefined ? undefined : known + (added ?? 0));

  usage.cumulativeInputTokens = total(usage.cumulativeInputTokens, turn.cumulativeInputTokens, turn.inputTokens);
  usage.cumulativeCacheReadTokens = total(
    usage.cumulativeCacheReadTokens,
    turn.cumulativeCacheReadTokens,
    turn.cacheReadTokens,
  );
  usage.cumulativeCacheCreationTokens = total(
    usage.cumulativeCacheCreationTokens,
    turn.cumulativeCacheCreationTokens,
    turn.cacheCreationTokens,
  );
  // Input is replaced by that of the latest turn, while output adds up. Inputs of 700 and then 900
  // with outputs of 50 and then 30 end at 900 + 80 = 980 in total, if the backend reports no
  // output total.
  usage.inputTokens = turn.inputTokens;
  usage.outputTokens = turn.cumulativeOutputTokens ?? usage.outputTokens + turn.outputTokens;
  usage.totalTokens = usage.inputTokens + usage.outputTokens;
  usage.costUsd = turn.cumulativeCostUsd ?? usage.costUsd + (turn.costUsd ?? 0);
  usage.cacheReadTokens = turn.cacheReadTokens ?? 0;
  usage.cacheCreationTokens = turn.cacheCreationTokens ?? 0;
  if (turn.contextWindow) usage.contextWindow = turn.contextWindow;
}

function tokenUsageOf(session: ManagedSession): TokenUsage {
  session.tokenUsage ??= emptyTokenUsage();
  return session.tokenUsage;
}

function pushUsage(
  core: SessionCore,
  session: ManagedSession,
  tokenUsage: Pick<TokenUsage, 'inputTokens' | 'contextWindow' | 'contextUsage'>,
): void {
  core.sendEvent({ type: 'usage_update', sessionId: session.id, tokenUsage }, session.workspace.id);
}
