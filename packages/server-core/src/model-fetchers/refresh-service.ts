import { fetchBackendModels } from '@orvik/shared/agent/backend/connection-ops';
import type { ConnectionCredentials, FetchedModels } from '@orvik/shared/agent/backend/drivers/types';
import { getModelsForProviderType, type LlmConnection } from '@orvik/shared/config/llm-connections';
import { getLlmConnection, getLlmConnections, updateLlmConnection } from '@orvik/shared/config/llm-storage';
import { getCredentialManager } from '@orvik/shared/credentials/manager';
import type { SignInsPort } from '@orvik/shared/ports/sign-ins';
import type { Logger } from '@orvik/shared/utils/debug';
import { messageOf } from '@orvik/shared/utils/errors';

const MINUTE = 60_000;

/** A list that the user chose has three models; a long one looks like a catalogue. */
const SUSPICIOUS_LIST_SIZE = 10;

interface RefreshPlan {
  timeoutMs: number;
  /** 0: the list changes only with the application. */
  intervalMs: number;
}

/**
 * Keeps the model lists of connections current: all at start, some again after a while, each on demand. Windows learn
 * of a new list through the watched configuration file.
 */
export class ModelRefreshService {
  readonly #signIns: SignInsPort;
  readonly #log: Logger;
  readonly #timers = new Map<string, NodeJS.Timeout>();
  readonly #inFlight = new Map<string, Promise<void>>();

  constructor(options: { signIns: SignInsPort; log: Logger }) {
    this.#signIns = options.signIns;
    this.#log = options.log;
  }

  /** After the start-up migrations of the connections. */
  startAll(): void {
    for (const connection of getLlmConnections()) {
      if (!refreshPlanOf(connection)) continue;
      this.#refreshInBackground(connection.slug, 'Initial');
      this.#startTimer(connection);
    }
  }

  /** Rejects when the configuration can't be read or written, never for a provider's failure. */
  async refreshNow(slug: string): Promise<void> {
    await this.#refresh(slug);
    const connection = getLlmConnection(slug);
    if (connection) this.#startTimer(connection);
  }

  /** For a connection that was deleted. */
  stopConnection(slug: string): void {
    clearInterval(this.#timers.get(slug));
    this.#timers.delete(slug);
  }

  /** A refresh that is under way still comes to its end. */
  dispose(): void {
    for (const slug of [...this.#timers.keys()]) this.stopConnection(slug);
  }

  #startTimer(connection: LlmConnection): void {
    const { slug } = connection;
    const intervalMs = refreshPlanOf(connection)?.intervalMs;
    if (!intervalMs || this.#timers.has(slug)) return;
    this.#timers.set(
      slug,
      setInterval(() => this.#refreshInBackground(slug, 'Periodic'), intervalMs),
    );
  }

  #refreshInBackground(slug: string, occasion: string): void {
    this.#refresh(slug).catch((error: unknown) => {
      this.#log.error(`${occasion} model refresh failed for ${slug}: ${messageOf(error)}`);
    });
  }

  /** One at a time for each connection: who comes later joins. */
  #refresh(slug: string): Promise<void> {
    const running = this.#inFlight.get(slug);
    if (running) return running;
    const refresh = this.#fetchAndStore(slug).finally(() => this.#inFlight.delete(slug));
    this.#inFlight.set(slug, refresh);
    return refresh;
  }

  async #fetchAndStore(slug: string): Promise<void> {
    const connection = getLlmConnection(slug);
    if (!connection) {
      this.#log.warn(`Model refresh: connection not found: ${slug}`);
      return;
    }
    const plan = refreshPlanOf(connection);
    if (!plan || this.#keepsOwnModels(connection)) return;
    const fetched = await this.#fetch(connection, plan);

    const current = getLlmConnection(slug);
    if (!current) return;
    // Set up anew meanwhile: the answer belongs to another provider.
    if (providerKeyOf(current) !== providerKeyOf(connection)) return this.#fetchAndStore(slug);
    if (this.#keepsOwnModels(current)) return;
    if (!fetched && current.models?.length) {
      this.#log.info(`Keeping the stored models of ${slug}`);
      return;
    }
    const models = fetched?.models ?? getModelsForProviderType(current.providerType, current.omniAuthProvider);
    const [first] = models;
    if (!first) {
      this.#log.warn(`No models available from any source for ${slug}`);
      return;
    }
    const keepsDefault = models.some(({ id }) => id === current.defaultModel);
    updateLlmConnection(slug, {
      models,
      ...(!keepsDefault && { defaultModel: fetched?.serverDefault ?? first.id }),
    });
  }

  async #fetch(connection: LlmConnection, { timeoutMs }: RefreshPlan): Promise<FetchedModels | undefined> {
    const { slug } = connection;
    try {
      const credentials = await readCredentials(slug);
      const fetched = await fetchBackendModels({ connection, credentials, signIns: this.#signIns, timeoutMs });
      this.#log.info(`Fetched ${fetched.models.length} models for ${slug}`);
      return fetched;
    } catch (error) {
      this.#log.warn(`Model refresh: provider fetch failed for ${slug}: ${messageOf(error)}`);
      return undefined;
    }
  }

  /** The user's own choice, and the list of a custom endpoint, which no provider's answer may replace. */
  #keepsOwnModels({
    slug,
    providerType,
    baseUrl,
    modelSelectionMode,
    omniAuthProvider,
    models,
  }: LlmConnection): boolean {
    if (!models?.length) return false;
    if (providerType === 'anthropic') return Boolean(baseUrl?.trim());
    if (modelSelectionMode !== 'userDefined3Tier' || omniAuthProvider === 'github-copilot') return false;
    if (models.length > SUSPICIOUS_LIST_SIZE) {
      this.#log.warn(`The user-defined model list of ${slug} holds ${models.length} models`);
    }
    return true;
  }
}

/** Undefined for endpoints whose models only the user knows. */
function refreshPlanOf({ providerType, omniAuthProvider }: LlmConnection): RefreshPlan | undefined {
  if (providerType === 'anthropic') return { timeoutMs: 30_000, intervalMs: 60 * MINUTE };
  if (providerType !== 'omni') return undefined;
  if (omniAuthProvider === 'github-copilot') return { timeoutMs: 30_000, intervalMs: 10 * MINUTE };
  return { timeoutMs: 15_000, intervalMs: 0 };
}

function providerKeyOf({ providerType, authType, baseUrl, omniAuthProvider }: LlmConnection): string {
  return JSON.stringify([providerType, authType, baseUrl, omniAuthProvider]);
}

async function readCredentials(slug: string): Promise<ConnectionCredentials> {
  const credentials = getCredentialManager();
  const [apiKey, account] = await Promise.all([credentials.getLlmApiKey(slug), credentials.getLlmOAuth(slug)]);
  return { apiKey, oauthAccessToken: account?.accessToken, oauthRefreshToken: account?.refreshToken };
}
