/*
 * Checks that a workspace stays readable when its password is set, changed or removed, even if the
 * process dies on the way. anAccount fills a workspace with known contents under one lock, a test
 * then changes or damages something, and readBack opens it all with a new WorkspaceManager and
 * reports which lock fits. The contents must be complete under exactly that lock, in the list as
 * well as in the files. The last test looks at the locks that the system holds on an open
 * database.
 */
import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { killedAtEveryWrite } from "../../tests/stand-ins/killed-process.ts";
import { fromHex, toHex } from "../crypto/encodings.ts";
import { openDatabase } from "../store/sqlite.ts";
import type { LockWithKey } from "../../tests/stand-ins/crash-operations.ts";
import type { McpServerConfig } from "../../shared/connections.ts";
import { McpConfigStore } from "../connections/config-store.ts";
import { WorkspaceManager } from "./registry.ts";
import { SettingsStore } from "./settings-store.ts";
import { lockOfFiles, noteLock, rekeyFolder, WORKSPACE_DBS } from "./workspace-files.ts";
import { FormDraftStore } from "./form-drafts.ts";
import { createLock, settingsCipher } from "./workspace-lock.ts";

const scratch = mkdtempSync(join(tmpdir(), "rekey-"));
afterAll(() => rmSync(scratch, { recursive: true }));

/**
 * The key is kept as hex beside its lock, so whoever opens files with it has to turn it back into
 * bytes with fromHex.
 */
function aPassword(password: string): LockWithKey {
  const { lock, key } = createLock(password);
  return { lock, key: toHex(key) };
}
/**
 * Made once and shared, since readBack returns one of these same objects and the tests compare it
 * with toBe.
 */
const locks = { plain: null, old: aPassword("old"), new: aPassword("new") };

const connection: McpServerConfig = {
  id: "files",
  label: "Files",
  transport: { type: "stdio", command: "server", env: { TOKEN: "secret" } },
};

/** An account whose one workspace has a row in each database and a setting. */
function anAccount(lock: LockWithKey | null): string {
  const root = mkdtempSync(join(scratch, "account-"));
  const registry = new WorkspaceManager(root);
  const folder = registry.dirFor("default");
  const key = lock ? fromHex(lock.key) : undefined;
  // The lock goes beside the files before the first of them is encrypted, as noteLock demands, and
  // then into the list. readBack later expects both places to agree.
  noteLock(folder, lock?.lock ?? null);
  registry.setLock("default", lock?.lock ?? null);
  for (const name of WORKSPACE_DBS) {
    const driver = openDatabase(join(folder, name), key);
    driver.exec("CREATE TABLE kept (text)");
    // The word "secret" is what a later test searches for in the raw bytes of the database files.
    driver.prepare("INSERT INTO kept VALUES (?)").run(`secret of ${name}`);
    driver.close();
  }
  new SettingsStore(
    join(folder, "settings.json"),
    VELMORA_SERVER_URL,
    key && settingsCipher(key),
  ).update({
    maxSteps: 12,
  });
  new McpConfigStore(join(folder, "mcp.json"), key && settingsCipher(key)).put(connection);
  const drafts = new FormDraftStore(folder, key && settingsCipher(key));
  drafts.replaceAll({ todo: { title: "Half a" } });
  return root;
}

/** Opens everything the way the application does after a start, with one of the locks. */
function readBack(root: string, candidates: (LockWithKey | null)[]) {
  const registry = new WorkspaceManager(root);
  const folder = registry.dirFor("default");
  const { verifier } = registry.get("default")!;
  // For a workspace without a password the verifier is undefined, which matches the null
  // candidate, so find returns null. It returns undefined only if no candidate fits, and
  // toBeDefined rejects just that.
  const used = candidates.find((lock) => lock?.lock.verifier === verifier);
  expect(used).toBeDefined();
  expect(registry.fileLock("default")).toEqual(used?.lock ?? null);

  const key = used ? fromHex(used.key) : undefined;
  const texts = WORKSPACE_DBS.map((name) => {
    const driver = openDatabase(join(folder, name), key);
    try {
      return (driver.prepare("SELECT text FROM kept").get() as { text: string }).text;
    } finally {
      driver.close();
    }
  });
  expect(texts).toEqual(WORKSPACE_DBS.map((name) => `secret of ${name}`));
  const settings = new SettingsStore(
    join(folder, "settings.json"),
    VELMORA_SERVER_URL,
    key && settingsCipher(key),
  );
  expect(settings.get().maxSteps).toBe(12);
  const connections = new McpConfigStore(join(folder, "mcp.json"), key && settingsCipher(key));
  expect(connections.list()).toEqual([connection]);
  const drafts = new FormDraftStore(folder, key && settingsCipher(key));
  expect(drafts.get()).toEqual({ todo: { title: "Half a" } });
  // Neither the folder of new files nor the journal may outlast a start. A journal left behind
  // would make the next start record its lock again.
  for (const left of ["rekey", "rekey.json"]) expect(existsSync(join(folder, left))).toBe(false);
  return used;
}

const changes = [
  { name: "set", from: locks.plain, to: locks.new },
  { name: "changed", from: locks.old, to: locks.new },
  { name: "removed", from: locks.old, to: locks.plain },
];
for (const { name, from, to } of changes) {
  test(`killed at any moment while a password is ${name}, everything opens at the next start`, async () => {
    const folders = await killedAtEveryWrite({
      module: new URL("../../tests/stand-ins/crash-operations.ts", import.meta.url).href,
      operation: "changePassword",
      folder: anAccount(from),
      args: [from, to],
    });
    // Guards against a run that was hardly ever interrupted, in which the checks below would pass
    // without proving much.
    expect(folders.length).toBeGreaterThan(15);
    const ends = folders.map((folder) => readBack(folder, [from, to]) ?? null);
    // Both outcomes must occur. A process killed before the journal is written leaves the old lock
    // in force, and one killed after it leaves the new one, which the next start completes.
    expect(new Set(ends)).toEqual(new Set([from, to]));
  });
}

test("without the key the files of a protected workspace show nothing", () => {
  const root = anAccount(locks.old);
  const folder = new WorkspaceManager(root).dirFor("default");
  for (const name of WORKSPACE_DBS) {
    expect(readFileSync(join(folder, name)).includes("secret")).toBe(false);
    // A missing key and a wrong key must both fail on opening, rather than yield an empty
    // database.
    expect(() => openDatabase(join(folder, name))).toThrow();
    expect(() => openDatabase(join(folder, name), fromHex(locks.new.key))).toThrow();
  }
  expect(readFileSync(join(folder, "settings.json"), "utf8")).not.toContain("maxSteps");
  expect(readFileSync(join(folder, "mcp.json"), "utf8")).not.toContain("TOKEN");
});

test("a change that cannot be made leaves everything as it was", () => {
  const root = anAccount(locks.old);
  const registry = new WorkspaceManager(root);
  const folder = registry.dirFor("default");
  // Called three times with the same keys: the first two calls must fail without a trace, so that
  // the third can still start from the old key.
  const change = () =>
    rekeyFolder(folder, {
      oldKey: fromHex(locks.old.key),
      newKey: fromHex(locks.new.key),
      newLock: locks.new.lock,
      record: (lock) => registry.setLock("default", lock),
    });

  // Somebody still works in the last database to be copied.
  const open = openDatabase(join(folder, "sync.db"), fromHex(locks.old.key));
  // While this connection is open, leaveWal can't take sync.db out of its log mode and rekeyFolder
  // throws. The other databases have already been copied to the side folder by then, and that has
  // to go again.
  open.prepare("INSERT INTO kept VALUES ('more')").run();
  expect(change).toThrow();
  open.close();
  // The additional row does no harm here, because readBack looks only at the first row of each
  // table.
  expect(readBack(root, [locks.old])).toBe(locks.old);

  const settings = readFileSync(join(folder, "settings.json"));
  // Unreadable settings stop the change, whereas unreadable connections or drafts would just be
  // left out of the new files.
  writeFileSync(join(folder, "settings.json"), "damaged");
  expect(change).toThrow("settings of this workspace cannot be read");
  writeFileSync(join(folder, "settings.json"), settings);
  expect(readBack(root, [locks.old])).toBe(locks.old);

  change();
  expect(readBack(root, [locks.new])).toBe(locks.new);
});

test.each(["[1,null]", '{"kdf":', ""])(
  "a damaged lock (%j) locks nobody out, though another device has set a new password",
  (damage) => {
    const root = anAccount(locks.old);
    const registry = new WorkspaceManager(root);
    // The list now has the new lock while the files still need the old one, so the list can't help
    // out when a lock file is damaged.
    registry.setLock("default", locks.new.lock);
    const folder = registry.dirFor("default");
    // The damage adds up, as the test doesn't restore lock.json before it spoils the copy. The
    // second round therefore depends on the first start having mended lock.json from the copy.
    for (const name of ["lock.json", "lock-copy.json"]) {
      writeFileSync(join(folder, name), damage);
      expect(new WorkspaceManager(root).fileLock("default")).toEqual(locks.old.lock);
    }
  },
);

// Without its lock, another program that opens the database removes the log of the last words.
test.runIf(process.platform === "linux")("a look at open files ends no lock on them", () => {
  const folder = mkdtempSync(join(scratch, "open-"));
  const path = join(folder, "documents.db");
  const database = openDatabase(path);
  database.exec("CREATE TABLE words (word)");
  // Picks the lines for this file by its inode. The colon before and the space after keep a longer
  // number from matching.
  const locks = () =>
    readFileSync("/proc/locks", "utf8")
      .split("\n")
      .filter((line) => line.includes(`:${statSync(path).ino} `));
  expect(locks()).toHaveLength(1);
  // On POSIX systems, closing any descriptor of a file drops all locks the process holds on it
  // through fcntl. Looking at the file must therefore not open and close it carelessly while the
  // database is in use. Null means that the file isn't encrypted.
  expect(lockOfFiles(folder)).toBeNull();
  expect(locks()).toHaveLength(1);
  database.close();
  expect(lockOfFiles(folder)).toBeNull();
});
