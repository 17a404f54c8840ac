// Sends the waiting records, the oldest first. Each is removed when the server has it. If one is
// sent twice, that does no harm.

import { nextTurn } from "../../lib/async.ts";
import { KeyRotatedError, SyncApiError, SyncNetworkError } from "../client/net.ts";
import { bytesOf, onRecords } from "../records/long-records.ts";
import type { PartitionAddress } from "../client/partitions.ts";
import { endedShares } from "./collection-keys.ts";
import type { EngineContext } from "./context.ts";
import type { OutboxRow, WaitingRecord } from "./engine-store.ts";
import { keepPushed } from "./log-reading.ts";
import { accountKeyOf } from "./partition-outbox.ts";
import type { SharedPartition } from "./types.ts";

const MIN_BATCH_BYTES = 16 * 1024;
/** If the server refuses this many single records, it would refuse all of them. */
const MAX_REFUSED = 5;

export async function pushPersonal(
  engine: EngineContext,
  afterBatch?: () => Promise<void>,
): Promise<Error | undefined> {
  // Former members can read the shared log. What is written now waits for the private one.
  if (engine.shared?.isOver) return undefined;
  return pushOutbox(engine, {
    afterBatch,
    async send(blobs) {
      await pushRows(engine, blobs);
      engine.reading.sent(blobs.length);
    },
  });
}

interface Push {
  /** If absent, the partition's own log. */
  collectionId?: string;
  send: (blobs: Uint8Array[]) => Promise<void>;
  afterBatch?: () => Promise<void>;
}

/** As many records as fit into one request, but at least one. */
function upTo(most: number, waiting: WaitingRecord[]): WaitingRecord[] {
  let sum = 0;
  const end = waiting.findIndex(({ bytes }, at) => (sum += bytes) > most && at > 0);
  return end < 0 ? waiting : waiting.slice(0, end);
}

/** Sends a queue. Single records that the server refuses stay in it. Returns the first refusal. */
export async function pushOutbox(
  engine: EngineContext,
  { collectionId, send, afterBatch }: Push,
): Promise<Error | undefined> {
  if (engine.options.maySend?.() === false) return undefined;
  const outbox = engine.database.outbox(collectionId);
  const refused: Error[] = [];
  const sendRows = async (rows: OutboxRow[]): Promise<void> => {
    try {
      await send(rows.map((row) => row.data));
    } catch (error) {
      if (!isAboutContent(error)) throw error;
      if (rows.length === 1) {
        if (refused.push(error) > MAX_REFUSED) throw error;
        return;
      }
      const half = Math.ceil(rows.length / 2);
      await sendRows(rows.slice(0, half));
      await sendRows(rows.slice(half));
      return;
    }
    if (!engine.isClosed) outbox.remove(rows[0]!.id, rows.at(-1)!.id);
  };

  for (let after = 0; !engine.isClosed;) {
    const batch = upTo(engine.batchBytes, outbox.next(after));
    if (batch.length === 0) break;
    after = batch.at(-1)!.id;
    const rows = await outbox.read(batch[0]!.id, after);
    if (rows.length === 0 || engine.isClosed) continue;
    // After a power cut, an edit whose note is lost would be captured again and appear twice.
    engine.database.flush();
    await nextTurn();
    try {
      await sendRows(rows);
    } catch (error) {
      // The request was too long for this connection, so the next sync sends smaller ones.
      if (error instanceof SyncNetworkError && error.kind === "timeout") {
        engine.batchBytes = Math.max(engine.batchBytes / 2, MIN_BATCH_BYTES);
      }
      throw error;
    }
    await afterBatch?.();
  }
  return refused[0];
}

/** Whether the server refuses the content or its size, so that fewer records may succeed. */
function isAboutContent(error: unknown): error is SyncApiError {
  return error instanceof SyncApiError && [400, 413, 422].includes(error.status);
}

const KEYS_BEHIND =
  "The account server was put back from a backup, and somebody who has left this workspace since could read what you write. It goes out once a computer of the workspace's owner has been on.";

async function pushRows(engine: EngineContext, rows: Uint8Array[]): Promise<void> {
  const { shared } = engine;
  if (!shared) return pushPrivate(engine, rows);
  const { keyring, owner } = shared;
  // If this account was removed and let in again, the keys here are old.
  if (owner && !(await keyring.current())) await keyring.refresh();
  try {
    await pushShared(engine, shared, rows);
  } catch (error) {
    if (!(error instanceof KeyRotatedError)) throw error;
    await keyring.refresh();
    await pushShared(engine, shared, rows);
  }
}

/** Encrypts only now: somebody who was removed since the edit may know the key of that time. */
async function pushShared(
  engine: EngineContext,
  { keyring, owner, leastEpoch }: SharedPartition,
  rows: Uint8Array[],
): Promise<void> {
  const current = await keyring.current();
  if (!current) {
    const whose = owner ? "You are no longer a member" : "Nobody else is a member";
    throw new Error(`${whose} of this workspace.`);
  }
  if (current.epoch < (leastEpoch?.() ?? 0)) throw new KeyRotatedError(current.epoch, KEYS_BEHIND);
  const own = accountKeyOf(engine);
  const sealed = await onRecords(bytesOf(rows), "sealForMembers", rows, own, current.key);
  await pushRecords(engine, sealed, { owner, keyEpoch: current.epoch });
}

/**
 * All logs of the account are encrypted with the same key. So each record contains the name of its
 * log. Otherwise the server could move a record from a private workspace into a shared one. It also
 * says which shares are over, in case the server hides that from another device.
 */
async function pushPrivate(engine: EngineContext, rows: Uint8Array[]): Promise<void> {
  const { vaultKey, logName } = engine;
  const context = { log: logName, ended: endedShares(engine) };
  const named = await onRecords(bytesOf(rows), "reseal", rows, vaultKey, vaultKey, context);
  await pushRecords(engine, named);
}

async function pushRecords(
  engine: EngineContext,
  records: Uint8Array[],
  address: PartitionAddress = {},
): Promise<void> {
  const { database, transport, logName } = engine;
  const known = database.getMeta("logHead");
  const answer = await transport.pushChanges(records, logName, { ...address, known });
  if (!engine.isClosed) keepPushed(database, "logHead", answer);
}
