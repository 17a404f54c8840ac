// The application is killed at every request that changes sharing, once before the server has
// carried it out and once after. The next start has to finish what was begun.

import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import type { Fault } from "../../account-server/server.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, peopleOf, type Person } from "../stand-ins/device.ts";

/**
 * The server gets its fault function once, at the start. It looks this variable up at each
 * request, so a test can change the behaviour at any time. Undefined lets the request through.
 */
let onRequest: (line: string, device?: string) => Fault | undefined = () => undefined;
const server = await startTestServer({ fault: (line, device) => onRequest(line, device) });
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
const { WorkspaceManager } = await import("../../main/workspaces/registry.ts");
/**
 * Holds the copies of the profiles from all kills and is deleted as a whole at the end.
 */
const images = mkdtempSync(join(tmpdir(), "sharing-kills-"));
afterAll(async () => {
  await server.close();
  rmSync(images, { recursive: true });
});

const { person, close } = peopleOf(server, startHost);
afterEach(() => {
  // Reset before closing, so that a fault left by a failed test doesn't hold up the computers
  // while they stop.
  onRequest = () => undefined;
  return close();
});

/**
 * Kills the device at this step, so its later requests don't reach the server. Returns undefined if
 * the work had already ended.
 */
async function killedAt(
  step: number,
  isCarriedOut: boolean,
  device: Person,
  work: () => Promise<unknown>,
  whileOff: () => Promise<unknown> = async () => {},
): Promise<Person | undefined> {
  let writes = 0;
  let image: string | undefined;
  onRequest = (line, from) => {
    if (from !== device.deviceId) return undefined;
    // Once the copy exists, the device counts as dead. It still runs, but nothing it does from now
    // on may reach the server.
    if (image) return { status: 503 };
    // Documents are sent whenever there are some, even before the change has begun, so these
    // requests don't count.
    if (/^GET|^POST \/v1\/sync\/changes/.test(line) || ++writes < step) return undefined;
    image = mkdtempSync(join(images, "image-"));
    // The copy is made before the request is answered, so it holds what was on the disk at the
    // moment of the kill. With step 2, the first write goes through and the copy is made at the
    // second.
    cpSync(device.profile, image, { recursive: true });
    // Either the server does the work and the device doesn't hear of it, or the work isn't done.
    // From the device's side both look like a failed request, but the next start meets a different
    // server.
    return isCarriedOut ? "lose answer" : { status: 503 };
  };
  await work().catch(() => {});
  // The work made fewer writes than `step`, so there was no moment left to kill it. `atEveryStep`
  // takes this as its end.
  if (!image) return undefined;
  await device.quit();
  // Requests are let through only after the old device has quit. Otherwise it could finish the
  // work that the restarted one is meant to finish.
  onRequest = () => undefined;
  await whileOff();
  const { email, home } = device;
  // The device starts from the copied profile, not from the one that went on after the kill. The
  // email and home are added because a plain device lacks them.
  return Object.assign(await home.device("again", { profile: image }), { email, home });
}

async function invitation({ page }: Person) {
  return eventually(async () => {
    const [first] = await page.sharesIncoming();
    expect(first).toBeDefined();
    return first!;
  });
}

async function sharedFolder(role: "viewer" | "editor") {
  // Ben is invited first and Cem second. The tests rely on this order when they compare lists of
  // statuses or roles.
  const [ada, ben, cem] = [await person("ada"), await person("ben"), await person("cem")];
  const folder = await ada.page.docsCreate({ type: "folder", title: "Garden" });
  const data = { parentId: folder.id };
  const note = await ada.page.docsCreate({ type: "note", title: "Beds", data });
  const people = [ben, cem].map(({ email }) => ({ email, role }));
  const { collectionId } = await ada.page.shareFolder(folder.id, people);
  for (const guest of [ben, cem]) {
    await guest.page.shareAcceptInvite((await invitation(guest)).id);
    await eventually(async () => expect(await guest.titles()).toEqual(["Beds"]));
  }
  // Ada's side must have let both in before a test starts counting, or those requests could be
  // taken for steps of the change.
  await eventually(async () => {
    const [share] = await ada.page.sharesList();
    expect(share!.people.map(({ status }) => status)).toEqual(["accepted", "accepted"]);
  });
  return { ada, ben, cem, collectionId, noteId: note.id };
}

const MAX_STEPS = 20;
const outcomes = [false, true];

/** Runs the test for each step, until the change ends before the kill. */
async function atEveryStep(live: (step: number, isCarriedOut: boolean) => Promise<boolean>) {
  for (const isCarriedOut of outcomes) {
    let step = 1;
    // For a change of two writes, steps 1 and 2 are killed and step 3 finds nothing to kill, so
    // the loop ends with `step` at 3. Each round builds its people anew.
    while (await live(step, isCarriedOut)) {
      await close();
      if (++step > MAX_STEPS) throw new Error("it never ends");
    }
    if (process.env.DEBUG_KILLS) console.log("steps", step - 1);
    // If not even the first step could be killed, the test would have checked nothing.
    expect(step).toBeGreaterThan(1);
  }
}

test("a removal cut short is ended, and who stays reads on", async () => {
  await atEveryStep(async (step, isCarriedOut) => {
    const { ada, ben, cem, collectionId, noteId } = await sharedFolder("editor");
    const again = await killedAt(step, isCarriedOut, ada, () =>
      ada.page.shareRemovePerson(collectionId, ben.email, "full"),
    );
    if (!again) return false;
    await eventually(async () => {
      const [share] = await again.page.sharesList();
      expect(share!.people.map(({ status }) => status)).toEqual(["revoked", "accepted"]);
    });
    // The new title is written after the removal has been finished. Cem has to get it, while Ben
    // keeps the old one even after he syncs.
    await again.page.docsUpdate(noteId, { title: "For Cem" });
    await eventually(async () => expect(await cem.titles()).toEqual(["For Cem"]));
    await ben.page.syncNow();
    expect(await ben.titles()).toEqual(["Beds"]);
    return true;
  });
});

test("a share that was being given back is gone for one and closed for the other", async () => {
  await atEveryStep(async (step, isCarriedOut) => {
    const { ada, ben, collectionId } = await sharedFolder("editor");
    const again = await killedAt(step, isCarriedOut, ben, () => ben.page.shareLeave(collectionId));
    if (!again) return false;
    // If it was killed before this began, the request was never made.
    await again.page.shareLeave(collectionId).catch(() => {});
    await eventually(async () => {
      expect(await again.titles()).toEqual([]);
      const [share] = await ada.page.sharesList();
      expect(share!.people.map(({ status }) => status)).toEqual(["revoked", "accepted"]);
    });
    return true;
  });
});

test("a new role cut short counts on both sides", async () => {
  await atEveryStep(async (step, isCarriedOut) => {
    const { ada, ben, collectionId } = await sharedFolder("viewer");
    const again = await killedAt(step, isCarriedOut, ada, () =>
      ada.page.shareChangeRole(collectionId, ben.email, "editor"),
    );
    if (!again) return false;
    await eventually(async () => {
      const [share] = await again.page.sharesList();
      // Cem's role must stay as it was, although the change was interrupted and finished later.
      expect(share!.people.map(({ role }) => role)).toEqual(["editor", "viewer"]);
      expect(await ben.page.sharedWithMe()).toMatchObject([{ role: "editor" }]);
    });
    return true;
  });
});

test("whoever got an invite before the kill is let in after it", async () => {
  await atEveryStep(async (step, isCarriedOut) => {
    const [ada, ben] = [await person("ada"), await person("ben")];
    const list = await ada.page.docsCreate({ type: "list", title: "Shop", data: { items: [] } });
    await ada.page.syncNow();
    const people = [{ email: ben.email, role: "viewer" as const }];
    const again = await killedAt(step, isCarriedOut, ada, () =>
      ada.page.shareList(list.id, people),
    );
    if (!again) return false;
    // If the kill came before Ben got an invite, Ada simply shares again. If he has one, the
    // restarted app has to let him in without her doing anything.
    if ((await ben.page.sharesIncoming()).length === 0) await again.page.shareList(list.id, people);
    await ben.page.shareAcceptInvite((await invitation(ben)).id);
    await eventually(async () => expect(await ben.titles("list")).toEqual(["Shop"]));
    // One share with one person is expected, so sharing again must not have made a second.
    expect(await again.page.sharesList()).toMatchObject([{ people: [{ email: ben.email }] }]);
    return true;
  });
});

/**
 * Undefined means either that the workspace isn't shared or that this person doesn't have it.
 */
const sharingOf = async ({ page }: Person, id: string) =>
  (await page.workspacesList()).find((workspace) => workspace.id === id)?.shared;

async function accept({ page }: Person) {
  const invite = await eventually(async () => {
    const [first] = await page.sharedWorkspaceInvites();
    expect(first).toBeDefined();
    return first!;
  });
  return page.sharedWorkspaceAccept(invite.id, invite.copyId);
}

async function joinedId({ page }: Person): Promise<string> {
  return eventually(async () => {
    const joined = (await page.workspacesList()).find(
      ({ shared }) => shared?.role === "member" && shared.status === "active",
    );
    expect(joined).toBeDefined();
    return joined!.id;
  });
}

async function sharedWorkspace() {
  const [ada, ben] = [await person("ada"), await person("ben")];
  await ada.page.docsCreate({ type: "note", title: "Before" });
  await ada.page.sharedWorkspaceShare("default");
  await ada.page.sharedWorkspaceInvite("default", ben.email);
  return { ada, ben };
}

test("a join cut short is there after the next start", async () => {
  await atEveryStep(async (step, isCarriedOut) => {
    const { ben } = await sharedWorkspace();
    const again = await killedAt(step, isCarriedOut, ben, () => accept(ben));
    if (!again) return false;
    // An invite that is still listed is accepted again, as a user would do. If it is gone, the
    // restarted app has to complete the join by itself.
    if ((await again.page.sharedWorkspaceInvites()).length > 0) await accept(again);
    await again.page.workspaceSwitch(await joinedId(again));
    await eventually(async () => expect(await again.titles()).toEqual(["Before"]));
    return true;
  });
});

/**
 * `by` says whose computer is killed, and `lastStep` at which write this happens in the first of
 * the two tests. Ada knows the workspace as "default", while Ben's has an id of its own, so `end`
 * gets that id and Ben's account.
 */
const endings = [
  {
    name: "removing a member",
    by: "ada",
    lastStep: 1,
    end: ({ page }: Person, _id: string, member: string) =>
      page.sharedWorkspaceRemove("default", member),
  },
  {
    name: "making a workspace private",
    by: "ada",
    lastStep: 1,
    end: ({ page }: Person) => page.sharedWorkspaceUnshare("default"),
  },
  {
    name: "leaving",
    by: "ben",
    lastStep: 1,
    end: ({ page }: Person, id: string) => page.sharedWorkspaceLeave(id),
  },
] as const;
for (const { name, by, lastStep, end } of endings) {
  test(`cut short, ${name} ends nothing that another computer has begun anew since`, async () => {
    const people = await sharedWorkspace();
    const { ada, ben } = people;
    await accept(ben);
    const id = await joinedId(ben);
    const { home, email } = people[by];
    // A second computer of the person whose first one is killed. It takes that person's part while
    // the other is off.
    const desktop = Object.assign(await home.device("desktop"), { home, email });
    const [owner, member] = by === "ada" ? [desktop, ben] : [ada, desktop];
    await joinedId(member);
    const { accountId } = await ben.page.accountStatus();
    const memberIds = async () => {
      await owner.page.sharedWorkspaceReconcile();
      await member.page.sharedWorkspaceReconcile();
      return (await owner.page.sharedWorkspaceMembers("default")).map(({ account }) => account);
    };
    // The server has carried out the ending, but the killed computer didn't get the answer. So its
    // profile still holds an ending that looks unfinished.
    const again = await killedAt(
      lastStep,
      true,
      people[by],
      () => end(people[by], id, accountId!),
      async () => {
        // The old membership has to be over before the new one begins. Otherwise Ben would still
        // be in the list and the later checks would prove nothing.
        await eventually(async () => expect(await memberIds()).not.toContain(accountId));
        await owner.page.sharedWorkspaceShare("default");
        await owner.page.sharedWorkspaceInvite("default", ben.email);
        await accept(member);
        await eventually(async () => expect(await memberIds()).toContain(accountId));
        await joinedId(member);
      },
    );
    // The restarted computer tries to finish what it had begun. That ending was meant for the old
    // membership and must not touch the new one.
    for (let round = 0; round < 3; round++) await again!.page.sharedWorkspaceReconcile();
    expect(await memberIds()).toContain(accountId);
    await joinedId(member);
  });

  test(`cut short, ${name} leaves nobody in between`, async () => {
    await atEveryStep(async (step, isCarriedOut) => {
      const people = await sharedWorkspace();
      const { ada, ben } = people;
      await accept(ben);
      const id = await joinedId(ben);
      await ben.page.workspaceSwitch(id);
      // Ben has read the note before the ending, so his copy has something to keep.
      await eventually(async () => expect(await ben.titles()).toEqual(["Before"]));

      const { accountId } = await ben.page.accountStatus();
      const again = await killedAt(step, isCarriedOut, people[by], () =>
        end(people[by], id, accountId!),
      );
      if (!again) return false;
      // The killed person is replaced by their restarted computer, the other one is still the
      // same.
      const [owner, member] = by === "ada" ? [again, ben] : [ada, again];
      const isOver = async () => (await sharingOf(member, id)) === undefined;
      if (name === "making a workspace private") {
        await eventually(async () => {
          expect(await sharingOf(owner, "default")).toMatchObject({ status: "unshared" });
        });
      }
      await eventually(async () => expect(await isOver()).toBe(true));
      await owner.page.docsCreate({ type: "note", title: "After" });
      // Nothing may be left waiting to be sent. An owner stuck between the old log and the new one
      // would show up here as a pending push or an error.
      expect((await owner.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
      expect((await member.page.syncNow()).sync).toMatchObject({ lastError: null });
      // Ben keeps what he had but doesn't get the note written after the end.
      expect(await member.titles()).toEqual(["Before"]);
      return true;
    });
  });
}

test("whoever is taken out of a folder reads nothing more, also if the window was closed while the server was slow", async () => {
  const { ada, ben, collectionId, noteId } = await sharedFolder("editor");
  // Unlike a kill, this is an orderly quit: the same profile is used again, and the app could
  // still write to it while closing.
  await quitWhileSlow(ada, () => ada.page.shareRemovePerson(collectionId, ben.email, "stop"));
  await eventually(async () => {
    const [share] = await ada.page.sharesList();
    expect(share!.people.map(({ status }) => status)).toEqual(["revoked", "accepted"]);
  });
  await ada.page.docsUpdate(noteId, { title: "For Cem" });
  await ada.page.syncNow();
  await ben.page.syncNow();
  expect(await ben.titles()).toEqual(["Beds"]);
});

test("a workspace becomes private, also if the window was closed while the server was slow", async () => {
  const { ada, ben } = await sharedWorkspace();
  await accept(ben);
  const id = await joinedId(ben);
  await quitWhileSlow(ada, () => ada.page.sharedWorkspaceUnshare("default"));
  await eventually(async () => expect(await sharingOf(ben, id)).toBeUndefined());
  expect(await sharingOf(ada, "default")).toMatchObject({ status: "unshared" });
});

test("a workspace goes on syncing if the process ended after its shared log had begun", async () => {
  const ada = await person("ada");
  const tablet = await ada.home.device("tablet");
  // Throws in place of the real `setShared`, so the sharing stops there, with what was done before
  // it left in place.
  const lastWrite = vi.spyOn(WorkspaceManager.prototype, "setShared");
  lastWrite.mockImplementation(() => {
    throw new Error("killed");
  });
  await expect(ada.page.sharedWorkspaceShare("default")).rejects.toThrow("killed");
  await ada.quit();
  // Restored after the quit and before the start, so that the failed run can't complete the write
  // but the next one can.
  lastWrite.mockRestore();
  await ada.start();
  await ada.page.docsCreate({ type: "note", title: "After" });
  // The tablet gets the note only if both computers go on with the same log.
  await eventually(async () => expect(await tablet.titles()).toEqual(["After"]));
});

/** The server doesn't answer, so the user closes the window. */
async function quitWhileSlow(device: Person, work: () => Promise<unknown>): Promise<void> {
  // The requests of this device are left without an answer, while those of other computers go
  // through.
  onRequest = (_line, from) => (from === device.deviceId ? "stall" : undefined);
  // Not awaited, since the work may not end while the server is silent. The empty handler keeps a
  // failure during the quit from becoming an unhandled rejection.
  work().catch(() => {});
  await device.quit();
  // The server has to answer again before the start, because this is when the interrupted work can
  // be taken up.
  onRequest = () => undefined;
  await device.start();
}
