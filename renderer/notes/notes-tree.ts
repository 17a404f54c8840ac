// The notebook as a tree: the rows to draw, and the sort keys for an item that is moved.

import type { DocumentHead } from "../../shared/documents.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import {
  compareSiblings,
  FOLDER_TYPE,
  parentIdOf,
  sortKeyOf,
  shownParent,
  withNest,
} from "../../shared/notes-order.ts";
import { keyBetween } from "../../shared/sort-keys.ts";

export type NotesTreeNode =
  | { kind: "note"; doc: DocumentHead }
  | { kind: "folder"; doc: DocumentHead; children: NotesTreeNode[]; noteCount: number };

/** The documents, each with the folder in which it is shown as its parent. */
export function asShown(docs: readonly DocumentHead[]): DocumentHead[] {
  const folders = new Map(
    docs.filter(({ type }) => type === FOLDER_TYPE).map((folder) => [folder.id, folder]),
  );
  return docs.map((doc) => {
    const parentId = shownParent(doc, (id) => folders.get(id));
    if (parentId === parentIdOf(doc)) return doc;
    return { ...doc, data: withNest(doc.data, { parentId: null }) };
  });
}

export function buildNotesTree(
  notes: readonly DocumentHead[],
  folders: readonly DocumentHead[],
): NotesTreeNode[] {
  const children = Map.groupBy(asShown([...notes, ...folders]), parentIdOf);

  const nodesUnder = (parent: string | undefined): NotesTreeNode[] =>
    (children.get(parent) ?? []).sort(compareSiblings).map((doc) => {
      if (doc.type !== FOLDER_TYPE) return { kind: "note", doc };
      const inside = nodesUnder(doc.id);
      return { kind: "folder", doc, children: inside, noteCount: countNotes(inside) };
    });
  return nodesUnder(undefined);
}

/** A row of the tree. For an open folder without content, there is a row that says so. */
export interface TreeLine {
  kind: "note" | "folder" | "empty";
  doc: DocumentHead;
  level: number;
  noteCount: number;
}

export function treeLines(
  nodes: readonly NotesTreeNode[],
  collapsed: ReadonlySet<string>,
  level = 0,
  lines: TreeLine[] = [],
): TreeLine[] {
  for (const node of nodes) {
    const { kind, doc } = node;
    lines.push({ kind, doc, level, noteCount: kind === "folder" ? node.noteCount : 0 });
    if (kind === "note" || collapsed.has(doc.id)) continue;
    if (node.children.length) treeLines(node.children, collapsed, level + 1, lines);
    else lines.push({ kind: "empty", doc, level: level + 1, noteCount: 0 });
  }
  return lines;
}

function countNotes(nodes: NotesTreeNode[]): number {
  return nodes.reduce((sum, node) => sum + (node.kind === "note" ? 1 : node.noteCount), 0);
}

/** Whether the folder is the ancestor itself, is inside it, or is in a circle of folders. */
export function isUnderFolder(
  folderId: string | undefined,
  ancestorId: string,
  folders: ReadonlyMap<string, DocumentHead>,
): boolean {
  const visited = new Set<string>();
  for (let id = folderId; id !== undefined;) {
    if (id === ancestorId || visited.has(id)) return true;
    visited.add(id);
    const folder = folders.get(id);
    id = folder && parentIdOf(folder);
  }
  return false;
}

/** The new sort keys when an item moves before another one or to the end. Equal keys change too. */
export function sortKeysBefore(
  siblings: readonly DocumentHead[],
  movingId: string,
  beforeId?: string,
): [id: string, key: string][] {
  const others = siblings.filter(({ id }) => id !== movingId).sort(compareSiblings);
  const found = others.findIndex(({ id }) => id === beforeId);
  const place = found < 0 ? others.length : found;
  const previous = others.slice(0, place).findLast(sortKeyOf);
  let key = previous && sortKeyOf(previous);
  const after = others.slice(place);
  const next = after.find((other) => !key || sortKeyOf(other) !== key);
  const same = next ? after.slice(0, after.indexOf(next)) : after;
  return [movingId, ...same.map(({ id }) => id)].map((id) => {
    key = keyBetween(key, next && sortKeyOf(next));
    return [id, key];
  });
}

const DRAG_TYPE = "application/x-assistant-note";

export interface NoteDragPayload {
  kind: "note" | "folder";
  id: string;
}

export function writeDrag(data: DataTransfer, payload: NoteDragPayload): void {
  data.setData(DRAG_TYPE, JSON.stringify(payload));
  data.effectAllowed = "move";
}

/** Undefined if what was dragged doesn't come from a notebook. */
export function parseDrag(data: Pick<DataTransfer, "getData">): NoteDragPayload | undefined {
  const { kind, id } = recordOf(parseJson(data.getData(DRAG_TYPE)));
  const isItem = (kind === "note" || kind === "folder") && typeof id === "string";
  return isItem ? { kind, id } : undefined;
}
