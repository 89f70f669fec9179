import { setTimeout as delay } from 'node:timers/promises';
import { initBashParser } from '@orvik/shared/agent/bash-validator/parser';
import { installModelCatalogue } from '@orvik/shared/config/omni-catalogue';
import type { Ports } from '@orvik/shared/ports/ports';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import type { Logger } from '@orvik/shared/utils/debug';
import type { HandlerDeps } from '../handlers/deps.ts';
import { registerCoreRpcHandlers } from '../handlers/register.ts';
import type { ServerHandlerContext } from '../handlers/rpc/server.ts';
import { ModelRefreshService } from '../model-fetchers/refresh-service.ts';
import { createHeadlessPlatform } from '../runtime/headless-platform.ts';
import type { ServerPlatform } from '../runtime/platform.ts';
import type { SessionManager } from '../sessions/SessionManager.ts';
import type { TokenVerdict } from '../transport/handshake.ts';
import { WsRpcServer, type WsRpcServerOptions } from '../transport/server.ts';
import { prepareConfigDir } from './config-artifacts.ts';
import { acquireServerLock, releaseServerLock } from './lock.ts';

const MIN_TOKEN_LENGTH = 16;
const SHUTDOWN_GRACE_MS = 2_000;

/** How a host sets its server up. */
export interface BootstrapServerOptions
  extends Pick<WsRpcServerOptions, 'tls' | 'httpHandler' | 'onClientConnected' | 'validateSessionCookie'> {
  ports: Ports;
  createSessionManager: (platform: ServerPlatform) => SessionManager;
  /** What clients present; `ORVIK_SERVER_TOKEN` unless given. */
  serverToken?: string | undefined;
  /** Knows the further tokens with which windows of this process prove which one they are. */
  validateWindowToken?: ((token: string) => TokenVerdict) | undefined;
  /** The headless one unless given. */
  platform?: ServerPlatform | undefined;
  /** `ORVIK_RPC_HOST` unless given, else loopback. */
  rpcHost?: string | undefined;
  /** `ORVIK_RPC_PORT` unless given, else 9100; 0 takes a free one. */
  rpcPort?: number | undefined;
  serverId?: string | undefined;
  windowManager?: HandlerDeps['windowManager'];
  /** Those of the core unless given. A host with windows registers its own as well. Must not wait for anything. */
  registerRpcHandlers?: ((server: RpcServer, deps: HandlerDeps, context: ServerHandlerContext) => void) | undefined;
  onClientDisconnected?: ((clientId: string) => void) | undefined;
}

export interface ServerInstance {
  platform: ServerPlatform;
  sessionManager: SessionManager;
  wsServer: WsRpcServer;
  modelRefresh: ModelRefreshService;
  oauthFlowStore: HandlerDeps['oauthFlowStore'];
  host: string;
  /** The bound one. */
  port: number;
  protocol: 'ws' | 'wss';
  token: string;
  /** Ends everything in order; the clients get two seconds' notice. A later call does nothing. */
  stop: () => Promise<void>;
}

/** Starts a server on this process's configuration folder. A start that fails leaves nothing running. */
export async function bootstrapServer(options: BootstrapServerOptions): Promise<ServerInstance> {
  const token = takeServerToken(options.serverToken);
  const { serverId = 'headless', ports } = options;
  const platform = options.platform ?? createHeadlessPlatform();
  const { logger } = platform;
  const tokenCheck = validateTokenEntropy(token);
  if (!tokenCheck.ok) throw new Error(`Weak server token: ${tokenCheck.error}`);
  if (tokenCheck.warning) logger.warn(`[bootstrap] ${tokenCheck.warning}`);
  const host = options.rpcHost ?? (process.env.ORVIK_RPC_HOST || '127.0.0.1');
  const port = readPort(options.rpcPort);

  prepareConfigDir(logger);
  await initBashParser();
  installModelCatalogue(ports.omni.catalogue);
  await acquireServerLock(logger);

  // Ended in the reverse order; each step runs even when the one before it failed.
  const running = new AsyncDisposableStack();
  const atEnd = (task: string, end: () => void | Promise<void>) => {
    running.defer(async () => {
      try {
        await end();
      } catch (error) {
        logger.error(`[bootstrap] Failed to ${task}:`, error);
      }
    });
  };
  atEnd('release the server lock', releaseServerLock);
  try {
    const modelRefresh = new ModelRefreshService({ signIns: ports.signIns, log: logger });
    const sessionManager = options.createSessionManager(platform);
    const oauthFlowStore = ports.signIns.createFlowStore();
    atEnd('dispose OAuth flow store', () => oauthFlowStore.dispose());
    const disconnectListeners: ((clientId: string) => void)[] = [];
    const wsServer = new WsRpcServer({
      host,
      port,
      serverId,
      serverVersion: platform.appVersion,
      requireAuth: true,
      validateToken: (given) => given === token || (options.validateWindowToken?.(given) ?? false),
      validateSessionCookie: options.validateSessionCookie,
      tls: options.tls,
      httpHandler: options.httpHandler,
      onClientConnected: options.onClientConnected,
      onClientDisconnected(clientId) {
        options.onClientDisconnected?.(clientId);
        sessionManager.onClientDisconnected(clientId);
        for (const listener of disconnectListeners) listener(clientId);
      },
    });
    atEnd('close WS server', () => wsServer.close());
    await wsServer.listen();

    // No wait from here to the event sink: every handler is there before the first request of a client is read.
    sessionManager.setRpcServer(wsServer);
    const { windowManager, registerRpcHandlers = registerCoreRpcHandlers } = options;
    registerRpcHandlers(
      wsServer,
      {
        sessionManager,
        platform,
        ports,
        modelRefresh,
        oauthFlowStore,
        windowManager,
        onClientDisconnected: (listener) => disconnectListeners.push(listener),
        onServerStop: (end) => atEnd('end a handler family', end),
      },
      { serverId, startedAt: Date.now(), getConnectedClientCount: () => wsServer.getConnectedClientCount() },
    );
    sessionManager.setEventSink(wsServer.push);

    atEnd('save the sessions', () => sessionManager.flushAllSessions());
    atEnd('clean up session manager', () => sessionManager.cleanup());
    await sessionManager.initialize();
    atEnd('stop model refresh service', () => modelRefresh.dispose());
    modelRefresh.startAll();

    const { protocol, port: boundPort } = wsServer;
    logger.info(`Orvik Agent server listening on ${protocol}://${host}:${boundPort}`);
    return {
      platform,
      sessionManager,
      wsServer,
      modelRefresh,
      oauthFlowStore,
      host,
      port: boundPort,
      protocol,
      token,
      stop: createStop(wsServer, running, logger),
    };
  } catch (error) {
    await running.disposeAsync();
    throw error;
  }
}

/** The token leaves the environment, where every program that an agent starts could read it. */
function takeServerToken(given: string | undefined): string {
  const token = given ?? process.env.ORVIK_SERVER_TOKEN;
  delete process.env.ORVIK_SERVER_TOKEN;
  if (!token) throw new Error('Server token is required. Pass options.serverToken or set ORVIK_SERVER_TOKEN.');
  return token;
}

export type TokenCheck = { ok: true; warning?: string } | { ok: false; error: string };

export function validateTokenEntropy(token: string): TokenCheck {
  if (token.length < MIN_TOKEN_LENGTH) {
    return {
      ok: false,
      error: `Token too short (${token.length} chars, minimum ${MIN_TOKEN_LENGTH}). Use a cryptographically random value.`,
    };
  }
  const unique = new Set(token).size;
  if (unique === 1) return { ok: false, error: 'Token has zero entropy (single repeated character).' };
  if (unique >= 8) return { ok: true };
  return {
    ok: true,
    warning: `Token has low entropy (${unique} unique characters). Consider using a stronger token.`,
  };
}

function readPort(given: number | undefined): number {
  const port = given ?? Number(process.env.ORVIK_RPC_PORT || 9100);
  if (!(port >= 0 && port <= 65_535)) throw new Error(`Invalid RPC port: ${port}`);
  return Math.trunc(port);
}

function createStop(server: WsRpcServer, running: AsyncDisposableStack, logger: Logger): () => Promise<void> {
  let stopped = false;
  return async () => {
    if (stopped) return;
    stopped = true;
    logger.info('Shutting down...');
    // Requests are still served meanwhile.
    if (server.getConnectedClientCount() > 0) {
      const notice = { reason: 'shutdown' as const, graceMs: SHUTDOWN_GRACE_MS, timestamp: Date.now() };
      server.push('server:shuttingDown', { to: 'all' }, notice);
      await delay(SHUTDOWN_GRACE_MS);
    }
    await running.disposeAsync();
  };
}
