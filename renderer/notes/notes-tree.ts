// The notebook as a tree, and where a moved item lands in it. The folders may come from
// several devices, so a parent can be missing, and folders can end up inside each other:
// whatever has no way to the root is shown at the root.

import type { DocumentHead } from "../../shared/documents.ts";
import { compareSiblings, parentIdOf, sortKeyOf } from "../../shared/notes-order.ts";
import { keyAfter, keyBetween } from "../../shared/sort-keys.ts";

export type NotesTreeNode =
  | { kind: "note"; doc: DocumentHead }
  | { kind: "folder"; doc: DocumentHead; children: NotesTreeNode[]; noteCount: number };

export function buildNotesTree(
  notes: readonly DocumentHead[],
  folders: readonly DocumentHead[],
): NotesTreeNode[] {
  const byId = new Map(folders.map((folder) => [folder.id, folder]));
  const rooted = rootedFolders(byId);
  const children = new Map<string | undefined, DocumentHead[]>();
  for (const doc of [...notes, ...folders]) {
    const wanted = parentIdOf(doc);
    const parent = wanted !== undefined && rooted.has(wanted) ? wanted : undefined;
    const siblings = children.get(parent);
    if (siblings) siblings.push(doc);
    else children.set(parent, [doc]);
  }

  const nodesUnder = (parent: string | undefined): NotesTreeNode[] =>
    (children.get(parent) ?? []).sort(compareSiblings).map((doc) => {
      if (!byId.has(doc.id)) return { kind: "note", doc };
      const inside = nodesUnder(doc.id);
      return { kind: "folder", doc, children: inside, noteCount: countNotes(inside) };
    });
  return nodesUnder(undefined);
}

/** A line of the tree as it is drawn; an open folder without anything in it says so. */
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

/** The folders that have a way to the root. */
function rootedFolders(folders: ReadonlyMap<string, DocumentHead>): ReadonlySet<string> {
  const rooted = new Set<string>();
  for (const start of folders.keys()) {
    const path = new Set<string>();
    let id: string | undefined = start;
    while (id !== undefined && !rooted.has(id) && !path.has(id) && folders.has(id)) {
      path.add(id);
      id = parentIdOf(folders.get(id)!);
    }
    if (id === undefined || rooted.has(id)) for (const each of path) rooted.add(each);
  }
  return rooted;
}

function countNotes(nodes: NotesTreeNode[]): number {
  return nodes.reduce((sum, node) => sum + (node.kind === "note" ? 1 : node.noteCount), 0);
}

/** Whether the folder is the other one or lies in it; a cycle counts as inside. */
export function isUnderFolder(
  folderId: string | undefined,
  ancestorId: string,
  folders: ReadonlyMap<string, DocumentHead>,
): boolean {
  const met = new Set<string>();
  for (let id = folderId; id !== undefined;) {
    if (id === ancestorId || met.has(id)) return true;
    met.add(id);
    const folder = folders.get(id);
    id = folder && parentIdOf(folder);
  }
  return false;
}

/** The sort key that puts an item before a sibling, or last without one. */
export function sortKeyBefore(
  siblings: readonly DocumentHead[],
  movingId: string,
  beforeId?: string,
): string {
  const others = siblings.filter(({ id }) => id !== movingId).sort(compareSiblings);
  const index = others.findIndex(({ id }) => id === beforeId);
  const target = others[index];
  if (!target) {
    const lastKeyed = others.findLast(sortKeyOf);
    return keyAfter(lastKeyed && sortKeyOf(lastKeyed));
  }
  const previous = others[index - 1];
  return keyBetween(previous && sortKeyOf(previous), sortKeyOf(target));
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

/** Undefined for anything that was not dragged from a notebook. */
export function parseDrag(data: Pick<DataTransfer, "getData">): NoteDragPayload | undefined {
  try {
    const payload = JSON.parse(data.getData(DRAG_TYPE)) as Partial<NoteDragPayload> | null;
    const { kind, id } = payload ?? {};
    if ((kind === "note" || kind === "folder") && typeof id === "string") return { kind, id };
  } catch {
    // Foreign data.
  }
  return undefined;
}
