// What isn't shared stays with its owner, whoever else can sign in to the account or runs the
// server. And when the owner adds another computer of their own, it gets everything.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import { decodePairingInvite, requestKey, sealPairingPayload } from "../../main/crypto/pairing.ts";
import { openDatabase, type SqlValue } from "../../main/store/sqlite.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { askForKey, eventually, household, sendKey, type Household } from "../stand-ins/device.ts";

const dataDir = mkdtempSync(join(tmpdir(), "handing-over-"));
/**
 * The server keeps its database in this folder, which lets `onServer` and the tests open the same
 * file behind its back.
 */
const server = await startTestServer({ dataDir });
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(async () => {
  await server.close();
  rmSync(dataDir, { recursive: true });
});

/**
 * A new address for each test keeps the accounts apart on the shared server: the first test uses
 * ada-1, the second ada-2.
 */
let count = 0;
let email: string;
let home: Household;
beforeEach(() => {
  email = `ada-${++count}@home.example`;
  home = household(server, startHost, email);
});
afterEach(() => home.close());

/**
 * Does what somebody with access to the server's database can do. Returns the number of changed
 * rows.
 */
function onServer(sql: string, ...values: SqlValue[]): number {
  // Opens a connection of its own next to the running server and closes it again at once, so it
  // doesn't linger beside the server's.
  const database = openDatabase(join(dataDir, "account-server.db"));
  const { changes } = database.prepare(sql).run(...values);
  database.close();
  return Number(changes);
}

/** Digits that somebody tries who doesn't see the computer with this code. */
const guessed = (code: string) => (code === "123456" ? "654321" : "123456");
/**
 * The refusal reads the same whether the digits, the public key or the address didn't fit, so the
 * tests share one text.
 */
const REFUSAL = "Another code was typed on the other computer";

// The flag also gives the expected result: after the refusal the vault is ready exactly if it was
// before, so a foreign key neither replaces Ada's nor fills an empty place.
for (const withKey of [true, false]) {
  test(`a computer with${withKey ? "" : "out"} a key takes none from somebody who does not see its code`, async () => {
    const ada = await home.device("ada", { withKey });
    const stranger = await home.device("stranger", { withKey: false });
    // Signed in to the same account, the stranger sets up a key of their own and so has one to
    // hand over.
    await stranger.page.accountSetupVault();
    const { requestId, code } = await askForKey(ada, stranger, true);
    await stranger.page.vaultRequestApprove(requestId, guessed(code));
    await expect(ada.page.vaultRequestAwait()).rejects.toThrow(REFUSAL);
    expect((await ada.page.accountStatus()).vaultReady).toBe(withKey);
    if (!withKey) return;

    // This part needs a key on Ada's side. What she syncs goes to the account that the stranger is
    // signed in to as well, yet no title may become readable there.
    await ada.page.docsCreate({ type: "note", title: "Diary" });
    await ada.page.syncNow();
    await stranger.page.syncNow();
    expect(await stranger.titles()).toEqual([]);
  });
}

test("a server that puts its own key in the place of the new computer's gets nothing, and after a mistake the next code counts", async () => {
  const laptop = await home.device("laptop");
  const desk = await home.device("desk", { withKey: false });
  // The server's key pair is bound to the right address, so a wrong address can't be the reason
  // why opening fails below.
  const between = requestKey({ address: email });
  const { requestId, code } = await askForKey(desk, laptop);
  const replace = "UPDATE vault_requests SET public_key = ? WHERE id = ?";
  // The swap happens after the desk has shown its code and before the laptop approves. The laptop
  // therefore seals for the wrong key, with digits that belong to the desk's request.
  onServer(replace, between.publicKeyB64, requestId);
  await laptop.page.vaultRequestApprove(requestId, code);
  await expect(desk.page.vaultRequestAwait()).rejects.toThrow(REFUSAL);
  // A handover that failed must not make the desk count as a computer that holds the key.
  expect(await laptop.page.accountForgetKeyPreview()).toMatchObject({ keyHolders: [] });
  const database = openDatabase(join(dataDir, "account-server.db"));
  // Takes the payload that the laptop really sent and tries it with the private half of the
  // swapped key. Even this must fail, so the server has gained nothing.
  const rows = database.prepare("SELECT sealed_payload FROM vault_requests WHERE id = ?");
  const { sealed_payload } = rows.get(requestId) as { sealed_payload: string };
  database.close();
  expect(() => between.open(sealed_payload)).toThrow(REFUSAL);

  // Runs the handover again from its beginning, with a new request and code, to show that the
  // refused one doesn't block the next.
  await sendKey(laptop, desk);
  expect(await desk.page.accountStatus()).toMatchObject({ vaultReady: true });
});

test("whoever has seen a link can't hand over a key of their own, or get that of the account", async () => {
  const laptop = await home.device("laptop");
  const { transport } = await server.signIn(email);
  // Lets the laptop make a link and a computer that isn't signed in redeem it. The secret is taken
  // out of the link itself, as anybody can do who has seen it.
  const begin = async (name: string) => {
    const desk = await home.device(name, { signedIn: false });
    const { pairingId, inviteUrl } = await laptop.page.pairingStart();
    const { secret } = decodePairingInvite(inviteUrl);
    const { code } = await desk.page.pairingRedeem({ invite: inviteUrl, deviceName: name });
    return { desk, pairingId, secret, code };
  };
  // "0f" repeated 32 times gives 64 hex digits, which is a key of 32 bytes.
  const own = { vaultKeyHex: "0f".repeat(32) };
  const one = await begin("one");
  const { newDevicePublicKey } = await transport.getPairing(one.pairingId);
  // The link's secret and the new computer's public key are right here, and the digits alone are
  // guessed, so they must be what causes the refusal.
  const sealed = sealPairingPayload(own, newDevicePublicKey!, guessed(one.code), {
    linkSecret: one.secret,
  });
  await transport.approvePairing(one.pairingId, sealed, "grant");
  // The clock starts after the approval was sent, so the measured time is what the waiting
  // computer takes to refuse.
  const sentMs = Date.now();
  await expect(one.desk.page.pairingAwait(one.pairingId)).rejects.toThrow(REFUSAL);
  // Otherwise a web page could open links until a guess is right.
  expect(Date.now() - sentMs).toBeGreaterThan(4_900);

  const { desk, pairingId, secret, code } = await begin("two");
  const between = requestKey({ linkSecret: secret });
  const replace = "UPDATE pairings SET new_public_key = ? WHERE id = ?";
  onServer(replace, between.publicKeyB64, pairingId);
  // What becomes of the approval doesn't matter, as the desk's side decides the test. The catch
  // keeps a rejection from counting as an unhandled error.
  laptop.page.pairingApprove(pairingId, code).catch(() => {});
  await expect(desk.page.pairingAwait(pairingId)).rejects.toThrow(REFUSAL);
  expect(await desk.page.accountStatus()).toMatchObject({ signedIn: false, vaultReady: false });
  // The laptop and the sign-in made for `transport` account for two devices, so neither of the
  // refused computers has been added.
  expect(await laptop.page.devicesList()).toHaveLength(2);
});

test("a computer that the server has led into another account gets no key there, whoever types its code", async () => {
  const laptop = await home.device("laptop");
  const bens = await home.device("bens", { withKey: false });
  const { requestId, code } = await askForKey(bens, laptop);
  const { transport } = await server.signIn(email);
  const [request] = await transport.listVaultKeyRequests();
  const own = { vaultKeyHex: "0f".repeat(32) };
  // Key and digits are both right this time, and just the address is another one. The refusal
  // shows that the address is part of the seal, so a correct code can't carry a key from one
  // account to another.
  const sealed = sealPairingPayload(own, request!.publicKey, code, {
    address: "cleo@home.example",
  });
  await transport.approveVaultKeyRequest(requestId, sealed);
  await expect(bens.page.vaultRequestAwait()).rejects.toThrow(REFUSAL);
  expect((await bens.page.accountStatus()).vaultReady).toBe(false);
});

test("a link from somebody else shows them nothing as long as they don't see the code", async () => {
  const laptop = await home.device("laptop");
  await laptop.page.docsCreate({ type: "note", title: "Diary" });
  await laptop.page.syncNow();
  // The laptop has to sign out first, since it is now the computer that joins by a link. The
  // stranger, with a key of their own in the same account, is the one who made it.
  await laptop.page.accountSignOut({});
  const stranger = await home.device("stranger", { withKey: false });
  await stranger.page.accountSetupVault();

  const { inviteUrl } = await stranger.page.pairingStart();
  const joining = { invite: inviteUrl, deviceName: "laptop" };
  const { pairingId, code } = await laptop.page.pairingRedeem(joining);
  // The approval runs beside the wait below and may fail too. What counts is that the laptop stays
  // signed out and without a key.
  stranger.page.pairingApprove(pairingId, guessed(code)).catch(() => {});
  await expect(laptop.page.pairingAwait(pairingId)).rejects.toThrow(REFUSAL);
  expect(await laptop.page.accountStatus()).toMatchObject({ signedIn: false, vaultReady: false });
});

test("a copy counts only when a computer of the account made it, for the workspace that it is for", async () => {
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  await laptop.page.docsCreate({ type: "note", title: "Diary" });
  await laptop.page.syncNow();
  const { transport } = await server.signIn(email);
  // Passes the bytes off as a complete copy: one chunk at position 0, then the message that there
  // is 1 in total.
  const send = async (id: string, chunk: Uint8Array) => {
    await transport.uploadTransferChunk(id, 0, chunk);
    await transport.completeTransfer(id, 1);
  };

  const readable = await desk.page.syncRelayRequest();
  const { accountId } = await desk.page.accountStatus();
  // Well-formed and with the right account id, but neither encrypted nor made by a device. The
  // refusal must therefore rest on where the copy comes from.
  const plain = { v: 1, accountId, upToSeq: 0, createdAt: "", docs: [] };
  await send(readable.id, Buffer.from(JSON.stringify(plain)));
  await expect(desk.page.syncRelayAwait(readable.id)).rejects.toThrow(
    "did not come from one of your devices",
  );

  const copies: Uint8Array[] = [];
  // Makes two genuine copies, one for a single workspace and one for all, and takes their bytes
  // from the server's database. The desk accepts both here, so it is not their content that gets
  // them refused later.
  for (const isOfAll of [false, true]) {
    const { id } = await desk.page.syncRelayRequest(isOfAll);
    await laptop.page.syncRelayServe(id);
    const database = openDatabase(join(dataDir, "account-server.db"));
    const chunks = database.prepare("SELECT data FROM transfer_chunks WHERE transfer = ?");
    copies.push((chunks.get(id) as { data: Uint8Array }).data);
    database.close();
    await desk.page.syncRelayAwait(id);
  }

  // The new workspace is active from here on, so the next requests are meant for it. The server
  // answers them with the genuine copies made for other requests, and nothing from these may
  // appear in "Trip".
  await desk.page.workspaceCreate({ name: "Trip" });
  for (const copy of copies) {
    const other = await desk.page.syncRelayRequest();
    await send(other.id, copy);
    await expect(desk.page.syncRelayAwait(other.id)).rejects.toThrow("of another workspace");
  }
  expect(await desk.titles()).toEqual([]);
});

test("a folder that was once shared comes along to a new computer, with what was written there since", async () => {
  // Without an address, Ben's household is an account apart from Ada's. `afterEach` closes just
  // `home`, hence the `finally`.
  const ben = household(server, startHost);
  try {
    const owner = await ben.device("ben");
    const laptop = await home.device("laptop");
    const garden = await owner.page.docsCreate({ type: "folder", title: "Garden" });
    const data = { parentId: garden.id };
    const beds = await owner.page.docsCreate({ type: "note", title: "Beds", data });
    const people = [{ email, role: "editor" as const }];
    const { collectionId } = await owner.page.shareFolder(garden.id, people);
    // The invitation reaches the laptop through the server after a while, so reading and accepting
    // are repeated together until both succeed.
    await eventually(async () => {
      const [invite] = await laptop.page.sharesIncoming();
      await laptop.page.shareAcceptInvite(invite!.id);
    });
    await eventually(async () => expect(await laptop.titles()).toEqual(["Beds"]));
    await owner.page.shareRemovePerson(collectionId, email);
    // Each attempt compares the shares with the server again before it looks, because the end of
    // the sharing may not be known at the first one.
    await eventually(async () => {
      await laptop.page.sharesReconcile();
      expect(await laptop.page.sharesEnded()).toMatchObject([{ title: "Garden" }]);
    });
    // Written after the sharing ended, so "Beans" can't come to the desk from Ben. It has to come
    // with what the laptop hands to its owner's new computer.
    await laptop.page.docsUpdate(beds.id, { body: "Beans" });

    const desk = await home.device("desk", { withKey: false });
    await sendKey(laptop, desk);
    const [note] = await desk.page.docsList({ type: "note" });
    expect(note).toMatchObject({ title: "Beds", body: "Beans" });
  } finally {
    await ben.close();
  }
});

test("a new computer knows who may read a workspace, also if the server hides the list of workspaces", async () => {
  const laptop = await home.device("laptop");
  await laptop.page.sharedWorkspaceShare("default");
  await laptop.page.syncNow();
  const tablet = await home.device("tablet", { withKey: false });
  const { requestId, code } = await askForKey(tablet, laptop);
  // Both the entries and their counter are reset, so the server looks as if this list had never
  // held anything. It happens between the request and the approval, before the tablet has a key.
  onServer("DELETE FROM changes WHERE workspace = '_registry'");
  onServer("UPDATE partitions SET latest = 0 WHERE workspace = '_registry'");
  await laptop.page.vaultRequestApprove(requestId, code);
  // With the laptop gone, the tablet can't ask it afterwards. That the workspace is shared has to
  // be known from the handover itself.
  await laptop.quit();
  tablet.page.vaultRequestAwait().catch(() => {});
  // `eventually` passes on what its callback returns, so the list is taken in the same attempt in
  // which the workspace was found active.
  const [shared] = await eventually(async () => {
    expect(await tablet.page.workspaceState()).toMatchObject({ activeId: "default" });
    return tablet.page.workspacesList();
  });
  expect(shared).toMatchObject({ id: "default", shared: { status: "active" } });
});
