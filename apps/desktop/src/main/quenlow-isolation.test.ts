/*
 * Covers the isolated development mode: the environment check at startup, the folders and link
 * scheme of an isolated instance, and the ready and stop files shared with a supervisor. A helper
 * builds an environment that passes the check, and the tests spoil or use it. The failing start
 * runs in a child process because it ends the process, while the rest calls the functions directly
 * with that environment instead of process.env.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  QUENLOW_DESKTOP_PATH_ENV,
  REQUIRED_ISOLATED_PATH_ENV_KEYS,
  REQUIRED_PRODUCTION_PATH_ENV_KEYS,
} from '@orvik/shared/config/paths';
import { cleanEnvironment } from '@orvik/testkit/clean-env';
import { expect, test, vi } from 'vitest';
import {
  configureQuenlowDesktopIsolation,
  monitorQuenlowDevQuitRequests,
  writeQuenlowDevReadyFile,
} from './quenlow-isolation.ts';

/**
 * The temporary folder can be a symbolic link, as on macOS, so the paths are built from its real
 * location.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'orvik-isolation-')));

function isolatedEnvironment(): Record<string, string> {
  const root = join(base, 'dev');
  const home = join(root, 'home');
  // Creating home also creates the root above it, in which the test later writes the stop file.
  mkdirSync(home, { recursive: true });
  return {
    ...Object.fromEntries(REQUIRED_ISOLATED_PATH_ENV_KEYS.map((name) => [name, join(root, name.toLowerCase())])),
    ...Object.fromEntries(REQUIRED_PRODUCTION_PATH_ENV_KEYS.map((name) => [name, join(base, 'real', name)])),
    QUENLOW_SAFE_DEV: '1',
    QUENLOW_DEV_ROOT: root,
    QUENLOW_RUN_ID: 'run-1',
    HOME: home,
    USERPROFILE: home,
    ORVIK_DISABLE_LEGACY_MIGRATION: '1',
    ORVIK_RPC_HOST: '127.0.0.1',
    ORVIK_RPC_PORT: '0',
    AWS_EC2_METADATA_DISABLED: 'true',
  };
}

test('an unsafe environment ends the start before anything is written', () => {
  // Two faults at once, a missing TEMP and a token that is set, show that the check reports all it
  // finds and not just the first.
  const { TEMP, ...env } = isolatedEnvironment();
  const program = join(import.meta.dirname, 'index.ts');
  const { stderr, status } = spawnSync(process.execPath, [program], {
    env: { ...cleanEnvironment(), ...env, GITHUB_TOKEN: 'x' },
    encoding: 'utf8',
  });
  expect(stderr.trim().split('\n')).toEqual([
    'Quenlow safe-dev isolation check failed:',
    '- TEMP is required',
    '- GITHUB_TOKEN must be unset in Quenlow safe-dev mode',
  ]);
  expect([status, existsSync(env.ORVIK_CONFIG_DIR ?? '')]).toEqual([1, false]);
});

test('an isolated instance has folders and a link scheme of its own', () => {
  const env = isolatedEnvironment();
  // Changes the environment it is given: the scheme is set in it and the production variables are
  // removed, which the expectations below read from the same object.
  const folders = configureQuenlowDesktopIsolation(env);
  expect(folders?.userData).toBe(env[QUENLOW_DESKTOP_PATH_ENV.userData]);
  expect(Object.values(folders ?? {}).every(existsSync)).toBe(true);
  expect(env.ORVIK_DEEPLINK_SCHEME).toBe('quenlow-dev');
  expect(Object.keys(env).filter((name) => name.startsWith('QUENLOW_PRODUCTION'))).toEqual([]);
  expect(configureQuenlowDesktopIsolation({})).toBeUndefined();
});

test('tells its supervisor that it is ready, and ends once when that asks for it', () => {
  // Has to come before the monitor starts, or its interval would run on the real clock.
  vi.useFakeTimers();
  const env = isolatedEnvironment();
  const stopFile = env.QUENLOW_DEV_STOP_FILE ?? '';
  const record = { pid: 1, readyAt: 'now', devServerUrl: '', configDir: 'a', userData: 'b' };
  writeQuenlowDevReadyFile(record, env);
  expect(readFileSync(env.QUENLOW_DEV_READY_FILE ?? '', 'utf8')).toBe(`${JSON.stringify(record)}\n`);

  const onQuit = vi.fn();
  monitorQuenlowDevQuitRequests(onQuit, env);
  // Half-written JSON can't be parsed and counts as no request; the other record belongs to a
  // different run. Each wait of 300 ms spans one check of the 250 ms interval.
  for (const content of ['{"runId":"ru', '{"runId":"run-0"}']) {
    writeFileSync(stopFile, content);
    vi.advanceTimersByTime(300);
  }
  expect(onQuit).not.toHaveBeenCalled();
  writeFileSync(stopFile, '{"runId":"run-1"}');
  // Four more checks would fit into this second, but the first match clears the interval, so
  // onQuit runs once.
  vi.advanceTimersByTime(1_000);
  expect(onQuit).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
