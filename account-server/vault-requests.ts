// A device without the vault key asks the account's other devices for it. The first answer counts.

import { randomUUID } from "node:crypto";
import {
  DAY_MS,
  isoTime,
  MINUTE_MS,
  notFound,
  optionalText,
  Refusal,
  route,
  textOf,
  type Route,
  type ServerContext,
  type SignedInCall,
} from "./routes.ts";

const LIFE_MS = 15 * MINUTE_MS;

interface RequestRow {
  id: string;
  account: string;
  device: string;
  device_name: string;
  public_key: string;
  status: "pending" | "approved" | "denied" | "withdrawn" | "completed" | "expired";
  sealed_payload: string | null;
  approved_by: string | null;
  expires_at: string;
}

export function vaultRequestRoutes(server: ServerContext): Route[] {
  const { store, now } = server;

  const requestOf = ({ account, params }: SignedInCall): RequestRow => {
    const row = store.one<RequestRow>`SELECT * FROM vault_requests
      WHERE id = ${params.id!} AND account = ${account}`;
    if (!row) throw notFound();
    const hasLapsed = row.status === "pending" && row.expires_at <= isoTime(now());
    return hasLapsed ? { ...row, status: "expired" } : row;
  };
  const ownRequest = (call: SignedInCall): RequestRow => {
    const row = requestOf(call);
    if (row.device !== call.device) throw notFound();
    return row;
  };
  const finish = (
    call: SignedInCall,
    id: string,
    status: RequestRow["status"],
    sealed?: string,
  ) => {
    store.run`UPDATE vault_requests SET status = ${status}, sealed_payload = ${sealed ?? null},
      approved_by = coalesce(${status === "approved" ? call.device : null}, approved_by)
      WHERE id = ${id}`;
    server.notify(call, { type: "vault-key-request", requestId: id });
  };
  const answer = (call: SignedInCall, status: "approved" | "denied", sealed?: string) => {
    const row = requestOf(call);
    if (row.device === call.device) throw notFound();
    if (row.status !== "pending") {
      throw new Refusal(409, "Another device has already answered this request.", "settled");
    }
    finish(call, row.id, status, sealed);
  };

  return [
    route("POST", "/v1/auth/vault-requests", (call) => {
      const { account, device, body } = call;
      const publicKey = textOf(body, "publicKey");
      const known = store.one<{ name: string }>`SELECT name FROM devices WHERE id = ${device}`!;
      store.run`UPDATE vault_requests SET status = 'withdrawn'
        WHERE device = ${device} AND status = 'pending'`;
      const requestId = randomUUID();
      const expiresAt = isoTime(now() + LIFE_MS);
      store.run`INSERT INTO vault_requests
        VALUES (${requestId}, ${account}, ${device}, ${optionalText(body, "deviceName") ?? known.name},
        ${publicKey}, 'pending', NULL, NULL, ${expiresAt})`;
      server.notify(call, { type: "vault-key-request", requestId });
      return { requestId, expiresAt };
    }),

    route("GET", "/v1/auth/vault-requests", ({ account, device }) => ({
      requests: store.all`
        SELECT id, device AS "deviceId", device_name AS "deviceName",
          public_key AS "publicKey", expires_at AS "expiresAt"
        FROM vault_requests
        WHERE account = ${account} AND device <> ${device}
          AND status = 'pending' AND expires_at > ${isoTime(now())}
        ORDER BY expires_at DESC`,
    })),

    route("GET", "/v1/auth/vault-requests/:id", (call) => {
      const row = ownRequest(call);
      return {
        status: row.status,
        sealedPayload: row.sealed_payload ?? undefined,
        approvedByDevice: row.approved_by ?? undefined,
      };
    }),

    route("POST", "/v1/auth/vault-requests/:id/approve", (call) =>
      answer(call, "approved", textOf(call.body, "sealedPayload")),
    ),
    route("POST", "/v1/auth/vault-requests/:id/deny", (call) => answer(call, "denied")),

    route("POST", "/v1/auth/vault-requests/:id/complete", (call) => {
      const row = ownRequest(call);
      if (row.status === "approved") finish(call, row.id, "completed");
    }),
    route("POST", "/v1/auth/vault-requests/:id/withdraw", (call) => {
      const row = ownRequest(call);
      if (row.status === "pending") finish(call, row.id, "withdrawn");
    }),
  ];
}

export function dropOldRequests({ store, now }: ServerContext): void {
  store.run`DELETE FROM vault_requests WHERE expires_at < ${isoTime(now() - DAY_MS)}`;
}
