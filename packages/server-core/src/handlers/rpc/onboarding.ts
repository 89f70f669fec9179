import { getAuthState, getSetupNeeds } from '@orvik/shared/auth/setup-state';
import { isSetupDeferred, setSetupDeferred } from '@orvik/shared/config/storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { messageOf } from '@orvik/shared/utils/errors';
import { maskApiKey } from '../../domain/connection-setup.ts';
import { requireConfig } from '../../utils/require-config.ts';
import type { HandlerDeps } from '../deps.ts';

/** What the first start asks for. The connection itself is saved by the guided set-up. */
export function registerOnboardingHandlers(
  server: RpcServer,
  { ports: { signIns, sources }, platform: { logger } }: Pick<HandlerDeps, 'ports' | 'platform'>,
): void {
  const fail = (what: string, error: unknown) => {
    logger.error(`[Onboarding] ${what} failed:`, messageOf(error));
    return { success: false as const, error: messageOf(error) };
  };

  server.handle('onboarding:getAuthState', async () => {
    const authState = await getAuthState();
    return { authState, setupNeeds: getSetupNeeds(authState, isSetupDeferred()) };
  });
  server.handle('onboarding:deferSetup', () => {
    requireConfig();
    setSetupDeferred(true);
    logger.info('[Onboarding] User deferred setup');
    return { success: true as const };
  });

  server.handle('onboarding:validateMcp', async (_context, mcpUrl, accessToken) => {
    try {
      return await sources.validateMcpConnection({ mcpUrl, mcpAccessToken: accessToken ?? undefined });
    } catch (error) {
      return fail('Check of an MCP server', error);
    }
  });
  server.handle('onboarding:startMcpOAuth', async (_context, mcpUrl, callbackPort) => {
    try {
      if (!callbackPort) throw new Error('callbackPort is required — client must run a local callback server');
      const { authUrl, state, codeVerifier, tokenEndpoint, clientId, redirectUri } = await signIns.prepareMcpOAuth(
        mcpUrl,
        { callbackPort },
      );
      return { success: true as const, authUrl, state, codeVerifier, tokenEndpoint, clientId, redirectUri };
    } catch (error) {
      return fail('Sign-in to an MCP server', error);
    }
  });

  server.handle('onboarding:startClaudeOAuth', () => {
    try {
      return { success: true, authUrl: signIns.prepareClaudeOAuth() };
    } catch (error) {
      return fail('Start of the Claude sign-in', error);
    }
  });
  server.handle('onboarding:exchangeClaudeCode', async (_context, authorizationCode, connectionSlug) => {
    logger.info(`[Onboarding] Exchanging Claude authorization code for connection: ${connectionSlug}`);
    if (!signIns.hasValidOAuthState()) {
      return { success: false, error: 'OAuth session expired. Please start again.' };
    }
    try {
      const { accessToken, refreshToken, expiresAt, account, organization } = await signIns.exchangeClaudeCode(
        authorizationCode,
        (message) => logger.info(`[Onboarding] Claude code exchange status: ${message}`),
      );
      const tokens = { accessToken, ...(refreshToken && { refreshToken }), ...(expiresAt && { expiresAt }) };
      const asSignIn = { replaceUnreadableStore: true };
      const credentials = getCredentialManager();
      await credentials.setLlmOAuth(connectionSlug, tokens, asSignIn);
      // Renewing the token goes by this entry, whatever the connection is called.
      await credentials.setClaudeOAuthCredentials({ ...tokens, source: 'native' }, asSignIn);
      const expiry = expiresAt ? new Date(expiresAt).toISOString() : 'never';
      logger.info(`[Onboarding] Claude OAuth saved to LLM connection (expires: ${expiry})`);
      const identity = account || organization ? { account, organization } : undefined;
      // The window sends it back with the set-up, where the mask keeps the whole stored entry.
      return { success: true, token: maskApiKey(''), identity };
    } catch (error) {
      return fail('Exchange of the Claude code', error);
    }
  });
  server.handle('onboarding:hasClaudeOAuthState', () => signIns.hasValidOAuthState());
  server.handle('onboarding:clearClaudeOAuthState', () => {
    signIns.clearOAuthState();
    return { success: true as const };
  });
}
