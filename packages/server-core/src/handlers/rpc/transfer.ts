import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TransferStart } from '@orvik/shared/protocol/areas/transfer';
import type { RpcRequestContext, RpcServer } from '@orvik/shared/protocol/rpc';
import { messageOf } from '@orvik/shared/utils/errors';
import { createScopedLogger } from '../../runtime/platform.ts';
import type { HandlerDeps } from '../deps.ts';

const DEFAULT_TTL_MS = 300_000;
const MAX_LISTED_CHUNKS = 10;

/** By channel: handlers whose calls may come in chunks. They check their arguments themselves. */
export type TransferableHandlers = Readonly<
  Record<string, (context: RpcRequestContext, ...args: unknown[]) => unknown>
>;

interface Transfer extends TransferStart {
  id: string;
  /** Holds one file for each chunk. */
  folder: string;
  ownerClientId: string;
  received: Set<number>;
  expiry: NodeJS.Timeout;
}

/** Calls with an argument that is too large for one message: the client uploads it in pieces, then the call is made. */
export function registerTransferHandlers(
  server: RpcServer,
  { platform, onServerStop }: Pick<HandlerDeps, 'platform' | 'onServerStop'>,
  handlers: TransferableHandlers,
): void {
  const log = createScopedLogger(platform.logger, 'Transfer:server');
  const transfers = new Map<string, Transfer>();
  onServerStop(async () => {
    await Promise.all([...transfers.values()].map(drop));
  });

  /** From here on nobody else finds the transfer. */
  const claim = (transfer: Transfer): void => {
    clearTimeout(transfer.expiry);
    transfers.delete(transfer.id);
  };
  const drop = async (transfer: Transfer): Promise<void> => {
    claim(transfer);
    await removeFolder(transfer);
  };
  const removeFolder = ({ folder }: Transfer): Promise<void> =>
    rm(folder, { recursive: true, force: true }).catch((error: unknown) => {
      log.warn(`Could not remove ${folder}: ${messageOf(error)}`);
    });
  const expireLater = (id: string): NodeJS.Timeout =>
    setTimeout(() => {
      const transfer = transfers.get(id);
      if (!transfer) return;
      log.warn(`TTL expired for transfer ${id} — cleaning up`);
      void drop(transfer);
    }, readTtl());
  const findOwn = (id: string, { clientId }: RpcRequestContext): Transfer => {
    const transfer = transfers.get(id);
    if (!transfer) throw new Error(`Unknown transfer: ${id}`);
    if (transfer.ownerClientId !== clientId) throw new Error('Transfer owned by different client');
    return transfer;
  };

  server.handle('transfer:start', async ({ clientId }, start) => {
    checkStart(start, handlers);
    const id = randomUUID();
    const folder = join(tmpdir(), `orvik-transfer-${id}`);
    // What is uploaded may be a whole conversation.
    await mkdir(folder, { mode: 0o700 });
    transfers.set(id, { ...start, id, folder, ownerClientId: clientId, received: new Set(), expiry: expireLater(id) });
    const { chunkCount, totalBytes, channel } = start;
    log.info(`Started transfer ${id}: ${chunkCount} chunks, ${toMegabytes(totalBytes)}MB, channel: ${channel}`);
    return { transferId: id };
  });

  server.handle('transfer:chunk', async (context, { transferId, index, data }) => {
    const transfer = findOwn(transferId, context);
    if (!Number.isInteger(index) || index < 0 || index >= transfer.chunkCount) {
      throw new Error(`Invalid chunk index: ${index}`);
    }
    if (typeof data !== 'string' || !data) throw new Error('Missing chunk data');
    await writeFile(chunkPath(transfer, index), Buffer.from(data, 'base64'));
    transfer.received.add(index);
    clearTimeout(transfer.expiry);
    if (transfers.has(transferId)) transfer.expiry = expireLater(transferId);
    const number = index + 1;
    if (number % 10 === 0 || number === transfer.chunkCount) {
      log.info(`Received chunk ${number}/${transfer.chunkCount} for ${transferId}`);
    }
    return { received: index };
  });

  server.handle('transfer:commit', async (context, { transferId }) => {
    const transfer = findOwn(transferId, context);
    const { channel, args, largeArgIndex } = transfer;
    checkComplete(transfer);
    claim(transfer);
    let payload: unknown;
    try {
      payload = await readPayload(transfer);
    } finally {
      await removeFolder(transfer);
    }
    log.info(`Reassembled ${toMegabytes(transfer.totalBytes)}MB payload for ${channel} — executing handler`);
    return handlers[channel]?.(context, ...args.with(largeArgIndex, payload));
  });

  server.handle('transfer:abort', async (context, { transferId }) => {
    if (!transfers.has(transferId)) return { aborted: false };
    await drop(findOwn(transferId, context));
    log.warn(`Transfer aborted by client: ${transferId}`);
    return { aborted: true };
  });
}

function checkStart(start: TransferStart, handlers: TransferableHandlers): void {
  const { chunkCount, totalBytes, channel, args, largeArgIndex } = start;
  if (!Number.isInteger(chunkCount) || chunkCount < 1) throw new Error('Invalid chunkCount');
  if (typeof totalBytes !== 'number' || !(totalBytes >= 0)) throw new Error('Invalid totalBytes');
  if (typeof channel !== 'string' || !channel) throw new Error('Missing target channel');
  if (!Array.isArray(args)) throw new Error('Missing deferred args');
  if (!Object.hasOwn(handlers, channel)) throw new Error(`Channel ${channel} does not support chunked transfer`);
  if (!Number.isInteger(largeArgIndex) || largeArgIndex < 0 || largeArgIndex >= args.length) {
    throw new Error('Invalid largeArgIndex');
  }
}

function checkComplete({ chunkCount, received }: Transfer): void {
  const missingCount = chunkCount - received.size;
  if (missingCount === 0) return;
  const listed: number[] = [];
  for (let index = 0; listed.length < Math.min(missingCount, MAX_LISTED_CHUNKS); index++) {
    if (!received.has(index)) listed.push(index);
  }
  const more = missingCount > MAX_LISTED_CHUNKS ? '...' : '';
  throw new Error(`Missing ${missingCount} chunk(s): [${listed.join(', ')}${more}]`);
}

async function readPayload(transfer: Transfer): Promise<unknown> {
  const { chunkCount, totalBytes, checksum } = transfer;
  const chunks: Buffer[] = [];
  for (let index = 0; index < chunkCount; index++) chunks.push(await readFile(chunkPath(transfer, index)));
  const bytes = Buffer.concat(chunks);
  if (bytes.length !== totalBytes) {
    throw new Error(`Payload size mismatch: expected ${totalBytes} bytes, got ${bytes.length}`);
  }
  const actual = checksum && createHash('sha256').update(bytes).digest('hex');
  if (checksum !== actual) {
    throw new Error(`Checksum mismatch: expected ${checksum?.slice(0, 12)}..., got ${actual?.slice(0, 12)}...`);
  }
  try {
    return JSON.parse(bytes.toString());
  } catch (cause) {
    const size = `${toMegabytes(totalBytes)}MB, ${chunkCount} chunks`;
    throw new Error(`Failed to parse reassembled payload (${size})`, { cause });
  }
}

function chunkPath({ folder }: Transfer, index: number): string {
  return join(folder, `chunk-${String(index).padStart(6, '0')}`);
}

function readTtl(): number {
  const ttl = Number(process.env.ORVIK_TRANSFER_TTL_MS);
  return ttl > 0 && Number.isFinite(ttl) ? ttl : DEFAULT_TTL_MS;
}

function toMegabytes(bytes: number): string {
  return (bytes / 1024 / 1024).toFixed(1);
}
