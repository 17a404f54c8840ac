// Documents and conversations are in two databases, and the process can end between writing to one
// and to the other.

import { execFile } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { SqliteTaskStore } from "../../main/agent/task-store.ts";
import { DocumentStore } from "../../main/documents/document-store.ts";
import { startModelServer } from "../stand-ins/model-server.ts";

const PROCESS = join(import.meta.dirname, "../stand-ins/agent-process.ts");

test("a process killed after each change, before its result was stored, does nothing twice", async () => {
  const folder = mkdtempSync(join(tmpdir(), "calls-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [tasksFile, documentsFile] = [join(folder, "tasks.db"), join(folder, "documents.db")];

  const documents = new DocumentStore(documentsFile);
  documents.create({ type: "note", title: "Diary", body: "Monday" });
  const repeat = { freq: "daily", interval: 1 };
  // A repeating task shows a double completion: the second one could tick the next date as well.
  // The fixed id lets the end of the test tell the first date from later ones.
  documents.create({
    id: "watering",
    type: "todo",
    title: "Water",
    data: { status: "open", due: "2030-01-01", seriesId: "watering", recur: repeat },
  });
  // The processes started below open this file themselves.
  documents.close();

  // Some servers use the same id for the calls of all replies.
  const append = (text: string) => ({
    id: "call",
    name: "note_update",
    arguments: { title: "Diary", append: text },
  });
  // The replies ask for four changes, three in one reply and one in the next. Both appends also
  // share an id, so a host that knew finished calls by id alone would take Wednesday for Tuesday
  // and skip it.
  const model = await startModelServer({
    replies: [
      {
        calls: [
          append("Tuesday"),
          { name: "todo_complete", arguments: { title: "Water" } },
          { name: "list_create", arguments: { title: "Bag", items: ["Soap"] } },
        ],
      },
      { calls: [append("Wednesday")] },
      { text: "Done" },
    ],
  });
  onTestFinished(() => model.close());

  // Resolves to false when the process fails or is killed, instead of rejecting, because that is
  // the expected end of the first four runs.
  const run = (results: number) =>
    new Promise<boolean>((resolve) => {
      const args = [PROCESS, tasksFile, model.url, documentsFile, String(results)];
      execFile(process.execPath, args, (error) => resolve(!error));
    });
  const ends: boolean[] = [];
  // The runs go one after another on the same files. The first makes a change and stores no
  // result. Each later one stores the result still owed and goes on to the next change, until the
  // fifth stores the fourth result and gets "Done".
  for (const results of [0, 1, 1, 1, 1]) ends.push(await run(results));
  expect(ends).toEqual([false, false, false, false, true]);

  const tasks = new SqliteTaskStore(tasksFile);
  onTestFinished(() => tasks.close());
  expect(tasks.getTask("killed")).toMatchObject({ status: "completed", result: "Done" });
  const results = tasks.getMessages("killed").filter(({ role }) => role === "tool");
  // A call that is taken up again must get a proper result, and not an error because its change is
  // already there.
  expect(results.map(({ content }) => content)).not.toContainEqual(expect.stringMatching("error"));

  const after = new DocumentStore(documentsFile);
  onTestFinished(() => after.close());
  expect(after.list({ type: "note" })[0]?.body).toBe("Monday\n\nTuesday\n\nWednesday");
  expect(after.list({ type: "list" })).toHaveLength(1);
  const done = after.list({ type: "todo" }).filter(({ data }) => data.status === "done");
  // Only the first date is done. The next one, if completed by a repeated call, would appear here
  // under another id.
  expect(done.map(({ id }) => id)).toEqual(["watering"]);
});
