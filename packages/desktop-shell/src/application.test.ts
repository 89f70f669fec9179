/*
 * Starts a small application as separate processes and follows it through the JSON lines that it
 * prints. All launches share one temporary configuration folder, so that a second launch can find
 * the first. The same path marks the browser processes in `/proc`, which lets the tests see
 * whether any outlive their application.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { pathToFileURL } from 'node:url';
import { cleanEnvironment } from '@orvik/testkit/clean-env';
import { startDisplay, type VirtualDisplay } from '@orvik/testkit/display';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'orvik-application-'));
const entry = pathToFileURL(join(folder, 'index.html')).href;
let display: VirtualDisplay;
let env: Record<string, string>;
const started: ChildProcess[] = [];

beforeAll(async () => {
  writeFileSync(join(folder, 'index.html'), '<!doctype html>');
  display = await startDisplay();
  env = cleanEnvironment({ DISPLAY: display.name, XDG_CONFIG_HOME: folder });
});
// The browsers must be gone before the display and the folder that they use are removed. Killing a
// child that has already ended does nothing.
afterAll(async () => {
  for (const child of started) child.kill('SIGKILL');
  await vi.waitFor(() => expect(browsers()).toEqual([]));
  await display.end();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Returns at once; `lines` goes on filling while the child runs, so callers poll it.
 */
function start(...args: string[]): { child: ChildProcess; lines: unknown[] } {
  const program = join(import.meta.dirname, '../test/application.ts');
  const child = spawn(process.execPath, [program, ...args], {
    env,
    cwd: tmpdir(),
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  started.push(child);
  const lines: unknown[] = [];
  createInterface({ input: child.stdout }).on('line', (line) => lines.push(JSON.parse(line)));
  return { child, lines };
}

/** Command lines of the processes that use the application's browser profile. */
function browsers(): string[] {
  // The application is filtered out by its program name, since its own command line can contain
  // the folder too, as part of `entry`.
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((pid) => {
      try {
        return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
      } catch {
        // It has ended since.
        return '';
      }
    })
    .filter((commandLine) => commandLine.includes(folder) && !commandLine.includes('application.ts'));
}

it('runs once, takes over later launches and leaves nothing behind', async () => {
  const first = start(entry);
  await vi.waitFor(() => expect(first.lines).toEqual([['loaded']]));
  const second = start('orvik-trial://settings', '--flag');
  // Code 0 and no signal: the second launch ended by itself after handing its arguments over.
  expect(await once(second.child, 'exit')).toEqual([0, null]);
  expect(second.lines).toEqual([['handed over']]);
  expect(first.lines.slice(1)).toEqual([['second launch', ['orvik-trial://settings', '--flag'], tmpdir()]]);

  // Shows that the search does find browsers now, without which the empty list at the end would
  // prove nothing.
  expect(browsers()).not.toEqual([]);
  first.child.kill('SIGTERM');
  // A null signal means that the application handled SIGTERM and exited by itself.
  expect(await once(first.child, 'exit')).toEqual([0, null]);
  // The browser's helpers follow it.
  await vi.waitFor(() => expect(browsers()).toEqual([]));
});

it('starts again right after it was killed', async () => {
  const first = start(entry);
  await vi.waitFor(() => expect(first.lines).toEqual([['loaded']]));
  first.child.kill('SIGKILL');
  // Starts without waiting for the killed one's browser to end. `loaded` instead of `handed over`
  // shows that the dead instance is not mistaken for a running one.
  const next = start(entry);
  await vi.waitFor(() => expect(next.lines).toEqual([['loaded']]));
});
