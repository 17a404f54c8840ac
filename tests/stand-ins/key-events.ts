// Two people share folders and workspaces, and the computer of one is killed in the middle of
// something that happens to her key. After any step, the next start has to continue from there.

import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createSecretBox } from "../../main/shell/secret-box.ts";
import { eventually } from "./device.ts";
import { House } from "./house.ts";
import { keychainIn, type HostProcess } from "./host-processes.ts";

const folder = mkdtempSync(join(tmpdir(), "key-events-"));
afterAll(() => rmSync(folder, { recursive: true }));
export const PASSPHRASE = "correct horse battery";
export const ADA = "ada@home.example";
const BEN = "ben@home.example";

export async function signIn({ page }: HostProcess): Promise<void> {
  const { signedIn, sessionEnded } = await page.accountStatus();
  if (!signedIn || sessionEnded) await page.accountSignInWithGoogle({ deviceName: "desk" });
}

export const isOpen = ({ page }: HostProcess) =>
  eventually(async () => expect((await page.workspaceState()).activeId).toBeTruthy());

/** Creates a new key, unless the device already has one. */
export async function beginAnew(host: HostProcess): Promise<void> {
  await signIn(host);
  if (!(await host.page.accountStatus()).vaultReady) await host.page.accountSetupVault();
  await isOpen(host);
}

/**
 * The owners of the shared things, by the name that both people see. There are two of each kind,
 * one for each owner.
 */
const WORKSPACES = { Trip: "ada", Club: "ben" } as const;
const FOLDERS = { Garden: "ada", Kitchen: "ben" } as const;
type Name = "ada" | "ben";
type People = Record<Name, HostProcess>;
const other = (name: Name): Name => (name === "ada" ? "ben" : "ada");
const addresses = { ada: ADA, ben: BEN };

/**
 * The workspace with this name in somebody's list. If there are several, the shared one comes
 * first.
 */
async function workspace({ page }: HostProcess, name: string) {
  const named = (await page.workspacesList()).filter((one) => one.name === name);
  return named.find(({ shared }) => shared?.status === "active") ?? named[0];
}

async function open(host: HostProcess, name: string): Promise<void> {
  const id = name in WORKSPACES ? (await workspace(host, name))!.id : "default";
  if ((await host.page.workspaceState()).activeId !== id) await host.page.workspaceSwitch(id);
}

/** The text of a folder is in the note that its owner has put there. */
async function noteIn({ page }: HostProcess, title: string) {
  return (await page.docsList({ type: "note" })).find((note) => note.title === `In ${title}`);
}

async function write(host: HostProcess, word: string): Promise<void> {
  for (const name of Object.keys(FOLDERS)) {
    await open(host, name);
    const { id } = (await noteIn(host, name))!;
    await host.call("edit", id, { insert: { word, at: 1 } });
  }
  for (const name of Object.keys(WORKSPACES)) {
    await open(host, name);
    await host.page.docsCreate({ type: "note", title: word });
  }
  await host.page.syncNow();
}

/** All text, by the folder or workspace that contains it. */
async function read(host: HostProcess): Promise<Record<string, string[]>> {
  const words: Record<string, string[]> = {};
  await open(host, "default");
  for (const name of Object.keys(FOLDERS)) {
    words[name] = (await noteIn(host, name))?.body.split(/\s+/).filter(Boolean).sort() ?? [];
  }
  for (const name of Object.keys(WORKSPACES)) {
    if (!(await workspace(host, name))) continue;
    await open(host, name);
    const notes = await host.page.docsList({ type: "note" });
    words[name] = notes.map(({ title }) => title).sort();
  }
  return words;
}

/** Invites everybody again who has lost access to something of this person. */
async function inviteTo(name: Name, host: HostProcess): Promise<void> {
  const { page } = host;
  const email = addresses[other(name)];
  for (const [title, owner] of Object.entries(WORKSPACES)) {
    if (owner !== name) continue;
    const { id, shared } = (await workspace(host, title))!;
    if (shared?.status !== "active") await page.sharedWorkspaceShare(id);
    // The lists are read in this order, because somebody who is let in between the two would
    // otherwise be in neither.
    const invited = await page.sharedWorkspaceInvited(id);
    const members = await page.sharedWorkspaceMembers(id);
    const isIn = members.some((member) => member.email === email);
    const isComing = invited.some((one) => one.email === email && one.status !== "gone");
    if (!isIn && !isComing) await page.sharedWorkspaceInvite(id, email);
  }
  await open(host, "default");
  for (const folder of await page.docsList({ type: "folder" })) {
    if (FOLDERS[folder.title as keyof typeof FOLDERS] !== name) continue;
    await page.shareFolder(folder.id, [{ email, role: "editor" }]);
  }
}

export async function joinAll(host: HostProcess): Promise<void> {
  const { page } = host;
  await open(host, "default");
  for (const { id } of await page.sharesIncoming()) await page.shareAcceptInvite(id);
  for (const { id, copyId } of await page.sharedWorkspaceInvites()) {
    await page.sharedWorkspaceAccept(id, copyId);
  }
  await page.syncNow();
  await page.sharesReconcile();
}

async function share(people: People): Promise<void> {
  for (const name of ["ada", "ben"] as const) await inviteTo(name, people[name]);
  await eventually(async () => {
    for (const host of Object.values(people)) await joinAll(host);
    for (const [name, owner] of Object.entries(WORKSPACES)) {
      expect((await workspace(people[other(owner)], name))?.shared?.status).toBe("active");
    }
    for (const [name, owner] of Object.entries(FOLDERS)) {
      expect(await noteIn(people[other(owner)], name)).toBeDefined();
      expect(await statusesIn(people[owner], name)).toContain("accepted");
    }
  });
}

const everywhere = (words: string[]) => {
  const places = [...Object.keys(FOLDERS), ...Object.keys(WORKSPACES)];
  return Object.fromEntries(places.map((place) => [place, [...words].sort()]));
};

async function haveAll(people: People, words: string[]): Promise<void> {
  await eventually(async () => {
    for (const [name, host] of Object.entries(people)) {
      expect(await read(host), name).toEqual(everywhere(words));
      const { sync } = await host.page.syncNow();
      expect(sync, name).toMatchObject({ lastError: null, pendingPush: 0 });
    }
  });
}

const first = join(folder, "first");
export const backup = join(folder, "backup");

beforeAll(async () => {
  const house = await House.open(first);
  const people = { ada: await house.start("ada"), ben: await house.start("ben") };
  for (const name of ["ada", "ben"] as const) {
    await beginAnew(people[name]);
    const { page } = people[name];
    for (const [title, owner] of Object.entries(FOLDERS)) {
      if (owner !== name) continue;
      const { id } = await page.docsCreate({ type: "folder", title });
      await page.notesCreate({ type: "note", title: `In ${title}` }, id);
    }
    for (const [title, owner] of Object.entries(WORKSPACES)) {
      if (owner === name) await page.workspaceCreate({ name: title });
    }
  }
  await share(people);
  for (const name of ["ada", "ben"] as const) await write(people[name], `${name}-before`);
  await haveAll(people, ["ada-before", "ben-before"]);
  await people.ada.call("saveTo", backup);
  await people.ada.page.syncExportBackup(PASSPHRASE);
  await people.ada.quit();
  await write(people.ben, "ben-meanwhile");
  await house.close();
});

export interface KeyEvent {
  name: string;
  /** The computer that Ada uses; when absent, the one she has always had. */
  computer?: string;
  /** Called while all computers are off. */
  before?(house: House): unknown;
  event(ada: HostProcess): Promise<unknown>;
  /** Called between the kill and the next start. */
  meanwhile?(house: House): void;
  /** What she does to get access again; when absent, she repeats what she was doing. */
  after?(ada: HostProcess): Promise<unknown>;
  /** Given if all sharing has ended. `isNews` says whether both still have to be told. */
  ended?: { isNews: boolean };
}

export const resetKeychain = (house: House) =>
  rmSync(keychainIn(house.profile("ada"), house.profile("ada")));

export const takeKeyUp = async (ada: HostProcess) => {
  await signIn(ada);
  await ada.page.accountAdoptKeptKey();
};

/** Ada has started her account anew, and Ben has invited her again. */
export async function invitedAgain(house: House): Promise<People> {
  resetKeychain(house);
  const people = { ada: await house.start("ada"), ben: await house.start("ben") };
  await beginAnew(people.ada);
  await areTold(people);
  await inviteTo("ben", people.ben);
  return people;
}

export async function inviteAndJoin(ada: HostProcess): Promise<void> {
  await isOpen(ada);
  await inviteTo("ada", ada);
  await joinAll(ada);
}

export const quit = async (people: People) => {
  for (const host of Object.values(people)) await host.quit();
};

/** Makes a test of each event. A file with fewer of them is done sooner. */
export function testKeyEvents(events: KeyEvent[]): void {
  for (const row of events) {
    const { name, computer = "ada", before, event, meanwhile, after = event, ended } = row;
    test(`Ada ${name}`, { timeout: 3_600_000 }, async () => {
      const house = await House.open(join(folder, name.replaceAll(" ", "-")), first);
      await before?.(house);
      const work = async (ada: HostProcess) => {
        await event(ada);
        if ((await ada.page.accountStatus()).vaultReady) await ada.page.syncNow();
      };
      await house.killAnywhere(computer, work, async (later) => {
        meanwhile?.(later);
        const people = { ada: await later.start(computer), ben: await later.start("ben") };
        await after(people.ada);
        await isOpen(people.ada);
        if (ended?.isNews) await areTold(people);
        if (ended) await share(people);
        await write(people.ada, "ada-after");
        await haveAll(people, ["ada-before", "ben-before", "ben-meanwhile", "ada-after"]);
        await quit(people);
        expectNoSecrets(later, computer);
      });
    });
  }
}

/** Checks that no disk contains an unencrypted key, and that the server has no readable text. */
function expectNoSecrets(house: House, computer: string): void {
  const profile = house.profile(computer);
  const box = createSecretBox({
    read: () => readFileSync(keychainIn(profile, profile), "utf8"),
    write: () => {},
  });
  const file = join(profile, "device-install.json");
  const stored = JSON.parse(readFileSync(file, "utf8")) as Record<string, { value: string }>;
  const sealed = Object.entries(stored).flatMap(([id, { value }]) => {
    if (!id.startsWith("account.")) return [];
    try {
      return box.unseal(Buffer.from(value, "base64"));
    } catch {
      // These files belong to the keychain that was reset.
      return [];
    }
  });
  const keys = [...new Set(sealed.join().match(/\b[0-9a-f]{64}\b/g))];
  expect(keys).not.toEqual([]);
  const secrets = [PASSPHRASE, ...keys, ...keys.map((key) => Buffer.from(key, "hex"))];
  for (const entry of readdirSync(house.folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    const content = readFileSync(path);
    for (const secret of secrets) expect(content.includes(secret), path).toBe(false);
    if (path.startsWith(house.profile("server"))) {
      expect(/(ada|ben)-(before|after|meanwhile)/.test(content.toString("latin1")), path).toBe(
        false,
      );
    }
  }
}

/** Checks that the people concerned are told whenever something shared stops syncing. */
async function areTold({ ada, ben }: People): Promise<void> {
  await eventually(async () => {
    for (const host of [ada, ben]) {
      await open(host, "default");
      await host.page.syncNow();
      await host.page.sharesReconcile();
    }
    const isNews = true;
    expect((await workspace(ada, "Trip"))!.ended).toMatchObject({ role: "owner", isNews });
    expect((await workspace(ada, "Club"))!.ended).toMatchObject({ emails: [BEN], isNews });
    expect((await workspace(ben, "Trip"))!.ended).toMatchObject({ emails: [ADA], isNews });
    const club = (await workspace(ben, "Club"))!.id;
    expect(await ben.page.sharedWorkspaceInvited(club)).toEqual([{ email: ADA, status: "gone" }]);
    expect(await ben.page.sharesEnded()).toMatchObject([{ title: "Garden", email: ADA }]);
    const ended = (await ada.page.sharesEnded()).sort((a, b) => (a.title < b.title ? -1 : 1));
    expect(ended).toMatchObject([
      { title: "Garden", people: [{ email: BEN, role: "editor" }] },
      { title: "Kitchen", email: BEN, isOwnCopy: true },
    ]);
    expect(await statusesIn(ada, "Garden")).toEqual(["revoked"]);
    expect(await statusesIn(ben, "Kitchen")).toEqual(["revoked"]);
  });
}

/** The status of each person in the folder's dialog. */
async function statusesIn({ page }: HostProcess, title: string): Promise<string[]> {
  const [folder] = (await page.docsList({ type: "folder" })).filter((one) => one.title === title);
  const share = (await page.sharesList()).find(({ docId }) => docId === folder!.id);
  return share!.people.map(({ status }) => status);
}
