// The logs of encrypted changes. Each partition, which is a workspace of its owner, numbers its own
// records, and uses no number twice, even after old records were deleted. The members of a shared
// workspace read and write its owner's log, under the key of the present epoch only.

import { identityOf, pageOf, recordLimit } from "./log-pages.ts";
import {
  DAY_MS,
  isoTime,
  Refusal,
  route,
  textsOf,
  wholeNumber,
  type Route,
  type ServerContext,
  type SignedInCall,
} from "./routes.ts";
import {
  activeMembers,
  requirePartition,
  sharedWorkspaceOf,
  type SharedWorkspace,
} from "./sharing-access.ts";

const BACKUP_HOLD_DAYS = 30;

interface PartitionRow {
  latest: number;
  floor: number;
}

interface ChangeRow {
  seq: number;
  device: string;
  key_epoch: number | null;
  data: Uint8Array;
}

export function changeLogRoutes(server: ServerContext): Route[] {
  const { store } = server;
  const identity = (call: SignedInCall, owner: string, workspace: string) =>
    identityOf(readPartition(server, owner, workspace), call.query.get("known"), (seq) => {
      return store.one<ChangeRow>`SELECT * FROM changes
        WHERE owner = ${owner} AND workspace = ${workspace} AND seq = ${seq}`;
    });

  return [
    route("POST", "/v1/sync/changes", (call) => {
      const { owner, workspace } = partitionOf(call);
      const { shared } = requirePartition(server, call.account, owner, workspace);
      const changes = textsOf(call.body, "changes");
      requireCurrentEpoch(shared, call.body.keyEpoch ?? null);

      let { latest } = readPartition(server, owner, workspace);
      if (changes.length === 0) return { latest };

      store.run`INSERT OR IGNORE INTO partitions VALUES (${owner}, ${workspace}, 0, 0)`;
      for (const change of changes) {
        store.run`INSERT INTO changes VALUES (${owner}, ${workspace}, ${++latest}, ${call.device},
          ${shared?.key_epoch ?? null}, ${Buffer.from(change, "base64")})`;
      }
      store.run`UPDATE partitions SET latest = ${latest}
        WHERE owner = ${owner} AND workspace = ${workspace}`;
      const notice = { type: "changes", latest, workspace };
      server.notify(call, notice, [owner]);
      if (shared) server.notify(call, { ...notice, owner }, activeMembers(server, shared));
      return { latest, ...identity(call, owner, workspace) };
    }),

    // The page and `latest` are read in one transaction: a client that gets an empty page
    // goes on from `latest`, and would never see what lies between.
    route("GET", "/v1/sync/changes", (call) => {
      const { owner, workspace } = partitionOf(call);
      const { shared, isMember } = requirePartition(server, call.account, owner, workspace);
      // What is older than the sharing belongs to the owner alone, under the owner's own key.
      const firstSeq = isMember && shared ? shared.shared_from_seq : 0;
      const since = Math.max(wholeNumber(call, "since"), firstSeq);
      const excluded = call.query.get("exclude") === "self" ? call.device : "";
      const rows = store.each<ChangeRow>`SELECT * FROM changes
        WHERE owner = ${owner} AND workspace = ${workspace} AND seq > ${since}
          AND device <> ${excluded}
        ORDER BY seq LIMIT ${recordLimit(wholeNumber(call, "limit"))}`;
      const changes = pageOf(rows).map((row) => ({
        seq: row.seq,
        deviceId: row.device,
        data: Buffer.from(row.data).toString("base64"),
        keyEpoch: row.key_epoch ?? undefined,
      }));
      const { latest, floor } = readPartition(server, owner, workspace);
      // Nothing that a member may read was ever deleted. With the owner's floor, the member's
      // device would think that records are missing.
      return { changes, latest, floor: isMember ? 0 : floor, ...identity(call, owner, workspace) };
    }),
  ];
}

/** Deletes old records, as a busy server would. A device that hasn't read them needs a copy. */
export function pruneLog(
  server: ServerContext,
  owner: string,
  workspace: string,
  upToSeq: number,
): void {
  if (workspace === "_registry") throw new Error("The workspace list is kept whole.");
  if (sharedWorkspaceOf(server, owner, workspace)?.status === "active") {
    throw new Error("The log of a shared workspace is kept whole.");
  }
  const { store, now } = server;
  const { latest, floor } = readPartition(server, owner, workspace);
  const hold = store.one<{ up_to_seq: number }>`SELECT up_to_seq FROM backup_holds
    WHERE account = ${owner} AND workspace = ${workspace}
      AND confirmed_at > ${isoTime(now() - BACKUP_HOLD_DAYS * DAY_MS)}`;
  const next = Math.max(floor, Math.min(upToSeq, latest, hold?.up_to_seq ?? latest));
  store.run`DELETE FROM changes
    WHERE owner = ${owner} AND workspace = ${workspace} AND seq <= ${next}`;
  store.run`UPDATE partitions SET floor = ${next}
    WHERE owner = ${owner} AND workspace = ${workspace}`;
}

/**
 * Refuses records that aren't under the present key. People who have left could still read those
 * under an old key, and members can't read those under the author's own. The refusal names the
 * present epoch; a private log has none.
 */
function requireCurrentEpoch(shared: SharedWorkspace | undefined, keyEpoch: unknown): void {
  const current = shared?.key_epoch ?? null;
  if (keyEpoch === current) return;
  const more = current === null ? {} : { keyEpoch: current };
  throw new Refusal(409, "The workspace key has changed", "key_rotated", more);
}

function partitionOf({ account, query }: SignedInCall): { owner: string; workspace: string } {
  return {
    owner: query.get("owner") ?? account,
    workspace: query.get("workspace") ?? "default",
  };
}

export function readPartition(
  { store }: ServerContext,
  owner: string,
  workspace: string,
): PartitionRow {
  return (
    store.one<PartitionRow>`SELECT latest, floor FROM partitions
      WHERE owner = ${owner} AND workspace = ${workspace}` ?? { latest: 0, floor: 0 }
  );
}
