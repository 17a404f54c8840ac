// Tells data plugins about changed documents, one after the other and none left out: what the
// end of the application leaves untold is told at the next start. Hooks write documents
// themselves, and what they write is told to nobody: otherwise two plugins could keep each
// other busy for ever.

import { AsyncLocalStorage } from "node:async_hooks";
import { JOB_TYPE } from "../../shared/jobs.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import type { ChangeHookParams } from "../documents/hook-calls.ts";
import { runAgainIfAsked, settledWithin } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import { logFailure } from "./effects.ts";

export interface ChangeHook {
  pluginId: string;
  /** Name of the hook's implementation. */
  impl: string;
  /** Absent: every type. A deleted document has none, so only such hooks hear of it. */
  docTypes?: string[];
}

export interface ChangeHookDeps {
  store: DocumentStore;
  /** Asked at every change. */
  hooks: () => ChangeHook[];
  runHook: (pluginId: string, impl: string, params: ChangeHookParams) => Promise<unknown>;
  onError?: (pluginId: string, impl: string, message: string) => void;
}

/** Takes the call off the list; set in all that a hook does, and in what follows from it later. */
const insideHook = new AsyncLocalStorage<() => void>();

/** To be called before a deed that no document shows: a hook cut off later would do it again. */
export function noteDeedOfHook(): void {
  insideHook.getStore()?.();
}

const LAST_HOOKS_LIMIT_MS = 2_000;

/** Returns the way to stop it, which first gives what has changed until then a moment to be told. */
export function startChangeHookDispatcher(deps: ChangeHookDeps): () => Promise<void> {
  const { store, runHook, onError } = deps;
  const { hookCalls } = store;
  let isStopped = false;

  const tellAll = runAgainIfAsked(async () => {
    for (let call = hookCalls.first(); call && !isStopped; call = hookCalls.first()) {
      const { place, pluginId, impl, params } = call;
      let isUnderWay = true;
      const forget = () => void (isUnderWay && hookCalls.remove(place));
      try {
        await insideHook.run(forget, () => runHook(pluginId, impl, params));
      } catch (error) {
        // Cut off by the end: it begins again at the next start, unless it has already acted.
        if (isStopped) return;
        onError?.(pluginId, impl, errorText(error));
      } finally {
        isUnderWay = false;
      }
      hookCalls.remove(place);
    }
  });
  const tell = () => tellAll().catch((error: unknown) => logFailure("change hooks", error));

  // Also after the end has begun, when an answer of the assistant may still write.
  store.beforeCommit(({ id, kind, origin }) => {
    if (insideHook.getStore()) return noteDeedOfHook();
    // The device that made it runs the hook; on all of them, its work would be done twice.
    if (origin === "sync") return;
    const doc = store.get(id);
    if (doc?.type === JOB_TYPE) return;

    // As it is now: when its turn comes, the document may be gone.
    const params = { id, kind, ...(doc && { type: doc.type, title: doc.title }) };
    for (const { pluginId, impl, docTypes } of deps.hooks()) {
      if (docTypes && !(doc && docTypes.includes(doc.type))) continue;
      hookCalls.add(pluginId, impl, params);
    }
  });
  const stopTelling = store.onChange(() => void tell());
  void tell();
  return async () => {
    stopTelling();
    await settledWithin(tell(), LAST_HOOKS_LIMIT_MS);
    isStopped = true;
  };
}
