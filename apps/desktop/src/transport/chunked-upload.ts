import { createHash } from 'node:crypto';
import { RPC_CHANNELS } from '@orvik/shared/protocol/channels';
import type { RpcClient } from '@orvik/shared/protocol/rpc';
import { createLogger } from '@orvik/shared/utils/debug';
import { messageOf } from '@orvik/shared/utils/errors';

const CHUNK_SIZE = 2 * 1024 * 1024;
const MAX_CHUNK_RETRIES = 3;
const CHUNK_RETRY_DELAY = 1_000;

/** Payloads of this many bytes go in chunks; smaller ones fit into the plain call. */
const CHUNKED_TRANSFER_THRESHOLD = 5 * 1024 * 1024;

const log = createLogger('ChunkedRPC');

export interface LargeCall {
  /** The server must take it in chunks. */
  channel: string;
  args: unknown[];
  /** Which of the arguments may be too large for a message. */
  largeArgIndex: number;
  /** Chunks that the server has, and how many there are; a plain call counts as one. */
  onProgress?: ((sent: number, total: number) => void) | undefined;
}

/** Makes a call that may be too large for one message; resolves to its result either way. */
export async function invokeLarge(client: Pick<RpcClient, 'invoke'>, call: LargeCall): Promise<unknown> {
  const bytes = Buffer.from(JSON.stringify(call.args[call.largeArgIndex]));
  if (bytes.length >= CHUNKED_TRANSFER_THRESHOLD) return invokeChunked(client, call, bytes);
  call.onProgress?.(0, 1);
  const result = await client.invoke(call.channel, ...call.args);
  call.onProgress?.(1, 1);
  return result;
}

async function invokeChunked(client: Pick<RpcClient, 'invoke'>, call: LargeCall, bytes: Buffer): Promise<unknown> {
  const { channel, largeArgIndex } = call;
  const chunkCount = Math.ceil(bytes.length / CHUNK_SIZE);
  const checksum = createHash('sha256').update(bytes).digest('hex');
  const size = (bytes.length / 1024 / 1024).toFixed(1);
  log.info(
    `Starting transfer: ${chunkCount} chunks, ${size}MB, sha256: ${checksum.slice(0, 12)}..., channel: ${channel}`,
  );
  const { transferId } = await client.invoke(RPC_CHANNELS.transfer.START, {
    totalBytes: bytes.length,
    chunkCount,
    channel,
    args: call.args.with(largeArgIndex, null),
    largeArgIndex,
    checksum,
  });
  log.info(`Transfer started: ${transferId}`);
  try {
    for (let index = 0; index < chunkCount; index++) {
      const data = bytes.subarray(index * CHUNK_SIZE, (index + 1) * CHUNK_SIZE).toString('base64');
      await sendChunk(client, { transferId, index, data }, chunkCount);
      const sent = index + 1;
      call.onProgress?.(sent, chunkCount);
      if (sent % 10 === 0 || sent === chunkCount) log.info(`Sent chunk ${sent}/${chunkCount}`);
    }
    log.info('All chunks sent, committing...');
    const result = await client.invoke(RPC_CHANNELS.transfer.COMMIT, { transferId });
    log.info('Transfer committed successfully');
    return result;
  } catch (error) {
    // The server may have dropped the transfer already, or be gone: the first failure is the one to tell.
    await client.invoke(RPC_CHANNELS.transfer.ABORT, { transferId }).catch(() => {});
    throw error;
  }
}

async function sendChunk(
  client: Pick<RpcClient, 'invoke'>,
  chunk: { transferId: string; index: number; data: string },
  chunkCount: number,
): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      await client.invoke(RPC_CHANNELS.transfer.CHUNK, chunk);
      return;
    } catch (error) {
      const reason = messageOf(error);
      const failure = `Chunk ${chunk.index + 1}/${chunkCount} failed`;
      if (attempt === MAX_CHUNK_RETRIES) throw new Error(`${failure} after ${attempt} attempts: ${reason}`);
      log.warn(
        `${failure} (attempt ${attempt}/${MAX_CHUNK_RETRIES}): ${reason}. Retrying in ${CHUNK_RETRY_DELAY}ms...`,
      );
      await new Promise((resolve) => setTimeout(resolve, CHUNK_RETRY_DELAY));
    }
  }
}
