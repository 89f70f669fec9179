import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { environmentWithoutSecrets } from '@orvik/shared/utils/child-env';
import { DevToolsPipe } from './devtools.ts';
import { findBrowser } from './find-browser.ts';

/** Milliseconds that a browser has to end by itself. */
const CLOSE_TIME = 5000;

/** A browser that this process started and ends. */
export interface BrowserProcess {
  readonly pipe: DevToolsPipe;
  /** Resolves with its exit code when it has ended; null after a signal. */
  readonly exited: Promise<number | null>;
  close(): Promise<void>;
}

/**
 * Starts the installed browser on a pipe; a debugging port would let every program of the machine drive the windows. The
 * browser ends with this process, even when that is killed.
 */
export async function startBrowser(
  profile: string,
  flags: string[],
  crashDumps: string = profile,
): Promise<BrowserProcess> {
  const program = findBrowser();
  if (!program)
    throw new Error('No browser found: install Chromium, Chrome or Edge, or name its program in ORVIK_BROWSER');
  const child = spawn(
    program,
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      // What it would otherwise fetch from, or tell to, its maker.
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-breakpad',
      '--disable-default-apps',
      '--no-first-run',
      '--no-default-browser-check',
      '--noerrdialogs',
      // Else it asks for the password of the system's key ring.
      '--password-store=basic',
      // The browser refuses to run its sandbox as root, and shows a warning for that without the second flag.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      ...flags,
    ],
    {
      // There is no flag for the place of its crash reports.
      env: { ...environmentWithoutSecrets(), BREAKPAD_DUMP_LOCATION: crashDumps },
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      detached: true,
    },
  );
  const exited = new Promise<number | null>((resolve) => child.once('exit', resolve));
  await once(child, 'spawn');
  // Node types the further pipes by what they can be in general.
  const pipe = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  return {
    pipe,
    exited,
    async close() {
      pipe.browser.send('Browser.close').catch(() => {});
      const timer = setTimeout(() => killGroup(child.pid), CLOSE_TIME);
      await exited;
      clearTimeout(timer);
    },
  };
}

function killGroup(pid: number | undefined): void {
  if (pid) process.kill(-pid, 'SIGKILL');
}
