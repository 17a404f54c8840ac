import { expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import {
  startChangeHookDispatcher,
  type ChangeHook,
  type ChangeHookParams,
} from "./change-hooks.ts";

const settle = () => new Promise((resolve) => setImmediate(resolve));

function dispatching(hooks: ChangeHook[], onRun?: (impl: string, store: DocumentStore) => void) {
  const store = new DocumentStore(":memory:");
  const told: [impl: string, params: ChangeHookParams][] = [];
  const failures: string[] = [];
  const stop = startChangeHookDispatcher({
    store,
    hooks: () => hooks,
    runHook: async (_plugin, impl, params) => {
      told.push([impl, params]);
      onRun?.(impl, store);
    },
    onError: (_plugin, impl, message) => failures.push(`${impl}: ${message}`),
  });
  return { store, told, failures, stop };
}

const all: ChangeHook = { pluginId: "p", impl: "all" };
const todos: ChangeHook = { pluginId: "p", impl: "todos", docTypes: ["todo"] };

test("hooks hear of the types they ask for, and of deletions only when they ask for all", async () => {
  const { store, told, stop } = dispatching([all, todos]);
  const { id } = store.create({ type: "todo", title: "Milk" });
  await settle();
  store.create({ type: "note", title: "Ideas" });
  await settle();
  store.create({ type: "job", title: "Job" });
  store.delete(id);
  await settle();
  stop();
  store.create({ type: "todo", title: "Later" });

  const milk = { id, kind: "create", type: "todo", title: "Milk" };
  expect(told).toEqual([
    ["all", milk],
    ["todos", milk],
    ["all", expect.objectContaining({ type: "note" })],
    ["all", { id, kind: "delete" }],
  ]);
});

test("what a hook writes starts no hook, and one that fails does not stop the next", async () => {
  const { store, told, failures } = dispatching([all, todos], (impl, documents) => {
    documents.create({ type: "todo", title: "Written by a hook" });
    if (impl === "all") throw new Error("broken");
  });
  store.create({ type: "todo", title: "Milk" });
  await settle();
  expect(told.map(([impl]) => impl)).toEqual(["all", "todos"]);
  expect(failures).toEqual(["all: broken"]);
});
