// The llama.cpp runtime, loaded together with the first on-device model. The process has only one,
// since each starts threads of its own.

import type { Llama } from "node-llama-cpp";

let running: Promise<Llama> | undefined;

export function sharedRuntime(): Promise<Llama> {
  running ??= start().catch((error: unknown) => {
    running = undefined;
    throw error;
  });
  return running;
}

async function start(): Promise<Llama> {
  const { getLlama } = await import("node-llama-cpp");
  // By default it would download and compile the sources if there is no fitting binary.
  return getLlama({ build: "never" });
}
