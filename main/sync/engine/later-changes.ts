// Tells whether a partition has changed since a certain position. When a device deletes a
// workspace, it notes up to where it had read.

import { epochKeys } from "./apply.ts";
import type { EngineContext } from "./context.ts";
import { checkWhole } from "./log-reading.ts";
import { accountKeyOf } from "./partition-outbox.ts";
import { isMerged } from "../merging/crdt-merge.ts";
import { openRecord } from "../records/log-record.ts";

type Log = Pick<EngineContext, "transport" | "vaultKey" | "logName" | "shared">;

/**
 * "pruned" if the server has deleted some of the changes, or hides some that this device has read
 * (up to `readUntil`). Undefined if some can't be decrypted.
 */
export async function documentsChangedSince(
  log: Log,
  upTo: number,
  readUntil: number,
): Promise<Set<string> | "pruned" | undefined> {
  const { transport, vaultKey, logName, shared } = log;
  const own = accountKeyOf(log);
  const documents = new Set<string>();
  for (let since = upTo; ;) {
    const page = await transport.listChanges(since, false, undefined, logName, {
      owner: shared?.owner,
    });
    if (page.floor > since || page.latest < Math.max(since, readUntil)) return "pruned";
    checkWhole(page, since, { isPart: !!shared?.owner });
    const keys = await epochKeys({ shared }, page.changes);
    for (const { data, keyEpoch } of page.changes) {
      // Only the server can have put this into a private log.
      if (keyEpoch !== undefined && !shared) continue;
      const key = keyEpoch === undefined ? vaultKey : keys?.get(keyEpoch);
      if (!key) return undefined;
      try {
        const record = openRecord(key, data, own);
        // The server could put another workspace's record in the place of a new one.
        if (keyEpoch === undefined && record.log !== logName) return undefined;
        if (record.kind === "change" && !isMerged(record.change)) documents.add(record.docId);
      } catch {
        return undefined;
      }
    }
    const last = page.changes.at(-1);
    if (!last || last.seq >= page.latest) return documents;
    since = last.seq;
  }
}
