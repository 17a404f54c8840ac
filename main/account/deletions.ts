// When one device deletes a workspace, another may have text that the first has never received. So
// the deletion notes how much its device had read, and all others check whether they have more.

import { rulesOf } from "../../shared/document-types.ts";
import { fromHex } from "../crypto/encodings.ts";
import { settledWithin } from "../lib/async.ts";
import type { Seen } from "../sharing/workspace-partitions.ts";
import { parseSeen } from "../sharing/workspace-registry-store.ts";
import { documentsChangedSince } from "../sync/engine/later-changes.ts";
import type { Account } from "./account.ts";

/** How long to wait for the latest changes. After that, only those count that have arrived. */
const LAST_LOOK_MS = 3_000;

/** How much of a workspace this device has read, noted when it deletes the workspace. */
export async function seenOf(account: Account, workspaceId: string): Promise<Seen> {
  const { engines, parked, rounds } = account;
  // A locked workspace is only read together with all others.
  await settledWithin(engines.of(workspaceId)?.round() ?? rounds.syncAll(), LAST_LOOK_MS);
  const upTo =
    engines.of(workspaceId)?.engine.status().changeCursor ?? parked.readUntil(workspaceId);
  // The server could name a wrong time. With the earlier one, the workspace rather stays.
  const at = Math.min(account.now(), account.clock.now());
  const log = account.plans.of(workspaceId).logName;
  return { upTo, log, by: account.requireSession().deviceId, at };
}

/**
 * Whether a workspace that another device deleted has newer content. Fails while that is unknown.
 * Conversations never leave a device, so the caller says when the last one went on.
 */
export async function hasNewerContent(
  account: Account,
  workspaceId: string,
  lastTalkMs: number,
  pendingDb: () => string,
): Promise<boolean> {
  const { engines, parked, plans } = account;
  const running = engines.of(workspaceId);
  // What an earlier account had in a locked workspace comes into this one's log when that opens.
  const mayBeOnlyHere = account.scope?.earlierAccounts?.length;
  if (!running && (mayBeOnlyHere || parked.unsentIn(workspaceId, pendingDb) > 0)) return true;
  const isWritten = (id: string) => {
    const type = running?.store.get(id)?.type;
    return !running || (type !== undefined && !rulesOf(type).comesByItself);
  };
  // If the workspace was shared, it also got a new log. Only a sync shows what that lacks.
  if (running?.engine.reemitOwed()) await running.round();
  if (running?.engine.reemitOwed()) throw new Error("This device couldn't finish syncing.");
  if (running?.engine.unsentDocuments().some(isWritten)) return true;

  const noted = parseSeen(engines.registry?.engine.dataOfDeleted(workspaceId)?.seen);
  // A device that doesn't say what it had seen may have seen nothing.
  const { upTo, at, log } = noted ?? { upTo: 0, at: 0 };
  if (lastTalkMs - Math.min(0, account.clock.aheadMs) > at) return true;
  const readUntil =
    running?.engine.status().changeCursor ?? parked.readUntil(workspaceId, pendingDb);
  const { logName, shared } = plans.of(workspaceId);
  // It was shared or made private since, so the positions are those of another log.
  if (log !== undefined && log !== logName) return true;
  const later = await documentsChangedSince(
    {
      transport: account.requireTransport(),
      vaultKey: fromHex(account.requireSession().vaultKeyHex!),
      logName,
      shared,
    },
    upTo,
    readUntil,
  );
  // After a long absence, the part of the log since then is no longer on the server. This device
  // has more if it had read further than the one that deleted the workspace.
  if (later === "pruned") return readUntil > upTo;
  return !later || [...later].some(isWritten);
}
