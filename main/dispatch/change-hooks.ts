// Tells data plugins about changed documents, one after the other and none left out. Hooks
// write documents themselves, and what they write is told to nobody: otherwise two plugins
// could keep each other busy for ever.

import { AsyncLocalStorage } from "node:async_hooks";
import type { DocumentChange, SyncableStore } from "../../shared/documents.ts";
import { JOB_TYPE } from "../../shared/jobs.ts";
import { SerialQueue, settledWithin } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import { logFailure } from "./effects.ts";

export interface ChangeHook {
  pluginId: string;
  /** Name of the hook's implementation. */
  impl: string;
  /** Absent: every type. A deleted document has none, so only such hooks hear of it. */
  docTypes?: string[];
}

export interface ChangeHookParams {
  id: string;
  kind: DocumentChange["kind"];
  type?: string;
  title?: string;
}

export interface ChangeHookDeps {
  store: Pick<SyncableStore, "get" | "onChange">;
  /** Asked at every change. */
  hooks: () => ChangeHook[];
  runHook: (pluginId: string, impl: string, params: ChangeHookParams) => Promise<unknown>;
  onError?: (pluginId: string, impl: string, message: string) => void;
  onDispatched?: () => void;
}

/** Set in all that a hook does, and in what follows from it later. */
const insideHook = new AsyncLocalStorage<true>();

/** No other time or computer would tell what was changed just before the end. */
const LAST_HOOKS_LIMIT_MS = 2_000;

/** Returns the way to stop it, which first tells of what has changed until then. */
export function startChangeHookDispatcher(deps: ChangeHookDeps): () => Promise<void> {
  const waiting = new SerialQueue();

  const runAll = async (targets: ChangeHook[], params: ChangeHookParams) => {
    for (const { pluginId, impl } of targets) {
      try {
        await insideHook.run(true, () => deps.runHook(pluginId, impl, params));
      } catch (error) {
        deps.onError?.(pluginId, impl, errorText(error));
      }
    }
    deps.onDispatched?.();
  };

  let isStopped = false;
  const unsubscribe = deps.store.onChange(({ id, kind, origin }) => {
    // The device that made it runs the hook; on all of them, its work would be done twice.
    if (insideHook.getStore() || origin === "sync") return;
    const doc = deps.store.get(id);
    if (doc?.type === JOB_TYPE) return;

    const targets = deps
      .hooks()
      .filter(({ docTypes }) => !docTypes || (doc && docTypes.includes(doc.type)));
    if (targets.length === 0) return;

    // As it is now: when its turn comes, the document may be gone.
    const params = { id, kind, ...(doc && { type: doc.type, title: doc.title }) };
    waiting
      .run(() => (isStopped ? undefined : runAll(targets, params)))
      .catch((error: unknown) => logFailure("change hooks", error));
  });
  return async () => {
    unsubscribe();
    await settledWithin(waiting.idle(), LAST_HOOKS_LIMIT_MS);
    isStopped = true;
  };
}
