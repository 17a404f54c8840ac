import { describe, expect, test } from "vitest";
import {
  fromBase64,
  fromBase64Url,
  fromHex,
  toBase64,
  toBase64Url,
  toHex,
  utf8Encode,
} from "./encodings.ts";
import {
  decrypt,
  decryptForKey,
  decryptJson,
  encrypt,
  encryptForKey,
  encryptWithIv,
  openSymmetric,
  unwrapDocumentKey,
  wrapDocumentKey,
} from "./envelope.ts";
import {
  deriveKeyFromPassword,
  deriveSharingPrivateKey,
  deviceKeyPairOf,
  hkdf,
  sharingPublicKey,
} from "./keys.ts";
import { sealBox, unwrapKey, wrapKeyForRecipient } from "./sealed-box.ts";
import { generateSharingKeyPair } from "../../tests/stand-ins/sharing-keys.ts";

const key = new Uint8Array(32).map((_, at) => at);
const iv = new Uint8Array(12).map((_, at) => 100 + at);

describe("published vectors", () => {
  const cases = [
    {
      name: "AES-256-GCM",
      got: () => toHex(encryptWithIv(new Uint8Array(32), new Uint8Array(16), new Uint8Array(12))),
      want: `${"00".repeat(12)}cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919`,
    },
    {
      name: "X25519 (RFC 7748, 6.1)",
      got: () =>
        toHex(
          sharingPublicKey(
            fromHex("5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb"),
          ),
        ),
      want: "de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f",
    },
    {
      name: "HKDF-SHA256 without salt (RFC 5869, A.3)",
      got: () => toHex(hkdf(fromHex("0b".repeat(22)), new Uint8Array())),
      want: "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d",
    },
    {
      name: "scrypt (RFC 7914, 12)",
      got: () =>
        toHex(
          deriveKeyFromPassword("pleaseletmein", utf8Encode("SodiumChloride"), {
            N: 16384,
            r: 8,
            p: 1,
          }),
        ),
      want: "7023bdcb3afd7348461c06cd81fd38ebfda8fbba904f8e3ea9b543f6545da1f2",
    },
    {
      name: "Ed25519 (RFC 8032, 7.1)",
      got: () =>
        toHex(
          fromBase64(
            deviceKeyPairOf(
              fromHex("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60"),
            ).publicKey,
          ),
        ),
      want: "302a300506032b6570032100d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a",
    },
  ];
  for (const { name, got, want } of cases) test(name, () => expect(got()).toBe(want));
});

describe("bytes stored earlier still open", () => {
  const sharingKey = fromHex("9b8aa6c72b3960a92e020fe87889567f8e4b627ab08d8e371a102ecda8abdb4d");
  const envelope =
    "6465666768696a6b6c6d6e6f3339aa0f0d8533bc04401281b60e4880ab8b645428f7999e3106e617f152fc5c";
  const box =
    "0107a37cbc142093c8b755dc1b10e86cb426374ad16aa853ed0bdfc0b2b86d1c7c6465666768696a6b6c6d6e6f" +
    "1244d05a5415308ee4680f79d8a6c095af53df2f9911fd";

  test("envelope", () => {
    expect(decryptJson(key, fromHex(envelope))).toEqual({ title: "Milk" });
    expect(decryptForKey(key, fromHex(`01${envelope}`))).toEqual({ title: "Milk" });
  });
  test("sharing key of a vault key", () => {
    expect(deriveSharingPrivateKey(key)).toEqual(sharingKey);
  });
  test("sealed box", () => {
    expect(unwrapKey(fromHex(box), sharingKey)).toEqual(utf8Encode("the key"));
    const ephemeralSecret = key.map((byte) => byte + 1);
    const publicKey = sharingPublicKey(sharingKey);
    expect(toHex(sealBox(utf8Encode("the key"), publicKey, ephemeralSecret, iv))).toBe(box);
  });
  test("device key", () => {
    expect(deviceKeyPairOf(key)).toEqual({
      privateKeyPem:
        "-----BEGIN PRIVATE KEY-----\n" +
        "MC4CAQAwBQYDK2VwBCIEIAABAgMEBQYHCAkKCwwNDg8QERITFBUWFxgZGhscHR4f\n" +
        "-----END PRIVATE KEY-----\n",
      publicKey: "MCowBQYDK2VwAyEAA6EHv/POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg=",
    });
  });
  test("password key", () => {
    expect(toHex(deriveKeyFromPassword("Café 1", key.subarray(0, 16)))).toBe(
      "8926ae45588a0938332e61afd3ccdcb45b9a1514bdb3260e616b6ab3696340e8",
    );
  });
});

test("sealing twice gives different bytes that both open, also for nothing at all", () => {
  const [one, two] = [encrypt(key, new Uint8Array()), encrypt(key, new Uint8Array())];
  expect(one).toHaveLength(28);
  expect(one).not.toEqual(two);
  expect(decrypt(key, one)).toEqual(decrypt(key, two));
  expect(unwrapDocumentKey(wrapDocumentKey(key, key), key)).toEqual(key);
});

test("a box opens for its recipient and its purpose only", () => {
  const [ours, theirs] = [generateSharingKeyPair(), generateSharingKeyPair()];
  const label = utf8Encode("assistant/pairing/seal/v1");
  const box = wrapKeyForRecipient(key, ours.publicKey, label);
  expect(unwrapKey(box, ours.privateKey, label)).toEqual(key);
  expect(() => unwrapKey(box, ours.privateKey)).toThrow();
  expect(() => unwrapKey(box, theirs.privateKey, label)).toThrow();
});

describe("damaged input is refused", () => {
  const damaged = encryptForKey(key, "text");
  damaged[20]! ^= 1;
  const cases: [string, () => unknown, string | undefined][] = [
    ["short envelope", () => decrypt(key, new Uint8Array(27)), "ciphertext too short"],
    [
      "a record in the place of a key",
      () => unwrapDocumentKey(encryptForKey(key, { log: "default", change: "AAAA" }), key),
      "This is no key",
    ],
    ["no envelope", () => openSymmetric(key, new Uint8Array()), "envelope too short"],
    [
      "newer envelope",
      () => openSymmetric(key, Uint8Array.of(2)),
      "unsupported envelope version 2",
    ],
    ["changed byte", () => openSymmetric(key, damaged), undefined],
    ["short box", () => unwrapKey(new Uint8Array(60), key), "sealed box too short"],
    ["newer box", () => unwrapKey(new Uint8Array(61), key), "unsupported sealed-box version 0"],
    [
      "short recipient key",
      () => wrapKeyForRecipient(key, new Uint8Array(31)),
      "recipient public key must be 32 bytes",
    ],
    ["odd hex", () => fromHex("abc"), "invalid hex"],
    ["other letters in hex", () => fromHex("zz"), "invalid hex"],
    ["blank in base64", () => fromBase64("AA AA"), "invalid base64"],
    ["padding inside base64", () => fromBase64("AA=A"), "invalid base64"],
    ["base64url read as base64", () => fromBase64("-_-_"), "invalid base64"],
    ["text in place of bytes", () => toBase64("text" as never), "expected bytes, got string"],
  ];
  for (const [name, work, message] of cases) {
    test(name, () => (message ? expect(work).toThrow(message) : expect(work).toThrow()));
  }
});

test("base64url drops the padding and reads either alphabet", () => {
  const bytes = Uint8Array.of(0xfb, 0xff, 0xfe, 0xff);
  expect(toBase64(bytes)).toBe("+//+/w==");
  expect(toBase64Url(bytes)).toBe("-__-_w");
  for (const text of ["-__-_w", "+//+/w=="]) expect(fromBase64Url(text)).toEqual(bytes);
});
