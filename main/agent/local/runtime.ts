// The llama.cpp runtime, loaded when the first on-device model is. One for the process:
// each instance starts threads of its own.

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
  // Without a fitting binary the default would download the sources and compile them.
  return getLlama({ build: "never" });
}
