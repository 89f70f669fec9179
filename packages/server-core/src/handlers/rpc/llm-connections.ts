import {
  resolveSetupTestConnectionHint,
  testBackendConnection,
  validateStoredBackendConnection,
} from '@orvik/shared/agent/backend/connection-ops';
import { parseTestConnectionError, parseValidationError } from '@orvik/shared/agent/backend/connection-test';
import { assertSendable } from '@orvik/shared/config/claude-auth-env';
import {
  getDefaultModelForConnection,
  getQuenlowAnthropicCompatProfile,
  isLoopbackBaseUrl,
} from '@orvik/shared/config/llm-connections';
import {
  addLlmConnection,
  applyLlmConnectionUpdate,
  deleteLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  getLlmConnections,
  setDefaultLlmConnection,
  touchLlmConnection,
  updateLlmConnection,
} from '@orvik/shared/config/llm-storage';
import { OMNI_PREFIX, stripOmniPrefix } from '@orvik/shared/config/models';
import {
  getCatalogueModels,
  getOmniApiKeyProviders,
  getOmniProviderBaseUrl,
} from '@orvik/shared/config/omni-catalogue';
import { getWorkspaceByNameOrId, setSetupDeferred } from '@orvik/shared/config/storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import type { LlmConnectionSetup, LlmSetupTestParams } from '@orvik/shared/protocol/areas/connections';
import type { RpcServer } from '@orvik/shared/protocol/rpc';
import { messageOf } from '@orvik/shared/utils/errors';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@orvik/shared/workspaces/storage';
import {
  isMaskedApiKey,
  maskApiKey,
  resolveSetupTestApiKey,
  validateSetupTestInput,
} from '../../domain/connection-setup.ts';
import { assertUsable, planConnectionSetup } from '../../services/llm-connection-setup.ts';
import type { HandlerDeps } from '../deps.ts';
import { registerAccountHandlers } from './accounts.ts';

const SETUP_TEST_TIMEOUT_MS = 45_000;

type Deps = Pick<HandlerDeps, 'sessionManager' | 'platform' | 'ports' | 'modelRefresh'>;
type Outcome = { success: boolean; error?: string | undefined };

/** The ways to reach models. Windows learn of changes from the watched configuration. */
export function registerLlmConnectionsHandlers(server: RpcServer, deps: Deps): void {
  const { sessionManager, ports, modelRefresh } = deps;
  const { logger } = deps.platform;
  const credentials = getCredentialManager();
  registerAccountHandlers(server, deps);

  /** Whatever fails is told to the caller as a value. */
  const report = async (what: string, run: () => unknown): Promise<Outcome> => {
    try {
      await run();
      // The watched file says nothing of a new key, and a default is no change of a connection.
      server.push('LLM_Connection:changed', { to: 'all' });
      return { success: true };
    } catch (error) {
      logger.error(`Failed to ${what}:`, messageOf(error));
      return { success: false, error: messageOf(error) };
    }
  };

  server.handle('LLM_Connection:list', () => getLlmConnections());
  server.handle('LLM_Connection:listWithStatus', () => {
    const defaultSlug = getDefaultLlmConnection();
    return Promise.all(
      getLlmConnections().map(async (connection) => ({
        ...connection,
        isAuthenticated: await credentials.hasLlmCredentials(connection.slug, connection.authType),
        isDefault: connection.slug === defaultSlug,
      })),
    );
  });
  server.handle('LLM_Connection:get', (_context, slug) => getLlmConnection(slug));
  server.handle('LLM_Connection:getApiKey', async (_context, slug) => {
    const key = await credentials.getLlmApiKey(slug);
    return key ? maskApiKey(key) : null;
  });

  server.handle('LLM_Connection:save', (_context, connection) =>
    report('save LLM connection', async () => {
      const { slug, ...fields } = connection;
      if (getLlmConnection(slug)) {
        if (!updateLlmConnection(slug, fields)) throw new Error('Failed to update connection');
      } else {
        assertUsable(connection);
        // Windows add fields that are only shown.
        const added = addLlmConnection(applyLlmConnectionUpdate(connection, {}));
        if (!added) throw new Error('Connection with this slug already exists');
      }
      logger.info(`LLM connection saved: ${slug}`);
      // Running sessions go on with what the connection can do now.
      sessionManager.refreshConnectionRuntime(slug).catch((error: unknown) => {
        logger.warn(`Detached runtime push failed for ${slug}: ${messageOf(error)}`);
      });
      if (slug === getDefaultLlmConnection()) await sessionManager.reinitializeAuth();
    }),
  );
  server.handle('LLM_Connection:delete', (_context, slug) =>
    report('delete LLM connection', async () => {
      if (!deleteLlmConnection(slug)) throw new Error('Connection not found');
      modelRefresh.stopConnection(slug);
      await credentials.deleteLlmCredentials(slug);
      logger.info(`LLM connection deleted: ${slug}`);
    }),
  );
  server.handle('LLM_Connection:setDefault', (_context, slug) =>
    report('set the default LLM connection', async () => {
      if (!setDefaultLlmConnection(slug)) throw new Error('Connection not found');
      logger.info(`Global default LLM connection set to: ${slug}`);
      await sessionManager.reinitializeAuth();
    }),
  );
  server.handle('LLM_Connection:setWorkspaceDefault', (_context, workspaceId, slug) =>
    report('set workspace default LLM connection', () => {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      if (!workspace) throw new Error(`Workspace not found: ${workspaceId}`);
      if (slug && !getLlmConnection(slug)) throw new Error('Connection not found');
      const config = loadWorkspaceConfig(workspace.rootPath);
      if (!config) throw new Error('Failed to load workspace config');
      const defaults = { ...config.defaults, defaultLlmConnection: slug || undefined };
      saveWorkspaceConfig(workspace.rootPath, { ...config, defaults });
      logger.info(`Workspace ${workspaceId} default LLM connection set to: ${slug}`);
    }),
  );
  server.handle('LLM_Connection:refreshModels', (_context, slug) =>
    report(`refresh models for ${slug}`, async () => {
      if (!getLlmConnection(slug)) throw new Error('Connection not found');
      await modelRefresh.refreshNow(slug);
    }),
  );
  server.handle('LLM_Connection:test', async (_context, slug) => {
    try {
      const result = await validateStoredBackendConnection(slug, ports.signIns);
      if (!result.success) return result;
      touchLlmConnection(slug);
      logger.info(`LLM connection validated: ${slug}`);
      return result;
    } catch (error) {
      logger.error(`[LLM_CONNECTION_TEST] Error for ${slug}: ${messageOf(error).slice(0, 500)}`);
      return { success: false, error: parseValidationError(messageOf(error)) };
    }
  });

  server.handle('settings:setupLlmConnection', (_context, setup) =>
    report('setup LLM connection', () => setUpConnection(deps, setup)),
  );
  server.handle('settings:testLlmConnectionSetup', async (_context, params) => {
    const startedAt = Date.now();
    const error = await testSetup(deps, params);
    logger.info(`[testLlmConnectionSetup] ${error ? 'Failed' : 'Succeeded'} after ${Date.now() - startedAt}ms`);
    return error ? { success: false, error } : { success: true };
  });

  server.handle('omni:getApiKeyProviders', () => getOmniApiKeyProviders());
  server.handle('omni:getProviderBaseUrl', (_context, provider) => getOmniProviderBaseUrl(provider));
  server.handle('omni:getProviderModels', (_context, provider) => {
    const models = getCatalogueModels(provider)
      .toSorted((a, b) => b.cost.output - a.cost.output || b.cost.input - a.cost.input)
      .map(({ id, name, cost, contextWindow, reasoning }) => ({
        id: OMNI_PREFIX + stripOmniPrefix(id),
        name,
        costInput: cost.input,
        costOutput: cost.output,
        contextWindow,
        reasoning,
      }));
    return { models, totalCount: models.length };
  });
}

/** Everything is checked first: a set-up that can't work leaves the stored connection as it was. */
async function setUpConnection(
  { sessionManager, modelRefresh, platform: { logger } }: Deps,
  setup: LlmConnectionSetup,
): Promise<void> {
  const { slug } = setup;
  const credentials = getCredentialManager();
  const stored = getLlmConnection(slug);
  if (!stored && setup.updateOnly) {
    await credentials.deleteLlmCredentials(slug);
    logger.warn(`[SETUP_LLM_CONNECTION] updateOnly rejected for missing slug: ${slug}`);
    throw new Error('Connection not found. Cannot re-authenticate a non-existent connection.');
  }
  // The mask of a stored secret stands for "unchanged".
  const credential = isMaskedApiKey(setup.credential) ? undefined : setup.credential?.trim();
  assertSendable(credential);
  const { connection, update } = planConnectionSetup(setup, stored);
  if (!(stored ? updateLlmConnection(slug, update) : addLlmConnection(connection))) {
    throw new Error(`Failed to ${stored ? 'update' : 'save'} connection. Check server logs for details.`);
  }
  logger.info(`${stored ? 'Updated' : 'Created'} LLM connection: ${slug}`);

  const asSignIn = { replaceUnreadableStore: true };
  if (credential) {
    if (connection.authType === 'oauth') await credentials.setLlmOAuth(slug, { accessToken: credential }, asSignIn);
    else await credentials.setLlmApiKey(slug, credential, asSignIn);
  }
  if (setup.iamCredentials) {
    const { accessKeyId, secretAccessKey, sessionToken } = setup.iamCredentials;
    await credentials.setLlmIamCredentials(
      slug,
      {
        accessKeyId,
        secretAccessKey,
        ...(setup.awsRegion && { region: setup.awsRegion }),
        ...(sessionToken && { sessionToken }),
      },
      asSignIn,
    );
  }

  if (!connection.models?.length || connection.modelSelectionMode === 'automaticallySyncedFromProvider') {
    await modelRefresh.refreshNow(slug).catch((error: unknown) => {
      logger.warn(`Model refresh after setup failed for ${slug}: ${messageOf(error)}`);
    });
  }
  await sessionManager.reinitializeAuth(slug);
  setSetupDeferred(false);
}

/** What is wrong with settings that are not saved yet; undefined when they work. */
async function testSetup(
  { ports, platform: { logger } }: Deps,
  params: LlmSetupTestParams,
): Promise<string | undefined> {
  const { provider, baseUrl, connectionSlug } = params;
  const allowEmptyApiKey = isLoopbackBaseUrl(baseUrl);
  const key = await resolveSetupTestApiKey({ apiKey: params.apiKey, connectionSlug, allowEmptyApiKey }, (slug) =>
    getCredentialManager().getLlmApiKey(slug),
  );
  if (!key.ok) return key.error;
  if (key.source === 'stored') logger.info(`[testLlmConnectionSetup] Using the stored API key of ${connectionSlug}`);
  const inputError = validateSetupTestInput(params);
  if (inputError) return inputError;

  const hint = resolveSetupTestConnectionHint(params);
  const model =
    params.model ||
    getQuenlowAnthropicCompatProfile(baseUrl)?.defaultModel ||
    getDefaultModelForConnection(hint.providerType, hint.omniAuthProvider);
  const result = await testBackendConnection(
    { provider, apiKey: key.apiKey, model, allowEmptyApiKey, baseUrl, timeoutMs: SETUP_TEST_TIMEOUT_MS, hint },
    ports,
  );
  if (result.success) return undefined;
  logger.info(`[testLlmConnectionSetup] ${result.error.slice(0, 1000)}`);
  return parseTestConnectionError(result.error);
}
