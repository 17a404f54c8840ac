/*
 * Checks that copies of one payload can be written and read in each form, that stored bytes from
 * earlier still open, and that unusable input is refused with the right error. The tests share one
 * vault key and one passphrase. Reading goes through the same steps as for a user's file:
 * recognise the bytes, undo base64 if needed, then open them.
 */
import { expect, test } from "vitest";
import { fromHex, toBase64, utf8Encode } from "../../crypto/encodings.ts";
import {
  protectSnapshot,
  readSnapshotPayload,
  snapshotBytes,
  snapshotProtectionOf,
  type SnapshotProtection,
} from "./snapshot-file.ts";

const vaultKey = new Uint8Array(32).fill(1);
/**
 * The `v` lets the plaintext form be recognised, and "ä" takes two bytes in UTF-8, so a wrong text
 * decoding would show.
 */
const payload = { v: 1, docs: ["ä"] };
const passphrase = "correct horse";
const protections: SnapshotProtection[] = [
  { kind: "vault" },
  { kind: "passphrase", passphrase },
  { kind: "plaintext" },
];

test.each(protections)("a $kind copy opens again, also after a way as text", (protection) => {
  const bytes = protectSnapshot(payload, protection, vaultKey);
  // Imitates base64 from a mail, with a break after every 60 characters and blanks around it. It
  // is tried as a string and as the bytes of a text file.
  const pasted = ` ${toBase64(bytes).replace(/(.{60})/g, "$1\r\n")}\n`;
  for (const input of [bytes, pasted, utf8Encode(pasted)]) {
    expect(snapshotProtectionOf(snapshotBytes(input))).toBe(protection.kind);
    expect(readSnapshotPayload(snapshotBytes(input), { vaultKey, passphrase })).toEqual(payload);
  }
});

// A round trip can't notice when writer and reader change together. These fixed bytes can.
test("copies written once open for ever", () => {
  const vault =
    "41534e41500183a994841feea48b42ac0e05ceff7f71f9434c5599d73f8f88da62facf8f53c24f8b0c923b8a929db8da68cf0f64d573e8";
  const locked =
    "41534e415002c650f4b5849402f407cce7b338a4dfdb0f08011513fe800d8bb8adb9e6e3dd5e155a4d0ce7ef3db7c35fc38d137a8f185109ba98c79f2212a3a3ce3507a3468441267489";
  expect(readSnapshotPayload(fromHex(vault), { vaultKey })).toEqual(payload);
  expect(readSnapshotPayload(fromHex(locked), { passphrase })).toEqual(payload);
});

const framed = (...bytes: number[]) => new Uint8Array([...utf8Encode("ASNAP"), ...bytes]);
/**
 * The three last bytes stand where the envelope would be, so the length check passes and only the
 * cost numbers decide. Cut to 25 bytes (5 + 1 + 16 + 3), the copy has a full header and no
 * envelope.
 */
const withKdf = (...kdf: number[]) => framed(2, ...Array<number>(16).fill(0), ...kdf, 1, 2, 3);
const sealed = protectSnapshot(payload, { kind: "vault" }, vaultKey);
const locked = protectSnapshot(payload, { kind: "passphrase", passphrase });

const refusals: [name: string, bytes: Uint8Array, options: object, error: object][] = [
  ["five letters", framed(), {}, { code: "format", message: "Not an assistant sync snapshot" }],
  ["a newer form", framed(3), {}, { code: "format", message: "Unsupported snapshot version 3" }],
  [
    "a bare header",
    withKdf(15, 8, 1).subarray(0, 25),
    { passphrase },
    { code: "format", message: "Malformed snapshot payload" },
  ],
  ["a key that takes minutes", withKdf(30, 8, 1), { passphrase }, { code: "format" }],
  ["a key that takes gigabytes", withKdf(15, 255, 1), { passphrase }, { code: "format" }],
  ["no passphrase", locked, { vaultKey }, { code: "passphrase" }],
  [
    "a wrong passphrase",
    locked,
    { passphrase: "x" },
    { code: "decrypt", message: "Wrong passphrase for this backup, or the file is damaged." },
  ],
  ["no vault key", sealed, { passphrase }, { code: "decrypt" }],
  [
    "another vault key",
    sealed,
    { vaultKey: new Uint8Array(32) },
    {
      code: "decrypt",
      message: "Could not decrypt snapshot — it belongs to a different vault.",
    },
  ],
];
test.each(refusals)("%s is refused", (_name, bytes, options, error) => {
  // Stays undefined if nothing is thrown, and then the expectation below fails too.
  let refusal: unknown;
  try {
    readSnapshotPayload(bytes, options);
  } catch (thrown) {
    refusal = thrown;
  }
  expect(refusal).toMatchObject({ name: "SnapshotError", ...error });
});

// The text is valid base64, but what it decodes to isn't a snapshot, so the input comes back
// undecoded.
test("text that only looks like base64 stays as it is", () => {
  expect(snapshotBytes("aGVsbG8=")).toEqual(utf8Encode("aGVsbG8="));
  expect(snapshotProtectionOf(utf8Encode('{"v":3}'))).toBe("unknown");
});
