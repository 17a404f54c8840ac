// Whole copies of synced data as bytes: backup files, and what one device sends another. A copy is
// checked here, before any database is changed. There are three forms:
//   vault       "ASNAP", 1, envelope under the vault key
//   passphrase  "ASNAP", 2, salt (16), log2 N, r, p, envelope under the derived key
//   plaintext   JSON

import { parseJson, recordOf } from "../../../shared/json.ts";
import { fromBase64, utf8Decode, utf8Encode } from "../../crypto/encodings.ts";
import { decryptJson, encryptJson, joinBytes } from "../../crypto/envelope.ts";
import { DEFAULT_SCRYPT_PARAMS, deriveKeyFromPassword, generateSalt } from "../../crypto/keys.ts";

/**
 * These numbers are stored in each framed copy, right after the letters. If their meaning changed,
 * saved copies would no longer open.
 */
const SNAPSHOT_VERSION_VAULT = 1;
const SNAPSHOT_VERSION_PASSPHRASE = 2;

const MAGIC = utf8Encode("ASNAP");
const SALT_BYTES = 16;
/**
 * The three cost numbers take one byte each, so the envelope starts at byte 19 of the body.
 */
const KDF_HEADER_BYTES = SALT_BYTES + 3;
/** A forged file must not keep the device busy for minutes. */
const MAX_KDF = { log2N: 17, r: 8, p: 4 };

export type SnapshotProtection =
  { kind: "vault" } | { kind: "passphrase"; passphrase: string } | { kind: "plaintext" };

export type SnapshotErrorCode = "format" | "decrypt" | "passphrase" | "account" | "locked";

export class SnapshotError extends Error {
  readonly code: SnapshotErrorCode;
  /** For "locked", the workspaces that couldn't be read. */
  readonly workspaceIds?: string[];

  constructor(code: SnapshotErrorCode, message: string, workspaceIds?: string[]) {
    super(message);
    this.name = "SnapshotError";
    this.code = code;
    this.workspaceIds = workspaceIds;
  }
}

/**
 * Only the plaintext form is written without encryption. A vault copy without a key throws and
 * doesn't fall back to plaintext.
 */
export function protectSnapshot(
  payload: unknown,
  protection: SnapshotProtection,
  vaultKey?: Uint8Array,
): Uint8Array {
  if (protection.kind === "plaintext") return utf8Encode(JSON.stringify(payload, null, 2));
  if (protection.kind === "passphrase") {
    const salt = generateSalt(SALT_BYTES);
    const { N, r, p } = DEFAULT_SCRYPT_PARAMS;
    const key = deriveKeyFromPassword(protection.passphrase, salt);
    // Reading derives the key from these numbers and not from the defaults, so copies still open
    // after the defaults change. N is a power of two and is stored as its exponent: 32,768 becomes
    // 15. Defaults above `MAX_KDF` would produce copies that `passphraseKey` refuses.
    const header = Uint8Array.of(Math.log2(N), r, p);
    const version = Uint8Array.of(SNAPSHOT_VERSION_PASSPHRASE);
    return joinBytes(MAGIC, version, salt, header, encryptJson(key, payload));
  }
  if (!vaultKey) throw new SnapshotError("decrypt", "No vault key on this device.");
  return joinBytes(MAGIC, Uint8Array.of(SNAPSHOT_VERSION_VAULT), encryptJson(vaultKey, payload));
}

/**
 * Looks only at the frame or at `v` and decrypts nothing, so "vault" doesn't mean that this device
 * can open the copy.
 */
export function snapshotProtectionOf(bytes: Uint8Array): SnapshotProtection["kind"] | "unknown" {
  if (isFramed(bytes)) {
    const version = bytes[MAGIC.length];
    if (version === SNAPSHOT_VERSION_VAULT) return "vault";
    return version === SNAPSHOT_VERSION_PASSPHRASE ? "passphrase" : "unknown";
  }
  const { v } = recordOf(parseJson(utf8Decode(bytes)));
  return v === 1 || v === 2 ? "plaintext" : "unknown";
}

/** A copy may also be base64 text, for example from an e-mail. */
export function snapshotBytes(input: Uint8Array | string): Uint8Array {
  const bytes = typeof input === "string" ? utf8Encode(input.trim()) : input;
  // Bytes that are already recognised are returned before base64 is considered.
  if (snapshotProtectionOf(bytes) !== "unknown") return bytes;
  // Latin-1 turns each byte into exactly one character, so the pattern tests every byte and binary
  // data fails it.
  const text = Buffer.from(bytes).toString("latin1");
  if (!/^[A-Za-z0-9+/=\n\r \t]+$/.test(text)) return bytes;
  try {
    const decoded = fromBase64(text.replace(/\s+/g, ""));
    // Decoding only counts if it yields a known form. Otherwise the caller gets the input itself,
    // and `readSnapshotPayload` judges that.
    return snapshotProtectionOf(decoded) === "unknown" ? bytes : decoded;
  } catch {
    return bytes;
  }
}

/** The caller has to check the form of the payload before installing it. */
export function readSnapshotPayload(
  bytes: Uint8Array,
  { vaultKey, passphrase }: { vaultKey?: Uint8Array; passphrase?: string } = {},
): unknown {
  // Without a frame, any valid JSON is returned, whatever its `v`.
  if (!isFramed(bytes)) {
    try {
      return JSON.parse(utf8Decode(bytes));
    } catch {
      throw new SnapshotError("format", "Not an assistant sync snapshot");
    }
  }
  const version = bytes[MAGIC.length];
  const body = bytes.subarray(MAGIC.length + 1);
  if (version === SNAPSHOT_VERSION_VAULT) {
    if (!vaultKey) {
      throw new SnapshotError(
        "decrypt",
        "This backup only opens on a device that already holds your key. Use one you protected with a passphrase.",
      );
    }
    return openBody(
      vaultKey,
      body,
      "Could not decrypt snapshot — it belongs to a different vault.",
    );
  }
  if (version === SNAPSHOT_VERSION_PASSPHRASE) {
    if (!passphrase) {
      throw new SnapshotError("passphrase", "This backup is protected with a passphrase.");
    }
    // The whole body is passed, because the salt and the cost numbers stand before the envelope.
    // Only what follows them is decrypted.
    const key = passphraseKey(passphrase, body);
    return openBody(
      key,
      body.subarray(KDF_HEADER_BYTES),
      "Wrong passphrase for this backup, or the file is damaged.",
    );
  }
  throw new SnapshotError("format", `Unsupported snapshot version ${version}`);
}

/**
 * Checks the numbers from the file before it derives anything, since they decide how much time and
 * memory scrypt takes. 15, 8, 1 passes and gives N = 32,768; 30, 8, 1 is refused because of N. At
 * the upper limits of N and r, scrypt needs about 128 MiB (128 × 131,072 × 8 bytes).
 */
function passphraseKey(passphrase: string, body: Uint8Array): Uint8Array {
  // Bytes missing from a short body become 0, which the check below refuses.
  const [log2N = 0, r = 0, p = 0] = body.subarray(SALT_BYTES, KDF_HEADER_BYTES);
  const isSane =
    Math.min(log2N, r, p) > 0 && log2N <= MAX_KDF.log2N && r <= MAX_KDF.r && p <= MAX_KDF.p;
  // A body of exactly 19 bytes has its header but no envelope, so it is refused as well.
  if (body.length <= KDF_HEADER_BYTES || !isSane) {
    throw new SnapshotError("format", "Malformed snapshot payload");
  }
  return deriveKeyFromPassword(passphrase, body.subarray(0, SALT_BYTES), { N: 2 ** log2N, r, p });
}

/**
 * Turns every failure of `decryptJson` into one "decrypt" error, with a message that suits the
 * kind of key.
 */
function openBody(key: Uint8Array, envelope: Uint8Array, refusal: string): unknown {
  try {
    return decryptJson(key, envelope);
  } catch {
    throw new SnapshotError("decrypt", refusal);
  }
}

function isFramed(bytes: Uint8Array): boolean {
  // The length must exceed that of the letters, so a framed copy surely has a version byte.
  // "ASNAP" alone is treated as text.
  return bytes.length > MAGIC.length && MAGIC.every((byte, index) => bytes[index] === byte);
}
