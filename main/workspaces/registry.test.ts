/*
 * Runs a WorkspaceManager against real folders on the disk and checks what its list, its backup
 * and the workspace folders hold afterwards. Before each test, `root` and `registry` are replaced,
 * so tests share no state and may assign `registry` anew to imitate a restart. Calls go in either
 * directly, as the user's own changes, or through `syncBacking()`, as changes from other devices.
 * The results are read back through the manager, from the JSON file itself, or from a second
 * manager opened on the same folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { killedAtEveryWrite } from "../../tests/stand-ins/killed-process.ts";
import type { WorkspaceSharing } from "../../shared/workspaces.ts";
import { mergedSharing } from "../sharing/guest-list.ts";
import type { WorkspaceChange } from "../sharing/workspace-partitions.ts";
import { openDatabase } from "../store/sqlite.ts";
import { createLock, unlock } from "./workspace-lock.ts";
import { lockOf, WorkspaceManager, type WorkspaceRegistry } from "./registry.ts";

const scratch = mkdtempSync(join(tmpdir(), "registry-"));
afterAll(() => rmSync(scratch, { recursive: true }));

let root: string;
let registry: WorkspaceManager;
beforeEach(() => {
  root = mkdtempSync(join(scratch, "account-"));
  registry = new WorkspaceManager(root);
});

const file = () => join(root, "workspaces.json");
/**
 * Bypasses the manager, which would fall back to the backup if the list itself were damaged.
 */
const stored = () => JSON.parse(readFileSync(file(), "utf8")) as WorkspaceRegistry;
const names = (manager = registry) => manager.list().map(({ name }) => name);
/**
 * Has only the required fields, so `toEqual` can compare it with a synced entry, from which absent
 * optional fields are left out.
 */
const fromElsewhere = { id: "far", name: "Far", icon: "F", encrypted: false, createdAt: 5 };

test("a new account starts with one workspace", () => {
  expect(stored()).toMatchObject({
    version: 1,
    activeId: "default",
    workspaces: [{ id: "default", name: "Family", icon: "🏠", encrypted: false }],
  });
  // A rebuilt list gets this flag only if `registry-sync.db` exists, which isn't so in an empty
  // folder.
  expect(stored().rebuilt).toBeUndefined();
  expect(existsSync(registry.dirFor("default"))).toBe(true);
});

test("the last and the active workspace cannot be deleted", () => {
  expect(() => registry.remove("default")).toThrow("cannot delete the last workspace");
  const { id } = registry.create({ name: " Work " });
  // With two workspaces the first check passes, and the refusal now comes from "default" still
  // being active: `create` doesn't switch to the new one.
  expect(() => registry.remove("default")).toThrow("switch away before deleting");
  registry.remove(id);
  expect(names()).toEqual(["Family"]);
});

test("the salt of a password stays out of what screens see", () => {
  registry.create({ name: "Diary", lock: createLock("right").lock });
  expect(JSON.stringify(registry.list())).not.toMatch(/verifier|salt/);
});

test("killed at any moment of a write, the list is still there", async () => {
  registry.create({ name: "First" });
  const folders = await killedAtEveryWrite({
    module: new URL("../../tests/stand-ins/crash-operations.ts", import.meta.url).href,
    operation: "addWorkspace",
    folder: root,
  });
  const lists = folders.map((folder) => names(new WorkspaceManager(folder)).join());
  // Comparing sets demands that both outcomes occur, before and after the write. A list rebuilt
  // from folders would fail here, since it has lost the name "First".
  expect(new Set(lists)).toEqual(new Set(["Family,First", "Family,First,Second"]));
});

test("killed at any moment of a deletion, the workspace is whole or its files go", async () => {
  const { id } = registry.create({ name: "Secret" });
  // The parameter hides the outer `root`, so the same two paths can be looked up in each folder
  // that a killed run leaves.
  const written = (root: string) => [
    join(root, "workspaces", id, "documents.db"),
    join(root, "pending", `${id}.db`),
  ];
  // Called for its side effect: it creates the `pending` folder, in which the next line puts a
  // database.
  registry.pendingDb(id);
  for (const path of written(root)) openDatabase(path).close();
  const folders = await killedAtEveryWrite({
    module: new URL("../../tests/stand-ins/crash-operations.ts", import.meta.url).href,
    operation: "deleteWorkspace",
    folder: root,
    args: [id],
  });
  const ends = folders.map((folder) => {
    // The new manager has to come before the look at the files. Its constructor deletes what the
    // list still notes under `deleted`, which completes a deletion that was cut off after the list
    // was written.
    const isListed = names(new WorkspaceManager(folder)).includes("Secret");
    expect(written(folder).map((path) => existsSync(path))).toEqual([isListed, isListed]);
    return isListed;
  });
  expect(new Set(ends)).toEqual(new Set([true, false]));
});

test("a workspace that comes back is not taken by its old deletion", () => {
  const { id } = registry.create({ name: "Back" });
  registry.remove(id);
  // `remove` leaves the id under `deleted`. `applyRemote` finishes that deletion first and clears
  // the note; otherwise the restart below would delete the new `documents.db`.
  registry.syncBacking().applyRemote({ ...fromElsewhere, id });
  writeFileSync(join(registry.prepareFolder(id), "documents.db"), "");
  registry = new WorkspaceManager(root);
  expect(existsSync(join(registry.dirFor(id), "documents.db"))).toBe(true);
});

test("a listener that fails breaks neither the change nor the others", () => {
  const heard: string[] = [];
  const backing = registry.syncBacking();
  // Listeners are called in the order in which they were added, so the failing one must come first
  // to show that the second is still reached.
  backing.onLocalChange(() => {
    throw new Error("out of order");
  });
  backing.onLocalChange(({ kind }) => heard.push(kind));
  registry.rename("default", "Home");
  expect([names(), heard]).toEqual([["Home"], ["update"]]);
});

test("a damaged list gives way to its backup, and the next change mends it", () => {
  registry.create({ name: "One" });
  registry.create({ name: "Two" });
  writeFileSync(file(), "{");
  registry = new WorkspaceManager(root);
  // Each write first copies the current list to `.bak`. The write that added "Two" therefore left
  // a backup with "Family" and "One", and "Two" is lost.
  expect(names()).toEqual(["Family", "One"]);
  // This write finds the damaged list and sets it aside instead of copying it over the good
  // backup.
  registry.rename("default", "Home");
  expect(stored().workspaces.map(({ name }) => name)).toEqual(["Home", "One"]);
});

test("with list and backup both damaged the workspaces are found again by their folders", () => {
  const { lock, key } = createLock("right");
  const { id } = registry.create({ name: "Diary", lock });
  // Rebuilding lists only folders that contain a `documents.db`, so "default" needs one as well.
  openDatabase(join(registry.dirFor("default"), "documents.db")).close();
  openDatabase(join(registry.dirFor(id), "documents.db"), key).close();
  // A start keeps the lock beside the files it belongs to.
  new WorkspaceManager(root);
  // The mere existence of this file makes the rebuilt list carry `rebuilt`, which `isRebuilt`
  // reports at the end.
  writeFileSync(join(root, "registry-sync.db"), "");
  // Empty files rather than missing ones: if no list file existed at all, the manager would return
  // the default list without looking at the folders.
  for (const path of [file(), `${file()}.bak`]) writeFileSync(path, "");

  registry = new WorkspaceManager(root);
  expect(new Set(registry.list().map((row) => row.id))).toEqual(new Set(["default", id]));
  expect(unlock(lockOf(registry.get(id))!, "right")).toEqual(key);
  expect(registry.syncBacking().isRebuilt()).toBe(true);
});

test("what another device changes keeps this device's flags and is not announced", () => {
  const heard: WorkspaceChange[] = [];
  const backing = registry.syncBacking();
  backing.onLocalChange((change) => heard.push(change));

  backing.applyRemote(fromElsewhere);
  expect(registry.get("far")).toEqual({ ...fromElsewhere, pendingSetup: true });
  expect(existsSync(registry.dirFor("far"))).toBe(false);
  // The entry exists now, so the incoming fields are assigned over it. `pendingSetup` isn't among
  // them and survives.
  backing.applyRemote({ ...fromElsewhere, name: "Farther" });
  expect(registry.get("far")).toMatchObject({ name: "Farther", pendingSetup: true });
  expect(heard).toEqual([]);

  // Unlike `applyRemote`, this goes through the path of local changes and is announced, though the
  // flag it removes is not part of what syncs.
  registry.markMaterialized("far");
  expect(heard).toEqual([{ id: "far", kind: "update" }]);
  expect(backing.get("far")).toEqual({ ...fromElsewhere, name: "Farther" });
});

test("a sharing that has ended with the account stays over when the list is read again", () => {
  const backing = registry.syncBacking();
  backing.setShared("default", { role: "owner", status: "active" } as WorkspaceSharing);
  backing.noteGuest("default", "log 1 0", 1);
  const status = () => mergedSharing(backing.get("default")!)?.status;
  expect(status()).toBe("active");
  // No account has been noted yet, so the folder's own name counts as the earlier account. It
  // differs from "new", which ends active sharings that this account owns.
  registry.followAccount("new");
  expect(status()).toBe("unshared");
});

test("an id that would leave the account's folder is refused", () => {
  // Joined to `root/workspaces`, this id would lead to a folder beside `root`. `applyRemote`
  // ignores it silently, whereas `addJoined` would throw.
  registry.syncBacking().applyRemote({ ...fromElsewhere, id: "../../elsewhere" });
  expect(names()).toEqual(["Family"]);
});

test("a workspace deleted elsewhere is listed until it is kept or let go", () => {
  const backing = registry.syncBacking();
  const ids = ["One", "Two"].map((name) => registry.create({ name }).id) as [string, string];
  for (const id of ids) backing.removeRemote(id);
  expect(names()).toEqual(["Family", "One", "Two"]);
  // The backing hides entries marked `removedElsewhere`, while the user's list still shows them.
  expect(backing.list().map(({ id }) => id)).toEqual(["default"]);

  registry.keep(ids[0]);
  registry.removeDeletedElsewhere(ids[1]);
  expect(names()).toEqual(["Family", "One"]);
  expect(backing.list().map(({ id }) => id)).toEqual(["default", ids[0]]);
  expect(registry.removedElsewhere()).toEqual([]);
});

test("a joined workspace can be dropped until it has content", () => {
  registry.addJoined(fromElsewhere);
  mkdirSync(registry.dirFor("far"), { recursive: true });
  // One byte is enough, as `removeJoined` only asks whether the file exists and doesn't open it.
  writeFileSync(join(registry.dirFor("far"), "documents.db"), "x");
  expect(registry.removeJoined("far")).toBe(false);
  rmSync(join(registry.dirFor("far"), "documents.db"));
  expect(registry.removeJoined("far")).toBe(true);
  expect(existsSync(registry.dirFor("far"))).toBe(false);
  // "default" is both active and the last one left, and either is reason enough to refuse.
  expect(registry.removeJoined("default")).toBe(false);
});
