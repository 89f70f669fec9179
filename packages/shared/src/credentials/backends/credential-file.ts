import { execFileSync } from 'node:child_process';
import { createCipheriv, createDecipheriv, createHash, pbkdf2Sync, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { homedir, hostname, userInfo } from 'node:os';
import { appSettings } from '../../config/app-settings.ts';
import { isRecord } from '../../utils/records.ts';
import type { StoredCredential } from '../types.ts';

/*
 * The file: a header of 64 bytes (magic 8, flags 4, salt 32, zeros), then IV 12, tag 16 and the ciphertext of
 * AES-256-GCM over compact JSON.
 */
const MAGIC = Buffer.from('ORVIK01\0', 'latin1');
const SALT_OFFSET = 12;
const SALT_SIZE = 32;
const HEADER_SIZE = 64;
const IV_SIZE = 12;
const TAG_SIZE = 16;
const KEY_SIZE = 32;
const PBKDF2_ITERATIONS = 100_000;

export interface CredentialStore {
  version: 1;
  /** Account to credential. */
  credentials: Record<string, StoredCredential>;
  /** Milliseconds since the epoch. */
  metadata: { createdAt: number; updatedAt: number };
}

/** A key together with the salt that it was derived from. */
export interface FileKey {
  salt: Buffer;
  key: Buffer;
}

interface DecodedCredentialFile {
  store: CredentialStore;
  /** The key for writing. */
  fileKey: FileKey;
  /** An older key opened the file: it is to be written anew. */
  outdatedKey: boolean;
  bytes: Buffer;
}

/** Undefined for a file that is missing, damaged, or encrypted on another machine. */
export function decodeCredentialFile(path: string, machineId: string): DecodedCredentialFile | undefined {
  let bytes: Buffer;
  try {
    bytes = readFileSync(path);
  } catch {
    return undefined;
  }
  if (bytes.length < HEADER_SIZE + IV_SIZE + TAG_SIZE || !bytes.subarray(0, MAGIC.length).equals(MAGIC)) {
    return undefined;
  }
  const salt = Buffer.from(bytes.subarray(SALT_OFFSET, SALT_OFFSET + SALT_SIZE));
  const fileKey = deriveFileKey(salt, machineId);
  const store = decrypt(bytes, fileKey.key);
  if (store) return { store, fileKey, outdatedKey: false, bytes };

  const { current, legacy } = appSettings.credentialKeyLabels;
  const outdatedSecrets = [
    // Written while the machine id could not be read.
    fallbackMachineId() + current,
    // The first generation bound the key to the host name.
    hostname() + userName() + homedir() + legacy,
  ];
  for (const secret of outdatedSecrets) {
    const outdated = decrypt(bytes, deriveKey(salt, secret));
    if (outdated) return { store: outdated, fileKey, outdatedKey: true, bytes };
  }
  return undefined;
}

export function encodeCredentialFile(store: CredentialStore, { salt, key }: FileKey): Buffer {
  const header = Buffer.alloc(HEADER_SIZE);
  MAGIC.copy(header);
  salt.copy(header, SALT_OFFSET);
  const iv = randomBytes(IV_SIZE);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const ciphertext = Buffer.concat([cipher.update(JSON.stringify(store), 'utf8'), cipher.final()]);
  return Buffer.concat([header, iv, cipher.getAuthTag(), ciphertext]);
}

export function newFileKey(machineId: string): FileKey {
  return deriveFileKey(randomBytes(SALT_SIZE), machineId);
}

/** What stays the same on this machine through renames and updates. Asks the system each time. */
export function readMachineId(): string {
  try {
    const id = queryMachineId();
    if (id) return id;
  } catch {
    // The fallback serves as well; a file written under it is still found later.
  }
  return fallbackMachineId();
}

/** Moves an unreadable file aside; it is never deleted. */
export function quarantineFile(path: string): void {
  renameSync(path, `${path}.corrupt-${Date.now()}-${randomBytes(4).toString('hex')}`);
}

function deriveFileKey(salt: Buffer, machineId: string): FileKey {
  return { salt, key: deriveKey(salt, machineId + appSettings.credentialKeyLabels.current) };
}

function deriveKey(salt: Buffer, secret: string): Buffer {
  return pbkdf2Sync(createHash('sha256').update(secret).digest(), salt, PBKDF2_ITERATIONS, KEY_SIZE, 'sha256');
}

function decrypt(bytes: Buffer, key: Buffer): CredentialStore | undefined {
  const ivEnd = HEADER_SIZE + IV_SIZE;
  const tagEnd = ivEnd + TAG_SIZE;
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(HEADER_SIZE, ivEnd));
    decipher.setAuthTag(bytes.subarray(ivEnd, tagEnd));
    const text = Buffer.concat([decipher.update(bytes.subarray(tagEnd)), decipher.final()]).toString('utf8');
    const value: unknown = JSON.parse(text);
    return isCredentialStore(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function isCredentialStore(value: unknown): value is CredentialStore {
  return (
    isRecord(value) &&
    value.version === 1 &&
    isRecord(value.credentials) &&
    isRecord(value.metadata) &&
    typeof value.metadata.createdAt === 'number' &&
    typeof value.metadata.updatedAt === 'number'
  );
}

function queryMachineId(): string | undefined {
  switch (process.platform) {
    case 'darwin':
      return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(run('ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice']))?.[1];
    case 'win32':
      return /MachineGuid\s+REG_SZ\s+(\S+)/.exec(
        run('reg', ['query', 'HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid']),
      )?.[1];
    default: {
      const file = ['/var/lib/dbus/machine-id', '/etc/machine-id'].find((path) => existsSync(path));
      return file && readFileSync(file, 'utf8').trim();
    }
  }
}

function run(command: string, args: string[]): string {
  return execFileSync(command, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true });
}

function fallbackMachineId(): string {
  return `${userName()}:${homedir()}`;
}

/** A container may run under a user that the system has no name for. */
function userName(): string {
  try {
    return userInfo().username;
  } catch {
    return '';
  }
}
