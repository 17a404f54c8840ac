/*
 * Plays out sharing between three people through their clients' transports, against a server that
 * starts afresh for each test. Ada owns and invites, Ben is her guest, and Eve is the stranger
 * unless a test needs a second member. The tests follow one path: an invite is sent and accepted,
 * then the owner hands over a key, and only that gives access. Refusals are compared by status,
 * since a 404 hides that something exists while a 409 says that its state forbids the step. Time
 * comes from nowMs, which a test can move forward.
 */
import { once } from "node:events";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import {
  startTestServer,
  type TestDevice,
  type TestServer,
} from "../tests/stand-ins/account-server.ts";
import { DAY_MS } from "./routes.ts";

let nowMs: number;
let server: TestServer;
let ada: TestDevice;
let ben: TestDevice;
let eve: TestDevice;
beforeEach(async () => {
  nowMs = Date.parse("2025-03-01T10:00:00Z");
  // Every look at the clock moves it on by a millisecond, so things made one after the other get
  // different times and lists sorted by time have a fixed order.
  server = await startTestServer({ now: () => nowMs++ });
  [ada, ben, eve] = (await Promise.all(
    ["ada", "ben", "eve"].map((name) => server.signIn(`${name}@home.example`)),
  )) as [TestDevice, TestDevice, TestDevice];
});
// The promise is returned, so the next test starts only after this server has closed.
afterEach(() => server.close());

const bytes = (text: string) => new TextEncoder().encode(text);
const textsOf = (page: { changes: { data: Uint8Array }[] }) =>
  page.changes.map(({ data }) => new TextDecoder().decode(data));
const idOf = ({ session }: TestDevice) => session.accountId;
/**
 * Matches any error with this status, whatever its message or other fields.
 */
const refusal = (status: number) => expect.objectContaining({ status }) as unknown;

/** Invites Ben, who accepts. */
async function invited(payload: object, guest = ben, email = "ben@home.example"): Promise<string> {
  // Ada is the sender in every case. The guest and the email must belong to the same person,
  // because anybody else gets a 404 on accepting. "garden" is the guest's own choice of a place,
  // and listSharedWithMe gives it back as the workspace.
  const { id } = await ada.transport.createInvite(email, payload);
  await guest.transport.acceptInvite(id, "garden");
  return id;
}

describe("invites", () => {
  test("they reach the address whatever its spelling, and say who has answered how", async () => {
    // Published before accepting, so that Ada finds it as acceptorPublicKey in her list below.
    await ben.transport.publishSharingKey("ab".repeat(32));
    const payload = { collectionId: "c", role: "viewer" };
    // The space is trimmed, and the capital doesn't keep the invite from Ben. Ada's list still
    // shows the address with her capitals.
    const { id } = await ada.transport.createInvite(" Ben@Home.example", payload);
    expect(await ben.transport.listIncomingInvites()).toMatchObject([
      { id, fromEmail: "ada@home.example", fromAccount: idOf(ada), payload },
    ]);
    await expect(eve.transport.acceptInvite(id)).rejects.toEqual(refusal(404));

    await ben.transport.acceptInvite(id);
    // Accepting twice does no harm, so a client that never got the first answer can simply ask
    // again.
    await ben.transport.acceptInvite(id);
    expect(await ben.transport.listIncomingInvites()).toEqual([]);
    expect(await ada.transport.listOutgoingInvites()).toMatchObject([
      { targetEmail: "Ben@Home.example", status: "accepted", acceptorPublicKey: "ab".repeat(32) },
    ]);
    // After the acceptance, the sender's cancelling finds nothing (404), while the guest is told
    // that the invite is settled (409).
    await expect(ada.transport.cancelInvite(id)).rejects.toEqual(refusal(404));
    await expect(ben.transport.declineInvite(id)).rejects.toEqual(refusal(409));
  });

  test("one that lapsed or was declined stays closed", async () => {
    const declined = await ada.transport.createInvite("ben@home.example", {});
    await ben.transport.declineInvite(declined.id);
    await expect(ben.transport.acceptInvite(declined.id)).rejects.toEqual(refusal(409));
    const late = await ada.transport.createInvite("ben@home.example", {});
    // The clock has ticked at least once since the invite was made, so this lands just beyond
    // fourteen days.
    nowMs += 14 * DAY_MS;
    await expect(ben.transport.acceptInvite(late.id)).rejects.toEqual(refusal(409));
    const statuses = (await ada.transport.listOutgoingInvites()).map(({ status }) => status);
    // The newest comes first: the late invite, then the declined one.
    expect(statuses).toEqual(["expired", "declined"]);
  });

  test("a blocked or reported sender is not heard, nor told", async () => {
    await ada.transport.createInvite("ben@home.example", {});
    // A report blocks the sender as well, and the spelling of the address doesn't matter: the list
    // below has it in small letters.
    await ben.transport.reportSender({ email: "Ada@home.example", reason: "spam" });
    // Ada sees the usual status, so she can't tell that she is blocked.
    expect((await ada.transport.createInvite("ben@home.example", {})).status).toBe("pending");
    expect(await ben.transport.listIncomingInvites()).toEqual([]);
    expect(await ben.transport.listBlockedSenders()).toMatchObject([{ email: "ada@home.example" }]);
    await ben.transport.unblockSender("ada@home.example");
    // The invite sent during the block was kept and only hidden, so both show up now.
    expect(await ben.transport.listIncomingInvites()).toHaveLength(2);
  });
});

describe("shared items", () => {
  const collection = "list-1";
  // A grant takes an invite, not an account, so each one rests on a guest's consent. The server
  // hands the wrapped key on as it is.
  const grant = (inviteId: string, role: "viewer" | "editor" = "viewer") =>
    ada.transport.createGrant(collection, { inviteId, role, wrappedKey: "a2V5" });
  // This runs after the outer beforeEach, so the server and Ada are ready.
  beforeEach(() => ada.transport.createCollection(collection));

  test("a viewer reads, an editor writes, a removed person neither, and nobody else at all", async () => {
    const inviteId = await invited({ collectionId: collection, role: "viewer" });
    const read = async ({ transport }: TestDevice) =>
      textsOf(await transport.pullCollectionChanges(collection, 0));
    await ada.transport.pushCollectionChanges(collection, [bytes("a")]);
    // Accepting alone opens nothing; Ben can read only after Ada's grant.
    await expect(read(ben)).rejects.toEqual(refusal(404));

    expect(await grant(inviteId)).toMatchObject({ granteeAccount: idOf(ben), status: "active" });
    expect(await ben.transport.listSharedWithMe()).toEqual([
      {
        collectionId: collection,
        owner: idOf(ada),
        ownerKey: null,
        role: "viewer",
        wrappedKey: "a2V5",
        workspace: "garden",
      },
    ]);
    expect(await read(ben)).toEqual(["a"]);
    const write = () => ben.transport.pushCollectionChanges(collection, [bytes("b")]);
    // A 403 and not a 404, because a viewer already knows that the collection exists.
    await expect(write()).rejects.toEqual(refusal(403));
    // The same invite may be used again while its grant is active, here to change the role.
    await grant(inviteId, "editor");
    await write();
    // There is one "b" only, so the refused attempt left nothing behind.
    expect(await read(ada)).toEqual(["a", "b"]);

    await expect(read(eve)).rejects.toEqual(refusal(404));
    // What only the owner may do looks to an editor as if the collection did not exist. Creating
    // one with the same id fails with a 409, as the id is taken.
    await expect(ben.transport.resetCollection(collection)).rejects.toEqual(refusal(404));
    await expect(ben.transport.revokeGrant(collection, idOf(ben))).rejects.toEqual(refusal(404));
    await expect(ben.transport.createCollection(collection)).rejects.toEqual(refusal(409));

    await ada.transport.revokeGrant(collection, idOf(ben));
    for (const attempt of [read(ben), write()]) await expect(attempt).rejects.toEqual(refusal(404));
    // A device with an old list must not let them back in; a new invite may.
    await expect(grant(inviteId)).rejects.toEqual(refusal(409));
    const second = await invited({ collectionId: collection, role: "viewer" });
    await grant(second);
    expect(await read(ben)).toEqual(["a", "b"]);

    // Neither has a grant to give up: Ada is the owner, and Eve never got one.
    for (const { transport } of [ada, eve]) {
      await expect(transport.leaveCollection(collection)).rejects.toEqual(refusal(404));
    }
    await ben.transport.leaveCollection(collection);
    await expect(read(ben)).rejects.toEqual(refusal(404));
    // Leaving uses up the invite just as a removal does, so Ada can't bring Ben back with it.
    await expect(grant(second)).rejects.toEqual(refusal(409));
  });

  test("a grant needs an accepted invite to this very collection", async () => {
    const open = await ada.transport.createInvite("ben@home.example", { collectionId: collection });
    // An invite that is still unanswered gives a 409, one to another collection a 404.
    await expect(grant(open.id)).rejects.toEqual(refusal(409));
    await expect(grant(await invited({ collectionId: "other" }))).rejects.toEqual(refusal(404));
  });

  test("a reset empties the log, its numbers go on, and readers are told", async () => {
    await ada.transport.pushCollectionChanges(collection, [bytes("a"), bytes("b")]);
    // The head stands for the log as it was before the reset, and is used below to ask for
    // changes.
    const { head } = await ada.transport.pullCollectionChanges(collection, 0);
    await ada.transport.resetCollection(collection);
    await ada.transport.pushCollectionChanges(collection, [bytes("c")]);
    // Asks as a reader who knows the two old changes. The new one has number 3, so it isn't
    // missed, and isOther says that the reader's head belongs to another log than the present one.
    const page = await ada.transport.pullCollectionChanges(collection, 2, head);
    expect([textsOf(page), page.changes[0]!.seq, page.isOther]).toEqual([["c"], 3, true]);
  });
});

describe("shared workspaces", () => {
  const payload = { kind: "workspace", workspace: "home", name: "Home" };
  const owner = () => idOf(ada);
  // The owner is named in each push, so Ben's changes go into Ada's log and not into a "home" of
  // his own.
  const push = ({ transport }: TestDevice, text: string, keyEpoch?: number) =>
    transport.pushChanges([bytes(text)], "home", { owner: owner(), keyEpoch });
  const read = async ({ transport }: TestDevice) =>
    textsOf(await transport.listChanges(0, false, 0, "home", { owner: owner() }));
  const keysFor = (...epochs: number[]) =>
    epochs.map((epoch) => ({ epoch, wrappedKey: bytes(`key ${epoch}`) }));
  // Ada always does the rotating. The members are those who get the new key; they must be exactly
  // Ada and everybody who stays, or the server refuses.
  const rotate = (epoch: number, remove: TestDevice[], members: TestDevice[]) =>
    ada.transport.rotateWorkspaceKey(
      owner(),
      "home",
      remove.map(idOf),
      epoch,
      members.map((member) => ({ member: idOf(member), wrappedKey: bytes(`key ${epoch}`) })),
    );
  // Works only while epoch 1 is the present one, because the server insists on a key for the
  // present epoch.
  const join = async (guest = ben, email?: string) => {
    const inviteId = await invited(payload, guest, email);
    await ada.transport.addWorkspaceMember(owner(), "home", inviteId, keysFor(1));
    return inviteId;
  };

  test("a member comes, is removed, and comes back as somebody new", async () => {
    await push(ada, "private");
    await ada.transport.shareWorkspace("home", bytes("key 1"));
    const invite = await invited(payload);
    // Between accepting and getting the keys, Ben sees the workspace in his list but can't read
    // its log.
    expect(await ben.transport.listSharedWorkspaces()).toMatchObject([
      { owner: owner(), workspace: "home", role: "member", memberStatus: "invited" },
    ]);
    await expect(read(ben)).rejects.toEqual(refusal(404));

    await ada.transport.addWorkspaceMember(owner(), "home", invite, keysFor(1));
    await push(ada, "shared", 1);
    await push(ben, "hello", 1);
    // What was written before the sharing is the owner's alone.
    expect(await read(ben)).toEqual(["shared", "hello"]);
    expect(await read(ada)).toEqual(["private", "shared", "hello"]);
    await expect(read(eve)).rejects.toEqual(refusal(404));

    await rotate(2, [ben], [ada]);
    await expect(read(ben)).rejects.toEqual(refusal(404));
    // The old epoch would give a member a 409. Ben gets a 404, so access is settled before the
    // key.
    await expect(push(ben, "late", 1)).rejects.toEqual(refusal(404));
    await expect(ben.transport.sharedWorkspaceKeys(owner(), "home")).rejects.toEqual(refusal(404));
    // The removedEpoch is 1, the epoch in force when Ben was removed, although the present one is
    // already 2.
    expect(await ada.transport.sharedWorkspaceRoster(owner(), "home")).toMatchObject({
      members: [{ role: "owner" }],
      spentInvites: [invite],
      departed: [{ account: idOf(ben), status: "removed", removedEpoch: 1 }],
    });

    const second = await invited(payload);
    // A member without some epoch's key could not read the records under it.
    const incomplete = ada.transport.addWorkspaceMember(owner(), "home", second, keysFor(1));
    // Epoch 2 is missing here, and it is the present one. The server checks for that one alone,
    // since an owner may have lost earlier keys.
    await expect(incomplete).rejects.toEqual(refusal(409));
    await ada.transport.addWorkspaceMember(owner(), "home", second, keysFor(1, 2));
    // Ben's old key was deleted with his removal, so both of these come from the second admission.
    expect(await ben.transport.sharedWorkspaceKeys(owner(), "home")).toEqual({
      keyEpoch: 2,
      keys: keysFor(1, 2),
    });
    // Each invite begins a stint of its own. The ended one stays in the list, after the newer one.
    expect(await ben.transport.listSharedWorkspaces()).toMatchObject([
      { inviteId: second, memberStatus: "active" },
      { inviteId: invite, memberStatus: "removed" },
    ]);
  });

  test("a push counts under the present key only", async () => {
    await ada.transport.shareWorkspace("home", bytes("key"));
    await join();
    // After the highest number there is, no key could follow.
    const last = rotate(Number.MAX_SAFE_INTEGER, [], [ada, ben]);
    // The server takes at most 1000 epochs ahead of the present one, so this leap from 1 is
    // refused and the epoch stays 1.
    await expect(last).rejects.toEqual(refusal(409));
    // A new key is also possible when nobody leaves.
    await rotate(2, [], [ada, ben]);
    // No epoch, a past one and a future one all fail, and the refusal names the present one, so
    // that a client can fetch the right key.
    for (const keyEpoch of [undefined, 1, 3]) {
      await expect(push(ben, "x", keyEpoch)).rejects.toMatchObject({ status: 409, keyEpoch: 2 });
    }
    await push(ben, "x", 2);
    await ada.transport.unshareWorkspace(owner(), "home");
    // With the sharing over there is no present epoch, hence null. A push under a key is refused,
    // one without passes.
    await expect(push(ada, "y", 2)).rejects.toMatchObject({ status: 409, keyEpoch: null });
    await push(ada, "y");
    expect(await read(ada)).toEqual(["x", "y"]);
    expect(await ada.transport.sharedWorkspaceKeys(owner(), "home")).toMatchObject({
      keyEpoch: null,
      keys: [{ epoch: 1 }, { epoch: 2 }],
    });
    // Sharing again goes on from epoch 2 to 3, because old records still name the first two.
    expect((await ada.transport.shareWorkspace("home", bytes("key"))).keyEpoch).toBe(3);
  });

  test("of two devices that change the key for a departure, one does", async () => {
    await ada.transport.shareWorkspace("home", bytes("key"));
    await join();
    await join(eve, "eve@home.example");
    // Leaving ends Ben's membership but doesn't change the epoch; the owner has to do that.
    await ben.transport.leaveSharedWorkspace(owner(), "home");
    // First Ben is still named, then Eve is forgotten. Both lists differ from those who stay, so
    // neither changes the epoch.
    await expect(rotate(2, [], [ada, ben, eve])).rejects.toEqual(refusal(409));
    await expect(rotate(2, [], [ada])).rejects.toEqual(refusal(409));
    await rotate(2, [], [ada, eve]);
    // This is the slower device: epoch 2 is no longer ahead of the present one, so its key is
    // refused.
    await expect(rotate(2, [], [ada, eve])).rejects.toEqual(refusal(409));
    await expect(eve.transport.unshareWorkspace(owner(), "home")).rejects.toEqual(refusal(404));
  });

  test("a deleted account leaves, and its owner learns that the key must change", async () => {
    await ada.transport.shareWorkspace("home", bytes("key"));
    await join();
    await ben.transport.deleteAccount();
    // The departure counts as "left", not "removed". It has an epoch because Ben was an active
    // member and had the key.
    expect(await ada.transport.sharedWorkspaceRoster(owner(), "home")).toMatchObject({
      members: [{ role: "owner" }],
      departed: [{ status: "left", removedEpoch: 1 }],
    });
  });

  test("its log is never pruned, and reserved names are not shared", async () => {
    await ada.transport.shareWorkspace("home", bytes("key"));
    await push(ada, "a", 1);
    // This is a direct call, not a request, so it throws at once and needs a function around it.
    expect(() => server.pruneLog(owner(), "home", 1)).toThrow("kept whole");
    // Two reserved names, one with a character that isn't allowed, and one that exceeds the limit
    // of 64 characters by one.
    for (const id of ["_registry", "_all", "a/b", "x".repeat(65)]) {
      await expect(ada.transport.shareWorkspace(id, bytes("key"))).rejects.toEqual(refusal(400));
    }
  });
});

test("those it concerns are told, and a blocked sender reaches nobody", async () => {
  const address = `${server.url.replace("http", "ws")}/v1/sync/socket`;
  const listen = async ({ session }: TestDevice) => {
    // The token travels as the WebSocket's subprotocol.
    const socket = new WebSocket(address, `bearer.${session.accessToken}`);
    const heard: object[] = [];
    socket.on("message", (data: Buffer) => heard.push(JSON.parse(data.toString()) as object));
    // Nothing may happen before the socket is open, or its notices would be missed.
    await once(socket, "open");
    return heard;
  };
  const [adaHeard, benHeard, eveHeard] = [await listen(ada), await listen(ben), await listen(eve)];
  // Comes before the invite, so that Eve hears nothing of it.
  await eve.transport.blockSender("ada@home.example");
  await ada.transport.shareWorkspace("home", bytes("key"));
  const payload = { kind: "workspace", workspace: "home" };
  await ada.transport.createInvite("eve@home.example", payload);
  const inviteId = await invited(payload);
  // Only now can the owner hand over the keys.
  await ben.transport.publishSharingKey("ab".repeat(32));
  const keys = [{ epoch: 1, wrappedKey: bytes("key") }];
  await ada.transport.addWorkspaceMember(idOf(ada), "home", inviteId, keys);
  await ada.transport.pushChanges([bytes("a")], "home", { keyEpoch: 1 });
  await ben.transport.pushChanges([bytes("b")], "home", { keyEpoch: 1, owner: idOf(ada) });

  const shared = { type: "shared-workspace", owner: idOf(ada), workspace: "home" };
  const changes = { type: "changes", workspace: "home" };
  // Notices may arrive after the calls have returned, so the check is repeated until it holds or a
  // minute has passed. The lists must match in length too, which shows that nobody hears of their
  // own push: Ben gets only change 1, Ada only change 2.
  await vi.waitFor(() => {
    expect(benHeard).toMatchObject([
      { ...shared, change: "invited", from: ada.session.deviceId },
      { ...shared, change: "admitted" },
      { ...changes, latest: 1, owner: idOf(ada) },
    ]);
    // Ada hears "accepted" twice: when Ben accepts, and again when he publishes the key that she
    // needs for wrapping hers.
    expect(adaHeard).toMatchObject([
      { ...shared, change: "accepted" },
      { ...shared, change: "accepted" },
      { ...changes, latest: 2 },
    ]);
  }, 60_000);
  // toMatchObject ignores extra fields, so this needs its own check. In Ada's own workspace the
  // notice names no owner, while Ben's does.
  expect(adaHeard.at(-1)).not.toHaveProperty("owner");
  // Checked last, when the others' notices have arrived and one for Eve would have been sent as
  // well.
  expect(eveHeard).toEqual([]);
});
