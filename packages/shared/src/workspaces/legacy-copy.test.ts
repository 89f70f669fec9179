/*
 * Checks that workspaces in the old home folder are copied once to a moved configuration folder,
 * and that an interrupted copy is finished without overwriting. Both tests work on the same
 * folders and depend on their order: the second needs the `a` that the first left in the legacy
 * folder and removed from the target.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';

const base = join(homedir(), 'elsewhere');
const legacy = join(homedir(), '.orvik-agent/workspaces');
const target = join(base, 'workspaces');

let ensureDefaultWorkspacesDir: () => void;

beforeAll(async () => {
  // The workspace paths are constants computed when their module loads, so the variable has to be
  // set before the dynamic import.
  vi.stubEnv('ORVIK_CONFIG_DIR', base);
  mkdirSync(join(legacy, 'a'), { recursive: true });
  writeFileSync(join(legacy, 'a/config.json'), 'a');
  ({ ensureDefaultWorkspacesDir } = await import('./storage.ts'));
});

test('workspaces come along once when the configuration folder moves', () => {
  ensureDefaultWorkspacesDir();
  expect(readFileSync(join(target, 'a/config.json'), 'utf8')).toBe('a');
  expect(existsSync(join(legacy, 'a'))).toBe(true);
  rmSync(join(target, 'a'), { recursive: true });
  ensureDefaultWorkspacesDir();
  expect(existsSync(join(target, 'a'))).toBe(false);
});

test('an interrupted copy is taken up again and replaces nothing', () => {
  mkdirSync(join(legacy, 'b'));
  mkdirSync(join(target, 'b'));
  mkdirSync(`${target}.copying/a`, { recursive: true });
  writeFileSync(join(legacy, 'b/old'), '');
  ensureDefaultWorkspacesDir();
  expect(readFileSync(join(target, 'a/config.json'), 'utf8')).toBe('a');
  expect([existsSync(join(target, 'b/old')), existsSync(`${target}.copying`)]).toEqual([false, false]);
});
