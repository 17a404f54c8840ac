// Makes the list of workspaces look like a store of documents, for the same sync engine. What the
// engine writes here comes from other devices and isn't announced again.

import type {
  Document,
  DocumentChange,
  DocumentData,
  DocumentInput,
  DocumentPatch,
} from "../../shared/documents.ts";
import type { EndedSharing, WorkspaceSharing } from "../../shared/workspaces.ts";
import { isRecord, recordOf } from "../../shared/json.ts";
import { isSafeId } from "../lib/files.ts";
import type { SyncedStore } from "../sync/engine/types.ts";
import { GUEST } from "../sync/merging/joined-data.ts";
import { logsAmong, mergedSharing } from "./guest-list.ts";
import type {
  KdfParams,
  Seen,
  SyncedWorkspace,
  WorkspaceRegistryBacking,
} from "./workspace-partitions.ts";

/**
 * Translates between registry entries and generic documents in both directions. Reads turn an
 * entry into a document, while writes turn loosely typed document data back into an entry,
 * checking field by field before the backing gets it. The store object holds no entries itself:
 * the backing has them, and a callback learns the id after a write or removal was passed on. The
 * functions below the class do the conversion, parse sharing details from unknown values and
 * rewrite the sharing of an entry.
 */
const DOCUMENT_TYPE = "workspace";
const DEFAULT_ICON = "📁";
/** The latest time that a date can have. */
const MAX_DATE_MS = 8.64e15;

export class WorkspaceRegistryStore implements SyncedStore {
  readonly #backing: WorkspaceRegistryBacking;
  /**
   * Runs after the backing was called, never before. A removal triggers it even if the id wasn't
   * listed.
   */
  readonly #onRemoteApplied: (id: string) => void;

  constructor(backing: WorkspaceRegistryBacking, onRemoteApplied: (id: string) => void = () => {}) {
    this.#backing = backing;
    this.#onRemoteApplied = onRemoteApplied;
  }

  get(id: string): Document | undefined {
    const workspace = this.#backing.get(id);
    return workspace && workspaceToDocument(workspace);
  }

  list(): Document[] {
    return this.#backing.list().map(workspaceToDocument);
  }

  create({ id, title, data = {} }: DocumentInput): Document {
    if (!id) throw new Error("a workspace document needs its workspace id");
    // Only a fallback. If the data has a valid creation time of its own, documentToWorkspace
    // prefers that one.
    const now = new Date().toISOString();
    return this.#apply(documentToWorkspace({ id, title, data, createdAt: now }));
  }

  update(id: string, { title, data }: DocumentPatch): Document {
    const current = this.get(id);
    if (!current) throw new Error(`unknown workspace ${id}`);
    // New data replaces the old data as a whole, so a key that is missing from the patch is lost.
    // Only an omitted title or data keeps its current value.
    return this.#apply(
      documentToWorkspace({
        ...current,
        title: title ?? current.title,
        data: data ?? current.data,
      }),
    );
  }

  delete(id: string): boolean {
    // Must be looked up before the removal, which is passed on even for an id that isn't listed.
    const isListed = this.#backing.get(id) !== undefined;
    this.#backing.removeRemote(id);
    this.#onRemoteApplied(id);
    return isListed;
  }

  deleteAs(id: string, last: Pick<Document, "title" | "data">): void {
    const known = this.#backing.entryOf(id);
    const current = known && workspaceToDocument(known);
    // The given title and data replace those of the known entry, and the result passes the same
    // checks as any other write. Without a known entry, the backing gets only the id.
    this.#backing.removeRemote(id, current && documentToWorkspace({ ...current, ...last }));
    this.#onRemoteApplied(id);
  }

  /** Entries don't depend on each other, so this needs no real transaction. */
  transaction<T>(work: () => T): T {
    return work();
  }

  hasDataOutside(): boolean {
    return true;
  }

  /** Always the same, because the list itself says when it was lost. */
  storeId(): string {
    return DOCUMENT_TYPE;
  }

  wasDeleted(id: string): boolean {
    return this.#backing.wasRemoved(id);
  }

  isRebuilt(): boolean {
    return this.#backing.isRebuilt();
  }

  markComplete(): void {
    this.#backing.markComplete();
  }

  onChange(listener: (change: DocumentChange) => void): () => void {
    return this.#backing.onLocalChange(({ id, kind, last }) => {
      const change = { id, kind, docType: DOCUMENT_TYPE, origin: "device" } as const;
      listener({ ...change, ...(last && { last: workspaceToDocument(last) }) });
    });
  }

  #apply(workspace: SyncedWorkspace): Document {
    // Ids are also names of folders. An id that could lead to another place is ignored.
    if (isSafeId(workspace.id)) {
      this.#backing.applyRemote(workspace);
      this.#onRemoteApplied(workspace.id);
    }
    // Built from the converted entry and not read back, so the caller gets a document even when
    // the id was ignored.
    return workspaceToDocument(workspace);
  }
}

function workspaceToDocument(workspace: SyncedWorkspace): Document {
  // What stays in data includes createdAt as a number, so the exact time survives the way back.
  // Guests are taken out because each becomes a key of its own: { a: 3 } turns into the key GUEST
  // + "a" with the value 3.
  const { id, name, guests, ...data } = workspace;
  // toISOString throws for a time outside the range of dates. Entries made by documentToWorkspace
  // can't cause that, because instantOf has checked their time.
  const createdAt = new Date(workspace.createdAt).toISOString();
  return {
    id,
    space: "default",
    type: DOCUMENT_TYPE,
    title: name,
    body: "",
    data: { ...data, ...renamed(guests, (key) => GUEST + key) },
    tags: [],
    createdAt,
    updatedAt: createdAt,
  };
}

export function documentToWorkspace({
  id,
  title,
  data,
  createdAt,
}: Pick<Document, "id" | "title" | "data" | "createdAt">): SyncedWorkspace {
  const { icon, encrypted, kdf, verifier } = data;
  const ended = parseEndedSharing(data.ended);
  const rival = recordOf(data.rival);
  const listed = Object.entries(data).filter(([key]) => key.startsWith(GUEST));
  // Guests may also come as one nested object. The prefixed keys are spread last and win: a nested
  // a: 1 and a prefixed a: 4 give a: 4.
  const notes = {
    ...recordOf(data.guests),
    ...renamed(Object.fromEntries(listed), (key) => key.slice(GUEST.length)),
  };
  // Drops values such as 1.5, "3" or null, one guest at a time, so a bad one doesn't cost the
  // others.
  const guests = Object.fromEntries(
    Object.entries(notes).filter((entry): entry is [string, number] =>
      Number.isSafeInteger(entry[1]),
    ),
  );
  const shared = mergedSharing({ id, shared: parseWorkspaceSharing(data.shared), guests });
  // Unknown keys of the data are not carried over, and optional fields are left out when absent or
  // of the wrong type. A rival counts only with both its kdf and its verifier. If neither creation
  // time is usable, the result is 0, the start of 1970.
  return {
    id,
    name: title,
    icon: typeof icon === "string" ? icon : DEFAULT_ICON,
    encrypted: encrypted === true,
    createdAt: instantOf(data.createdAt) ?? instantOf(Date.parse(createdAt)) ?? 0,
    ...(isRecord(kdf) && { kdf: kdf as unknown as KdfParams }),
    ...(typeof verifier === "string" && { verifier }),
    ...(isRecord(rival.kdf) &&
      typeof rival.verifier === "string" && {
        rival: { kdf: rival.kdf as unknown as KdfParams, verifier: rival.verifier },
      }),
    ...(shared && { shared }),
    ...(ended && { ended }),
    ...(Object.keys(guests).length > 0 && { guests }),
  };
}

/** Whatever the entry says, its sharing counts as one under an earlier key of the account. */
export function withSharingOver({ shared, guests, ...entry }: SyncedWorkspace): SyncedWorkspace {
  // An existing ended record stays as it is. Otherwise guests alone are enough to create one, and
  // the guests themselves are dropped.
  if (!shared) return { ...entry, ended: entry.ended ?? (guests && endedNow()) };
  return { ...entry, shared: { ...shared, key: "unknown" }, guests: logsAmong(guests) };
}

/** Separates a workspace from those who could read it under its earlier id. */
export function withOwnId<Entry extends SyncedWorkspace>(entry: Entry, id: string): Entry {
  // Any one of the three is enough to show that others had access, even guests alone.
  const wasShared = entry.shared ?? entry.ended ?? entry.guests;
  const ended = wasShared ? endedNow(entry) : undefined;
  // The undefined values must follow the spread, or the old sharing and guests would remain under
  // the new id.
  return { ...entry, id, shared: undefined, guests: undefined, ended };
}

/** Tells only that others were there, and whose it was. Without its log, no invite can lead to it. */
function endedNow({ shared, ended }: Partial<SyncedWorkspace> = {}): EndedSharing {
  // Current sharing takes precedence over an earlier ended record. With only the earlier one, its
  // role and emails are kept but the time becomes now; with neither, the result is an owner
  // without emails.
  const { role = "owner", emails = [] } = ended ?? {};
  if (!shared) return { role, emails, endedAt: Date.now() };
  return {
    role: shared.role,
    emails: shared.ownerEmail ? [shared.ownerEmail] : [],
    endedAt: Date.now(),
  };
}

function renamed(record: DocumentData = {}, nameOf: (key: string) => string): DocumentData {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [nameOf(key), value]));
}

function parseEndedSharing(value: unknown): EndedSharing | undefined {
  if (!isRecord(value)) return undefined;
  const { role, emails, workspace, isNews } = value;
  const endedAt = instantOf(value.endedAt);
  // Role and time are required, and without them the whole record is rejected. The other fields
  // are merely filtered or left out.
  if ((role !== "owner" && role !== "member") || endedAt === undefined) return undefined;
  return {
    role,
    emails: Array.isArray(emails) ? emails.filter((email) => typeof email === "string") : [],
    ...(isSafeId(workspace) && { workspace }),
    endedAt,
    ...(isNews === true && { isNews }),
  };
}

export function parseWorkspaceSharing(value: unknown): WorkspaceSharing | undefined {
  if (!isRecord(value)) return undefined;
  const { owner, workspace, role, status, ownerEmail, inviteId, epoch, key } = value;
  // Both ids and the role are required. An unrecognised status, in contrast, becomes "active".
  if (!isSafeId(owner) || !isSafeId(workspace)) return undefined;
  if (role !== "owner" && role !== "member") return undefined;
  return {
    owner,
    workspace,
    role,
    status: status === "pending" || status === "unshared" ? status : "active",
    ...(typeof ownerEmail === "string" && { ownerEmail }),
    ...(typeof inviteId === "string" && { inviteId }),
    ...(typeof epoch === "number" && { epoch }),
    ...(typeof key === "string" && { key }),
  };
}

export function parseSeen(value: unknown): Seen | undefined {
  if (!isRecord(value)) return undefined;
  const { upTo, by } = value;
  const at = instantOf(value.at);
  // All three values must be valid, while log is optional. The cast is needed because
  // Number.isSafeInteger doesn't narrow the type.
  return Number.isSafeInteger(upTo) && typeof by === "string" && at !== undefined
    ? { upTo: upTo as number, by, at, ...(typeof value.log === "string" && { log: value.log }) }
    : undefined;
}

function instantOf(value: unknown): number | undefined {
  // NaN, for example from Date.parse on unreadable text, fails the comparison and gives undefined,
  // as does Infinity. The limit itself is still accepted, and so are times before 1970.
  return typeof value === "number" && Math.abs(value) <= MAX_DATE_MS ? value : undefined;
}
