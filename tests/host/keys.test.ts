// What becomes of everything shared when somebody loses their only computer, or their account
// begins anew. Either all goes on by itself, or a plain invite brings both sides together; and
// whoever it happens to is told.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import type { AccountSession } from "../../main/account/types.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";

const server = await startTestServer();
// The host reads its address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
const folder = mkdtempSync(join(tmpdir(), "keys-"));
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

let count = 0;
let homes: Household[];
beforeEach(() => void (homes = []));
afterEach(async () => {
  for (const home of homes) await home.close();
});

interface Person {
  email: string;
  home: Household;
  device: Device;
}

async function person(name: string, email = `${name}-${++count}@home.example`): Promise<Person> {
  const home = household(server, startHost, email);
  homes.push(home);
  const device = await home.device(name);
  await eventually(async () => expect(await device.page.syncSocketConnected()).toBe(true));
  return { email, home, device };
}

async function waiting<T>(ask: () => Promise<T[]>): Promise<T> {
  return eventually(async () => {
    const [first] = await ask();
    expect(first).toBeDefined();
    return first!;
  });
}

interface Kind {
  name: string;
  write(one: Person, word: string): Promise<unknown>;
  /** All that stands in what is shared, as this one has it. */
  read(one: Person): Promise<string>;
  share(owner: Person, other: Person): Promise<void>;
  join(other: Person): Promise<void>;
  /** Whether somebody's screens still take the sharing for alive. */
  isShared(one: Person): Promise<boolean>;
}

const kinds: Kind[] = [
  {
    name: "a workspace",
    write: ({ device }, title) => device.page.docsCreate({ type: "note", title }),
    read: async ({ device }) => (await device.titles()).join(),
    async share({ device: { page } }, { email }) {
      await page.sharedWorkspaceShare("default");
      await page.sharedWorkspaceInvite("default", email);
    },
    async join({ device: { page } }) {
      const invite = await waiting(() => page.sharedWorkspaceInvites());
      await page.sharedWorkspaceAccept(invite.id);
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
    async write({ device: { page } }, word) {
      const beds = await waiting(() => page.docsList({ type: "note" }));
      await page.docsUpdate(beds.id, { body: `${beds.body}${word}\n\n` });
    },
    async read({ device: { page } }) {
      return (await page.docsList({ type: "note" })).map(({ body }) => body).join();
    },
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
  /** All goes on by itself. */
  goesOn?: true;
  /** Nothing of theirs is there. */
  isNewComputer?: true;
  happen(who: Person, backup: string): Promise<Person>;
}

const events: Event[] = [
  {
    name: "restores a backup on a new computer",
    goesOn: true,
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
    async happen(who) {
      await who.device.quit();
      // As after a keychain was reset, and the user has signed in again.
      const file = join(who.device.profile, "device-install.json");
      const entries = JSON.parse(readFileSync(file, "utf8")) as Record<string, { value: string }>;
      const stored = entries["account.session"]!;
      const session = JSON.parse(Buffer.from(stored.value, "base64").toString()) as AccountSession;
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
    async happen(who) {
      const { transport } = await server.signIn(who.email);
      await transport.deleteAccount();
      await who.device.quit();
      return person("again", who.email);
    },
  },
];

for (const kind of kinds) {
  for (const subject of ["owner", "other"] as const) {
    for (const event of events) {
      const who = subject === "owner" ? "the owner" : "somebody else";
      test(`${kind.name}: ${who} ${event.name}`, async () => {
        const people = { owner: await person("ada"), other: await person("ben") };
        const write = async (one: Person, word: string) => {
          await kind.write(one, word);
          await one.device.page.syncNow();
        };
        const both = async (...expected: string[]) => {
          for (const one of [people.owner, people.other]) {
            await eventually(async () => {
              await one.device.page.syncNow();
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
        const backup = join(folder, `backup-${++count}`);
        lost.device.shell.answers.save = backup;
        await lost.device.page.syncExportBackup("correct horse");
        writeFileSync(backup, lost.device.shell.saved.at(-1)!.bytes);
        await write(lost, "After the backup");
        await both("After the backup");

        const stays = people[subject === "owner" ? "other" : "owner"];
        people[subject] = await event.happen(lost, backup);
        const back = people[subject];
        await eventually(async () => {
          expect((await back.device.page.workspaceState()).activeId).not.toBeNull();
        });
        await write(stays, "Meanwhile");
        if (!event.goesOn) {
          await eventually(async () => {
            await stays.device.page.syncNow();
            await stays.device.page.sharesReconcile().catch(() => {});
            if (kind.name === "a workspace" && subject === "other") {
              const invited = await stays.device.page.sharedWorkspaceInvited("default");
              expect(invited).toEqual([{ email: back.email, status: "gone" }]);
            } else expect(await kind.isShared(stays)).toBe(false);
          });
          if (kind.name === "a workspace" && subject === "owner") {
            const [kept] = (await stays.device.page.workspacesList()).filter(({ ended }) => ended);
            expect(kept!.ended).toMatchObject({ emails: [back.email], isNews: true });
            await stays.device.page.workspaceSwitch("default");
          }
          await kind.share(people.owner, people.other);
          await kind.join(people.other);
        } else if (kind.name === "a workspace" && subject === "other") {
          const list = await back.device.page.workspacesList();
          await back.device.page.workspaceSwitch(list.find(({ shared }) => shared)!.id);
        }
        await write(back, "Back again");
        // Notes that were only on a lost computer and at a guest's stay with the guest.
        const isEmptied = kind.name === "a folder" && subject === "owner" && event.isNewComputer;
        if (isEmptied) return both("Back again");
        await both("From Ada", "From Ben", "After the backup", "Meanwhile", "Back again");
      });
    }
  }
}
