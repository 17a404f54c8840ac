import type { EngineContext } from "./context.ts";
export async function pushCollections(_engine: EngineContext): Promise<void> {}
export async function scopeSharedOnce(_engine: EngineContext): Promise<void> {}
export async function pullCollections(_engine: EngineContext): Promise<void> {}
