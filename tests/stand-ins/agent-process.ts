// An agent run in a process of its own, for tests that kill it:
//
//   node tests/stand-ins/agent-process.ts tasks.db http://127.0.0.1:1234
//
// Its tool "measure" answers for "quick" and never for anything else.

import { AgentRunner } from "../../main/agent/agent-runner.ts";
import { StreamingModelClient } from "../../main/agent/server-clients.ts";
import { SqliteTaskStore } from "../../main/agent/task-store.ts";
import { ToolRegistry } from "../../main/tools/tool-registry.ts";

const [file = "", baseUrl = ""] = process.argv.slice(2);

const runner = new AgentRunner({
  store: new SqliteTaskStore(file),
  client: new StreamingModelClient({ baseUrl }),
  tools: new ToolRegistry([
    {
      name: "measure",
      description: "",
      execute: (input) =>
        (input as { what: string }).what === "quick"
          ? Promise.resolve("1 from the first process")
          : new Promise(() => setInterval(() => {}, 1000)),
    },
  ]),
});
await runner.startTask({ prompt: "Measure both", policy: { model: "stand-in" } }, "killed");
