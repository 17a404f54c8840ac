// The list of people with whom an item is shared. A folder or a list contains it, and a tag has a
// document for it. It is synced with the item, and everybody who may edit the item can also edit
// this list. So it is only used for showing who has the item, and never decides who may get it.

import { isDeepStrictEqual } from "node:util";
import type { Document } from "../../shared/documents.ts";
import type { ShareConfig, SharePerson, ShareView } from "../../shared/sharing.ts";
import { TAG_SHARE_TYPE } from "../../shared/todos.ts";
import type { SyncEngine } from "../sync/engine/sync-engine.ts";
import type { SyncedStore } from "../sync/engine/types.ts";

type Store = Pick<SyncedStore, "get" | "list" | "update">;

export function allShares(store: Pick<Store, "list">): ShareView[] {
  return ["folder", "list", TAG_SHARE_TYPE].flatMap((type) =>
    store.list({ type }).flatMap((document) => shareOf(document) ?? []),
  );
}

export function shareOf(document: Document): ShareView | undefined {
  const { id: docId, type, data } = document;
  const kind = type === TAG_SHARE_TYPE ? "tag" : type;
  if (kind !== "folder" && kind !== "list" && kind !== "tag") return undefined;
  const config = (kind === "tag" ? data : data.share) as Partial<ShareConfig> | null | undefined;
  if (typeof config?.collectionId !== "string" || config.collectionId === "") return undefined;
  const people = Array.isArray(config.people) ? config.people.filter(isPerson) : [];
  return { docId, kind, collectionId: config.collectionId, people };
}

export function writeShare(store: Store, docId: string, config: ShareConfig): void {
  const document = store.get(docId);
  if (!document) return;
  const { collectionId, people } = config;
  const known = shareOf(document);
  if (known?.collectionId === collectionId && isDeepStrictEqual(known.people, people)) return;
  const share = { collectionId, people };
  const isTag = document.type === TAG_SHARE_TYPE;
  store.update(docId, { data: { ...document.data, ...(isTag ? share : { share }) } });
}

/** Whether all documents of this share were deleted. Then nothing is left that could be shown. */
export function isReceivedGone(engine: SyncEngine, collectionId: string): boolean {
  const ids = engine.documentsReceived(collectionId);
  return ids.length > 0 && ids.every((id) => engine.isDeleted(id));
}

function isPerson(value: unknown): value is SharePerson {
  const { email, inviteId, role, status } = (value ?? {}) as Record<string, unknown>;
  return (
    typeof email === "string" &&
    typeof inviteId === "string" &&
    (role === "viewer" || role === "editor") &&
    (status === "pending" || status === "accepted" || status === "revoked")
  );
}
