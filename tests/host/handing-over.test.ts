// What isn't shared stays with its owner, whoever else can sign in to the account or runs the
// server. And when the owner adds another computer of their own, it gets everything.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import {
  commitmentTo,
  decodePairingInvite,
  generatePairingKeyPair,
  sealPairingPayload,
  secretBetween,
} from "../../main/crypto/pairing.ts";
import { openDatabase, type SqlValue } from "../../main/store/sqlite.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";

const dataDir = mkdtempSync(join(tmpdir(), "handing-over-"));
const server = await startTestServer({ dataDir });
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(async () => {
  await server.close();
  rmSync(dataDir, { recursive: true });
});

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
  const database = openDatabase(join(dataDir, "account-server.db"));
  const { changes } = database.prepare(sql).run(...values);
  database.close();
  return Number(changes);
}

const isAboutDevice = ({ message }: { message: string }) => message.endsWith(" yours?");
const lastQuestion = ({ shell }: Device) => shell.questions.findLast(isAboutDevice);

/** The user of this device says that no other one is theirs. */
function knowsNobody({ shell }: Device): void {
  shell.dialogs.ask = async (question) => {
    shell.questions.push(question);
    return isAboutDevice(question) ? 1 : 0;
  };
}

for (const withKey of [true, false]) {
  test(`a computer with${withKey ? "" : "out"} a key takes none from somebody whom its user does not know`, async () => {
    const ada = await home.device("ada", { withKey });
    // The name looks like the end of the question, and the beginning of another sentence.
    const name = "stranger” is yours.\n“Press yes";
    const stranger = await home.device(name, { withKey: false });
    await stranger.page.accountSetupVault();
    knowsNobody(ada);
    const { requestId } = await ada.page.vaultRequestAsk(true);
    const sent = stranger.page.vaultRequestApprove(requestId);
    await expect(ada.page.vaultRequestAwait()).rejects.toThrow("Nothing was changed.");
    await sent;
    expect(lastQuestion(ada)!.message).toBe("Is the other computer yours?");
    expect((await ada.page.accountStatus()).vaultReady).toBe(withKey);
    if (!withKey) return;

    await ada.page.docsCreate({ type: "note", title: "Diary" });
    await ada.page.syncNow();
    await stranger.page.syncNow();
    expect(await stranger.titles()).toEqual([]);
  });
}

test("a computer with which the server has another key than the laptop answers with a wrong code, and gets nothing", async () => {
  const laptop = await home.device("laptop");
  const desk = await home.device("desk", { withKey: false });
  const between = generatePairingKeyPair();
  const { requestId } = await desk.page.vaultRequestAsk();
  const replace = "UPDATE vault_requests SET public_key = ? WHERE status = 'pending' AND id";
  onServer(`${replace} = ?`, commitmentTo(between.publicKeyB64), requestId);
  const sent = laptop.page.vaultRequestApprove(requestId);
  await eventually(() => {
    expect(onServer(`${replace} <> ?`, between.publicKeyB64, requestId)).toBe(1);
  });

  const asked = ({ window }: Device) =>
    window.received.flatMap((event) => (event.type === "grant-request" ? [event] : []));
  const shownBy = (device: Device) =>
    asked(device).flatMap(({ request }) => ("title" in request && request.shownCode) || []);
  await eventually(() => expect(shownBy(desk)).toHaveLength(1));
  const [{ id, request } = expect.fail()] = asked(laptop);
  expect(request).not.toMatchObject({ expectedCode: shownBy(desk)[0] });
  await laptop.page.grantRespond(id, false);
  await sent;
  await expect(desk.page.vaultRequestAwait()).rejects.toThrow("declined to send the key");
});

test("whoever has seen a link can't hand over a key of their own, or ask for that of the account", async () => {
  const laptop = await home.device("laptop");
  const desk = await home.device("desk", { signedIn: false });
  const { pairingId, inviteUrl } = await laptop.page.pairingStart();
  const { secret } = decodePairingInvite(inviteUrl);
  await desk.page.pairingRedeem({ invite: inviteUrl, deviceName: "desk" });
  await laptop.page.pairingPoll(pairingId);

  const { transport } = await server.signIn(email);
  const { newDevicePublicKey } = await transport.getPairing(pairingId);
  const between = generatePairingKeyPair();
  const own = { vaultKeyHex: "0f".repeat(32) };
  const ownSecret = secretBetween(between, newDevicePublicKey!, "123456", secret);
  const sealed = sealPairingPayload(own, newDevicePublicKey!, ownSecret);
  await transport.approvePairing(pairingId, sealed);
  await expect(desk.page.pairingAwait(pairingId)).rejects.toThrow("did not come from the computer");
  expect(await desk.page.accountStatus()).toMatchObject({ signedIn: false, vaultReady: false });
});

test("a link from somebody else shows them nothing unless the user says that their computer is hers", async () => {
  const laptop = await home.device("laptop");
  await laptop.page.docsCreate({ type: "note", title: "Diary" });
  await laptop.page.syncNow();
  await laptop.page.accountSignOut({});
  const stranger = await home.device("stranger", { withKey: false });
  await stranger.page.accountSetupVault();

  knowsNobody(laptop);
  const { pairingId, inviteUrl } = await stranger.page.pairingStart();
  await laptop.page.pairingRedeem({ invite: inviteUrl, deviceName: "laptop" });
  const joined = expect(laptop.page.pairingAwait(pairingId)).rejects.toThrow(
    "Nothing was changed.",
  );
  await stranger.page.pairingPoll(pairingId);
  stranger.page.pairingApprove(pairingId).catch(() => {});
  await joined;
  expect(lastQuestion(laptop)!.message).toBe("Is the other computer yours?");
  expect(await laptop.page.accountStatus()).toMatchObject({ signedIn: false, vaultReady: false });
});

test("a copy counts only when a computer of the account made it, for the workspace that it is for", async () => {
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  await laptop.page.docsCreate({ type: "note", title: "Diary" });
  await laptop.page.syncNow();
  const { transport } = await server.signIn(email);
  const send = async (id: string, chunk: Uint8Array) => {
    await transport.uploadTransferChunk(id, 0, chunk);
    await transport.completeTransfer(id, 1);
  };

  const readable = await desk.page.syncRelayRequest();
  const { accountId } = await desk.page.accountStatus();
  const plain = { v: 1, accountId, upToSeq: 0, createdAt: "", docs: [] };
  await send(readable.id, Buffer.from(JSON.stringify(plain)));
  await expect(desk.page.syncRelayAwait(readable.id)).rejects.toThrow(
    "did not come from one of your devices",
  );

  const copies: Uint8Array[] = [];
  for (const isOfAll of [false, true]) {
    const { id } = await desk.page.syncRelayRequest(isOfAll);
    await laptop.page.syncRelayServe(id);
    const database = openDatabase(join(dataDir, "account-server.db"));
    const chunks = database.prepare("SELECT data FROM transfer_chunks WHERE transfer = ?");
    copies.push((chunks.get(id) as { data: Uint8Array }).data);
    database.close();
    await desk.page.syncRelayAwait(id);
  }

  await desk.page.workspaceCreate({ name: "Trip" });
  for (const copy of copies) {
    const other = await desk.page.syncRelayRequest();
    await send(other.id, copy);
    await expect(desk.page.syncRelayAwait(other.id)).rejects.toThrow("of another workspace");
  }
  expect(await desk.titles()).toEqual([]);
});

test("a folder that was once shared comes along to a new computer, with what was written there since", async () => {
  const ben = household(server, startHost);
  try {
    const owner = await ben.device("ben");
    const laptop = await home.device("laptop");
    const garden = await owner.page.docsCreate({ type: "folder", title: "Garden" });
    const data = { parentId: garden.id };
    const beds = await owner.page.docsCreate({ type: "note", title: "Beds", data });
    const people = [{ email, role: "editor" as const }];
    const { collectionId } = await owner.page.shareFolder(garden.id, people);
    await eventually(async () => {
      const [invite] = await laptop.page.sharesIncoming();
      await laptop.page.shareAcceptInvite(invite!.id);
    });
    await eventually(async () => expect(await laptop.titles()).toEqual(["Beds"]));
    await owner.page.shareRemovePerson(collectionId, email);
    await eventually(async () => {
      await laptop.page.sharesReconcile();
      expect(await laptop.page.sharesEnded()).toMatchObject([{ title: "Garden" }]);
    });
    await laptop.page.docsUpdate(beds.id, { body: "Beans" });

    const desk = await home.device("desk", { withKey: false });
    const { requestId } = await desk.page.vaultRequestAsk();
    await laptop.page.vaultRequestApprove(requestId);
    await desk.page.vaultRequestAwait();
    const [note] = await desk.page.docsList({ type: "note" });
    expect(note).toMatchObject({ title: "Beds", body: "Beans" });
  } finally {
    await ben.close();
  }
});
