// The thread in which scripts run, one at a time. The engine for the next one is always ready.

import { parentPort, workerData } from "node:worker_threads";
import { EngineRun, newContext } from "./engine-run.ts";
import { DEFAULT_LIMITS, type FromEngine, type ToEngine } from "./types.ts";

const host = parentPort!;
const { wasmModule } = workerData as { wasmModule: WebAssembly.Module };
const tell = (message: FromEngine) => host.postMessage(message);

const nextContext = () => newContext(wasmModule, DEFAULT_LIMITS.memoryBytes);
/**
 * This is a promise, so a script that comes early waits for this context instead of making
 * another.
 */
let ready = nextContext();
let running: EngineRun | undefined;

/**
 * Takes the prepared context only for the default memory limit. Another limit gets a context of
 * its own, and the prepared one stays for a later order.
 */
async function run(order: Extract<ToEngine, { type: "run" }>): Promise<void> {
  const { memoryBytes } = order.limits;
  const isUsual = memoryBytes === DEFAULT_LIMITS.memoryBytes;
  const context = await (isUsual ? ready : newContext(wasmModule, memoryBytes));
  running = new EngineRun(context, order, (call) => tell({ type: "call", ...call }));
  const end = await running.run();
  running = undefined;
  tell({ type: "end", end });
  // A context serves one script. The next is started after the end is told, so that message
  // doesn't wait for it.
  if (isUsual) ready = nextContext();
}

host.on("message", (message: ToEngine) => {
  if (message.type === "run") void run(message);
  else running?.reply(message);
});
