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
