/*
 * Runs the dispatcher against real document stores, with hooks replaced by functions that record
 * their calls. A write to a store puts calls on its list before the commit, and the dispatcher
 * then works through them asynchronously, so the tests let it settle before they look at the
 * records. Stores in memory serve single runs, a file carries the list across restarts, and two
 * synced devices show who runs a hook.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import { LogServer, TestDevice } from "../../tests/stand-ins/sync-devices.ts";
import type { ChangeHookParams } from "../documents/hook-calls.ts";
import { noteHookAction, startChangeHookDispatcher, type ChangeHook } from "./change-hooks.ts";

/**
 * An immediate runs after the waiting promise callbacks and those they queue in turn, so a chain
 * of hooks that wait for nothing else has finished by then.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

function dispatching(hooks: ChangeHook[], onRun?: (impl: string, store: DocumentStore) => void) {
  const store = new DocumentStore(":memory:");
  const told: [impl: string, params: ChangeHookParams][] = [];
  const failures: string[] = [];
  const stop = startChangeHookDispatcher({
    store,
    hooks: () => hooks,
    // Being async, this turns an error thrown by onRun into a rejection, and the call is recorded
    // before that.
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
  // The document is gone when the call is described, so the call has neither type nor title, and a
  // hook with docTypes is passed over.
  store.delete(id);
  await settle();
  await stop();
  store.create({ type: "todo", title: "Later" });

  const milk = { id, kind: "create", type: "todo", title: "Milk" };
  expect(told).toEqual([
    ["all", milk],
    ["todos", milk],
    ["all", expect.objectContaining({ type: "note" })],
    ["all", { id, kind: "delete" }],
  ]);
});

test("what was changed just before the end is still told", async () => {
  const { store, told, stop } = dispatching([all]);
  // Nothing settles before the stop, so both calls may still be waiting, and stop itself has to
  // see them through.
  store.create({ type: "note", title: "One" });
  store.create({ type: "note", title: "Two" });
  await stop();
  store.create({ type: "note", title: "Later" });
  await settle();
  expect(told.map(([, { title }]) => title)).toEqual(["One", "Two"]);
});

test.each([
  ["written", (store: DocumentStore) => void store.create({ type: "note", title: "By a hook" })],
  ["acted elsewhere", noteHookAction],
])("a kill loses no call, and a hook that has %s does not begin again", async (_, act) => {
  const folder = mkdtempSync(join(tmpdir(), "hooks-"));
  const begun: string[] = [];
  // Each life opens the same file with a new dispatcher, as a restart would. Earlier ones are
  // never stopped, which would be an orderly end and not a kill.
  const life = (work: (store: DocumentStore) => void) => {
    const store = new DocumentStore(join(folder, "documents.db"));
    startChangeHookDispatcher({
      store,
      hooks: () => [todos],
      runHook: (_plugin, _impl, { title = "" }) => {
        begun.push(title);
        work(store);
        // A hook that never finishes holds up its dispatcher for good, so Bread has to wait for a
        // later life.
        return title === "Bread" ? Promise.resolve() : new Promise(() => {});
      },
    });
    return store;
  };

  const first = life(() => {});
  for (const title of ["Milk", "Bread"]) first.create({ type: "todo", title });
  await settle();
  const second = life(act);
  await settle();
  const third = life(act);
  await settle();
  const fourth = life(act);
  await settle();
  // The first life begins Milk without acting, so the call stays listed. The second begins Milk
  // again and acts, which removes the call. The third therefore starts with Bread, which finishes,
  // and the fourth finds nothing.
  expect(begun).toEqual(["Milk", "Milk", "Bread"]);
  for (const store of [first, second, third, fourth]) store.close();
  rmSync(folder, { recursive: true });
});

test("what a hook writes starts no hook, and one that fails does not stop the next", async () => {
  const { store, told, failures } = dispatching([all, todos], (impl, documents) => {
    documents.create({ type: "todo", title: "Written by a hook" });
    // Thrown after the write, so the call is already off the list when the failure is reported and
    // the turn passes to the next hook.
    if (impl === "all") throw new Error("broken");
  });
  store.create({ type: "todo", title: "Milk" });
  await settle();
  expect(told.map(([impl]) => impl)).toEqual(["all", "todos"]);
  expect(failures).toEqual(["all: broken"]);
});

test("of several devices, the one where a document is written runs the hook", async () => {
  const server = new LogServer();
  const devices = [new TestDevice("a", server), new TestDevice("b", server)];
  const ran: string[] = [];
  for (const { name, store } of devices) {
    startChangeHookDispatcher({
      store,
      hooks: () => [all],
      runHook: async (_plugin, _impl, { title }) => {
        ran.push(`${name}: ${title}`);
        if (title === "Ideas") store.create({ type: "habit", title: "Noted" });
      },
    });
  }
  for (const device of devices) device.start();
  devices[0]!.store.create({ type: "note", title: "Ideas" });
  // The hook may write its habit after the first sync of its device, and then a later round has to
  // carry it over.
  for (let round = 0; round < 3; round++) {
    for (const { engine } of devices) await engine!.syncNow();
    await settle();
  }
  expect(ran).toEqual(["a: Ideas"]);
  // Had the second device run the hook for the synced note too, there would be two habits.
  for (const { store } of devices) expect(store.list({ type: "habit" })).toHaveLength(1);
});
