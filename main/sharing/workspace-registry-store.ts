// The list of workspaces as a store of documents. The account's devices keep one list, and
// it travels like any other content; so the engine that syncs it finds a document for each
// workspace. What it writes here came from other devices: nothing of it is announced again.

import type {
  Document,
  DocumentChange,
  DocumentData,
  DocumentInput,
  DocumentPatch,
} from "../../shared/documents.ts";
import type { EndedSharing, WorkspaceSharing } from "../../shared/workspaces.ts";
import { recordOf } from "../../shared/json.ts";
import { isSafeId } from "../lib/files.ts";
import type { SyncedStore } from "../sync/engine/types.ts";
import type {
  KdfParams,
  Seen,
  SyncedWorkspace,
  WorkspaceRegistryBacking,
} from "./workspace-partitions.ts";

const DOCUMENT_TYPE = "workspace";
/** Begins a guest's field. Each has its own, since two devices may note people at once. */
const GUEST = "guest ";
const DEFAULT_ICON = "📁";
/** The furthest instant a date can hold. */
const MAX_DATE_MS = 8.64e15;

export class WorkspaceRegistryStore implements SyncedStore {
  readonly #backing: WorkspaceRegistryBacking;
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
    const now = new Date().toISOString();
    return this.#apply(documentToWorkspace({ id, title, data, createdAt: now }));
  }

  update(id: string, { title, data }: DocumentPatch): Document {
    const current = this.get(id);
    if (!current) throw new Error(`unknown workspace ${id}`);
    return this.#apply(
      documentToWorkspace({
        ...current,
        title: title ?? current.title,
        data: data ?? current.data,
      }),
    );
  }

  delete(id: string): boolean {
    const isListed = this.#backing.get(id) !== undefined;
    this.#backing.removeRemote(id);
    this.#onRemoteApplied(id);
    return isListed;
  }

  deleteAs(id: string, last: Pick<Document, "title" | "data">): void {
    const current = this.get(id);
    this.#backing.removeRemote(id, current && documentToWorkspace({ ...current, ...last }));
    this.#onRemoteApplied(id);
  }

  /** Each entry is written whole, and none depends on another. */
  transaction<T>(work: () => T): T {
    return work();
  }

  hasDataOutside(): boolean {
    return true;
  }

  /** The list itself says when it was lost and made anew. */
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
    // Ids become folders. One that could lead elsewhere is left out of the list.
    if (isSafeId(workspace.id)) {
      this.#backing.applyRemote(workspace);
      this.#onRemoteApplied(workspace.id);
    }
    return workspaceToDocument(workspace);
  }
}

function workspaceToDocument(workspace: SyncedWorkspace): Document {
  const { id, name, guests, ...data } = workspace;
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
  const shared = parseWorkspaceSharing(data.shared);
  const ended = parseEndedSharing(data.ended);
  const rival = recordOf(data.rival);
  const listed = Object.entries(data).filter(([key]) => key.startsWith(GUEST));
  const guests = {
    ...recordOf(data.guests),
    ...renamed(Object.fromEntries(listed), (key) => key.slice(GUEST.length)),
  };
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
    ...(Object.keys(guests).length > 0 && { guests: guests as Record<string, number> }),
  };
}

function renamed(record: DocumentData = {}, nameOf: (key: string) => string): DocumentData {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [nameOf(key), value]));
}

function parseEndedSharing(value: unknown): EndedSharing | undefined {
  if (!isRecord(value)) return undefined;
  const { role, emails, workspace, isNews } = value;
  const endedAt = instantOf(value.endedAt);
  if ((role !== "owner" && role !== "member") || endedAt === undefined) return undefined;
  return {
    role,
    emails: Array.isArray(emails) ? emails.filter((email) => typeof email === "string") : [],
    ...(isSafeId(workspace) && { workspace }),
    endedAt,
    ...(isNews === true && { isNews }),
  };
}

/** Another device's word on where a workspace syncs; undefined unless it is whole. */
export function parseWorkspaceSharing(value: unknown): WorkspaceSharing | undefined {
  if (!isRecord(value)) return undefined;
  const { owner, workspace, role, status, ownerEmail, inviteId, into, rejoined, epoch } = value;
  if (!isSafeId(owner) || !isSafeId(workspace)) return undefined;
  if (role !== "owner" && role !== "member") return undefined;
  return {
    owner,
    workspace,
    role,
    status: status === "pending" || status === "unshared" ? status : "active",
    ...(typeof ownerEmail === "string" && { ownerEmail }),
    ...(typeof inviteId === "string" && { inviteId }),
    ...(isSafeId(into) && { into }),
    ...(rejoined === true && { rejoined }),
    ...(typeof epoch === "number" && { epoch }),
  };
}

export function parseSeen(value: unknown): Seen | undefined {
  if (!isRecord(value)) return undefined;
  const { upTo, by } = value;
  const at = instantOf(value.at);
  return Number.isSafeInteger(upTo) && typeof by === "string" && at !== undefined
    ? { upTo: upTo as number, by, at }
    : undefined;
}

function instantOf(value: unknown): number | undefined {
  return typeof value === "number" && Math.abs(value) <= MAX_DATE_MS ? value : undefined;
}

function isRecord(value: unknown): value is DocumentData {
  return typeof value === "object" && value !== null;
}
