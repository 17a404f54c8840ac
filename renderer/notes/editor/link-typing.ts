// Decides where a link ends while the user is typing it or typing after it.

import { Plugin } from "prosemirror-state";
import { noteSchema } from "./schema.ts";

const { marks } = noteSchema;

/** If a link is created without a selection, the words typed next belong to it. */
export const keepTypingLink = new Plugin({
  appendTransaction(transactions, before, { selection, tr }) {
    const link = before.storedMarks && marks["link"]!.isInSet(before.storedMarks);
    const isTyping = transactions.some(({ docChanged }) => docChanged) && selection.empty;
    if (!link || !isTyping || !link.isInSet(selection.$from.nodeBefore?.marks ?? [])) return null;
    return tr.addStoredMark(link);
  },
});

/** After a link whose text is code, the following text isn't code. */
export const leaveLinkedCode = new Plugin({
  appendTransaction(_transactions, _before, { selection, storedMarks, tr }) {
    const { nodeBefore, nodeAfter } = selection.$from;
    if (storedMarks || !selection.empty || !nodeBefore?.isText) return null;
    const link = marks["link"]!.isInSet(nodeBefore.marks);
    const isCode = marks["code"]!.isInSet(nodeBefore.marks);
    return link && isCode && !link.isInSet(nodeAfter?.marks ?? []) ? tr.setStoredMarks([]) : null;
  },
});
