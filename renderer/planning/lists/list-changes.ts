import type { DocumentData } from "../../../shared/documents.ts";
import { itemsOf, LIST_TYPE, type ListData, type ListItem } from "../../../shared/lists.ts";
import { changeData, changeDocument } from "../../lib/document-changes.ts";
import { forEveryone } from "../../lib/for-everyone.ts";
import { undoFor } from "../../lib/undo.ts";
import { addItem, type ItemEdit } from "./item-edits.ts";
import { bottomOrder, copyName, named, orderOf, tidyLines, type ListDoc } from "./lists.ts";

const listsUndo = undoFor("list");

type Data = Partial<ListData>;

export interface ItemChange {
  edit: ItemEdit;
  /** A description of the change; it gets the items from before. */
  label: (before: readonly ListItem[]) => string;
  /** Set if the change deletes one item ("it") or several ("them"). */
  deletes?: "it" | "them";
}

export const adding = (text: string): ItemChange => ({
  edit: addItem(text),
  label: () => `Added ${named(tidyLines(text))}`,
});

/** Changes the items and returns the stored list; undefined if there was nothing to change. */
export const changeItems = listsUndo.action(
  async (list: ListDoc, { edit, label, deletes }: ItemChange): Promise<ListDoc | undefined> => {
    let before: ListItem[] = [];
    const whose = deletes ? forEveryone(list.id, deletes) : "";
    const change = await changeData<Data>(
      list.id,
      (data) => {
        before = itemsOf(data);
        const items = edit(before);
        return items && { ...data, items };
      },
      list,
    );
    if (!change) return undefined;
    listsUndo.pushSteps(`${label(before)}${await whose}`, [change.step]);
    return change.doc;
  },
);

/** A new list, as it is shown until it is stored. Undefined if the name is empty. */
export function newList(lists: readonly ListDoc[], text: string): ListDoc | undefined {
  const title = tidyLines(text);
  if (!title) return undefined;
  const now = new Date().toISOString();
  return {
    ...{ id: crypto.randomUUID(), type: LIST_TYPE, title, body: "", tags: [], space: "" },
    ...{ data: atBottom({ items: [] }, lists), createdAt: now, updatedAt: now },
  };
}

export async function storeNewList({ id, title, data }: ListDoc): Promise<void> {
  undoableList(await assistant.docsCreate({ id, type: LIST_TYPE, title, data }), "Created", title);
}

export async function duplicateList(lists: readonly ListDoc[], list: ListDoc): Promise<ListDoc> {
  const { share: _, ...data } = list.data;
  const copy = await assistant.docsCreate({
    type: LIST_TYPE,
    title: copyName(list.title),
    body: list.body,
    tags: list.tags,
    data: atBottom(data, lists),
  });
  return undoableList(copy, "Duplicated", list.title);
}

function atBottom(data: Data, lists: readonly ListDoc[]): DocumentData {
  const order = bottomOrder(lists);
  return order === undefined ? data : { ...data, order };
}

/** Returns the list that was just stored, and lets the user take that back. */
function undoableList(doc: object, verb: string, title: string): ListDoc {
  const list = doc as ListDoc;
  listsUndo.push({
    label: `${verb} ${named(title)}`,
    async revert() {
      const [now] = await assistant.docsList({ ids: [list.id] });
      const made = new Set(itemsOf(list.data).map(({ text }) => text));
      // Items that the assistant or somebody else has added would be lost for good.
      const isFilled = now && itemsOf(now.data).some(({ text }) => !made.has(text));
      return !isFilled && assistant.docsDelete(list.id);
    },
  });
  return list;
}

export async function renameList({ id, title: before }: ListDoc, text: string): Promise<void> {
  const title = tidyLines(text);
  if (!title || title === before) return;
  const step = await changeDocument(id, () => ({ title }));
  listsUndo.pushSteps(`Renamed to ${named(title)}`, step ? [step] : []);
}

export const deleteList = listsUndo.action(async ({ id, title }: ListDoc): Promise<void> => {
  const [list] = await assistant.docsList({ ids: [id] });
  const whose = await forEveryone(id);
  if (!list || !(await assistant.docsDelete(id))) return;
  listsUndo.pushSteps(`Deleted ${named(title)}${whose}`, [{ before: list }]);
});

/** Lists that this account may only read don't change. */
export const reorderLists = listsUndo.action(
  async (
    ordered: readonly ListDoc[],
    from: number,
    to: number,
    isReadOnly: (list: ListDoc) => boolean,
  ): Promise<void> => {
    const moved = ordered[from];
    if (!moved || !ordered[to] || from === to) return;
    const next = ordered.toSpliced(from, 1).toSpliced(to, 0, moved);
    const results = await Promise.allSettled(
      next.flatMap((list, order) =>
        isReadOnly(list) || orderOf(list) === order
          ? []
          : changeData<Data>(list.id, (data) => ({ ...data, order })),
      ),
    );
    // If only a part of the changes failed, the others can be taken back.
    const steps = results.flatMap(
      (result) => (result.status === "fulfilled" && result.value?.step) || [],
    );
    listsUndo.pushSteps(`Reordered ${named(moved.title)}`, steps);
    const failed = results.find((result) => result.status === "rejected");
    if (failed) throw failed.reason;
  },
);
