/*
 * Runs the detector and the rewriter against a real shell script that plays the program, so
 * spawning, time limits, exit codes and the child's environment are exercised without mocks. Each
 * test writes the script for the version it needs, and the stubbed PATH lets the lookup find it.
 * The detector keeps its result in module state, so a recheck has to be forced after an install.
 */
import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getRtkGain, getRtkPath, getRtkStatus } from './rtk-detector.ts';
import { rewriteWithRtk } from './rtk-rewrite.ts';

const folder = mkdtempSync(join(tmpdir(), 'rtk-'));
const program = join(folder, 'rtk');

function install(version: string) {
  // The environment is dumped before the `case`, so even a run that fails or hangs leaves its own.
  // `exec` puts the sleep in the shell's place, so the kill at the time limit ends it too.
  const script = `#!/bin/sh
env > ${folder}/env
case "$1" in
  --version) echo "rtk ${version}" ;;
  gain) echo '{"summary":{"total_commands":3}}' ;;
  rewrite)
    case "$2" in
      "git log") echo "rtk git log"; exit 3 ;;
      "fails") echo nothing; exit 1 ;;
      "hangs") exec sleep 5 ;;
    esac
    echo "$2" ;;
esac
`;
  writeFileSync(program, script);
  chmodSync(program, 0o755);
}

beforeEach(() => void vi.stubEnv('PATH', `${folder}:${process.env.PATH}`));
afterEach(() => void vi.unstubAllEnvs());

// For 0.43.9 the minor number decides: 43 is below 44 but above 23, so the program counts as
// outdated, not as absent.
test.each([
  ['0.44.0', { installed: true, path: program, outdated: false }],
  ['0.43.9', { installed: true, path: null, outdated: true }],
  ['0.22.5', { installed: false, path: null, outdated: false }],
  ['unknown', { installed: false, path: null, version: null }],
])('version %s is %j', (version, status) => {
  install(version);
  expect(getRtkStatus({ forceRecheck: true })).toMatchObject({ ...status, foundPath: program });
  expect(getRtkPath()).toBe(status.path);
});

test('rewrites a command, or leaves it as it is', () => {
  install('1.0.0');
  vi.stubEnv('ANTHROPIC_API_KEY', 'secret');
  const log: string[] = [];
  const rewrite = (command: string) =>
    rewriteWithRtk(command, {
      path: program,
      exclude: ['npm'],
      onDebug: (line) => log.push(line),
      timeoutMs: command === 'hangs' ? 200 : 5000,
    });
  expect(rewrite('git log')).toBe('rtk git log');
  const unchanged = ['ls', 'fails', 'hangs', 'null\0byte', 'command git log', 'npm ls', ' '];
  expect(unchanged.map(rewrite)).toEqual(unchanged.map(() => undefined));
  // Only three lines: `ls` comes back unchanged and `fails` exits with 1, both silently, and the
  // last three commands return before anything is spawned.
  expect(log).toEqual([
    '[rtk] "git log" → "rtk git log"',
    expect.stringContaining('[rtk] spawn failed:'),
    expect.stringContaining('[rtk] unexpected error:'),
  ]);
  expect(readFileSync(join(folder, 'env'), 'utf8')).toContain('RTK_TELEMETRY_DISABLED=1');
  expect(readFileSync(join(folder, 'env'), 'utf8')).not.toContain('secret');
  getRtkStatus({ forceRecheck: true });
  expect(getRtkGain()).toMatchObject({ totalCommands: 3, totalSaved: 0 });
});
