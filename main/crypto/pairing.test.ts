import { expect, test } from "vitest";
import { toBase64, toBase64Url, utf8Encode } from "./encodings.ts";
import {
  answeringCode,
  decodePairingInvite,
  decodePairingPublicKey,
  encodePairingInvite,
  generatePairingKeyPair,
  generatePairingSecret,
  isAcceptableServerUrl,
  redeemTokenHash,
  redeemTokenOf,
  sealPairingPayload,
  secretBetween,
  unsealPairingPayload,
} from "./pairing.ts";

const vaultKeyHex = "0f".repeat(32);

test("the vault key opens on the device it was sealed for, and only from one that knows the secret", () => {
  const [joining, sending, other] = [1, 2, 3].map(() => generatePairingKeyPair());
  const secret = secretBetween(sending!, joining!.publicKeyB64, "123456");
  const sealed = sealPairingPayload({ vaultKeyHex }, joining!.publicKeyB64, secret);
  const known = secretBetween(joining!, sending!.publicKeyB64, "123456");
  expect(unsealPairingPayload(sealed, joining!, known)).toEqual({ v: 1, vaultKeyHex });

  const refusal = "did not come from the computer that you confirmed";
  expect(() => unsealPairingPayload(sealed, other!, known)).toThrow(refusal);
  for (const [sender, code] of [
    [other!, "123456"],
    [sending!, "123457"],
  ] as const) {
    const foreign = secretBetween(joining!, sender.publicKeyB64, code);
    expect(() => unsealPairingPayload(sealed, joining!, foreign)).toThrow(refusal);
  }
});

test("only a whole vault key is taken", () => {
  const joining = generatePairingKeyPair();
  const secret = generatePairingSecret();
  for (const half of ["", "0f"]) {
    const sealed = sealPairingPayload({ vaultKeyHex: half }, joining.publicKeyB64, secret);
    expect(() => unsealPairingPayload(sealed, joining, secret)).toThrow("missing vaultKeyHex");
  }
});

test("codes and tokens never change, or two versions could not pair", () => {
  const secret = toBase64Url(new Uint8Array(32).fill(7));
  const key = toBase64(new Uint8Array(32).fill(9));
  expect(redeemTokenHash(secret)).toMatchInlineSnapshot(
    `"b067fce582f3127271a2214cf078d4320c5f352cb8993b6afb0340864bbb9450"`,
  );
  expect(answeringCode(secret, "pairing", key)).toMatchInlineSnapshot(`"058594"`);
  expect(redeemTokenOf(secret)).not.toContain(secret);
  const pair = generatePairingKeyPair();
  expect(pair.publicKeyB64).toHaveLength(60);
  expect(generatePairingSecret()).toMatch(/^[\w-]{43}$/);
});

test("a key in another form is refused", () => {
  expect(() => decodePairingPublicKey(toBase64(new Uint8Array(44)))).toThrow(
    "unsupported pairing public key (expected SPKI x25519)",
  );
});

test("an invite is read as people paste it", () => {
  const invite = {
    id: "p",
    secret: "s",
    publicKeyB64: "k",
    serverUrl: "https://sync.example:8443",
  };
  const link = encodePairingInvite(invite);
  const payload = link.split("#")[1]!;
  for (const text of [link, payload, `<${link}>`, `"'${link}'"`, ` \n${link} `, `a#b#${payload}`]) {
    expect(decodePairingInvite(text)).toEqual(invite);
  }
});

const encoded = (value: unknown) => toBase64Url(utf8Encode(JSON.stringify(value)));
const badInvites = [
  ["velmora://pair#", "not a pairing invite (empty payload)"],
  ["velmora://pair#?", "not a pairing invite (unreadable payload)"],
  [encoded(null), "not a pairing invite (unreadable payload)"],
  [encoded([]), "unsupported pairing invite version undefined"],
  [encoded({ v: 1, id: "p", s: 1, u: "" }), "not a pairing invite (missing fields)"],
  [
    encoded({ v: 1, id: "p", s: "s", k: "k", u: "http://sync.example" }),
    "pairing invite points at an unsupported server URL",
  ],
] as const;
test.each(badInvites)("%s is refused", (text, message) => {
  expect(() => decodePairingInvite(text)).toThrow(message);
});

test("an invite names a server over an encrypted line, or this machine", () => {
  const accepted = ["https://a.example:1/x", "HTTP://LocalHost:80", "http://[::1]", " https://a "];
  const refused = [
    "https://ada@a.example",
    "http://localhost.evil.example",
    "http://localhost:80@evil.example",
    "http://127.0.0.2",
    "ftp://a",
    "https://",
  ];
  expect(accepted.filter((url) => !isAcceptableServerUrl(url))).toEqual([]);
  expect(refused.filter(isAcceptableServerUrl)).toEqual([]);
});
