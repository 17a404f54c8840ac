// The notebook's tree of folders, for the tools. Every check comes before the first write. Moving
// something isn't an edit, so its time of the last edit stays.

import { randomBytes } from "node:crypto";
import type { Document, DocumentInput, SyncableStore } from "../../shared/documents.ts";
import {
  compareSiblings,
  FOLDER_TYPE,
  NOTE_TYPE,
  sortKeyOf,
  shownParent,
  withNest,
} from "../../shared/notes-order.ts";
import { keyAfter } from "../../shared/sort-keys.ts";
import { PluginError } from "../lib/errors.ts";
import { insteadOf } from "../tools/closest-titles.ts";

/** Null or undefined means the top level of the notebook. */
type ParentId = string | null | undefined;

/** Returns a function that gives the folder of a note or folder; undefined at the top level. */
export function parentsIn(store: SyncableStore): (document: Document) => string | undefined {
  const folders = new Map(store.list({ type: FOLDER_TYPE }).map((folder) => [folder.id, folder]));
  return (document) => shownParent(document, (id) => folders.get(id));
}

/** The folders, then the notes, directly in a folder or at the top level. */
function childrenOf(store: SyncableStore, parentId: ParentId, space?: string): Document[] {
  const wanted = parentId || undefined;
  const parentOf = parentsIn(store);
  return [FOLDER_TYPE, NOTE_TYPE]
    .flatMap((type) => store.list({ type, space }))
    .filter((document) => parentOf(document) === wanted);
}

function appendSortKey(store: SyncableStore, parentId: ParentId, space?: string): string {
  const keyed = childrenOf(store, parentId, space).filter((child) => sortKeyOf(child));
  const last = keyed.sort(compareSiblings).at(-1);
  return keyAfter(last && sortKeyOf(last));
}

/** Takes an id, a path ("House/Garden") or a title. Empty, "/" and "root" mean the top level. */
export function resolveFolderRef(
  store: SyncableStore,
  folder: string | undefined,
  space?: string,
): string | null {
  const wanted = (folder ?? "").trim();
  if (["", "/", "root"].includes(wanted.toLowerCase())) return null;
  const byId = store.get(wanted);
  if (byId?.type === FOLDER_TYPE && (!space || byId.space === space)) return byId.id;
  if (wanted.includes("/")) return folderAtPath(store, wanted, space).id;

  const [titled, ...others] = store.list({ type: FOLDER_TYPE, title: wanted, space });
  if (!titled) {
    throw new PluginError(`no folder titled "${wanted}". ${folderHint(store, wanted, space)}`);
  }
  if (others.length) {
    const ids = idsOf([titled, ...others]);
    throw new PluginError(`multiple folders titled "${wanted}" — use id or path: ${ids}`);
  }
  return titled.id;
}

function folderAtPath(store: SyncableStore, path: string, space?: string): Document {
  const segments = path
    .split("/")
    .map((segment) => segment.trim())
    .filter(Boolean);
  const folders = store.list({ type: FOLDER_TYPE, space });
  const parentOf = parentsIn(store);

  let level: Document | undefined;
  for (const segment of segments) {
    const found = folders.filter(
      (folder) =>
        parentOf(folder) === level?.id && folder.title.toLowerCase() === segment.toLowerCase(),
    );
    if (found.length > 1) {
      throw new PluginError(
        `multiple folders titled "${segment}" under the same parent — use id: ${idsOf(found)}`,
      );
    }
    if (!found[0]) {
      const hint = folderHint(store, segment, space);
      throw new PluginError(`no folder path "${path}" (missing "${segment}"). ${hint}`);
    }
    level = found[0];
  }
  if (!level) throw new PluginError(`no folder "${path}"`);
  return level;
}

function folderHint(store: SyncableStore, wanted: string, space?: string): string {
  const folders = insteadOf(wanted, store.list({ type: FOLDER_TYPE, space }));
  return `${folders} folder_create makes a new one; without a folder, leave it out.`;
}

function idsOf(documents: Document[]): string {
  return documents.map(({ id }) => id).join(", ");
}

function isInside(store: SyncableStore, folderId: string, ancestorId: string): boolean {
  const parentOf = parentsIn(store);
  let current: string | undefined = folderId;
  while (current !== undefined && current !== ancestorId) {
    const folder = store.get(current);
    current = folder && parentOf(folder);
  }
  return current !== undefined;
}

function validateParentFolder(store: SyncableStore, parentId: ParentId, space: string): void {
  if (!parentId) return;
  const parent = store.get(parentId);
  if (parent?.type !== FOLDER_TYPE) {
    throw new PluginError("destination folder no longer exists");
  }
  if (parent.space !== space) {
    throw new PluginError("cannot move notes or folders between spaces");
  }
}

/** Creates a note or folder as the last one in its folder, in that folder's space. */
export function createNestedDocument(
  store: SyncableStore,
  input: DocumentInput,
  parentId: string | null,
): Document {
  if (input.type !== NOTE_TYPE && input.type !== FOLDER_TYPE) {
    throw new PluginError("nested documents must be notes or folders");
  }
  const parentSpace = parentId ? store.get(parentId)?.space : undefined;
  const space = input.space || parentSpace || "personal";
  validateParentFolder(store, parentId, space);
  const sortKey = appendSortKey(store, parentId, space);
  const data = withNest(input.data, { parentId: parentId || null, sortKey });
  return store.create({ ...input, space, data });
}

/** Moves a note or folder. Without a sort key it becomes the last one in its new folder. */
export function moveNestedDocument(
  store: SyncableStore,
  id: string,
  parentId: string | null,
  sortKey?: string,
): Document {
  const document = store.get(id);
  if (document?.type !== NOTE_TYPE && document?.type !== FOLDER_TYPE) {
    throw new PluginError(`no note or folder with id ${id}`);
  }
  validateParentFolder(store, parentId, document.space);
  if (document.type === FOLDER_TYPE && parentId) {
    if (parentId === id) throw new PluginError("cannot move a folder into itself");
    if (isInside(store, parentId, id)) {
      throw new PluginError("cannot move a folder into one of its descendants");
    }
  }
  return nest(store, document, parentId, sortKey ?? appendSortKey(store, parentId, document.space));
}

/**
 * The folder's contents move up to where it was, in their order, after what is there. With `toTop`,
 * they go to the top level.
 */
export function deleteFolderPreservingChildren(
  store: SyncableStore,
  id: string,
  toTop = false,
): { deleted: string; title: string; reparentedTo: string | null } {
  const folder = store.get(id);
  if (folder?.type !== FOLDER_TYPE) throw new PluginError(`no folder with id ${id}`);
  const destination = toTop ? null : (parentsIn(store)(folder) ?? null);

  let sortKey = appendSortKey(store, destination, folder.space);
  for (const child of childrenOf(store, id, folder.space).sort(compareSiblings)) {
    nest(store, child, destination, sortKey);
    sortKey = keyAfter(sortKey);
  }
  store.delete(id);
  return { deleted: id, title: folder.title, reparentedTo: destination };
}

function nest(
  store: SyncableStore,
  document: Document,
  parentId: string | null,
  sortKey: string,
): Document {
  // A key that the document has never had. Otherwise, if it goes back to an earlier place while the user
  // is signed out, sync would take that for an old version, and undo it.
  const newKey = `${sortKey}0${randomBytes(4).toString("hex")}`;
  const data = withNest(document.data, { parentId: parentId || null, sortKey: newKey });
  return store.update(document.id, { data, updatedAt: document.updatedAt });
}
