import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { cleanEnvironment } from './clean-env.ts';

export interface VirtualDisplay {
  /** For the variable `DISPLAY`. */
  name: string;
  /**
   * Presses keys as a user does, as in "ctrl+w", once the window with this title gets them: its page may know of its
   * focus before. "alt+F4" is the same to a window as its close button.
   */
  press(title: string, ...keys: string[]): Promise<void>;
  end(): Promise<void>;
}

/** Starts a display without a screen, with a window manager, so that windows can be moved, minimised and closed. */
export async function startDisplay(size = '1600x1000'): Promise<VirtualDisplay> {
  // Without "-r" a key that a busy machine releases late counts as pressed again.
  const server = spawn('Xvfb', ['-r', '-displayfd', '1', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const name = `:${await firstText(server, server.stdout)}`;
  // It runs the command once it manages the windows.
  const manager = spawn('openbox', ['--sm-disable', '--startup', 'echo ready'], {
    env: cleanEnvironment({ DISPLAY: name }),
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  await firstText(manager, manager.stdout);
  const tool = async (...args: string[]) => {
    const { stdout } = await promisify(execFile)('xdotool', args, { env: { ...process.env, DISPLAY: name } });
    return stdout.trim();
  };
  // It fails while no window has the focus.
  const focusedTitle = () => tool('getwindowfocus', 'getwindowname').catch(() => undefined);
  return {
    name,
    async press(title, ...keys) {
      const deadline = Date.now() + 15_000;
      for (let focused = await focusedTitle(); focused !== title; focused = await focusedTitle()) {
        if (Date.now() > deadline) throw new Error(`The keys go to "${focused}", not to "${title}"`);
      }
      await tool('key', ...keys);
    },
    async end() {
      for (const child of [manager, server]) {
        if (child.exitCode !== null || child.signalCode !== null) continue;
        child.kill();
        await once(child, 'exit');
      }
    },
  };
}

/** The first line or so that a program writes; fails when it ends before. */
export async function firstText(child: ChildProcess, output: Readable): Promise<string> {
  const failed = once(child, 'exit').then(([code]) => {
    throw new Error(`${child.spawnfile} ended with ${code}`);
  });
  const [data] = await Promise.race([once(output, 'data'), failed]);
  failed.catch(() => {});
  return String(data).trim();
}
