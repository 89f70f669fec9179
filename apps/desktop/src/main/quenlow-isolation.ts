import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import type { ShellFolders } from '@orvik/desktop-shell/shell-host';
import {
  isQuenlowSafeDev,
  QUENLOW_DESKTOP_PATH_ENV,
  scrubQuenlowProductionEnvironment,
  validateQuenlowIsolationEnvironment,
} from '@orvik/shared/config/paths';
import { atomicWriteFileSync } from '@orvik/shared/utils/files';

type Environment = Record<string, string | undefined>;

const QUIT_CHECK_INTERVAL_MS = 250;

/**
 * In an isolated development instance, checks the environment, which ends the start when it is unsafe, and gives the
 * desktop's own folders. Undefined everywhere else.
 */
export function configureQuenlowDesktopIsolation(env: Environment = process.env): Partial<ShellFolders> | undefined {
  if (!isQuenlowSafeDev(env)) return undefined;
  validateQuenlowIsolationEnvironment(env);
  const folders: Partial<ShellFolders> = Object.fromEntries(
    Object.entries(QUENLOW_DESKTOP_PATH_ENV).map(([role, name]) => [role, env[name]?.trim()]),
  );
  for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true });
  env.ORVIK_DEEPLINK_SCHEME = env.QUENLOW_DEEPLINK_SCHEME?.trim() || 'quenlow-dev';
  scrubQuenlowProductionEnvironment(env);
  return folders;
}

/** Whether links of the application's scheme may come to this instance from the whole system. */
export function shouldRegisterDefaultProtocol(env: Environment = process.env): boolean {
  return !isQuenlowSafeDev(env);
}

/** In an isolated development instance, asks once for the end when the supervisor says so. Returns what stops it. */
export function monitorQuenlowDevQuitRequests(onQuit: () => void, env: Environment = process.env): () => void {
  if (!isQuenlowSafeDev(env)) return () => {};
  const stopFile = env.QUENLOW_DEV_STOP_FILE?.trim() ?? '';
  const runId = env.QUENLOW_RUN_ID?.trim();
  if (!isAbsolute(stopFile)) throw new Error('QUENLOW_DEV_STOP_FILE must be an absolute path');
  if (!runId) throw new Error('QUENLOW_RUN_ID is required in Quenlow safe-dev mode');

  const check = () => {
    if (readRunId(stopFile) !== runId) return;
    clearInterval(timer);
    onQuit();
  };
  const timer = setInterval(check, QUIT_CHECK_INTERVAL_MS).unref();
  check();
  return () => clearInterval(timer);
}

/** The file may be missing or half written; the next look will tell. */
function readRunId(stopFile: string): unknown {
  try {
    return JSON.parse(readFileSync(stopFile, 'utf8')).runId;
  } catch {
    return undefined;
  }
}

export interface DevReadyRecord {
  pid: number;
  readyAt: string;
  /** Empty: the pages are built, not served. */
  devServerUrl: string;
  configDir: string;
  userData: string;
}

/** Tells whoever started the application that it is ready, in the file that they named. */
export function writeQuenlowDevReadyFile(record: DevReadyRecord, env: Environment = process.env): void {
  const path = env.QUENLOW_DEV_READY_FILE?.trim();
  if (!path) return;
  if (!isAbsolute(path)) throw new Error('QUENLOW_DEV_READY_FILE must be an absolute path');
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, `${JSON.stringify(record)}\n`);
}
