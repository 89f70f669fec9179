type Level = 'debug' | 'info' | 'warn' | 'error';
type Write = (message: string, ...args: unknown[]) => void;

/** Writes debug lines of one area; silent, errors included, unless debug lines are on. */
export type Logger = Record<Level, Write>;

// Windows load this module too and have no process object.
const environment = typeof process === 'undefined' ? undefined : process.env;

let debugEnabled = environment?.ORVIK_DEBUG === '1';
let desktopLog: ((line: string) => void) | undefined;

/** Whether debug lines are written. Command-line tools that print JSON switch them off for good. */
export function isDebugEnabled(): boolean {
  return debugEnabled && environment?.ORVIK_CLI_JSON_ONLY !== '1';
}

export function enableDebug(): void {
  debugEnabled = true;
}

export function disableDebug(): void {
  debugEnabled = false;
}

/** Sends every debug line of this process to the application's log as well; the desktop host calls it once at start. */
export function setDesktopLog(write: (line: string) => void): void {
  desktopLog = write;
}

/** Writes one debug line. */
export function debug(message: string, ...args: unknown[]): void {
  if (isDebugEnabled()) output('', message, args);
}

/** A logger for one area, made once per module. */
export function createLogger(scope: string): Logger {
  const write =
    (level: Level): Write =>
    (message, ...args) => {
      if (isDebugEnabled()) output(scope, `${level.toUpperCase().padEnd(5)} ${message}`, args);
    };
  return { debug: write('debug'), info: write('info'), warn: write('warn'), error: write('error') };
}

/** JSON text of any value; an object met again in a cyclic value becomes "[Circular]". */
export function safeStringify(value: unknown): string {
  try {
    return JSON.stringify(value);
  } catch {
    const seen = new Set<unknown>();
    return JSON.stringify(value, (_key, inner: unknown) => {
      if (typeof inner === 'bigint') return String(inner);
      if (typeof inner !== 'object' || inner === null) return inner;
      if (seen.has(inner)) return '[Circular]';
      seen.add(inner);
      return inner;
    });
  }
}

/** A value as a line of a log shows it. The JSON of an error would be empty. */
export function toLogText(value: unknown): string {
  if (value instanceof Error) return value.stack ?? String(value);
  return typeof value === 'object' ? safeStringify(value) : String(value);
}

function output(scope: string, message: string, args: unknown[]): void {
  const start = `${new Date().toISOString()} ${scope && `[${scope}] `}${message}`;
  const line = [start, ...args.map(toLogText)].join(' ');
  desktopLog?.(line.trim());
  // Never standard output: it carries protocol and JSON in some processes.
  if (typeof process !== 'undefined' && process.stderr) process.stderr.write(`${line}\n`);
  else console.log(line.trim());
}
