import { spawn } from 'node:child_process';
import { createHash, createPublicKey, verify } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, createWriteStream, existsSync } from 'node:fs';
import { chmod, mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { APP_ROOT } from '@orvik/shared/config/paths';
import { z } from 'zod';

/** Where releases come from. */
export interface UpdateFeed {
  /** The newest release; rejects when it can't be read or isn't the maker's. */
  getLatest(): Promise<Release>;
  /** Whether exactly this release lies ready to be installed. */
  isDownloaded(release: Release): Promise<boolean>;
  /** Tells its progress in percent. */
  download(release: Release, onProgress: (percent: number) => void, signal: AbortSignal): Promise<void>;
  /** Starts the installer, which goes on alone when this process has ended. */
  install(release: Release, after: 'restart' | 'stay-closed'): Promise<void>;
}

/** The installer of a release: a program. */
export type Release = z.infer<typeof releaseSchema>;

const releaseSchema = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  /** Name of the installer, which lies beside the feed. */
  file: z.string().regex(/^[\w-][\w.-]*$/),
  /** Bytes. */
  size: z.number().int().positive(),
  /** Hexadecimal. */
  sha256: z.string(),
});

/** Below the 30 seconds that a window waits for the answer to a check. */
const FEED_TIMEOUT_MS = 20_000;

/** `release` is the JSON text of a release, `signature` that text's Ed25519 signature in Base64. */
const feedSchema = z.object({ release: z.string(), signature: z.base64() });

export interface SignedFileFeedOptions {
  /** Address of the feed, a JSON file. */
  url: string;
  /** The maker's Ed25519 key: DER (SPKI) in Base64. */
  publicKey: string;
  /** For the downloaded installer alone; what else lies there is removed. */
  folder: string;
}

/**
 * Releases that the maker describes in one signed file. The installer is called with the application's root folder, the id
 * of this process, whose end it waits for, and `restart` or `stay-closed`.
 */
export class SignedFileFeed implements UpdateFeed {
  readonly #url: string;
  readonly #publicKey: string;
  readonly #folder: string;

  constructor({ url, publicKey, folder }: SignedFileFeedOptions) {
    this.#url = url;
    this.#publicKey = publicKey;
    this.#folder = folder;
  }

  async getLatest(): Promise<Release> {
    const response = await fetch(this.#url, { cache: 'no-store', signal: AbortSignal.timeout(FEED_TIMEOUT_MS) });
    if (!response.ok) throw new Error(`The update feed answered with status ${response.status}`);
    const { release, signature } = feedSchema.parse(await response.json());
    const key = createPublicKey({ key: Buffer.from(this.#publicKey, 'base64'), format: 'der', type: 'spki' });
    if (!verify(null, Buffer.from(release), key, Buffer.from(signature, 'base64'))) {
      throw new Error('The update feed has no valid signature');
    }
    return releaseSchema.parse(JSON.parse(release));
  }

  async isDownloaded(release: Release): Promise<boolean> {
    const path = this.#installer(release);
    return existsSync(path) && (await hashFile(path)) === release.sha256;
  }

  async download(release: Release, onProgress: (percent: number) => void, signal: AbortSignal): Promise<void> {
    await rm(this.#folder, { recursive: true, force: true });
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const response = await fetch(new URL(release.file, this.#url), { signal });
    if (!response.ok || !response.body) throw new Error(`The download answered with status ${response.status}`);
    const path = this.#installer(release);
    const unfinished = `${path}.part`;
    let received = 0;
    const count = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        received += chunk.length;
        if (received > release.size) throw new Error('The download is larger than its release says');
        onProgress((received / release.size) * 100);
        yield chunk;
      }
    };
    await pipeline(response.body, count, createWriteStream(unfinished));
    if ((await hashFile(unfinished)) !== release.sha256) throw new Error('The download is not the file of its release');
    await rename(unfinished, path);
  }

  async install(release: Release, after: 'restart' | 'stay-closed'): Promise<void> {
    if (!(await this.isDownloaded(release))) throw new Error('The downloaded update has changed');
    const path = this.#installer(release);
    await chmod(path, 0o700);
    const installer = spawn(path, [APP_ROOT, String(process.pid), after], { detached: true, stdio: 'ignore' });
    await once(installer, 'spawn');
    installer.unref();
  }

  #installer(release: Release): string {
    return join(this.#folder, release.file);
  }
}

async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}
