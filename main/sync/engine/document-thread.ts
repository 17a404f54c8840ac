// The thread that edits and merges long documents. engine-thread.ts sends it the work.

import { parentPort } from "node:worker_threads";
import { withBytesShared } from "../../lib/idle-thread.ts";
import type { ThreadAnswer, ThreadTask } from "./engine-thread.ts";
import { sealChanges } from "./partition-outbox.ts";
import { OpenDocuments } from "../merging/open-documents.ts";

/**
 * Edits and merges go through this one instance, so both work on the same open documents.
 */
const documents = new OpenDocuments({ keepsMerged: true });
/** The parts of texts that are still arriving, by document. */
const arriving = new Map<string, string>();

parentPort!.on("message", (task: ThreadTask) => {
  parentPort!.postMessage(withBytesShared(answerTo(task)));
});

function answerTo(task: ThreadTask): ThreadAnswer {
  if (task.kind === "letters") {
    // Parts are joined in the order in which they arrive: "ab" and then "cd" give "abcd".
    arriving.set(task.docId, (arriving.get(task.docId) ?? "") + task.letters);
    return { kind: "letters" };
  }
  if (task.kind === "edit") {
    const { edit, bodyLength, vaultKey } = task;
    const { docId, snapshot } = edit;
    const body = arriving.get(docId) ?? "";
    // Removed before the length is checked, so that a failed edit leaves no parts in front of the
    // next text.
    arriving.delete(docId);
    // An empty text needs no parts, as 0 equals 0. A throw here means that no answer is posted.
    if (body.length !== bodyLength) throw new Error("a part of the text is missing");
    const edited = documents.edit({ ...edit, snapshot: snapshot && { ...snapshot, body } });
    const sealed = sealChanges(vaultKey, docId, edited.changes);
    return { kind: "edit", edited: { ...edited, sealed } };
  }
  // Errors are collected and travel with the answer, since a callback can't be posted to another
  // thread.
  const refused: unknown[] = [];
  const merged = documents.merge(task.merge, (error) => refused.push(error));
  return { kind: "merge", merged, refused };
}
