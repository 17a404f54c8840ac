// The assistant's tools for notes, which are markdown texts in nested folders.

import type { Document, DocumentPatch } from "../../shared/documents.ts";
import {
  compareSiblings,
  FOLDER_TYPE,
  NOTE_TYPE,
  parentIdOf,
  pathOf,
} from "../../shared/notes-order.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";
import type { UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import {
  filledText,
  limitOf,
  partOf,
  referenceOf,
  tagOf,
  tagsOf,
  textOf,
  type DocumentReference,
  type ToolArguments,
} from "../tools/arguments.ts";
import { askBeforeLoss, checkWhoseIsMeant, lossOfDocument } from "../tools/loss.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import type { PluginContext } from "../tools/plugin-host.ts";
import {
  createCommonFields,
  createCommonProps,
  definePlugin,
  docRefProps,
  firstRows,
  resolveDoc,
  summarize,
  withChange,
} from "../tools/define-plugin.ts";
import { listProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";
import { newestWidget } from "../tools/newest-widget.ts";
import { picturesLeftOut, withNamedPictures, withPictureNames } from "./note-pictures.ts";
import {
  createNestedDocument,
  deleteFolderPreservingChildren,
  moveNestedDocument,
  parentsIn,
  resolveFolderRef,
} from "./notes-tree.ts";

/**
 * Goes with the text in note_delete's answer to a chat.
 */
const DELETED = "Its text stands in this chat only: here you can create the note again.";
const PICTURES_STAY =
  "Those you left out stay, at the end of the note. Only the user can remove one, in the note itself.";

/**
 * Shared by notes and folders, since both lie in the same tree and are ordered among their
 * siblings in the same way.
 */
const nestDataSchema = objectProp([], {
  parentId: textProp("Parent folder id; omit for root"),
  sortKey: textProp("Fractional index within the parent"),
});

const folderProp = {
  folder: textProp('Title, id or path ("House/Garden") of one that exists'),
};

/** Models leave the folder empty when they mean none; a script with "" means the top level. */
function folderOf(input: ToolArguments, { inChat }: ToolContext): string | undefined {
  // In a chat an empty folder thus becomes undefined: note_update leaves the note where it is and
  // note_list does not filter. From a script "" is passed on, and resolveFolderRef turns it into
  // the top level.
  return inChat ? filledText(input.folder) : textOf(input.folder);
}

/** The documents that lie directly in the folder. If none is given, all documents. */
function inFolder(
  store: PluginContext["store"],
  documents: Document[],
  folder: string | undefined,
  space: string | undefined,
): Document[] {
  // Compared with undefined and not just for being empty, because "" is a valid reference to the
  // top level.
  if (folder === undefined) return documents;
  // resolveFolderRef gives null for the top level but parentOf gives undefined. Without this
  // conversion nothing there would ever match.
  const parentId = resolveFolderRef(store, folder, space) ?? undefined;
  // Made once, outside the filter, because it lists all folders of the store.
  const parentOf = parentsIn(store);
  return documents.filter((document) => parentOf(document) === parentId);
}

/**
 * What the tools answer with in place of the whole note. The text is not in it; note_delete adds
 * it separately.
 */
function noteSummary(note: Document) {
  return summarize(note, { folder: parentIdOf(note) });
}

/** Finds a note by id or title, or by the path under which a message names the open note. */
function findNote(store: PluginContext["store"], reference: DocumentReference): Document {
  const { id, title = "" } = reference;
  const path = title.toLowerCase();
  // A title may contain a slash itself, so a note with exactly this title comes first. The path is
  // only tried when there is none and no id was given.
  if (!id && path.includes("/") && !store.list({ type: NOTE_TYPE, title }).length) {
    // Whole paths are compared rather than split, as "Eng/Costs 24/25" would otherwise lead to a
    // note called "25". The comparison of endings comes first, so that paths are only worked out
    // for the few notes whose title fits.
    const [note, ...others] = store
      .list({ type: NOTE_TYPE })
      .filter(({ title }) => path.endsWith(`/${title.toLowerCase()}`))
      .filter((found) => pathOf(store, found).toLowerCase() === path);
    // Two notes can share a path. Then neither is picked here, and resolveDoc deals with the
    // reference.
    if (note && !others.length) return note;
  }
  return resolveDoc(store, NOTE_TYPE, reference, "note");
}

/** The notes in which a picture named by the model may be, the likeliest first. */
function* bodiesOf(store: PluginContext["store"], ...first: string[]): Generator<string> {
  // As a generator it does not list the notes until the caller has gone past the first texts.
  yield* first;
  for (const note of store.list({ type: NOTE_TYPE })) yield note.body;
}

const ROW = /^\s*\|/;
/**
 * The blank after the mark is required: "- map" and "2) map" are items, "-5" and "---" are not.
 */
const ITEM = /^\s*([-*+]|\d+[.)])\s/;
/** A table begins with a row and a line of dashes below it. */
const TABLE = /^\s*\|.*\n[\s:|-]*-/;

/** Adds text at the end. A row is added to the last table with as many columns instead. */
function withAppended(text: string, append: string): string {
  // Models often begin with empty lines.
  const more = append.replace(/^\s*\n/, "");
  // Without the blank end, the last line is the last one with text, which the check for a list
  // below relies on. An empty text still gives one line, "".
  const lines = text.trimEnd().split("\n");
  // Counts the pieces between bars in the first line only, so several rows can be added at once.
  // "| 95 | 30 | 0 |" gives 5, counting the empty pieces at both ends.
  const cellsIn = (row: string) => row.split("\n", 1)[0]!.split("|").length;
  const isLikeIt = (line: string) => ROW.test(line) && cellsIn(line) === cellsIn(more);
  // There may be other text below the table.
  const row = ROW.test(more) && !TABLE.test(more) ? lines.findLastIndex(isLikeIt) : -1;
  // Placed right below the last row of equal width, so it ends that table even if other text or a
  // wider table follows.
  if (row >= 0) return lines.toSpliced(row + 1, 0, more).join("\n");
  // An item after an item gets a single line break, as an empty line would loosen or split the
  // list. Anything else starts a new paragraph.
  const goesOn = ITEM.test(lines.at(-1)!) && ITEM.test(more);
  // The trim also removes the empty lines at the front when the note had no text before.
  return `${lines.join("\n")}${goesOn ? "\n" : "\n\n"}${more}`.trim();
}

function folderSummary(folder: Document) {
  return summarize(folder, { parentId: parentIdOf(folder) });
}

/**
 * Used for creating and renaming. It throws on a blank title before the store is written to.
 */
function folderTitle(value: unknown): string {
  const title = filledText(value);
  if (title === undefined) throw new PluginError("folder title must be non-empty");
  return title;
}

/**
 * The cards stand in order of the last edit. As a move keeps updatedAt, filing a note does not
 * bring it to the front.
 */
const notesView: UiView = {
  id: "notes",
  docType: NOTE_TYPE,
  label: "Notes",
  icon: "📝",
  accent: "blue",
  widget: newestWidget(NOTE_TYPE, "Notes", "{tags|tags}"),
  view: {
    components: [
      {
        kind: "cards",
        source: { docType: NOTE_TYPE, orderBy: "updatedAt", direction: "desc" },
        cardSubtitle: "{tags|tags}",
        cardBody: "$body",
        onPress: "edit",
      },
    ],
  },
  form: {
    fields: [{ key: "title", label: "Title", input: "text", target: "title", required: true }],
    body: true,
  },
};

/**
 * Each tool first turns its arguments into a document and a folder id, then leaves changes of
 * place to the functions of the tree, which check the space and refuse loops. Changes of text also
 * pass through the store's memory of what a conversation has read, which ties note_create,
 * note_get and note_update together.
 */
export const notesPlugin = definePlugin(
  {
    id: "notes",
    name: "Notes",
    version: "0.2.0",
    description: "Markdown notes with tags, wiki links, and nested folders",
  },
  [
    {
      type: NOTE_TYPE,
      description: "A markdown note; body may contain [[wiki links]] to other documents.",
      dataSchema: nestDataSchema,
    },
    {
      type: FOLDER_TYPE,
      description: "A notebook folder; nest notes/folders via data.parentId.",
      dataSchema: nestDataSchema,
    },
  ],
  [
    {
      name: "note_create",
      description:
        "Keep information to read later, as markdown: a recipe, a number, an idea. Something to do is a todo_add, things to tick off a list_create. [[Title]] links to another note; a ```mermaid fence shows as a diagram.",
      properties: {
        title: textProp(),
        body: textProp(),
        ...folderProp,
        ...createCommonProps,
      },
      required: ["title"],
      mayLose: true,
      run(input, { store }, call) {
        const common = createCommonFields(input);
        // A missing folder and an empty one both mean the top level here, so folderOf is not
        // needed.
        const parentId = resolveFolderRef(store, textOf(input.folder), common.space);
        const title = filledText(input.title);
        if (!title) throw new PluginError("a note needs a title");
        const text = textOf(input.body);
        // The model may name a picture that it saw in any note, so all of them are searched. An
        // empty or missing text is passed on as it is.
        const body = text && withNamedPictures(text, bodiesOf(store));
        // Only notes in the same folder count, so "Plan" may exist once in each. The missing
        // parent becomes null to match what resolveFolderRef returns.
        const same = store
          .list({ type: NOTE_TYPE, title })
          .find((note) => (parentIdOf(note) ?? null) === parentId);
        // Two notes would contradict each other. Only a script may really want them.
        if (same && call.inChat) {
          throw new PluginError(
            `there is a note "${title}" already (id ${same.id}): add to it with note_update, or give this one another title`,
          );
        }
        // If no space was given, createNestedDocument takes the folder's, or "personal" at the top
        // level.
        const draft = { type: NOTE_TYPE, title, body, ...common };
        const note = createNestedDocument(store, draft, parentId);
        // The model knows what it has just written, so a later note_update can merge against it
        // without a note_get.
        store.rememberRead(call.taskId, note.id, note.body);
        return noteSummary(note);
      },
    },
    {
      name: "note_get",
      description: "Read a whole note.",
      properties: docRefProps,
      run(input, { store }, call) {
        const { taskId, inChat } = call;
        const note = findNote(store, partOf(input, call));
        // Remembers the text with its real pictures, not the short names shown to the model.
        // note_update also restores the pictures before it merges, so both texts have the same
        // form.
        store.rememberRead(taskId, note.id, note.body);
        // Scripts get the real pictures; only a model needs the short names.
        const body = inChat ? withPictureNames(note.body) : note.body;
        return { ...note, body, folder: parentIdOf(note) ?? null, links: store.links(note.id) };
      },
    },
    {
      name: "note_update",
      description:
        "Change a note. To add something use append; to change its text, read it whole first.",
      properties: {
        ...docRefProps,
        new_title: textProp(),
        body: textProp("The complete new text"),
        append: textProp("Added at the end; the rest stays"),
        tags: listProp(textProp(), "All tags it shall have"),
        ...folderProp,
      },
      mayLose: true,
      run(input, context, call) {
        const { store } = context;
        const { taskId, inChat } = call;
        const note = findNote(store, textOf(input.body) ? referenceOf(input) : partOf(input, call));
        if (!input.id) checkWhoseIsMeant(note, context, call);
        // The text as this conversation last knew it, or undefined if it has not read the note. It
        // is the common base for the merge below.
        const read = store.readBody(taskId, note.id, textOf(input.body) || undefined);
        // Pictures are looked for in the note first, then in the text read earlier, since the user
        // may have removed one from the note meanwhile.
        const [body, append] = [textOf(input.body), textOf(input.append)].map(
          (text) => text && withNamedPictures(text, bodiesOf(store, note.body, read ?? "")),
        );
        // A title or tags left undefined stay as they are.
        const patch: DocumentPatch = {
          title: filledText(input.new_title),
          body,
          tags: tagsOf(input.tags),
        };
        // Models fill in every argument, so an empty body beside `append` means nothing.
        if (append !== undefined && !patch.body) delete patch.body;
        const appendTo = (text: string) => (append ? withAppended(text, append) : text);
        // The note as the model believes it to be. If it read "one", the user added "two" and it
        // now appends "three", this is "one, three" while the store gets "one, two, three".
        const written = appendTo(patch.body ?? read ?? note.body);
        // Nothing is merged if the note was not read: then all of it is to be replaced.
        if (read !== undefined && patch.body !== undefined) {
          // Compares both the stored text and the new one with what was read. What the user added
          // since then is kept, though the model's text lacks it.
          patch.body = mergeKeepingAll(read, note.body, patch.body);
        }
        // Worked out before the append is added, because that sets patch.body too. Later, a mere
        // append to an unread note would look like a replaced text.
        const isUnseen = inChat && patch.body !== undefined && read === undefined;
        // Added after the merge, so that it goes to the end, or into the table, of the merged
        // text. Without a new body it joins the current text, with the user's latest changes.
        if (append) patch.body = appendTo(patch.body ?? note.body);
        // A model can put back words that it has left out by mistake, but not a picture.
        const kept = inChat ? picturesLeftOut(note.body, patch.body ?? note.body) : [];
        if (kept.length) patch.body = [patch.body, ...kept].join("\n\n");

        let updated = store.update(note.id, patch);
        const folder = folderOf(input, call);
        if (folder !== undefined) {
          const parentId = resolveFolderRef(store, folder, note.space);
          // The move reads the note from the store again, so its result also has the new title and
          // text from the update above.
          updated = moveNestedDocument(store, note.id, parentId);
        }
        // Remembers the model's version and not the merged one. Otherwise the user's additions,
        // which the model has not seen, would count as left out by it next time. The kept pictures
        // are included because the answer mentions them.
        store.rememberRead(taskId, note.id, [written, ...kept].join("\n\n"), read);
        // The spreads add nothing when their condition is false, empty or 0. The old text is only
        // handed back when a chat replaced it unread, as it would otherwise be gone without the
        // model ever having seen it.
        return {
          ...withChange(noteSummary(note), noteSummary(updated)),
          // A text that was read already stands in the conversation.
          ...(isUnseen && note.body && { text_before: withPictureNames(note.body) }),
          ...(kept.length && { pictures: PICTURES_STAY }),
        };
      },
    },
    {
      name: "note_list",
      description: "List notes, last edited first.",
      properties: {
        tag: textProp(),
        space: textProp(),
        ...folderProp,
        limit: numberProp("Default 20"),
      },
      run(input, { store }, call) {
        const space = filledText(input.space);
        const all = store.list({ type: NOTE_TYPE, tag: tagOf(input.tag), space });
        // Filtering by folder comes before the cut to the limit, so 20 rows means 20 from that
        // folder. The space also narrows which folder a title can refer to.
        const notes = inFolder(store, all, folderOf(input, call), space);
        const { rows, more } = firstRows(notes, limitOf(input.limit, 20));
        return { notes: rows.map(noteSummary), ...more };
      },
    },
    {
      name: "note_delete",
      description: "Delete a note by id or title.",
      properties: docRefProps,
      mayLose: true,
      run(input, { store }, call) {
        const note = findNote(store, referenceOf(input));
        const text = withPictureNames(note.body);
        // Must come before the deletion, so that a refusal leaves the note in place. A note
        // without text has nothing to lose and is deleted at once.
        if (text) askBeforeLoss(call, lossOfDocument(note));
        store.delete(note.id);
        // A script gets the text with its real pictures, a chat the short names and a hint that
        // the note can be created again.
        const kept = call.inChat ? { body: text, note: DELETED } : { body: note.body };
        return { deleted: note.id, ...noteSummary(note), ...kept };
      },
    },
    {
      name: "note_move",
      description:
        'Move a note into a folder (id, title, or slash-path) or to the notebook root (folder empty / "root").',
      properties: { ...docRefProps, ...folderProp },
      required: ["folder"],
      mayLose: true,
      run(input, { store }, call) {
        const note = findNote(store, partOf(input, call));
        // The title is looked up in the note's own space, because a move to a folder of another
        // space is refused.
        const parentId = resolveFolderRef(store, textOf(input.folder), note.space);
        const moved = moveNestedDocument(store, note.id, parentId);
        // `note` was fetched before the move, so the two summaries show the old and the new
        // folder.
        return withChange(noteSummary(note), noteSummary(moved));
      },
    },
    {
      name: "folder_create",
      description: "Make a folder for notes.",
      properties: {
        title: textProp(),
        parent: textProp("The folder around it"),
        ...createCommonProps,
      },
      required: ["title"],
      mayLose: true,
      run(input, { store }) {
        const title = folderTitle(input.title);
        const common = createCommonFields(input);
        // Without a space the parent is searched for in all spaces, and the new folder then takes
        // over the parent's.
        const parentId = resolveFolderRef(store, textOf(input.parent), common.space);
        return folderSummary(
          createNestedDocument(store, { type: FOLDER_TYPE, title, ...common }, parentId),
        );
      },
    },
    {
      name: "folder_list",
      description: "List notebook folders (flat), optionally under a parent.",
      properties: {
        parent: textProp(
          'Parent folder id/title/path; omit for all; empty/"root" for top-level only',
        ),
        space: textProp("Space to list folders from"),
      },
      run(input, { store }) {
        const space = textOf(input.space) || undefined;
        const all = store.list({ type: FOLDER_TYPE, space });
        // Unlike in note_list, "" keeps its meaning in a chat too: it asks for the top level, and
        // only a missing parent lists all folders.
        const folders = inFolder(store, all, textOf(input.parent), space);
        return { folders: folders.sort(compareSiblings).map(folderSummary) };
      },
    },
    {
      name: "folder_rename",
      description: "Rename a folder by id or title.",
      properties: { ...docRefProps, new_title: textProp() },
      required: ["new_title"],
      mayLose: true,
      run(input, { store }) {
        const folder = resolveDoc(store, FOLDER_TYPE, referenceOf(input), "folder");
        // The contents refer to their folder by id, so none of them has to change. Paths that
        // contain the old title no longer lead here.
        const renamed = store.update(folder.id, { title: folderTitle(input.new_title) });
        return { ...folderSummary(renamed), was: { title: folder.title } };
      },
    },
    {
      name: "folder_delete",
      description:
        "Delete a folder by id or title. Child notes and subfolders are reparented to the deleted folder's parent (or root) — contents are not deleted.",
      properties: docRefProps,
      mayLose: true,
      run(input, { store }, call) {
        const folder = resolveDoc(store, FOLDER_TYPE, referenceOf(input), "folder");
        const deed = `Delete the folder “${folder.title}”, but nothing that is in it`;
        // The deed is set after the spread so that it wins over one from lossOfDocument: the
        // question must say that the contents stay.
        askBeforeLoss(call, { ...lossOfDocument(folder), deed });
        // Without `toTop` the contents go to the folder around the deleted one, or to the top
        // level if there is none.
        return deleteFolderPreservingChildren(store, folder.id);
      },
    },
    {
      name: "folder_move",
      description:
        "Move a folder under another folder (or to root). Rejects cycles (cannot move into itself or a descendant).",
      properties: {
        ...docRefProps,
        parent: textProp('New parent id/title/path, or empty/"root" for top-level'),
      },
      required: ["parent"],
      mayLose: true,
      run(input, { store }) {
        const folder = resolveDoc(store, FOLDER_TYPE, referenceOf(input), "folder");
        const parentId = resolveFolderRef(store, textOf(input.parent), folder.space);
        // Loops are refused in there, before anything is written: for Eng into Eng/Meetings it
        // walks up from Meetings, meets Eng and throws.
        const moved = moveNestedDocument(store, folder.id, parentId);
        return withChange(folderSummary(folder), folderSummary(moved));
      },
    },
  ],
  { views: [notesView] },
);
