import { expect, test } from "vitest";
import { toBase64, toBase64Url, utf8Encode } from "./encodings.ts";
import {
  decodePairingInvite,
  decodePairingPublicKey,
  encodePairingInvite,
  generatePairingSecret,
  isAcceptableServerUrl,
  redeemTokenHash,
  redeemTokenOf,
  requestKey,
  type KeyRequest,
  sealPairingPayload,
} from "./pairing.ts";

const vaultKeyHex = "0f".repeat(32);

test("the vault key opens only where the code was shown that was typed, and where the link is known", () => {
  const link = { linkSecret: generatePairingSecret() };
  const sealings: ((request: KeyRequest) => Parameters<typeof sealPairingPayload>)[] = [
    ({ publicKeyB64, code }) => {
      const other = code === "123456" ? "654321" : "123456";
      return [{ vaultKeyHex }, publicKeyB64, other, link];
    },
    ({ publicKeyB64, code }) => [{ vaultKeyHex }, publicKeyB64, code, {}],
    ({ code }) => [{ vaultKeyHex }, requestKey(link).publicKeyB64, code, link],
  ];
  const rightOne = (request: KeyRequest) =>
    sealPairingPayload({ vaultKeyHex }, request.publicKeyB64, request.code, link);
  for (const sealing of sealings) {
    const request = requestKey(link);
    const box = sealPairingPayload(...sealing(request));
    expect(() => request.open(box)).toThrow("Another code was typed");
    // Otherwise somebody could try one code after the other.
    expect(() => request.open(rightOne(request))).toThrow("Another code was typed");
  }
  const request = requestKey(link);
  expect(request.code).toMatch(/^\d{6}$/);
  expect(request.publicKeyB64).toHaveLength(60);
  expect(request.open(rightOne(request))).toEqual({ v: 1, vaultKeyHex });
});

test("a key for an address opens only where that has signed in, and not with a link made of it", () => {
  const address = "ada@home.example";
  const asLink = { linkSecret: toBase64Url(utf8Encode(address)) };
  for (const known of [{ address: "cleo@home.example" }, asLink, {}]) {
    const one = requestKey(known);
    const box = sealPairingPayload({ vaultKeyHex }, one.publicKeyB64, one.code, { address });
    expect(() => one.open(box)).toThrow("Another code was typed");
  }
  const { publicKeyB64, code, open } = requestKey({ address: "Ada@home.example" });
  const box = sealPairingPayload({ vaultKeyHex }, publicKeyB64, code, { address });
  expect(open(box)).toMatchObject({ vaultKeyHex });
});

test("only a whole vault key is taken", () => {
  for (const half of ["", "0f"]) {
    const { publicKeyB64, code, open } = requestKey({});
    const sealed = sealPairingPayload({ vaultKeyHex: half }, publicKeyB64, code, {});
    expect(() => open(sealed)).toThrow("missing vaultKeyHex");
  }
});

test("tokens never change, or two versions could not pair", () => {
  const secret = toBase64Url(new Uint8Array(32).fill(7));
  expect(redeemTokenHash(secret)).toMatchInlineSnapshot(
    `"b067fce582f3127271a2214cf078d4320c5f352cb8993b6afb0340864bbb9450"`,
  );
  expect(redeemTokenOf(secret)).not.toContain(secret);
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
    serverUrl: "https://sync.example:8443",
  };
  const link = encodePairingInvite(invite);
  const payload = link.split("#")[1]!;
  const mailed = `My link: ${link}\nSent from my computer`;
  for (const text of [link, payload, `<${link}>`, `“${link}”.`, `a#b#${payload}`, mailed]) {
    expect(decodePairingInvite(text)).toEqual(invite);
  }
});

const encoded = (value: unknown) => toBase64Url(utf8Encode(JSON.stringify(value)));
const badInvites = [
  ["velmora://pair#", "This isn’t a whole link"],
  ["velmora://pair#?", "This isn’t a whole link"],
  [encoded(null), "This isn’t a whole link"],
  [encoded([]), "This link is for another version of Velmora."],
  [encoded({ v: 1, id: "p", s: 1, u: "" }), "not a pairing invite (missing fields)"],
  [
    encoded({ v: 1, id: "p", s: "s", u: "http://sync.example" }),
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
