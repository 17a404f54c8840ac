// Adds a device by an invite. The new device sends its public key, a signed-in device approves that
// and sends the encrypted vault key, and the new device then gets its session.

import { createHash, randomUUID } from "node:crypto";
import { enrolDevice, readDeviceIntroduction } from "./devices.ts";
import {
  DAY_MS,
  isoTime,
  MINUTE_MS,
  notFound,
  openRoute,
  optionalText,
  Refusal,
  route,
  textOf,
  type Route,
  type ServerContext,
} from "./routes.ts";
import { sameText } from "./tokens.ts";

/**
 * Ten minutes, counted from the making of the invite and once more from its approval; redeeming
 * leaves the deadline as it was.
 */
const LIFE_MS = 10 * MINUTE_MS;
/** A token's hash is made of this label, "|" and the token, here and on the new device. */
const REDEEM_LABEL = "assistant/pairing/redeem/v1";

/**
 * The status goes from pending through redeemed and approved to completed. The statements here
 * store each status but "expired", which pairingOf works out while reading. The sealed payload and
 * the grant arrive with the approval, and completing or cancelling sets both to NULL.
 */
interface PairingRow {
  id: string;
  account: string;
  token_hash: string;
  status: "pending" | "redeemed" | "approved" | "completed" | "cancelled" | "expired";
  new_public_key: string | null;
  device_name: string | null;
  sealed_payload: string | null;
  grant_token: string | null;
  expires_at: string;
}

export function pairingRoutes(server: ServerContext): Route[] {
  const { store, now } = server;

  /** For a day, the new device can still find out that its pairing has expired. */
  const pairingOf = (id: string): PairingRow => {
    const row = store.one<PairingRow>`SELECT * FROM pairings WHERE id = ${id}`;
    // Times are compared as text, which works because isoTime writes UTC at a fixed width. An
    // invite made at 10:00 reads as expired from 10:10 on, and is not found once 10:10 of the next
    // day has passed.
    if (!row || row.expires_at < isoTime(now() - DAY_MS)) throw notFound();
    const isOpen = ["pending", "redeemed", "approved"].includes(row.status);
    // Only the copy handed out says expired; the stored row keeps its status. A completed or
    // cancelled pairing is returned as it is, however late.
    return isOpen && row.expires_at <= isoTime(now()) ? { ...row, status: "expired" } : row;
  };
  const ownPairing = (id: string, account: string): PairingRow => {
    const row = pairingOf(id);
    if (row.account !== account) throw notFound();
    return row;
  };
  const pairingByToken = (id: string, token: string): PairingRow => {
    const row = pairingOf(id);
    // The row holds only the hash, so the token is hashed again for each call. A wrong token gets
    // the same 404 as an unknown id.
    const hash = createHash("sha256").update(`${REDEEM_LABEL}|${token}`).digest("hex");
    if (!sameText(hash, row.token_hash)) throw notFound();
    return row;
  };
  const conflict = () =>
    new Refusal(409, "This pairing invite can no longer be used.", "pairing_closed");

  return [
    route("POST", "/v1/auth/pairings", ({ account, device, body }) => {
      const tokenHash = textOf(body, "redeemTokenHash");
      const pairingId = randomUUID();
      const expiresAt = isoTime(now() + LIFE_MS);
      store.run`INSERT INTO pairings VALUES (${pairingId}, ${account}, ${tokenHash}, 'pending',
        NULL, NULL, NULL, NULL, ${expiresAt})`;
      store.run`INSERT INTO pairing_devices VALUES (${pairingId}, ${device})`;
      return { pairingId, expiresAt };
    }),

    route("GET", "/v1/auth/pairings/:id", ({ account, params }) => {
      const { status, device_name, new_public_key } = ownPairing(params.id!, account);
      return {
        status,
        deviceName: device_name ?? undefined,
        newDevicePublicKey: new_public_key ?? undefined,
      };
    }),

    route("POST", "/v1/auth/pairings/:id/approve", ({ account, device, params, body }) => {
      const sealedPayload = textOf(body, "sealedPayload");
      const grant = textOf(body, "enrollmentGrant");
      // Before redeeming there is no public key to approve, and a second approval would replace a
      // payload that may have been fetched. Both get the 409, as does an expired invite.
      if (ownPairing(params.id!, account).status !== "redeemed") throw conflict();
      // The time begins anew, so that an approval in the last second can still be fetched.
      store.run`UPDATE pairings SET status = 'approved', sealed_payload = ${sealedPayload},
        grant_token = ${grant}, expires_at = ${isoTime(now() + LIFE_MS)}
        WHERE id = ${params.id!}`;
      store.run`INSERT OR IGNORE INTO pairing_devices VALUES (${params.id!}, ${device})`;
    }),

    route("POST", "/v1/auth/pairings/:id/cancel", ({ account, params }) => {
      // Cancelling twice, or after the expiry, is allowed; only a pairing that has already
      // enrolled its device is refused.
      if (ownPairing(params.id!, account).status === "completed") throw conflict();
      store.run`UPDATE pairings SET status = 'cancelled', sealed_payload = NULL, grant_token = NULL
        WHERE id = ${params.id!}`;
    }),

    openRoute("POST", "/v1/auth/pairings/:id/redeem", ({ params, body }) => {
      const row = pairingByToken(params.id!, textOf(body, "redeemToken"));
      const publicKey = textOf(body, "newDevicePublicKey");
      // The answer to the same device may have been lost.
      if (row.status === "redeemed" && row.new_public_key === publicKey) return;
      // The first key to arrive wins: a different key under the same token finds the status
      // redeemed and is refused.
      if (row.status !== "pending") throw conflict();
      store.run`UPDATE pairings
        SET status = 'redeemed', new_public_key = ${publicKey},
        device_name = ${optionalText(body, "deviceName")} WHERE id = ${row.id}`;
    }),

    openRoute("POST", "/v1/auth/pairings/:id/poll", ({ params, body }) => {
      const row = pairingByToken(params.id!, textOf(body, "redeemToken"));
      if (row.status !== "approved") return { status: row.status };
      return { status: row.status, sealedPayload: row.sealed_payload };
    }),

    openRoute("POST", "/v1/auth/enroll", ({ body }) => {
      const device = readDeviceIntroduction(body);
      const row = pairingOf(textOf(body, "pairingId"));
      if (row.status !== "approved") throw conflict();
      if (!sameText(textOf(body, "grant"), row.grant_token ?? "")) throw notFound();
      // Completing first makes the grant work once, as a second call finds the status completed.
      // Should enrolDevice refuse, the transaction undoes this step too.
      store.run`UPDATE pairings SET status = 'completed', sealed_payload = NULL, grant_token = NULL
        WHERE id = ${row.id}`;
      return enrolDevice(server, { account: row.account, ...device });
    }),
  ];
}

/**
 * Uses the same limit of one day as pairingOf, so a row deleted here was already answered with
 * 404.
 */
export function dropOldPairings({ store, now }: ServerContext): void {
  store.run`DELETE FROM pairings WHERE expires_at < ${isoTime(now() - DAY_MS)}`;
}
