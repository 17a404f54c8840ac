// Checks who signs in: an identity provider has signed an ID token that says so. Without settings,
// this server is its own provider (`addresses.ts`).

import {
  createHash,
  createPrivateKey,
  createPublicKey,
  sign,
  verify,
  type JsonWebKey,
  type KeyObject,
} from "node:crypto";
import { isRecord, parseJson } from "../shared/json.ts";
import { MINUTE_MS, Refusal } from "./routes.ts";

export const LOCAL_CLIENT_ID = "velmora-local";

export interface IdentityProvider {
  /** The provider's name in the accounts table, which stays when its address changes. */
  name: string;
  /**
   * Asked anew at each check, since the local provider's URL may not be known when the provider is
   * made.
   */
  issuers: () => string[];
  clientId: string;
  /**
   * Gives undefined for an unknown key id, which makes the token invalid. It may also reject, if
   * the keys can't be fetched.
   */
  keyOf: (kid: string) => Promise<KeyObject | undefined>;
}

export interface Identity {
  issuer: string;
  subject: string;
  /** Set only if the provider has verified it. */
  email: string | null;
}

/**
 * Everything is unknown because a provider's signature says nothing about the types, so
 * `verifyIdToken` checks each claim that it uses.
 */
interface Claims {
  iss?: unknown;
  aud?: unknown;
  sub?: unknown;
  exp?: unknown;
  iat?: unknown;
  email?: unknown;
  email_verified?: unknown;
}

const LOCAL_KEY_ID = "local";
/**
 * Allowed between the two clocks, both after a token's expiry and before its time of issue.
 */
const TOLERANCE_MS = MINUTE_MS;
const KEYS_TIMEOUT_MS = 10_000;

/** This server's own provider. Its address may change at each start, but its accounts stay. */
export function localProvider(signingKey: string, url: () => string): IdentityProvider {
  // Derives the public half from the private PEM key, so that checking a token needs no second
  // setting.
  const key = createPublicKey(signingKey);
  return {
    name: "local",
    issuers: () => [url()],
    clientId: LOCAL_CLIENT_ID,
    keyOf: async (kid) => (kid === LOCAL_KEY_ID ? key : undefined),
  };
}

export interface OutsideProvider {
  issuers: string[];
  keysUrl: string;
  clientId: string;
}

/**
 * The first issuer becomes the provider's name and so the `issuer` of each identity. Putting
 * another one first would give the same people different identities.
 */
export function outsideProvider({ issuers, keysUrl, clientId }: OutsideProvider): IdentityProvider {
  let keys = new Map<string, KeyObject>();
  return {
    name: issuers[0]!,
    issuers: () => issuers,
    clientId,
    // A known key id is answered from memory. A fetch replaces the whole map, so keys that the
    // provider has withdrawn go at that moment and not before.
    async keyOf(kid) {
      // Providers change their keys now and then, so the list is fetched again for an unknown one.
      if (!keys.has(kid)) keys = await fetchKeys(keysUrl);
      return keys.get(kid);
    },
  };
}

export function normalAddress(email: string): string {
  return email.trim().toLowerCase();
}

/**
 * The subject is a hash of the normal address, without the issuer, so it stays the same when the
 * server's URL changes. Times are whole seconds, as JWT wants them, and rounded down so that `iat`
 * is never ahead of `nowMs`.
 */
export function issueIdToken(signingKey: string, issuer: string, email: string, nowMs: number) {
  const address = normalAddress(email);
  const issuedAt = Math.floor(nowMs / 1000);
  const content = [
    { alg: "RS256", typ: "JWT", kid: LOCAL_KEY_ID },
    {
      iss: issuer,
      aud: LOCAL_CLIENT_ID,
      sub: createHash("sha256").update(address).digest("hex"),
      email: address,
      email_verified: true,
      iat: issuedAt,
      exp: issuedAt + 3600,
    },
  ]
    .map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
    .join(".");
  // The signature covers the encoded text with its dot, not the JSON. `readClaims` must check
  // exactly the same bytes.
  const signature = sign("RSA-SHA256", Buffer.from(content), createPrivateKey(signingKey));
  return `${content}.${signature.toString("base64url")}`;
}

export async function verifyIdToken(
  provider: IdentityProvider,
  token: string,
  nowMs: number,
): Promise<Identity> {
  const claims = await readClaims(provider, token);
  // A missing or non-numeric time becomes NaN, for which every comparison is false. The time
  // checks below are therefore written as negations: `!(NaN > x)` is true and refuses the token,
  // while `NaN <= x` would let it pass.
  const seconds = (value: unknown) => (typeof value === "number" ? value * 1000 : Number.NaN);
  // JWT allows one audience or a list of them.
  const audience = Array.isArray(claims?.aud) ? (claims.aud as unknown[]) : [claims?.aud];
  if (
    !claims ||
    !provider.issuers().includes(claims.iss as string) ||
    !audience.includes(provider.clientId) ||
    !(seconds(claims.exp) > nowMs - TOLERANCE_MS) ||
    !(seconds(claims.iat) <= nowMs + TOLERANCE_MS) ||
    typeof claims.sub !== "string" ||
    claims.sub === ""
  ) {
    throw new Refusal(401, "That sign-in could not be confirmed. Try again.", "identity_refused");
  }
  // Only a real `true` counts, not the text "true". Without it the sign-in still succeeds, but
  // with a null email.
  const isVerified = claims.email_verified === true && typeof claims.email === "string";
  return {
    issuer: provider.name,
    subject: claims.sub,
    email: isVerified ? normalAddress(claims.email as string) : null,
  };
}

/** The claims of a token. Undefined if its signature is invalid, or made in another way. */
async function readClaims(provider: IdentityProvider, token: string): Promise<Claims | undefined> {
  const parts = token.split(".");
  if (parts.length !== 3) return undefined;
  const [head, payload, signature] = parts as [string, string, string];
  const header = parse(head) as { alg?: unknown; kid?: unknown } | undefined;
  // The algorithm is fixed here and not taken from the token, so "none" is refused before any key
  // is looked up.
  if (header?.alg !== "RS256" || typeof header.kid !== "string") return undefined;

  const key = await provider.keyOf(header.kid);
  const signed = Buffer.from(`${head}.${payload}`);
  if (!key || !verify("RSA-SHA256", signed, key, Buffer.from(signature, "base64url"))) {
    return undefined;
  }
  // The payload is parsed only after its signature has held.
  return parse(payload) as Claims | undefined;
}

/**
 * Arrays, plain values and broken JSON all become undefined, so callers can read fields without
 * further checks.
 */
function parse(part: string): unknown {
  const value = parseJson(Buffer.from(part, "base64url").toString("utf8"));
  return isRecord(value) ? value : undefined;
}

async function fetchKeys(address: string): Promise<Map<string, KeyObject>> {
  try {
    const answer = await fetch(address, { signal: AbortSignal.timeout(KEYS_TIMEOUT_MS) });
    const { keys } = (await answer.json()) as { keys: (JsonWebKey & { kid: string })[] };
    // Keys are found by `kid`. One that can't be read fails the whole fetch, and the caller's old
    // map stays in place.
    return new Map(keys.map((key) => [key.kid, createPublicKey({ key, format: "jwk" })]));
  } catch {
    throw new Refusal(
      502,
      "The identity provider's keys could not be read. Try again.",
      "upstream",
    );
  }
}
