// The documents and the conversation are two databases: a process can end between them.

import { expect, test } from "vitest";
import { AgentRunner } from "../../main/agent/agent-runner.ts";
import { StreamingModelClient } from "../../main/agent/server-clients.ts";
import { SqliteTaskStore } from "../../main/agent/task-store.ts";
import { ToolRegistry } from "../../main/tools/tool-registry.ts";
import { startModelServer } from "../stand-ins/model-server.ts";
import { openTools } from "../stand-ins/tools.ts";

test("calls cut off after they wrote, before their results were stored, make nothing twice", async () => {
  const { store: documents, toolSet } = await openTools();
  const reply = (...titles: string[]) => ({
    // Some servers tell the calls of a reply, or of all replies, apart by nothing.
    calls: [
      ...titles.map((title) => ({ id: "call", name: "todo_add", arguments: { title } })),
      { id: "note", name: "note_create", arguments: { title: `About ${titles[0]}` } },
    ],
  });
  const model = await startModelServer({ replies: [reply("Tickets"), reply("Bag"), { text: "" }] });
  const client = new StreamingModelClient({ baseUrl: model.url });
  const tasks = new SqliteTaskStore(":memory:");
  const run = () =>
    new AgentRunner({ store: tasks, client, tools: new ToolRegistry(toolSet.tools) });

  const append = tasks.appendMessage.bind(tasks);
  let cuts = 2;
  tasks.appendMessage = (id, message) => {
    if (message.role === "tool" && cuts-- > 0) throw new Error("cut off");
    return append(id, message);
  };
  const options = { toolExecution: "sequential" as const };
  await run().startTask({ prompt: "Plan", policy: { model: "stand-in" }, options }, "t");
  await run().resumeTask("t");
  expect(await run().resumeTask("t")).toMatchObject({ status: "completed" });

  const titles = documents.list().map(({ title }) => title);
  expect(titles.sort()).toEqual(["About Bag", "About Tickets", "Bag", "Tickets"]);
  await model.close();
});
