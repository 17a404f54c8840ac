// The whole account in one record: its list of workspaces, and the content of each workspace.
// Anybody may have written such a file, so everything is checked before any of it is stored.

import { isRecord } from "../../shared/json.ts";
import { TAG_SHARE_TYPE } from "../../shared/todos.ts";
import { fromBase64, toBase64 } from "../crypto/encodings.ts";
import { turnsEvery } from "../lib/async.ts";
import { isSafeId } from "../lib/files.ts";
import { isVaultKey } from "./vault.ts";
import type { SyncedWorkspace } from "../sharing/workspace-partitions.ts";
import { documentToWorkspace, withOwnId } from "../sharing/workspace-registry-store.ts";
import { REGISTRY_WORKSPACE } from "../sync/client/partitions.ts";
import { SnapshotError } from "../sync/copies/snapshot-file.ts";
import {
  applySnapshot,
  headsOf,
  loadCrdtDoc,
  release,
  saveCrdtDoc,
} from "../sync/merging/crdt-document.ts";
import { readSaved } from "../sync/merging/crdt-reading.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";

export interface AccountSnapshotPayload {
  v: 2;
  accountId: string;
  email: string | null;
  createdAt: string;
  registry: SyncedWorkspace[];
  /** The same list with its history; not in a file that anybody can read. */
  list?: SnapshotPayload;
  /** The vault key as hex; only in a file behind a passphrase. */
  vaultKey?: string;
  /** Since when it has been the account's. */
  keySince?: number;
  /** Its public half, which tells under which key the ids of the workspaces count. */
  keyName?: string;
  /** The one that is open here comes last, and a new computer opens it first. */
  workspaces: PartitionBody[];
}

export interface PartitionBody {
  /** The workspace's id on the account's devices. */
  partition: string;
  body: SnapshotPayload;
}

export interface SnapshotContent {
  registry: SyncedWorkspace[];
  workspaces: PartitionBody[];
  vaultKey?: string;
  keySince?: number;
  keyName?: string;
  /** When the backup was made. */
  madeAt?: string;
  /** The address of the account. */
  email?: string;
  /** It was written by another account. */
  isOfOther?: boolean;
  /** Its ids mean nothing here. */
  isOfOtherList?: boolean;
  /** The account's list of workspaces with its history. */
  list?: SnapshotPayload;
  /** Set if the copy contains only one workspace. Its file doesn't say which one. */
  single?: SnapshotPayload;
}

export function snapshotContent(input: unknown, accountId: string): SnapshotContent {
  if (!isRecord(input) || typeof input.accountId !== "string") throw malformed();
  if (input.accountId !== accountId) {
    throw new SnapshotError("account", "Snapshot belongs to a different account");
  }
  const { registry, workspaces, vaultKey, keySince, keyName, email, createdAt: madeAt } = input;
  const list = input.list === undefined ? undefined : bodyOf(input.list);
  if (input.v === 1) return { registry: [], workspaces: [], list, single: bodyOf(input) };
  if (input.v !== 2 || !Array.isArray(registry) || !Array.isArray(workspaces)) throw malformed();
  const entries = registry.map(workspaceOf);
  return {
    ...(typeof vaultKey === "string" && isVaultKey(vaultKey) && { vaultKey }),
    ...(typeof keySince === "number" && { keySince }),
    ...(typeof keyName === "string" && { keyName }),
    ...(typeof madeAt === "string" && { madeAt }),
    ...(typeof email === "string" && { email }),
    list,
    registry: entries,
    workspaces: workspaces.flatMap((entry: unknown) => {
      if (!isRecord(entry) || !isWorkspaceId(entry.partition)) throw malformed();
      const { partition } = entry;
      const body = bodyOf(entry.body);
      if (body.accountId !== accountId) throw malformed();
      // Nobody knows who could read a workspace that isn't in the list.
      return entries.some(({ id }) => id === partition) ? { partition, body } : [];
    }),
  };
}

/** Throws if a document can't be read. Otherwise an incomplete copy would count as complete. */
export async function checkDocuments({ docs }: SnapshotPayload): Promise<void> {
  const giveTurn = turnsEvery(10);
  for (const { state } of docs) {
    if (!isDocument(state)) throw malformed();
    await giveTurn();
  }
}

function isDocument(state: string): boolean {
  try {
    const document = loadCrdtDoc(fromBase64(state));
    const hasContent = headsOf(document).length > 0;
    release(document);
    return hasContent;
  } catch {
    return false;
  }
}

/** Gives these workspaces new ids and separates them from the logs of the old ones. */
export function withNewIds(content: SnapshotContent, newIds: Map<string, string>): SnapshotContent {
  return {
    ...content,
    registry: content.registry.map((entry) => {
      const newId = newIds.get(entry.id);
      return newId === undefined ? entry : withOwnId(entry, newId);
    }),
    workspaces: content.workspaces.map(({ partition, body }) => {
      const newId = newIds.get(partition);
      if (newId === undefined) return { partition, body };
      const docs = body.docs.flatMap(unshared);
      return { partition: newId, body: { ...body, docs, upToSeq: 0, sharing: undefined } };
    }),
  };
}

/** Removes the list of people from a document, because changes no longer reach them. */
function unshared({ docId, state }: SnapshotPayload["docs"][number]): SnapshotPayload["docs"] {
  const saved = fromBase64(state);
  const { deleted, ...shape } = readSaved(saved);
  const { share, ...data } = shape.data;
  if (shape.type === TAG_SHARE_TYPE) return [];
  if (deleted || !share) return [{ docId, state }];
  const document = applySnapshot(loadCrdtDoc(saved), { ...shape, data });
  const edited = toBase64(saveCrdtDoc(document));
  release(document);
  return [{ docId, state: edited }];
}

function bodyOf(input: unknown): SnapshotPayload {
  if (!isRecord(input) || input.v !== 1 || typeof input.accountId !== "string") throw malformed();
  const { upToSeq, docs, sharing } = input;
  if (!Number.isSafeInteger(upToSeq) || (upToSeq as number) < 0) throw malformed();
  if (!isListOf(docs, { docId: "string", state: "string" })) throw malformed();
  if (sharing !== undefined && !isSharingPart(sharing)) throw malformed();
  return input as unknown as SnapshotPayload;
}

function isSharingPart(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const member = { docId: "string", collectionId: "string" } as const;
  return (
    isListOf(value.registry, {
      collectionId: "string",
      own: "number",
      role: "string",
      ck: "string",
      madeAt: "number",
    }) &&
    isListOf(value.docKeys, { docId: "string", gen: "number", dk: "string" }) &&
    isListOf(value.membership, member) &&
    isListOf(value.docCols, member)
  );
}

function isListOf(value: unknown, members: Record<string, "string" | "number">): boolean {
  const isWhole = (row: unknown) =>
    isRecord(row) && Object.entries(members).every(([name, type]) => typeof row[name] === type);
  return Array.isArray(value) && value.every(isWhole);
}

function workspaceOf(entry: unknown): SyncedWorkspace {
  if (!isRecord(entry) || !isWorkspaceId(entry.id) || typeof entry.name !== "string") {
    throw malformed();
  }
  return documentToWorkspace({ id: entry.id, title: entry.name, data: entry, createdAt: "" });
}

/** Ids become file names, and one id is reserved for the list of workspaces. */
function isWorkspaceId(id: unknown): id is string {
  return isSafeId(id) && id !== REGISTRY_WORKSPACE;
}

function malformed(): SnapshotError {
  return new SnapshotError("format", "Malformed snapshot payload");
}
