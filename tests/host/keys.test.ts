// What happens to everything shared if somebody loses their only computer or starts their account
// anew. Either everything continues by itself, or a simple invitation brings both sides together,
// and the people concerned are told.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  afterAll,
  afterEach,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from "vitest";
import type { AccountSession } from "../../main/account/types.ts";
import { fromHex } from "../../main/crypto/encodings.ts";
import { SyncTransport } from "../../main/sync/client/transport.ts";
import {
  generateWorkspaceKey,
  wrapWorkspaceKey,
} from "../../main/sync/client/workspace-keyring.ts";
import { protectSnapshot } from "../../main/sync/copies/snapshot-file.ts";
import { sealChanges } from "../../main/sync/engine/partition-outbox.ts";
import { changesOf, initCrdtDoc, saveCrdtDoc } from "../../main/sync/merging/crdt-document.ts";
import { toSnapshot } from "../../main/sync/merging/crdt-shape.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import {
  askForKey,
  eventually,
  household,
  sendKey,
  type Device,
  type Household,
} from "../stand-ins/device.ts";

const server = await startTestServer();
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
/**
 * This has to be a dynamic import. Static imports are hoisted and would load the host before the
 * assignment above has run.
 */
const { startHost } = await import("../../main/host/start.ts");
const folder = mkdtempSync(join(tmpdir(), "keys-"));
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/**
 * This number is not reset between tests, because they share one server and one folder. People and
 * backup files draw from the same count, so after ada-1 and ben-2 the next backup is backup-3.
 */
let count = 0;
let homes: Household[];
beforeEach(() => void (homes = []));
// The households are closed one after the other while the server still runs, since afterAll closes
// that only at the end.
afterEach(async () => {
  for (const home of homes) await home.close();
});

/**
 * A person is an address, the household that can start further computers for it, and the computer
 * they use now. Events swap the device and keep the rest, or return another person altogether.
 */
interface Person {
  email: string;
  home: Household;
  device: Device;
}

/**
 * Without an address this makes a new account. With the address of an earlier person it makes a
 * second household for the same account, which is how somebody signs in again after the account
 * was erased.
 */
async function person(name: string, email = `${name}-${++count}@home.example`): Promise<Person> {
  const home = household(server, startHost, email);
  // The household is registered before its first computer starts, so that afterEach also closes it
  // if the start or the wait for the socket fails.
  homes.push(home);
  const device = await home.device(name);
  await eventually(async () => expect(await device.page.syncSocketConnected()).toBe(true));
  return { email, home, device };
}

/**
 * This returns the first entry as soon as the list has one. The question is put again in each
 * attempt, so it may do work of its own, as the workspace's join does when it reconciles before
 * listing.
 */
async function waiting<T>(ask: () => Promise<T[]>): Promise<T> {
  return eventually(async () => {
    const [first] = await ask();
    expect(first).toBeDefined();
    return first!;
  });
}

/**
 * Both ways of sharing offer the same verbs, so that one script can test them. Order matters:
 * share comes before join, and both can be called again for the same two people after sharing has
 * ended. Tests further down take the folder as kinds[1], so the order of the list matters too.
 */
interface Kind {
  name: string;
  write(one: Person, word: string): Promise<unknown>;
  /** All text in what is shared, as this person has it. */
  read(one: Person): Promise<string>;
  share(owner: Person, other: Person): Promise<void>;
  join(other: Person): Promise<void>;
  /** Whether this person's screens still show it as shared. */
  isShared(one: Person): Promise<boolean>;
}

const kinds: Kind[] = [
  {
    name: "a workspace",
    // Here a word becomes the title of a new note, so each write adds one and reading joins the
    // titles. The note goes into the workspace that is open, which is why join ends with a switch.
    write: ({ device }, title) => device.page.docsCreate({ type: "note", title }),
    read: async ({ device }) => (await device.titles()).join(),
    async share({ device: { page } }, { email }) {
      await page.sharedWorkspaceShare("default");
      await page.sharedWorkspaceInvite("default", email);
    },
    // Accepting is not enough to write in the workspace. The reconcile is repeated until the list
    // has an entry with the role of member and the status active; the switch then makes it the one
    // that write and read use. Private workspaces have no shared part, hence the optional access.
    async join({ device: { page } }) {
      const invite = await waiting(() => page.sharedWorkspaceInvites());
      await page.sharedWorkspaceAccept(invite.id, invite.copyId);
      const { id } = await waiting(async () => {
        await page.sharedWorkspaceReconcile();
        const list = await page.workspacesList();
        return list.filter(({ shared }) => shared?.role === "member" && shared.status === "active");
      });
      await page.workspaceSwitch(id);
    },
    async isShared({ device: { page } }) {
      return (await page.workspacesList()).some(({ shared }) => shared?.status === "active");
    },
  },
  {
    name: "a folder",
    // A word is added to the end of the first note, followed by a blank line. An empty body and
    // "Before" give exactly "Before\n\n", which a later test compares. The note may still be on
    // its way to this person, so it is waited for.
    async write({ device: { page } }, word) {
      const beds = await waiting(() => page.docsList({ type: "note" }));
      await page.docsUpdate(beds.id, { body: `${beds.body}${word}\n\n` });
    },
    async read({ device: { page } }) {
      return (await page.docsList({ type: "note" })).map(({ body }) => body).join();
    },
    // The first call creates the folder with one empty note in it. A later call finds the folder
    // and, if its share still exists, adds the person to that share instead of making a second
    // one. An owner whose new computer has no folder starts again with an empty note.
    async share({ device: { page } }, { email }) {
      let [garden] = await page.docsList({ type: "folder" });
      if (!garden) {
        garden = await page.docsCreate({ type: "folder", title: "Garden" });
        const data = { parentId: garden.id };
        await page.docsCreate({ type: "note", title: "Beds", body: "", data });
      }
      const person = { email, role: "editor" } as const;
      const [known] = await page.sharesList();
      if (known) await page.shareAddPerson(known.collectionId, person);
      else await page.shareFolder(garden.id, [person]);
    },
    async join({ device: { page } }) {
      const invite = await waiting(() => page.sharesIncoming());
      await page.shareAcceptInvite(invite.id);
    },
    // A guest is judged by what they received: the entry can outlast the sharing with the role of
    // viewer, so only an editor counts. An owner received nothing and is judged by the first
    // share, where an invitation that nobody has accepted doesn't count. Without a share the
    // comparison turns undefined into false.
    async isShared({ device: { page } }) {
      const received = await page.sharedWithMe();
      if (received.length > 0) return received.some(({ role }) => role === "editor");
      const [share] = await page.sharesList();
      return share?.people.some(({ status }) => status === "accepted") === true;
    },
  },
];

interface Event {
  name: string;
  /** Everything continues by itself. */
  goesOn?: true;
  /** The computer is new and has none of their data. */
  isNewComputer?: true;
  /**
   * This returns the person with whom the test goes on, whose device may be a different one. The
   * backup is the path of a file made before the event; only the event that restores uses it.
   */
  happen(who: Person, backup: string): Promise<Person>;
}

const events: Event[] = [
  {
    name: "restores a backup on a new computer",
    goesOn: true,
    // The passphrase has to be the one with which the matrix test below exports. The new computer
    // starts without the key, so the key can only come with the import.
    async happen(who, backup) {
      await who.device.quit();
      const device = await who.home.device("new", { withKey: false });
      await device.page.syncImportBackup(backup, "correct horse");
      return { ...who, device };
    },
  },
  {
    name: "begins anew on a new computer",
    isNewComputer: true,
    async happen(who) {
      await who.device.quit();
      const device = await who.home.device("new", { withKey: false });
      await device.page.accountSetupVault();
      return { ...who, device };
    },
  },
  {
    name: "begins anew where the notes still are",
    // The profile is changed while the computer is off, so that its next start reads the changed
    // session. The notes in the profile stay as they are.
    async happen(who) {
      await who.device.quit();
      // This is the state after the keychain was reset and the user has signed in again.
      const file = join(who.device.profile, "device-install.json");
      const entries = JSON.parse(readFileSync(file, "utf8")) as Record<string, { value: string }>;
      const stored = entries["account.session"]!;
      const session = JSON.parse(Buffer.from(stored.value, "base64").toString()) as AccountSession;
      // The session is JSON inside base64 inside a JSON file. Only the key is taken out; the rest
      // is packed again in the same way, so the computer is still signed in but has no key.
      delete session.vaultKeyHex;
      stored.value = Buffer.from(JSON.stringify(session)).toString("base64");
      writeFileSync(file, JSON.stringify(entries));
      await who.device.start();
      await who.device.page.accountSetupVault();
      return who;
    },
  },
  {
    name: "has their account erased and signs in again",
    isNewComputer: true,
    // The account is deleted through a connection of its own while the person's computer still
    // runs. The same address then gets a new household, so nothing of the old profile is carried
    // over.
    async happen(who) {
      const { transport } = await server.signIn(who.email);
      await transport.deleteAccount();
      await who.device.quit();
      return person("again", who.email);
    },
  },
];

// Two kinds, two subjects and four events make sixteen tests. Each goes through sharing, a backup,
// the event and a last exchange of words between both people.
for (const kind of kinds) {
  for (const subject of ["owner", "other"] as const) {
    for (const event of events) {
      const who = subject === "owner" ? "the owner" : "somebody else";
      test(`${kind.name}: ${who} ${event.name}`, async () => {
        // The helpers below look people up in this object when they run. When the event replaces
        // one of them, write, both, share and join use the new computer without being told.
        const people = { owner: await person("ada"), other: await person("ben") };
        const write = async (one: Person, word: string) => {
          await kind.write(one, word);
          await one.device.page.syncNow();
        };
        // This repeats until both sides have every expected word. The words are looked for one by
        // one, so their order and other text around them don't matter, and a failure names the
        // address of the person who lacks one.
        const both = async (...expected: string[]) => {
          for (const one of [people.owner, people.other]) {
            await eventually(async () => {
              await one.device.page.syncNow();
              // A reconcile that fails is ignored here, because the next attempt calls it again
              // and the words are what counts.
              await one.device.page.sharesReconcile().catch(() => {});
              const text = await kind.read(one);
              for (const word of expected) expect(text, one.email).toContain(word);
            });
          }
        };
        await kind.share(people.owner, people.other);
        await kind.join(people.other);
        await write(people.owner, "From Ada");
        await both("From Ada");
        await write(people.other, "From Ben");
        await both("From Ada", "From Ben");

        const lost = people[subject];
        // The backup is made before the next word is written. A computer that is restored from it
        // has to get "After the backup" from somewhere else than the file.
        const backup = join(folder, `backup-${++count}`);
        lost.device.shell.answers.save = backup;
        await lost.device.page.syncExportBackup("correct horse");
        writeFileSync(backup, lost.device.shell.saved.at(-1)!.bytes);
        await write(lost, "After the backup");
        await both("After the backup");

        // The person who stays is picked before the event replaces the other one. Their device
        // remains the same for the rest of the test.
        const stays = people[subject === "owner" ? "other" : "owner"];
        people[subject] = await event.happen(lost, backup);
        const back = people[subject];
        // The computer that came back may not have opened a workspace yet. Without this wait, a
        // later write could come before there is anything to write in.
        await eventually(async () => {
          expect((await back.device.page.workspaceState()).activeId).not.toBeNull();
        });
        // This is written before the person who stays has reconciled, so they may not know yet
        // that anything happened. The word still has to be there at the end.
        await write(stays, "Meanwhile");
        // Where things don't go on by themselves, the person who stays has to hear of it. An owner
        // whose guest of a workspace began anew still shares the workspace, so there the guest's
        // entry has to read "gone". In the other cases nothing may count as shared any more.
        if (!event.goesOn) {
          await eventually(async () => {
            await stays.device.page.syncNow();
            await stays.device.page.sharesReconcile().catch(() => {});
            if (kind.name === "a workspace" && subject === "other") {
              const invited = await stays.device.page.sharedWorkspaceInvited("default");
              expect(invited).toEqual([{ email: back.email, status: "gone" }]);
            } else expect(await kind.isShared(stays)).toBe(false);
          });
          // When the owner of a workspace began anew, the guest keeps an entry that says whose
          // sharing ended and that this is news. The guest then goes back to their first workspace
          // and is invited once more below.
          if (kind.name === "a workspace" && subject === "owner") {
            const [kept] = (await stays.device.page.workspacesList()).filter(({ ended }) => ended);
            expect(kept!.ended).toMatchObject({ emails: [back.email], isNews: true });
            await stays.device.page.workspaceSwitch("default");
          }
          await kind.share(people.owner, people.other);
          await kind.join(people.other);
        } else if (kind.name === "a workspace" && subject === "other") {
          // A restored guest needs no new invitation, but another workspace may be the open one.
          // The shared one is opened first, so that the last word doesn't land in private notes.
          const list = await back.device.page.workspacesList();
          await back.device.page.workspaceSwitch(list.find(({ shared }) => shared)!.id);
        }
        await write(back, "Back again");
        // Notes that were only on the lost computer and on the guest's stay with the guest.
        const isEmptied = kind.name === "a folder" && subject === "owner" && event.isNewComputer;
        // This applies to two of the sixteen tests: the owner of a folder who begins anew on a new
        // computer, and the one whose account was erased. Their folder is a new one, so of the
        // five words only the last is expected on both sides.
        if (isEmptied) return both("Back again");
        await both("From Ada", "From Ben", "After the backup", "Meanwhile", "Back again");
      });
    }
  }
}

// The three cases are a backup without a password on the workspace, a backup with one, and a key
// that is sent. Whatever is left of the case besides isSent goes into workspaceCreate, so only the
// second case sets a password.
test.each([{}, { password: "open sesame" }, { isSent: true }])(
  "a new computer begins with what was used last, %j",
  async ({ isSent, ...lock }: { isSent?: boolean; password?: string }) => {
    const { home, device } = await person("ada");
    await device.page.docsCreate({ type: "note", title: "At home" });
    // The new workspace is open from here on, so "Route" goes into it and not beside "At home".
    // The expected titles at the end therefore also show which workspace was opened.
    await device.page.workspaceCreate({ name: "Trip", icon: "⛺", ...lock });
    await device.page.docsCreate({ type: "note", title: "Route" });
    const { activeId } = await device.page.workspaceState();
    const backup = (device.shell.answers.save = join(folder, `backup-${++count}`));
    await device.page.syncExportBackup("correct horse");
    writeFileSync(backup, device.shell.saved.at(-1)!.bytes);

    const { page, titles } = await home.device("new", { withKey: false });
    if (isSent) {
      await sendKey(device, { page });
    } else await page.syncImportBackup(backup, "correct horse");
    // With a password the last workspace is remembered but stays closed: its id is in lockedId and
    // activeId is null. After the unlock the same id has to be the active one.
    if (lock.password) {
      expect(await page.workspaceState()).toMatchObject({ activeId: null, lockedId: activeId });
      await page.workspaceUnlock({ id: activeId!, password: lock.password });
    }
    expect(await page.workspaceState()).toMatchObject({ activeId });
    await eventually(async () => expect(await titles()).toEqual(["Route"]));
  },
);

test("a restore that cannot read the list of workspaces opens none, and works the next time", async () => {
  const { home, device } = await person("ada");
  await device.page.workspaceSetPassword({ newPassword: "open sesame" });
  await device.page.docsCreate({ type: "note", title: "Diary" });
  const backup = (device.shell.answers.save = join(folder, `backup-${++count}`));
  await device.page.syncExportBackup("correct horse");
  writeFileSync(backup, device.shell.saved.at(-1)!.bytes);
  await device.quit();

  const { page, titles, deviceId } = await home.device("new", { withKey: false });
  // The failure is limited to the new computer and lasts until recover is called, so the import
  // can't get past it by trying again.
  const always = { times: Infinity, device: deviceId };
  const recover = server.fail("GET /v1/sync/changes", { status: 503 }, always);
  await expect(page.syncImportBackup(backup, "correct horse")).rejects.toThrow("Try again");
  // The failed import must not leave a key behind. With a key but no list, the computer couldn't
  // know that the first workspace has a password, and might open it as a new one.
  expect(await page.accountStatus()).toMatchObject({ vaultReady: false });
  expect(await page.workspaceState()).toMatchObject({ activeId: null });

  recover();
  await page.syncImportBackup(backup, "correct horse");
  // Now that the list can be read, the same file works, and the computer stops at the password
  // instead of opening the workspace.
  expect(await page.workspaceState()).toMatchObject({ activeId: null, lockedId: "default" });
  await page.workspaceUnlock({ id: "default", password: "open sesame" });
  await eventually(async () => expect(await titles()).toEqual(["Diary"]));
});

test.each(["sent", "paired"])(
  "with the key %s, a new computer opens no workspace before it has read their list",
  async (how) => {
    const { home, device } = await person("ada");
    await device.page.workspaceSetPassword({ newPassword: "open sesame" });
    await device.page.docsCreate({ type: "note", title: "Diary" });
    await device.page.syncNow();
    // For the sent key the new computer is signed in and lacks only the key. For pairing it begins
    // without being signed in.
    const fresh = await home.device("new", { withKey: false, signedIn: how === "sent" });
    // No device is named, so this failure concerns every computer. It is a function because the
    // test needs it twice.
    const fail = () => server.fail("GET /v1/sync/changes", { status: 503 }, { times: Infinity });
    const shows = (state: object) =>
      eventually(async () => expect(await fresh.page.workspaceState()).toMatchObject(state));

    let recover = fail();
    // The arrow function looks recover up when the test ends. Passing recover itself would keep
    // the first failure's function, although the variable is assigned again further down.
    onTestFinished(() => recover());
    // Both sides are still waiting for the copy when the new computer is closed.
    if (how === "sent") {
      // This can't be awaited, since the copy can't be finished while the server fails. The empty
      // catch keeps a rejection, such as one caused by closing the computer, from being reported
      // as unhandled.
      sendKey(device, fresh).catch(() => {});
    } else {
      const { pairingId, inviteUrl } = await device.page.pairingStart();
      const joining = { invite: inviteUrl, deviceName: "new" };
      const { code } = await fresh.page.pairingRedeem(joining);
      device.page.pairingApprove(pairingId, code).catch(() => {});
      fresh.page.pairingAwait(pairingId).catch(() => {});
    }
    await shows({ activeId: null, awaitsList: true });
    // The computer has to remember over a restart that it still waits for the list. If it forgot,
    // it would have a key and no list, and could open an empty first workspace.
    await fresh.quit();
    await fresh.start();
    await shows({ activeId: null, awaitsList: true });

    recover();
    await shows({ activeId: null, lockedId: "default" });
    await fresh.page.syncNow();
    // Testing this once is enough.
    await fresh.quit();
    // The list has been read once by now, so a server that fails again must not bring the waiting
    // state back. The password and the notes on the computer are enough to show the diary.
    recover = fail();
    await fresh.start();
    await fresh.page.workspaceUnlock({ id: "default", password: "open sesame" });
    await eventually(async () => expect(await fresh.titles()).toEqual(["Diary"]));
  },
);

/** Ada shares a folder with Ben, and he makes a backup. */
async function guestWithBackup(
  passphrase: string,
  before?: (ada: Person, ben: Person) => Promise<void>,
) {
  const kind = kinds[1]!;
  const [ada, ben] = [await person("ada"), await person("ben")];
  await kind.share(ada, ben);
  await kind.join(ben);
  await eventually(async () => expect(await ben.device.titles()).toEqual(["Beds"]));
  // The callback runs when Ben has the folder and before he exports, so whatever it changes on his
  // side is part of the backup.
  await before?.(ada, ben);
  const { shell, page } = ben.device;
  const backup = (shell.answers.save = join(folder, `backup-${++count}`));
  await page.syncExportBackup(passphrase);
  writeFileSync(backup, shell.saved.at(-1)!.bytes);
  await ben.device.quit();
  // Nothing is restored until the test calls this, which leaves room for changes while Ben has no
  // running computer. An empty passphrase becomes undefined, so the import gets none. The result
  // has his household and address but a new device; the ben that is returned beside it still has
  // the computer that was closed.
  const restore = async () => {
    const device = await ben.home.device("new", { withKey: false });
    await device.page.syncImportBackup(backup, passphrase || undefined);
    return { ...ben, device };
  };
  return { kind, ada, ben, restore };
}

test("a folder that a backup has, and that is shared no longer, says so at once", async () => {
  const { ada, ben, restore } = await guestWithBackup("correct horse");
  const [share] = await ada.device.page.sharesList();
  // Ben is taken out while his computer is off, so the backup still says that he belongs to the
  // folder. The checks after the restore don't wait: the end has to be known when the import
  // returns, and his copy is still there for reading.
  await ada.device.page.shareRemovePerson(share!.collectionId, ben.email);
  const { page } = (await restore()).device;
  expect(await page.sharesEnded()).toMatchObject([{ title: "Garden" }]);
  expect(await page.sharedWithMe()).toMatchObject([{ role: "viewer" }]);
});

test("what a guest wrote in a note that was taken out stays theirs, also if it comes back from a backup", async () => {
  let id = "";
  const { kind, ada, restore } = await guestWithBackup("", async (owner, guest) => {
    ({ id } = await waiting(() => owner.device.page.docsList({ type: "note" })));
    // Replacing the data with an empty object removes the parentId, which takes the note out of
    // the shared folder. The guest has to see it as "out" before writing, or the words would still
    // go to the owner.
    await owner.device.page.docsUpdate(id, { data: {} });
    await eventually(async () => {
      await guest.device.page.syncNow();
      const [share] = await guest.device.page.sharedWithMe();
      expect(share!.documents[id]).toBe("out");
    });
    await kinds[1]!.write(guest, "For me alone");
  });
  const ben = await restore();
  await kind.share(ada, ben);
  await kind.join(ben);
  const [garden] = await ada.device.page.docsList({ type: "folder" });
  // The owner puts the same note back under a new title. From here on titles travel both ways
  // again, as "Seeds" and "Bulbs" show, while the words that the guest wrote in between must stay
  // out of the owner's body.
  await ada.device.page.docsUpdate(id, { title: "Seeds", data: { parentId: garden!.id } });
  await eventually(async () => expect(await ben.device.titles()).toContain("Seeds"));
  await ben.device.page.docsUpdate(id, { title: "Bulbs" });
  await eventually(async () => expect(await ada.device.titles()).toEqual(["Bulbs"]));
  expect(await kind.read(ada)).toBe("");
  expect(await kind.read(ben)).toContain("For me alone");
});

test("a guest with another key joins a folder again, on each of their computers", async () => {
  const { kind, ada, restore } = await guestWithBackup("");
  const ben = await restore();
  const second = { ...ben, device: await ben.home.device("second", { withKey: false }) };
  // The second computer gets its key from the restored one, so both of Ben's computers have the
  // same key before either writes.
  await sendKey(ben.device, second.device);
  // This is written in Ben's own copy, before he is invited again. It has to reach Ada too once he
  // has joined.
  await kind.write(second, "Meanwhile");

  // Ada's side first has to notice that the guest's earlier membership has ended. Only then can
  // the same address be invited again.
  await ada.device.page.sharesReconcile();
  await kind.share(ada, ben);
  await kind.join(ben);
  const everybody = [ada, ben, second];
  // Three computers of two people take turns at writing, from "Word 0" to "Word 2". After each
  // turn all three have to have that word, so no direction between them goes untested.
  for (const [index, writer] of everybody.entries()) {
    await kind.write(writer, `Word ${index}`);
    await eventually(async () => {
      for (const one of everybody) {
        expect(await kind.read(one)).toContain("Meanwhile");
        expect(await kind.read(one)).toContain(`Word ${index}`);
      }
    });
  }
});

test.each([
  { name: "that nobody has written in", word: undefined },
  { name: "in which a computer that was away has written", word: "Away" },
  { name: "whose words such a computer could only just send", word: "Away", isCut: true },
])(
  "a folder that its guest joined again and left comes together with a copy $name",
  async ({ word, isCut }) => {
    const { kind, ada, ben: lost, restore } = await guestWithBackup("");
    const ben = await restore();
    // Each further computer belongs to the same Ben and gets his present key. "Own" is a private
    // note of his, so its arrival shows that the computer has read his own notes and not just what
    // is shared.
    const further = async (name: string): Promise<Person> => {
      const device = await lost.home.device(name, { withKey: false });
      await sendKey(ben.device, device);
      await eventually(async () => expect(await device.titles()).toContain("Own"));
      return { ...ben, device };
    };
    // Further titles are allowed, such as "Own" on Ben's computers. Every string contains the
    // empty one, so passing "" for the words checks the titles alone.
    const haveAll = (people: Person[], titles: string[], words: string) =>
      eventually(async () => {
        for (const one of people) {
          await one.device.page.syncNow();
          expect(await one.device.titles()).toEqual(expect.arrayContaining(titles));
          expect(await kind.read(one)).toContain(words);
        }
      });
    const inviteAgain = async () => {
      await ada.device.page.sharesReconcile();
      await kind.share(ada, ben);
      await kind.join(ben);
      await waiting(() => ben.device.page.sharedWithMe());
    };
    const [beds] = await ben.device.page.docsList({ type: "note" });
    await ben.device.page.docsCreate({ type: "note", title: "Own" });
    const away = await further("away");
    await haveAll([away], ["Beds"], "");
    // The pattern matches every path under /v1/, which cuts this one computer off completely. Its
    // edit is made in that state and it is closed before the server recovers, so the words stay on
    // it until its next start.
    const failure = { times: 1e9, device: away.device.deviceId };
    const recover = server.fail(/\/v1\//, { status: 503 }, failure);
    if (word) await away.device.page.docsUpdate(beds!.id, { body: word });
    await away.device.quit();
    recover();

    await inviteAgain();
    await kind.write(ada, "Joined");
    await haveAll([ben], ["Beds"], "Joined");
    const [share] = await ada.device.page.sharesList();
    await ben.device.page.shareLeave(share!.collectionId);
    await ben.device.page.syncNow();
    // This computer joins after Ben has left the folder, so it starts with what his account has by
    // then. The computer that was away is the last in the list and still off.
    const bens = [ben, await further("later"), away];
    // In this case the returning computer can't fetch changes, while its other requests go
    // through. It can hand its words over but doesn't learn what the others did.
    const cut = isCut ? server.fail(/changes\?since/, { status: 503 }, failure) : undefined;
    await away.device.start();
    for (const { device } of [away, ben]) await device.page.syncNow();
    // The copy stays in the account's log. No computer deletes it because another one says so,
    // since it may contain more.
    if (word && !cut) await haveAll([bens[1]!], ["Beds"], word);

    // The second invitation has to bring three things together: the copy that was left, the words
    // of the computer that was away, and the owner's folder. While the cut lasts only Ben's first
    // computer is checked, and the other three follow once it is lifted.
    await inviteAgain();
    await haveAll([ben], ["Beds"], word ?? "");
    cut?.();
    await haveAll([ada, ...bens], ["Beds"], "Joined");
    await haveAll([ada, ...bens], ["Beds"], word ?? "");
  },
);

test.each([
  { name: "as a viewer", role: "viewer", isLate: false },
  { name: "before another computer had sent it", role: "editor", isLate: true },
] as const)(
  "what a guest wrote in their copy of a folder outlasts leaving, when they joined again $name",
  async ({ role, isLate }) => {
    const { kind, ada, restore } = await guestWithBackup("");
    const ben = await restore();
    const second = { ...ben, device: await ben.home.device("second", { withKey: false }) };
    await sendKey(ben.device, second.device);
    await eventually(async () => expect(await second.device.titles()).toEqual(["Beds"]));
    const failure = { times: 1e9, device: second.device.deviceId };
    // The second computer can't hear that Ben has joined the folder again. What it writes
    // meanwhile goes into his own copy, which is the situation of the late case.
    const recover = server.fail(/shared-with-me/, { status: 503 }, failure);
    const hasWord = (one: Person, word: string) =>
      eventually(async () => {
        await one.device.page.syncNow();
        expect(await kind.read(one)).toContain(word);
      });

    // The same word is written at one of two moments. As a viewer Ben writes it before he is
    // invited; in the late case his second computer writes it after the first has joined.
    if (!isLate) await kind.write(ben, "Mine");
    await ada.device.page.sharesReconcile();
    const { collectionId } = await waiting(() => ada.device.page.sharesList());
    // The kind's own share would invite him as an editor, so the role is given directly here.
    await ada.device.page.shareAddPerson(collectionId, { email: ben.email, role });
    await kind.join(ben);
    await kind.write(ada, "Joined");
    await hasWord(ben, "Joined");
    if (isLate) await kind.write(second, "Mine");
    await hasWord(ben, "Mine");
    await ben.device.page.shareLeave(collectionId);
    recover();

    // Leaving must not cost either text: Ada's word that came with the folder and the one from
    // Ben's copy have to be on both of his computers.
    for (const one of [ben, second]) {
      await hasWord(one, "Joined");
      await hasWord(one, "Mine");
    }
  },
);

test("a note that was left with its folder, and edited out of a backup, stays apart when invited again", async () => {
  const { kind, ada, restore } = await guestWithBackup("");
  // The count still has the number of the backup that guestWithBackup has just made, since neither
  // restore nor this line raises it. This has to be read before another person or backup is
  // created.
  const backup = join(folder, `backup-${count}`);
  const ben = await restore();
  const inviteAgain = async () => {
    await ada.device.page.sharesReconcile();
    await kind.share(ada, ben);
    await kind.join(ben);
  };
  await inviteAgain();
  await kind.write(ben, "Before");
  await eventually(async () => expect(await kind.read(ada)).toContain("Before"));
  const [share] = await ada.device.page.sharesList();
  await ben.device.page.shareLeave(share!.collectionId);
  await ben.device.page.syncNow();
  // The same file is imported a second time, now on a computer that has used the folder since.
  // "Before" was written after the export, so the restored copy doesn't have it.
  await ben.device.page.syncImportBackup(backup);
  // The backup has an earlier key, so its workspaces come back as new ones.
  const [first, restored] = await ben.device.page.workspacesList();
  await ben.device.page.workspaceSwitch(restored!.id);
  await kind.write(ben, "After");

  await ben.device.page.workspaceSwitch(first!.id);
  await inviteAgain();
  await eventually(async () => {
    // The comparison is exact. "After" in this text would mean that the restored copy was mixed
    // into the shared folder, and a doubled "Before" that it was merged twice.
    for (const one of [ada, ben]) expect(await kind.read(one)).toBe("Before\n\n");
  });
  await ben.device.page.workspaceSwitch(restored!.id);
  expect(await kind.read(ben)).toContain("After");
});

/** Somebody who has just begun, so the key is created on this computer. */
async function beginner(email: string): Promise<Person> {
  // With the address of an account that exists, this is a fresh start: another household, no key,
  // and then a new one that replaces the earlier. Several tests below use it to get two keys for
  // one account.
  const home = household(server, startHost, email);
  homes.push(home);
  const device = await home.device("first", { withKey: false });
  await device.page.accountSetupVault();
  await eventually(async () => expect(await device.page.syncSocketConnected()).toBe(true));
  return { email, home, device };
}

test("a workspace made private on another computer is not said to have lost its key", async () => {
  const ada = await beginner(`ada-${++count}@home.example`);
  await ada.device.page.sharedWorkspaceShare("default");
  // The server has this before the computer's own list does.
  const { transport, session } = await server.signIn(ada.email);
  // The change is made through a second connection to the account, so the computer learns of it in
  // the reconcile that follows. It has to read as unshared, without the ended part that marks
  // somebody's lost key.
  await transport.unshareWorkspace(session.accountId, "default_1");
  const [entry] = await ada.device.page.sharedWorkspaceReconcile();
  expect(entry!.shared).toMatchObject({ status: "unshared" });
  expect(entry!.ended).toBeUndefined();
});

/**
 * Each way of arriving leads to a computer that has a private workspace, and returns that computer
 * with the workspace's id. They differ in what the computer can know about the workspace's past.
 */
const unsureComputers: { name: string; arrive(ada: Person): Promise<[Device, string]> }[] = [
  { name: "the account's first computer", arrive: async ({ device }) => [device, "default"] },
  {
    name: "a computer whose key replaced another",
    // The new key is made in another household, so the computer that is returned has never seen
    // the first one's profile.
    async arrive({ email, device }) {
      await device.quit();
      return [(await beginner(email)).device, "default"];
    },
  },
  {
    name: "a computer that brought it back out of a backup",
    async arrive({ device }) {
      const { page, shell } = device;
      await page.workspaceCreate({ name: "Trip" });
      const id = (await page.workspaceState()).activeId!;
      const backup = (shell.answers.save = join(folder, `backup-${++count}`));
      await page.syncExportBackup("open sesame");
      writeFileSync(backup, shell.saved.at(-1)!.bytes);
      await page.workspaceSwitch("default");
      // The workspace is deleted after the export, so the import has something to bring back. It
      // may return under a different id, which is why it is found by its name afterwards.
      await page.workspaceDelete(id);
      // The device must not ask before the server gives the wrong answer.
      const failure = { times: 1e9, device: device.deviceId };
      const recover = server.fail(/shared-workspaces/, { status: 503 }, failure);
      await page.syncImportBackup(backup, "open sesame");
      const restored = (await page.workspacesList()).find(({ name }) => name === "Trip")!.id;
      await page.workspaceSwitch(restored);
      // The computer is closed before the requests work again. Its first answer about shared
      // workspaces then comes after the test has prepared the server.
      await device.quit();
      recover();
      return [device, restored];
    },
  },
];

test.each(unsureComputers)(
  "a server gets no key of its own into a private workspace by saying that it was once shared, on $name",
  async ({ arrive }) => {
    const ada = await beginner(`ada-${++count}@home.example`);
    // The note is created and deleted to get an object of the right shape. The workspace itself is
    // empty again, so any title at the end can only come from the server's side.
    const note = await ada.device.page.docsCreate({ type: "note", title: "Planted" });
    await ada.device.page.docsDelete(note.id);
    const [device, id] = await arrive(ada);
    await device.quit();

    const { transport, session } = await server.signIn(ada.email);
    const { publicKey } = await transport.getSharingKey();
    // From here the test plays the server's part. It makes a key of its own, wraps it for the
    // account's public key, and registers the workspace as shared with it while the computer is
    // off.
    const key = generateWorkspaceKey();
    const { keyEpoch } = await transport.shareWorkspace(
      id,
      wrapWorkspaceKey(key, key, fromHex(publicKey!), { workspace: id, epoch: 1 }),
    );
    // The note is turned into the same kind of sealed changes that a computer would send, so it
    // would appear if the computer accepted the key.
    const changes = changesOf(saveCrdtDoc(initCrdtDoc(toSnapshot(note))));
    await transport.pushChanges(sealChanges(key, "planted", changes), id, { keyEpoch });
    // The sharing is ended again, so the server can now say that the workspace was shared once.
    // The computer has to keep treating it as private: no planted note and no shared entry.
    await transport.unshareWorkspace(session.accountId, id);

    await device.start();
    await eventually(() => device.page.workspaceSwitch(id));
    const list = await device.page.sharedWorkspaceReconcile();
    await device.page.syncNow();
    expect(await device.titles()).toEqual([]);
    expect(list.find((entry) => entry.id === id)!.shared).toBeUndefined();
  },
);

test("a workspace that was shared after a fresh start stays shared when the older computer takes the key, without what that one wrote", async () => {
  const { email, device: older } = await beginner(`ada-${++count}@home.example`);
  await older.page.docsCreate({ type: "note", title: "Old" });
  // If the two lists were merged, the name with the longer history would count.
  await older.page.workspaceRename("default", "The longest name that a workspace ever had");
  await older.page.sharedWorkspaceShare("default");
  const { device: fresh } = await beginner(email);
  await fresh.page.docsCreate({ type: "note", title: "Fresh" });
  await eventually(async () => {
    const [entry] = await older.page.sharedWorkspaceReconcile();
    expect(entry!.shared).toMatchObject({ status: "unshared" });
  });
  // This promise holds back the answer that brings the key until the workspace has been shared. It
  // makes the order certain that would otherwise depend on timing.
  const isShared = Promise.withResolvers<void>();
  // The original method is kept before the spy replaces it. Looked up later, it would be the spy
  // itself and call itself without end. It has no object of its own here, so it is called with the
  // transport that polls.
  const { pollVaultKeyRequest: poll } = SyncTransport.prototype;
  const polls = vi.spyOn(SyncTransport.prototype, "pollVaultKeyRequest");
  polls.mockImplementation(async function (this: SyncTransport, id) {
    const answer = await poll.call(this, id);
    // Answers without a payload pass at once, so the older computer goes on polling as usual and
    // only the decisive one waits.
    if (answer.sealedPayload) await isShared.promise;
    return answer;
  });
  onTestFinished(() => polls.mockRestore());
  const { requestId, code } = await askForKey(older, fresh, true);
  // The waiting starts before the approval but isn't awaited yet. Awaiting it here would block the
  // test, since the answer is held until the sharing below is done.
  const taken = older.page.vaultRequestAwait();
  await fresh.page.vaultRequestApprove(requestId, code);
  // The key is on its way, so its sender can't say any more that this is shared.
  await fresh.page.sharedWorkspaceShare("default");
  isShared.resolve();
  await taken;
  await fresh.page.docsCreate({ type: "note", title: "Later" });
  // Taking the key doesn't move the older computer away from its own notes. They are now in a
  // workspace apart, and "default" has to be opened to see the shared one.
  expect(await older.titles()).toEqual(["Old"]);
  await older.page.workspaceSwitch("default");
  await eventually(async () => {
    for (const one of [fresh, older]) {
      expect((await one.page.syncNow()).sync).toMatchObject({ lastError: null });
      expect(await one.titles()).toEqual(["Fresh", "Later"]);
      const workspaces = await one.page.workspacesList();
      const shared = workspaces.filter((workspace) => workspace.shared);
      // Both computers end with two workspaces, of which one is shared. Its name has to be
      // "Family" although the older computer had given a longer one, which shows that the two
      // lists were not merged by their history.
      expect(workspaces).toHaveLength(2);
      expect(shared).toMatchObject([
        { id: "default", name: "Family", shared: { status: "active" } },
      ]);
    }
  });
});

test.each([undefined, "plum"])(
  "what a lost computer wrote in a workspace that was never opened here outlives a new key, with the password %s",
  async (password) => {
    const { email, home, device: lost } = await person("ada");
    const older = await home.device("older");
    await lost.page.workspaceCreate({ name: "Trip", password });
    await lost.page.docsCreate({ type: "note", title: "Route" });
    await lost.page.syncNow();
    // The older computer has to know that the workspace exists, but it doesn't open it. That is
    // the point of the test: it holds the contents without having used them.
    await eventually(async () => {
      await older.page.syncNow();
      expect(await older.page.workspacesList()).toHaveLength(2);
    });
    await older.page.syncNow();
    await lost.quit();
    const { device: fresh } = await beginner(email);

    await sendKey(fresh, older, true);
    // Nobody else can have it before it is unlocked here.
    if (password) expect(await older.page.accountSignOut()).toMatchObject({ ok: false });
    // The older computer comes first, because the fresh one can only get the workspace from it.
    // The name is the one it has after the key was replaced. While it isn't in the list yet,
    // reading its id throws and the attempt is repeated.
    for (const { page, titles } of [older, fresh]) {
      await eventually(async () => {
        await page.syncNow();
        const trip = (await page.workspacesList()).find(({ name }) => name === "Trip (before)")!;
        if (password) await page.workspaceUnlock({ id: trip.id, password });
        else await page.workspaceSwitch(trip.id);
        expect(await titles()).toEqual(["Route"]);
      });
    }
  },
);

test("a diary that was never opened here stays apart when a fresh start has shared the first workspace", async () => {
  const { email, home, device: lost } = await person("ada");
  const password = "open sesame";
  await lost.page.docsCreate({ type: "note", title: "Diary" });
  await lost.page.workspaceSetPassword({ newPassword: password });
  await lost.page.syncNow();
  const older = await home.device("older");
  await lost.page.workspaceCreate({ name: "Work" });
  await lost.page.syncNow();
  // The older computer opens "Work", so the diary in the first workspace stays unopened here. It
  // knows of the diary and its password only through the sync.
  await eventually(async () => {
    await older.page.syncNow();
    const work = (await older.page.workspacesList()).find(({ name }) => name === "Work");
    await older.page.workspaceSwitch(work!.id);
  });
  await lost.quit();
  const { device: fresh } = await beginner(email);
  await fresh.page.docsCreate({ type: "note", title: "Shopping" });
  await fresh.page.sharedWorkspaceShare("default");

  // The receiving computer has a key already, which goes with the true at the end. It now meets
  // two workspaces called "default": the diary under the earlier key and the shared one under the
  // new key.
  await sendKey(fresh, older, true);
  await eventually(async () => {
    for (const { page } of [older, fresh]) await page.syncNow();
    await older.page.workspaceSwitch("default");
    expect(await older.titles()).toEqual(["Shopping"]);
  });
  expect(await fresh.titles()).toEqual(["Shopping"]);
  // The diary is found by its password, as its id can no longer be "default": that one now shows
  // the shopping list. It opens with the password that the lost computer gave it.
  const diary = (await older.page.workspacesList()).find(({ encrypted }) => encrypted);
  await older.page.workspaceUnlock({ id: diary!.id, password });
  await eventually(async () => expect(await older.titles()).toEqual(["Diary"]));
});

test.each(["shared here", "deleted there after it was shared"])(
  "a private workspace stays apart from one that began with the same id and was %s",
  async (how) => {
    const { email, device: first } = await beginner(`ada-${++count}@home.example`);
    const { device: second } = await beginner(email);
    const isHere = how === "shared here";
    // The key goes from the second computer to the first in both cases; what changes is who
    // shared. When it was shared here, the first computer shared and the second has the diary.
    // Otherwise the second one shared, unshared and deleted, and the first has the diary.
    const [shared, own] = isHere ? [first, second] : [second, first];
    await own.page.docsCreate({ type: "note", title: "Diary" });
    await shared.page.docsCreate({ type: "note", title: "Shopping" });
    await shared.page.sharedWorkspaceShare("default");
    if (!isHere) {
      await shared.page.sharedWorkspaceUnshare("default");
      await shared.page.workspaceCreate({ name: "Work" });
      await shared.page.workspaceDelete("default");
    }
    await sendKey(second, first, true);
    await eventually(async () => {
      for (const { page } of [first, second]) await page.syncNow();
      // The first computer opens its workspaces in turn and notes the titles of each as a list of
      // its own. Keeping the lists apart shows whether the diary was mixed with something else,
      // which one long list would hide.
      const diary: string[][] = [];
      for (const { id } of await first.page.workspacesList()) {
        await first.page.workspaceSwitch(id);
        await first.page.syncNow();
        diary.push(await first.titles());
      }
      expect(diary).toContainEqual(["Diary"]);
      // A workspace that is still shared has to be there beside the diary. After the deletion
      // nothing but the diary may remain, neither the shopping list nor a second copy.
      expect(diary.flat()).toEqual(isHere ? expect.arrayContaining(["Shopping"]) : ["Diary"]);
    });
  },
);

test("a workspace that was deleted under an earlier key takes none of the present one with it", async () => {
  const { email, device: older } = await beginner(`ada-${++count}@home.example`);
  const { device: fresh } = await beginner(email);
  await fresh.page.docsCreate({ type: "note", title: "Diary" });
  await fresh.page.syncNow();
  await older.page.workspaceCreate({ name: "Work" });
  await older.page.workspaceDelete("default");
  await sendKey(fresh, older, true);
  await eventually(async () => {
    // The older computer syncs twice. In the first round it can send what it still has to say
    // about its deletion, and in the second it fetches what the fresh one has sent since.
    for (const { page } of [older, fresh, older]) await page.syncNow();
    await older.page.workspaceSwitch("default");
    expect(await older.titles()).toEqual(["Diary"]);
  });
  expect(await fresh.titles()).toEqual(["Diary"]);
  // The fresh computer must not even be told of a deletion, since nothing of its own was deleted.
  expect((await fresh.page.workspaceState()).news ?? []).toEqual([]);
});

test("a backup from before a fresh start comes back apart, and syncs on", async () => {
  const { email, home, device: lost } = await person("ada");
  await lost.page.docsCreate({ type: "note", title: "Old" });
  const backup = (lost.shell.answers.save = join(folder, `backup-${++count}`));
  await lost.page.syncExportBackup("correct horse");
  writeFileSync(backup, lost.shell.saved.at(-1)!.bytes);
  await lost.quit();
  const { device: fresh } = await beginner(email);
  await fresh.page.docsCreate({ type: "note", title: "Fresh" });
  // Another computer may have shared the first workspace, so the old notes get one of their own.
  await fresh.page.syncImportBackup(backup, "correct horse");
  // The import doesn't change what is open: the fresh notes are shown as before, and the old ones
  // are in a second workspace.
  expect(await fresh.titles()).toEqual(["Fresh"]);
  expect(await fresh.page.workspacesList()).toHaveLength(2);
  await fresh.page.sharedWorkspaceShare("default");
  // Files of early versions contain one workspace, and don't say which.
  const { accountId } = await fresh.page.accountStatus();
  // Such a file can't say where its notes belong. The first workspace is shared by now, so the
  // import is refused rather than putting private notes where other people read them.
  const single = { v: 1, accountId, upToSeq: 0, docs: [] };
  const early = join(folder, `backup-${++count}`);
  writeFileSync(early, protectSnapshot(single, { kind: "plaintext" }, new Uint8Array(32)));
  await expect(fresh.page.syncImportBackup(early)).rejects.toThrow("Others may read this");
  await fresh.quit();

  const { page } = await home.device("new", { withKey: false });
  await page.syncImportBackup(backup, "correct horse");
  await page.docsCreate({ type: "note", title: "New" });
  const second = await home.device("second");
  await eventually(async () => expect(await second.titles()).toEqual(["New", "Old"]));
});

test("a backup that was read before the key came isn't taken for one of that key", async () => {
  const { home, device: old } = await person("ada");
  const backup = (old.shell.answers.save = join(folder, `backup-${++count}`));
  await old.page.syncExportBackup("open sesame");
  writeFileSync(backup, old.shell.saved.at(-1)!.bytes);
  const laptop = await home.device("laptop", { withKey: false });
  await laptop.page.accountSetupVault();
  const tablet = await home.device("tablet", { withKey: false });

  let answer = () => {};
  const held = new Promise<void>((resolve) => (answer = resolve));
  const slow = vi.spyOn(SyncTransport.prototype, "getSharingKey");
  // One answer of the server is held back, and it says that the account has no key yet. By the
  // time it is released this is out of date, because the tablet has received the laptop's key in
  // between.
  slow.mockImplementationOnce(() => held.then(() => ({ publicKey: null })));
  const restored = tablet.page.syncImportBackup(backup, "open sesame");
  // The rejection is checked at the end. Without this catch it could be reported as unhandled if
  // it came before that.
  restored.catch(() => {});
  await eventually(async () => expect(slow).toHaveBeenCalled());
  // The original method is back as soon as the held call has begun. That call still waits for its
  // promise, while sending the key below uses real answers.
  slow.mockRestore();
  await sendKey(laptop, tablet);
  answer();
  await expect(restored).rejects.toThrow("Your key has come meanwhile.");
});

test("a window that shows the workspaces of an earlier key changes none of the present one", async () => {
  const { home, device: laptop } = await person("ada");
  const { page } = await home.device("tablet", { withKey: false });
  await page.accountSetupVault();
  const isOpen = () =>
    eventually(async () => expect((await page.workspaceState()).activeId).toBeTruthy());
  await isOpen();
  // The page keeps the place it had under the tablet's own key, like a window that hasn't noticed
  // the change. Both keys have a workspace called "default", so the id alone couldn't tell them
  // apart.
  page.setPlace((await page.workspaceState()).place);
  await page.workspaceRename("default", "Tablet");
  await sendKey(laptop, { page }, true);
  await isOpen();
  for (const change of [
    page.workspaceRename("default", "Mixed up"),
    page.sharedWorkspaceShare("default"),
    page.workspaceDelete("default"),
  ]) {
    await expect(change).rejects.toThrow("isn’t open any more");
  }
});

test("a deleted workspace that was shared after its backup comes back as a new one when that is imported", async () => {
  const { home, device } = await person("ada");
  const { page, shell } = device;
  await page.workspaceCreate({ name: "Trip" });
  const id = (await page.workspaceState()).activeId!;
  await page.docsCreate({ type: "note", title: "Old" });
  const backup = (shell.answers.save = join(folder, `backup-${++count}`));
  await page.syncExportBackup("open sesame");
  writeFileSync(backup, shell.saved.at(-1)!.bytes);
  await page.sharedWorkspaceShare(id);
  await page.docsCreate({ type: "note", title: "Shared" });
  await page.workspaceSwitch("default");
  await page.workspaceDelete(id);

  // A second import goes into what the first one has brought back.
  for (let time = 0; time < 2; time++) await page.syncImportBackup(backup, "open sesame");
  // The first entry is the default workspace and the second the restored one. Nothing may follow,
  // or the second import would have made another copy.
  const [, restored, ...more] = await page.workspacesList();
  expect(more).toEqual([]);
  await page.workspaceSwitch(restored!.id);
  await page.docsCreate({ type: "note", title: "New" });
  const second = await home.device("second");
  await eventually(async () => {
    await second.page.workspaceSwitch(restored!.id);
    // What was written after the backup was deleted with the workspace.
    expect(await second.titles()).toEqual(["New", "Old"]);
    expect((await page.syncNow()).sync).toMatchObject({ lastError: null });
  });
});

test("a backup is no way around a password that its workspace was given later", async () => {
  const { home, device } = await person("ada");
  const { page, shell } = device;
  // This computer is closed before the diary exists, so it has neither the workspace nor its later
  // password when it imports the file.
  const asleep = await home.device("asleep");
  await asleep.quit();
  await page.workspaceCreate({ name: "Diary" });
  const id = (await page.workspaceState()).activeId!;
  await page.docsCreate({ type: "note", title: "Old" });
  const garden = await page.docsCreate({ type: "folder", title: "Garden" });
  await page.shareFolder(garden.id, [{ email: (await person("ben")).email, role: "editor" }]);
  const backup = (shell.answers.save = join(folder, `backup-${++count}`));
  await page.syncExportBackup("");
  writeFileSync(backup, shell.saved.at(-1)!.bytes);
  // The password comes after the backup, and so do "Secret" and "Beds". The file itself has no
  // passphrase and contains just the earlier state with "Old" and the shared folder.
  await page.workspaceSetPassword({ newPassword: "open sesame" });
  await page.docsCreate({ type: "note", title: "Secret" });
  await page.docsCreate({ type: "note", title: "Beds", data: { parentId: garden.id } });
  await page.syncNow();
  await page.workspaceSwitch("default");
  await page.workspaceDelete(id);
  await page.syncNow();

  // This device knows neither the workspace nor its password.
  const always = { times: Infinity, device: asleep.deviceId };
  const recover = server.fail("GET /v1/sync/changes", { status: 503 }, always);
  await asleep.start();
  await asleep.page.syncImportBackup(backup);
  // The computer learns of the password and the deletion after it has imported the file, and has
  // to sort that out in its next round. The loop below then imports again on this computer and for
  // the first time on the other.
  recover();
  await asleep.page.syncNow();

  for (const { page, titles } of [asleep, device]) {
    await page.syncImportBackup(backup);
    const [, ...diaries] = await page.workspacesList();
    // Without this check an empty list would skip the loop below, and the test would pass without
    // having looked at a diary.
    expect(diaries).not.toEqual([]);
    for (const diary of diaries) {
      // The diary may come back without a password, since the file was readable without one. It
      // must contain "Old" alone, and the folder must not be shared with anybody through it.
      expect(diary).toMatchObject({ name: "Diary", encrypted: false });
      await page.workspaceSwitch(diary.id);
      await page.syncNow();
      expect(await titles()).toEqual(["Old"]);
      expect(await page.sharesList()).toEqual([]);
    }
  }
});

test("a fresh start that the server did not hear of is told with the next round", async () => {
  const { email, device: lost } = await person("ada");
  await lost.page.sharedWorkspaceShare("default");
  await lost.quit();
  // The fresh start can't publish its new key while this lasts. The note is written and synced in
  // that state, so there is something left to send afterwards.
  const recover = server.fail("PUT /v1/sharing/key", { status: 503 }, { times: Infinity });
  const { page } = (await beginner(email)).device;
  await page.docsCreate({ type: "note", title: "New" });
  await page.syncNow();

  recover();
  await eventually(async () => {
    expect((await page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  });
});

test("the question before a fresh start is taken back when the key arrives", async () => {
  const { home, device: first } = await person("ada");
  const { page, shell } = await home.device("new", { withKey: false });
  const isAsked = new Promise<void>((resolve) => {
    // Other questions are answered with the first button at once. The one about starting fresh
    // reports that it was asked and then stays open for good, so only the arriving key can end it.
    shell.dialogs.ask = ({ message }) => {
      if (message !== "Start fresh?") return Promise.resolve(0);
      resolve();
      return new Promise(() => {});
    };
  });
  const heard: string[] = [];
  page.onEvent(({ type }) => heard.push(type));
  const { requestId, code } = await askForKey({ page }, first);
  // The catch turns the error into its message. The promise can then wait unattended while the key
  // is sent, and its outcome is compared as a plain text.
  const fresh = page.accountSetupVault().catch((error: Error) => error.message);
  await isAsked;

  await first.page.vaultRequestApprove(requestId, code);
  await page.vaultRequestAwait();
  expect(await fresh).toBe("Nothing was changed.");
  await eventually(() => expect(heard).toContain("grant-withdrawn"));
});

test("a backup brings no key without a question, also if the server says that it is the right one", async () => {
  const { home, device: desk } = await person("ada");
  const { keyName } = await desk.page.accountStatus();
  const backup = (desk.shell.answers.save = join(folder, `backup-${++count}`));
  await desk.page.syncExportBackup("open sesame");
  writeFileSync(backup, desk.shell.saved.at(-1)!.bytes);
  const laptop = await home.device("laptop", { withKey: false });
  const lie = vi.spyOn(SyncTransport.prototype, "getSharingKey");
  onTestFinished(() => lie.mockRestore());
  // The server names the key of the backup as the present one, so by its word nothing would be
  // replaced and no question would be needed.
  lie.mockResolvedValue({ publicKey: keyName! });
  // Button 1 declines and button 0 goes ahead. The import has to stop with nothing changed, after
  // this one question.
  laptop.shell.answers.button = 1;
  const restored = laptop.page.syncImportBackup(backup, "open sesame");
  await expect(restored).rejects.toThrow("Nothing was changed.");
  expect(laptop.shell.questions).toMatchObject([
    { message: "Have you started fresh since this backup?" },
  ]);
});

describe("before another key ends all sharing, its person is asked", () => {
  const [, folderKind] = kinds;
  const kind = folderKind!;

  interface Road {
    name: string;
    /** Replaces the key with which Ada shares things. */
    begin(): Promise<{ ada: Person; asked: Device; go: () => Promise<unknown> }>;
  }
  // Exports and imports also ask about other things. Questions that end in " yours?" or speak of a
  // missing passphrase are left out, which leaves those about the end of sharing.
  const aboutSharing = ({ shell }: Device) =>
    shell.questions.filter(({ message }) => !/ yours\?$|without a passphrase/.test(message));
  const roads: Road[] = [
    {
      name: "restores a backup without a passphrase",
      async begin() {
        const ada = await person("ada");
        const { shell, page } = ada.device;
        const backup = (shell.answers.save = join(folder, `backup-${++count}`));
        await page.syncExportBackup("");
        writeFileSync(backup, shell.saved.at(-1)!.bytes);
        const asked = await ada.home.device("new", { withKey: false });
        return { ada, asked, go: () => asked.page.syncImportBackup(backup) };
      },
    },
    {
      name: "sends a key that was replaced meanwhile",
      // Here the computer that is asked still has the earlier key, while Ada shares with the newer
      // one. If it approved the third computer's request, the earlier key would come back and
      // replace hers.
      async begin() {
        const { home, email, device: asked } = await person("ada");
        const device = await home.device("new", { withKey: false });
        await device.page.accountSetupVault();
        await eventually(async () => {
          expect((await device.page.workspaceState()).activeId).not.toBeNull();
        });
        const third = await home.device("third", { withKey: false });
        const { requestId, code } = await askForKey(third, asked);
        const go = () => asked.page.vaultRequestApprove(requestId, code);
        return { ada: { home, email, device }, asked, go };
      },
    },
  ];
  for (const { name, begin } of roads) {
    test(`who ${name}`, async () => {
      const { ada, asked, go } = await begin();
      const ben = await person("ben");
      await kind.share(ada, ben);
      await kind.join(ben);
      await eventually(async () => expect(await kind.isShared(ada)).toBe(true));

      asked.shell.answers.button = 1;
      // Declining comes first, because the same request has to work a second time after it. Ben
      // reconciles in between, so his folder would show it if the sharing had ended in spite of
      // the answer.
      await expect(go()).rejects.toThrow("Nothing was changed.");
      await ben.device.page.sharesReconcile();
      expect(await kind.isShared(ben)).toBe(true);

      asked.shell.answers.button = 0;
      await go();
      // The text has to say both what the other choice keeps and what this one ends. The s flag
      // lets the pattern run across line breaks.
      for (const { detail } of aboutSharing(asked)) {
        expect(detail).toMatch(/you then keep everything that is shared.*All sharing.*ends/s);
      }
      await eventually(async () => {
        await ben.device.page.sharesReconcile();
        expect(await ben.device.page.sharesEnded()).toMatchObject([{ email: ada.email }]);
      });
    });

    // Somebody may have an earlier key, so its return is always a question.
    if (name.includes("backup")) {
      test(`nobody who ${name} and shares nothing`, async () => {
        const { asked, go } = await begin();
        await go();
        expect(aboutSharing(asked)).toEqual([]);
      });
    }
  }

  test("and takes the newer key instead, with which all goes on", async () => {
    const { home, email, device: older } = await person("ada");
    await older.page.docsCreate({ type: "note", title: "Older" });
    const device = await home.device("new", { withKey: false });
    await device.page.accountSetupVault();
    await eventually(async () => {
      expect((await device.page.workspaceState()).activeId).not.toBeNull();
    });
    const [ada, ben] = [{ home, email, device }, await person("ben")];
    await kind.share(ada, ben);
    await kind.join(ben);

    // The older computer takes the newer key, so the key used for sharing stays the same and Ben
    // needs no new invitation.
    await sendKey(device, older, true);
    // Nothing that was private comes near what is shared.
    expect(await older.titles()).toEqual(["Older"]);
    await older.page.workspaceSwitch("default");
    await kind.write(ben, "From Ben");
    await eventually(async () => {
      // Ben syncs first to send his word, and both of Ada's computers fetch it in the same round.
      for (const { page } of [ben.device, device, older]) await page.syncNow();
      for (const one of [device, older]) {
        expect(await one.titles()).toEqual(["Beds"]);
        expect(await kind.read({ ...ada, device: one })).toContain("From Ben");
      }
    });
    expect(await kind.isShared(ben)).toBe(true);
  });
});
