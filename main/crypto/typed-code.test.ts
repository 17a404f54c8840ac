/*
 * Checks the typed-code exchange in two ways: against fixed values for the base point and a public
 * key, and with fresh codes and keys through a full round of sealing and opening.
 */
import { expect, test } from "vitest";
import { fromHex, toHex, utf8Encode } from "./encodings.ts";
import { sharedSecret } from "./sealed-box.ts";
import { basePointOf, requestByCode, sealWithCode } from "./typed-code.ts";

test("a code leads to the point and the public key that the published examples give", () => {
  const session = fromHex("7e4b4791d6a8ef019b936c79fb7f2c57");
  // The session goes in as the secret. In the channel, each \v is the byte 11, the length of the
  // name after it.
  const base = basePointOf("Password", session, "oc\vB_responder\vA_initiator");
  expect(toHex(base)).toBe("64e8099e3ea682cfdc5cb665c057ebb514d06bf23ebc9f743b51b82242327074");
  const privateKey = fromHex("21b53f395bea6c8970ac2b907ecdb58e43eafce04ace337d7b36236821afac97");
  const publicKey = "1b02dad6dbd29a07b6d28c9e04cb2f184f0734350e32bb7e62ff9dbcfdb63d15";
  expect(toHex(sharedSecret(privateKey, base))).toBe(publicKey);
});

test("any code works, and keys with which everybody would know the secret are refused", () => {
  for (let round = 0; round < 100; round++) {
    const { code, publicKey, open } = requestByCode();
    expect(open(sealWithCode(utf8Encode("key"), publicKey, code))).toEqual(utf8Encode("key"));
  }
  const [zero, one] = [new Uint8Array(32), new Uint8Array(32)];
  // Numbers have their lowest byte first here, so this is u = 1.
  one[0] = 1;
  for (const weak of [zero, one]) {
    expect(() => sealWithCode(utf8Encode("key"), weak, "123456")).toThrow();
    expect(() => requestByCode().open(new Uint8Array([...weak, ...new Uint8Array(40)]))).toThrow();
  }
});
