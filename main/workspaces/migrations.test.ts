/*
 * Builds profile folders on disk in the layouts of earlier versions, runs the migration on them,
 * and reads the files back. Most tests start from one shared old profile with two accounts, and
 * vary it by adding files, running the migration twice, or interrupting it. The expected end state
 * of a full split is kept in one helper, so an interrupted run is held to the same result as a run
 * over a half-made copy. The last test goes through the workspace manager instead, for the older
 * layout without workspaces.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { killedAtEveryWrite } from "../../tests/stand-ins/killed-process.ts";
import { migrateToAccountScoped } from "./migrations.ts";
import { WorkspaceManager } from "./registry.ts";

const scratch = mkdtempSync(join(tmpdir(), "migrations-"));
afterAll(() => rmSync(scratch, { recursive: true }));

/** Writes files by path; a text goes in as it is, anything else as JSON. */
function aFolder(files: Record<string, unknown>): string {
  const root = mkdtempSync(join(scratch, "profile-"));
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    const text = typeof content === "string" ? content : JSON.stringify(content);
    writeFileSync(join(root, path), text);
  }
  return root;
}

const readJson = (root: string, path: string) =>
  JSON.parse(readFileSync(join(root, path), "utf8")) as Record<string, unknown>;

/**
 * Without an account the key is left out altogether. That is also the form in an account's own
 * list, where the migration has removed `accountId`.
 */
const entry = (id: string, accountId?: string) => ({
  id,
  name: id,
  ...(accountId && { accountId }),
});

/**
 * The active workspace a2 is not the first, so taking the first session found would give that of
 * a1. The entry "stray" has no account, so the old list is renamed to `workspaces.json.v1` and not
 * deleted.
 */
const oldProfile = {
  "workspaces.json": {
    version: 1,
    activeId: "a2",
    workspaces: [entry("a1", "ann"), entry("b1", "bob"), entry("a2", "ann"), entry("stray")],
  },
  "workspace-keys.json": { "workspace.a1.key": "sealed-a1" },
  "workspaces/a1/documents.db": "documents of a1",
  "workspaces/a1/search.db": "index",
  "workspaces/a1/search.db-wal": "index",
  "workspaces/a1/tasks.db": "tasks",
  "workspaces/a1/google-calendar/x-tokens.json": "token",
  "workspaces/a1/mcp-credentials.json": { "account.session": "session of a1" },
  "workspaces/a2/documents.db": "documents of a2",
  "workspaces/a2/mcp-credentials.json": { "account.session": "session of a2", other: "secret" },
  "workspaces/b1/documents.db": "documents of b1",
};

function expectSplit(root: string) {
  expect(readJson(root, "accounts/ann/workspaces.json")).toEqual({
    version: 2,
    activeId: "a2",
    workspaces: [entry("a1"), entry("a2")],
  });
  // The old active id a2 belongs to ann, so bob falls back to his first workspace.
  expect(readJson(root, "accounts/bob/workspaces.json")).toMatchObject({ activeId: "b1" });
  const copied = join(root, "accounts/ann/workspaces");
  expect(readdirSync(copied).sort()).toEqual(["a1", "a2"]);
  // The search index files are missing on purpose: they are deleted before the folder is moved.
  expect(readdirSync(join(copied, "a1")).sort()).toEqual([
    "documents.db",
    "google-calendar",
    "mcp-credentials.json",
    "tasks.db",
  ]);
  expect(readJson(root, "workspace-keys.json")["workspace.ann.a1.key"]).toBe("sealed-a1");
  expect(readJson(root, "device-install.json")["account.session"]).toBe("session of a2");
  expect(existsSync(join(root, "workspaces.json"))).toBe(false);
}

test("an old session is taken over once, and a damaged file of secrets is kept", () => {
  // A session that the device already has wins over those in the workspaces.
  for (const device of [undefined, { "account.session": "own session" }]) {
    const root = aFolder({ ...oldProfile, ...(device && { "device-install.json": device }) });
    migrateToAccountScoped(root);
    const { "account.session": session, ...rest } = readJson(root, "device-install.json");
    expect(session).toBe(device ? "own session" : "session of a2");
    // The user signs out.
    writeFileSync(join(root, "device-install.json"), JSON.stringify(rest));
    // `rest` still holds the marker `account.session.taken`. The second run finds the workspace
    // ids in the `.v1` list, sees the marker and writes nothing.
    migrateToAccountScoped(root);
    expect(readJson(root, "device-install.json")).toEqual(rest);
  }

  const root = aFolder({ ...oldProfile, "device-install.json": '{"account.keptVaultKeys": "key' });
  migrateToAccountScoped(root);
  const kept = readdirSync(root).find((name) => name.startsWith("device-install.json.unreadable"));
  expect(readFileSync(join(root, kept!), "utf8")).toContain("keptVaultKeys");
});

test("killed at any moment, the split of an old profile is carried through at the next start", async () => {
  const folders = await killedAtEveryWrite({
    module: new URL("../../tests/stand-ins/crash-operations.ts", import.meta.url).href,
    operation: "migrateToAccountScoped",
    folder: aFolder(oldProfile),
  });
  // With an empty list, the loop below would pass without checking anything.
  expect(folders.length).toBeGreaterThan(10);
  for (const folder of folders) {
    migrateToAccountScoped(folder);
    expectSplit(folder);
  }
});

test("no workspace stays in the old place as well, also if an earlier version has copied it", () => {
  const root = aFolder(oldProfile);
  migrateToAccountScoped(root);
  expect(readdirSync(join(root, "workspaces"))).toEqual([]);
  // Puts a1 back in the old place. The next run finds it in the `.v1` list, sees that ann's folder
  // has it too, and deletes the old one.
  cpSync(join(root, "accounts/ann/workspaces/a1"), join(root, "workspaces/a1"), {
    recursive: true,
  });
  migrateToAccountScoped(root);
  expect(readdirSync(join(root, "workspaces"))).toEqual([]);
});

test("a copy that an earlier version left half made is made again", () => {
  // Ann has no list yet, so her account counts as unfinished and the partial folder is replaced.
  // If it were kept, `tasks.db` and the others would be missing from a1.
  const root = aFolder({ ...oldProfile, "accounts/ann/workspaces/a1/documents.db": "docu" });
  migrateToAccountScoped(root);
  expectSplit(root);
});

test("an account that already has its list is left alone", () => {
  const root = aFolder(oldProfile);
  const list = { version: 2, activeId: "new", workspaces: [entry("new")] };
  // The list alone marks ann as complete, so she is skipped, although her workspaces are still in
  // the old place.
  cpSync(aFolder({ "workspaces.json": list }), join(root, "accounts/ann"), { recursive: true });
  migrateToAccountScoped(root);
  expect(readJson(root, "accounts/ann/workspaces.json")).toEqual(list);
});

test("a list without accounts stays as it is", () => {
  const list = { activeId: "x", workspaces: [entry("x")] };
  const root = aFolder({ "workspaces.json": list });
  migrateToAccountScoped(root);
  expect(readJson(root, "workspaces.json")).toEqual(list);
});

test("files from before there were workspaces move into the default one", () => {
  const root = aFolder({
    "documents.db": "documents",
    "documents.db-wal": "more",
    "settings.json": { maxSteps: 5 },
    "google-calendar/x-tokens.json": "token",
  });
  const registry = new WorkspaceManager(root);
  expect(registry.list()).toMatchObject([{ id: "default", name: "Family" }]);
  expect(readdirSync(registry.dirFor("default")).sort()).toEqual([
    "documents.db",
    "documents.db-wal",
    "google-calendar",
    "settings.json",
  ]);
  // Nothing else may stay behind in the root, and the list must have been written.
  expect(readdirSync(root).sort()).toEqual(["workspaces", "workspaces.json"]);
});
