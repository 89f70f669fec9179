/*
 * Measures how long a server takes from its spawn to the line with its address, with and without
 * 2,000 stored sessions, beside a Node process that prints one line. The sessions are written
 * before the first run. `startUntil` leaves its process running and `end` stops it, so the two
 * must alternate.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { APP_ROOT, CONFIG_DIR } from '@orvik/shared/config/paths';
import { addWorkspace, ensureConfigDir, saveConfig } from '@orvik/shared/config/storage';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { compare } from '../compare.ts';
import { createStoredSession, writeStoredSessions } from '../stored-sessions.ts';

ensureConfigDir();
saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
const { rootPath } = await addWorkspace({ name: 'One', rootPath: join(DEFAULT_WORKSPACES_DIR, 'one') });
writeStoredSessions(Array.from({ length: 2000 }, (_, index) => createStoredSession(rootPath, `s${index}`)));

const server = join(APP_ROOT, 'apps/desktop/src/main/index.ts');
/**
 * A second configuration folder next to the real one, without the workspace and sessions written
 * above.
 */
const emptyFolder = `${CONFIG_DIR}-empty`;
/**
 * The process started last; `startUntil` sets it for `end`.
 */
let child: ChildProcess | undefined;

await compare(
  {
    name: 'Start of a Node process that prints a line',
    run: () => startUntil(/./, ['-e', 'console.log(1)']),
    settle: end,
  },
  [
    { name: 'Start of the server', run: () => startUntil(/^ORVIK_SERVER_URL=/, [server], emptyFolder), settle: end },
    {
      name: 'Start of the server with 2,000 sessions',
      run: () => startUntil(/^ORVIK_SERVER_URL=/, [server]),
      settle: end,
    },
  ],
  5,
);

/** Settles at the first line that matches. */
async function startUntil(line: RegExp, args: string[], configDir = CONFIG_DIR): Promise<void> {
  const started = spawn(process.execPath, args, {
    env: {
      ...process.env,
      ORVIK_CONFIG_DIR: configDir,
      ORVIK_HEADLESS: '1',
      ORVIK_RPC_PORT: '0',
      ORVIK_SERVER_TOKEN: 'a-token-for-measuring',
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  child = started;
  for await (const text of createInterface(started.stdout)) if (line.test(text)) return;
}

async function end(): Promise<void> {
  // A process that has already exited by itself, as the one-line program does, sends no second
  // `exit`, and waiting for one would hang.
  if (!child || child.exitCode !== null) return;
  child.kill();
  await once(child, 'exit');
}
