/*
 * Runs small households of devices, mostly a laptop and a desktop, against one test server and
 * checks what each sees of the other's workspaces, documents, timers and passwords. Each test gets
 * a new household, while the server is shared by all of them. Devices are driven through `page`,
 * their changes travel over the server's sync route, and results are polled with `eventually`
 * because they arrive in their own time. Some tests go past the page and read, copy or damage the
 * files in a device's profile folder.
 */
import { randomBytes } from "node:crypto";
import { cpSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { DocumentStore } from "../../main/documents/document-store.ts";
import { openDatabase } from "../../main/store/sqlite.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
/**
 * Static imports are evaluated before any statement of the module, so this one has to be dynamic
 * to come after the address is set.
 */
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

let home: Household;
/**
 * Undo functions that `afterEach` runs, so that a test which fails halfway doesn't leave its fault
 * to the next one. A test may also call its own undo function earlier, so each must bear being
 * called twice.
 */
const restores: (() => void)[] = [];
/** The server still answers, but neither accepts nor sends changes. */
function cutLine(): () => void {
  // The pattern has no anchors, so it hits every address that contains `/v1/sync`, while other
  // routes go on answering. The huge count makes the fault last until it is lifted.
  const restore = server.fail(/\/v1\/sync/, { status: 503 }, { times: 1e9 });
  restores.push(restore);
  return restore;
}
// `void` drops the assigned value, because Vitest takes a function returned from `beforeEach` for
// a cleanup step.
beforeEach(() => void (home = household(server, startHost)));
afterEach(async () => {
  // `splice(0)` empties the list while handing out its contents, so no undo function is carried
  // into the next test. The faults are lifted before the household closes.
  for (const restore of restores.splice(0)) restore();
  await home.close();
});

test("a note written here stands on the other device, and so do edits made without a line", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  await eventually(async () => expect(await desktop.page.syncSocketConnected()).toBe(true));
  const note = await laptop.page.docsCreate({ type: "note", title: "Shopping", body: "Milk" });
  // The desktop isn't told to sync here, so the note has to reach it unasked.
  await eventually(async () => expect(await desktop.titles()).toEqual(["Shopping"]));
  const status = await laptop.page.syncNow();
  expect(status.sync).toMatchObject({ pendingPush: 0, lastError: null, bootstrapRequired: false });

  const restore = server.fail(/\/v1\/sync/, { status: 503 }, { times: 1e9 });
  // The two devices change different fields of the same note. Both edits must survive: the title
  // "Saturday" from the desktop and the body "Milk\nBread" from the laptop. If the later document
  // replaced the earlier one whole, one of them would be lost.
  await laptop.page.docsUpdate(note.id, { body: "Milk\nBread" });
  await desktop.page.docsUpdate(note.id, { title: "Saturday" });
  await desktop.page.docsCreate({ type: "note", title: "Second" });
  // Waits until the desktop has really met the 503. Otherwise the line could be back before any
  // attempt had failed.
  await eventually(async () => {
    expect((await desktop.page.accountStatus()).sync?.lastError).toContain("HTTP 503");
  });
  restore();
  for (const { page } of [laptop, desktop]) {
    await eventually(async () => {
      const documents = await page.docsList({ type: "note" });
      expect(documents.map(({ title, body }) => ({ title, body }))).toEqual(
        expect.arrayContaining([
          { title: "Saturday", body: "Milk\nBread" },
          { title: "Second", body: "" },
        ]),
      );
    });
  }
});

test("every workspace of the account syncs, open or not", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  // Creating a workspace also makes it the active one, so the returned `activeId` is the id of
  // "Work" and the next note lands there.
  const { activeId: work } = (await laptop.page.workspaceCreate({ name: "Work" })) as {
    activeId: string;
  };
  await laptop.page.docsCreate({ type: "note", title: "Plan" });
  await eventually(async () => {
    const names = (await desktop.page.workspacesList()).map(({ name }) => name);
    expect(names).toContain("Work");
  });
  await desktop.page.workspaceSwitch(work);
  await eventually(async () => expect(await desktop.titles()).toEqual(["Plan"]));

  // From here the desktop is in "default" and the laptop in "Work", so each writes into a
  // workspace that the other doesn't have open.
  await desktop.page.workspaceSwitch("default");
  await desktop.page.docsCreate({ type: "note", title: "At home" });
  await laptop.page.docsCreate({ type: "note", title: "Budget" });
  // Switching to the workspace in order to look would open it and defeat the check, so the titles
  // are read from the stored file.
  await eventually(() => expect(storedTitles(desktop, work)).toEqual(["Budget", "Plan"]));
  await eventually(() => expect(storedTitles(laptop, "default")).toEqual(["At home"]));
});

test("what arrives for a locked workspace is there when it is unlocked, and its own unsent edits hold a sign-out up", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  const password = "open sesame";
  const created = await laptop.page.workspaceCreate({ name: "Diary", password });
  const id = (created as { activeId: string }).activeId;
  await laptop.page.docsCreate({ type: "note", title: "Monday" });
  await laptop.page.syncNow();
  await laptop.page.workspaceSwitch("default");

  await eventually(async () => expect(await desktop.page.workspacesList()).toHaveLength(2));
  // Switching to a workspace with a password doesn't throw. It reports that the password is
  // needed, and `workspaceUnlock` does the opening.
  expect(await desktop.page.workspaceSwitch(id)).toEqual({ status: "needs-password", id });
  await desktop.page.workspaceUnlock({ id, password });
  await eventually(async () => expect(await desktop.titles()).toEqual(["Monday"]));
  await desktop.page.docsCreate({ type: "note", title: "Tuesday" });
  await desktop.page.syncNow();

  // The laptop is in "default" now, with "Diary" locked. This round has to fetch "Tuesday" all the
  // same: the line is cut before the unlocking, so whatever shows up afterwards must already have
  // been on the laptop.
  await laptop.page.syncNow();
  const restore = cutLine();
  await laptop.page.workspaceUnlock({ id, password });
  expect(await laptop.titles()).toEqual(["Monday", "Tuesday"]);

  await laptop.page.docsCreate({ type: "note", title: "Wednesday" });
  // "Wednesday" was written without a line, and its workspace is left before the line returns. The
  // change is now stuck behind the password, which is why the sign-out is refused although the
  // server accepts changes again.
  await laptop.page.workspaceSwitch("default");
  restore();
  const refused = await laptop.page.accountSignOut();
  expect(refused).toMatchObject({ ok: false, reason: "sync-pending" });
  expect(refused).toHaveProperty("message", expect.stringContaining("Unlock it"));
  await laptop.page.workspaceUnlock({ id, password });
  expect(await laptop.page.accountSignOut()).toEqual({ ok: true });
  // The sign-out that succeeded must have sent "Wednesday" first, since no sync was asked for
  // after the unlocking.
  await eventually(async () => {
    expect(await desktop.titles()).toEqual(["Monday", "Tuesday", "Wednesday"]);
  });
});

test("what is written just before a workspace is locked reaches the other device", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  const opened = await laptop.page.workspaceCreate({ name: "Diary", password: "plum" });
  const { activeId: id } = opened as { activeId: string };
  await laptop.page.docsCreate({ type: "note", title: "Last words" });
  // No sync is requested between writing and locking, so the note must get out without the test's
  // help.
  await laptop.page.workspaceLock();

  await eventually(async () => {
    expect((await desktop.page.workspacesList()).map((one) => one.id)).toContain(id);
  });
  await desktop.page.workspaceUnlock({ id, password: "plum" });
  await eventually(async () => expect(await desktop.titles()).toEqual(["Last words"]));
});

test("a computer that starts at its lock screen hears the news, also after a first round that failed", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  await desktop.page.workspaceCreate({ name: "Diary", password: "plum" });
  await desktop.page.syncNow();
  await desktop.quit();
  // The line is cut before the start and mended only once the lock screen is confirmed, so the
  // first round falls into the outage.
  const restore = cutLine();
  await desktop.start();
  expect(await desktop.page.workspaceState()).toMatchObject({ locked: true });
  restore();
  const names = async () => (await desktop.page.workspacesList()).map(({ name }) => name);
  // Two workspaces, one after the other: the second shows that the desktop goes on listening after
  // the first news. It is never unlocked during this.
  for (const name of ["Garden", "Trip"]) {
    await laptop.page.workspaceCreate({ name });
    await eventually(async () => expect(await names()).toContain(name));
  }
});

test("a sign-out with the key forgotten leaves no key and no sign-in behind, and warns of changes in any workspace", async () => {
  const laptop = await home.device("laptop");
  await laptop.page.workspaceCreate({ name: "Work" });
  await laptop.page.syncNow();
  const restore = cutLine();
  await laptop.page.docsCreate({ type: "note", title: "Only here" });
  // The unsent note is in "Work" while "default" is active, so `pending: 1` can only come from
  // counting a workspace that isn't open.
  await laptop.page.workspaceSwitch("default");
  expect(await laptop.page.accountSignOut({ forgetKey: true })).toMatchObject({
    ok: false,
    reason: "sync-pending",
    pending: 1,
  });
  expect((await laptop.page.accountStatus()).signedIn).toBe(true);
  restore();
  expect(await laptop.page.accountSignOut({ forgetKey: true })).toEqual({ ok: true });
  await eventually(async () => expect(await laptop.page.workspacesList()).toEqual([]));
  await laptop.quit();

  const key = Buffer.from(home.vaultKeyHex, "hex");
  // The key is searched for as hex text, as raw bytes and as base64. The name `refreshToken`
  // stands for the sign-in.
  const spellings = [home.vaultKeyHex, key, key.toString("base64"), "refreshToken"];
  const inCredentials = Buffer.from('"account.session"');
  for (const file of filesIn(laptop.profile)) {
    const bytes = readFileSync(file);
    // Base64 in a `"value"` entry would hide a secret from a plain search, so such entries are
    // decoded and searched too. Latin-1 turns each byte into one character, which lets the pattern
    // run over binary files without decoding errors.
    const sealedTexts = [...bytes.toString("latin1").matchAll(/"value": "([^"]+)"/g)].map(
      ([, text]) => Buffer.from(text!, "base64"),
    );
    for (const content of [bytes, ...sealedTexts]) {
      for (const spelling of [...spellings, inCredentials]) {
        expect(content.includes(spelling), `${file} holds a secret`).toBe(false);
      }
    }
  }
});

test("a sign-out from the lock screen counts what is behind it", async () => {
  const laptop = await home.device("laptop");
  const password = "open sesame";
  await laptop.page.workspaceCreate({ name: "Diary", password });
  await laptop.page.syncNow();
  const restore = cutLine();
  await laptop.page.docsCreate({ type: "note", title: "Only here" });
  // The note is written without a line and then locked in. The line is back before the sign-out,
  // so the lock is what holds the change up, and the count of 1 must be known without the
  // password.
  await laptop.page.workspaceLock();
  restore();
  expect(await laptop.page.accountSignOut()).toMatchObject({ ok: false, pending: 1 });
  expect(await laptop.page.accountSignOut({ force: true })).toEqual({ ok: true });
});

test("where no line for notices can be had, changes come all the same", async () => {
  // A `function` and not an arrow, because an arrow can't be called with `new`. It is in place
  // before the devices are made, so each attempt to open a socket throws.
  vi.stubGlobal("WebSocket", function () {
    throw new Error("This network lets nothing but pages through.");
  });
  restores.push(() => vi.unstubAllGlobals());
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  await laptop.page.docsCreate({ type: "note", title: "By another road" });
  await eventually(async () => expect(await desktop.titles()).toEqual(["By another road"]));
  // Confirms that the note didn't come over a socket after all.
  expect(await desktop.page.syncSocketConnected()).toBe(false);
});

test("copies into another workspace reach it on every device", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  const created = await laptop.page.workspaceCreate({ name: "Work" });
  const work = (created as { activeId: string }).activeId;
  const note = await laptop.page.docsCreate({ type: "note", title: "Plan" });
  // The laptop is in "Work" after creating it. The active workspace isn't offered as a target, and
  // copying into it is rejected below.
  expect(await laptop.page.docsCopyTargets()).toEqual(["default"]);
  expect(await laptop.page.docsCopyToWorkspace([note.id], "default")).toEqual({ copied: 1 });
  await expect(laptop.page.docsCopyToWorkspace([note.id], work)).rejects.toThrow("you're in");
  await eventually(async () => expect(await desktop.titles()).toEqual(["Plan"]));
});

test("a timer started here rings once on the other device", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  // The timer runs for only three seconds, so the desktop should be connected before it starts.
  await eventually(async () => expect(await desktop.page.syncSocketConnected()).toBe(true));
  const startedAt = Date.now();
  await laptop.page.docsCreate({
    type: "timer",
    title: "Tea",
    data: {
      status: "running",
      durationMs: 3000,
      startedAt: new Date(startedAt).toISOString(),
      endsAt: new Date(startedAt + 3000).toISOString(),
      onFire: ["system-notification"],
    },
  });
  await eventually(() => expect(desktop.notifications()).toEqual(["Tea"]));
  // Each device is told that the other one has rung too.
  for (const { page } of [laptop, desktop, laptop]) await page.syncNow();
  // One "Tea" on each device: the extra rounds of syncing must not make either ring again.
  expect([laptop.notifications(), desktop.notifications()]).toEqual([["Tea"], ["Tea"]]);
});

test("a password set on one device opens the workspace on the other, whose files then follow", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  await laptop.page.docsCreate({ type: "note", title: "Secret" });
  await eventually(async () => expect(await desktop.titles()).toEqual(["Secret"]));
  // "default" had no password until now and its note has already been synced, so the desktop holds
  // an unencrypted copy that has to change over.
  await laptop.page.workspaceSetPassword({ newPassword: "open sesame" });
  await eventually(async () => {
    expect((await desktop.page.workspacesList())[0]?.encrypted).toBe(true);
  });
  // The password takes effect on the desktop through a restart: it comes up locked, and the
  // unlocking below is the first use of the new password there.
  await desktop.quit();
  await desktop.start();
  expect(await desktop.page.workspaceState()).toMatchObject({ locked: true });
  const unlock = (password: string) => desktop.page.workspaceUnlock({ id: "default", password });
  await expect(unlock("wrong")).rejects.toThrow("Incorrect password.");
  await unlock("open sesame");
  expect(await desktop.titles()).toEqual(["Secret"]);
  const file = filesIn(desktop.profile).find((path) => path.endsWith("default/documents.db"));
  // An unencrypted SQLite file begins with the text "SQLite format 3", so its first six bytes
  // would give it away.
  expect(readFileSync(file!).subarray(0, 6).toString("latin1")).not.toBe("SQLite");

  await desktop.page.docsCreate({ type: "note", title: "Still in step" });
  await eventually(async () => expect(await laptop.titles()).toHaveLength(2));
});

test("damaged sync databases are made anew, and cost no document and no start", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  const { activeId: work } = (await laptop.page.workspaceCreate({ name: "Work" })) as {
    activeId: string;
  };
  await laptop.page.workspaceSwitch("default");
  await laptop.page.docsCreate({ type: "note", title: "Here" });
  await eventually(async () => expect(await desktop.titles()).toEqual(["Here"]));
  await laptop.quit();
  // Written while the laptop is off. After the damage it must fetch "There" and still hold "Here"
  // exactly once.
  await desktop.page.docsCreate({ type: "note", title: "There" });
  await desktop.page.syncNow();
  // Matches `sync.db` and its write-ahead log `sync.db-wal`, but not `documents.db`. The minimum
  // of three guards against a pattern that finds too little to damage.
  const damaged = filesIn(laptop.profile).filter((path) => /sync\.db(-wal)?$/.test(path));
  expect(damaged.length).toBeGreaterThanOrEqual(3);
  for (const path of damaged) writeFileSync(path, "no database at all ".repeat(500));

  await laptop.start();
  await eventually(async () => expect(await laptop.titles()).toEqual(["Here", "There"]));
  expect((await laptop.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  expect(await laptop.page.workspacesList()).toHaveLength(2);
  expect(await laptop.page.docsCopyTargets()).toEqual([work]);
  // The rebuilt laptop must not send its documents as new ones, which would show here as a second
  // "Here".
  expect(await desktop.titles()).toEqual(["Here", "There"]);
});

test("nothing of a syncing device stays open after it quits", async () => {
  const count = () => {
    // Requests leave their connections open for the next ones.
    const passing = ["Immediate", "FSReqCallback", "TCPSocketWrap"];
    return process.getActiveResourcesInfo().filter((name) => !passing.includes(name));
  };
  const lines: WebSocket[] = [];
  // Behaves like the real socket but keeps a reference to each one opened, so that their states
  // can be checked after the device has quit.
  class CountedSocket extends WebSocket {
    constructor(...address: ConstructorParameters<typeof WebSocket>) {
      super(...address);
      lines.push(this);
    }
  }
  vi.stubGlobal("WebSocket", CountedSocket);
  restores.push(() => vi.unstubAllGlobals());
  const laptop = await home.device("laptop");
  // One full start and quit comes before the first count, so what the process opens once and keeps
  // is already in `before`.
  await laptop.quit();
  const before = count();
  await laptop.start();
  await laptop.page.workspaceCreate({ name: "Diary", password: "one" });
  await laptop.page.docsCreate({ type: "note", title: "Hello" });
  await laptop.page.workspaceSwitch("default");
  await eventually(async () => expect(await laptop.page.syncSocketConnected()).toBe(true));
  await laptop.page.docsCreate({ type: "note", title: "Last word" });
  await laptop.quit();
  // Handles may close a little after `quit` returns, so the count is polled. At most as many as
  // before may remain.
  await eventually(() => expect(count().length).toBeLessThanOrEqual(before.length));
  await eventually(() => {
    expect(lines.map(({ readyState }) => readyState)).toEqual(lines.map(() => WebSocket.CLOSED));
  });
  // Without this, the comparison above would also pass on an empty list.
  expect(lines.length).toBeGreaterThan(1);
  // Lists the process's open file descriptors through `/proc`, which ties this test to Linux. A
  // descriptor can be gone by the time its link is read, such as the one used for listing the
  // folder, and then it is skipped.
  const open = readdirSync("/proc/self/fd").flatMap((fd) => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`);
    } catch {
      return [];
    }
  });
  expect(open.filter((path) => path.startsWith(laptop.profile))).toEqual([]);
});

test("a photo that was not sent before its workspace was locked goes out when that is unlocked", async () => {
  const [laptop, desktop] = [await home.device("laptop"), await home.device("desktop")];
  const diary = { name: "Diary", password: "plum" };
  await laptop.page.workspaceCreate(diary);
  const id = (await laptop.page.workspaceState()).activeId!;
  // Random bytes don't compress. A million of them become 1,333,336 characters of base64, so the
  // photo is still large when it is sent.
  const photo = randomBytes(1e6).toString("base64");
  const body = `![Rome](data:image/png;base64,${photo})`;
  await laptop.page.docsCreate({ type: "note", title: "Trip", body });
  // Leaves the workspace right after writing, with no sync asked for in between.
  await laptop.page.workspaceSwitch("default");
  await laptop.page.workspaceUnlock({ id, ...diary });
  // The desktop may not have heard of "Diary" yet, so the unlocking itself is retried until it
  // succeeds.
  await eventually(() => desktop.page.workspaceUnlock({ id, ...diary }));
  await eventually(async () => expect(await desktop.titles()).toEqual(["Trip"]));
});

/**
 * Goes through all subfolders and returns full paths of plain files only. Being a `const`, it can
 * be used by the tests above only because their bodies run after the module has loaded.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));

/** The contents of a closed workspace, read without the application. */
function storedTitles(device: Device, workspaceId: string): string[] {
  const file = filesIn(device.profile).find((path) => path.endsWith(`${workspaceId}/documents.db`));
  // No key is passed, so this is for workspaces without a password. The database is closed in
  // `finally`, as `eventually` may call this many times.
  const database = openDatabase(file!);
  try {
    return new DocumentStore(database)
      .list({ type: "note" })
      .map(({ title }) => title)
      .sort();
  } finally {
    database.close();
  }
}

test("a sign-out that was refused is completed when the window closes, or after the program has died", async () => {
  const laptop = await home.device("laptop");
  // The line stays cut to the end of the test, so the sign-out has to be completed without the
  // note ever being sent.
  cutLine();
  await laptop.page.docsCreate({ type: "note", title: "Only here" });
  expect(await laptop.page.accountSignOut()).toMatchObject({ ok: false });
  const killed = `${laptop.profile}-killed`;
  // Copied while the laptop is still running, right after the refusal. The copy is what a program
  // that died at this moment would leave on disk, while the original goes through an orderly quit.
  // Both must come up signed out.
  cpSync(laptop.profile, killed, { recursive: true });
  await laptop.quit();
  await laptop.start();
  for (const { page } of [laptop, await home.device("laptop", { profile: killed })]) {
    expect((await page.accountStatus()).signedIn).toBe(false);
  }
});
