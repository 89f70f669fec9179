/*
 * Runs a private `dbus-daemon` on a socket in a new temporary folder and hands back its address
 * with a way to stop it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { firstText } from './display.ts';

export interface PrivateBus {
  /** For the variable `DBUS_SESSION_BUS_ADDRESS`. */
  address: string;
  end(): Promise<void>;
}

/** Starts a D-Bus without any service. */
export async function startBus(): Promise<PrivateBus> {
  const folder = mkdtempSync(join(tmpdir(), 'orvik-bus-'));
  const config = join(folder, 'bus.conf');
  writeFileSync(
    config,
    `<busconfig>
      <type>session</type>
      <listen>unix:path=${folder}/bus</listen>
      <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
    </busconfig>`,
  );
  // `--nofork` keeps the daemon as this very child, which `end` can then kill. It prints its
  // address on descriptor 1, the pipe read below.
  const daemon = spawn('dbus-daemon', [`--config-file=${config}`, '--nofork', '--print-address=1'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const address = await firstText(daemon, daemon.stdout);
  return {
    address,
    async end() {
      daemon.kill();
      // Kill only sends a signal; the process is gone after this.
      await once(daemon, 'exit');
    },
  };
}
