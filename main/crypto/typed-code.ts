// Seals a message for a device that shows six digits, which the user types on the sending device. All
// that the two exchange goes over a server, which could take part with keys of its own. Nothing that it
// sees lets it try out the digits. It has one guess each time somebody types a code, and one at the
// device that shows it.
// (This is CPace over X25519, a key exchange with a password, and the message goes along.)
//   box   public key (32), envelope

import { createHash, randomBytes, randomInt } from "node:crypto";
import { fromHex, toHex, utf8Encode } from "./encodings.ts";
import { decrypt, encrypt, joinBytes } from "./envelope.ts";
import { hkdf, X25519_KEY_BYTES } from "./keys.ts";
import { sharedSecret } from "./sealed-box.ts";

const CODES = 1_000_000;
const LABEL = utf8Encode("assistant/pairing/typed-code/v1");
const EXCHANGE_LABEL = utf8Encode("CPace255");
const CHANNEL = "assistant/pairing";
const HASH_BLOCK_BYTES = 128;
/** The curve is v² = u³ + CURVE·u² + u, and its numbers are counted modulo this prime. */
const CURVE = 486662n;
const PRIME = 2n ** 255n - 19n;

export interface CodeRequest {
  /** For the user to type on the sending device. */
  code: string;
  publicKey: Uint8Array;
  /** Throws unless the box was sealed with the code, and for any second box. */
  open: (box: Uint8Array) => Uint8Array;
}

/** If both devices know a secret already, nobody without it has even one guess. */
export function requestByCode(
  secret: Uint8Array = new Uint8Array(),
  channel = CHANNEL,
): CodeRequest {
  const code = randomInt(CODES).toString().padStart(6, "0");
  const privateKey = randomBytes(X25519_KEY_BYTES);
  const publicKey = sharedSecret(privateKey, basePointOf(code, secret, channel));
  let isTried = false;
  return {
    code,
    publicKey,
    open(box) {
      if (isTried) throw new Error("only one box may be tried");
      isTried = true;
      const theirs = box.subarray(0, X25519_KEY_BYTES);
      const key = keyBetween(sharedSecret(privateKey, theirs), publicKey, theirs);
      return decrypt(key, box.subarray(X25519_KEY_BYTES));
    },
  };
}

export function sealWithCode(
  message: Uint8Array,
  theirs: Uint8Array,
  code: string,
  secret: Uint8Array = new Uint8Array(),
  channel = CHANNEL,
): Uint8Array {
  if (!/^\d{6}$/.test(code)) throw new Error("a code has six digits");
  const privateKey = randomBytes(X25519_KEY_BYTES);
  const publicKey = sharedSecret(privateKey, basePointOf(code, secret, channel));
  const key = keyBetween(sharedSecret(privateKey, theirs), theirs, publicKey);
  return joinBytes(publicKey, encrypt(key, message));
}

const keyBetween = (shared: Uint8Array, receiver: Uint8Array, sender: Uint8Array) =>
  hkdf(shared, joinBytes(LABEL, receiver, sender));

/**
 * The point of the curve that takes the place of the usual one in the public keys. A public key is a
 * random multiple of it, and could belong to any code. Nobody knows how the points of two codes follow
 * from each other, so one public key can't test two codes.
 */
export function basePointOf(code: string, secret: Uint8Array, channel = CHANNEL): Uint8Array {
  const [label, password] = [EXCHANGE_LABEL, utf8Encode(code)].map(withLength);
  // Fills the first block of the hash, so that the digits share it with nothing that others can choose.
  const filler = new Uint8Array(HASH_BLOCK_BYTES - 1 - label!.length - password!.length);
  const rest = [filler, utf8Encode(channel), secret].map(withLength);
  const hash = createHash("sha512")
    .update(joinBytes(label!, password!, ...rest))
    .digest();
  return toBytes(pointFor(toNumber(hash.subarray(0, X25519_KEY_BYTES)) % 2n ** 255n));
}

const withLength = (bytes: Uint8Array) => joinBytes(Uint8Array.of(bytes.length), bytes);

/** The Elligator 2 map. */
function pointFor(number: bigint): bigint {
  const u = modulo(-CURVE * power(1n + 2n * number * number, PRIME - 2n));
  const square = u * u * u + CURVE * u * u + u;
  const isOnCurve = power(square, (PRIME - 1n) / 2n) !== PRIME - 1n;
  return isOnCurve ? u : modulo(-u - CURVE);
}

function power(base: bigint, exponent: bigint): bigint {
  let result = 1n;
  for (let square = modulo(base), left = exponent; left > 0n; left >>= 1n) {
    if (left & 1n) result = modulo(result * square);
    square = modulo(square * square);
  }
  return result;
}

const modulo = (value: bigint) => ((value % PRIME) + PRIME) % PRIME;

const toNumber = (bytes: Uint8Array) => BigInt(`0x${toHex(bytes.toReversed())}`);
const toBytes = (value: bigint) => fromHex(value.toString(16).padStart(64, "0")).reverse();
