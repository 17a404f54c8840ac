// Invites from one account to another, and blocked senders. The answer to an invite is the same
// whether or not the address has an account here, or has blocked the sender.

import { randomUUID } from "node:crypto";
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
  const emailOf = (account: string) =>
    store.one<{ email: string | null }>(
      "SELECT lower(email) AS email FROM accounts WHERE id = ?",
      account,
    )?.email;

  const received = ({ account, params }: SignedInCall): InviteRow => {
    const row = inviteOf(server, params.id!);
    const isForCaller = row?.to_account === account || row?.target_key === emailOf(account);
    if (!row || !isForCaller) throw notFound();
    return row;
  };
  const settle = (id: string, status: InviteRow["status"], account?: string, into?: string) => {
    store.run(
      "UPDATE invites SET status = ?, to_account = ?, into_workspace = ? WHERE id = ?",
      status,
      account ?? null,
      into ?? null,
      id,
    );
  };
  const block = (account: string, email: string) => {
    const createdAt = isoTime(now());
    store.run(
      "INSERT OR IGNORE INTO blocks VALUES (?, ?, ?)",
      account,
      addressKey(email),
      createdAt,
    );
    return { email: addressKey(email), createdAt };
  };

  return [
    route("POST", "/v1/invites", (call) => {
      const { account, body } = call;
      const email = textOf(body, "targetEmail");
      const { payload } = body;
      if (typeof payload !== "object" || payload === null || addressKey(email) === "") {
        throw new Refusal(400, "The invite needs an address and what it is for.", "malformed");
      }
      if (addressKey(email) === emailOf(account)) {
        throw new Refusal(400, "That is your own address.", "own_address");
      }
      const { kind, workspace, collectionId } = payload as Record<string, unknown>;
      const isForWorkspace = kind === "workspace";
      if (isForWorkspace) requireShared(server, account, String(workspace));

      const id = optionalText(body, "id") ?? randomUUID();
      if (inviteOf(server, id)) throw new Refusal(409, "That id is taken.", "conflict");
      store.run(
        "INSERT INTO invites VALUES (?, ?, ?, ?, ?, 'pending', NULL, NULL, 0, ?, ?, ?, ?)",
        id,
        account,
        email,
        addressKey(email),
        JSON.stringify(payload),
        isoTime(now()),
        isoTime(now() + LIFE_DAYS * DAY_MS),
        isForWorkspace ? String(workspace) : null,
        !isForWorkspace && typeof collectionId === "string" ? collectionId : null,
      );
      const row = inviteOf(server, id)!;
      const invitees = store.all<{ id: string }>(
        "SELECT id FROM accounts WHERE lower(email) = ? AND NOT EXISTS (SELECT 1 FROM blocks WHERE account = accounts.id AND email = ?)",
        row.target_key,
        emailOf(account) ?? "",
      );
      server.notify(
        call,
        inviteNotice(row, "invited"),
        invitees.map((invitee) => invitee.id),
      );
      return outgoing(server, row);
    }),

    route("GET", "/v1/invites/outgoing", ({ account }) => ({
      invites: invitesWhere(server, "from_account = ?", account).map((row) =>
        outgoing(server, row),
      ),
    })),

    route("GET", "/v1/invites/incoming", ({ account }) => {
      const blocked = store
        .all<{ email: string }>("SELECT email FROM blocks WHERE account = ?", account)
        .map(({ email }) => email);
      const invites = invitesWhere(server, "target_key = ?", emailOf(account) ?? "")
        .filter(({ status }) => status === "pending")
        .map((row) => ({ row, fromEmail: emailOf(row.from_account) ?? null }))
        .filter(({ fromEmail }) => !fromEmail || !blocked.includes(fromEmail));
      return {
        invites: invites.map(({ row, fromEmail }) => ({
          id: row.id,
          fromEmail,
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
      settle(row.id, "accepted", call.account, call.query.get("workspace") ?? "default");
      if (row.workspace) joinWorkspace(server, row, call.account);
      server.notify(call, inviteNotice(row, "accepted"), [row.from_account]);
    }),

    route("POST", "/v1/invites/:id/decline", (call) => {
      const row = received(call);
      if (row.status === "accepted" || row.status === "cancelled") throw over();
      settle(row.id, "declined", call.account);
    }),

    route("POST", "/v1/invites/:id/cancel", ({ account, params }) => {
      const row = inviteOf(server, params.id!);
      const isAnswered = row?.status === "accepted" || row?.status === "declined";
      if (row?.from_account !== account || isAnswered) throw notFound();
      settle(row.id, "cancelled");
    }),

    route("GET", "/v1/sharing/blocks", ({ account }) => ({
      blocks: store.all(
        'SELECT email, created_at AS "createdAt" FROM blocks WHERE account = ? ORDER BY created_at, email',
        account,
      ),
    })),
    route("POST", "/v1/sharing/blocks", ({ account, body }) =>
      block(account, textOf(body, "email")),
    ),
    route("DELETE", "/v1/sharing/blocks/:email", ({ account, params }) => {
      store.run(
        "DELETE FROM blocks WHERE account = ? AND email = ?",
        account,
        addressKey(params.email!),
      );
    }),

    route("POST", "/v1/sharing/reports", ({ account, body }) => {
      const email = textOf(body, "email");
      if (!REASONS.includes(textOf(body, "reason"))) {
        throw new Refusal(400, "That is no reason for a report.", "malformed");
      }
      optionalText(body, "note");
      store.run(
        "INSERT INTO reports VALUES (?, ?, 'sender', ?, ?)",
        randomUUID(),
        account,
        JSON.stringify(body),
        isoTime(now()),
      );
      block(account, email);
    }),
  ];
}

/** The invite with its true state: one that has lapsed is no longer pending. */
export function inviteOf(server: ServerContext, id: string): InviteRow | undefined {
  return invitesWhere(server, "id = ?", id)[0];
}

/**
 * An accepted invite waits for the public key of the account that accepted it, which the owner
 * cannot look up. Owners who still wait are told when the key comes.
 */
export function announceSharingKey(server: ServerContext, caller: Caller): void {
  const waiting = invitesWhere(server, "to_account = ?", caller.account).filter(
    ({ status, spent }) => status === "accepted" && spent === 0,
  );
  for (const row of waiting)
    server.notify(caller, inviteNotice(row, "accepted"), [row.from_account]);
}

function invitesWhere(server: ServerContext, condition: string, value: string): InviteRow[] {
  const { store, now } = server;
  return store
    .all<InviteRow>(
      `SELECT * FROM invites WHERE ${condition} ORDER BY created_at DESC, rowid DESC`,
      value,
    )
    .map((row) => {
      const hasLapsed = row.status === "pending" && row.expires_at <= isoTime(now());
      return hasLapsed ? { ...row, status: "expired" } : row;
    });
}

function outgoing({ store }: ServerContext, row: InviteRow): Record<string, unknown> {
  const acceptor =
    row.status === "accepted"
      ? store.one<{ id: string; key: string | null }>(
          "SELECT id, sharing_key AS key FROM accounts WHERE id = ?",
          row.to_account,
        )
      : undefined;
  return {
    id: row.id,
    targetEmail: row.target_email,
    status: row.status,
    payload: JSON.parse(row.payload) as unknown,
    acceptor: acceptor?.id,
    acceptorPublicKey: acceptor?.key ?? undefined,
    createdAt: row.created_at,
    expiresAt: row.expires_at,
  };
}

/** The member waits for the owner to hand over the keys. */
function joinWorkspace(server: ServerContext, invite: InviteRow, account: string): void {
  const { store, now } = server;
  const shared = requireShared(server, invite.from_account, invite.workspace!);
  if (liveStints(server, shared).some((stint) => stint.account === account)) {
    store.run("UPDATE invites SET spent = 1 WHERE id = ?", invite.id);
    return;
  }
  store.run(
    "INSERT INTO stints VALUES (?, ?, ?, ?, 'invited', NULL, ?)",
    invite.id,
    shared.owner,
    shared.workspace,
    account,
    isoTime(now()),
  );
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

function addressKey(email: string): string {
  return email.trim().toLowerCase();
}
