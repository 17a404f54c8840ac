/*
 * Tests how workspace keys are encrypted and opened, with real key pairs, and how
 * `ServerWorkspaceKeyring` loads and keeps them, with a mocked source in place of the server. The
 * tests share an owner, a member and two keys, which the owner has encrypted for epochs 1 and 2 of
 * the workspace "home". The keyring tests vary what the source answers. The later ones call
 * `openWorkspaceKeys` directly and change one condition at a time.
 */
import { expect, test, vi } from "vitest";
import { utf8Encode } from "../../crypto/encodings.ts";
import { unwrapKey, wrapKeyForRecipient } from "../../crypto/sealed-box.ts";
import { SyncApiError } from "./net.ts";
import type { WorkspaceKeys } from "./sharing-calls.ts";
import {
  generateWorkspaceKey,
  memberWorkspaceId,
  openWorkspaceKeys,
  ServerWorkspaceKeyring,
  wrapWorkspaceKey,
} from "./workspace-keyring.ts";
import { generateSharingKeyPair } from "../../../tests/stand-ins/sharing-keys.ts";

const [owner, member] = [generateSharingKeyPair(), generateSharingKeyPair()];
const keys = [generateWorkspaceKey(), generateWorkspaceKey()];
/**
 * Epochs begin at 1, so `keys[0]` belongs to epoch 1 and `keys[1]` to epoch 2.
 */
const wrapped = keys.map((key, index) => {
  const place = { workspace: "home", epoch: index + 1 };
  const wrappedKey = wrapWorkspaceKey(key, owner.privateKey, member.publicKey, place);
  return { epoch: place.epoch, wrappedKey };
});

/**
 * Makes a new keyring with nothing loaded. The mock is returned too, so that a test can count the
 * requests or queue other answers before the usual one.
 */
function keyringOf(answer: () => Promise<WorkspaceKeys>) {
  const sharedWorkspaceKeys = vi.fn(answer);
  const source = {
    sharedWorkspaceKeys,
    ownerKey: () => Promise.resolve(owner.publicKey),
    isOfEarlierVersion: false,
    isOver: false,
    // Lets all opened keys pass, so a key is lost here only if it can't be opened.
    ownKeysAmong: async (opened: Map<number, Uint8Array>) => opened,
  };
  const keyring = new ServerWorkspaceKeyring(source, "owner", "home", member.privateKey);
  return { keyring, sharedWorkspaceKeys };
}

test("everybody shares one request, until the keys are asked for anew", async () => {
  // The mock returns this same object each time, so changing it below changes the next answer.
  const answer: WorkspaceKeys = { keyEpoch: 1, keys: wrapped.slice(0, 1) };
  const { keyring, sharedWorkspaceKeys } = keyringOf(() => Promise.resolve(answer));
  // All three calls come before the answer does and wait for the same promise. Epoch 2 is not in
  // the answer yet, so its key is undefined.
  const [current, first, second] = await Promise.all([
    keyring.current(),
    keyring.key(1),
    keyring.key(2),
  ]);
  expect([current, first, second]).toEqual([{ epoch: 1, key: keys[0] }, keys[0], undefined]);
  expect(sharedWorkspaceKeys).toHaveBeenCalledOnce();

  // The newest key counts, even if the server names an earlier one.
  Object.assign(answer, { keyEpoch: 1, keys: wrapped });
  // Without this the first answer would stay in use. The epoch is then the highest of 1, 1 and 2.
  await keyring.refresh();
  expect(await keyring.current()).toEqual({ epoch: 2, key: keys[1] });
});

test("a workspace no longer shared has no current key, but its old ones still open records", async () => {
  const ended = keyringOf(() => Promise.resolve({ keyEpoch: null, keys: wrapped }));
  expect([await ended.keyring.current(), await ended.keyring.key(2)]).toEqual([null, keys[1]]);
  // A 404 is no failure: it gives a keyring without a current epoch and without keys.
  const gone = keyringOf(() => Promise.reject(new SyncApiError(404, "gone")));
  expect([await gone.keyring.current(), await gone.keyring.key(2)]).toEqual([null, undefined]);
});

test("a failed load is not kept, and a damaged key fails it whole", async () => {
  const { keyring, sharedWorkspaceKeys } = keyringOf(() => {
    return Promise.resolve({ keyEpoch: 3, keys: wrapped });
  });
  // The answers are used up in order: an error, then a damaged key, then the usual answer. Each
  // failed load is forgotten, so the next call asks again.
  sharedWorkspaceKeys.mockRejectedValueOnce(new SyncApiError(503, "busy"));
  const damaged = { epoch: 1, wrappedKey: new Uint8Array(93) };
  sharedWorkspaceKeys.mockResolvedValueOnce({ keyEpoch: 1, keys: [damaged] });
  await expect(keyring.key(1)).rejects.toThrow("busy");
  await expect(keyring.key(1)).rejects.toThrow("Your key no longer fits this workspace");
  expect(await keyring.key(1)).toEqual(keys[0]);
  // The server names epoch 3 but has sent keys for 1 and 2 only. Such a key is late and not
  // damaged, so the load succeeds and `key(1)` works, while `current` throws.
  await expect(keyring.current()).rejects.toThrow(
    "The newest key of this workspace has not arrived yet.",
  );
});

const opener = {
  workspace: "home",
  memberPrivateKey: member.privateKey,
  ownerPublicKey: owner.publicKey,
};

test("keys of an earlier version, which prove nothing, open only what that has shared", () => {
  const label = utf8Encode("assistant/shared-workspace/key/v1");
  const earlier = [
    { epoch: 1, wrappedKey: wrapKeyForRecipient(keys[0]!, member.publicKey, label) },
  ];
  // The key of epoch 2 is encrypted in the present way, so it opens in both cases. The one of
  // epoch 1 needs the earlier label, which is tried only if the flag is set.
  const epochs = (isOfEarlierVersion: boolean) => [
    ...openWorkspaceKeys([...earlier, wrapped[1]!], { ...opener, isOfEarlierVersion }).keys(),
  ];
  expect([epochs(false), epochs(true)]).toEqual([[2], [1, 2]]);
});

test("a key opens only when its owner made it, for that epoch of that workspace", () => {
  const [key, place] = [keys[0]!, { workspace: "home", epoch: 1 }];
  const { wrappedKey } = wrapped[0]!;
  const open = (blob: Uint8Array, { workspace, epoch } = place) =>
    openWorkspaceKeys([{ epoch, wrappedKey: blob }], { ...opener, workspace }).get(epoch);
  expect(open(wrappedKey)).toEqual(key);
  // The label contains epoch and workspace, here "1|home". With "2|home" or "1|work" it is another
  // label, and the key stays shut.
  expect(open(wrappedKey, { ...place, epoch: 2 })).toBeUndefined();
  expect(open(wrappedKey, { ...place, workspace: "work" })).toBeUndefined();
  const stranger = generateSharingKeyPair();
  // The stranger knows the key, the member's public key and the place. But the label also contains
  // the secret shared by owner and member, which differs.
  const forged = wrapWorkspaceKey(key, stranger.privateKey, member.publicKey, place);
  expect(open(forged)).toBeUndefined();
});

test("the log of an own workspace can't be given for that of somebody else", () => {
  const place = { workspace: "home", epoch: 1 };
  const wrappedKey = wrapWorkspaceKey(keys[0]!, member.privateKey, member.publicKey, place);
  // Without an argument the undefined replaces the owner's key from `opener`, which stands for
  // one's own workspace.
  const opens = (ownerPublicKey?: Uint8Array) =>
    openWorkspaceKeys([{ epoch: 1, wrappedKey }], { ...opener, ownerPublicKey }).size > 0;
  // The highest bit says nothing, so this is the same key.
  const otherwise = member.publicKey.with(31, member.publicKey[31]! ^ 128);
  // The shared secrets are compared, not the bytes of the public keys, so the changed bit makes no
  // difference and the third case is refused as well.
  expect([opens(), opens(member.publicKey), opens(otherwise)]).toEqual([true, false, false]);
});

test("a workspace key is no collection key, and each stay has an id of its own", () => {
  // Opened without the label of a workspace key, the same bytes must fail, so one kind of key
  // can't pass for the other.
  expect(() => unwrapKey(wrapped[0]!.wrappedKey, member.privateKey)).toThrow();
  expect(memberWorkspaceId("o", "w", "i")).toMatch(/^s-[0-9a-f]{40}$/);
  // Only the invite differs, so a member who is invited again gets a new id.
  expect(memberWorkspaceId("o", "w", "j")).not.toBe(memberWorkspaceId("o", "w", "i"));
});
