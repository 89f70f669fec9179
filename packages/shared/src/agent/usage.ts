import { isRecord } from '../utils/records.ts';
/** Size of the latest request to the model. */
export interface UsageUpdate {
  /** Cache reads and cache writes included: the context that was really sent. */
  inputTokens: number;
  contextWindow?: number | undefined;
  /** From 0 to 1: the share of the session's input that came from the prompt cache. */
  cacheHitRate?: number | undefined;
}

/** How full a session's context is. */
export interface ContextUsageSnapshot {
  /** Null when not known, such as after a compaction that reported no figure. */
  usedTokens: number | null;
  limitTokens?: number | undefined;
  /** `context`: the hard window. `compaction`: the point at which automatic compaction starts. */
  limitKind: 'context' | 'compaction';
  isEstimate: boolean;
  isStale: boolean;
  canCompact: boolean;
}

interface MessageUsage {
  /** Cache reads and cache writes included. */
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  timestamp: number;
}

interface SessionUsage {
  totalInputTokens: number;
  totalOutputTokens: number;
  totalCacheReadTokens: number;
  totalCacheCreationTokens: number;
  messageCount: number;
  startedAt: number;
}

interface UsageTrackerConfig {
  contextWindow?: number | undefined;
  onUsageUpdate?: ((usage: UsageUpdate) => void) | undefined;
  onDebug?: ((line: string) => void) | undefined;
}

/** Adds up what one agent's messages cost and tells how full its context is. */
export class UsageTracker {
  readonly #config: UsageTrackerConfig;
  #lastMessage: MessageUsage | undefined;
  #session = emptySessionUsage();

  constructor(config: UsageTrackerConfig = {}) {
    this.#config = { ...config };
  }

  recordMessageUsage(usage: {
    inputTokens: number;
    outputTokens?: number | undefined;
    cacheReadTokens?: number | undefined;
    cacheCreationTokens?: number | undefined;
  }): void {
    const { outputTokens = 0, cacheReadTokens = 0, cacheCreationTokens = 0 } = usage;
    const inputTokens = usage.inputTokens + cacheReadTokens + cacheCreationTokens;
    this.#lastMessage = { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens, timestamp: Date.now() };
    this.#debug(`Message usage: ${inputTokens} input, ${outputTokens} output, ${cacheReadTokens} cache read`);
    this.#config.onUsageUpdate?.(this.buildUsageUpdate());
  }

  /** Without figures of its own, the turn counts with those of the latest message. */
  recordTurnComplete(usage: MessageUsage | undefined = this.#lastMessage): void {
    if (usage) {
      this.#session.totalInputTokens += usage.inputTokens;
      this.#session.totalOutputTokens += usage.outputTokens;
      this.#session.totalCacheReadTokens += usage.cacheReadTokens;
      this.#session.totalCacheCreationTokens += usage.cacheCreationTokens;
      this.#session.messageCount++;
    }
    this.#debug(`Turn complete: ${this.#session.messageCount} messages, ${this.#session.totalInputTokens} input`);
  }

  setContextWindow(tokens: number): void {
    this.#config.contextWindow = tokens;
    this.#debug(`Context window set to ${tokens}`);
  }

  getContextWindow(): number | undefined {
    return this.#config.contextWindow;
  }

  getLastMessageUsage(): MessageUsage | undefined {
    return this.#lastMessage && { ...this.#lastMessage };
  }

  getSessionUsage(): SessionUsage {
    return { ...this.#session };
  }

  getCurrentInputTokens(): number {
    return this.#lastMessage?.inputTokens ?? 0;
  }

  getCacheHitRate(): number {
    const { totalInputTokens, totalCacheReadTokens } = this.#session;
    return totalInputTokens === 0 ? 0 : totalCacheReadTokens / totalInputTokens;
  }

  /** Not rounded, and above 100 when the context overflows; undefined when unknown. */
  getContextUsagePercent(): number | undefined {
    if (!this.#config.contextWindow || !this.#lastMessage) return undefined;
    return (this.#lastMessage.inputTokens / this.#config.contextWindow) * 100;
  }

  isContextFilling(): boolean {
    return (this.getContextUsagePercent() ?? 0) > 80;
  }

  isContextCritical(): boolean {
    return (this.getContextUsagePercent() ?? 0) > 95;
  }

  /** The context window stays. */
  reset(): void {
    this.#session = emptySessionUsage();
    this.#lastMessage = undefined;
    this.#debug('Usage tracker reset');
  }

  buildUsageUpdate(): UsageUpdate {
    return {
      inputTokens: this.getCurrentInputTokens(),
      contextWindow: this.#config.contextWindow,
      cacheHitRate: this.getCacheHitRate(),
    };
  }

  #debug(line: string): void {
    this.#config.onDebug?.(`[UsageTracker] ${line}`);
  }
}

/** Reads the context usage of an agent SDK message. */
export function contextFromClaude(raw: unknown): ContextUsageSnapshot | undefined {
  if (!isRecord(raw)) return undefined;
  const usedTokens = tokenCount(raw.totalTokens) ?? tokenCount(raw.total_tokens);
  if (usedTokens === undefined) return undefined;
  const limit = tokenCount(raw.rawMaxTokens) ?? tokenCount(raw.raw_max_tokens) ?? tokenCount(raw.maxTokens);
  const isHardLimit =
    raw.isAutoCompactEnabled === false || (isRecord(raw.over_limit) && raw.over_limit.kind === 'hard_limit');
  return snapshot({ usedTokens, limit, limitKind: isHardLimit ? 'context' : 'compaction' });
}

/** What is known right after a compaction; the limit is that of the previous snapshot. */
export function contextAfterCompaction(
  postCompactionTokens?: unknown,
  previous?: ContextUsageSnapshot,
): ContextUsageSnapshot {
  return {
    ...snapshot({
      usedTokens: tokenCount(postCompactionTokens),
      limit: previous?.limitTokens,
      limitKind: previous?.limitKind ?? 'compaction',
    }),
    canCompact: previous?.canCompact ?? true,
  };
}

/** Reads the context usage that the agent server reports, with its compaction settings. */
export function contextFromOmni(
  usage: unknown,
  compaction?: unknown,
  postCompactionTokens?: unknown,
): ContextUsageSnapshot | undefined {
  if (!isRecord(usage)) return undefined;
  const window = tokenCount(usage.contextWindow);
  const reserve =
    isRecord(compaction) && compaction.enabled === true ? tokenCount(compaction.reserveTokens) : undefined;
  return snapshot({
    usedTokens: tokenCount(postCompactionTokens) ?? tokenCount(usage.tokens),
    limit: window === undefined ? undefined : window - (reserve ?? 0),
    limitKind: reserve === undefined ? 'context' : 'compaction',
  });
}

function snapshot(known: {
  usedTokens: number | undefined;
  limit: number | undefined;
  limitKind: ContextUsageSnapshot['limitKind'];
}): ContextUsageSnapshot {
  return {
    usedTokens: known.usedTokens ?? null,
    ...(known.limit !== undefined && known.limit > 0 && { limitTokens: known.limit }),
    limitKind: known.limitKind,
    isEstimate: true,
    isStale: known.usedTokens === undefined,
    canCompact: true,
  };
}

function tokenCount(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.ceil(value) : undefined;
}

function emptySessionUsage(): SessionUsage {
  return {
    totalInputTokens: 0,
    totalOutputTokens: 0,
    totalCacheReadTokens: 0,
    totalCacheCreationTokens: 0,
    messageCount: 0,
    startedAt: Date.now(),
  };
}
