/*
 * Starts the server in a process without windows, prints its address for whoever launched it and
 * ties its end to the signals of the system. The signal handlers and the code that prints share
 * one promise of the started server.
 */
import { bootstrapServer, type ServerInstance } from '@orvik/server-core/bootstrap/server';
import { createHeadlessPlatform } from '@orvik/server-core/runtime/headless-platform';
import { createNetworkProxy } from '../network-proxy.ts';
import { createPorts } from '../ports.ts';
import { reportCredentialHealth } from './credential-health.ts';
import { readServerSettings } from './server-settings.ts';
import { sessionManagerFactory } from './session-manager.ts';

/** Runs the server without windows until the process is told to end. */
export async function startHeadless(): Promise<void> {
  // Not awaited yet, so that the handlers below are in place during the start. A signal that comes
  // early waits for the server to be up and then stops it.
  const starting = startServer();
  let isEnding = false;
  const end = () => {
    // A second signal, such as another Ctrl+C, must not stop the server twice.
    if (isEnding) return;
    isEnding = true;
    starting.then((server) => server.stop()).then(() => process.exit());
  };
  // The last one when the terminal closes.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, end);

  const { protocol, host, port, platform } = await starting;
  console.log(`ORVIK_SERVER_URL=${protocol}://${host}:${port}`);
  console.log('ORVIK_SERVER_TOKEN=[redacted]');
  await reportCredentialHealth(platform.logger);
}

async function startServer(): Promise<ServerInstance> {
  const platform = createHeadlessPlatform();
  await createNetworkProxy(null).apply();
  const { storedToken, rpcHost, rpcPort, tls } = await readServerSettings(platform.logger);
  const ports = createPorts();
  // A token in the environment wins over the stored one; an empty one counts as none.
  return bootstrapServer({
    ports,
    platform,
    rpcHost,
    rpcPort,
    tls,
    serverToken: process.env.ORVIK_SERVER_TOKEN || storedToken,
    createSessionManager: sessionManagerFactory({ ports }),
  });
}
