import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * An environment built from nothing: the search path, an empty home folder, the folder for temporary files and what the
 * caller names. No key, token or address of the machine that runs the tests reaches a program started with it.
 */
export function cleanEnvironment(extra: Record<string, string> = {}): Record<string, string> {
  return {
    PATH: process.env.PATH ?? '',
    HOME: mkdtempSync(join(tmpdir(), 'orvik-home-')),
    TMPDIR: tmpdir(),
    LANG: 'C.UTF-8',
    TERM: 'dumb',
    // The agent executable refuses its bypass mode to root unless it is told that it runs in a sandbox.
    ...(process.getuid?.() === 0 ? { IS_SANDBOX: '1' } : {}),
    ...extra,
  };
}

/** Makes this process's own environment a clean one, but for its home and configuration folders. */
export function enterCleanEnvironment(): void {
  const { HOME, ORVIK_CONFIG_DIR, VITEST_WORKER_ID } = process.env;
  const clean = cleanEnvironment();
  for (const name of Object.keys(process.env)) delete process.env[name];
  Object.assign(process.env, clean, { HOME, ORVIK_CONFIG_DIR, VITEST_WORKER_ID });
  process.env.CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC = '1';
}
