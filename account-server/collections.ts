// Items that one account shares with others. Each has a log of its own beside the owner's, and a
// grant for each person. A revoked grant stays revoked: only a new invite lets the person in again.

import { parseJson, recordOf } from "../shared/json.ts";
import { identityOf, pageOf, recordLimit } from "./log-pages.ts";
import { inviteOf } from "./invites.ts";
import {
  isoTime,
  notFound,
  Refusal,
  route,
  textOf,
  textsOf,
  wholeNumber,
  type Route,
  type ServerContext,
  type SignedInCall,
} from "./routes.ts";

/**
 * `latest` is the last number used in the log and survives a reset. `epoch` counts the resets.
 */
interface CollectionRow {
  id: string;
  owner: string;
  latest: number;
  epoch: number;
}

/**
 * A grant belongs to one invite, so a person who was removed and invited again has several rows
 * for the same collection.
 */
interface GrantRow {
  collection: string;
  invite: string;
  grantee: string;
  role: "viewer" | "editor";
  wrapped_key: string;
  /** "left" becomes "revoked" when a device of the owner has renewed the keys. */
  status: "active" | "left" | "revoked";
  created_at: string;
}

interface ChangeRow {
  seq: number;
  account: string;
  device: string;
  data: Uint8Array;
}

export function collectionRoutes(server: ServerContext): Route[] {
  const { store, now } = server;

  const find = (id: string) => store.one<CollectionRow>`SELECT * FROM collections WHERE id = ${id}`;
  // Newest first, with `rowid` deciding between equal times. `reachable` relies on this order: the
  // first active grant it finds is the newest.
  const grantsOf = (id: string) =>
    store.all<GrantRow>`SELECT * FROM grants
      WHERE collection = ${id} ORDER BY created_at DESC, rowid DESC`;
  // A collection of somebody else gets the same answer as one that doesn't exist, so ids can't be
  // probed.
  const owned = ({ account, params }: SignedInCall): CollectionRow => {
    const row = find(params.id!);
    if (row?.owner !== account) throw notFound();
    return row;
  };
  // Lets in the owner and anyone with an active grant. `since` is the time of that grant, against
  // which `checkKey` measures a guest's keys; the owner has no grant and gets an empty one, which
  // `checkKey` doesn't use.
  const reachable = ({ account, params }: SignedInCall) => {
    const row = find(params.id!);
    const grant = grantsOf(params.id!).find(
      ({ grantee, status }) => grantee === account && status === "active",
    );
    if (!row || (row.owner !== account && !grant)) throw notFound();
    const role = row.owner === account ? "owner" : grant!.role;
    return { ...row, role, since: grant?.created_at ?? "" };
  };
  /**
   * Refuses a change under an old key of its document. The owner's devices read the new one and
   * send it again. Guests only need the keys of the time when they were let in, because later ones
   * may take days to reach them.
   */
  const checkKey = ({ id, role, since }: ReturnType<typeof reachable>, data: Buffer) => {
    // Records without a text `docId` and a whole `gen` pass unchecked.
    const { kind, docId, gen } = recordOf(parseJson(new TextDecoder().decode(data)));
    if (typeof docId !== "string" || typeof gen !== "number" || !Number.isSafeInteger(gen)) return;
    // These two kinds record a key number instead of being checked against one. From a guest they
    // change nothing in `document_keys`, though the record still goes into the log.
    if (kind === "dkwrap" || kind === "out") {
      if (role !== "owner") return;
      // A number that is far ahead was made up. If it counted, the owner could never exceed it.
      store.run`INSERT INTO document_keys
        SELECT ${id}, ${docId}, ${gen}, ${kind === "out" ? null : isoTime(now())}
        WHERE ${gen} <= 1000 + (SELECT coalesce(max(gen), 0) FROM document_keys
          WHERE collection = ${id} AND document = ${docId})
        ON CONFLICT DO UPDATE SET shared_at = coalesce(shared_at, excluded.shared_at)`;
      return;
    }
    // Say number 3 was shared before a guest's grant and number 4 after it. The guest may still
    // write under 3 but not under 2, while the owner needs 4. A number whose `shared_at` is NULL
    // never counts against a guest, because the comparison isn't true.
    const newer = store.one`SELECT 1 FROM document_keys WHERE collection = ${id}
      AND document = ${docId} AND gen > ${gen} AND (${role} = 'owner' OR shared_at <= ${since})`;
    if (newer) throw new Refusal(422, "The keys of what is shared have changed.", "key_rotated");
  };
  const identity = (call: SignedInCall, id: string, latest: number) =>
    identityOf({ latest }, call.query.get("known"), (seq) => {
      return store.one<ChangeRow>`SELECT * FROM collection_changes
        WHERE collection = ${id} AND seq = ${seq}`;
    });
  // Leaves out the wrapped key, which the grantee gets from `/v1/shared-with-me`.
  const answerOf = ({ grantee, invite, role, status }: GrantRow) => {
    return { granteeAccount: grantee, inviteId: invite, role, status };
  };

  return [
    route("POST", "/v1/collections", ({ account, body }) => {
      const id = textOf(body, "id");
      // Creating the same collection twice is harmless: the row stays as it is, and its present
      // epoch is returned. Ids are common to all accounts, hence the check of the owner
      // afterwards.
      store.run`INSERT OR IGNORE INTO collections VALUES (${id}, ${account}, 0, 0)`;
      const row = find(id)!;
      if (row.owner !== account) throw new Refusal(409, "That id is taken.", "conflict");
      return { id, epoch: row.epoch };
    }),

    route("POST", "/v1/collections/:id/grants", (call) => {
      const { id } = owned(call);
      const invite = inviteOf(server, textOf(call.body, "inviteId"));
      const role = textOf(call.body, "role");
      if (role !== "viewer" && role !== "editor") {
        throw new Refusal(400, "A role is viewer or editor.", "malformed");
      }
      // The invite must come from this owner and be for this very collection. Otherwise an invite
      // to one collection could open another.
      if (invite?.from_account !== call.account || invite.collection !== id) throw notFound();
      if (invite.status !== "accepted" || !invite.to_account) {
        throw new Refusal(409, "This invite has not been accepted.", "not_accepted");
      }
      // An invite whose grant has ended can't be used again. Without this check, the statement
      // below would update the ended row and leave it ended.
      const earlier = grantsOf(id).find((grant) => grant.invite === invite.id);
      if (earlier && earlier.status !== "active") {
        throw new Refusal(409, "This person was removed. Invite them again.", "revoked");
      }
      // Sending an active grant again changes its role and wrapped key but keeps `created_at`, so
      // the keys that `checkKey` expects of the guest stay the same.
      store.run`INSERT INTO grants VALUES (${id}, ${invite.id}, ${invite.to_account}, ${role},
        ${textOf(call.body, "wrappedKey")}, 'active', ${isoTime(now())})
        ON CONFLICT DO UPDATE SET role = excluded.role, wrapped_key = excluded.wrapped_key`;
      store.run`UPDATE invites SET spent = 1 WHERE id = ${invite.id}`;
      const notice = { type: "share", change: "granted", collection: id };
      server.notify(call, notice, [invite.to_account]);
      return answerOf(grantsOf(id).find((grant) => grant.invite === invite.id)!);
    }),

    route("GET", "/v1/collections/:id/grants", (call) => {
      const { id, role } = reachable(call);
      // The owner sees every grant, also ended ones. A guest sees only their own.
      const grants = grantsOf(id).filter(
        ({ grantee }) => role === "owner" || grantee === call.account,
      );
      return { grants: grants.map(answerOf) };
    }),

    route("POST", "/v1/collections/:id/grants/:account/revoke", (call) => {
      const { id } = owned(call);
      const grantee = call.params.account!;
      if (!grantsOf(id).some((grant) => grant.grantee === grantee)) throw notFound();
      // Ends all grants of this person at once, whatever invite they came from. Those marked
      // "left" are included, which completes a departure.
      const ended = store.run`UPDATE grants SET status = 'revoked'
        WHERE collection = ${id} AND grantee = ${grantee} AND status <> 'revoked'`;
      server.notify(call, { type: "share", change: "revoked", collection: id }, [grantee]);
      // Two devices may end the same grant. Only the one that is told `ended` renews the keys.
      return { ended };
    }),

    route("POST", "/v1/collections/:id/leave", (call) => {
      const { id, owner } = reachable(call);
      // The owner passes `reachable` too, but has no grant to give up.
      if (owner === call.account) throw notFound();
      store.run`UPDATE grants SET status = 'left'
        WHERE collection = ${id} AND grantee = ${call.account} AND status = 'active'`;
      server.notify(call, { type: "share", change: "left", collection: id }, [owner]);
    }),

    route("GET", "/v1/shared-with-me", ({ account }) => {
      type Received = Record<"into_workspace" | "from_account" | "sharing_key", string>;
      // The ascending order matters: the Map below keeps the last row for each collection, which
      // is thus the newest. `from_account` is the owner, since a grant is only made from the
      // owner's own invite.
      const grants = store.all<GrantRow & Received>`
        SELECT grants.*, into_workspace, from_account, sharing_key
        FROM grants JOIN invites ON invites.id = invite JOIN accounts ON accounts.id = from_account
        WHERE grantee = ${account} AND grants.status = 'active'
        ORDER BY grants.created_at, grants.rowid`;
      // The newest grant of each collection counts.
      const newest = new Map(grants.map((grant) => [grant.collection, grant]));
      return {
        collections: [...newest.values()].map((grant) => ({
          collectionId: grant.collection,
          owner: grant.from_account,
          ownerKey: grant.sharing_key,
          role: grant.role,
          wrappedKey: grant.wrapped_key,
          workspace: grant.into_workspace,
        })),
      };
    }),

    route("POST", "/v1/collections/:id/changes", (call) => {
      const reached = reachable(call);
      const { id, role, owner } = reached;
      if (role === "viewer") {
        throw new Refusal(403, "You can read this, but not change it.", "read_only");
      }
      const changes = textsOf(call.body, "changes");
      let { latest } = reached;
      if (changes.length === 0) return { latest };
      for (const change of changes) {
        const data = Buffer.from(change, "base64");
        // Checked one by one, in order: a key number recorded by an earlier change of this request
        // already counts for the later ones.
        checkKey(reached, data);
        // If `latest` was 7, three changes get 8, 9 and 10, and 10 is stored after the loop.
        store.run`INSERT INTO collection_changes
          VALUES (${id}, ${++latest}, ${call.account}, ${call.device}, ${data})`;
      }
      store.run`UPDATE collections SET latest = ${latest} WHERE id = ${id}`;
      // The owner has no grant and is added separately. People who left or were removed hear
      // nothing more.
      const readers = grantsOf(id).filter(({ status }) => status === "active");
      server.notify(call, { type: "share", change: "changes", collection: id }, [
        owner,
        ...readers.map(({ grantee }) => grantee),
      ]);
      return { latest, ...identity(call, id, latest) };
    }),

    route("GET", "/v1/collections/:id/changes", (call) => {
      const { id, latest, epoch } = reachable(call);
      // `since` is the last number the reader has, so reading starts after it. A guest isn't
      // limited to what came after the grant: 0 gives the log from its first record.
      const rows = store.each<ChangeRow>`SELECT * FROM collection_changes
        WHERE collection = ${id} AND seq > ${wholeNumber(call, "since")}
        ORDER BY seq LIMIT ${recordLimit(wholeNumber(call, "limit"))}`;
      const changes = pageOf(rows).map(({ seq, account, device, data }) => ({
        seq,
        authorAccount: account,
        deviceId: device,
        data: Buffer.from(data).toString("base64"),
      }));
      return { changes, latest, epoch, ...identity(call, id, latest) };
    }),

    // The log continues its numbers. Readers notice the higher epoch and start again.
    route("POST", "/v1/collections/:id/reset", (call) => {
      const { id, epoch } = owned(call);
      // `latest` and `document_keys` stay. After a reset at 40 the next change gets 41, and old
      // keys are still refused.
      store.run`DELETE FROM collection_changes WHERE collection = ${id}`;
      store.run`UPDATE collections SET epoch = ${epoch + 1} WHERE id = ${id}`;
      return { epoch: epoch + 1 };
    }),
  ];
}
