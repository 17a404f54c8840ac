// Tells data plugins about every changed document, one after another, and after a restart about the
// rest. Changes by hooks are told to nobody, since two plugins could keep each other busy for ever.

import { AsyncLocalStorage } from "node:async_hooks";
import { JOB_TYPE } from "../../shared/jobs.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import type { ChangeHookParams } from "../documents/hook-calls.ts";
import { runAgainIfAsked, settledWithin } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import { logFailure } from "./effects.ts";

export interface ChangeHook {
  pluginId: string;
  /** The name of the script that the hook runs. */
  impl: string;
  /** When absent, the hook hears of every type, and of deletions, which have no type. */
  docTypes?: string[];
}

export interface ChangeHookDeps {
  store: DocumentStore;
  hooks: () => ChangeHook[];
  runHook: (pluginId: string, impl: string, params: ChangeHookParams) => Promise<unknown>;
  onError?: (pluginId: string, impl: string, message: string) => void;
}

/** Set in all that a hook does or causes later. Calling it takes the hook's call off the list. */
const insideHook = new AsyncLocalStorage<() => void>();

/** To be called before an action outside: a hook that is cut off must not repeat it. */
export function noteHookAction(): void {
  insideHook.getStore()?.();
}

const LAST_HOOKS_LIMIT_MS = 2_000;

/** Returns a function that stops it. That first gives the last changes a moment to be told. */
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
        // The hook was cut off. It runs again at the next start, unless it has already acted.
        if (isStopped) return;
        onError?.(pluginId, impl, errorText(error));
      } finally {
        isUnderWay = false;
      }
      hookCalls.remove(place);
    }
  });
  const tell = () => tellAll().catch((error: unknown) => logFailure("change hooks", error));

  // Goes on while the application ends: an answer of the assistant may still write.
  store.beforeCommit(({ id, kind, origin }) => {
    if (insideHook.getStore()) return noteHookAction();
    // Only the device that made the change runs the hook, or all would do the same work.
    if (origin === "sync") return;
    const doc = store.get(id);
    if (doc?.type === JOB_TYPE) return;

    // Described now, because the document may be deleted before the hook's turn comes.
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
