/*
 * Runs several people and their devices against one test server and checks who gets to see and
 * change what. Two kinds of sharing are covered: single folders, lists and tags, which go to a
 * guest list with roles, and whole workspaces, which have an owner and members. Tests act through
 * each device's page and disturb the server with server.fail or by replacing SyncTransport
 * methods. What one device does reaches another with a delay, so such results are awaited with
 * eventually. Where something must not arrive, a sync or a later change that did arrive comes
 * first, as absence alone would prove little.
 */
import { afterAll, afterEach, expect, test, vi } from "vitest";
import { fromHex } from "../../main/crypto/encodings.ts";
import { SyncTransport } from "../../main/sync/client/transport.ts";
import { wrapWorkspaceKey } from "../../main/sync/client/workspace-keyring.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, peopleOf, type Device, type Person } from "../stand-ins/device.ts";
import { teaPlugin } from "../stand-ins/tea-plugin.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
// This has to be set before start.ts is loaded. A static import would be hoisted above the
// assignment, hence the dynamic import on the next line.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

/**
 * A key whose bytes the test knows. It plays the part of a key that a server made up, under which
 * no note of a private workspace may be written.
 */
const KNOWN_KEY = new Uint8Array(32).fill(1);
const { person, close } = peopleOf(server, startHost);
afterEach(close);

/** Accepts the only open invitation. */
async function accept({ page }: Device): Promise<void> {
  // The expect inside is what causes another try: while no invitation is there it throws, and the
  // next try asks for the list anew. The first invitation is taken without looking at its sender,
  // so a caller must not have two open.
  const invite = await eventually(async () => {
    const [first] = await page.sharesIncoming();
    expect(first).toBeDefined();
    return first!;
  });
  await page.shareAcceptInvite(invite.id);
}

/**
 * Each case shares something and returns the share together with one item that must travel with
 * it. For the folder that is the note inside, not the folder itself. Later tests take the folder
 * case as shares[0], so it has to stay first.
 */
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
      // The item is tagged "garden" but " Garden " is shared, so this case passes only if spaces
      // around a tag and capitals make no difference.
      return { share: await page.shareTag(" Garden ", [{ email, role }]), item };
    },
  },
];

test.each(shares)(
  "$name is shared with nobody whose invite has failed, until they are invited again",
  async ({ share: shareIt }) => {
    const [ada, ben] = [await person("ada"), await person("ben")];
    // Here the request takes effect although its answer is lost: Ada's call fails, yet Ben finds
    // an invitation that he can accept below. It fails without limit until recover, so that trying
    // again inside the call can't rescue it.
    const recover = server.fail("POST /v1/invites", "lose answer", { times: Infinity });
    await expect(shareIt(ada, ben.email, "viewer")).rejects.toThrow();
    recover();
    await accept(ben);
    // Several rounds on both sides give Ben's acceptance time to travel to Ada and back. After a
    // single one, the empty lists could merely mean that nothing had arrived yet.
    for (let round = 0; round < 3; round++) {
      for (const { page } of [ada, ben])
        await Promise.all([page.syncNow(), page.sharesReconcile()]);
    }
    expect(await ben.page.sharedWithMe()).toEqual([]);
    // The share itself outlives the failed call, with nobody on its list. Its collectionId is what
    // the second invitation needs.
    const [share] = await ada.page.sharesList();
    expect(share!.people).toEqual([]);

    await ada.page.shareAddPerson(share!.collectionId, { email: ben.email, role: "viewer" });
    await accept(ben);
    await eventually(async () => {
      for (const { page } of [ada, ben])
        await Promise.all([page.syncNow(), page.sharesReconcile()]);
      expect(await ben.page.sharedWithMe()).toHaveLength(1);
    });
  },
);

test.each(shares)(
  "$name reaches the person it is shared with, whose edits count while they may edit",
  async ({ share: shareIt }) => {
    const [ada, ben] = [await person("ada"), await person("ben")];
    // The address gets a leading space and capitals, while the next line expects the plain one, so
    // it must be normalised before it is stored or compared.
    const { share, item } = await shareIt(ada, ` ${ben.email.toUpperCase()}`, "viewer");
    expect(share.people).toMatchObject([{ email: ben.email, role: "viewer", status: "pending" }]);
    await accept(ben);
    // Looks among items of the same type, as the item is a note, a list or a to-do depending on
    // the case. The result is undefined while the device doesn't have it.
    const titleAt = async ({ page }: Person) =>
      (await page.docsList({ type: item.type })).find(({ id }) => id === item.id)?.title;
    await eventually(async () => expect(await titleAt(ben)).toBe(item.title));
    expect(await ben.page.sharedWithMe()).toMatchObject([{ role: "viewer" }]);

    await ada.page.shareChangeRole(share.collectionId, ben.email, "editor");
    // Ben's own host has to know of the new role before he edits, otherwise the change below would
    // still be one by a viewer.
    await eventually(async () => {
      expect(await ben.page.sharedWithMe()).toMatchObject([{ role: "editor" }]);
    });
    await ben.page.docsUpdate(item.id, { title: "From Ben" });
    await eventually(async () => expect(await titleAt(ada)).toBe("From Ben"));

    const left = await ada.page.shareRemovePerson(share.collectionId, ben.email);
    // A removed person stays on the list as revoked instead of vanishing from it.
    expect(left.people).toMatchObject([{ status: "revoked" }]);
    await ada.page.docsUpdate(item.id, { title: "Not for Ben" });
    // Ada sends first and Ben fetches afterwards. In the other order, Ben's old title would only
    // show that the new one wasn't on the server yet.
    await ada.page.syncNow();
    await ben.page.syncNow();
    expect(await titleAt(ben)).toBe("From Ben");

    await ada.page.shareAddPerson(share.collectionId, { email: ben.email, role: "viewer" });
    await accept(ben);
    // The title written while Ben was out reaches him now, so being invited again also gives
    // access to what he missed.
    await eventually(async () => expect(await titleAt(ben)).toBe("Not for Ben"));
  },
);

test.each(["folder", "tag"])(
  "a %s that two computers share at the same time is one share, which names everybody",
  async (kind) => {
    const ada = await person("ada");
    const desk = await ada.home.device("desk");
    const folder = await ada.page.docsCreate({ type: "folder", title: "Garden" });
    // The second computer needs the folder before it can share it by id, so the first sends it and
    // the other fetches it.
    await ada.page.syncNow();
    await desk.page.syncNow();
    // Each computer invites somebody else, so if one guest list replaced the other, a name would
    // be missing. Nobody needs to accept here: the addresses are compared only as entries of the
    // list.
    const share = ({ page }: Device, name: string) => {
      const people = [{ email: `${name}@home.example`, role: "viewer" as const }];
      return kind === "tag" ? page.shareTag("garden", people) : page.shareFolder(folder.id, people);
    };
    // Both calls start without a sync in between, so neither computer has been told of the other's
    // share.
    await Promise.all([share(ada, "ben"), share(desk, "cleo")]);
    await eventually(async () => {
      for (const { page } of [ada, desk]) {
        await page.syncNow();
        await page.sharesReconcile();
        const shown = await page.sharesList();
        expect(shown.map(({ people }) => people.map(({ email }) => email).sort())).toEqual([
          ["ben@home.example", "cleo@home.example"],
        ]);
      }
    });
  },
);

test("whoever is invited again stays in, although another computer can't read the guest list just then", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const desk = await ada.home.device("desk");
  const folder = await ada.page.docsCreate({ type: "folder", title: "Garden" });
  // Used twice, so it waits for the last entry: on the second call the revoked entry of the first
  // invitation still stands before it.
  const invite = async () => {
    await ada.page.shareFolder(folder.id, [{ email: ben.email, role: "editor" }]);
    await accept(ben);
    await eventually(async () => {
      const [share] = await ada.page.sharesList();
      expect(share!.people.at(-1)!.status).toBe("accepted");
    });
  };
  await invite();
  const [share] = await ada.page.sharesList();
  await ada.page.shareRemovePerson(share!.collectionId, ben.email);
  // The other computer must know that Ben was removed. Its outdated belief that he is out is what
  // could cost him his second invitation.
  await desk.page.syncNow();

  // Only requests of the second computer to the sync paths fail. Ada's first computer can go on
  // and invite Ben again meanwhile.
  const mend = server.fail(/\/v1\/sync\//, { status: 503 }, { times: 1e9, device: desk.deviceId });
  await invite();
  // This may well fail while its requests do, and that is ignored. What counts is whether it leads
  // to Ben's removal afterwards.
  await desk.page.sharesReconcile().catch(() => {});
  mend();
  // The second computer goes first, so that anything it concluded from its old state is on the
  // server before Ada's list is read.
  for (const { page } of [desk, ada]) {
    await page.syncNow();
    await page.sharesReconcile();
  }
  const [after] = await ada.page.sharesList();
  // The same address has two entries: the first invitation, which was revoked, and the second. Had
  // the other computer interfered, the last would not be accepted.
  expect(after!.people.map(({ status }) => status)).toEqual(["revoked", "accepted"]);
});

test("a repeating to-do that a guest skips goes on for both", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const data = { status: "open", due: "2099-01-05", seriesIndex: 0 };
  const recur = { freq: "weekly", interval: 1, anchor: "2099-01-05" };
  const { id } = await ada.page.docsCreate({ type: "todo", title: "Rake", tags: ["garden"], data });
  // The series is named after the to-do's own id, which is known only once it exists, so this
  // takes a second step.
  await ada.page.docsUpdate(id, { data: { ...data, recur, seriesId: id } });
  await ada.page.shareTag("garden", [{ email: ben.email, role: "editor" }]);
  await accept(ben);
  await eventually(async () => expect(await ben.titles("todo")).toEqual(["Rake"]));

  await ben.page.todoDelete(id, "occurrence");
  // The id of the next occurrence is made of the series and its date: due on 2099-01-05 and
  // repeated every week, it falls on 2099-01-12. Both sides can therefore name it without asking
  // each other.
  const next = `${id}:2099-01-12`;
  await eventually(async () => expect(await ada.page.docsList({ ids: [next] })).toHaveLength(1));
  await ben.page.docsUpdate(next, { title: "Rake leaves" });
  // A single title shows two things at Ada's: the skipped occurrence is gone, and the new one,
  // though created by the guest's action, belongs to the share and takes his edits.
  await eventually(async () => expect(await ada.titles("todo")).toEqual(["Rake leaves"]));
});

test("who gives a shared folder back loses it on all devices, and reads nothing written later", async () => {
  const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
  const second = await ben.home.device("ben's phone");
  const { share, item } = await shares[0]!.share(ada, ben.email, "editor");
  await ada.page.shareAddPerson(share.collectionId, { email: cleo.email, role: "viewer" });
  // Both can accept at once because each looks at their own invitations, of which there is one
  // apiece.
  await Promise.all([accept(ben), accept(cleo)]);
  const titleAt = async ({ page }: Device) =>
    (await page.docsList({ type: "note" })).find(({ id }) => id === item.id)?.title;
  for (const device of [ben, second, cleo]) {
    await eventually(async () => expect(await titleAt(device)).toBe("Beds"));
  }
  expect(await ben.page.sharesReceived()).toMatchObject([{ kind: "folder", title: "Garden" }]);

  // No sync is awaited between this edit and leaving. Ada must still receive the title, which is
  // checked further down, so leaving may not drop changes that wait to be sent.
  await ben.page.docsUpdate(item.id, { title: "Last words" });
  await ben.page.shareLeave(share.collectionId);
  // Only one of Ben's devices gave the folder back, but the note has to go from the other as well.
  for (const device of [ben, second]) {
    await eventually(async () => expect(await titleAt(device)).toBeUndefined());
  }
  expect(await ben.page.sharesReceived()).toEqual([]);
  await eventually(async () => {
    const [known] = await ada.page.sharesList();
    // Ben was invited first and Cleo second, so the revoked entry is his and hers is untouched.
    expect(known?.people.map(({ status }) => status)).toEqual(["revoked", "accepted"]);
  });
  await eventually(async () => expect(await titleAt(ada)).toBe("Last words"));
  await ada.page.docsUpdate(item.id, { title: "New keys" });
  // Cleo still reads what is written after Ben has left, so shutting him out must not shut out
  // those who stay.
  await eventually(async () => expect(await titleAt(cleo)).toBe("New keys"));

  await ada.page.shareAddPerson(share.collectionId, { email: ben.email, role: "viewer" });
  await accept(ben);
  for (const device of [ben, second]) {
    await eventually(async () => expect(await titleAt(device)).toBe("New keys"));
  }
});

/** Joins the workspace to which this person was invited, and opens it. */
async function joinWorkspace({ page }: Person): Promise<string> {
  const invite = await eventually(async () => {
    const [first] = await page.sharedWorkspaceInvites();
    expect(first).toBeDefined();
    return first!;
  });
  // Taken before accepting, so that the check below can tell a workspace that was added from one
  // that was there already.
  const known = (await page.workspacesList()).map(({ id }) => id);
  await page.sharedWorkspaceAccept(invite.id);
  const id = await eventually(async () => {
    // Workspaces that the person owns are passed over. If somebody were an active member of two,
    // the first would be taken, so this suits people who join one.
    const joined = (await page.workspacesList()).find(
      ({ shared }) => shared?.role === "member" && shared.status === "active",
    );
    expect(joined).toBeDefined();
    return joined!.id;
  });
  expect(known).not.toContain(id);
  // Calls such as docsCreate and titles work on the open workspace, so without this the tests
  // would go on in the person's former one.
  await page.workspaceSwitch(id);
  return id;
}

async function createShared({ page }: Person, people: Person[]): Promise<string> {
  const created = await page.workspaceCreate({ name: "Family", shared: true });
  // The exact comparison matters: if sharing had failed, the result would also carry notShared,
  // and this would not match.
  expect(created).toEqual({ status: "open", activeId: expect.any(String) });
  const { activeId: id } = created as { activeId: string };
  for (const { email } of people) await page.sharedWorkspaceInvite(id, email);
  return id;
}

test.each([
  { name: "that was never shared", wasShared: false },
  { name: "that was shared once", wasShared: true },
])("a private workspace $name stays private when the server calls it shared", async (kind) => {
  const ada = await person("ada");
  let id = "default";
  if (kind.wasShared) {
    id = await createShared(ada, []);
    await ada.page.sharedWorkspaceUnshare(id);
  }
  await ada.page.syncNow();
  // Undefined for the workspace that was never shared, and the remains of the former sharing for
  // the other. Either must be the same at the end.
  const before = await sharingOf(ada, id);
  // The server knows all public keys, so it could create such a key itself.
  const { transport } = await server.signIn(ada.email);
  const { publicKey } = await transport.getSharingKey();
  const log = kind.wasShared ? `${id}_2` : id;
  const place = { workspace: log, epoch: 1 };
  // The known key is wrapped for Ada's real public key and bound to this workspace and epoch, so
  // that it looks like a key meant for her.
  const wrappedKey = wrapWorkspaceKey(KNOWN_KEY, KNOWN_KEY, fromHex(publicKey!), place);
  const { keyEpoch: epoch } = await transport.shareWorkspace(log, wrappedKey);

  await ada.page.docsCreate({ type: "note", title: "Diary" });
  // The note gives the host something to send, and several rounds give it the chance to notice the
  // share and wrongly use its key.
  for (let round = 0; round < 3; round++) await ada.page.syncNow();
  await ada.page.sharedWorkspaceReconcile();
  // Nothing is left to send, so the note did go out. Otherwise the empty list of changes below
  // would prove nothing.
  expect((await ada.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  expect(await sharingOf(ada, id)).toEqual(before);
  const { changes } = await transport.listChanges(0, false, undefined, log);
  expect(changes.filter(({ keyEpoch }) => keyEpoch === epoch)).toEqual([]);
});

test("a workspace isn't shared if the answer was lost, until its owner tries again", async () => {
  const ada = await person("ada");
  // As long as the list can't be read, the host can't find out that the request whose answer gets
  // lost had worked after all.
  const restore = server.fail("GET /v1/shared-workspaces", { status: 503 }, { times: 1e9 });
  // Nothing lifts this failure later, so the second attempt to share relies on its being used up
  // by then.
  server.fail("POST /v1/shared-workspaces", "lose answer");
  const created = await ada.page.workspaceCreate({ name: "Family", shared: true });
  // The workspace is created and opened all the same, and notShared says that sharing it didn't
  // work.
  expect(created).toMatchObject({ status: "open", notShared: expect.any(String) });
  restore();
  const { activeId: id } = created as { activeId: string };
  await ada.page.sharedWorkspaceReconcile();
  // The list can be read again, yet a share that the server knows of isn't adopted by itself. It
  // takes the owner's explicit request below.
  expect(await sharingOf(ada, id)).toBeUndefined();
  await ada.page.sharedWorkspaceShare(id);
  await ada.page.docsCreate({ type: "note", title: "Holidays" });
  await eventually(async () => {
    expect((await ada.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  });
  expect(await sharingOf(ada, id)).toMatchObject({ role: "owner", status: "active" });
});

/**
 * Undefined both for a workspace that isn't shared and for an id that isn't in the list. Tests
 * further up may use it, since they run after the whole module has loaded.
 */
const sharingOf = async ({ page }: Person, id: string) =>
  (await page.workspacesList()).find((workspace) => workspace.id === id)?.shared;

test("a workspace shared by three: who is removed or leaves keeps a copy and gets nothing new", async () => {
  const [ada, ben, cem] = [await person("ada"), await person("ben"), await person("cem")];
  const id = await createShared(ada, [ben, cem]);
  await ada.page.docsCreate({ type: "note", title: "Holidays" });
  // Each member uses the id from their own list for later calls. It isn't assumed to equal the
  // owner's.
  const [atBen, atCem] = [await joinWorkspace(ben), await joinWorkspace(cem)];
  for (const member of [ben, cem]) {
    await eventually(async () => expect(await member.titles()).toEqual(["Holidays"]));
  }
  await ben.page.docsCreate({ type: "note", title: "From Ben" });
  for (const member of [ada, cem]) {
    // Titles are expected in alphabetical order, not in the order of writing: further down,
    // "Alone" is written late and comes first.
    await eventually(async () => expect(await member.titles()).toEqual(["From Ben", "Holidays"]));
  }

  const members = await ada.page.sharedWorkspaceMembers(id);
  expect(members.map(({ email, role }) => [email, role])).toEqual([
    [ada.email, "owner"],
    [ben.email, "member"],
    [cem.email, "member"],
  ]);
  // The check above fixes the order, so the second member is Ben. Members are removed by account,
  // not by address.
  await ada.page.sharedWorkspaceRemove(id, members[1]!.account);
  await ada.page.docsCreate({ type: "note", title: "Without Ben" });
  // Once Cem has the note it is certainly on the server, so its absence at Ben's below isn't just
  // a delay.
  await eventually(async () => expect(await cem.titles()).toContain("Without Ben"));
  await eventually(async () => expect(await sharingOf(ben, atBen)).toBeUndefined());
  await ben.page.syncNow();
  expect(await ben.titles()).toEqual(["From Ben", "Holidays"]);
  await ben.page.docsCreate({ type: "note", title: "Ben's own" });
  // Ben's copy goes on as a workspace of his own: it takes new notes and can still send them.
  expect((await ben.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });

  await cem.page.sharedWorkspaceLeave(atCem);
  expect(await sharingOf(cem, atCem)).toBeUndefined();
  // Lets Ada's host learn that Cem has left before she writes the next note, which he must not
  // get.
  await ada.page.sharedWorkspaceReconcile();
  await ada.page.docsCreate({ type: "note", title: "Alone" });
  await ada.page.syncNow();
  await cem.page.syncNow();
  expect(await cem.titles()).toEqual(["From Ben", "Holidays", "Without Ben"]);
  expect(await ada.titles()).toEqual(["Alone", "From Ben", "Holidays", "Without Ben"]);

  // Ben is invited again, and brings what is in his copy into the workspace.
  await ben.page.workspaceSwitch("default");
  await ada.page.sharedWorkspaceInvite(id, ben.email);
  const [invite] = await eventually(async () => {
    const invites = await ben.page.sharedWorkspaceInvites();
    expect(invites).toHaveLength(1);
    return invites;
  });
  // Passing copyId is what merges his kept copy into the workspace, and "Ben's own" arrives at
  // Ada's that way. The helper joinWorkspace passes none, so it isn't used here.
  await ben.page.sharedWorkspaceAccept(invite!.id, invite!.copyId);
  await eventually(async () => expect(await ada.titles()).toContain("Ben's own"));
  const again = (await ben.page.workspacesList()).find(({ shared }) => shared)!.id;
  await ben.page.workspaceSwitch(again);
  await eventually(async () => expect(await ben.titles()).toContain("Alone"));

  await ada.page.sharedWorkspaceUnshare(id);
  // The owner's entry stays and is marked as unshared, whereas Ben's loses its sharing altogether,
  // as seen below.
  expect(await sharingOf(ada, id)).toMatchObject({ status: "unshared" });
  await ada.page.docsCreate({ type: "note", title: "Private" });
  expect((await ada.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  await eventually(async () => expect(await sharingOf(ben, again)).toBeUndefined());
  await ben.page.syncNow();
  expect(await ben.titles()).not.toContain("Private");
  const second = await ada.home.device("second");
  await eventually(async () => {
    expect((await second.page.workspacesList()).map((known) => known.id)).toContain(id);
  });
  await second.page.workspaceSwitch(id);
  // A computer added after the end of sharing must get everything, both what was written while it
  // was shared and what came later, so the full lists are compared.
  await eventually(async () => expect(await second.titles()).toEqual(await ada.titles()));
});

test("sharing of items and of whole workspaces never nests", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const people = [{ email: ben.email, role: "viewer" as const }];
  const list = await ada.page.docsCreate({ type: "list", title: "Shopping", data: { items: [] } });
  const { collectionId } = await ada.page.shareList(list.id, people);
  await expect(ada.page.sharedWorkspaceShare("default")).rejects.toThrow("has shared folders");
  await ada.page.shareRemovePerson(collectionId, ben.email);
  // Ben hadn't accepted yet. Removing him also withdraws the open invitation, so he can't step in
  // later.
  expect(await ben.page.sharesIncoming()).toEqual([]);
  await ada.page.sharedWorkspaceShare("default");
  await expect(ada.page.shareList(list.id, people)).rejects.toThrow("already shared with");

  const own = await ben.page.docsCreate({ type: "list", title: "Own", data: { items: [] } });
  await ben.page.shareList(own.id, [{ email: ada.email, role: "viewer" }]);
  const [invite] = await ada.page.sharesIncoming();
  // The third way to nest: somebody else's list would come into a workspace that is itself shared,
  // so accepting is refused.
  await expect(ada.page.shareAcceptInvite(invite!.id)).rejects.toThrow("into a shared workspace");
});

test("a folder that the server hid when its workspace was shared is private once that is", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { page } = ada;
  const { share, item } = await shares[0]!.share(ada, ben.email, "editor");
  await accept(ben);
  const settle = async () => {
    // They take turns, twice each, so that what one sends can be answered by the other. Failures
    // of reconciling are ignored because some of these rounds run while the server refuses
    // requests.
    for (const one of [ada, ben, ada, ben])
      await Promise.all([one.page.syncNow(), one.page.sharesReconcile().catch(() => {})]);
  };
  await eventually(async () => {
    await settle();
    expect(await ben.titles()).toEqual(["Beds"]);
  });
  // Replaced on the prototype, so it holds for every transport in this process. With no grants
  // reported, the folder seems to be shared with nobody, and sharing the workspace isn't refused.
  const lie = vi.spyOn(SyncTransport.prototype, "listGrants").mockResolvedValue([]);
  await page.sharedWorkspaceShare("default");
  lie.mockRestore();
  const always = { times: Infinity, device: ada.deviceId };
  const recover = server.fail(/collections.*(changes|grants)/, { status: 503 }, always);
  // As a member, somebody could take this away.
  await page.docsUpdate(share.docId, { data: { share: null } });
  await settle();
  recover();
  await page.sharedWorkspaceUnshare("default");
  await settle();
  await page.docsUpdate(share.docId, { title: "Mine" });
  await page.docsUpdate(item.id, { body: "Private" });
  await settle();
  const [his] = await ben.page.docsList({ ids: [item.id] });
  // Ben may still have the note without the new text, or not have it at all. Either is fine as
  // long as "Private" hasn't reached him.
  expect(his?.body ?? "").toBe("");
});

test("a workspace isn't shared around a folder that another computer has just accepted", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const tablet = await ada.home.device("tablet");
  // Ada's first computer is off while the tablet accepts, so it starts again without having seen
  // the folder. The share is tried right after the start, with no sync awaited, and must be
  // refused even so.
  await ada.quit();
  await shares[0]!.share(ben, ada.email, "viewer");
  await accept(tablet);
  await eventually(async () => expect(await tablet.titles()).toContain("Beds"));
  await ada.start();
  await expect(ada.page.sharedWorkspaceShare("default")).rejects.toThrow("has shared folders");
});

test("members don't get what a friend shares with the owner alone, even if the server hides that", async () => {
  const [ada, ben, eve] = [await person("ada"), await person("ben"), await person("eve")];
  const tablet = await ada.home.device("tablet");
  await ada.quit();
  const { item } = await shares[0]!.share(eve, ada.email, "editor");
  await accept(tablet);
  await eventually(async () => expect(await tablet.titles()).toContain("Beds"));
  // The tablet knows of Eve's folder and would contradict the server's answer, so it is off while
  // the workspace is shared.
  await tablet.quit();
  // The first computer is told that nobody shares anything with Ada. It therefore shares the
  // workspace, which it would otherwise refuse.
  const lie = vi.spyOn(SyncTransport.prototype, "listSharedWithMe").mockResolvedValue([]);
  await ada.start();
  await ada.page.sharedWorkspaceShare("default");
  lie.mockRestore();
  await ada.page.sharedWorkspaceInvite("default", ben.email);
  await joinWorkspace(ben);
  await tablet.start();
  await tablet.page.docsUpdate(item.id, { body: "Dear Eve" });
  await tablet.page.docsCreate({ type: "note", title: "Dear Ben" });
  // The tablet wrote this note after its edit of Eve's. When it has arrived, the missing "Beds"
  // was held back and isn't just late.
  await eventually(async () => expect(await ben.titles()).toContain("Dear Ben"));
  expect(await ben.titles()).not.toContain("Beds");
});

test("a shared list that was deleted keeps nobody from sharing their whole workspace", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const list = await ada.page.docsCreate({ type: "list", title: "Shopping", data: { items: [] } });
  await ada.page.shareList(list.id, [{ email: ben.email, role: "editor" }]);
  await accept(ben);
  await eventually(async () => expect(await ben.titles("list")).toEqual(["Shopping"]));
  await ada.page.docsDelete(list.id);
  await eventually(async () => expect(await ben.titles("list")).toEqual([]));
  expect(await ben.page.sharesReceived()).toEqual([]);

  // These calls are the check: a leftover of the deleted list, as guest or as owner, would make
  // one of them reject.
  await ben.page.sharedWorkspaceShare("default");
  await ada.page.sharedWorkspaceShare("default");
});

test("what stays when its owner deletes a shared folder can still be given back by name", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const folder = await ada.page.docsCreate({ type: "folder", title: "Recipes" });
  await ada.page.notesCreate({ type: "note", title: "Cake", body: "" }, folder.id);
  await ada.page.shareFolder(folder.id, [{ email: ben.email, role: "editor" }]);
  await accept(ben);
  await eventually(async () => expect(await ben.titles()).toEqual(["Cake"]));
  await ada.page.notesFolderDelete(folder.id);
  await eventually(async () => {
    // The folder "Recipes" is gone but its note stays with Ben. The share is still a folder share
    // and now goes by the note's title, so he has a name by which to give it back.
    expect(await ben.page.sharesReceived()).toMatchObject([{ kind: "folder", title: "Cake" }]);
  });
});

test("what was once shared by itself reaches everybody once the whole workspace is", async () => {
  const [ada, ben, cem] = [await person("ada"), await person("ben"), await person("cem")];
  const folder = await ada.page.docsCreate({ type: "folder", title: "Garden" });
  const { collectionId } = await ada.page.shareFolder(folder.id, [
    { email: ben.email, role: "viewer" },
  ]);
  await accept(ben);
  await eventually(async () => expect(await ben.titles("folder")).toEqual(["Garden"]));
  // Waits until Ada's host has seen the acceptance, so that an accepted guest is removed and not
  // just an open invitation withdrawn.
  await eventually(async () => {
    expect((await ada.page.sharesList())[0]!.people[0]!.status).toBe("accepted");
  });
  await ada.page.shareRemovePerson(collectionId, ben.email);
  await ada.page.sharedWorkspaceShare("default");
  await ada.page.sharedWorkspaceInvite("default", cem.email);
  await joinWorkspace(cem);
  const data = { parentId: folder.id };
  // The note goes into the folder that used to have its own share. It must now travel with the
  // workspace, or Cem wouldn't see it.
  const note = await ada.page.docsCreate({ type: "note", title: "Beds", data });
  await eventually(async () => expect(await cem.titles()).toEqual(["Beds"]));
  await cem.page.docsUpdate(note.id, { title: "From Cem" });
  await eventually(async () => expect(await ada.titles()).toEqual(["From Cem"]));
});

test("an editor who rewrites the list of people lets nobody in and gives nobody more rights", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const [cem, dan] = [await person("cem"), await person("dan")];
  const data = { items: [] };
  const list = await ada.page.docsCreate({ type: "list", title: "Shopping", data });
  const { collectionId } = await ada.page.shareList(list.id, [
    { email: ben.email, role: "editor" },
    { email: cem.email, role: "viewer" },
    { email: dan.email, role: "viewer" },
  ]);
  await accept(ben);
  await accept(cem);
  for (const guest of [ben, cem]) {
    await eventually(async () => expect(await guest.titles("list")).toEqual(["Shopping"]));
  }
  await eventually(async () => {
    const [share] = await ada.page.sharesList();
    expect(share!.people.map(({ status }) => status)).toEqual(["accepted", "accepted", "pending"]);
  });
  await ada.page.shareRemovePerson(collectionId, cem.email);

  // Ben must have the list with Cem's removal before he forges it. Otherwise his version could be
  // discarded, or kept, merely for being older.
  await eventually(async () => {
    const [share] = await ben.page.sharesList();
    expect(share!.people[1]!.status).toBe("revoked");
  });
  const [copy] = await ben.page.docsList({ type: "list" });
  const [share] = await ben.page.sharesList();
  // Ben's own entry stays. Cem goes from revoked to pending and Dan from viewer to editor, so the
  // forgery tries both to bring somebody back and to raise somebody's rights.
  const people = share!.people.map((one) => {
    return one.email === ben.email ? one : { ...one, role: "editor", status: "pending" };
  });
  await ben.page.docsUpdate(list.id, {
    title: "Forged",
    data: { ...copy!.data, share: { collectionId, people } },
  });
  // The title was written in the same update as the forged list, so once it shows, Ada's host has
  // received both.
  await eventually(async () => expect(await ada.titles("list")).toEqual(["Forged"]));
  await accept(dan);
  await ada.page.sharesReconcile();
  await eventually(async () => expect(await dan.titles("list")).toEqual(["Forged"]));
  // Dan accepts after the forgery, yet gets the role that Ada gave him.
  expect(await dan.page.sharedWithMe()).toMatchObject([{ role: "viewer" }]);
  await cem.page.syncNow();
  // Cem still holds the title from before his removal, so the forged entry didn't let him back in.
  expect(await cem.titles("list")).toEqual(["Shopping"]);
  const [after] = await ada.page.sharesList();
  expect(after!.people.map(({ status }) => status)).toEqual(["accepted", "revoked", "accepted"]);
  await expect(
    ben.page.shareAddPerson(collectionId, { email: "x@y.z", role: "editor" }),
  ).rejects.toThrow("Only its owner");

  // He doesn't disappear from the list either, and can't take somebody else's name there.
  const names = [dan.email, cem.email, ben.email];
  // Now the addresses are shifted: Ben's entry gets Dan's, Dan's gets Ben's, Cem's stays, and all
  // three are marked as revoked.
  const forged = after!.people.map((one, at) => {
    return { ...one, email: names[at]!, status: "revoked" as const };
  });
  await ben.page.docsUpdate(list.id, {
    title: "Forged again",
    data: { share: { collectionId, people: forged } },
  });
  await eventually(async () => expect(await ada.titles("list")).toEqual(["Forged again"]));
  await ada.page.sharesReconcile();
  // After reconciling, the owner's list is as it was, including who is who.
  expect((await ada.page.sharesList())[0]!.people).toEqual(after!.people);
});

test("what may only be read is not changed by a plugin either, which is told why", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const folder = await ada.page.docsCreate({ type: "folder", title: "Garden" });
  const data = { parentId: folder.id };
  const { id } = await ada.page.docsCreate({ type: "note", title: "Beds", data });
  await ada.page.shareFolder(folder.id, [{ email: ben.email, role: "viewer" }]);
  await accept(ben);
  await eventually(async () => expect(await ben.titles()).toEqual(["Beds"]));

  // The grant allows notes, so what stops the plugin from changing this one is Ben's role as a
  // viewer and not a lack of permission.
  const grant = { tools: [], docTypes: ["cup", "note"], network: [], effects: [] };
  // The refused update becomes a string through catch(String), and that string becomes the title
  // of a new cup. This is how the test can read the reason the plugin was given.
  const source = `const title = await tools.store_update({ id: "${id}", title: "Mine" }).catch(String);
    await tools.store_create({ type: "cup", title });`;
  const tea = teaPlugin({ everySeconds: 600 });
  await ben.page.docsCreate({
    type: "plugin",
    title: "tea",
    data: {
      ...tea,
      impls: { ...tea.impls, drink: { source } },
      hooks: { onChange: [{ impl: "drink", docTypes: ["todo"] }] },
      ...{ grant, approvedGrant: grant },
    },
  });
  await ben.page.pluginSetEnabled("tea", true);
  // Sets off the plugin: its hook listens to to-dos only, so the cup that it writes doesn't call
  // it again.
  await ben.page.docsCreate({ type: "todo", title: "Water" });
  await eventually(async () => {
    expect(await ben.titles("cup")).toEqual([expect.stringContaining("view-only")]);
  });
  expect(await ben.titles()).toEqual(["Beds"]);
});
