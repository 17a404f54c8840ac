// Finds what a backup has and this account has deleted or emptied since. Merging alone never brings
// that back, since the deletion is newer. So it is written anew, once the user says so.

import { randomUUID } from "node:crypto";
import { rulesOf } from "../../shared/document-types.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { FOLDER_TYPE, parentIdOf } from "../../shared/notes-order.ts";
import { fromBase64 } from "../crypto/encodings.ts";
import { nextTurn } from "../lib/async.ts";
import { safeType } from "../sync/merging/crdt-past.ts";
import { readSaved } from "../sync/merging/crdt-reading.ts";
import type { CrdtDocShape } from "../sync/merging/crdt-shape.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import type { RunningEngine } from "./engines.ts";

export interface BackupGap {
  id: string;
  backup: CrdtDocShape;
}

export async function gapsIn(
  { docs, isReadable }: SnapshotPayload,
  store: Pick<SyncableStore, "get">,
): Promise<BackupGap[]> {
  const gaps: BackupGap[] = [];
  for (const { docId: id, state } of docs) {
    const here = store.get(id);
    if (here && !isEmpty(here)) continue;
    const saved = fromBase64(state);
    const shape = readSaved(saved);
    const backup = { ...shape, type: safeType(saved, shape.type) };
    const { runs, isKept } = rulesOf((here ?? backup).type);
    const isWanted = !backup.deleted && isKept && !(isReadable && runs);
    if (isWanted && (!here || !isEmpty(backup))) gaps.push({ id, backup });
    await nextTurn();
  }
  return gaps;
}

/** All of it comes back as private: its list, folder or tag may have other readers by now. */
export function fillGaps({ store, engine }: RunningEngine, gaps: BackupGap[]): void {
  const isShared = (document: BackupGap["backup"] & Pick<Document, "id">) =>
    engine.collectionsOf(document.id, { ...document, updatedAt: document.createdAt }).length > 0;
  // Under its own id, what others share or can read would go to them again, even if it was deleted.
  const isRead = ({ id, backup }: BackupGap) =>
    engine.isReceived(id) || isShared({ ...backup, data: {}, tags: [], ...store.get(id), id });
  const ids = new Map(gaps.map((gap) => [gap.id, isRead(gap) ? randomUUID() : gap.id]));
  // A deleted folder that has others in it goes to the top level: its old place may lie in these.
  const around = new Set(store.list({ type: FOLDER_TYPE }).map(parentIdOf));
  store.transaction(() => {
    for (const { id: oldId, backup } of gaps) {
      const { type, title, body, space, createdAt } = backup;
      const { parentId, share: _, ...data } = backup.data;
      const id = ids.get(oldId)!;
      const here = store.get(id);
      if (here) {
        const { parentId, share } = here.data;
        store.update(id, { title, body, data: { ...data, parentId, share } });
        continue;
      }
      // Otherwise the next to-do of the series would go to the people who have the original.
      if (id !== oldId && data.seriesId !== undefined) data.seriesId = id;
      const place = { parentId: ids.get(parentId as string) ?? parentId };
      const isOpen = isShared({ ...backup, id, data: place, tags: [] });
      store.create({
        ...{ id, type, title, body, space, createdAt },
        data: isOpen || around.has(id) ? data : { ...data, ...place },
        tags: backup.tags.filter((tag) => !isShared({ ...backup, id, data, tags: [tag] })),
      });
    }
  });
}

function isEmpty({ body, data }: Pick<CrdtDocShape, "body" | "data">): boolean {
  return body.trim() === "" && !(Array.isArray(data.items) && data.items.length > 0);
}
