// The notes, and all actions in the notebook. Each action goes through the host, which enforces the
// rules, and the tree is then drawn from what is stored.

import { useMemo, useState } from "react";
import type { DocumentHead, DocumentInput } from "../../shared/documents.ts";
import { parseJson } from "../../shared/json.ts";
import { FOLDER_TYPE, NOTE_TYPE, parentIdOf } from "../../shared/notes-order.ts";
import {
  hasShareIndicator,
  isTakenOut,
  isViewOnly,
  liesInReceived,
  receivedAs,
  ownerSharePeople,
  sharedByText,
  useOwnEmail,
  useSharedWithMe,
} from "../account/people/shared-items.ts";
import { errorText } from "../lib/error-text.ts";
import { createStore, useStore } from "../lib/store.ts";
import { readStored, writeStored } from "../lib/stored.ts";
import { useDocHeads } from "../lib/use-docs.ts";
import { readDraft } from "./note-draft.ts";
import { asShown, isUnderFolder, sortKeysBefore, type NoteDragPayload } from "./notes-tree.ts";

const TYPES = [NOTE_TYPE, FOLDER_TYPE];
const STAYS_SHARED =
  "Somebody shares this with you, so it stays in their folder. To have it elsewhere, copy its text into a new note of your own.";

export type Notebook = ReturnType<typeof useNotebook>;

export function useNotebook() {
  const { docs: stored, loaded, error: readError, refresh } = useDocHeads(TYPES);
  const [actionError, setActionError] = useState<string | null>(null);
  const { collapsed, setOpen } = useCollapsed();
  const sharedWithMe = useSharedWithMe();
  const ownEmail = useOwnEmail();

  const docs = useMemo(() => asShown(stored), [stored]);
  const notes = useMemo(() => docs.filter(({ type }) => type === NOTE_TYPE), [docs]);
  const folders = useMemo(
    () => new Map(docs.filter(({ type }) => type === FOLDER_TYPE).map((doc) => [doc.id, doc])),
    [docs],
  );

  async function attempt<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
    setActionError(null);
    try {
      return await work();
    } catch (failure) {
      setActionError(errorText(failure));
      return undefined;
    }
  }

  async function create(input: DocumentInput, parentId: string | undefined) {
    const doc = await attempt(() => assistant.notesCreate(input, parentId ?? null));
    if (doc && parentId) setOpen(parentId, true);
    return doc;
  }

  const isReadOnly = (doc: DocumentHead | undefined) =>
    doc !== undefined && isViewOnly(doc, folders, sharedWithMe);
  const isReceived = (doc: DocumentHead | undefined) =>
    doc !== undefined && liesInReceived(doc, folders, sharedWithMe);
  // A folder that is shared by itself may be anywhere, and so may a document that its owner has
  // taken out of the share.
  const hasToStay = (doc: DocumentHead) =>
    isReceived(doc) && receivedAs(doc, sharedWithMe) === null && !isTakenOut(doc.id, sharedWithMe);

  /** Moves an item into a folder or to the top level: before another item, or to the end. */
  function move(payload: NoteDragPayload, folderId: string | undefined, beforeId?: string) {
    if (payload.kind === "folder") {
      if (payload.id === folderId) return;
      if (isUnderFolder(folderId, payload.id, folders)) {
        setActionError("Can't move a folder into itself or a subfolder.");
        return;
      }
    }
    const doc = docs.find(({ id }) => id === payload.id);
    if (!doc || (parentIdOf(doc) === folderId && !beforeId)) return;
    if (isReadOnly(doc) || (folderId && isReadOnly(folders.get(folderId)))) {
      setActionError("That is shared with you as view-only, so nothing can be moved there.");
      return;
    }
    const siblings = docs.filter((other) => parentIdOf(other) === folderId);
    const leaves = hasToStay(doc) && !isReceived(folderId ? folders.get(folderId) : undefined);
    void attempt(async () => {
      // The folder may also contain the user's own notes, which can be moved.
      if (leaves && (await assistant.shareCovers(doc.id))) throw new Error(STAYS_SHARED);
      for (const [id, key] of sortKeysBefore(siblings, doc.id, beforeId)) {
        await assistant.notesMove(id, folderId ?? null, key);
      }
      if (folderId) setOpen(folderId, true);
    });
  }

  return {
    /** The note that was edited last comes first. */
    notes,
    folders,
    loaded,
    error: readError ?? actionError,
    collapsed,
    setOpen,
    /** Opens a note with its text, which the list doesn't contain. */
    open: (id: string) => attempt(() => readDraft(id)),
    createNote: create,
    createFolder: async (title: string, parentId: string | undefined) =>
      !!(await create({ type: FOLDER_TYPE, title, body: "" }, parentId)),
    renameFolder: async (id: string, title: string) =>
      !!(await attempt(() => assistant.docsUpdate(id, { title }))),
    deleteFolder: async (id: string) => !!(await attempt(() => assistant.notesFolderDelete(id))),
    move,
    refresh,
    fail: (failure: unknown) => setActionError(errorText(failure)),
    isShared: (doc: DocumentHead) => hasShareIndicator(doc, folders, sharedWithMe, ownEmail),
    sharePeople: (doc: DocumentHead) => ownerSharePeople(doc, ownEmail),
    liesInReceived: isReceived,
    sharedBy: (id: string) => sharedByText(sharedWithMe, id),
    isOthers: (id: string) => sharedWithMe.some(({ documents }) => documents[id] === "in"),
    /** The share's id if the folder is shared by somebody else. */
    receivedAs: (doc: DocumentHead) => receivedAs(doc, sharedWithMe),
    isReadOnly,
  };
}

const COLLAPSED_KEY = "assistant.notes.collapsed.v1";

function useCollapsed() {
  const [store] = useState(() => createStore(readCollapsed()));
  return {
    collapsed: useStore(store),
    setOpen: (folderId: string, open: boolean) => {
      const next = new Set(store.getSnapshot());
      if (open) next.delete(folderId);
      else next.add(folderId);
      store.set(next);
      writeStored(COLLAPSED_KEY, JSON.stringify([...next]));
    },
  };
}

function readCollapsed(): ReadonlySet<string> {
  const ids = parseJson(readStored(COLLAPSED_KEY) ?? "");
  return new Set(Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : []);
}
