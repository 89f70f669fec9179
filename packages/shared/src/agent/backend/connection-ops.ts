/*
 * Lists a provider's models and checks whether connections work, both stored ones and settings not
 * yet saved. The provider's driver does the actual work. For unsaved settings the driver may leave
 * the verdict open; then a temporary agent is asked one question, with its key in the credential
 * store under a test slug for that time. Both checks return failures as results, whereas listing
 * models rejects.
 */
import { randomBytes } from 'node:crypto';
import { homedir } from 'node:os';
import { assertSendable } from '../../config/claude-auth-env.ts';
import type { CustomEndpoint, LlmConnection, LlmProviderType } from '../../config/llm-connections.ts';
import { getLlmConnection } from '../../config/llm-storage.ts';
import { getCredentialManager } from '../../credentials/manager.ts';
import type { Ports } from '../../ports/ports.ts';
import type { SignInsPort } from '../../ports/sign-ins.ts';
import { messageOf } from '../../utils/errors.ts';
import { withTimeLimit } from '../../utils/waiting.ts';
import {
  type ConnectionTestResult,
  NO_RESPONSE,
  parseValidationError,
  timeoutError,
  withStderr,
} from './connection-test.ts';
import type { ConnectionCredentials, FetchedModels } from './drivers/types.ts';
import { buildBackendConfig, getProviderDriver, providerOf } from './factory.ts';
import type { AgentBackend, AgentProvider } from './types.ts';

/**
 * Both limits are defaults that a caller can replace with its own `timeoutMs`.
 */
const FETCH_TIMEOUT_MS = 30_000;
const TEST_TIMEOUT_MS = 20_000;

/** Slugs under which the key of a running test lies in the credential store. */
const TEST_SLUG_PREFIX = '__test-';

/** The models that the provider offers on a stored connection. Rejects with the provider's failure. */
export async function fetchBackendModels(request: {
  connection: LlmConnection;
  credentials: ConnectionCredentials;
  signIns: Pick<SignInsPort, 'refreshGitHubCopilotToken'>;
  timeoutMs?: number;
}): Promise<FetchedModels> {
  const driver = getProviderDriver(providerOf(request.connection), request.connection);
  // The request is spread last so that its limit wins. An explicit undefined would win too, so
  // callers should leave the property out.
  return driver.fetchModels({ timeoutMs: FETCH_TIMEOUT_MS, ...request });
}

/** Whether a stored connection works now; a failure is a message for the user. */
export async function validateStoredBackendConnection(
  slug: string,
  signIns: Pick<SignInsPort, 'getValidClaudeOAuthToken'>,
): Promise<ConnectionTestResult> {
  try {
    const connection = getLlmConnection(slug);
    if (!connection) return { success: false, error: 'Connection not found' };
    const { authType, baseUrl } = connection;
    // A custom endpoint, such as a local server, may need no key, so a missing one is no reason to
    // stop here. Sign-in by OAuth always goes through the credential check.
    const mayBeKeyless = Boolean(baseUrl) && (authType === 'api_key' || authType === 'api_key_with_endpoint');
    if (!mayBeKeyless && !(await getCredentialManager().hasLlmCredentials(slug, authType))) {
      return { success: false, error: 'No credentials configured' };
    }
    const driver = getProviderDriver(providerOf(connection), connection);
    // Awaited inside the `try`, since a rejection would otherwise get past the `catch`.
    return await driver.validateStoredConnection(connection, (account) => signIns.getValidClaudeOAuthToken(account));
  } catch (error) {
    return { success: false, error: parseValidationError(messageOf(error)) };
  }
}

/** What a test stands for before there is a connection. */
export interface SetupTestHint {
  providerType: LlmProviderType;
  omniAuthProvider?: string | undefined;
  customEndpoint?: CustomEndpoint | undefined;
}

/**
 * Derives the kind of connection from the form's settings. An endpoint with the
 * `openai-completions` protocol under `omni` gives `omni_compat` with `openai` as auth provider;
 * without an address it stays plain `omni` with the provider that was chosen.
 */
export function resolveSetupTestConnectionHint(settings: {
  provider: AgentProvider;
  baseUrl?: string | undefined;
  omniAuthProvider?: string | undefined;
  customEndpoint?: CustomEndpoint | undefined;
}): SetupTestHint {
  const { provider, omniAuthProvider, customEndpoint } = settings;
  // An address of blanks counts as none.
  const hasEndpoint = Boolean(settings.baseUrl?.trim());
  if (provider === 'anthropic') {
    if (!hasEndpoint) return { providerType: 'anthropic' };
    // An Anthropic endpoint without a stated protocol is taken to speak Anthropic's own.
    return { providerType: 'anthropic', customEndpoint: customEndpoint ?? { api: 'anthropic-messages' } };
  }
  // An address alone is not enough: without a protocol there is no telling how to talk to it.
  if (!hasEndpoint || !customEndpoint) return { providerType: 'omni', omniAuthProvider };
  return {
    providerType: 'omni_compat',
    omniAuthProvider: customEndpoint.api === 'anthropic-messages' ? 'anthropic' : 'openai',
    customEndpoint,
  };
}

/**
 * Settings as entered; key and address are trimmed by the test itself.
 */
export interface BackendConnectionTest {
  provider: AgentProvider;
  apiKey: string;
  model: string;
  /** For endpoints that need no key. */
  allowEmptyApiKey?: boolean | undefined;
  baseUrl?: string | undefined;
  timeoutMs?: number | undefined;
  hint?: SetupTestHint | undefined;
}

/** Tries out settings before they are saved. A failure is a raw text, for `parseTestConnectionError`. */
export async function testBackendConnection(test: BackendConnectionTest, ports: Ports): Promise<ConnectionTestResult> {
  const { provider, model, allowEmptyApiKey, timeoutMs = TEST_TIMEOUT_MS, hint } = test;
  // Trimmed before the check, so a key of blanks counts as empty.
  const apiKey = test.apiKey.trim();
  if (!apiKey && !allowEmptyApiKey) return { success: false, error: 'API key is required' };
  const baseUrl = test.baseUrl?.trim() || undefined;
  try {
    // Stands inside the `try`, so a key that it rejects ends as a failed result and not as an
    // exception.
    assertSendable(apiKey);
    const driver = getProviderDriver(provider, null);
    const omniAuthProvider = hint?.omniAuthProvider;
    // Null or undefined means that the driver has no verdict, and the slower test with an agent
    // follows. Any result, a failure included, is final.
    const quick = await driver.testSettings({ apiKey, model, baseUrl, omniAuthProvider, timeoutMs });
    // The cleaned values come after the spread, so that they replace the raw ones.
    return quick ?? (await testWithCompletion({ ...test, apiKey, baseUrl, timeoutMs }, ports));
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

/** Removes keys of tests that a crash cut short; the host calls it at start. */
export async function removeAbandonedTestKeys(): Promise<void> {
  const credentials = getCredentialManager();
  for (const { connectionSlug } of await credentials.list({ type: 'llm_api_key' })) {
    // The prefix is all that marks a test key. One of a running test would go as well, hence the
    // call at start, before any test.
    if (connectionSlug?.startsWith(TEST_SLUG_PREFIX)) await credentials.deleteLlmApiKey(connectionSlug);
  }
}

/** A whole agent that answers one question. It reads its key from the store, by the connection's slug. */
async function testWithCompletion(
  { apiKey, model, baseUrl, timeoutMs, hint }: BackendConnectionTest & { timeoutMs: number },
  ports: Ports,
): Promise<ConnectionTestResult> {
  const credentials = getCredentialManager();
  // Time and eight random hex digits keep tests that run side by side from sharing a key, and from
  // deleting each other's.
  const slug = `${TEST_SLUG_PREFIX}${Date.now()}-${randomBytes(4).toString('hex')}`;
  const providerType = hint?.providerType ?? 'omni';
  const authType = providerType === 'omni_compat' ? 'api_key_with_endpoint' : 'api_key';
  // Made up for this one agent and not written to the config here.
  const connection: LlmConnection = {
    slug,
    name: 'Temporary Connection Test',
    providerType,
    authType,
    createdAt: Date.now(),
    defaultModel: model,
    ...(hint?.omniAuthProvider && { omniAuthProvider: hint.omniAuthProvider }),
    ...(hint?.customEndpoint && { customEndpoint: hint.customEndpoint }),
    ...(baseUrl && { baseUrl }),
  };
  const rootPath = homedir();
  let agent: AgentBackend | undefined;
  try {
    // Inside the `try`, so that whatever fails from here on, the `finally` removes the key. An
    // empty key is not stored.
    if (apiKey) await credentials.setLlmApiKey(slug, apiKey);
    // The session id is the slug with its prefix swapped: `__test-1-abcd` becomes `test-1-abcd`.
    const config = buildBackendConfig(
      { connection, provider: 'omni', authType, resolvedModel: model },
      {
        ports,
        workspace: { id: '__test', name: 'Connection Test', slug: '__test', rootPath, createdAt: 0 },
        session: {
          id: slug.replace(TEST_SLUG_PREFIX, 'test-'),
          workspaceRootPath: rootPath,
          createdAt: 0,
          lastUsedAt: 0,
        },
        isHeadless: true,
        miniModel: model,
      },
    );
    agent = ports.omni.createOmniAgent(config);
    // The `await` matters: without it the `finally` would destroy the agent and delete its key
    // before the answer came.
    return await askOnce(agent, timeoutMs);
  } finally {
    // There is no agent if building the config or creating it failed.
    agent?.destroy();
    await credentials.deleteLlmApiKey(slug);
  }
}

/**
 * Settles with a result in each case: an answer, an empty answer, a failure or the time limit. It
 * doesn't stop the agent; the caller destroys it afterwards.
 */
function askOnce(agent: AgentBackend, timeoutMs: number): Promise<ConnectionTestResult> {
  // Both outcomes are mapped to results here, so a failure that comes after the time limit can't
  // turn into an unhandled rejection.
  const answer = agent.runMiniCompletion('Say ok').then(
    (text): ConnectionTestResult => (text ? { success: true } : { success: false, error: NO_RESPONSE }),
    (error: unknown): ConnectionTestResult => ({
      success: false,
      error: withStderr(messageOf(error), agent.getRecentStderr?.()),
    }),
  );
  // The result is built by a function, so that stderr is read when the limit strikes and not when
  // the question is asked.
  return withTimeLimit(timeoutMs, answer, () => ({
    success: false,
    error: timeoutError(timeoutMs, agent.getRecentStderr?.()),
  }));
}
