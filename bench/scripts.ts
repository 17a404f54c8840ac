// Measures a saved script that is called as a tool, compared with the engine alone running the same
// compiled code. The difference is what makes it safe and manageable: another thread, the grant,
// and the record of the run.

import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { DocumentStore } from "../main/documents/document-store.ts";
import { newEngine } from "../main/sandbox/engine-run.ts";
import { QuickJsSandbox } from "../main/sandbox/quickjs-sandbox.ts";
import { savedScriptTools } from "../main/sandbox/saved-scripts.ts";
import { RunLog } from "../main/sandbox/run-log.ts";
import { ScriptRunner } from "../main/sandbox/script-runner.ts";
import { DEFAULT_LIMITS } from "../main/sandbox/types.ts";
import { ToolRegistry } from "../main/tools/tool-registry.ts";
import { compare, timed, type Measured } from "./measure.ts";

const NOTES = 100;

/**
 * Returns the empty `params` at once, so nearly everything measured with it is the cost of making
 * the call.
 */
const SMALL = "return params;";
/**
 * Each note repeats its sentence 20 times, so with all 100 notes read, "what", "was", "said", "in"
 * and "meeting" reach 2,000 each and fill the five places. Digits and punctuation only separate
 * words.
 */
const COUNTING = `
const notes = await tools.store_list({ type: "note" });
const counts = {};
for (const { body } of notes) {
  for (const word of body.toLowerCase().split(/[^a-z]+/)) counts[word] = (counts[word] ?? 0) + 1;
}
return Object.entries(counts).sort((a, b) => b[1] - a[1]).slice(0, 5);
`;

export default async function measureScripts(folder: string): Promise<Measured[]> {
  const store = new DocumentStore(join(folder, "documents.db"));
  const sandbox = new QuickJsSandbox();
  const runs = new RunLog({ store });
  try {
    for (let n = 0; n < NOTES; n++) {
      store.create({
        type: "note",
        title: `Note ${n}`,
        body: `What was said in meeting ${n}. `.repeat(20),
      });
    }
    const grant = { tools: [], docTypes: ["note"], network: [] };
    for (const [title, source] of Object.entries({ words: COUNTING, small: SMALL })) {
      const data = {
        description: "Measured",
        paramsSchema: { type: "object" },
        source,
        grant,
        approvedGrant: grant,
        version: 1,
        versions: [],
      };
      // The type keeps the scripts out of `store.list({ type: "note" })`, so they don't add to
      // what COUNTING reads.
      store.create({ type: "script", title, data });
    }
    const runner = new ScriptRunner({ engine: sandbox, store });
    const tools = new ToolRegistry(
      savedScriptTools({ store, runner, isTrusted: () => true, runs }),
    );
    const file = createRequire(import.meta.url).resolve("@jitl/quickjs-wasmfile-release-sync/wasm");
    // Compiled once, outside the timed part, so that no bare round pays for compiling the engine.
    const wasm = await WebAssembly.compile(readFileSync(file));
    const measure = (name: string, title: string, source: string): Promise<Measured> => {
      // The part after `script__` has to be the title under which the script was stored above, or
      // the call finds no script.
      const call = {
        id: "call",
        type: "function" as const,
        function: { name: `script__${title}`, arguments: "{}" },
      };
      return compare(
        { name, rounds: 60, aim: 2 },
        () => timed(() => runBare(wasm, store, source)),
        () => timed(() => tools.executeCall(call, "bench")),
      );
    };
    return [
      await measure("a script's tool call", "words", COUNTING),
      await measure("a script's tool call, next to nothing to do", "small", SMALL),
    ];
  } finally {
    // The run log was built on the store, so it is written before the store closes.
    await sandbox.close();
    runs.write();
    store.close();
  }
}

/**
 * Each call sets up a fresh engine and context, and this setup counts towards the bare time.
 */
async function runBare(
  wasm: WebAssembly.Module,
  store: DocumentStore,
  source: string,
): Promise<unknown> {
  const engine = await newEngine(wasm, DEFAULT_LIMITS.memoryBytes);
  const vm = engine.newContext();
  // Hands the notes over as one JSON text, which the script's side parses again, so the bare run
  // also pays for carrying the data across.
  const answer = vm.newFunction("answer", () =>
    vm.newString(JSON.stringify(store.list({ type: "note" }))),
  );
  vm.setProp(vm.global, "answer", answer);
  // Gives the source the two names it expects. They stay visible to the next `evalCode`, because
  // both run in the same context.
  vm.unwrapResult(
    vm.evalCode("const params = {}, tools = { store_list: async () => JSON.parse(answer()) };"),
  );
  // The async function around the source is what allows its `return` and `await`.
  const promise = vm.unwrapResult(vm.evalCode(`(async () => {${source}})()`));
  // The engine has no event loop of its own: after the first `await`, the rest runs only when the
  // pending jobs are executed. `store_list` has its answer at once, so the script can finish here
  // without waiting for the host.
  vm.unwrapResult(vm.runtime.executePendingJobs());
  const end = vm.getPromiseState(promise);
  if (end.type !== "fulfilled") throw new Error("the bare engine did not finish");
  return vm.dump(end.value) as unknown;
}
