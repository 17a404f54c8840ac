// Sends a complete copy from one of the account's devices to another. The server keeps the parts
// until they are fetched, and can't decrypt them.

import { joinBytes } from "../../crypto/envelope.ts";
import { pollUntil, type PollOptions } from "../../lib/poll-until.ts";
import type { SyncTransport } from "../client/transport.ts";
import { DEFAULT_WORKSPACE } from "../client/partitions.ts";

export const TRANSFER_CHUNK_BYTES = 512 * 1024;
const TRANSFER_TIMEOUT_MS = 10 * 60_000;

export interface TransferProgress {
  chunks: number;
  totalChunks: number;
  bytes: number;
  totalBytes: number;
}

export async function serveSnapshotTransfer(
  transport: Pick<SyncTransport, "uploadTransferChunk" | "completeTransfer">,
  transferId: string,
  snapshot: Uint8Array,
  onChunk?: (progress: TransferProgress) => void,
): Promise<{ chunks: number; bytes: number }> {
  const totalBytes = snapshot.length;
  const totalChunks = Math.max(1, Math.ceil(totalBytes / TRANSFER_CHUNK_BYTES));
  for (let index = 0; index < totalChunks; index++) {
    const start = index * TRANSFER_CHUNK_BYTES;
    const end = Math.min(start + TRANSFER_CHUNK_BYTES, totalBytes);
    await transport.uploadTransferChunk(transferId, index, snapshot.subarray(start, end));
    onChunk?.({ chunks: index + 1, totalChunks, bytes: end, totalBytes });
  }
  await transport.completeTransfer(transferId, totalChunks);
  return { chunks: totalChunks, bytes: totalBytes };
}

export interface FetchTransferOptions extends Partial<PollOptions> {
  workspaceId?: string;
}

/** Waits until another device has sent the copy. The time limit starts again with each part. */
export async function fetchSnapshotTransfer(
  transport: Pick<SyncTransport, "listTransfers" | "downloadTransferChunk">,
  transferId: string,
  options: FetchTransferOptions = {},
): Promise<Uint8Array> {
  const { pollMs = 2_000, timeoutMs = TRANSFER_TIMEOUT_MS, ...waiting } = options;
  const { workspaceId = DEFAULT_WORKSPACE } = options;

  let expiresAt: string | undefined;
  let isArriving: boolean;
  const findServed = async () => {
    const listed = await transport.listTransfers(workspaceId);
    const transfer = listed.find(({ id }) => id === transferId);
    if (!transfer) throw new Error("Transfer expired or was cancelled");
    // Each part that reaches the server extends the time for which it keeps the copy.
    if (expiresAt && transfer.expiresAt !== expiresAt) isArriving = true;
    expiresAt = transfer.expiresAt;
    return transfer.status === "complete" ? (transfer.chunkCount ?? undefined) : undefined;
  };
  let chunkCount: number | undefined;
  do {
    isArriving = false;
    chunkCount = await pollUntil(findServed, { ...waiting, pollMs, timeoutMs });
  } while (chunkCount === undefined && isArriving);
  if (chunkCount === undefined) {
    throw new Error("Timed out waiting for another device to serve the transfer");
  }
  const chunks: Uint8Array[] = [];
  while (chunks.length < chunkCount) {
    chunks.push(await transport.downloadTransferChunk(transferId, chunks.length));
  }
  return joinBytes(...chunks);
}
