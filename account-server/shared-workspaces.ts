// Workspaces that several accounts share as a whole. The owner hands out the keys: a new member
// gets those of all epochs, and when somebody has left, the others get a new one.

import {
  notFound,
  Refusal,
  route,
  rowsOf,
  textOf,
  textsOf,
  type Caller,
  type Route,
  type ServerContext,
  type SignedInCall,
} from "./routes.ts";
import { readPartition } from "./change-log.ts";
import { inviteOf } from "./invites.ts";
import {
  activeMembers,
  liveStints,
  sharedWorkspaceOf,
  type SharedWorkspace,
  type Stint,
} from "./sharing-access.ts";

const SAFE_ID = /^[A-Za-z0-9_-]{1,64}$/;
const RESERVED_IDS = ["_registry", "_all"];

export function sharedWorkspaceRoutes(server: ServerContext): Route[] {
  const { store } = server;

  const find = ({ params }: SignedInCall): SharedWorkspace => {
    const row = sharedWorkspaceOf(server, params.owner!, params.workspace!);
    if (!row) throw notFound();
    return row;
  };
  const owned = (call: SignedInCall): SharedWorkspace => {
    if (call.params.owner !== call.account) throw notFound();
    return find(call);
  };
  const ownedActive = (call: SignedInCall): SharedWorkspace => {
    const row = owned(call);
    if (row.status === "active") return row;
    throw new Refusal(409, "This workspace is not shared any more.", "not_shared");
  };
  const readable = (call: SignedInCall): SharedWorkspace => {
    const row = find(call);
    const isMember = row.status === "active" && activeMembers(server, row).includes(call.account);
    if (row.owner !== call.account && !isMember) throw notFound();
    return row;
  };
  const keepKey = (
    { owner, workspace }: SharedWorkspace,
    account: string,
    epoch: number,
    wrappedKey: string,
  ) => {
    store.run`INSERT OR REPLACE INTO workspace_keys
      VALUES (${owner}, ${workspace}, ${epoch}, ${account}, ${wrappedKey})`;
  };
  const tell = (
    call: Caller,
    { owner, workspace }: SharedWorkspace,
    change: string,
    accounts: string[],
  ) => {
    const notice = { type: "shared-workspace", owner, workspace, change };
    server.notify(call, notice, [owner, ...accounts]);
  };

  return [
    route("POST", "/v1/shared-workspaces", ({ account, body }) => {
      const workspace = textOf(body, "workspace");
      const wrappedKey = textOf(body, "wrappedKey");
      if (!SAFE_ID.test(workspace) || RESERVED_IDS.includes(workspace)) {
        throw new Refusal(400, "This workspace can't be shared.", "malformed");
      }
      const earlier = sharedWorkspaceOf(server, account, workspace);
      if (earlier?.status !== "active") {
        // Old records still name the earlier epochs, so the numbers go on.
        const epoch = (earlier?.key_epoch ?? 0) + 1;
        store.run`INSERT INTO shared_workspaces VALUES (${account}, ${workspace}, 'active',
          ${epoch}, ${readPartition(server, account, workspace).latest})
          ON CONFLICT DO UPDATE SET status = 'active', key_epoch = excluded.key_epoch,
          shared_from_seq = excluded.shared_from_seq`;
        keepKey(sharedWorkspaceOf(server, account, workspace)!, account, epoch, wrappedKey);
      }
      return ownerRow(sharedWorkspaceOf(server, account, workspace)!);
    }),

    route("GET", "/v1/shared-workspaces", ({ account }) => {
      const own = store.all<SharedWorkspace>`SELECT * FROM shared_workspaces
        WHERE owner = ${account} ORDER BY workspace`;
      const stints = store.all<Stint>`SELECT * FROM stints
        WHERE account = ${account} ORDER BY created_at DESC, rowid DESC`;
      return {
        workspaces: [
          ...own.map(ownerRow),
          ...stints.map((stint) => ({
            ...ownerRow(sharedWorkspaceOf(server, stint.owner, stint.workspace)!),
            role: "member",
            memberStatus: stint.status,
            inviteId: stint.invite,
          })),
        ],
      };
    }),

    // The owner keeps its keys after the end of the sharing: old records need them.
    route("GET", "/v1/shared-workspaces/:owner/:workspace/keys", (call) => {
      const row = readable(call);
      return {
        keyEpoch: row.status === "active" ? row.key_epoch : null,
        keys: store.all`SELECT epoch, wrapped_key AS "wrappedKey" FROM workspace_keys
          WHERE owner = ${row.owner} AND workspace = ${row.workspace} AND account = ${call.account}
          ORDER BY epoch`,
      };
    }),

    route("GET", "/v1/shared-workspaces/:owner/:workspace/members", (call) => {
      const row = readable(call);
      const active = activeMembers(server, row);
      const members = [row.owner, ...active].map((account) => {
        const person = store.one<object>`SELECT email, sharing_key AS "publicKey"
          FROM accounts WHERE id = ${account}`;
        return { account, role: account === row.owner ? "owner" : "member", ...person };
      });
      if (row.owner !== call.account) return { members };

      const spent = store.all<{ id: string }>`SELECT id FROM invites
        WHERE from_account = ${row.owner} AND workspace = ${row.workspace} AND spent = 1`;
      return {
        members,
        spentInvites: spent.map(({ id }) => id),
        departed: departedOf(server, row, active),
      };
    }),

    route("POST", "/v1/shared-workspaces/:owner/:workspace/members", (call) => {
      const row = ownedActive(call);
      const invite = inviteOf(server, textOf(call.body, "inviteId"));
      if (invite?.from_account !== row.owner || invite.workspace !== row.workspace) {
        throw notFound();
      }
      const wraps = rowsOf<{ epoch: number; wrappedKey: string }>(call.body, "wrappedKeys", {
        epoch: "number",
        wrappedKey: "string",
      });
      const stint = liveStints(server, row).find((live) => live.invite === invite.id);
      if (!stint) throw new Refusal(409, "This invite does not wait for keys.", "settled");
      if (stint.status === "active") return;
      // The owner may have lost the keys from earlier times of sharing.
      const isComplete = wraps.some(({ epoch }) => epoch === row.key_epoch);
      if (!isComplete) throw rotated(row);

      for (const { epoch, wrappedKey } of wraps) keepKey(row, stint.account, epoch, wrappedKey);
      store.run`UPDATE stints SET status = 'active' WHERE invite = ${invite.id}`;
      store.run`UPDATE invites SET spent = 1 WHERE id = ${invite.id}`;
      tell(call, row, "admitted", activeMembers(server, row));
    }),

    // Removes people and takes the new key in one step, so that two devices can't both make one.
    route("POST", "/v1/shared-workspaces/:owner/:workspace/rotate", (call) => {
      const row = ownedActive(call);
      const remove = textsOf(call.body, "remove");
      const wraps = rowsOf<{ member: string; wrappedKey: string }>(call.body, "wrappedKeys", {
        member: "string",
        wrappedKey: "string",
      });
      const epoch = Number(call.body.epoch);
      const before = activeMembers(server, row);
      const staying = [row.owner, ...before.filter((account) => !remove.includes(account))];
      const named = new Set(wraps.map(({ member }) => member));
      const isForAll = named.size === staying.length && staying.every((one) => named.has(one));
      // If this server was put back from a backup, the owner skips the epochs that it has
      // forgotten. A number that is far ahead was made up, and the owner could never exceed the
      // highest one.
      const ahead = epoch - row.key_epoch;
      const isNext = Number.isSafeInteger(epoch) && ahead > 0 && ahead <= 1000;
      if (!isNext || !isForAll) throw rotated(row);

      const leaving = liveStints(server, row).filter(({ account }) => remove.includes(account));
      for (const stint of leaving) endStint(server, stint, "removed", row.key_epoch);
      store.run`UPDATE shared_workspaces SET key_epoch = ${epoch}
        WHERE owner = ${row.owner} AND workspace = ${row.workspace}`;
      for (const { member, wrappedKey } of wraps) keepKey(row, member, epoch, wrappedKey);
      if (leaving.length > 0) {
        const removed = leaving.map(({ account }) => account);
        tell(call, row, "removed", [...staying, ...removed]);
      }
    }),

    route("POST", "/v1/shared-workspaces/:owner/:workspace/leave", (call) => {
      const row = find(call);
      const stint = liveStints(server, row).find(({ account }) => account === call.account);
      if (!stint) throw notFound();
      endStint(server, stint, "left", row.key_epoch);
      tell(call, row, "left", [call.account, ...activeMembers(server, row)]);
    }),

    route("POST", "/v1/shared-workspaces/:owner/:workspace/unshare", (call) => {
      const row = owned(call);
      if (row.status === "active") unshare(server, call, row);
    }),
  ];
}

function unshare(server: ServerContext, caller: Caller, row: SharedWorkspace): void {
  const { store } = server;
  const { owner, workspace } = row;
  const live = liveStints(server, row);
  for (const stint of live) endStint(server, stint, "removed", row.key_epoch);
  // The sharing is over, so the owner needn't make a new key because of these people.
  store.run`UPDATE stints SET removed_epoch = NULL
    WHERE owner = ${owner} AND workspace = ${workspace}`;
  store.run`UPDATE invites SET status = 'cancelled'
    WHERE from_account = ${owner} AND workspace = ${workspace} AND status = 'pending'`;
  store.run`UPDATE shared_workspaces SET status = 'unshared'
    WHERE owner = ${owner} AND workspace = ${workspace}`;
  const notice = { type: "shared-workspace", owner, workspace, change: "unshared" };
  server.notify(caller, notice, [owner, ...live.map(({ account }) => account)]);
}

/** Ends all sharing of an account that gets another key or is deleted. */
export function endAllSharing(server: ServerContext, caller: Caller): void {
  const { store } = server;
  const { account } = caller;
  leaveAllWorkspaces(server, caller);
  const own = store.all<SharedWorkspace>`SELECT * FROM shared_workspaces
    WHERE owner = ${account} AND status = 'active'`;
  for (const row of own) unshare(server, caller, row);

  const tell = (change: string, rows: { collection: string; other: string }[]) => {
    for (const { collection, other } of rows) {
      server.notify(caller, { type: "share", change, collection }, [other]);
    }
  };
  const had = store.all<{ collection: string; other: string }>`SELECT collection, owner AS other
    FROM grants JOIN collections ON id = collection
    WHERE grantee = ${account} AND status = 'active'`;
  store.run`UPDATE grants SET status = 'left' WHERE grantee = ${account} AND status = 'active'`;
  tell("left", had);
  const gave = store.all<{ collection: string; other: string }>`SELECT collection, grantee AS other
    FROM grants JOIN collections ON id = collection
    WHERE owner = ${account} AND status <> 'revoked'`;
  store.run`UPDATE grants SET status = 'revoked'
    WHERE collection IN (SELECT id FROM collections WHERE owner = ${account})`;
  tell("revoked", gave);
  // Nobody may encrypt anything for the new key because of an invite that was accepted before.
  store.run`UPDATE invites SET status = 'declined'
    WHERE to_account = ${account} AND status = 'accepted' AND spent = 0`;
  store.run`UPDATE invites SET status = 'cancelled'
    WHERE from_account = ${account} AND status IN ('pending', 'accepted') AND spent = 0`;
}

/** Leaves the workspaces of others, whose owners then change the key. */
function leaveAllWorkspaces(server: ServerContext, caller: Caller): void {
  const stints = server.store.all<Stint>`SELECT * FROM stints
    WHERE account = ${caller.account} AND status IN ('invited', 'active')`;
  for (const stint of stints) {
    const { owner, workspace } = stint;
    const epoch = sharedWorkspaceOf(server, owner, workspace)!.key_epoch;
    endStint(server, stint, "left", epoch);
    const notice = { type: "shared-workspace", owner, workspace, change: "left" };
    server.notify(caller, notice, [owner, ...activeMembers(server, stint)]);
  }
}

/** Ends a membership. The owner has to change the key only if this account ever had one. */
function endStint(
  { store }: ServerContext,
  stint: Stint,
  status: "left" | "removed",
  epoch: number,
): void {
  store.run`UPDATE stints SET status = ${status},
    removed_epoch = ${stint.status === "active" ? epoch : null} WHERE invite = ${stint.invite}`;
  store.run`UPDATE invites SET spent = 1 WHERE id = ${stint.invite}`;
  store.run`DELETE FROM workspace_keys WHERE owner = ${stint.owner}
    AND workspace = ${stint.workspace} AND account = ${stint.account}`;
}

/** Everybody who has had a key of this sharing and isn't a member any more, each once. */
function departedOf(
  { store }: ServerContext,
  { owner, workspace }: SharedWorkspace,
  active: string[],
) {
  const ended = store.all<Stint>`SELECT * FROM stints WHERE owner = ${owner}
    AND workspace = ${workspace} AND removed_epoch IS NOT NULL ORDER BY created_at, rowid`;
  const newest = new Map(ended.map((stint) => [stint.account, stint]));
  return [...newest.values()]
    .filter(({ account }) => !active.includes(account))
    .map(({ account, status, removed_epoch: removedEpoch }) => {
      return { account, status, removedEpoch };
    });
}

function ownerRow(row: SharedWorkspace): Record<string, unknown> {
  return {
    owner: row.owner,
    workspace: row.workspace,
    role: "owner",
    status: row.status,
    memberStatus: "active",
    inviteId: null,
    keyEpoch: row.key_epoch,
    sharedFromSeq: row.shared_from_seq,
  };
}

function rotated({ key_epoch: keyEpoch }: SharedWorkspace): Refusal {
  return new Refusal(409, "The members have changed. Try again.", "key_rotated", { keyEpoch });
}
