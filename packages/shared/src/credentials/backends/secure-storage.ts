import { chmodSync, copyFileSync, existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import lockfile from 'proper-lockfile';
import { atomicWriteConfigFile } from '../../config/config-write.ts';
import { CONFIG_DIR, isLegacyMigrationDisabled, joinQuenlowManagedPath, resolveConfigDir } from '../../config/paths.ts';
import { createLogger } from '../../utils/debug.ts';
import { hasErrorCode, messageOf } from '../../utils/errors.ts';
import { waitBlocking } from '../../utils/waiting.ts';
import {
  accountToCredentialId,
  type CredentialFilter,
  type CredentialId,
  credentialIdToAccount,
  type StoredCredential,
} from '../types.ts';
import {
  type CredentialStore,
  decodeCredentialFile,
  encodeCredentialFile,
  type FileKey,
  newFileKey,
  quarantineFile,
  readMachineId,
} from './credential-file.ts';

const FILE_NAME = 'credentials.enc';
/** In the default configuration directory, whatever the environment says. */
const LEGACY_FILE = join(resolveConfigDir({}), FILE_NAME);

/** A lock that is older belongs to a process that died: the work under it takes no second. */
const STALE_LOCK_MS = 5_000;
const LOCK_RETRY_MS = 25;
const LOCK_TIMEOUT_MS = STALE_LOCK_MS + 2_000;

const log = createLogger('secure-storage');

/** Neither the credential file nor its copy can be read. Nothing overwrites or removes them in that state. */
export class CredentialStoreCorruptedError extends Error {
  override readonly name = 'CredentialStoreCorruptedError';
  readonly code = 'CREDENTIAL_STORE_CORRUPTED';
}

export interface SetCredentialOptions {
  /**
   * The user signs in or enters a key. Should the store be unreadable (damaged, or from another machine), its files
   * are moved aside and a new store begins; without this the write fails.
   */
  replaceUnreadableStore?: boolean;
}

interface LoadedStore {
  store: CredentialStore;
  fileKey: FileKey;
  /** Tells whether another process has written since. */
  fingerprint: string;
}

/** All secrets in one encrypted file, with a last-good copy beside it that takes over when the file is damaged. */
export class SecureStorageBackend {
  readonly name = 'secure-storage';
  readonly #file: string;
  readonly #lastGoodFile: string;
  readonly #readMachineId: () => string;
  #loaded: LoadedStore | undefined;

  constructor(directory = CONFIG_DIR, machineId = readMachineId) {
    this.#file = joinQuenlowManagedPath(directory, FILE_NAME);
    this.#lastGoodFile = `${this.#file}.last-good`;
    this.#readMachineId = machineId;
  }

  async get(id: CredentialId): Promise<StoredCredential | undefined> {
    return (await this.#read())?.credentials[credentialIdToAccount(id)];
  }

  async set(id: CredentialId, credential: StoredCredential, options: SetCredentialOptions = {}): Promise<void> {
    await this.#exclusively(() => {
      const { store, fileKey } = this.#loadForSet(options) ?? this.#newStore();
      this.#save(withCredential(store, credentialIdToAccount(id), credential), fileKey);
    });
  }

  async delete(id: CredentialId): Promise<boolean> {
    return (await this.#read()) ? this.#exclusively(() => this.#remove(id)) : false;
  }

  /** For callers that can't wait; blocks while another process writes. */
  deleteSync(id: CredentialId): boolean {
    if (!this.#mayExist()) return false;
    const release = this.#lockBlocking();
    try {
      return this.#remove(id);
    } finally {
      release();
    }
  }

  async list(filter: CredentialFilter = {}): Promise<CredentialId[]> {
    const accounts = Object.keys((await this.#read())?.credentials ?? {});
    return accounts
      .map(accountToCredentialId)
      .filter((id) => id !== null)
      .filter(
        (id) =>
          (!filter.type || id.type === filter.type) &&
          (!filter.workspaceId || id.workspaceId === filter.workspaceId) &&
          (!filter.name || id.name === filter.name),
      );
  }

  async #read(): Promise<CredentialStore | undefined> {
    const cached = this.#cached();
    if (cached) return cached.store;
    if (!this.#mayExist()) return undefined;
    const sound = this.#loadSound(this.#readMachineId());
    // What is missing, damaged or outdated is repaired first, and that is a write.
    return sound ? sound.store : this.#exclusively(() => this.#load()?.store);
  }

  #cached(): LoadedStore | undefined {
    if (this.#loaded?.fingerprint !== fingerprintOf(this.#file)) this.#loaded = undefined;
    return this.#loaded;
  }

  #remove(id: CredentialId): boolean {
    const account = credentialIdToAccount(id);
    const loaded = this.#load();
    if (!loaded || !Object.hasOwn(loaded.store.credentials, account)) return false;
    this.#save(withCredential(loaded.store, account, undefined), loaded.fileKey);
    return true;
  }

  #mayExist(): boolean {
    return existsSync(this.#file) || existsSync(this.#lastGoodFile) || this.#legacyFileToImport() !== undefined;
  }

  #newStore(): { store: CredentialStore; fileKey: FileKey } {
    const now = Date.now();
    return {
      store: { version: 1, credentials: {}, metadata: { createdAt: now, updatedAt: now } },
      fileKey: newFileKey(this.#readMachineId()),
    };
  }

  #loadForSet({ replaceUnreadableStore }: SetCredentialOptions): LoadedStore | undefined {
    try {
      return this.#load();
    } catch (error) {
      if (!replaceUnreadableStore || !(error instanceof CredentialStoreCorruptedError)) throw error;
      for (const file of [this.#file, this.#lastGoodFile]) if (existsSync(file)) quarantineFile(file);
      log.warn('Credential store was unreadable; moved it aside and started a new one');
      return undefined;
    }
  }

  /** Under the lock. Undefined when there is no store yet. */
  #load(): LoadedStore | undefined {
    const cached = this.#cached();
    if (cached) return cached;
    this.#importLegacyFile();

    const machineId = this.#readMachineId();
    const sound = this.#loadSound(machineId);
    if (sound) return sound;
    const outdated = decodeCredentialFile(this.#file, machineId);
    if (outdated) {
      // Served from now on, also when the file can't be written.
      this.#adopt(outdated.store, outdated.fileKey);
      return this.#save(outdated.store, outdated.fileKey);
    }

    const fileExists = existsSync(this.#file);
    const lastGood = decodeCredentialFile(this.#lastGoodFile, machineId);
    if (lastGood) {
      if (fileExists) this.#quarantineOrFail();
      atomicWriteConfigFile(this.#file, lastGood.bytes);
      return this.#adopt(lastGood.store, lastGood.fileKey);
    }
    if (existsSync(this.#lastGoodFile)) {
      throw new CredentialStoreCorruptedError('Credential file and last-good backup are corrupted');
    }
    if (fileExists) {
      throw new CredentialStoreCorruptedError('Credential file is corrupted and no valid last-good backup exists');
    }
    return undefined;
  }

  /** The file as it stands, if the current key opens it. */
  #loadSound(machineId: string): LoadedStore | undefined {
    // Taken first: a file that another process replaces meanwhile is then read again.
    const fingerprint = fingerprintOf(this.#file);
    const decoded = decodeCredentialFile(this.#file, machineId);
    if (!decoded || decoded.outdatedKey) return undefined;
    this.#loaded = { store: decoded.store, fileKey: decoded.fileKey, fingerprint };
    return this.#loaded;
  }

  #save(store: CredentialStore, fileKey: FileKey): LoadedStore {
    this.#markFolderUsed();
    const bytes = encodeCredentialFile(store, fileKey);
    atomicWriteConfigFile(this.#file, bytes);
    try {
      atomicWriteConfigFile(this.#lastGoodFile, bytes);
    } catch (error) {
      log.warn('[SecureStorage] Failed to refresh last-good credential backup:', messageOf(error));
    }
    return this.#adopt(store, fileKey);
  }

  #adopt(store: CredentialStore, fileKey: FileKey): LoadedStore {
    this.#loaded = { store, fileKey, fingerprint: fingerprintOf(this.#file) };
    return this.#loaded;
  }

  #quarantineOrFail(): void {
    try {
      quarantineFile(this.#file);
    } catch (cause) {
      throw new CredentialStoreCorruptedError('Credential file is corrupted and could not be quarantined', { cause });
    }
  }

  /** A configuration directory that was moved takes over the store of the default one, once. */
  #importLegacyFile(): void {
    const legacyFile = this.#legacyFileToImport();
    if (!legacyFile) return;
    try {
      copyFileSync(legacyFile, this.#file);
      chmodSync(this.#file, 0o600);
      this.#markFolderUsed();
    } catch (error) {
      log.debug('Could not take over the credential file of the default folder', messageOf(error));
    }
  }

  #legacyFileToImport(): string | undefined {
    if (isLegacyMigrationDisabled() || existsSync(this.#file) || existsSync(this.#usedMarker)) return undefined;
    return this.#isDefaultFolder || !existsSync(LEGACY_FILE) ? undefined : LEGACY_FILE;
  }

  get #isDefaultFolder(): boolean {
    return resolve(this.#file) === LEGACY_FILE;
  }

  /** Outlives a reset of the application, which must not bring the old secrets back. */
  get #usedMarker(): string {
    return join(dirname(this.#file), '.credential-store-used');
  }

  #markFolderUsed(): void {
    if (!this.#isDefaultFolder && !existsSync(this.#usedMarker)) writeFileSync(this.#usedMarker, '');
  }

  /** Keeps other processes out; `work` must not wait, so nothing of this process comes between either. */
  async #exclusively<T>(work: () => T): Promise<T> {
    const giveUpAt = Date.now() + LOCK_TIMEOUT_MS;
    let release = this.#tryLock(giveUpAt);
    while (!release) {
      await delay(LOCK_RETRY_MS);
      release = this.#tryLock(giveUpAt);
    }
    try {
      return work();
    } finally {
      release();
    }
  }

  #lockBlocking(): () => void {
    const giveUpAt = Date.now() + LOCK_TIMEOUT_MS;
    let release = this.#tryLock(giveUpAt);
    while (!release) {
      waitBlocking(LOCK_RETRY_MS);
      release = this.#tryLock(giveUpAt);
    }
    return release;
  }

  /** Undefined while another process holds the lock. */
  #tryLock(giveUpAt: number): (() => void) | undefined {
    const directory = dirname(this.#file);
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    try {
      return lockfile.lockSync(this.#file, {
        lockfilePath: join(directory, '.credentials.lock'),
        realpath: false,
        stale: STALE_LOCK_MS,
      });
    } catch (error) {
      if (!hasErrorCode(error, 'ELOCKED') || Date.now() > giveUpAt) throw error;
      return undefined;
    }
  }
}

/** A changed copy: the store in memory changes only once the file is written. */
function withCredential(
  store: CredentialStore,
  account: string,
  credential: StoredCredential | undefined,
): CredentialStore {
  const credentials = { ...store.credentials };
  if (credential) credentials[account] = credential;
  else delete credentials[account];
  return { ...store, credentials, metadata: { ...store.metadata, updatedAt: Date.now() } };
}

function fingerprintOf(file: string): string {
  const stats = statSync(file, { bigint: true, throwIfNoEntry: false });
  return stats ? `${stats.ino}:${stats.size}:${stats.mtimeNs}` : '';
}
