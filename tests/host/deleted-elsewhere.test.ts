// A workspace is deleted on one computer while another one is off for so long that the server no
// longer has the changes made in it.

import { afterAll, expect, test, vi } from "vitest";
import { AccountClock } from "../../main/account/account-clock.ts";
import { AccountManager } from "../../main/account/account-manager.ts";
import { SyncTransport } from "../../main/sync/client/transport.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device } from "../stand-ins/device.ts";
import { holdChangesBack } from "../stand-ins/held-changes.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

/**
 * The same words serve as a note, a memory, a chat and a draft, so one search at the end finds
 * them wherever a case put them.
 */
const TEXT = "Who is the murderer?";
/**
 * A case without `write` is the counterpart: nothing new was written, so the workspace must go.
 */
const cases: {
  name: string;
  write?: (desk: Device) => Promise<unknown>;
  /** The server tells the computer that was off a false time. */
  falseDate?: string;
}[] = [
  {
    name: "a new note brings it back, and both computers say so",
    write: ({ page }) => page.docsCreate({ type: "note", title: TEXT }),
  },
  {
    name: "something that the assistant was to remember brings it back",
    write: ({ page }) => page.docsCreate({ type: "memory", title: TEXT }),
  },
  {
    name: "a new chat, which is on no other computer, brings it back",
    write: ({ page }) => page.chatSend({ text: TEXT }),
  },
  {
    name: "a new chat brings it back also if the server names a false date",
    write: ({ page }) => page.chatSend({ text: TEXT }),
    falseDate: new Date(0).toUTCString(),
  },
  {
    name: "a message that is half written brings it back",
    write: ({ page }) => page.formDraftsKeep({ "chat rail": TEXT }),
  },
  { name: "it goes without anything new, and its window moves on" },
];
for (const { name, write, falseDate } of cases) {
  test(`a workspace deleted during a long absence: ${name}`, async () => {
    const home = household(server, startHost);
    const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
    const created = await laptop.page.workspaceCreate({ name: "Novel" });
    const id = created.status === "open" ? created.activeId : "";
    await laptop.page.docsCreate({ type: "note", title: "Chapter 1" });
    await eventually(() => desk.page.workspaceSwitch(id));
    await eventually(async () => expect(await desk.titles()).toEqual(["Chapter 1"]));
    // Written before the absence, so it is no reason to keep the workspace. The last case has this
    // chat too and still expects the deletion to win.
    await desk.page.chatSend({ text: "An old chat goes with its workspace" });

    const fault = { status: 503 };
    // Only the desk's requests fail, and they do so until mend() is called. The laptop goes on
    // syncing, while what the desk writes stays on the desk.
    const mend = server.fail(/\/v1\//, fault, { times: 1e9, device: desk.deviceId });
    await laptop.page.workspaceSwitch("default");
    await laptop.page.workspaceDelete(id);
    await write?.(desk);
    await desk.quit();
    const { accountId } = await laptop.page.syncNow();
    // Runs after the laptop's sync has sent the deletion and before the desk can connect again, so
    // the desk comes back too late to read the old changes.
    server.pruneLog(accountId!, id, 1e9);
    mend();
    // The real method is taken before the spy replaces it, or the replacement would call itself
    // without end. It passes the server's date on unchanged, except in the case that has a false
    // one.
    const { compare } = AccountClock.prototype;
    const clock = vi.spyOn(AccountClock.prototype, "compare").mockImplementation(function (
      this: AccountClock,
      date,
      sentMs,
    ) {
      compare.call(this, falseDate ?? date, sentMs);
    });
    await desk.start();

    // Both computers must end with the same list, whichever way the case goes.
    const names = write ? ["Family", "Novel"] : ["Family"];
    await eventually(async () => {
      for (const { page } of [laptop, desk]) {
        await page.syncNow();
        expect((await page.workspacesList()).map((workspace) => workspace.name)).toEqual(names);
      }
      const { news = [] } = await desk.page.workspaceState();
      expect(news.join()).toContain(write ? "It stays" : "was deleted on another");
    });
    const chats = (await desk.page.conversationsList()).map(({ title }) => title);
    const found = [...(await desk.titles()), ...(await desk.titles("memory")), ...chats];
    // When the workspace stays, its old note must be there too, and not just what was new. When it
    // goes, the desk shows another workspace, where neither text is found.
    expect(found.includes("Chapter 1")).toBe(write !== undefined);
    const drafts = Object.values(await desk.page.formDraftsGet());
    expect([...found, ...drafts].includes(TEXT)).toBe(write !== undefined);
    const told = (await laptop.page.workspaceState()).news?.join();
    // The laptop deleted the workspace, so it has to be told if that was undone, and must not be
    // told so otherwise.
    expect(told?.includes("is back") ?? false).toBe(write !== undefined);
    clock.mockRestore();
    await home.close();
  });
}

// The titles steer the test: "ids", "doesn't say", "hides" and "names" are looked up in them
// below, and each occurs in just one. Rewording a title can therefore switch off what its case is
// meant to try.
test.each([
  "the server hides what was written in it since",
  "the server names the computer that deleted it as the writer of that",
  "the server has given its computers ids like the name of merged content",
  "the computer that deleted it doesn't say what it had seen",
])("a workspace deleted elsewhere stays if %s", async (how) => {
  const signIn: typeof server.signIn = async (...of) => {
    const signedIn = await server.signIn(...of);
    const { session } = signedIn;
    // Replaces the first eight characters with zeros and keeps the rest, so the computers' ids
    // still differ from each other.
    if (how.includes("ids")) session.deviceId = `00000000${session.deviceId.slice(8)}`;
    return signedIn;
  };
  const home = household({ signIn }, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const created = await laptop.page.workspaceCreate({ name: "Novel" });
  const id = created.status === "open" ? created.activeId : "";
  await laptop.page.docsCreate({ type: "note", title: "Chapter 1" });
  await laptop.page.syncNow();
  await laptop.page.workspaceSwitch("default");
  await laptop.quit();
  await eventually(() => desk.page.workspaceSwitch(id));
  await eventually(async () => expect(await desk.titles()).toEqual(["Chapter 1"]));
  await desk.page.docsCreate({ type: "note", title: TEXT });
  // The note has reached the server, so the desk has nothing left to send. It can't keep the
  // workspace on the ground of unsent changes and has to find out that the laptop deleted it
  // without having seen the note.
  expect((await desk.page.syncNow()).sync).toMatchObject({ pendingPush: 0 });
  await desk.quit();

  // In all four cases the laptop deletes without getting the desk's note. Only the "hides" case
  // keeps this up while the desk looks at the changes; the others end it right after the deletion.
  let lie = holdChangesBack(id);
  if (how.includes("doesn't say"))
    vi.spyOn(AccountManager.prototype, "seenOf").mockRejectedValueOnce(new Error("unknown"));
  await laptop.start();
  await laptop.page.workspaceDelete(id);
  await laptop.page.syncNow();
  if (!how.includes("hides")) lie.mockRestore();
  if (how.includes("names")) {
    const { listChanges } = SyncTransport.prototype;
    // Every change now appears to come from the laptop, including the desk's note. A desk that
    // trusted these ids would conclude that the laptop knew all that was written.
    lie = vi.spyOn(SyncTransport.prototype, "listChanges").mockImplementation(async function (
      this: SyncTransport,
      ...of
    ) {
      const { changes, ...page } = await listChanges.apply(this, of);
      const { deviceId } = laptop;
      return { ...page, changes: changes.map((change) => ({ ...change, deviceId })) };
    });
  }
  await desk.start();
  await eventually(async () => {
    await desk.page.syncNow();
    const { news = [] } = await desk.page.workspaceState();
    // `lie` is by now either the held changes or the false writer. Restoring it in `finally` keeps
    // it out of the next case even if this wait fails.
    expect(news.join()).toContain("It stays");
  }).finally(() => lie.mockRestore());
  await desk.page.workspaceSwitch(id);
  expect(await desk.titles()).toEqual(["Chapter 1", TEXT]);
  await home.close();
});

test("a workspace that was never opened on the computer that deletes it goes as well", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const names = async ({ page }: Device) => (await page.workspacesList()).map(({ name }) => name);
  const created = await laptop.page.workspaceCreate({ name: "Novel" });
  const id = created.status === "open" ? created.activeId : "";
  await laptop.page.docsCreate({ type: "note", title: "Chapter 1" });
  // The desk must know the workspace, and the laptop must have sent its chapter. Otherwise the
  // chapter would be unsent writing, which is a reason for the workspace to stay.
  await eventually(async () => {
    expect(await names(desk)).toContain("Novel");
    expect((await laptop.page.accountStatus()).sync).toMatchObject({ pendingPush: 0 });
  });
  await desk.page.workspaceDelete(id);
  await eventually(async () => {
    const { news = [] } = await laptop.page.workspaceState();
    // The complete list is compared, so the laptop must say this once and nothing else.
    expect(news).toEqual(["“Novel” was deleted on another of your devices."]);
  });
  expect(await names(laptop)).toEqual(["Family"]);
  await home.close();
});

test("a workspace deleted elsewhere stays if something new waits here until it is unlocked for the first time", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const attic = await home.device("attic");
  const created = await laptop.page.workspaceCreate({ name: "Diary", password: "plum" });
  const id = created.status === "open" ? created.activeId : "";
  // The attic unlocks the workspace but the desk doesn't, so the desk will hold a note that it
  // can't read yet.
  await eventually(() => attic.page.workspaceUnlock({ id, password: "plum" }));
  await laptop.page.workspaceSwitch("default");
  // Cut off before the attic writes, the laptop deletes the workspace without knowing of the note.
  const mend = server.fail(/\/v1\//, { status: 503 }, { times: 1e9, device: laptop.deviceId });
  await attic.page.docsCreate({ type: "note", title: TEXT });
  // The order matters: the attic sends its note first, and then the desk fetches it. With the
  // attic off afterwards, the desk is the one that has to object to the deletion.
  for (const { page } of [attic, desk]) await page.syncNow();
  await attic.quit();
  await laptop.page.workspaceDelete(id);
  mend();
  await laptop.page.syncNow();

  await eventually(async () => {
    await desk.page.syncNow();
    expect((await desk.page.workspaceState()).news?.join()).toContain("It stays");
  });
  await desk.page.workspaceUnlock({ id, password: "plum" });
  await eventually(async () => expect(await desk.titles()).toEqual([TEXT]));
  await home.close();
});

test("a workspace deleted while another computer stands at its lock screen stays when that never sent its words", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const created = await laptop.page.workspaceCreate({ name: "Diary", password: "plum" });
  const id = created.status === "open" ? created.activeId : "";
  await eventually(() => desk.page.workspaceUnlock({ id, password: "plum" }));
  const fault = { status: 503 };
  const mend = server.fail(/\/v1\//, fault, { times: 1e9, device: desk.deviceId });
  // This stays unsent, as the desk is cut off and then quits.
  await desk.page.docsCreate({ type: "note", title: TEXT });
  await desk.quit();
  await laptop.page.workspaceSwitch("default");
  await laptop.page.workspaceDelete(id);
  await laptop.page.syncNow();
  mend();
  await desk.start();

  await eventually(async () => {
    const { lockedId, news = [] } = await desk.page.workspaceState();
    // After its restart the desk is locked. It must notice that it has unsent words, and keep the
    // workspace, before anyone has entered the password.
    expect([lockedId, news.join()]).toEqual([id, expect.stringContaining("It stays")]);
    const names = (await laptop.page.workspacesList()).map(({ name }) => name);
    expect(names).toEqual(["Family", "Diary"]);
  });
  await desk.page.workspaceUnlock({ id, password: "plum" });
  expect(await desk.titles()).toEqual([TEXT]);
  await home.close();
});

test("a workspace that was shared and deleted during an absence syncs on where it stays", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const created = await laptop.page.workspaceCreate({ name: "Novel" });
  const id = created.status === "open" ? created.activeId : "";
  await laptop.page.docsCreate({ type: "note", title: "Chapter 1" });
  await eventually(() => desk.page.workspaceSwitch(id));
  await eventually(async () => expect(await desk.titles()).toEqual(["Chapter 1"]));

  // From here on the desk can't learn that the workspace is shared, so Chapter 2 is written in
  // what it still takes for a private one.
  const mend = server.fail(/\/v1\//, { status: 503 }, { times: 1e9, device: desk.deviceId });
  await desk.page.docsCreate({ type: "note", title: "Chapter 2" });
  await desk.quit();
  await laptop.page.sharedWorkspaceShare(id);
  await laptop.page.workspaceSwitch("default");
  await laptop.page.workspaceDelete(id);
  await laptop.page.syncNow();
  mend();
  await desk.start();

  // It is not enough that the workspace stays on the desk. The laptop, which shared and deleted
  // it, must be able to open it again and get both chapters, the unsent one included.
  await eventually(async () => {
    await laptop.page.workspaceSwitch(id);
    expect(await laptop.titles()).toEqual(["Chapter 1", "Chapter 2"]);
  });
  await home.close();
});

test("a workspace deleted elsewhere stays if it was shared, made private and written in meanwhile", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const created = await desk.page.workspaceCreate({ name: "Novel" });
  const id = created.status === "open" ? created.activeId : "";
  // The next log is shorter than this one, as it has nothing of what was deleted.
  for (let draft = 0; draft < 12; draft++) {
    // Each draft is sent before it is deleted, so twelve rounds make the old log long while
    // leaving no note behind.
    const { id: draftId } = await desk.page.docsCreate({ type: "note", title: "Draft" });
    await desk.page.syncNow();
    await desk.page.docsDelete(draftId);
    await desk.page.syncNow();
  }
  await eventually(async () => {
    await laptop.page.syncNow();
    expect(await laptop.page.workspacesList()).toHaveLength(2);
  });
  await laptop.page.syncNow();
  // The laptop has read the long log to its end and misses all that follows. Its position there is
  // a high number, which must not be taken to mean that it has also seen the note in the shorter
  // new log.
  const mend = server.fail(/\/v1\//, { status: 503 }, { times: 1e9, device: laptop.deviceId });
  await desk.page.sharedWorkspaceShare(id);
  await desk.page.sharedWorkspaceUnshare(id);
  await desk.page.docsCreate({ type: "note", title: TEXT });
  await desk.page.syncNow();
  await laptop.page.workspaceDelete(id);
  mend();
  await laptop.page.syncNow();

  await eventually(async () => {
    await desk.page.syncNow();
    expect((await desk.page.workspaceState()).news?.join()).toContain("It stays");
  });
  expect(await desk.titles()).toEqual([TEXT]);
  await home.close();
});

/**
 * `before` is the password at creation and `last` the one at the time of deletion. A row with
 * `before` alone stands for a password that was removed.
 */
const passwords: { name: string; before?: string; last?: string; isOnlyOne?: boolean }[] = [
  { name: "with the password that it was given meanwhile", last: "pear" },
  { name: "with the password that it was changed to", before: "plum", last: "pear" },
  { name: "without the password that was removed", before: "plum" },
  { name: "as the only one has its password too", last: "pear", isOnlyOne: true },
];
for (const { name, before, last, isOnlyOne } of passwords) {
  test(`a deleted workspace that stays ${name}`, async () => {
    const home = household(server, startHost);
    const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
    await laptop.page.workspaceCreate({ name: "Novel", password: before });
    const id = (await laptop.page.workspaceState()).activeId!;
    // A workspace with a password has to be unlocked, and one without is simply switched to. The
    // same computer may need either, depending on the case and the moment.
    const open = ({ page }: Device, password?: string) =>
      password ? page.workspaceUnlock({ id, password }) : page.workspaceSwitch(id);
    await eventually(() => open(desk, before));

    const mend = server.fail(/\/v1\//, { status: 503 }, { times: 1e9, device: desk.deviceId });
    // With its other workspace deleted, the desk has no place to move on to. That alone must keep
    // this one, so no note is written in this case.
    if (isOnlyOne) await desk.page.workspaceDelete("default");
    else await desk.page.docsCreate({ type: "note", title: "Mine" });
    await desk.quit();
    // Happens while the desk is off, as do the new name and the note "Secret". The desk knows none
    // of them when it starts and still has to end up with all three.
    if (last)
      await laptop.page.workspaceSetPassword({ currentPassword: before, newPassword: last });
    else await laptop.page.workspaceRemovePassword({ currentPassword: before! });
    await laptop.page.workspaceRename(id, "Diary");
    await laptop.page.docsCreate({ type: "note", title: "Secret" });
    await laptop.page.workspaceSwitch("default");
    await laptop.page.workspaceDelete(id);
    await laptop.page.syncNow();
    // It would bring back the workspace that the desk has deleted, and this one would have to go there.
    await laptop.quit();
    mend();
    await desk.start();
    await eventually(async () => {
      expect((await desk.page.workspaceState()).news?.join()).toContain("It stays");
    });
    // The desk sends what it kept before the laptop starts, so the laptop finds the workspace on
    // the server.
    await desk.page.syncNow();
    await laptop.start();

    await eventually(async () => {
      const back = (await laptop.page.workspacesList()).find((workspace) => workspace.id === id);
      expect(back).toMatchObject({ name: "Diary", encrypted: last !== undefined });
    });
    const { lockedId, news = [] } = await desk.page.workspaceState();
    // The desk ends at the lock screen in every case, also where the laptop removed the password.
    // It mentions a new password only if there was none before, since otherwise its user already
    // expects to be asked.
    expect([lockedId, news.join().includes("was given a password")]).toEqual([id, !before]);
    // For the removed password the two differ: the desk still opens with "plum", as `last` is
    // missing and `before` takes its place, while the laptop opens without one. In the other cases
    // both use "pear".
    await open(desk, last ?? before);
    await open(laptop, last);
    await eventually(async () => {
      // "Mine" exists only if the desk wrote it, so the case with the only workspace expects
      // "Secret" alone. Both computers must show the same notes, which proves that they sync
      // again.
      const titles = isOnlyOne ? ["Secret"] : ["Mine", "Secret"];
      expect([await desk.titles(), await laptop.titles()]).toEqual([titles, titles]);
    });
    await home.close();
  });
}

test("a workspace that was given a password and deleted goes where nothing new was written", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  await laptop.page.workspaceCreate({ name: "Novel" });
  const id = (await laptop.page.workspaceState()).activeId!;
  await eventually(() => desk.page.workspaceSwitch(id));
  // Leaves the desk with nothing unsent before it is cut off, so the new password is the one thing
  // that it misses besides the deletion.
  await desk.page.syncNow();
  const mend = server.fail(/\/v1\//, { status: 503 }, { times: 1e9, device: desk.deviceId });
  await laptop.page.workspaceSetPassword({ newPassword: "pear" });
  await laptop.page.workspaceSwitch("default");
  await laptop.page.workspaceDelete(id);
  await laptop.page.syncNow();
  await desk.quit();
  mend();
  await desk.start();

  await eventually(async () => {
    const { activeId, news } = await desk.page.workspaceState();
    // A password set elsewhere is no new content. The desk must move to its other workspace and
    // report the deletion once, without a word about the password.
    expect([activeId, news]).toEqual([
      "default",
      ["“Novel” was deleted on another of your devices."],
    ]);
  });
  await home.close();
});
