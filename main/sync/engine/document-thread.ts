import { parentPort } from "node:worker_threads";
import { longBytesIn } from "../../lib/idle-thread.ts";
import type { ThreadAnswer, ThreadTask } from "./engine-thread.ts";
import { sealChanges } from "./log-records.ts";
import { OpenDocuments } from "../merging/open-documents.ts";

const documents = new OpenDocuments({ keepsMerged: true });

parentPort!.on("message", (task: ThreadTask) => {
  const answer = answerTo(task);
  // The saved bytes stay here as well.
  const sent = answer.kind === "edit" && [answer.edited.changes, answer.edited.sealed];
  parentPort!.postMessage(answer, longBytesIn(sent));
});

function answerTo(task: ThreadTask): ThreadAnswer {
  if (task.kind === "edit") {
    const edited = documents.edit(task.edit);
    const sealed = sealChanges(task.vaultKey, task.edit.docId, edited.changes);
    return { kind: "edit", edited: { ...edited, sealed } };
  }
  const refused: unknown[] = [];
  const merged = documents.merge(task.merge, (error) => refused.push(error));
  return { kind: "merge", merged, refused };
}
