// Asks the user before the assistant gives other people something to read: a model that puts notes
// in order doesn't know that a folder is shared. All tools write through this store, so none of them
// has to know either.

import type { Document } from "../../shared/documents.ts";
import { FOLDER_TYPE, parentIdOf } from "../../shared/notes-order.ts";
import type { ShareView } from "../../shared/sharing.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { withMethods } from "../documents/with-methods.ts";
import { askBeforeLoss } from "./loss.ts";
import type { ToolContext } from "./tool-registry.ts";

export function askingBeforeSharing(
  store: DocumentStore,
  sharesOf: (document: Document) => ShareView[],
): DocumentStore {
  /** The call that is writing now. */
  let caller: ToolContext | undefined;

  const ask = (call: ToolContext, document: Document, before: ShareView[]) => {
    const known = new Set(before.map(({ collectionId }) => collectionId));
    const added = sharesOf(document).find(({ collectionId }) => !known.has(collectionId));
    if (!added) return;
    const shared = store.get(added.docId);
    const name = String(added.kind === "tag" ? shared?.data.tag : shared?.title);
    // The message may name a folder inside the shared one.
    const folder = added.kind === "folder" && store.get(parentIdOf(document) ?? "");
    askBeforeLoss(call, {
      deed: `Share “${document.title}” with the people of “${name}”`,
      isShared: true,
      id: added.docId,
      title: name,
      ...(folder && { id: folder.id, title: folder.title }),
      others: () => (folder ? store.list({ type: FOLDER_TYPE }) : []),
    });
  };

  return withMethods(store, {
    oncePerCall: <T>(call: ToolContext, work: () => T) =>
      store.oncePerCall(call, () => {
        caller = call.place && call;
        try {
          return work();
        } finally {
          caller = undefined;
        }
      }),
    create(input) {
      const document = store.create(input);
      // The next to-do of a series has an id of its own, and belongs where the last one was.
      if (caller && !input.id) ask(caller, document, []);
      return document;
    },
    update(id, patch) {
      const old = caller && (patch.data || patch.tags) && store.get(id);
      const before = old && sharesOf(old);
      const document = store.update(id, patch);
      if (caller && before) ask(caller, document, before);
      return document;
    },
  });
}
