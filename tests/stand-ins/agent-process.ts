// Agent runs in a process of their own, for tests that kill it:
//
//   node tests/stand-ins/agent-process.ts tasks.db http://127.0.0.1:1234
//
// Its tool "measure" answers for "quick" and never for anything else. With two more
// arguments it has the built-in tools instead, goes on with the run that it finds, and dies
// when it would store one tool result more than that:
//
//   node tests/stand-ins/agent-process.ts tasks.db http://127.0.0.1:1234 documents.db 2

import { AgentRunner } from "../../main/agent/agent-runner.ts";
import { StreamingModelClient } from "../../main/agent/server-clients.ts";
import { SqliteTaskStore } from "../../main/agent/task-store.ts";
import { DocumentStore } from "../../main/documents/document-store.ts";
import { createToolSet } from "../../main/plugins/tool-set.ts";
import { ToolRegistry, type ToolDefinition } from "../../main/tools/tool-registry.ts";

const [file = "", baseUrl = "", documents, results] = process.argv.slice(2);

const measure: ToolDefinition = {
  name: "measure",
  description: "",
  execute: (input) =>
    (input as { what: string }).what === "quick"
      ? Promise.resolve("1 from the first process")
      : new Promise(() => setInterval(() => {}, 1000)),
};

const store = new SqliteTaskStore(file);
const append = store.appendMessage.bind(store);
let resultsLeft = Number(results ?? Infinity);
store.appendMessage = (id, message) => {
  if (message.role === "tool" && resultsLeft-- <= 0) process.kill(process.pid, "SIGKILL");
  return append(id, message);
};

const tools = documents ? createToolSet({ store: new DocumentStore(documents) }).tools : [measure];
// A run that nobody watches only ticks what its prompt names.
const prompt = documents ? "I gave the plants water" : "Measure both";
const runner = new AgentRunner({
  store,
  client: new StreamingModelClient({ baseUrl }),
  tools: new ToolRegistry(tools),
});
if (store.getTask("killed")) await runner.resumeTask("killed");
else await runner.startTask({ prompt, policy: { model: "stand-in" } }, "killed");
