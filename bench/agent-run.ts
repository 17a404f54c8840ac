// Measures an agent run of 20 replies with one tool call each, compared with the same calls alone.
// The model answers at once, so the difference is the work of the loop itself: storing every
// message and building every request.

import { join } from "node:path";
import type { ToolCall } from "../shared/agent.ts";
import { AgentRunner } from "../main/agent/agent-runner.ts";
import { COMPACTION } from "../main/agent/compaction.ts";
import { SqliteTaskStore } from "../main/agent/task-store.ts";
import { ToolRegistry } from "../main/tools/tool-registry.ts";
import type { ChatCompletion, ModelClient } from "../main/agent/types.ts";
import { DocumentStore } from "../main/documents/document-store.ts";
import { createToolSet } from "../main/plugins/tool-set.ts";
import { compare, timed, type Measured } from "./measure.ts";

/**
 * Each round runs the same 20 note_create calls twice: first straight through the tool registry,
 * then as a task in which a scripted client asks for them one by one. Both ways share one registry
 * and one document database, so the notes that pile up over the rounds weigh on both alike. Tasks
 * go to a second database, and both are closed even if a measurement throws.
 */
const CALLS = 20;

export default async function measureAgentRun(folder: string): Promise<Measured[]> {
  const documents = new DocumentStore(join(folder, "documents.db"));
  const tools = new ToolRegistry(createToolSet({ store: documents }).tools);
  const store = new SqliteTaskStore(join(folder, "tasks.db"));
  try {
    const callAlone = async () => {
      for (let call = 0; call < CALLS; call++) await tools.executeCall(aCall(call), "alone");
    };
    // One step more than there are calls, because the scripted model answers 21 times: 20 tool
    // calls and then "Done".
    const options = { maxSteps: CALLS + 1, context: COMPACTION["prioritize-cache"] };
    const task = { prompt: "Write notes", policy: { model: "scripted" }, options };
    return [
      await compare(
        { name: `agent run with ${CALLS} tool calls`, rounds: 30, aim: 2 },
        () => timed(callAlone),
        () => {
          // Every round needs a new client, since its counter only runs up: a used one would
          // answer "Done" at once. Building it stays outside the timed part.
          const runner = new AgentRunner({ store, tools, client: modelCalling(CALLS) });
          return timed(() => runner.startTask(task));
        },
      ),
    ];
  } finally {
    store.close();
    documents.close();
  }
}

/**
 * The same number gives the same call, so both sides of a round do equal work. The arguments are a
 * JSON string, as in a model's reply.
 */
function aCall(number: number): ToolCall {
  const body = `What was said in meeting ${number}, with [[Note ${number - 1}]]. `.repeat(10);
  const text = JSON.stringify({ title: `Note ${number}`, body });
  return {
    id: `call_${number}`,
    type: "function",
    function: { name: "note_create", arguments: text },
  };
}

function modelCalling(calls: number): ModelClient {
  let call = 0;
  return {
    async complete(): Promise<ChatCompletion> {
      // Decided before call++ below raises the counter: answers 0 to 19 carry a tool call, and the
      // next finds call === 20 and ends the run.
      const done = call === calls;
      return {
        choices: [
          {
            message: {
              content: done ? "Done" : null,
              ...(!done && { tool_calls: [aCall(call++)] }),
            },
            finish_reason: done ? "stop" : "tool_calls",
          },
        ],
        usage: { prompt_tokens: 1, completion_tokens: 1 },
      };
    },
  };
}
