/** How long it took to show a session. */
interface SessionSwitch {
  startTime: number;
  marks: { name: string; elapsed: number }[];
  endTime?: number | undefined;
  duration?: number | undefined;
}

export interface SessionSwitchStats {
  count: number;
  avgMs: number;
  p50Ms: number;
  p95Ms: number;
  minMs: number;
  maxMs: number;
}

const HISTORY_LENGTH = 100;

const running = new Map<string, SessionSwitch>();
let history: SessionSwitch[] = [];

/** `localStorage['orvik-session-timing'] = '1'` switches the measurement on. */
function isEnabled(): boolean {
  return localStorage.getItem('orvik-session-timing') !== null;
}

/** Call it when the user chooses a session. */
export function startSessionSwitch(sessionId: string): void {
  if (isEnabled()) running.set(sessionId, { startTime: performance.now(), marks: [] });
}

/** Notes a step on the way, such as "loaded". @contract */
export function markSessionSwitch(sessionId: string, name: string): void {
  const current = running.get(sessionId);
  current?.marks.push({ name, elapsed: performance.now() - current.startTime });
}

/** Call it when the session shows. Answers the milliseconds, or null when nobody measures. */
export function endSessionSwitch(sessionId: string): number | null {
  const current = running.get(sessionId);
  if (!current) return null;
  running.delete(sessionId);
  const endTime = performance.now();
  const duration = endTime - current.startTime;
  history = [...history, { ...current, endTime, duration }].slice(-HISTORY_LENGTH);
  const marks = current.marks.map(({ name, elapsed }) => `${name}:${elapsed.toFixed(0)}ms`).join(' → ');
  console.info(`[Sessions] Session switch complete: ${duration.toFixed(1)}ms${marks && ` (${marks})`}`);
  return duration;
}

/** @contract */
export function getSessionSwitchStats(): SessionSwitchStats | null {
  const durations = history.flatMap(({ duration }) => duration ?? []).sort((a, b) => a - b);
  const count = durations.length;
  if (count === 0) return null;
  const at = (share: number) => durations[Math.floor(count * share)] ?? 0;
  const sum = durations.reduce((total, duration) => total + duration, 0);
  return { count, avgMs: sum / count, p50Ms: at(0.5), p95Ms: at(0.95), minMs: at(0), maxMs: durations.at(-1) ?? 0 };
}
