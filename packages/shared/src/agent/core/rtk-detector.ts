import { execFileSync } from 'node:child_process';
import { appSettings } from '../../config/app-settings.ts';
import { environmentWithoutSecrets } from '../../utils/child-env.ts';
import { isRecord } from '../../utils/records.ts';

/** What the settings show of the optional command rewriter. */
export interface RtkStatus {
  /** A usable or an outdated program was found. */
  installed: boolean;
  /** The program when it is usable. */
  path: string | null;
  version: string | null;
  /** Found, but too old to be used. */
  outdated: boolean;
  minSafeVersion: string;
  /** Where the program was found, usable or not. */
  foundPath: string | null;
  updateCommand: string;
}

export interface RtkGain {
  totalCommands: number;
  totalInput: number;
  totalOutput: number;
  totalSaved: number;
  avgSavingsPct: number;
  totalTimeMs: number;
  avgTimeMs: number;
}

type Version = readonly [major: number, minor: number, patch: number];
type Detection = Pick<RtkStatus, 'path' | 'version' | 'outdated' | 'foundPath'>;

const REQUIRED_MIN_VERSION: Version = [0, 23, 0];
const SAFE_MIN_VERSION: Version = [0, 44, 0];
const PROBE_TIMEOUT_MS = 2000;

/** The program must be looked for only once: the search blocks the event loop. */
let detection: Detection | undefined;

export function getRtkStatus(options: { forceRecheck?: boolean } = {}): RtkStatus {
  if (options.forceRecheck) resetRtkPathCache();
  const status = detect();
  return {
    ...status,
    installed: status.path !== null || status.outdated,
    minSafeVersion: SAFE_MIN_VERSION.join('.'),
    updateCommand: appSettings.rtkUpdateCommand,
  };
}

/** The usable program, or null. */
export function getRtkPath(): string | null {
  return detect().path;
}

function resetRtkPathCache(): void {
  detection = undefined;
}

/** How much the program has saved so far; null when it cannot tell. */
export function getRtkGain(): RtkGain | null {
  const { path } = detect();
  const output = path && run(path, ['gain', '--format', 'json']);
  const summary = output ? parseSummary(output) : undefined;
  if (!summary) return null;
  const read = (name: string) => Number(summary[name] ?? 0);
  return {
    totalCommands: read('total_commands'),
    totalInput: read('total_input'),
    totalOutput: read('total_output'),
    totalSaved: read('total_saved'),
    avgSavingsPct: read('avg_savings_pct'),
    totalTimeMs: read('total_time_ms'),
    avgTimeMs: read('avg_time_ms'),
  };
}

/** The program gets none of the application's keys and does not report home. */
export function rtkEnvironment(): NodeJS.ProcessEnv {
  return { ...environmentWithoutSecrets(), RTK_TELEMETRY_DISABLED: '1' };
}

function detect(): Detection {
  detection ??= search();
  return detection;
}

function search(): Detection {
  const lookup = run(process.platform === 'win32' ? 'where' : 'which', ['rtk']);
  const foundPath = lookup?.trim().split('\n')[0]?.trim() || null;
  if (!foundPath) return { path: null, version: null, outdated: false, foundPath };
  const version = /\d+\.\d+\.\d+/.exec(run(foundPath, ['--version']) ?? '')?.[0] ?? null;
  const isUsable = version !== null && meetsMinVersion(version, SAFE_MIN_VERSION);
  const outdated = !isUsable && version !== null && meetsMinVersion(version, REQUIRED_MIN_VERSION);
  return { path: isUsable ? foundPath : null, version, outdated, foundPath };
}

function meetsMinVersion(version: string, minimum: Version): boolean {
  const parts = version.split('.').map(Number);
  const index = minimum.findIndex((part, i) => parts[i] !== part);
  return index < 0 || (parts[index] ?? 0) > (minimum[index] ?? 0);
}

/** The program's output; undefined for any failure. */
function run(program: string, args: string[]): string | undefined {
  try {
    return execFileSync(program, args, {
      encoding: 'utf8',
      timeout: PROBE_TIMEOUT_MS,
      env: rtkEnvironment(),
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    });
  } catch {
    return undefined;
  }
}

function parseSummary(output: string): Record<string, unknown> | undefined {
  try {
    const summary: unknown = JSON.parse(output)?.summary;
    return isRecord(summary) ? summary : undefined;
  } catch {
    return undefined;
  }
}
