/*
 * Reads, checks and stores the settings of server mode, and tells how the running server differs
 * from them. `running` describes the start of this process and is only read here, while the stored
 * settings are fetched anew for each status request. Comparing the two yields `needsRestart`.
 */
import { existsSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { validateTokenEntropy } from '@orvik/server-core/bootstrap/server';
import { getServerConfig, setServerConfig } from '@orvik/shared/config/storage';
import type { ServerStatus } from '@orvik/shared/protocol/areas/desktop';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { z } from 'zod';
import { isLoopback } from '../start/server-settings.ts';

/** How the server of this process was started. */
export interface RunningServer {
  host: string;
  port: number;
  protocol: 'ws' | 'wss';
  token: string;
  isServerMode: boolean;
  /** Why the server does not use the certificate of its settings, and is open to this machine alone. */
  tlsError?: string | undefined;
}

/**
 * Checks the shape only; the range of the port, the strength of the token and the existence of the
 * files are checked in the handler.
 */
const serverConfig = z.object({
  enabled: z.boolean(),
  port: z.number().int(),
  tlsCertPath: z.string().optional(),
  tlsKeyPath: z.string().optional(),
  token: z.string().optional(),
});

/** Settings of server mode; changed ones apply at the next start. */
export function registerServerSettingsHandlers(server: Pick<RpcServer, 'handle'>, running: RunningServer): void {
  server.handle('settings:getServerConfig', () => getServerConfig());

  server.handle('settings:setServerConfig', async (_context, given) => {
    // Each check throws before `setServerConfig` is reached, so a refused request leaves the
    // stored settings as they were.
    const { enabled, port, tlsCertPath, tlsKeyPath, token } = serverConfig.parse(given);
    if (port < 1024 || port > 65_535) throw new Error(`Port must be between 1024 and 65535, got ${port}`);
    // The next start would refuse it, and with it the whole application.
    const tokenCheck = token ? validateTokenEntropy(token) : undefined;
    if (tokenCheck?.ok === false) throw new Error(tokenCheck.error);
    if (tlsCertPath && !existsSync(tlsCertPath)) throw new Error(`Certificate file not found: ${tlsCertPath}`);
    if (tlsKeyPath && !existsSync(tlsKeyPath)) throw new Error(`Private key file not found: ${tlsKeyPath}`);
    // An empty path or token is left out, just like one that was not given.
    await setServerConfig({
      enabled,
      port,
      ...(tlsCertPath && { tlsCertPath }),
      ...(tlsKeyPath && { tlsKeyPath }),
      ...(token && { token }),
    });
  });

  server.handle('settings:getServerStatus', async (): Promise<ServerStatus> => {
    const { host, port, protocol, token, isServerMode, tlsError } = running;
    const stored = await getServerConfig();
    // Certificates are compared by presence against the protocol in use. For example, a stored
    // port of 9100 while the server runs on 9200 counts as changed, but below it asks for a
    // restart only in server mode; otherwise the `enabled` flag alone decides.
    const isChanged =
      stored.port !== port || Boolean(stored.tlsCertPath) !== (protocol === 'wss') || (stored.token ?? '') !== token;
    return {
      running: true,
      host,
      port,
      tls: protocol === 'wss',
      url: `${protocol}://${isAnyAddress(host) ? (findOwnAddress() ?? host) : host}:${port}`,
      token,
      needsRestart: stored.enabled !== isServerMode || (isServerMode && isChanged),
      insecureWarning: isServerMode && protocol === 'ws' && !isLoopback(host),
      tlsError,
    };
  });
}

function isAnyAddress(host: string): boolean {
  // These mean every interface, in IPv4 and IPv6. They are good for listening but not as a target
  // for other machines, so the status puts a real address in the URL.
  return host === '0.0.0.0' || host === '::';
}

/** Under which other machines most likely reach this one. */
function findOwnAddress(): string | undefined {
  const addresses = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  // Gives `undefined` when there is only loopback or IPv6; the URL then keeps the host as it is.
  return addresses.find(({ family, internal }) => family === 'IPv4' && !internal)?.address;
}
