// The logs of sealed changes. Each partition, a workspace of its owner, counts its own
// records; the counter never falls, also when old records are pruned.

import {
  DAY_MS,
  isoTime,
  notFound,
  Refusal,
  route,
  type Route,
  type ServerContext,
  type SignedInCall,
} from "./routes.ts";

const PAGE_RECORDS = 500;
const PAGE_BYTES = 8 * 1024 * 1024;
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

  return [
    route("POST", "/v1/sync/changes", (call) => {
      const { owner, workspace } = partitionOf(call);
      const { changes, keyEpoch } = call.body;
      if (!Array.isArray(changes) || !changes.every((change) => typeof change === "string")) {
        throw new Refusal(400, "The request needs its list of changes.", "malformed");
      }
      if (keyEpoch !== undefined) {
        // Sealed under the key of a shared workspace, and this one is private.
        throw new Refusal(409, "The workspace key has changed", "key_rotated");
      }
      let { latest } = readPartition(server, owner, workspace);
      if (changes.length === 0) return { latest };

      store.run("INSERT OR IGNORE INTO partitions VALUES (?, ?, 0, 0)", owner, workspace);
      for (const change of changes) {
        store.run(
          "INSERT INTO changes VALUES (?, ?, ?, ?, NULL, ?)",
          owner,
          workspace,
          ++latest,
          call.device,
          Buffer.from(change, "base64"),
        );
      }
      store.run(
        "UPDATE partitions SET latest = ? WHERE owner = ? AND workspace = ?",
        latest,
        owner,
        workspace,
      );
      server.notify(call, { type: "changes", latest, workspace });
      return { latest };
    }),

    // The page and `latest` are read in one transaction: a client that gets an empty page
    // goes on from `latest`, and would never see what lies between.
    route("GET", "/v1/sync/changes", (call) => {
      const { owner, workspace } = partitionOf(call);
      const limit = numberIn(call, "limit") || PAGE_RECORDS;
      const rows = store.each<ChangeRow>(
        "SELECT * FROM changes WHERE owner = ? AND workspace = ? AND seq > ? AND device <> ? ORDER BY seq LIMIT ?",
        owner,
        workspace,
        numberIn(call, "since"),
        call.query.get("exclude") === "self" ? call.device : "",
        limit,
      );
      const changes: Record<string, unknown>[] = [];
      let bytes = 0;
      for (const row of rows) {
        bytes += row.data.length;
        if (changes.length > 0 && bytes > PAGE_BYTES) break;
        changes.push({
          seq: row.seq,
          deviceId: row.device,
          data: Buffer.from(row.data).toString("base64"),
          keyEpoch: row.key_epoch ?? undefined,
        });
      }
      return { changes, ...readPartition(server, owner, workspace) };
    }),
  ];
}

/** Forgets old records, as a busy server would; a device that has not read them needs a full copy. */
export function pruneLog(
  server: ServerContext,
  owner: string,
  workspace: string,
  upToSeq: number,
): void {
  if (workspace === "_registry") throw new Error("The workspace list is kept whole.");
  const { store, now } = server;
  const { latest, floor } = readPartition(server, owner, workspace);
  const hold = store.one<{ up_to_seq: number }>(
    "SELECT up_to_seq FROM backup_holds WHERE account = ? AND workspace = ? AND confirmed_at > ?",
    owner,
    workspace,
    isoTime(now() - BACKUP_HOLD_DAYS * DAY_MS),
  );
  const next = Math.max(floor, Math.min(upToSeq, latest, hold?.up_to_seq ?? latest));
  store.run(
    "DELETE FROM changes WHERE owner = ? AND workspace = ? AND seq <= ?",
    owner,
    workspace,
    next,
  );
  store.run(
    "UPDATE partitions SET floor = ? WHERE owner = ? AND workspace = ?",
    next,
    owner,
    workspace,
  );
}

/** An account reaches its own partitions; to anybody else they do not exist. */
function partitionOf({ account, query }: SignedInCall): { owner: string; workspace: string } {
  const owner = query.get("owner") ?? account;
  if (owner !== account) throw notFound();
  return { owner, workspace: query.get("workspace") ?? "default" };
}

function readPartition({ store }: ServerContext, owner: string, workspace: string): PartitionRow {
  return (
    store.one<PartitionRow>(
      "SELECT latest, floor FROM partitions WHERE owner = ? AND workspace = ?",
      owner,
      workspace,
    ) ?? { latest: 0, floor: 0 }
  );
}

function numberIn({ query }: SignedInCall, name: string): number {
  const value = Number(query.get(name) ?? 0);
  if (!Number.isInteger(value) || value < 0) {
    throw new Refusal(400, `"${name}" must be a whole number.`, "malformed");
  }
  return value;
}
