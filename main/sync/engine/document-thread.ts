import { parentPort } from "node:worker_threads";
import type { ThreadAnswer, ThreadTask } from "./engine-thread.ts";
import { OpenDocuments } from "./open-documents.ts";

const documents = new OpenDocuments({ keepsMerged: true });

parentPort!.on("message", (task: ThreadTask) => {
  const refused: unknown[] = [];
  const answer: ThreadAnswer =
    task.kind === "edit"
      ? { kind: "edit", edited: documents.edit(task.edit) }
      : {
          kind: "merge",
          merged: documents.merge(task.merge, (error) => refused.push(error)),
          refused,
        };
  parentPort!.postMessage(answer);
});
