// Where a link ends that somebody is typing, or types behind.

import { Plugin } from "prosemirror-state";
import { noteSchema } from "./schema.ts";

const { marks } = noteSchema;

/** A link made without a selection goes on over the words typed next, until it is ended. */
export const keepTypingLink = new Plugin({
  appendTransaction(transactions, before, { selection, tr }) {
    const link = before.storedMarks && marks["link"]!.isInSet(before.storedMarks);
    const isTyping = transactions.some(({ docChanged }) => docChanged) && selection.empty;
    if (!link || !isTyping || !link.isInSet(selection.$from.nodeBefore?.marks ?? [])) return null;
    return tr.addStoredMark(link);
  },
});

/** Behind a link whose text is code, writing goes on as text. */
export const leaveLinkedCode = new Plugin({
  appendTransaction(_transactions, _before, { selection, storedMarks, tr }) {
    const { nodeBefore, nodeAfter } = selection.$from;
    if (storedMarks || !selection.empty || !nodeBefore?.isText) return null;
    const link = marks["link"]!.isInSet(nodeBefore.marks);
    const isCode = marks["code"]!.isInSet(nodeBefore.marks);
    return link && isCode && !link.isInSet(nodeAfter?.marks ?? []) ? tr.setStoredMarks([]) : null;
  },
});
