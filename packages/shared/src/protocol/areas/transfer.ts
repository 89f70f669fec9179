/** What a chunked upload announces. */
export interface TransferStart {
  totalBytes: number;
  chunkCount: number;
  /** Where the assembled call goes. */
  channel: string;
  /** The call's arguments, with null in place of the large one. */
  args: unknown[];
  largeArgIndex: number;
  /** SHA-256 of the payload in hexadecimal. */
  checksum?: string | undefined;
}

export interface TransferRequests {
  'transfer:start': (transfer: TransferStart) => { transferId: string };
  /** `data` is a chunk's bytes in base64. */
  'transfer:chunk': (chunk: { transferId: string; index: number; data: string }) => { received: number };
  /** Resolves to the result of the call that was uploaded. */
  'transfer:commit': (transfer: { transferId: string }) => unknown;
  'transfer:abort': (transfer: { transferId: string }) => { aborted: boolean };
}
