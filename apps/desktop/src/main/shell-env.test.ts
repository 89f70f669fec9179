import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { loadShellEnv } from './shell-env.ts';

const before = { ...process.env };
afterEach(() => {
  for (const name of Object.keys(process.env)) delete process.env[name];
  Object.assign(process.env, before);
});

/** A login shell whose start-up file is this. */
function useShell(startup: string): void {
  const shell = join(mkdtempSync(join(tmpdir(), 'orvik-login-')), "user's shell");
  writeFileSync(shell, `#!/bin/sh\n${startup}\nwhile [ "$1" != -c ]; do shift; done\neval "$2"\necho bye\n`);
  chmodSync(shell, 0o700);
  process.env.SHELL = shell;
}

test('takes over what the login shell sets', () => {
  useShell(`echo welcome; export PATH="/from/login:$PATH" LINES_OF_KEY='a=1\nb=2' GIVEN="$ORVIK_CONFIG_DIR"`);
  loadShellEnv('darwin');
  expect(process.env.PATH).toMatch(/^\/from\/login:/);
  expect(process.env.LINES_OF_KEY).toBe('a=1\nb=2');
  expect(process.env.GIVEN).toBe('');
});

test('adds the common folders when the shell fails, and leaves other systems alone', () => {
  useShell('exit 3');
  process.env.PATH = '/usr/bin:/usr/local/bin';
  process.env.HOME = '/Users/me';
  loadShellEnv('linux');
  expect(process.env.PATH).toBe('/usr/bin:/usr/local/bin');
  loadShellEnv('darwin');
  expect(process.env.PATH).toBe(
    '/opt/homebrew/bin:/opt/homebrew/sbin:/usr/local/bin:/usr/local/sbin:/Users/me/.local/bin:/Users/me/.bun/bin:/Users/me/.cargo/bin:/usr/bin',
  );
});
