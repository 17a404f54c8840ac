// What the owner of shared items does: share, hand the keys to the account's other devices,
// take them back.

import type { EngineContext } from "./context.ts";
import type { ShareRule } from "./types.ts";

/** The log is ordered, so the latest record holds the key that counts. */
export function ingestCkRecord(
  { database }: EngineContext,
  record: { collectionId: string; ckWrap: Uint8Array; rule: ShareRule },
): void {
  database.run(
    `INSERT INTO collections_registry (collection_id, rule, own, role, ck)
     VALUES (?, ?, 1, 'owner', ?)
     ON CONFLICT (collection_id) DO UPDATE SET rule = excluded.rule, ck = excluded.ck`,
    record.collectionId,
    JSON.stringify(record.rule),
    record.ckWrap,
  );
}
