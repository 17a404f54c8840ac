import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LogServer, transportTo, VAULT_KEY } from "../../tests/stand-ins/sync-devices.ts";
import { SyncEngine } from "../sync/engine/sync-engine.ts";
import { WorkspaceManager } from "../workspaces/registry.ts";
import { createLock } from "../workspaces/workspace-lock.ts";
import {
  parseWorkspaceSharing,
  withOwnId,
  WorkspaceRegistryStore,
} from "./workspace-registry-store.ts";

let folder: string;
let registry: WorkspaceManager;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "registry-"));
  registry = new WorkspaceManager(folder);
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * A complete, valid binding. The table at the end varies one or two of its fields at a time.
 */
const binding = { owner: "ann", workspace: "home", role: "member", status: "active" };

test("what one device lists, another lists the same, and nothing echoes", () => {
  const applied = vi.fn();
  const store = new WorkspaceRegistryStore(registry.syncBacking(), applied);
  const announced = vi.fn();
  store.onChange(announced);
  const data = { icon: "🌲", createdAt: 5, shared: binding };
  const created = store.create({ id: "w1", type: "workspace", title: "Wood", data });
  expect(created).toMatchObject({ title: "Wood", data: { ...data, encrypted: false } });
  expect(created.createdAt).toBe("1970-01-01T00:00:00.005Z");
  expect(store.get("w1")).toEqual(created);

  expect(store.update("w1", { title: "Forest" })).toEqual({ ...created, title: "Forest" });
  // `data` is replaced as a whole, so leaving out `shared` ends the binding.
  store.update("w1", { data: { icon: "🌲", createdAt: 5 } });
  expect(store.get("w1")!.data).not.toHaveProperty("shared");
  store.delete("w1");
  expect(store.get("w1")).toBeUndefined();
  // One create, two updates and one delete came through the store. They count as applied from
  // elsewhere, so none of them may be announced, or devices would send each other the same change
  // again.
  expect(applied).toHaveBeenCalledTimes(4);
  expect(announced).not.toHaveBeenCalled();

  // A workspace made in the manager itself is a local change, and that one has to be announced.
  const { id } = registry.create({ name: "Own" });
  expect(announced).toHaveBeenCalledWith({
    id,
    kind: "create",
    origin: "device",
    docType: "workspace",
  });
});

test("a copy of somebody else's workspace says whose it was, also under another id", () => {
  const emails = ["eve@home.example"];
  const ended = { role: "member" as const, emails, workspace: "log", endedAt: 1 };
  const apart = withOwnId(
    { id: "a", name: "A", icon: "", encrypted: false, createdAt: 1, ended },
    "b",
  );
  // The log's id `log` must not move to the copy, but the role and the emails stay so that the
  // origin can still be shown.
  expect(apart.ended).toEqual({
    role: "member",
    emails: ended.emails,
    endedAt: expect.any(Number),
  });
});

test("a document that other hands wrote cannot harm the list", () => {
  const store = new WorkspaceRegistryStore(registry.syncBacking());
  // An id that reads as a path is left out without an error, while bad fields in the next entry
  // only fall back to defaults and the workspace stays listed.
  store.create({ id: "../../etc", type: "workspace", title: "Out" });
  store.create({ id: "w1", type: "workspace", title: "W", data: { icon: 3, createdAt: 1e300 } });
  expect(store.list().map(({ id }) => id)).toEqual(["default", "w1"]);
  expect(store.get("w1")).toMatchObject({ data: { icon: "📁", encrypted: false } });
  expect(() => store.update("gone", {})).toThrow("unknown workspace gone");
});

test("an old list put back from a backup neither deletes a workspace nor takes a change back", async () => {
  const server = new LogServer();
  const sync = async (list: WorkspaceManager) => {
    const engine = new SyncEngine({
      dbPath: join(folder, "registry-sync.db"),
      store: new WorkspaceRegistryStore(list.syncBacking()),
      transport: transportTo(server, "here"),
      vaultKey: VAULT_KEY,
      readBeforeReconcile: true,
      resumeAtFloor: true,
    });
    engine.start();
    for (let round = 0; round < 2; round++) await engine.syncNow();
    expect(engine.status().lastError).toBeNull();
    return engine;
  };
  const gone = registry.create({ name: "Gone" });
  let engine = await sync(registry);
  const file = join(folder, "workspaces.json");
  // This copy still has Gone, lacks New and has the default workspace under its former name.
  const old = readFileSync(file);
  registry.create({ name: "New" });
  registry.rename("default", "Home");
  registry.remove(gone.id);
  await engine.syncNow();
  engine.close();

  writeFileSync(file, old);
  // The list has to be read from the file again, so a new manager is needed.
  registry = new WorkspaceManager(folder);
  engine = await sync(registry);
  engine.close();
  // Gone leaves the list but is kept apart as removed elsewhere, because the deletion reaches the
  // restored list like one from another device.
  expect(registry.removedElsewhere().map(({ name }) => name)).toEqual(["Gone"]);
  const listed = registry.syncBacking().list();
  expect(listed.map(({ name }) => name)).toEqual(["Home", "New"]);
});

for (const isDeleted of [false, true]) {
  const what = isDeleted ? "a password and a deletion" : "a password";
  test(`a device that stops just before it lists ${what} from elsewhere takes nothing back`, async () => {
    const server = new LogServer();
    const start = (list: WorkspaceManager, name: string, backing = list.syncBacking()) => {
      const engine = new SyncEngine({
        dbPath: join(folder, `${name}.db`),
        store: new WorkspaceRegistryStore(backing),
        transport: transportTo(server, name),
        vaultKey: VAULT_KEY,
        readBeforeReconcile: true,
        // The interrupted run fails on purpose, so its error is expected here.
        onError: () => {},
      });
      engine.start();
      return engine;
    };
    const sync = async (...device: Parameters<typeof start>) => {
      const engine = start(...device);
      for (let round = 0; round < 2; round++) await engine.syncNow();
      engine.close();
    };
    const other = new WorkspaceManager(join(folder, "other"));
    const { id } = other.create({ name: "Diary" });
    await sync(other, "there");
    await sync(registry, "here");
    // The engine runs before the lock is set, so that it sees the lock and the deletion as local
    // changes.
    const there = start(other, "there");
    const { lock } = createLock("plum");
    other.setLock(id, lock);
    if (isDeleted) other.remove(id);
    await there.syncNow();
    there.close();

    // Closes the engine and throws in place of storing the entry, as if the process had ended at
    // that moment. It may only be called once `dying` has been assigned.
    const stop = () => {
      dying.close();
      throw new Error("killed");
    };
    // A lock arrives through `applyRemote` and a deletion through `removeRemote`, so both have to
    // be cut off.
    const backing = { ...registry.syncBacking(), applyRemote: stop, removeRemote: stop };
    const dying = start(registry, "here", backing);
    await dying.syncNow();
    // The same database is opened with the working backing. If the interrupted run had marked the
    // entry as done, this device would take its old entry without a password for a newer change
    // and send it out.
    await sync(registry, "here");
    await sync(other, "there");
    // This holds after a deletion too: the workspace stays here until that is decided, with the
    // lock from its last entry.
    expect(registry.get(id)).toMatchObject({ encrypted: true, ...lock });
    // The other device shows whether anything was taken back: a deleted workspace must not return,
    // and a kept one must still be encrypted.
    expect(other.get(id)?.encrypted).toBe(isDeleted ? undefined : true);
  });
}

/**
 * A bad owner or role rejects the whole binding, while a bad optional field such as `into` with a
 * space is only dropped.
 */
const bindings = [
  { name: "no status reads as active", value: { ...binding, status: undefined }, parsed: binding },
  { name: "what is invalid is dropped", value: { ...binding, into: "a b", x: 1 }, parsed: binding },
  { name: "an owner that is no id", value: { ...binding, owner: "../ann" }, parsed: undefined },
  { name: "an unknown role", value: { ...binding, role: "king" }, parsed: undefined },
  { name: "nothing", value: null, parsed: undefined },
];
test.each(bindings)("a binding: $name", ({ value, parsed }) => {
  expect(parseWorkspaceSharing(value)).toEqual(parsed);
});
