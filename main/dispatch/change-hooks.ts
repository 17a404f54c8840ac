// Tells data plugins about changed documents. Hooks write documents themselves, so
// whatever changes while they run is told to nobody: otherwise two plugins could keep
// each other busy for ever.

import type { DocumentChange, SyncableStore } from "../../shared/documents.ts";
import { JOB_TYPE } from "../../shared/jobs.ts";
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

/** Returns the way to stop it. */
export function startChangeHookDispatcher(deps: ChangeHookDeps): () => void {
  let dispatching = false;

  const runAll = async (targets: ChangeHook[], params: ChangeHookParams) => {
    for (const { pluginId, impl } of targets) {
      try {
        await deps.runHook(pluginId, impl, params);
      } catch (error) {
        deps.onError?.(pluginId, impl, errorText(error));
      }
    }
  };

  return deps.store.onChange(({ id, kind, origin }) => {
    // The device that made it runs the hook; on all of them, its work would be done twice.
    if (dispatching || origin === "sync") return;
    const doc = deps.store.get(id);
    if (doc?.type === JOB_TYPE) return;

    const targets = deps
      .hooks()
      .filter(({ docTypes }) => !docTypes || (doc && docTypes.includes(doc.type)));
    if (targets.length === 0) return;

    const params = { id, kind, ...(doc && { type: doc.type, title: doc.title }) };
    dispatching = true;
    runAll(targets, params)
      .finally(() => {
        dispatching = false;
        deps.onDispatched?.();
      })
      .catch((error: unknown) => logFailure("change hooks", error));
  });
}
