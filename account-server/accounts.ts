// Accounts: one for each identity, made at its first sign-in.

import { randomUUID } from "node:crypto";
import { enrolDevice, readDeviceIntroduction } from "./devices.ts";
import { verifyIdToken, type Identity, type IdentityProvider } from "./identity.ts";
import { announceSharingKey } from "./invites.ts";
import {
  DAY_MS,
  isoTime,
  openRoute,
  Refusal,
  route,
  textOf,
  type Call,
  type Route,
  type ServerContext,
} from "./routes.ts";
import { endAllSharing } from "./shared-workspaces.ts";

export interface AccountRow {
  id: string;
  issuer: string;
  subject: string;
  email: string | null;
  sharing_key: string | null;
  deletion_at: string | null;
}

export function accountRoutes(server: ServerContext, provider: IdentityProvider): Route[] {
  const { store, now } = server;
  const checkIdentity = ({ body }: Call) => verifyIdToken(provider, textOf(body, "idToken"), now());
  const accountOf = (id: string) => store.one<AccountRow>`SELECT * FROM accounts WHERE id = ${id}`!;

  const notOffered = () => {
    throw new Refusal(501, "This account server does not offer Apple sign-in.", "not_offered");
  };

  return [
    openRoute(
      "POST",
      "/v1/auth/google",
      ({ body }, identity: Identity) => {
        const device = readDeviceIntroduction(body);
        const account = accountFor(server, identity);
        const session = enrolDevice(server, { account, ...device });
        return identity.email ? { ...session, email: identity.email } : session;
      },
      checkIdentity,
    ),
    openRoute("POST", "/v1/auth/apple", notOffered),

    route("GET", "/v1/auth/me", ({ account }) => {
      const row = accountOf(account);
      return {
        accountId: row.id,
        email: row.email,
        deletionScheduledAt: row.deletion_at,
        identities: identitiesOf(row),
      };
    }),

    route(
      "POST",
      "/v1/auth/link/google",
      ({ account }, identity: Identity) => {
        const row = accountOf(account);
        if (row.issuer !== identity.issuer || row.subject !== identity.subject) {
          throw new Refusal(409, "That Google account can't be added to this account.", "conflict");
        }
        return { ...identitiesOf(row) };
      },
      checkIdentity,
    ),
    route("POST", "/v1/auth/link/apple", notOffered),

    // With this key, others encrypt what they share. They get it with the accepted invite.
    route("GET", "/v1/sharing/key", ({ account }) => ({
      publicKey: accountOf(account).sharing_key,
    })),
    route("PUT", "/v1/sharing/key", (call) => {
      const { account, body } = call;
      const publicKey = textOf(body, "publicKey");
      if (!/^[0-9a-f]{64}$/.test(publicKey)) {
        throw new Refusal(400, "A sharing key is 64 hex digits.", "malformed");
      }
      const { sharing_key: earlier } = accountOf(account);
      if (publicKey === earlier) return;
      // What was shared under the earlier key can't be opened with the new one.
      if (earlier) endAllSharing(server, call);
      store.run`UPDATE accounts SET sharing_key = ${publicKey} WHERE id = ${account}`;
      announceSharingKey(server, call);
    }),

    route("DELETE", "/v1/auth/account", ({ account }) => {
      const scheduledFor = deleteAccount(server, account);
      return scheduledFor ? { deleted: false, scheduledFor } : { deleted: true };
    }),
    route("POST", "/v1/auth/account/keep", ({ account }) => keepAccount(server, account)),
  ];
}

/** Deletes the account at once, or books the deletion and returns its date. */
export function deleteAccount(server: ServerContext, account: string): string | undefined {
  if (server.deletionDays <= 0) {
    eraseAccount(server, account);
    return undefined;
  }
  const scheduledFor = isoTime(server.now() + server.deletionDays * DAY_MS);
  server.store.run`UPDATE accounts SET deletion_at = ${scheduledFor} WHERE id = ${account}`;
  return scheduledFor;
}

export function keepAccount({ store }: ServerContext, account: string): void {
  store.run`UPDATE accounts SET deletion_at = NULL WHERE id = ${account}`;
}

export function eraseDueAccounts(server: ServerContext): void {
  const due = server.store.all<{ id: string }>`SELECT id FROM accounts
    WHERE deletion_at <= ${isoTime(server.now())}`;
  for (const { id } of due) eraseAccount(server, id);
}

function eraseAccount(server: ServerContext, account: string): void {
  const { store, disconnect } = server;
  endAllSharing(server, { account, device: "" });
  const devices = store.all<{ id: string }>`SELECT id FROM devices WHERE account = ${account}`;
  store.run`DELETE FROM accounts WHERE id = ${account}`;
  for (const { id } of devices) disconnect(id);
}

function accountFor(server: ServerContext, identity: Identity): string {
  const { store, now } = server;
  // Nobody may sign in to an account whose deletion is due.
  eraseDueAccounts(server);
  const known = store.one<AccountRow>`SELECT * FROM accounts
    WHERE issuer = ${identity.issuer} AND subject = ${identity.subject}`;
  if (known) {
    if (identity.email && identity.email !== known.email) {
      store.run`UPDATE accounts SET email = ${identity.email} WHERE id = ${known.id}`;
    }
    return known.id;
  }
  const id = randomUUID();
  store.run`INSERT INTO accounts VALUES (${id}, ${identity.issuer}, ${identity.subject},
    ${identity.email}, NULL, NULL, ${isoTime(now())})`;
  return id;
}

function identitiesOf({ email }: AccountRow) {
  return { googleEmail: email, phone: null };
}
