// Passes whole copies from one of an account's devices to another, in encrypted parts. Several
// devices may answer one request. The first that has sent everything counts.

import { randomUUID } from "node:crypto";
import {
  isoTime,
  MINUTE_MS,
  notFound,
  optionalText,
  Refusal,
  route,
  textOf,
  type Caller,
  type Route,
  type ServerContext,
  type SignedInCall,
} from "./routes.ts";

/** A device waits for a shorter time. So it gives up first, and can tell the user why. */
const LIFE_MS = 15 * MINUTE_MS;

interface TransferRow {
  id: string;
  account: string;
  workspace: string;
  requester: string;
  target: string | null;
  status: "pending" | "complete";
  chunk_count: number | null;
  served_by: string | null;
  created_at: string;
  expires_at: string;
}

export function transferRoutes(server: ServerContext): Route[] {
  const { store, now } = server;

  const transfersOf = ({ account, device }: Caller) =>
    store.all<TransferRow>`SELECT * FROM transfers
      WHERE account = ${account} AND expires_at > ${isoTime(now())}
        AND ${device} IN (requester, coalesce(target, ${device}))
      ORDER BY created_at, rowid`;
  const find = (call: SignedInCall, isAllowed: (row: TransferRow) => boolean): TransferRow => {
    const row = transfersOf(call).find(({ id }) => id === call.params.id);
    if (!row || !isAllowed(row)) throw notFound();
    return row;
  };
  const transferToServe = (call: SignedInCall): TransferRow => {
    const row = find(call, ({ requester }) => requester !== call.device);
    if (row.status === "pending") return row;
    throw new Refusal(409, "Another device has already sent this copy.", "settled");
  };
  const keepAlive = ({ id }: TransferRow) =>
    store.run`UPDATE transfers SET expires_at = ${isoTime(now() + LIFE_MS)} WHERE id = ${id}`;
  /** A request to a single device isn't announced: that device waits for it. */
  const announce = (call: Caller, { id, target, workspace }: TransferRow) => {
    if (!target) server.notify(call, { type: "relay-request", transferId: id, workspace });
  };

  return [
    route("POST", "/v1/sync/transfers", (call) => {
      const { account, device, body, query } = call;
      const target = optionalText(body, "targetDeviceId");
      const other = store.one`SELECT 1 FROM devices
        WHERE id = ${target} AND account = ${account} AND id <> ${device}`;
      if (target && !other) throw notFound();

      const id = randomUUID();
      store.run`INSERT INTO transfers
        VALUES (${id}, ${account}, ${query.get("workspace") ?? "default"}, ${device}, ${target},
        'pending', NULL, NULL, ${isoTime(now())}, ${isoTime(now() + LIFE_MS)})`;
      const row = store.one<TransferRow>`SELECT * FROM transfers WHERE id = ${id}`!;
      announce(call, row);
      return answerOf(row);
    }),

    route("GET", "/v1/sync/transfers", (call) => {
      const workspace = call.query.get("workspace") ?? "default";
      const rows = transfersOf(call).filter((row) => row.workspace === workspace);
      return { transfers: rows.map(answerOf) };
    }),

    route("POST", "/v1/sync/transfers/:id/chunks", (call) => {
      const row = transferToServe(call);
      const index = indexOf(call.body.index);
      const data = typeof call.body.data === "string" ? call.body.data : textOf(call.body, "data");
      store.run`INSERT OR REPLACE INTO transfer_chunks
        VALUES (${row.id}, ${call.device}, ${index}, ${Buffer.from(data, "base64")})`;
      keepAlive(row);
    }),

    route("POST", "/v1/sync/transfers/:id/complete", (call) => {
      const row = transferToServe(call);
      const count = indexOf(call.body.chunks);
      const arrived = store.all`SELECT idx FROM transfer_chunks
        WHERE transfer = ${row.id} AND device = ${call.device} AND idx < ${count}`;
      if (count === 0 || arrived.length < count) {
        throw new Refusal(409, "A part of this copy is missing.", "incomplete");
      }
      store.run`UPDATE transfers
        SET status = 'complete', chunk_count = ${count}, served_by = ${call.device}
        WHERE id = ${row.id}`;
      keepAlive(row);
      announce(call, row);
    }),

    route("GET", "/v1/sync/transfers/:id/chunks/:index", (call) => {
      const row = find(call, ({ requester }) => requester === call.device);
      const chunk = store.one<{ data: Uint8Array }>`SELECT data FROM transfer_chunks
        WHERE transfer = ${row.id} AND device = ${row.served_by}
          AND idx = ${Number(call.params.index)}`;
      if (!chunk) throw notFound();
      keepAlive(row);
      return { data: Buffer.from(chunk.data).toString("base64") };
    }),

    route("DELETE", "/v1/sync/transfers/:id", (call) => {
      const row = transfersOf(call).find(({ id }) => id === call.params.id);
      if (row?.requester !== call.device) return;
      store.run`DELETE FROM transfers WHERE id = ${row.id}`;
      announce(call, row);
    }),
  ];
}

export function dropOldTransfers({ store, now }: ServerContext): void {
  store.run`DELETE FROM transfers WHERE expires_at <= ${isoTime(now())}`;
}

function answerOf(row: TransferRow): Record<string, unknown> {
  return {
    id: row.id,
    status: row.status,
    chunkCount: row.chunk_count,
    requesterDeviceId: row.requester,
    targetDeviceId: row.target,
    createdAt: row.created_at,
    expiresAt: row.expires_at,
  };
}

function indexOf(value: unknown): number {
  if (typeof value === "number" && Number.isInteger(value) && value >= 0) return value;
  throw new Refusal(400, "A part of a copy is named by a whole number.", "malformed");
}
