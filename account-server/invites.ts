// Invites from one account to another, and blocked senders. The answer to an invite is the same
// whether or not the address has an account here, or has blocked the sender.

import { randomUUID } from "node:crypto";
import type { AccountRow } from "./accounts.ts";
import { normalAddress } from "./identity.ts";
import {
  DAY_MS,
  isoTime,
  notFound,
  optionalText,
  Refusal,
  route,
  textOf,
  type Caller,
  type Notice,
  type Route,
  type ServerContext,
  type SignedInCall,
} from "./routes.ts";
import { liveStints, sharedWorkspaceOf } from "./sharing-access.ts";

const LIFE_DAYS = 14;
const REASONS = ["spam", "harassment", "sexual", "violence", "illegal", "other"];

export interface InviteRow {
  id: string;
  from_account: string;
  target_email: string;
  /** The address in the form in which it is compared. */
  target_key: string;
  payload: string;
  status: "pending" | "accepted" | "declined" | "cancelled" | "expired";
  to_account: string | null;
  /** The acceptor's workspace that takes what is shared. */
  into_workspace: string | null;
  /** 1 when the invite has been used, or can't be used any more. */
  spent: number;
  created_at: string;
  expires_at: string;
  /** Set for a whole workspace, else `collection` is. */
  workspace: string | null;
  collection: string | null;
}

export function inviteRoutes(server: ServerContext): Route[] {
  const { store, now } = server;
  const emailOf = (account: string) => {
    const row = store.one<AccountRow>`SELECT * FROM accounts WHERE id = ${account}`;
    return row?.email ?? "";
  };

  const received = ({ account, params }: SignedInCall): InviteRow => {
    const row = inviteOf(server, params.id!);
    const isForCaller = row?.to_account === account || row?.target_key === emailOf(account);
    if (!row || !isForCaller) throw notFound();
    return row;
  };
  const finish = (id: string, status: InviteRow["status"], account?: string, into?: string) => {
    store.run`UPDATE invites SET status = ${status}, to_account = ${account ?? null},
      into_workspace = ${into ?? null} WHERE id = ${id}`;
  };
  const block = (account: string, email: string) => {
    const blocked = { email: normalAddress(email), createdAt: isoTime(now()) };
    store.run`INSERT OR IGNORE INTO blocks
      VALUES (${account}, ${blocked.email}, ${blocked.createdAt})`;
    return blocked;
  };

  return [
    route("POST", "/v1/invites", (call) => {
      const { account, body } = call;
      const email = textOf(body, "targetEmail");
      const { payload } = body;
      if (typeof payload !== "object" || payload === null || normalAddress(email) === "") {
        throw new Refusal(400, "The invite needs an address and what it is for.", "malformed");
      }
      if (normalAddress(email) === emailOf(account)) {
        throw new Refusal(400, "That is your own address.", "own_address");
      }
      const { kind, workspace, collectionId } = payload as Record<string, unknown>;
      const isForWorkspace = kind === "workspace";
      if (isForWorkspace) requireShared(server, account, String(workspace));

      const id = optionalText(body, "id") ?? randomUUID();
      if (inviteOf(server, id)) throw new Refusal(409, "That id is taken.", "conflict");
      const expiresAt = isoTime(now() + LIFE_DAYS * DAY_MS);
      const collection = typeof collectionId === "string" ? collectionId : null;
      store.run`INSERT INTO invites VALUES (
        ${id}, ${account}, ${email}, ${normalAddress(email)}, ${JSON.stringify(payload)},
        'pending', NULL, NULL, 0, ${isoTime(now())}, ${expiresAt},
        ${isForWorkspace ? String(workspace) : null}, ${isForWorkspace ? null : collection})`;
      const row = inviteOf(server, id)!;
      const invitees = store.all<{ id: string }>`SELECT id FROM accounts
        WHERE email = ${row.target_key} AND NOT EXISTS (
          SELECT 1 FROM blocks WHERE account = accounts.id AND email = ${emailOf(account)})`;
      server.notify(
        call,
        inviteNotice(row, "invited"),
        invitees.map((invitee) => invitee.id),
      );
      return outgoing(server, row);
    }),

    route("GET", "/v1/invites/outgoing", ({ account }) => {
      const rows = store.all<InviteRow>`SELECT * FROM invites
        WHERE from_account = ${account} ORDER BY created_at DESC, rowid DESC`;
      return { invites: rows.map((row) => outgoing(server, currentState(server, row))) };
    }),

    route("GET", "/v1/invites/incoming", ({ account }) => {
      const rows = store.all<InviteRow & { from_email: string | null }>`
        SELECT invites.*, sender.email AS from_email
        FROM invites JOIN accounts AS sender ON sender.id = from_account
        WHERE target_key = ${emailOf(account)}
          AND status = 'pending' AND expires_at > ${isoTime(now())}
          AND NOT EXISTS (
            SELECT 1 FROM blocks WHERE account = ${account} AND email = sender.email)
        ORDER BY invites.created_at DESC, invites.rowid DESC`;
      return {
        invites: rows.map((row) => ({
          id: row.id,
          fromEmail: row.from_email,
          fromAccount: row.from_account,
          payload: JSON.parse(row.payload) as unknown,
          createdAt: row.created_at,
          expiresAt: row.expires_at,
        })),
      };
    }),

    route("POST", "/v1/invites/:id/accept", (call) => {
      const row = received(call);
      if (row.status === "accepted" && row.to_account === call.account) return;
      if (row.status !== "pending") throw over();
      finish(row.id, "accepted", call.account, call.query.get("workspace") ?? "default");
      if (row.workspace) joinWorkspace(server, row, call.account);
      server.notify(call, inviteNotice(row, "accepted"), [row.from_account]);
    }),

    route("POST", "/v1/invites/:id/decline", (call) => {
      const row = received(call);
      if (row.status === "accepted" || row.status === "cancelled") throw over();
      finish(row.id, "declined", call.account);
    }),

    route("POST", "/v1/invites/:id/cancel", ({ account, params }) => {
      const row = inviteOf(server, params.id!);
      const isAnswered = row?.status === "accepted" || row?.status === "declined";
      if (row?.from_account !== account || isAnswered) throw notFound();
      finish(row.id, "cancelled");
    }),

    route("GET", "/v1/sharing/blocks", ({ account }) => ({
      blocks: store.all`SELECT email, created_at AS "createdAt" FROM blocks
        WHERE account = ${account} ORDER BY created_at, email`,
    })),
    route("POST", "/v1/sharing/blocks", ({ account, body }) =>
      block(account, textOf(body, "email")),
    ),
    route("DELETE", "/v1/sharing/blocks/:email", ({ account, params }) => {
      store.run`DELETE FROM blocks
        WHERE account = ${account} AND email = ${normalAddress(params.email!)}`;
    }),

    route("POST", "/v1/sharing/reports", ({ account, body }) => {
      const email = textOf(body, "email");
      if (!REASONS.includes(textOf(body, "reason"))) {
        throw new Refusal(400, "That is no reason for a report.", "malformed");
      }
      optionalText(body, "note");
      store.run`INSERT INTO reports VALUES (${randomUUID()}, ${account}, 'sender',
        ${JSON.stringify(body)}, ${isoTime(now())})`;
      block(account, email);
    }),
  ];
}

export function inviteOf(server: ServerContext, id: string): InviteRow | undefined {
  const row = server.store.one<InviteRow>`SELECT * FROM invites WHERE id = ${id}`;
  return row && currentState(server, row);
}

/** An open invite expires after some days. */
function currentState({ now }: ServerContext, row: InviteRow): InviteRow {
  const hasLapsed = row.status === "pending" && row.expires_at <= isoTime(now());
  return hasLapsed ? { ...row, status: "expired" } : row;
}

/**
 * An accepted invite waits for the public key of the account that accepted it, which the owner
 * cannot look up. Owners who still wait are told when the key comes.
 */
export function announceSharingKey(server: ServerContext, caller: Caller): void {
  const waiting = server.store.all<InviteRow>`SELECT * FROM invites
    WHERE to_account = ${caller.account} AND status = 'accepted' AND spent = 0`;
  for (const row of waiting)
    server.notify(caller, inviteNotice(row, "accepted"), [row.from_account]);
}

function outgoing({ store }: ServerContext, row: InviteRow): Record<string, unknown> {
  const acceptor =
    row.status === "accepted"
      ? store.one<AccountRow>`SELECT * FROM accounts WHERE id = ${row.to_account}`
      : undefined;
  return {
    id: row.id,
    targetEmail: row.target_email,
    status: row.status,
    payload: JSON.parse(row.payload) as unknown,
    acceptor: acceptor?.id,
    acceptorPublicKey: acceptor?.sharing_key ?? undefined,
    createdAt: row.created_at,
    expiresAt: row.expires_at,
  };
}

/** The member waits for the owner to hand over the keys. */
function joinWorkspace(server: ServerContext, invite: InviteRow, account: string): void {
  const { store, now } = server;
  const shared = requireShared(server, invite.from_account, invite.workspace!);
  if (liveStints(server, shared).some((stint) => stint.account === account)) {
    store.run`UPDATE invites SET spent = 1 WHERE id = ${invite.id}`;
    return;
  }
  store.run`INSERT INTO stints VALUES (${invite.id}, ${shared.owner}, ${shared.workspace},
    ${account}, 'invited', NULL, ${isoTime(now())})`;
}

function requireShared(server: ServerContext, owner: string, workspace: string) {
  const shared = sharedWorkspaceOf(server, owner, workspace);
  if (shared?.status !== "active") {
    throw new Refusal(409, "This workspace is not shared any more.", "not_shared");
  }
  return shared;
}

function inviteNotice(row: InviteRow, change: "invited" | "accepted"): Notice {
  const { workspace, collection } = row;
  return workspace
    ? { type: "shared-workspace", owner: row.from_account, workspace, change }
    : { type: "share", change, collection: collection ?? undefined };
}

function over(): Refusal {
  return new Refusal(409, "This invite is no longer open.", "settled");
}
