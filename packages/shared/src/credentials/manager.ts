/*
 * Gives typed access to secrets kept in one store, where each record has a main `value` and
 * optional fields. The typed getters and setters translate between that record and the shape
 * callers use, and go through `get`, `set` and `delete`, which address an entry by its
 * `CredentialId`. Store errors are logged and replaced by a fallback on reading and deletion, but
 * passed on by `set` and `verifyReadable`. The checks at the end decide from the stored records
 * whether a connection can authenticate and whether a token has to be renewed.
 */
import type { LlmAuthType } from '../config/llm-connections.ts';
import { createLogger } from '../utils/debug.ts';
import { messageOf } from '../utils/errors.ts';
import { SecureStorageBackend, type SetCredentialOptions } from './backends/secure-storage.ts';
import type { CredentialFilter, CredentialId, StoredCredential } from './types.ts';

/** A token that ends sooner counts as expired, so that it doesn't end on the way. */
const EXPIRY_MARGIN_MS = 5 * 60_000;

const log = createLogger('credentials');

/**
 * The access token is kept in the record's `value`; the other fields keep their names.
 */
export interface LlmOAuthCredentials {
  accessToken: string;
  refreshToken?: string;
  /** Milliseconds since the epoch. */
  expiresAt?: number;
  idToken?: string;
}

export interface ClaudeOAuthCredentials {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  /** "native" for this application's own sign-in. */
  source?: string;
}

export interface WorkspaceOAuthCredentials {
  accessToken: string;
  tokenType?: string;
  clientId?: string;
}

/**
 * Here the secret key is the record's `value`, and the other fields are stored under names that
 * begin with `aws`.
 */
export interface LlmIamCredentials {
  accessKeyId: string;
  secretAccessKey: string;
  region?: string;
  sessionToken?: string;
}

export interface LlmServiceAccountCredentials {
  /** The whole JSON text of the account file. */
  serviceAccountJson: string;
  projectId?: string;
  region?: string;
  email?: string;
}

/**
 * Stays undefined until the first call of `getCredentialManager`, so importing the module opens no
 * store.
 */
let instance: CredentialManager | undefined;

/** This process's only door to the credential store. */
export function getCredentialManager(): CredentialManager {
  instance ??= new CredentialManager();
  return instance;
}

/**
 * Reading, listing and deleting never fail because of the store: one that can't be read counts as empty.
 * Writing fails with the store's error.
 */
export class CredentialManager {
  readonly #store: SecureStorageBackend;

  /**
   * A caller may pass a store of its own, for example one in a temporary directory.
   */
  constructor(store = new SecureStorageBackend()) {
    this.#store = store;
  }

  /**
   * Undefined means either no such entry or a store that failed. A caller that must tell the two
   * apart calls `verifyReadable` first.
   */
  async get(id: CredentialId): Promise<StoredCredential | undefined> {
    return this.#orElse(undefined, `get ${id.type}`, () => this.#store.get(id));
  }

  /** Replaces the record whole. Code that acts on a user's sign-in passes `replaceUnreadableStore`. */
  async set(id: CredentialId, credential: StoredCredential, options?: SetCredentialOptions): Promise<void> {
    // Deliberately outside `#orElse`: a failed write must reach the caller, and the log line below
    // then isn't reached.
    await this.#store.set(id, credential, options);
    log.debug(`Saved ${id.type}`);
  }

  /** Whether there was such an entry. */
  async delete(id: CredentialId): Promise<boolean> {
    return this.#orElse(false, `delete ${id.type}`, () => this.#store.delete(id));
  }

  /**
   * Does the same as `delete` for callers that can't await. It needs its own try block because
   * `#orElse` is asynchronous, and it also gives false both for a missing entry and for a failure.
   */
  deleteSync(id: CredentialId): boolean {
    try {
      return this.#store.deleteSync(id);
    } catch (error) {
      log.warn(`Credential store failed: delete ${id.type}`, messageOf(error));
      return false;
    }
  }

  async list(filter?: CredentialFilter): Promise<CredentialId[]> {
    return this.#orElse([], 'list', () => this.#store.list(filter));
  }

  /** Fails with the store's error when it can't be read. */
  async verifyReadable(): Promise<void> {
    // Asks the store directly, since `this.list()` would turn the error into an empty array. The
    // result itself isn't needed.
    await this.#store.list();
  }

  /** The key from the time before connections. */
  async getApiKey(): Promise<string | undefined> {
    return this.#value({ type: 'anthropic_api_key' });
  }

  async getClaudeOAuthCredentials(): Promise<ClaudeOAuthCredentials | undefined> {
    const stored = await this.get({ type: 'claude_oauth' });
    // Copies only the listed fields, so other members of the record don't reach the caller. A
    // missing record passes through as undefined.
    return stored && { accessToken: stored.value, ...pick(stored, ['refreshToken', 'expiresAt', 'source']) };
  }

  async setClaudeOAuthCredentials(
    { accessToken, ...rest }: ClaudeOAuthCredentials,
    options?: SetCredentialOptions,
  ): Promise<void> {
    // `set` replaces the whole record, so a field left out here is gone afterwards. Code that
    // renews a token must pass the refresh token again if it is to be kept.
    const fields = pick(rest, ['refreshToken', 'expiresAt', 'source']);
    await this.set({ type: 'claude_oauth' }, { value: accessToken, ...fields }, options);
  }

  async getWorkspaceOAuth(workspaceId: string): Promise<WorkspaceOAuthCredentials | undefined> {
    const stored = await this.get({ type: 'workspace_oauth', workspaceId });
    return stored && { accessToken: stored.value, ...pick(stored, ['tokenType', 'clientId']) };
  }

  async setWorkspaceOAuth(
    workspaceId: string,
    { accessToken, ...rest }: WorkspaceOAuthCredentials,
    options?: SetCredentialOptions,
  ): Promise<void> {
    // Limits the record to the listed fields, even if the object passed in carries more at run
    // time.
    const fields = pick(rest, ['tokenType', 'clientId']);
    await this.set({ type: 'workspace_oauth', workspaceId }, { value: accessToken, ...fields }, options);
  }

  async deleteWorkspaceCredentials(workspaceId: string): Promise<void> {
    // An empty filter would match every secret.
    if (!workspaceId) return;
    // The list is complete before the first deletion, so removing entries can't disturb the loop.
    // A deletion that fails is logged and the loop goes on, so finishing normally doesn't prove
    // that all entries are gone.
    for (const id of await this.list({ workspaceId })) await this.delete(id);
  }

  async getLlmApiKey(connectionSlug: string): Promise<string | undefined> {
    return this.#value({ type: 'llm_api_key', connectionSlug });
  }

  async setLlmApiKey(connectionSlug: string, key: string, options?: SetCredentialOptions): Promise<void> {
    await this.set({ type: 'llm_api_key', connectionSlug }, { value: key }, options);
  }

  async deleteLlmApiKey(connectionSlug: string): Promise<boolean> {
    return this.delete({ type: 'llm_api_key', connectionSlug });
  }

  /**
   * Decision keys are addressed by `name`, not by a connection slug, so they are untouched by
   * `deleteLlmCredentials`.
   */
  async getDecisionApiKey(providerId: string): Promise<string | undefined> {
    return this.#value({ type: 'decision_api_key', name: providerId });
  }

  async setDecisionApiKey(providerId: string, key: string, options?: SetCredentialOptions): Promise<void> {
    await this.set({ type: 'decision_api_key', name: providerId }, { value: key }, options);
  }

  async deleteDecisionApiKey(providerId: string): Promise<boolean> {
    return this.delete({ type: 'decision_api_key', name: providerId });
  }

  async getLlmOAuth(connectionSlug: string): Promise<LlmOAuthCredentials | undefined> {
    const stored = await this.get({ type: 'llm_oauth', connectionSlug });
    return stored && { accessToken: stored.value, ...pick(stored, ['refreshToken', 'expiresAt', 'idToken']) };
  }

  async setLlmOAuth(
    connectionSlug: string,
    { accessToken, ...rest }: LlmOAuthCredentials,
    options?: SetCredentialOptions,
  ): Promise<void> {
    // `expiresAt` is stored as given, without the safety margin, which `isExpired` subtracts when
    // it compares.
    const fields = pick(rest, ['refreshToken', 'expiresAt', 'idToken']);
    await this.set({ type: 'llm_oauth', connectionSlug }, { value: accessToken, ...fields }, options);
  }

  async deleteLlmCredentials(connectionSlug: string): Promise<void> {
    // A connection may hold entries of several types, so each of the four is tried. An absent one
    // just gives false, and a failure at one doesn't keep the others from being deleted.
    for (const type of ['llm_api_key', 'llm_oauth', 'llm_iam', 'llm_service_account'] as const) {
      await this.delete({ type, connectionSlug });
    }
  }

  async getLlmIamCredentials(connectionSlug: string): Promise<LlmIamCredentials | undefined> {
    const stored = await this.get({ type: 'llm_iam', connectionSlug });
    // A record without an access key id is unusable for signing in and counts as absent, even if
    // it holds a secret.
    if (!stored?.awsAccessKeyId) return undefined;
    return {
      accessKeyId: stored.awsAccessKeyId,
      secretAccessKey: stored.value,
      ...(stored.awsRegion !== undefined && { region: stored.awsRegion }),
      ...(stored.awsSessionToken !== undefined && { sessionToken: stored.awsSessionToken }),
    };
  }

  async setLlmIamCredentials(
    connectionSlug: string,
    credentials: LlmIamCredentials,
    options?: SetCredentialOptions,
  ): Promise<void> {
    // Optional fields that are undefined are left out entirely instead of being stored as keys
    // without a value.
    const stored: StoredCredential = {
      value: credentials.secretAccessKey,
      awsAccessKeyId: credentials.accessKeyId,
      ...(credentials.region !== undefined && { awsRegion: credentials.region }),
      ...(credentials.sessionToken !== undefined && { awsSessionToken: credentials.sessionToken }),
    };
    await this.set({ type: 'llm_iam', connectionSlug }, stored, options);
  }

  async getLlmServiceAccount(connectionSlug: string): Promise<LlmServiceAccountCredentials | undefined> {
    const stored = await this.get({ type: 'llm_service_account', connectionSlug });
    // Unlike the IAM getter, this one accepts any record that exists; `hasLlmCredentials` checks
    // that the JSON text isn't empty.
    if (!stored) return undefined;
    return {
      serviceAccountJson: stored.value,
      ...(stored.gcpProjectId !== undefined && { projectId: stored.gcpProjectId }),
      ...(stored.gcpRegion !== undefined && { region: stored.gcpRegion }),
      ...(stored.serviceAccountEmail !== undefined && { email: stored.serviceAccountEmail }),
    };
  }

  async setLlmServiceAccount(
    connectionSlug: string,
    credentials: LlmServiceAccountCredentials,
    options?: SetCredentialOptions,
  ): Promise<void> {
    const stored: StoredCredential = {
      value: credentials.serviceAccountJson,
      ...(credentials.projectId !== undefined && { gcpProjectId: credentials.projectId }),
      ...(credentials.region !== undefined && { gcpRegion: credentials.region }),
      ...(credentials.email !== undefined && { serviceAccountEmail: credentials.email }),
    };
    await this.set({ type: 'llm_service_account', connectionSlug }, stored, options);
  }

  /** Whether a connection has what its way of authentication needs. */
  async hasLlmCredentials(connectionSlug: string, authType: LlmAuthType): Promise<boolean> {
    // Each way of authentication reads only its own type of entry, so a key left from another way
    // doesn't count.
    switch (authType) {
      case 'none':
      case 'environment':
        // Nothing has to be stored for these two, so the answer is given without reading the
        // store.
        return true;
      case 'api_key':
      case 'api_key_with_endpoint':
      case 'bearer_token':
        // The three ways share the entry type `llm_api_key`, so switching between them keeps the
        // same key in use.
        return Boolean(await this.getLlmApiKey(connectionSlug));
      case 'oauth': {
        const stored = await this.get({ type: 'llm_oauth', connectionSlug });
        if (!stored) return false;
        const expired = Boolean(stored.expiresAt) && this.isExpired(stored);
        // An expired token is still enough if it can be renewed. With an expiry two minutes ahead,
        // the five-minute margin makes it expired, so the answer is true with a refresh token and
        // false without one.
        return !expired || Boolean(stored.refreshToken);
      }
      case 'iam_credentials':
        return Boolean((await this.getLlmIamCredentials(connectionSlug))?.secretAccessKey);
      case 'service_account_file':
        return Boolean((await this.getLlmServiceAccount(connectionSlug))?.serviceAccountJson);
      default:
        return false;
    }
  }

  isExpired({ expiresAt, refreshToken }: StoredCredential): boolean {
    // With an expiry at 12:00:00 the token counts as expired from just after 11:55:00. Zero and
    // undefined both skip this line.
    if (expiresAt) return Date.now() > expiresAt - EXPIRY_MARGIN_MS;
    // A token that can be renewed but doesn't say when it ends; an API key never does.
    return Boolean(refreshToken);
  }

  async #value(id: CredentialId): Promise<string | undefined> {
    // An empty stored text becomes undefined too, so callers have a single case for "no key".
    return (await this.get(id))?.value || undefined;
  }

  /**
   * Takes a function, not a promise, so that an error thrown while the call is being started is
   * caught as well.
   */
  async #orElse<T>(fallback: T, what: string, operation: () => Promise<T>): Promise<T> {
    try {
      // The `await` is needed: returning the bare promise would let its rejection escape the catch
      // block.
      return await operation();
    } catch (error) {
      log.warn(`Credential store failed: ${what}`, messageOf(error));
      return fallback;
    }
  }
}

/** The named fields that are set. */
function pick<T extends object, K extends keyof T>(record: T, keys: readonly K[]): Partial<Pick<T, K>> {
  const picked: Partial<Pick<T, K>> = {};
  // Skips undefined only, so 0 and an empty text are copied. The result has no key for a skipped
  // field, and spreading it adds nothing.
  for (const key of keys) if (record[key] !== undefined) picked[key] = record[key];
  return picked;
}
