// Sharing ends, or never begins, while one of somebody's computers is off.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { SyncTransport } from "../../main/sync/client/transport.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";
import { HostProcess } from "../stand-ins/host-processes.ts";

/**
 * One server serves all tests of this file, so what keeps them apart are the accounts.
 */
const server = await startTestServer();
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

/**
 * This is not reset between tests, so no address comes up twice on the shared server: the first
 * test has ada-1 and ben-2, the next one begins with ada-3.
 */
let count = 0;
let homes: Household[];
beforeEach(() => void (homes = []));
afterEach(async () => {
  for (const home of homes) await home.close();
});

async function person(name: string) {
  const email = `${name}-${++count}@home.example`;
  const home = household(server, startHost, email);
  homes.push(home);
  return { email, home, laptop: await home.device("laptop") };
}

/**
 * The computer goes on running and can still edit, but each of its requests gets a 503. The
 * returned function ends this. A test that doesn't call it leaves the computer cut off, as the
 * count is far too high to run out.
 */
const asleep = ({ deviceId }: Device) =>
  server.fail(/./, { status: 503 }, { times: 1e9, device: deviceId });

/**
 * Asks again until the list has an entry, then returns the first one. An empty list fails the
 * expectation, which makes `eventually` try again.
 */
async function first<T>(ask: () => Promise<T[]>): Promise<T> {
  return eventually(async () => {
    const [found] = await ask();
    expect(found).toBeDefined();
    return found!;
  });
}

/**
 * Being let in takes the owner's side as well, so each try reconciles before it looks. A
 * membership that is still "pending" doesn't count.
 */
const memberOf = ({ page }: Device) =>
  first(async () => {
    await page.sharedWorkspaceReconcile();
    const list = await page.workspacesList();
    return list.filter(({ shared }) => shared?.role === "member" && shared.status === "active");
  });

test("a computer that slept through a membership takes the kept copy from nobody", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const desktop = await ben.home.device("desktop");
  await ada.laptop.page.sharedWorkspaceShare("default");
  await ada.laptop.page.sharedWorkspaceInvite("default", ben.email);
  // With Ada's laptop off, nobody can let Ben in yet, so his membership stays pending after he
  // accepts.
  const wakeAda = asleep(ada.laptop);
  const invite = await first(() => ben.laptop.page.sharedWorkspaceInvites());
  await ben.laptop.page.sharedWorkspaceAccept(invite.id);
  await first(async () =>
    (await desktop.page.workspacesList()).filter(({ shared }) => shared?.status === "pending"),
  );
  // The order matters: Ben's laptop has to be off before Ada's wakes and lets him in. Otherwise it
  // would see the active membership that it is meant to sleep through.
  const wakeBen = asleep(ben.laptop);
  wakeAda();
  await ada.laptop.page.sharedWorkspaceReconcile();
  const { id } = await memberOf(desktop);
  await desktop.page.workspaceSwitch(id);
  await desktop.page.docsCreate({ type: "note", title: "Tickets" });
  // The note is sent before the sharing ends, while the desktop is still a member.
  await desktop.page.syncNow();
  await ada.laptop.page.sharedWorkspaceUnshare("default");
  await first(async () => {
    await desktop.page.sharedWorkspaceReconcile();
    return (await desktop.page.workspacesList()).filter(({ ended }) => ended?.isNews);
  });

  wakeBen();
  // Several rounds in turn give a wrong conclusion of the laptop the time to reach the desktop,
  // where it would take away the kept copy.
  for (let round = 0; round < 3; round++) {
    await ben.laptop.page.syncNow();
    await desktop.page.syncNow();
  }
  for (const { page } of [ben.laptop, desktop]) {
    const copy = (await page.workspacesList()).find((workspace) => workspace.id === id);
    expect(copy?.ended).toMatchObject({ emails: [ada.email], isNews: true });
  }
  expect(await desktop.titles()).toEqual(["Tickets"]);
});

/** Ada's laptop knows of a sharing. `letBenIn` ends it on her desktop and lets Ben into a new one. */
async function twoSharings() {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const desktop = await ada.home.device("desktop");
  await desktop.page.sharedWorkspaceShare("default");
  const members = () => ada.laptop.page.sharedWorkspaceMembers("default");
  // One member is the owner alone. Waiting for this makes sure that the laptop knows the first
  // sharing before a test ends it.
  await eventually(async () => expect(await members()).toHaveLength(1));
  // Needs the desktop awake, since every step of the owner is taken there. Its reconciling lets
  // Ben in after he has accepted, and `memberOf` waits until he sees this himself.
  const letBenIn = async () => {
    await desktop.page.sharedWorkspaceUnshare("default");
    await desktop.page.sharedWorkspaceShare("default");
    await desktop.page.sharedWorkspaceInvite("default", ben.email);
    const invite = await first(() => ben.laptop.page.sharedWorkspaceInvites());
    await ben.laptop.page.sharedWorkspaceAccept(invite.id);
    await desktop.page.sharedWorkspaceReconcile();
    await memberOf(ben.laptop);
  };
  return { laptop: ada.laptop, desktop, members, letBenIn };
}

test("a guest stays, whoever was in the sharing before", async () => {
  const { laptop, desktop, members, letBenIn } = await twoSharings();
  // The laptop asks who is in the workspace, and reads the answer only when that is shared anew.
  const [asked, goesOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // The spy below replaces the method for every host in this process. While the desktop is off,
  // its own calls get a 503 and no list that could be held back in place of the laptop's.
  const wake = asleep(desktop);
  // The real method is kept before the spy takes its place. It needs its transport as `this`, so
  // the replacement is a `function` and not an arrow.
  const { listOutgoingInvites } = SyncTransport.prototype;
  const spy = vi
    .spyOn(SyncTransport.prototype, "listOutgoingInvites")
    .mockImplementation(async function (this: SyncTransport) {
      const invites = await listOutgoingInvites.call(this);
      asked.resolve();
      await goesOn.promise;
      return invites;
    });
  const reconciled = laptop.page.sharedWorkspaceReconcile();
  await asked.promise;
  // The call that is being held goes on in the replacement, while later calls reach the real
  // method again. Without this, they would wait for `goesOn` too.
  spy.mockRestore();
  wake();
  await letBenIn();
  // The laptop knows both members of the new sharing before it gets the old answer, which lists
  // nothing of Ben's new invite.
  await eventually(async () => expect(await members()).toHaveLength(2));
  goesOn.resolve();
  await reconciled;
  // This is asked once and not retried: the old pass has ended, so a removal it had made would
  // show now.
  expect(await members()).toHaveLength(2);
});

test("a guest stays, even if a computer that was off only hears of the end before", async () => {
  const { laptop, desktop, members, letBenIn } = await twoSharings();
  const wake = asleep(laptop);
  await letBenIn();
  const { deviceId: device } = laptop;
  // The laptop can reach the server again but can't read changes from its log. So it reconciles
  // while it still knows the first sharing and hasn't heard that this one ended.
  const read = server.fail("GET /v1/sync/changes", { status: 503 }, { times: 1e9, device });
  wake();
  await laptop.page.sharedWorkspaceReconcile();
  read();
  // The laptop syncs first and last, so that something it wrote wrongly would get to the desktop
  // and a correction would get back.
  for (const { page } of [laptop, desktop, laptop]) await page.syncNow();
  expect(await members()).toHaveLength(2);
});

test("whoever is taken out stays out, however many invites they had", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { page } = ada.laptop;
  const { id } = await page.docsCreate({ type: "folder", title: "Recipes" });
  // The folder is first shared with nobody, so that both of Ada's computers know the same share
  // before each of them invites Ben to it.
  const { collectionId } = await page.shareFolder(id, []);
  await page.syncNow();
  const desktop = (await ada.home.device("desktop")).page;
  await eventually(async () => expect(await desktop.sharesList()).toHaveLength(1));
  const people = [{ email: ben.email, role: "editor" as const }];
  // Both computers invite at the same time, without waiting for each other, so Ben can have more
  // than one invite to the same folder.
  await Promise.all([page, desktop].map((one) => one.shareFolder(id, people)));
  await page.workspaceCreate({ name: "Trip" });
  const { activeId: trip } = await page.workspaceState();
  await page.sharedWorkspaceShare(trip!);
  for (let invite = 0; invite < 2; invite++) await page.sharedWorkspaceInvite(trip!, ben.email);

  const guest = ben.laptop.page;
  // Accepts at most one invite of each kind and returns undefined if there is none. Further
  // invites stay open, which is what the removal has to deal with.
  const answerNext = async () => {
    const [share] = await guest.sharesIncoming();
    const [workspace] = await guest.sharedWorkspaceInvites();
    if (share) await guest.shareAcceptInvite(share.id);
    if (workspace) await guest.sharedWorkspaceAccept(workspace.id);
    return share ?? workspace;
  };
  const members = async () => {
    await page.sharedWorkspaceReconcile();
    return page.sharedWorkspaceMembers(trip!);
  };
  // A second sign-in as Ben asks the server directly, so the answer doesn't depend on what his
  // laptop has stored.
  const { transport } = await server.signIn(ben.email);
  expect(await answerNext()).toBeDefined();
  await eventually(async () => expect(await members()).toHaveLength(2));
  // The owner is the first in the list and the guest the second.
  await page.sharedWorkspaceRemove(trip!, (await members())[1]!.account);
  await page.workspaceSwitch("default");
  await eventually(async () => {
    await page.sharesReconcile();
    expect(await transport.listSharedWithMe()).toHaveLength(1);
  });
  await page.shareRemovePerson(collectionId, ben.email, "stop");

  // The invites that Ben hadn't answered must have gone with his removal. Otherwise he could use
  // one of them to come back.
  expect(await answerNext()).toBeUndefined();
  // Both computers had invited him, so both get the chance to bring him back by mistake before the
  // server is asked.
  await Promise.all([page, desktop].map((one) => one.sharesReconcile()));
  expect(await transport.listSharedWithMe()).toEqual([]);
  expect(await members()).toHaveLength(1);
});

test("an invite can be taken back, also once it was accepted while the owner was away", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { page } = ada.laptop;
  await page.sharedWorkspaceShare("default");
  await page.docsCreate({ type: "note", title: "Secret" });
  // The first round takes back an invite that has no answer yet, the second one that Ben has
  // accepted without being let in.
  for (const isAnswered of [false, true]) {
    await page.sharedWorkspaceInvite("default", ben.email);
    const status = isAnswered ? "joining" : "invited";
    const invite = await first(() => ben.laptop.page.sharedWorkspaceInvites());
    if (isAnswered) {
      // Because of this, nobody lets him in.
      const restore = server.fail("GET /v1/shared-workspaces", { status: 503 }, { times: 1e9 });
      // Accepting can fail halfway because of the fault above, so its error is ignored. The
      // "joining" status below shows that the answer itself arrived.
      await ben.laptop.page.sharedWorkspaceAccept(invite.id).catch(() => {});
      expect(await page.sharedWorkspaceInvited("default")).toEqual([{ email: ben.email, status }]);
      await page.sharedWorkspaceUninvite("default", ben.email);
      // The server answers again only after the invite was taken back. Before that, Ada's laptop
      // could have let Ben in.
      restore();
    } else {
      expect(await page.sharedWorkspaceInvited("default")).toEqual([{ email: ben.email, status }]);
      await page.sharedWorkspaceUninvite("default", ben.email);
      expect(await ben.laptop.page.sharedWorkspaceInvites()).toEqual([]);
    }
  }
  await page.sharedWorkspaceReconcile();
  await ben.laptop.page.sharedWorkspaceReconcile();
  expect(await page.sharedWorkspaceMembers("default")).toHaveLength(1);
  const { transport } = await server.signIn(ben.email);
  const { accountId } = await page.accountStatus();
  // Asks for the log of Ada's workspace with Ben's own sign-in. The server has to refuse this,
  // whatever his app would show.
  await expect(
    transport.listChanges(0, false, undefined, "default", { owner: accountId! }),
  ).rejects.toThrow();
  for (const { id } of await ben.laptop.page.workspacesList()) {
    // A workspace that can't be opened is no failure here. The check below then looks at the one
    // that is still open.
    await ben.laptop.page.workspaceSwitch(id).catch(() => {});
    expect(await ben.laptop.titles()).toEqual([]);
  }
});

test.each(["left", "removed"])("words not sent yet outlive a share that was %s", async (how) => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const desktop = await ben.home.device("desktop");
  const { page } = ada.laptop;
  const folder = await page.docsCreate({ type: "folder", title: "Recipes" });
  const data = { parentId: folder.id };
  const cake = await page.docsCreate({ type: "note", title: "Cake", body: "flour", data });
  const { collectionId } = await page.shareFolder(folder.id, [
    { email: ben.email, role: "editor" },
  ]);
  const { id } = await first(() => ben.laptop.page.sharesIncoming());
  await ben.laptop.page.shareAcceptInvite(id);
  // Both of Ben's computers need the note before the share ends, or the desktop would have nothing
  // to edit.
  for (const device of [ben.laptop, desktop]) await first(() => device.titles());

  // The edit is made while the desktop is cut off, so it exists on that computer alone when the
  // share ends.
  const wake = asleep(desktop);
  await desktop.page.docsUpdate(cake.id, { body: "flour, and an evening of writing" });
  if (how === "left") await ben.laptop.page.shareLeave(collectionId);
  else await page.shareRemovePerson(collectionId, ben.email, "stop");
  wake();
  for (const device of [desktop, ben.laptop]) {
    await eventually(async () => {
      await device.page.syncNow();
      const notes = await device.page.docsList({ type: "note" });
      // The kept text has to be in a new document, not in the shared one. Exactly one is expected
      // on each computer, so they must not both make a copy.
      const kept = notes.filter(({ id, body }) => id !== cake.id && body.includes("an evening"));
      expect(kept).toHaveLength(1);
      expect(kept[0]!.body).toContain("This copy is yours alone");
    });
  }
  // Ada's note doesn't get the words that were written too late.
  expect((await page.docsList({ ids: [cake.id] }))[0]!.body).toBe("flour");
  // Who leaves by themselves knows about it, so the news of an ended share is checked only for a
  // removal.
  if (how === "left") return;
  const [ended] = await ben.laptop.page.sharesEnded();
  expect(ended).toEqual({ collectionId, title: "Recipes", kind: "folder", email: ada.email });
  await ben.laptop.page.shareEndedRead(collectionId);
  expect(await ben.laptop.page.sharesEnded()).toEqual([]);
});

test("who joins again beside the kept copy no longer reads that the sharing ended", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  await ada.laptop.page.sharedWorkspaceShare("default");
  const join = async () => {
    await ada.laptop.page.sharedWorkspaceInvite("default", ben.email);
    const invite = await first(() => ben.laptop.page.sharedWorkspaceInvites());
    await ben.laptop.page.sharedWorkspaceAccept(invite.id);
    return memberOf(ben.laptop);
  };
  const news = async () => {
    await ben.laptop.page.sharedWorkspaceReconcile();
    return (await ben.laptop.page.workspacesList()).filter(({ ended }) => ended?.isNews);
  };
  const { id } = await join();
  const { accountId } = await ben.laptop.page.accountStatus();
  await ada.laptop.page.sharedWorkspaceRemove("default", accountId!);
  // The news has to be there once, or its absence at the end would say nothing about joining
  // again.
  await first(news);
  await ben.laptop.page.workspaceSwitch(id);
  await ben.laptop.page.docsCreate({ type: "note", title: "Mine alone" });
  // The invite is accepted without a `copyId`, so the kept copy with its own note stays and the
  // sharing comes in as another workspace.
  expect((await join()).id).not.toBe(id);
  expect(await news()).toEqual([]);
});

test("a member has a copy of everything, even if they had never opened the workspace", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  await ada.laptop.page.sharedWorkspaceShare("default");
  await ada.laptop.page.docsCreate({ type: "note", title: "Route" });
  await ada.laptop.page.sharedWorkspaceInvite("default", ben.email);
  const invite = await first(() => ben.laptop.page.sharedWorkspaceInvites());
  await ben.laptop.page.sharedWorkspaceAccept(invite.id);
  const { id } = await memberOf(ben.laptop);
  // Ada sends the note before Ben fetches. He hasn't switched to the workspace up to here, and
  // does so only after he has left it.
  await ada.laptop.page.syncNow();
  await ben.laptop.page.syncNow();
  await ben.laptop.page.sharedWorkspaceLeave(id);
  await ben.laptop.page.syncNow();
  await ben.laptop.page.workspaceSwitch(id);
  await eventually(async () => expect(await ben.laptop.titles()).toEqual(["Route"]));
  // His next computer gets it from his own log.
  const desktop = await ben.home.device("desktop");
  // The new computer may not have heard of this workspace yet, in which case the switch fails and
  // is tried again.
  await eventually(() => desktop.page.workspaceSwitch(id));
  await eventually(async () => expect(await desktop.titles()).toEqual(["Route"]));

  // The password belongs to the kept copy, which is the open workspace here. Joining into it by
  // `copyId` has to change it, so a locked copy is refused.
  await ben.laptop.page.workspaceSetPassword({ newPassword: "plum" });
  await ben.laptop.page.workspaceLock();
  await ada.laptop.page.sharedWorkspaceInvite("default", ben.email);
  const again = await first(() => ben.laptop.page.sharedWorkspaceInvites());
  const joined = ben.laptop.page.sharedWorkspaceAccept(again.id, again.copyId);
  await expect(joined).rejects.toThrow("Unlock it first");
});

test("an owner reads who has gone, until they are invited again", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  await ada.laptop.page.sharedWorkspaceShare("default");
  await ada.laptop.page.sharedWorkspaceInvite("default", ben.email);
  const invite = await first(() => ben.laptop.page.sharedWorkspaceInvites());
  await ben.laptop.page.sharedWorkspaceAccept(invite.id);
  await ben.laptop.page.sharedWorkspaceLeave((await memberOf(ben.laptop)).id);
  const news = async () => {
    await ada.laptop.page.sharedWorkspaceReconcile();
    return (await ada.laptop.page.workspacesList()).filter(({ ended }) => ended?.isNews);
  };
  expect((await first(news)).ended).toMatchObject({ role: "owner", emails: [ben.email] });
  await ada.laptop.page.sharedWorkspaceInvite("default", ben.email);
  // The invite alone takes the news away. Ben hasn't accepted it yet.
  expect(await news()).toEqual([]);
});

test("a workspace that its owner lost comes back from a member's copy into one of its name", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const invite = async ({ page }: Device, name: string) => {
    const opened = await page.workspaceCreate({ name });
    // The check also narrows the type: `activeId` is used below as that of an opened workspace.
    if (opened.status !== "open") throw new Error("It did not open.");
    await page.sharedWorkspaceShare(opened.activeId);
    await page.sharedWorkspaceInvite(opened.activeId, ben.email);
    return first(() => ben.laptop.page.sharedWorkspaceInvites());
  };
  await ben.laptop.page.sharedWorkspaceAccept((await invite(ada.laptop, "Trip")).id);
  const { id } = await memberOf(ben.laptop);
  await ben.laptop.page.workspaceSwitch(id);
  await ben.laptop.page.docsCreate({ type: "note", title: "Route" });
  // The first workspace is still shared, so another one with the same name is a different one.
  const other = await invite(ada.laptop, "Trip");
  expect(other.copyId).toBeUndefined();
  // `invite` returns the first open invite in Ben's list. If this one stayed there, the next call
  // could return it instead of the new one.
  await ben.laptop.page.sharedWorkspaceDecline(other.id);

  // Ada's old laptop stays off until the end of the test, so the note can come back from Ben's
  // copy alone.
  asleep(ada.laptop);
  const anew = await ada.home.device("new", { withKey: false });
  await anew.page.accountSetupVault();
  const again = await invite(anew, "Trip");
  // With the `copyId` that came with the invite, Ben joins with the copy he already has, and its
  // note goes into Ada's new workspace.
  await ben.laptop.page.sharedWorkspaceAccept(again.id, again.copyId);
  await eventually(async () => {
    await ben.laptop.page.sharedWorkspaceReconcile();
    await anew.page.sharedWorkspaceReconcile();
    await anew.page.syncNow();
    expect(await anew.page.docsList({ type: "note" })).toMatchObject([{ title: "Route" }]);
  });
});

test("a fresh start elsewhere is told on a computer that had its key from another", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const desktop = await ada.home.device("desktop");
  await desktop.page.sharedWorkspaceShare("default");
  await desktop.page.sharedWorkspaceInvite("default", ben.email);
  const invite = await first(() => ben.laptop.page.sharedWorkspaceInvites());
  await ben.laptop.page.sharedWorkspaceAccept(invite.id);
  await memberOf(ben.laptop);
  // The laptop stays off, so the desktop has to find out about the fresh start by itself.
  asleep(ada.laptop);

  const anew = await ada.home.device("new", { withKey: false });
  await anew.page.accountSetupVault();
  const { ended } = await first(async () => {
    await desktop.page.sharedWorkspaceReconcile();
    return (await desktop.page.workspacesList()).filter(({ ended }) => ended);
  });
  expect(ended).toMatchObject({ role: "owner", emails: [ben.email], isNews: true });
});

test("whoever signs in anew after their account was erased shares a folder with nobody", async () => {
  const ben = await person("ben");
  const email = "erased@home.example";
  const profile = mkdtempSync(join(tmpdir(), "erased-"));
  // This host runs in a process of its own with a profile that the test keeps, because the same
  // profile has to sign in twice.
  const host = await HostProcess.start({ profile, email, environment: server.settings });
  const { page } = host;
  const signIn = async () => {
    await page.accountSignInWithGoogle({ deviceName: "desk" });
    await page.accountSetupVault();
    await eventually(async () => expect((await page.workspaceState()).activeId).toBe("default"));
  };
  // Reads the status of the one person in the one share. If the share isn't listed, this throws,
  // and `eventually` tries again.
  const status = async () => {
    await page.sharesReconcile();
    return (await page.sharesList())[0]!.people[0]!.status;
  };
  await signIn();
  const { id } = await page.docsCreate({ type: "folder", title: "Recipes" });
  await page.shareFolder(id, [{ email: ben.email, role: "editor" }]);
  const invite = await first(() => ben.laptop.page.sharesIncoming());
  await ben.laptop.page.shareAcceptInvite(invite.id);
  await eventually(async () => expect(await status()).toBe("accepted"));

  const { transport } = await server.signIn(email);
  // The account is erased through another sign-in, so the running host isn't the one that does it
  // and still has its folder and its list of people.
  await transport.deleteAccount();
  await page.accountSignOut({ force: true });
  await signIn();
  // Ben had accepted under the erased account. The new one has the same address but must not count
  // him as let in.
  await eventually(async () => expect(await status()).toBe("revoked"));
  // The host isn't in `homes`, so the test itself has to stop it, and does so before its profile
  // is deleted.
  await host.quit();
  rmSync(profile, { recursive: true });
});
