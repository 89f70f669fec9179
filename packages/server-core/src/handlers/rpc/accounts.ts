import { randomUUID } from 'node:crypto';
import { getProviderDriver, providerOf } from '@orvik/shared/agent/backend/factory';
import { getLlmConnection } from '@orvik/shared/config/llm-storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { messageOf } from '@orvik/shared/utils/errors';
import { createBuiltInConnection } from '../../domain/connection-setup.ts';
import { requestClientOpenExternal } from '../../transport/capabilities.ts';
import type { HandlerDeps } from '../deps.ts';

const FLOW_TTL_MS = 5 * 60_000;
const EXPIRY_MARGIN_MS = 5 * 60_000;

/** A ChatGPT sign-in that waits for the browser. */
interface PendingFlow {
  flowId: string;
  /** Proves to the provider that who began the sign-in also ends it; never leaves the server. */
  codeVerifier: string;
  connectionSlug: string;
  ownerClientId: string;
  createdAt: number;
}

/** Signing in to models with an account instead of a key. */
export function registerAccountHandlers(
  server: RpcServer,
  { ports, modelRefresh, platform: { logger } }: Pick<HandlerDeps, 'ports' | 'modelRefresh' | 'platform'>,
): void {
  const { signIns } = ports;
  const credentials = getCredentialManager();
  const asSignIn = { replaceUnreadableStore: true };
  const refreshModels = (slug: string) => {
    modelRefresh.refreshNow(slug).catch((error: unknown) => {
      logger.warn(`Model refresh after sign-in failed for ${slug}: ${messageOf(error)}`);
    });
  };
  const signOut = async (slug: string) => {
    try {
      // Deleting from a store that can't be read passes for success.
      await credentials.verifyReadable();
      await credentials.deleteLlmCredentials(slug);
    } catch (error) {
      logger.error(`Failed to clear the credentials of ${slug}:`, messageOf(error));
      return { success: false };
    }
    logger.info(`Credentials of ${slug} cleared`);
    return { success: true };
  };

  /** By the state that the browser brings back. */
  const pendingFlows = new Map<string, PendingFlow>();
  server.handle('chatgpt:startOAuth', ({ clientId }, connectionSlug) => {
    assertOffered(connectionSlug);
    for (const [state, flow] of pendingFlows) if (isExpired(flow)) pendingFlows.delete(state);
    const { authUrl, state, codeVerifier } = signIns.prepareChatGptOAuth();
    const flowId = randomUUID();
    const createdAt = Date.now();
    pendingFlows.set(state, { flowId, codeVerifier, connectionSlug, ownerClientId: clientId, createdAt });
    logger.info(`[ChatGPT OAuth] Flow started for ${connectionSlug} (flow=${flowId})`);
    return { authUrl, state, flowId };
  });
  server.handle('chatgpt:completeOAuth', async ({ clientId }, { flowId, code, state }) => {
    const flow = pendingFlows.get(state);
    if (!flow) throw new Error('Unknown or expired ChatGPT OAuth flow');
    if (flow.flowId !== flowId) throw new Error('Flow ID mismatch');
    if (flow.ownerClientId !== clientId) throw new Error('OAuth flow owned by different client');
    // Taken before the first wait: a code can be exchanged only once.
    pendingFlows.delete(state);
    if (isExpired(flow)) throw new Error('ChatGPT OAuth flow expired');
    const { connectionSlug } = flow;
    try {
      const { accessToken, idToken, refreshToken, expiresAt } = await signIns.exchangeChatGptTokens(
        code,
        flow.codeVerifier,
      );
      await credentials.setLlmOAuth(
        connectionSlug,
        { accessToken, idToken, ...(refreshToken && { refreshToken }), ...(expiresAt && { expiresAt }) },
        asSignIn,
      );
    } catch (error) {
      logger.error('[ChatGPT OAuth] Token exchange failed:', messageOf(error));
      return { success: false, error: messageOf(error) || 'Token exchange failed' };
    }
    logger.info(`[ChatGPT OAuth] Flow complete for ${connectionSlug}`);
    refreshModels(connectionSlug);
    return { success: true };
  });
  server.handle('chatgpt:cancelOAuth', ({ clientId }, { state }) => {
    const flow = pendingFlows.get(state);
    if (flow?.ownerClientId === clientId) {
      pendingFlows.delete(state);
      logger.info(`[ChatGPT OAuth] Flow cancelled for ${flow.connectionSlug}`);
    }
    return { success: true as const };
  });
  server.handle('chatgpt:getAuthStatus', async (_context, connectionSlug) => {
    const stored = await credentials.getLlmOAuth(connectionSlug);
    if (!stored) return { authenticated: false };
    const { expiresAt, refreshToken } = stored;
    const isValid = !expiresAt || Date.now() <= expiresAt - EXPIRY_MARGIN_MS;
    const hasRefreshToken = Boolean(refreshToken);
    return { authenticated: isValid || hasRefreshToken, expiresAt, hasRefreshToken };
  });
  server.handle('chatgpt:logout', (_context, connectionSlug) => signOut(connectionSlug));

  /** The one GitHub sign-in that runs; a newer one ends it. */
  let running: AbortController | undefined;
  server.handle('copilot:startOAuth', async ({ clientId }, connectionSlug) => {
    running?.abort();
    const own = new AbortController();
    running = own;
    logger.info(`Starting GitHub Copilot OAuth device flow for connection: ${connectionSlug}`);
    try {
      assertOffered(connectionSlug);
      const { access, refresh, expires } = await signIns.loginGitHubCopilot({
        signal: own.signal,
        onDeviceCode: (code) => {
          server.push('copilot:deviceCode', { to: 'client', clientId }, code);
          void requestClientOpenExternal(server, clientId, code.verificationUri).then((result) => {
            if (!result.opened) logger.warn(`Failed to open browser for GitHub OAuth: ${result.error}`);
          });
        },
        onProgress: (message) => logger.info(`[GitHub OAuth] ${message}`),
      });
      const tokens = { accessToken: access, refreshToken: refresh, expiresAt: expires };
      await credentials.setLlmOAuth(connectionSlug, tokens, asSignIn);
    } catch (error) {
      logger.error('GitHub Copilot OAuth failed:', messageOf(error));
      return { success: false, error: messageOf(error) || 'OAuth authentication failed' };
    } finally {
      if (running === own) running = undefined;
    }
    logger.info('GitHub Copilot OAuth completed successfully');
    refreshModels(connectionSlug);
    return { success: true };
  });
  server.handle('copilot:cancelOAuth', () => {
    running?.abort();
    running = undefined;
    logger.info('GitHub Copilot OAuth cancelled');
    return { success: true as const };
  });
  server.handle('copilot:getAuthStatus', async (_context, connectionSlug) => ({
    authenticated: Boolean((await credentials.getLlmOAuth(connectionSlug))?.accessToken),
  }));
  server.handle('copilot:logout', (_context, connectionSlug) => signOut(connectionSlug));
}

/** Nobody should sign in to an account that this edition can't use afterwards. */
function assertOffered(connectionSlug: string): void {
  const connection = getLlmConnection(connectionSlug) ?? createBuiltInConnection(connectionSlug);
  getProviderDriver(providerOf(connection), connection);
}

function isExpired({ createdAt }: PendingFlow): boolean {
  return Date.now() - createdAt > FLOW_TTL_MS;
}
