import { readFile } from 'node:fs/promises';
import type { BootstrapServerOptions } from '@orvik/server-core/bootstrap/server';
import { getServerConfig } from '@orvik/shared/config/storage';
import type { ServerConfig } from '@orvik/shared/config/stored-config';
import type { Logger } from '@orvik/shared/utils/debug';
import { messageOf } from '@orvik/shared/utils/errors';

const LOOPBACK = '127.0.0.1';

export interface ServerSettings {
  /** Other installations may connect. */
  isServerMode: boolean;
  /** Of server mode; the host makes one up or asks for one where there is none. */
  storedToken: string | undefined;
  rpcHost: string;
  rpcPort: number;
  tls: BootstrapServerOptions['tls'];
  /** Why there is no encryption though the settings ask for it. */
  tlsError?: string | undefined;
}

/** Where the server of this process listens, by the stored settings of server mode and the environment. */
export async function readServerSettings(logger: Logger): Promise<ServerSettings> {
  const config = await getServerConfig();
  const { ORVIK_RPC_HOST: host, ORVIK_RPC_PORT: port } = process.env;
  const { tls, tlsError } = config.enabled ? await readTls(config) : {};
  const settings: ServerSettings = {
    isServerMode: config.enabled,
    storedToken: config.token,
    // A server that was meant to be encrypted must not send its token in the clear.
    rpcHost: tlsError ? LOOPBACK : host || (config.enabled ? '0.0.0.0' : LOOPBACK),
    rpcPort: port ? Number(port) : config.enabled ? config.port : 0,
    tls,
    tlsError,
  };
  if (tlsError) {
    logger.error(`[server-mode] Failed to load TLS certificates, listening on ${LOOPBACK} only: ${tlsError}`);
  }
  if (!tls && !isLoopback(settings.rpcHost)) {
    logger.warn(
      '[server-mode] WARNING: Listening on a network address without TLS. Auth tokens will be sent in cleartext. Configure TLS certificates in Settings > Server.',
    );
  }
  return settings;
}

export function isLoopback(host: string): boolean {
  return [LOOPBACK, 'localhost', '::1'].includes(host);
}

async function readTls({
  tlsCertPath,
  tlsKeyPath,
}: ServerConfig): Promise<Pick<ServerSettings, 'tlsError'> & { tls?: BootstrapServerOptions['tls'] }> {
  if (!tlsCertPath || !tlsKeyPath) return {};
  try {
    const [cert, key] = await Promise.all([readFile(tlsCertPath), readFile(tlsKeyPath)]);
    return { tls: { cert, key } };
  } catch (error) {
    return { tlsError: messageOf(error) };
  }
}
