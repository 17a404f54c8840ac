import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";

// The host reads its address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

let count = 0;
let homes: Household[];
beforeEach(() => void (homes = []));
afterEach(async () => {
  for (const home of homes) await home.close();
});

interface Person extends Device {
  email: string;
  home: Household;
}

/** Somebody with an account of their own, and the application open. */
async function person(name: string): Promise<Person> {
  const email = `${name}-${++count}@home.example`;
  const home = household(server, startHost, email);
  homes.push(home);
  const device = await home.device(name);
  await eventually(async () => expect(await device.page.syncSocketConnected()).toBe(true));
  return Object.assign(device, { email, home });
}

/** Accepts the only invite that waits. */
async function accept({ page }: Person): Promise<void> {
  const invite = await eventually(async () => {
    const [first] = await page.sharesIncoming();
    expect(first).toBeDefined();
    return first!;
  });
  await page.shareAcceptInvite(invite.id);
}

const shares = [
  {
    name: "a folder",
    async share({ page }: Person, email: string, role: "viewer" | "editor") {
      const folder = await page.docsCreate({ type: "folder", title: "Garden" });
      const data = { parentId: folder.id };
      const item = await page.docsCreate({ type: "note", title: "Beds", data });
      const share = await page.shareFolder(folder.id, [{ email, role }]);
      return { share, item };
    },
  },
  {
    name: "a list",
    async share({ page }: Person, email: string, role: "viewer" | "editor") {
      const data = { items: [{ text: "Milk", done: false }] };
      const item = await page.docsCreate({ type: "list", title: "Shopping", data });
      return { share: await page.shareList(item.id, [{ email, role }]), item };
    },
  },
  {
    name: "a tag",
    async share({ page }: Person, email: string, role: "viewer" | "editor") {
      const data = { status: "open" };
      const item = await page.docsCreate({ type: "todo", title: "Rake", tags: ["garden"], data });
      return { share: await page.shareTag(" Garden ", [{ email, role }]), item };
    },
  },
];

test.each(shares)(
  "$name reaches the person it is shared with, whose edits count while they may edit",
  async ({ share: shareIt }) => {
    const [ada, ben] = [await person("ada"), await person("ben")];
    const { share, item } = await shareIt(ada, ` ${ben.email.toUpperCase()}`, "viewer");
    expect(share.people).toMatchObject([{ email: ben.email, role: "viewer", status: "pending" }]);
    await accept(ben);
    const titleAt = async ({ page }: Person) =>
      (await page.docsList({ type: item.type })).find(({ id }) => id === item.id)?.title;
    await eventually(async () => expect(await titleAt(ben)).toBe(item.title));
    expect(await ben.page.sharedWithMe()).toMatchObject([{ role: "viewer" }]);

    await ada.page.shareChangeRole(share.collectionId, ben.email, "editor");
    await eventually(async () => {
      expect(await ben.page.sharedWithMe()).toMatchObject([{ role: "editor" }]);
    });
    await ben.page.docsUpdate(item.id, { title: "From Ben" });
    await eventually(async () => expect(await titleAt(ada)).toBe("From Ben"));

    const left = await ada.page.shareRemovePerson(share.collectionId, ben.email);
    expect(left.people).toMatchObject([{ status: "revoked" }]);
    await ada.page.docsUpdate(item.id, { title: "Not for Ben" });
    await ada.page.syncNow();
    await ben.page.syncNow();
    expect(await titleAt(ben)).toBe("From Ben");

    await ada.page.shareAddPerson(share.collectionId, { email: ben.email, role: "viewer" });
    await accept(ben);
    await eventually(async () => expect(await titleAt(ben)).toBe("Not for Ben"));
  },
);
