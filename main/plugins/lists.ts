// The assistant's tools for checklists. They only change the items. The list's place, icon and
// sharing stay as they are.

import type { Document, SyncableStore } from "../../shared/documents.ts";
import { isRecord } from "../../shared/json.ts";
import { itemsOf, LIST_TYPE, type ListItem } from "../../shared/lists.ts";
import type { UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import { askBeforeLoss, checkWhoseIsMeant } from "../tools/loss.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import {
  filledText,
  isGiven,
  partOf,
  switchOf,
  textOf,
  textsOf,
  type ToolArguments,
} from "../tools/arguments.ts";
import { wordsOf } from "../tools/closest-titles.ts";
import {
  createCommonFields,
  createCommonProps,
  definePlugin,
  docRefProps,
  resolveDoc,
  summarize,
} from "../tools/define-plugin.ts";
import { flagProp, listProp, objectProp, textProp } from "../tools/value-schemas.ts";
import { newestWidget } from "../tools/newest-widget.ts";

/**
 * Both fields are required of each item, so whatever writes items has to set done as well, also
 * for an open one.
 */
const listDataSchema = objectProp(["items"], {
  items: listProp(objectProp(["text", "done"], { text: textProp(), done: flagProp() })),
});

/**
 * The title comes after the spread, so this description replaces one that docRefProps may bring
 * along.
 */
const listRefProps = {
  ...docRefProps,
  title: textProp("Its name"),
};

const itemProp = textProp("Its text, or a part that only it has");

/**
 * The view reads the items by path and field name ("data.items", "text", "done"), so a change to
 * the shape of the items has to be made here too. The form starts with an empty items array
 * because the schema requires that field.
 */
const listsView: UiView = {
  id: "lists",
  docType: LIST_TYPE,
  label: "Lists",
  icon: "📃",
  accent: "teal",
  widget: newestWidget(LIST_TYPE, "Lists", "{data.items|progress} done"),
  view: {
    components: [
      {
        kind: "list",
        source: { docType: LIST_TYPE, orderBy: "updatedAt", direction: "desc" },
        itemSummary: "{data.items|progress} done",
        onPress: "expand",
        expansion: {
          kind: "checklist",
          path: "data.items",
          textField: "text",
          doneField: "done",
          allowAdd: true,
        },
      },
    ],
  },
  form: {
    fields: [{ key: "title", label: "List name", input: "text", target: "title", required: true }],
    createDefaults: { items: [] },
  },
};

/**
 * An item without done counts as open, just as in placeOf.
 */
function countOpen(items: ListItem[]): number {
  return items.filter((item) => !item.done).length;
}

/**
 * The common answer of the tools that create, change or show one list. Items are rebuilt from text
 * and done, so other fields that an item may carry don't reach the model.
 */
function listView(list: Document) {
  const items = itemsOf(list.data);
  return summarize(list, {
    items: items.map(({ text, done }) => ({ text, done })),
    remaining: countOpen(items),
  });
}

/** The place of the item, or -1. Of several, one that is ticked (or open) as asked comes first. */
function placeOf(items: ListItem[], text: string, isTicked = false): number {
  const isIt = (item: ListItem) => item.text.toLowerCase() === text.toLowerCase();
  // The negations turn a missing done into a plain false before comparing. With a ticked "Milk" at
  // 0 and an open one at 1, isTicked = false gives 1 and true gives 0. If only the ticked one
  // exists, the fallback below still finds it.
  const meant = items.findIndex((item) => isIt(item) && !item.done === !isTicked);
  return meant >= 0 ? meant : items.findIndex(isIt);
}

/** "Oat" means "Oat milk", but "tea" doesn't mean "Steak". */
function isPartOf(text: string, itemText: string): boolean {
  const [wanted, words] = [wordsOf(text), wordsOf(itemText)];
  const isThere = (said: string) => words.some((word) => word.startsWith(said));
  // Every wanted word must begin some word of the item, in whatever order. The length check
  // matters because every() is true for an empty array: a text without words would otherwise match
  // all items.
  return wanted.length > 0 && wanted.every(isThere);
}

/** Finds the item with this text, or else the only one that it can be a part of. */
function findItem(items: ListItem[], text: string, listTitle: string, isTicked?: boolean): number {
  // An equal text settles it before parts are looked at. Otherwise "milk" could never mean "Milk"
  // on a list that also has "Oat milk".
  const exact = placeOf(items, text, isTicked);
  if (exact >= 0) return exact;

  // This collects places, not items, since the callers replace or cut out by index. Place 0 is a
  // valid result, hence the comparison with undefined below.
  const [found, ...more] = items.flatMap((item, at) => (isPartOf(text, item.text) ? [at] : []));
  if (found === undefined) {
    const there = items.map((item) => item.text).join(", ") || "nothing";
    throw new PluginError(`no item matching "${text}" in list "${listTitle}". There is: ${there}`);
  }
  // Guessing among several could change the wrong item, so the message lists the candidates and
  // the caller can ask again with more of the text.
  if (more.length) {
    const matching = [found, ...more].map((at) => items[at]?.text).join(", ");
    throw new PluginError(`"${text}" matches multiple items in "${listTitle}": ${matching}`);
  }
  return found;
}

/** The items that a call adds. Models also write them with "done", as a listing shows them. */
function newItemsOf(value: unknown): ListItem[] {
  if (!isGiven(value)) return [];
  // A single value is treated like an array of one, and plain entries are wrapped so that all have
  // the same shape.
  const entries = [value].flat().map((entry) => (isRecord(entry) ? entry : { text: entry }));
  // "Milk, Eggs" as one string would become a single item, so it is refused, while "Milk" alone is
  // fine. Commas inside an array's entries are allowed: ["Milk, 2 l"] is one item.
  const isRunTogether = typeof value === "string" && /[,\n]/.test(value);
  if (isRunTogether || entries.some(({ text }) => text === undefined)) {
    throw new PluginError('items must be a list with a text for each, like ["Milk","Eggs"]');
  }
  // Entries whose text turns out empty are dropped without an error, so the result can be shorter
  // than the input or empty. Only a real true ticks an item; the string "true" leaves it open.
  return entries.flatMap((entry) => {
    const text = filledText(entry.text);
    return text ? { text, done: "done" in entry && entry.done === true } : [];
  });
}

function requiredItem(value: unknown): string {
  const text = textOf(value);
  if (!text) throw new PluginError("provide the item's text");
  return text;
}

/** The list that a call means. If there is only one, models don't name it. */
function listOf(store: SyncableStore, input: ToolArguments, call: ToolContext): Document {
  // The only list is taken just in a chat, and just if neither id nor title is given. A wrong
  // title therefore never falls back to it but goes to resolveDoc, as do calls with no list or
  // several.
  const reference = partOf(input, call);
  const [only, ...others] = store.list({ type: LIST_TYPE });
  const isNamed = reference.id || reference.title;
  return call.inChat && !isNamed && only && others.length === 0
    ? only
    : resolveDoc(store, LIST_TYPE, reference, "list");
}

/**
 * The tools that change a list work alike: find it with listOf, build a new items array, then
 * write it once with the rest of list.data spread in. Without that spread, other fields in the
 * data would be lost. Everything that can refuse stands before the write, so a refused call leaves
 * the list as it was.
 */
export const listsPlugin = definePlugin(
  {
    id: "lists",
    name: "Lists",
    version: "0.1.0",
    description: "Named checklists with checkable items",
  },
  [
    {
      type: LIST_TYPE,
      description: "A checklist; data.items is an array of { text, done }.",
      dataSchema: listDataSchema,
    },
  ],
  [
    {
      name: "list_create",
      description:
        "Create a checklist of things: shopping, packing, guests. To add to one there is, use list_add. A single task is a todo_add.",
      properties: {
        title: textProp(),
        items: listProp(textProp()),
        ...createCommonProps,
      },
      required: ["title"],
      run(input, { store }) {
        const title = filledText(input.title);
        if (!title) throw new PluginError("a list needs a title");
        // The search names no space, so a title is taken across all of them. One hit is enough to
        // know.
        if (store.list({ type: LIST_TYPE, title, limit: 1 }).length) {
          throw new PluginError(`list "${title}" already exists: use list_add`);
        }
        // Unusable items throw here, before anything is created.
        const items = newItemsOf(input.items);
        const common = createCommonFields(input);
        return listView(store.create({ type: LIST_TYPE, title, data: { items }, ...common }));
      },
    },
    {
      name: "list_add",
      description: "Add items to a list, or with sort put it in their order.",
      properties: {
        ...listRefProps,
        items: listProp(textProp()),
        sort: flagProp(),
      },
      required: ["items"],
      mayLose: true,
      run(input, context, call) {
        const { store } = context;
        const list = listOf(store, input, call);
        // A list found by its title, or taken as the only one, is checked before its items are
        // touched. A call with an id skips this.
        if (!input.id) checkWhoseIsMeant(list, context, call);
        const added = newItemsOf(input.items);
        if (!added.length) throw new PluginError("provide the items to add");
        const before = itemsOf(list.data);
        if (switchOf(input.sort, false)) {
          // In this mode the texts only point at items already there, and their done is ignored. A
          // text that finds nothing, or several, refuses the whole call.
          const named = added.map(({ text }) => findItem(before, text, list.title));
          // What the call leaves out comes last, so nothing gets lost.
          const order = new Set([...named, ...before.keys()]);
          // A Set keeps the first position of each index. With four items and 3 and 1 named, it
          // turns 3, 1, 0, 1, 2, 3 into 3, 1, 0, 2, so each item appears once. All indexes come
          // from before, so none is out of range.
          const items = Array.from(order, (at) => before[at]!);
          return listView(store.update(list.id, { data: { ...list.data, items } }));
        }
        // The copy grows while before stays the base for lookups. Its indexes remain valid in the
        // copy because new items only go to the end.
        const items = [...before];
        for (const item of added) {
          const at = placeOf(before, item.text);
          if (at < 0) items.push(item);
          // An item that is already there is wanted again: last week's milk was bought.
          else items[at] = { ...before[at]!, done: item.done };
        }
        return listView(store.update(list.id, { data: { ...list.data, items } }));
      },
    },
    {
      name: "list_check",
      description: "Tick an item, or untick it.",
      properties: {
        ...listRefProps,
        item: itemProp,
        done: flagProp("false unticks it"),
      },
      required: ["item"],
      mayLose: true,
      run(input, { store }, call) {
        const list = listOf(store, input, call);
        const items = itemsOf(list.data);
        const done = switchOf(input.done, true);
        // Ticking looks for an open item first, unticking for a ticked one. This decides between
        // two items with the same text.
        const found = findItem(items, requiredItem(input.item), list.title, !done);
        // Only a tick that changes something is asked about; unticking and ticking again go
        // straight through.
        if (done && !items[found]!.done) {
          const title = items[found]!.text;
          const others = () => items.map(({ text }) => ({ title: text }));
          askBeforeLoss(call, { deed: `Tick “${title}” on “${list.title}”`, title, others });
        }
        const checked = items.map((item, at) => (at === found ? { text: item.text, done } : item));
        return listView(store.update(list.id, { data: { ...list.data, items: checked } }));
      },
    },
    {
      name: "list_remove",
      description: "Remove items.",
      properties: { ...listRefProps, item: listProp(textProp()) },
      required: ["item"],
      mayLose: true,
      run(input, { store }, call) {
        const list = listOf(store, input, call);
        // A copy, because splice changes the array it works on.
        const items = [...itemsOf(list.data)];
        // A missing item becomes one empty text, which requiredItem then refuses.
        const removed = (textsOf(input.item) ?? [""]).map((wanted) => {
          // Each item is cut out before the next text is looked up, so indexes fit the shortened
          // array and naming "eggs" twice removes two equal items. Nothing is stored until all
          // texts have been found.
          const [item] = items.splice(findItem(items, requiredItem(wanted), list.title), 1);
          askBeforeLoss(call, { deed: `Remove “${item!.text}” from “${list.title}”` });
          return item!.text;
        });
        const after = store.update(list.id, { data: { ...list.data, items } });
        return { removed: removed.join(", "), ...listView(after) };
      },
    },
    {
      name: "list_show",
      description: "Read a list.",
      properties: listRefProps,
      run(input, { store }, call) {
        return listView(listOf(store, input, call));
      },
    },
    {
      name: "list_list",
      description: "Name all lists.",
      properties: { space: textProp() },
      run(input, { store }) {
        // An empty space becomes undefined, so that it doesn't filter.
        const lists = store.list({ type: LIST_TYPE, space: textOf(input.space) || undefined });
        return {
          lists: lists.map((list) => {
            const items = itemsOf(list.data);
            // Only the counts are given here; the items themselves come from list_show.
            return summarize(list, { total: items.length, remaining: countOpen(items) });
          }),
        };
      },
    },
  ],
  { views: [listsView] },
);
