import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { basename, join } from 'node:path';
import { CONFIG_DIR } from '@orvik/shared/config/paths';
import type { Logger } from '@orvik/shared/utils/debug';
import { hasErrorCode } from '@orvik/shared/utils/errors';
import lockfile from 'proper-lockfile';
import { z } from 'zod';

const LOCK_FILE = join(CONFIG_DIR, '.server.lock');
const PROBE_TIMEOUT_MS = 2_000;

const lockSchema = z.object({
  pid: z.number(),
  /** Milliseconds since the epoch; 0 when unknown. */
  startedAt: z.number().catch(0),
  /** File name of the holder's executable. */
  execName: z.string().min(1).optional().catch(undefined),
});

export type ServerLock = z.infer<typeof lockSchema>;

/**
 * Makes this process the only server of the configuration folder, until it ends or releases the lock. What a crash or
 * an earlier boot left behind is overwritten.
 */
export async function acquireServerLock(logger: Logger): Promise<void> {
  // Two servers that start at the same moment judge the old lock one after the other.
  const release = await lockfile.lock(CONFIG_DIR, {
    lockfilePath: `${LOCK_FILE}.guard`,
    stale: 10_000,
    retries: { retries: 60, minTimeout: 50, maxTimeout: 250 },
  });
  try {
    if (existsSync(LOCK_FILE)) logger.warn(`[bootstrap] ${judgeOldLock()}, overwriting`);
    const lock: ServerLock = { pid: process.pid, startedAt: Date.now(), execName: basename(process.execPath) };
    writeFileSync(LOCK_FILE, JSON.stringify(lock));
  } finally {
    await release();
  }
  process.on('exit', releaseServerLock);
}

/** Leaves the lock of another process alone. Never fails. */
export function releaseServerLock(): void {
  process.off('exit', releaseServerLock);
  try {
    if (parseLockContent(readFileSync(LOCK_FILE, 'utf8'))?.pid === process.pid) rmSync(LOCK_FILE);
  } catch {
    // There is no lock, or no way to remove it; the next start overwrites it.
  }
}

/** Says why the lock counts for nothing; throws when its writer still runs. */
function judgeOldLock(): string {
  let lock: ServerLock | null;
  try {
    lock = parseLockContent(readFileSync(LOCK_FILE, 'utf8'));
  } catch {
    return 'Could not read lock file';
  }
  if (!lock) return 'Could not parse lock file';
  const { pid, startedAt } = lock;
  if (pid === process.pid) return `Lock file holds current PID ${pid} (stale from previous container lifecycle)`;
  if (!isProcessAlive(pid)) return `Stale lock file found (PID ${pid})`;
  if (startedAt > 0 && startedAt < Date.now() - uptime() * 1000) {
    return `Lock PID ${pid} is alive but lock predates current boot (stale due to PID reuse)`;
  }
  if (!isHeldByWriter(lock)) return `Lock PID ${pid} is alive but is not the lock's writer (recycled PID)`;
  throw new Error(
    `Another server instance is already running (PID ${pid}). If this is stale, delete ${LOCK_FILE} and retry. To run a parallel instance (e.g. for dev), set ORVIK_CONFIG_DIR to a different path.`,
  );
}

/** Older versions wrote the bare process number. */
export function parseLockContent(text: string): ServerLock | null {
  const content = text.trim();
  if (!content.startsWith('{')) {
    const pid = Number.parseInt(content, 10);
    return Number.isNaN(pid) ? null : { pid, startedAt: 0 };
  }
  try {
    return lockSchema.parse(JSON.parse(content));
  } catch {
    return null;
  }
}

function isProcessAlive(pid: number): boolean {
  // 0 and negative numbers would ask for whole groups of processes.
  if (pid <= 0) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return hasErrorCode(error, 'EPERM');
  }
}

function isHeldByWriter({ pid, execName }: ServerLock): boolean {
  if (execName) return readExecName(pid)?.toLowerCase() === execName.toLowerCase();
  return readCommand(pid)?.toLowerCase().includes('orvik') ?? false;
}

function readExecName(pid: number): string | undefined {
  if (process.platform === 'win32') return parseTasklistImageName(readCommand(pid) ?? '');
  if (process.platform === 'linux') {
    try {
      // The link names a program that was replaced since with a note behind it.
      return basename(readlinkSync(`/proc/${pid}/exe`).replace(/ \(deleted\)$/, ''));
    } catch {
      // Another user's process.
    }
  }
  const command = probe('ps', ['-p', String(pid), '-o', 'comm=']);
  return command && basename(command);
}

function readCommand(pid: number): string | undefined {
  if (process.platform === 'win32') return probe('tasklist', ['/FI', `PID eq ${pid}`, '/NH', '/FO', 'CSV']);
  return probe('ps', ['-p', String(pid), '-o', 'command=']);
}

/** From the first line of `tasklist`'s table; undefined when it says that there is no such process. */
export function parseTasklistImageName(output: string): string | undefined {
  return /^"([^"]+)"/.exec(output.trim())?.[1];
}

function probe(command: string, args: string[]): string | undefined {
  try {
    const output = execFileSync(command, args, {
      encoding: 'utf8',
      timeout: PROBE_TIMEOUT_MS,
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    });
    return output.trim() || undefined;
  } catch {
    return undefined;
  }
}
