/*
 * Times named operations and keeps the results in module state that the whole process shares. Each
 * timer holds its own start time, and stopping it goes through `finish`, which works out the
 * duration, stores the metric, updates the statistics, calls the listener and writes a line.
 * Whether tracking is on is asked at the stop, not at the start, so a timer started while it was
 * off can still be recorded.
 */
import { isDebugEnabled } from './debug.ts';

export interface PerfMark {
  name: string;
  /** Value of the monotonic clock. */
  time: number;
  /** Milliseconds since the span's start. */
  elapsed: number;
}

export interface PerfMetric {
  /** Area and operation, "session.loadSession". */
  name: string;
  /**
   * From the same monotonic clock as the marks, so it is good for differences but is not a date.
   */
  startTime: number;
  endTime: number;
  /** Milliseconds. */
  duration: number;
  marks: PerfMark[];
  metadata?: Record<string, unknown>;
}

export interface PerfStats {
  count: number;
  totalMs: number;
  minMs: number;
  maxMs: number;
  avgMs: number;
  /** Percentiles are of the last 100 durations. */
  p50Ms: number;
  p95Ms: number;
}

export interface PerfConfig {
  enabled: boolean;
  /** Shorter operations are neither kept nor written. */
  minDurationMs: number;
  /**
   * Runs synchronously while the timer is being stopped, before the line is written, so a slow
   * listener holds up the caller.
   */
  onMetric?: (metric: PerfMetric) => void;
}

export interface PerfSpan {
  mark(name: string): void;
  setMetadata(key: string, value: unknown): void;
  /** Milliseconds so far; does not end the span. */
  elapsed(): number;
  /** Records the span and returns its duration. */
  end(): number;
}

const MAX_RECENT_METRICS = 1000;
const STATS_WINDOW = 100;

const config: PerfConfig = { enabled: false, minDurationMs: 0 };
const recentMetrics: PerfMetric[] = [];
/**
 * Kept apart from the recent metrics: counts and totals go on growing after the metrics behind
 * them have been pushed out.
 */
const statistics = new Map<string, { stats: PerfStats; window: number[] }>();

/**
 * Timing of named operations. Timers always measure; metrics are kept and written to standard error only while tracking
 * or debug lines are on.
 */
export const perf = {
  start,
  measure,
  measureSync,
  span,
  getStats,
  // A new list, but the metrics in it are the stored objects.
  getRecentMetrics: (): PerfMetric[] => [...recentMetrics],
  clearMetrics,
  formatStatsSummary,
  configure: (options: Partial<PerfConfig>): void => {
    Object.assign(config, options);
  },
  setEnabled: (enabled: boolean): void => {
    config.enabled = enabled;
  },
  isEnabled,
};

function isEnabled(): boolean {
  // Debug lines switch tracking on by themselves, so `setEnabled(false)` does not stop it while
  // they are on.
  return config.enabled || isDebugEnabled();
}

function start(name: string, metadata?: Record<string, unknown>): () => number {
  const startTime = performance.now();
  // Each call of the returned function records a metric from the same start, so call it once.
  return () => finish({ name, startTime, marks: [], ...(metadata && { metadata }) });
}

async function measure<T>(name: string, run: () => Promise<T>, metadata?: Record<string, unknown>): Promise<T> {
  const stop = start(name, metadata);
  try {
    // The `await` is needed: without it `finally` would stop the timer as soon as the promise
    // existed, not when the work was done.
    return await run();
  } finally {
    // Failed runs are recorded too, and their error still reaches the caller.
    stop();
  }
}

function measureSync<T>(name: string, run: () => T, metadata?: Record<string, unknown>): T {
  const stop = start(name, metadata);
  try {
    return run();
  } finally {
    stop();
  }
}

function span(name: string, initialMetadata?: Record<string, unknown>): PerfSpan {
  const startTime = performance.now();
  const marks: PerfMark[] = [];
  // A copy, so that `setMetadata` leaves the caller's object alone.
  const metadata = { ...initialMetadata };
  return {
    mark(markName) {
      const time = performance.now();
      // Counted from the start of the span, not from the previous mark: marks after 5 and 12 ms
      // read 5 and 12, not 5 and 7.
      marks.push({ name: markName, time, elapsed: time - startTime });
    },
    setMetadata(key, value) {
      metadata[key] = value;
    },
    elapsed: () => performance.now() - startTime,
    end: () => finish({ name, startTime, marks, ...(Object.keys(metadata).length > 0 && { metadata }) }),
  };
}

function finish(timer: Omit<PerfMetric, 'endTime' | 'duration'>): number {
  const endTime = performance.now();
  const duration = endTime - timer.startTime;
  // The caller gets the duration even when nothing is kept.
  if (!isEnabled() || duration < config.minDurationMs) return duration;
  const metric = { ...timer, endTime, duration };
  recentMetrics.push(metric);
  if (recentMetrics.length > MAX_RECENT_METRICS) recentMetrics.shift();
  updateStats(metric);
  config.onMetric?.(metric);
  process.stderr.write(`${formatMetric(metric)}\n`);
  return duration;
}

function updateStats({ name, duration }: PerfMetric): void {
  // Starting the minimum at infinity lets the first duration replace it.
  const { stats, window } = statistics.get(name) ?? {
    stats: { count: 0, totalMs: 0, minMs: Infinity, maxMs: 0, avgMs: 0, p50Ms: 0, p95Ms: 0 },
    window: [],
  };
  window.push(duration);
  if (window.length > STATS_WINDOW) window.shift();
  const sorted = window.toSorted((a, b) => a - b);
  // With 100 durations, 0.5 takes index 50 and 0.95 index 95; with a single one both take index 0.
  // The share must stay below 1 for the index to exist.
  const percentile = (share: number) => sorted[Math.floor(sorted.length * share)] ?? duration;
  const count = stats.count + 1;
  const totalMs = stats.totalMs + duration;
  statistics.set(name, {
    window,
    stats: {
      count,
      totalMs,
      minMs: Math.min(stats.minMs, duration),
      maxMs: Math.max(stats.maxMs, duration),
      avgMs: totalMs / count,
      p50Ms: percentile(0.5),
      p95Ms: percentile(0.95),
    },
  });
}

function getStats(): Map<string, PerfStats> {
  return new Map([...statistics].map(([name, { stats }]) => [name, { ...stats }]));
}

function clearMetrics(): void {
  // Emptied in place, as the list is a constant that other functions refer to.
  recentMetrics.length = 0;
  statistics.clear();
}

function formatMetric({ name, duration, marks, metadata }: PerfMetric): string {
  const steps = marks.map((mark) => `${mark.name}:${mark.elapsed.toFixed(1)}ms`).join(' → ');
  const details = metadata && Object.keys(metadata).length > 0 ? ` ${JSON.stringify(metadata)}` : '';
  return `${new Date().toISOString()} [PERF] ${name}: ${duration.toFixed(2)}ms${steps && ` (${steps})`}${details}`;
}

function formatStatsSummary(): string {
  if (statistics.size === 0) return 'No performance metrics collected';
  const rule = '─'.repeat(80);
  // The columns add up to 78 characters, just inside the rule of 80. A name over 40 is not cut and
  // pushes its row to the right.
  const row = (name: string, count: string, ...times: string[]) =>
    name.padEnd(40) + count.padStart(8) + times.map((time) => time.padStart(10)).join('');
  const milliseconds = (value: number) => `${value.toFixed(1)}ms`;
  // Sorted by total time, which is not shown: 100 calls of 5 ms come before one of 200 ms.
  const rows = [...getStats()]
    .sort(([, a], [, b]) => b.totalMs - a.totalMs)
    .map(([name, { count, avgMs, p50Ms, p95Ms }]) =>
      row(name, String(count), ...[avgMs, p50Ms, p95Ms].map(milliseconds)),
    );
  const header = row('Operation', 'Count', 'Avg', 'P50', 'P95');
  return ['Performance Summary:', rule, header, rule, ...rows, rule].join('\n');
}
