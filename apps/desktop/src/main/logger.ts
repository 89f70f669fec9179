import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import { type Logger, safeStringify, toLogText } from '@orvik/shared/utils/debug';

type Level = 'debug' | 'info' | 'warn' | 'error';

const MAX_VALUE_DEPTH = 4;
const LOGS_DIR = join(CONFIG_DIR, 'logs');

/** Started with `--debug` or `ORVIK_DEBUG=1`. */
export const isDebugMode = process.argv.includes('--debug') || process.env.ORVIK_DEBUG === '1';

/** A text file that stays below its limit: when it would pass it, it becomes the one backup, ending in ".1". */
class RotatingFile {
  readonly path: string;
  readonly #maxBytes: number;

  constructor(name: string, maxBytes: number) {
    this.path = join(LOGS_DIR, name);
    this.#maxBytes = maxBytes;
  }

  /** A failure to rotate is only told: the line is written in any case. */
  append(line: string, onRotateError: (error: unknown) => void): void {
    mkdirSync(dirname(this.path), { recursive: true });
    try {
      const size = statSync(this.path, { throwIfNoEntry: false })?.size;
      if (size !== undefined && size + Buffer.byteLength(line) > this.#maxBytes) {
        renameSync(this.path, `${this.path}.1`);
      }
    } catch (error) {
      onRotateError(error);
    }
    appendFileSync(this.path, line);
  }
}

const applicationFile = new RotatingFile('main.log', 5 * 1024 * 1024);

/** Where the application log is written; only in debug mode. */
export function getLogFilePath(): string | undefined {
  return isDebugMode ? applicationFile.path : undefined;
}

/** A logger of the application log, which is written to its file and the console; silent unless in debug mode. */
export function createAppLogger(scope?: string): Logger {
  const write =
    (level: Level) =>
    (...message: unknown[]) => {
      if (!isDebugMode) return;
      const timestamp = new Date().toISOString();
      const values = message.map((value) => normalizeLogValue(value));
      writeToFile({ timestamp, level, scope, message: values });
      const start = [timestamp, level.toUpperCase().padEnd(5), scope ? `[${scope}]` : ''];
      const line = [...start, ...values.map(toLogText)].join(' ');
      const stream = level === 'warn' || level === 'error' ? process.stderr : process.stdout;
      stream.write(`${line}\n`);
    };
  return { debug: write('debug'), info: write('info'), warn: write('warn'), error: write('error') };
}

/** Takes the debug lines of all modules into the file of the application log; they reach the console by themselves. */
export function keepDebugLine(line: string): void {
  if (isDebugMode) writeToFile({ timestamp: new Date().toISOString(), level: 'info', message: [line] });
}

function writeToFile(record: object): void {
  const report = (error: unknown) => process.stderr.write(`Application log: ${String(error)}\n`);
  try {
    applicationFile.append(`${safeStringify(record)}\n`, report);
  } catch (error) {
    report(error);
  }
}

export const mainLog = createAppLogger('main');

/** Writes one JSON record a line, in every mode. Never fails its caller. */
export interface StructuredLog {
  info(message: string, meta?: unknown): void;
  warn(message: string, meta?: unknown): void;
  error(message: string, meta?: unknown): void;
}

export interface ContextLog extends StructuredLog {
  /** A log whose records carry these fields too. */
  child(context: Record<string, unknown>): ContextLog;
}

const messagingFile = new RotatingFile('messaging-gateway.log', 5 * 1024 * 1024);

export function getMessagingGatewayLogFilePath(): string {
  return messagingFile.path;
}

/** What the messaging gateway does, for the user who looks for a lost message. */
export const messagingGatewayLog = createContextLog({ component: 'root' });

/** What the updater does. */
export const autoUpdateLog: StructuredLog = createStructuredLog(
  new RotatingFile('auto-update.log', 2 * 1024 * 1024),
  'auto-update',
  (meta) => (meta === undefined ? {} : { meta: normalizeLogValue(meta) }),
);

function createContextLog(context: Record<string, unknown>): ContextLog {
  return {
    ...createStructuredLog(messagingFile, 'messaging-gateway', (meta) => ({ ...context, ...toFields(meta) })),
    child: (more) => createContextLog({ ...context, ...more }),
  };
}

function toFields(meta: unknown): object {
  if (!meta) return {};
  const value = normalizeLogValue(meta);
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : { meta: value };
}

function createStructuredLog(file: RotatingFile, scope: string, toRecord: (meta: unknown) => object): StructuredLog {
  const write = (level: 'info' | 'warn' | 'error') => (message: string, meta?: unknown) => {
    const record = { timestamp: new Date().toISOString(), level, scope, ...toRecord(meta), message };
    try {
      file.append(`${safeStringify(record)}\n`, (error) =>
        mainLog.warn(`[${scope}] failed to rotate dedicated log file`, error),
      );
    } catch (error) {
      mainLog.warn(`[${scope}] failed to write dedicated log entry`, { error, attemptedEntry: record });
    }
    mainLog[level](`[${scope}]`, message, record);
  };
  return { info: write('info'), warn: write('warn'), error: write('error') };
}

/** Plain data for JSON: errors keep what they say, and what is nested too deeply is left out. */
export function normalizeLogValue(value: unknown, depth = 0): unknown {
  if (depth > MAX_VALUE_DEPTH) return '[truncated]';
  if (typeof value !== 'object' || value === null) return value;
  const inner = (member: unknown) => normalizeLogValue(member, depth + 1);
  if (value instanceof Error) {
    const { name, message, cause, stack } = value;
    return {
      name,
      message,
      ...('code' in value && { code: value.code }),
      ...(cause !== undefined && { cause: inner(cause) }),
      ...(stack && { stack }),
    };
  }
  if (Array.isArray(value)) return value.map(inner);
  if ('toJSON' in value) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, inner(member)]));
}
