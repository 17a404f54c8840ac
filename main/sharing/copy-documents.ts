// Copies items from one workspace's store into another's, with everything in the folders among
// them. The copies aren't shared with anybody, and refer to each other instead of the originals.

import { randomUUID } from "node:crypto";
import { rulesOf } from "../../shared/document-types.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { shownParent } from "../../shared/notes-order.ts";
import { TAG_SHARE_TYPE } from "../../shared/todos.ts";

export function copyDocuments(
  source: Pick<SyncableStore, "list" | "get">,
  ids: string[],
  target: Pick<SyncableStore, "create" | "list" | "transaction">,
): { copied: number } {
  // Somebody else may have put a plugin into the folder, which would run with this user's rights.
  const heads = source
    .list({ withoutBody: true })
    .filter(({ type }) => rulesOf(type).isSharedSingly);
  const folders = new Map(
    heads.filter(({ type }) => type === "folder").map((one) => [one.id, one]),
  );
  const children = new Map([...folders.keys()].map((id) => [id, [] as string[]]));
  const parents = new Map<string, string | undefined>();
  for (const head of heads) {
    // The folder that the screen shows: if folders lie in each other, only one of them has the other.
    const parent = shownParent(head, (id) => folders.get(id));
    parents.set(head.id, parent);
    if (parent) children.get(parent)!.push(head.id);
  }

  const chosen = new Set(ids.filter((id) => parents.has(id)));
  const copies = new Map<string, string>();
  const sharedTags = target.list({ type: TAG_SHARE_TYPE }).map(({ data }) => data.tag);

  // In one transaction, so that a second attempt doesn't find half of the first.
  target.transaction(() => {
    for (const root of chosen) {
      if (liesUnderAnother(root, chosen, parents)) continue;
      const queue = [root];
      for (const id of queue) {
        const document = copies.has(id) ? undefined : source.get(id);
        if (!document) continue;
        const parent = id === root ? undefined : copies.get(parents.get(id)!);
        const copy = target.create({
          ...copyOf(document, parent),
          tags: document.tags.filter((tag) => !sharedTags.includes(tag)),
        });
        copies.set(id, copy.id);
        for (const child of children.get(id) ?? []) queue.push(child);
      }
    }
  });
  return { copied: copies.size };
}

function copyOf({ type, title, body, data }: Document, parentId?: string) {
  const { share: _share, parentId: _parentId, ...kept } = data;
  const id = randomUUID();
  // Otherwise the next to-do of the series would go to the people who have the original.
  if (kept.seriesId !== undefined) kept.seriesId = id;
  return {
    id,
    type,
    title,
    body,
    data: parentId ? { ...kept, parentId } : kept,
  };
}

function liesUnderAnother(
  root: string,
  chosen: Set<string>,
  parents: Map<string, string | undefined>,
): boolean {
  const seen = new Set([root]);
  for (let id = parents.get(root); id && !seen.has(id); id = parents.get(id)) {
    if (chosen.has(id)) return true;
    seen.add(id);
  }
  return false;
}
