import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { hasErrorCode } from '@orvik/shared/utils/errors';

/** A later launch of the application, as it described itself. */
export interface Launch {
  argv: string[];
  workingDirectory: string;
}

/** Tries to reach the first instance, 100 ms apart: it may hold the lock and not listen yet. */
const HANDOVER_TRIES = 50;

/**
 * Makes this process the one instance of the application for a folder. Otherwise hands its launch over to that instance
 * and answers null. `onLaunch` hears of the launches after this one.
 */
export async function becomeSingleInstance(
  folder: string,
  launch: Launch,
  onLaunch: (launch: Launch) => void,
): Promise<{ release(): void } | null> {
  // The kernel frees a name without a file when its process ends, however it ends, and gives it to one process only.
  const lock = createServer((socket) => socket.destroy());
  const name = createHash('sha256').update(`${process.getuid?.()}:${folder}`).digest('hex');
  if (!(await listen(lock, `\0orvik-${name}`))) {
    await handOver(socketPath(folder), launch);
    return null;
  }
  // The launches come through a file that only this user can open.
  const path = socketPath(folder);
  rmSync(path, { force: true });
  const server = createServer({ allowHalfOpen: true }, (socket) => void receive(socket, onLaunch));
  await listen(server, path);
  for (const each of [lock, server]) each.unref();
  return {
    release() {
      server.close();
      lock.close();
    },
  };
}

function socketPath(folder: string): string {
  return join(folder, 'instance.sock');
}

/** False when the address is taken. */
async function listen(server: Server, path: string): Promise<boolean> {
  server.listen(path);
  try {
    await once(server, 'listening');
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EADDRINUSE')) return false;
    throw error;
  }
}

async function receive(socket: Socket, onLaunch: (launch: Launch) => void): Promise<void> {
  try {
    // Not by iteration, which would destroy the socket before the answer.
    const chunks: Buffer[] = [];
    socket.on('data', (chunk) => chunks.push(chunk));
    await once(socket, 'end');
    const launch: Launch = JSON.parse(Buffer.concat(chunks).toString());
    socket.end('taken');
    onLaunch(launch);
  } catch {
    // The other process ended in the middle; it has told its user.
    socket.destroy();
  }
}

async function handOver(path: string, launch: Launch): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      const socket = createConnection({ path, allowHalfOpen: true });
      socket.end(JSON.stringify(launch));
      if ((await text(socket)) === 'taken') return;
      throw new Error('The launch was not taken');
    } catch (error) {
      if (attempt === HANDOVER_TRIES) {
        throw new Error('The application runs already, but does not answer', { cause: error });
      }
    }
    await delay(100);
  }
}
