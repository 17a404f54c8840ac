// The notebook is a tree that lives in two optional fields of each note and folder. Host and
// screens order siblings by these rules alone, so both show the same tree.

import type { Document, DocumentData } from "./documents.ts";

export const NOTE_TYPE = "note";
export const FOLDER_TYPE = "folder";

export type NestData = {
  /** The id of the folder that it lies in; absent at the top level. */
  parentId?: string;
  /** Its place among the notes and folders beside it (sort-keys.ts). */
  sortKey?: string;
};

type Nested = Pick<Document, "id" | "data" | "updatedAt">;

/** Nothing else lies in folders. No screen would show it there, nor that it is shared with them. */
export function parentIdOf(document: Pick<Document, "type" | "data">): string | undefined {
  const isInTree = [NOTE_TYPE, FOLDER_TYPE].includes(document.type);
  return isInTree ? textField(document, "parentId") : undefined;
}

/**
 * The folder in which an item is shown, the same on all devices. An item whose folder was deleted
 * elsewhere is at the top level. So is the first of folders that were moved into each other.
 */
export function shownParent(
  document: Pick<Document, "id" | "type" | "data">,
  folderOf: (id: string) => Pick<Document, "id" | "type" | "data"> | undefined,
): string | undefined {
  const parent = parentIdOf(document);
  if (parent === undefined || !folderOf(parent)) return undefined;
  // Nothing lies in a note, so no circle can lead back to it.
  if (!folderOf(document.id)) return parent;
  const path = [document.id];
  for (let id: string | undefined = parent; id !== undefined && !path.includes(id);) {
    path.push(id);
    const folder = folderOf(id);
    id = folder && parentIdOf(folder);
    if (id === document.id && path.every((other) => other >= document.id)) return undefined;
  }
  return parent;
}

export function sortKeyOf(document: Pick<Document, "data">): string | undefined {
  return textField(document, "sortKey");
}

function textField(document: Pick<Document, "data">, field: keyof NestData): string | undefined {
  // Documents written elsewhere may have no data at all.
  const value = (document.data as DocumentData | undefined)?.[field];
  return typeof value === "string" && value !== "" ? value : undefined;
}

/** Also ends the search when folders lie in a circle. */
const MAX_DEPTH = 32;

/** The names of the folders and the document: "House/Heating/Boiler". */
export function pathOf(
  store: { get(id: string): Document | undefined },
  document: Document,
): string {
  let path = document.title || "Untitled";
  let parentId = parentIdOf(document);
  for (let depth = 0; parentId && depth < MAX_DEPTH; depth++) {
    const folder = store.get(parentId);
    if (folder?.type !== FOLDER_TYPE) break;
    path = `${folder.title}/${path}`;
    parentId = parentIdOf(folder);
  }
  return path;
}

/** A copy with the tree fields written: a text sets one, null removes it, absent leaves it. */
export function withNest(
  existing: DocumentData | undefined,
  nest: { [Field in keyof NestData]?: string | null },
): DocumentData {
  const data = { ...existing };
  for (const field of ["parentId", "sortKey"] as const) {
    const value = nest[field];
    if (value === null) delete data[field];
    else if (value !== undefined) data[field] = value;
  }
  return data;
}

/** Items without a sort key come last. The latest edit, then the id decide between equal ones. */
export function compareSiblings(a: Nested, b: Nested): number {
  const keyA = sortKeyOf(a);
  const keyB = sortKeyOf(b);
  if (keyA !== keyB) {
    if (keyA === undefined) return 1;
    if (keyB === undefined) return -1;
    return keyA < keyB ? -1 : 1;
  }
  if (a.updatedAt !== b.updatedAt) return a.updatedAt > b.updatedAt ? -1 : 1;
  return a.id < b.id ? -1 : a.id > b.id ? 1 : 0;
}
