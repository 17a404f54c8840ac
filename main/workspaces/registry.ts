// The list of an account's workspaces on this device, in one small file. It also contains the salts,
// without which no password opens anything. So at every moment there is a readable copy on the disk.
// Each operation reads the file again.

import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { parseJson, recordOf } from "../../shared/json.ts";
import type { EndedSharing, PublicWorkspace, WorkspaceSharing } from "../../shared/workspaces.ts";
import { dropKeptSnapshots } from "../account/kept-snapshots.ts";
import { newEnd } from "../sharing/guest-list.ts";
import type {
  KdfParams,
  Seen,
  SyncedWorkspace,
  WorkspaceChange,
  WorkspaceRegistryBacking,
} from "../sharing/workspace-partitions.ts";
import { withOwnId } from "../sharing/workspace-registry-store.ts";
import { errorText } from "../lib/errors.ts";
import { isSafeId, readIfThere, setAside, writeFileAtomic } from "../lib/files.ts";
import { deleteDatabase, openDatabase } from "../store/sqlite.ts";
import { adoptFlatFiles, REGISTRY_FILE } from "./migrations.ts";
import type { FilesOwner } from "../account/types.ts";
import { finishRekeying, lockOfFiles, noteLock } from "./workspace-files.ts";
import { sameLock, type WorkspaceLock } from "./workspace-lock.ts";

export interface WorkspaceRegistry {
  version: number;
  activeId: string;
  workspaces: WorkspaceMeta[];
  /** The list was lost and created again, so workspaces may be missing that nobody has deleted. */
  rebuilt?: true;
  /** Deleted workspaces whose files still have to be deleted. */
  deleted?: string[];
  /**
   * All workspaces that were deleted on this device. Others may be missing only because an older
   * list was restored from a backup.
   */
  removed?: string[];
  /** Erased accounts to which these workspaces belonged before. */
  earlierAccounts?: string[];
  /** What other devices have done to workspaces, until the user has read it. */
  news?: string[];
}

export interface WorkspaceMeta extends SyncedWorkspace {
  kdf?: KdfParams;
  // These don't sync.
  rememberOnDevice?: boolean;
  /** It came from another device or person, and has no files here yet. */
  pendingSetup?: true;
  /** Another device has deleted it. It stays if it contains something that is nowhere else. */
  removedElsewhere?: true;
}

export const PENDING_FOLDER = "pending";
const OWNER_FILE = "owner.txt";
/** Stands before an address that only a link has brought. */
const UNPROVEN = "?";
const ACCOUNT_FILE = "account.txt";
export const REGISTRY_SYNC_DB = "registry-sync.db";
const DEFAULT_WORKSPACE_ID = "default";
const DEFAULT_ICON = "\u{1F5C2}\uFE0F";

/** Whose the files of an account are, as far as the note beside them says. Undefined if there are none. */
export function ownerOf(accountRoot: string): FilesOwner | undefined {
  if (!existsSync(accountRoot)) return undefined;
  const text = readIfThere(join(accountRoot, OWNER_FILE))?.toString("utf8") ?? "";
  if (text.startsWith(UNPROVEN)) return { label: text.slice(1), confirmed: undefined };
  return text ? { confirmed: text } : {};
}

export class WorkspaceManager {
  readonly #root: string;
  readonly #file: string;
  readonly #listeners = new Set<(change: WorkspaceChange) => void>();

  constructor(accountRoot: string) {
    this.#root = accountRoot;
    this.#file = join(accountRoot, REGISTRY_FILE);
    adoptFlatFiles(accountRoot, () => this.#write(this.#rebuild()));
    const { workspaces, deleted = [] } = this.#read();
    for (const id of deleted) guarded(id, () => this.deleteFiles(id));
    for (const { id } of workspaces) guarded(id, () => this.finishPasswordChange(id));
  }

  rootDir(): string {
    return this.#root;
  }

  dirFor(id: string): string {
    return join(this.#root, "workspaces", id);
  }

  list(): PublicWorkspace[] {
    return this.#read().workspaces.map(toPublic);
  }

  getActiveId(): string {
    return this.#read().activeId;
  }

  getActive(): WorkspaceMeta {
    const { activeId, workspaces } = this.#read();
    return workspaces.find((meta) => meta.id === activeId) ?? workspaces[0]!;
  }

  entries(): WorkspaceMeta[] {
    return this.#read().workspaces;
  }

  get(id: string): WorkspaceMeta | undefined {
    return this.#read().workspaces.find((meta) => meta.id === id);
  }

  setActive(id: string): void {
    const registry = this.#read();
    requireMeta(registry, id);
    registry.activeId = id;
    this.#write(registry);
  }

  removedElsewhere(): WorkspaceMeta[] {
    return this.#read().workspaces.filter((meta) => meta.removedElsewhere);
  }

  news(): readonly string[] {
    return this.#read().news ?? [];
  }

  tell(text: string): void {
    const registry = this.#read();
    addNews(registry, text);
    this.#write(registry);
  }

  newsRead(text: string): void {
    const registry = this.#read();
    dropNews(registry, text);
    this.#write(registry);
  }

  /** Keeps a workspace that another device has deleted. The other devices get it back. */
  keep(id: string): void {
    this.#change(id, (meta) => delete meta.removedElsewhere);
  }

  /** Like `remove`, but for a workspace that another device has deleted. */
  removeDeletedElsewhere(id: string): void {
    const registry = this.#read();
    dropNews(registry, newsOfFirstPassword(requireMeta(registry, id).name));
    registry.workspaces = registry.workspaces.filter((meta) => meta.id !== id);
    registry.deleted = [...(registry.deleted ?? []), id];
    this.#write(registry);
  }

  create(input: { name?: string; icon?: string; lock?: WorkspaceLock }): PublicWorkspace {
    const meta: WorkspaceMeta = {
      id: randomUUID(),
      name: input.name?.trim() || "Workspace",
      icon: input.icon || DEFAULT_ICON,
      encrypted: false,
      createdAt: Date.now(),
      ...(input.lock && { encrypted: true, ...input.lock }),
    };
    this.#append(meta);
    return toPublic(meta);
  }

  rename(id: string, name: string): void {
    this.#change(id, (meta) => (meta.name = name.trim() || meta.name));
  }

  setIcon(id: string, icon: string): void {
    this.#change(id, (meta) => (meta.icon = icon || meta.icon));
  }

  /** Call `deleteFiles` when nobody uses the files any more. Otherwise the next start does. */
  remove(id: string, seen?: Seen): void {
    this.assertRemovable(id);
    this.#drop(this.#read(), id, seen);
  }

  assertRemovable(id: string): void {
    const registry = this.#read();
    const others = registry.workspaces.filter((meta) => meta.id !== id && !meta.removedElsewhere);
    if (others.length === 0) throw new Error("cannot delete the last workspace");
    if (registry.activeId === id) {
      throw new Error("switch away before deleting the active workspace");
    }
    requireMeta(registry, id);
  }

  /** Call this before opening the databases. */
  prepareFolder(id: string): string {
    mkdirSync(this.dirFor(id), { recursive: true });
    this.finishPasswordChange(id);
    return this.dirFor(id);
  }

  /** After this, the other devices send the workspace as if it had never been here. */
  setFilesAside(id: string): void {
    setAside(this.dirFor(id));
    deleteDatabase(this.#pendingFile(id));
    dropKeptSnapshots(this.#pendingFile(id));
    this.#change(id, (meta) => (meta.pendingSetup = true));
  }

  /** Moves all content to new workspaces. Nothing else stays, since the list of another key comes now. */
  setApart(): void {
    const before = this.entries();
    const moved = before.flatMap((meta) => this.#moved(meta) ?? []);
    const { removed: _, ...registry } = this.#read();
    const kept = registry.workspaces.filter(({ id }) => moved.includes(id));
    const workspaces = kept.length > 0 ? kept : defaultRegistry().workspaces;
    const active = workspaces.find(({ id }) => id === registry.activeId) ?? workspaces[0]!;
    const ids = before.map(({ id }) => id);
    const deleted = [...(registry.deleted ?? []), ...ids];
    this.#write({ ...registry, workspaces, activeId: active.id, deleted });
    for (const id of ids) this.deleteFiles(id);
  }

  /** Returns the new id, or nothing if the workspace has no content. */
  #moved(meta: WorkspaceMeta): string | undefined {
    const { id } = meta;
    const folder = join(this.#root, PENDING_FOLDER);
    // It isn't made here, since it is also the sign that workspaces were opened (`wasOpenHere`).
    const names = existsSync(folder) ? readdirSync(folder) : [];
    const waiting = names.filter((name) => name.startsWith(`${id}.db`));
    const hasContent =
      hasRows(this.dirFor(id), "documents.db", "documents") ||
      hasRows(this.dirFor(id), "tasks.db", "tasks");
    if (!waiting.length && !hasContent) return undefined;
    const name = meta.name.replace(/( \(before\))?$/, " (before)");
    const apart = withOwnId({ ...meta, name }, randomUUID());
    // This comes first. After a crash, nobody would find files that aren't in the list.
    this.#append(apart);
    if (existsSync(this.dirFor(id))) {
      rmdirSync(this.dirFor(apart.id));
      renameSync(this.dirFor(id), this.dirFor(apart.id));
    }
    // What came while it was locked goes along, since others can read what now has the old id.
    for (const name of waiting) {
      renameSync(join(folder, name), join(folder, name.replace(id, apart.id)));
    }
    if (this.getActiveId() === id) this.setActive(apart.id);
    this.tell(
      `This computer now has the workspaces of your other computer or your backup. What was in “${meta.name}” here stays private, in “${apart.name}”.`,
    );
    return apart.id;
  }

  deleteFiles(id: string): void {
    rmSync(this.dirFor(id), { recursive: true, force: true });
    deleteDatabase(this.#pendingFile(id));
    dropKeptSnapshots(this.#pendingFile(id));
    const { deleted, ...registry } = this.#read();
    const others = deleted?.filter((other) => other !== id);
    if (others?.length === deleted?.length) return;
    this.#write({ ...registry, ...(others?.length && { deleted: others }) });
  }

  /** For changes that arrive while the workspace is locked. */
  pendingDb(id: string): string {
    const file = this.#pendingFile(id);
    mkdirSync(dirname(file), { recursive: true });
    return file;
  }

  /** The lock of the files here. On the list there may be a newer one from another device. */
  fileLock(id: string): WorkspaceLock | null {
    const lock = lockOfFiles(this.dirFor(id));
    return lock === undefined ? lockOf(this.get(id)) : lock;
  }

  /** Call this when the files have the lock. */
  setLock(id: string, lock: WorkspaceLock | null): void {
    const registry = this.#read();
    const meta = requireMeta(registry, id);
    const message = newsOfFirstPassword(meta.name);
    if (registry.news?.includes(message)) this.newsRead(message);
    if (sameLock(lock, lockOf(meta))) return;
    this.#change(id, (meta) => {
      delete meta.kdf;
      delete meta.verifier;
      delete meta.rival;
      delete meta.rememberOnDevice;
      Object.assign(meta, { encrypted: lock !== null }, lock);
    });
  }

  setShared(id: string, shared?: WorkspaceSharing, ended?: EndedSharing): void {
    this.#change(id, (meta) => {
      delete meta.shared;
      delete meta.ended;
      Object.assign(meta, { ...(shared && { shared }), ...(ended && { ended }) });
    });
  }

  noteGuest(id: string, key: string, at: number): void {
    this.#change(id, (meta) => (meta.guests = { ...meta.guests, [key]: at }));
  }

  /**
   * If an account was erased on the server, the same person gets a new one with another id. With the old one, its
   * sharing has ended.
   */
  followAccount(accountId: string): void {
    const file = join(this.#root, ACCOUNT_FILE);
    const noted = readIfThere(file)?.toString("utf8");
    if (noted === accountId) return;
    // Earlier versions named the folder by the account.
    const before = noted ?? (existsSync(join(this.#root, "workspaces")) && basename(this.#root));
    if (before && before !== accountId) this.#leaveAccount(before);
    writeFileAtomic(file, accountId);
  }

  #leaveAccount(accountId: string): void {
    const registry = this.#read();
    registry.earlierAccounts = [...new Set([...(registry.earlierAccounts ?? []), accountId])];
    for (const meta of registry.workspaces) {
      if (meta.shared?.role !== "owner" || meta.shared.status !== "active") continue;
      meta.shared.status = "unshared";
      meta.guests = { ...meta.guests, [newEnd()]: Date.now() };
      // The server has forgotten with whom it was shared.
      meta.ended = { role: "owner", emails: [], endedAt: Date.now(), isNews: true };
    }
    this.#write(registry);
  }

  earlierAccounts(): string[] {
    return this.#read().earlierAccounts ?? [];
  }

  /** Notes beside the files whose they are, for when the keychain is locked. */
  noteOwner(email: string, isConfirmed: boolean): void {
    if (!isConfirmed && ownerOf(this.#root)?.confirmed) return;
    writeFileAtomic(join(this.#root, OWNER_FILE), (isConfirmed ? "" : UNPROVEN) + email);
  }

  addJoined(workspace: SyncedWorkspace): void {
    if (!isSafeId(workspace.id)) throw new Error("This workspace has an id that cannot be used.");
    if (!this.get(workspace.id)) this.#append({ ...toSynced(workspace), pendingSetup: true });
  }

  /**
   * Removes a joined workspace if the owner never let this account in. Returns false if it has
   * content or is open.
   */
  removeJoined(id: string): boolean {
    const registry = this.#read();
    if (!registry.workspaces.some((meta) => meta.id === id)) return true;
    const isInUse = registry.activeId === id || registry.workspaces.length <= 1;
    if (isInUse || existsSync(join(this.dirFor(id), "documents.db"))) return false;
    this.#drop(registry, id);
    this.deleteFiles(id);
    return true;
  }

  markMaterialized(id: string): void {
    if (this.get(id)?.pendingSetup) this.#change(id, (meta) => delete meta.pendingSetup);
  }

  syncBacking(): WorkspaceRegistryBacking {
    const present = () => this.#read().workspaces.filter((meta) => !meta.removedElsewhere);
    return {
      wasRemoved: (id) => this.#read().removed?.includes(id) === true,
      isRebuilt: () => this.#read().rebuilt === true,
      markComplete: () => {
        const { rebuilt, ...registry } = this.#read();
        if (rebuilt) this.#write(registry);
      },
      list: () => present().map(toSynced),
      get: (id) =>
        present()
          .map(toSynced)
          .find((workspace) => workspace.id === id),
      entryOf: (id) => this.get(id),
      applyRemote: (workspace) => this.#applyRemote(workspace),
      removeRemote: (id, last) => this.#removeRemote(id, last),
      onLocalChange: (listener) => {
        this.#listeners.add(listener);
        return () => void this.#listeners.delete(listener);
      },
      setShared: (id, shared, ended) => this.setShared(id, shared, ended),
      noteGuest: (id, key, at) => this.noteGuest(id, key, at),
      addWorkspace: (workspace) => this.addJoined(workspace),
      removeJoined: (id) => this.removeJoined(id),
      setApart: () => this.setApart(),
    };
  }

  #pendingFile(id: string): string {
    return join(this.#root, PENDING_FOLDER, `${id}.db`);
  }

  #applyRemote(workspace: SyncedWorkspace): void {
    if (!isSafeId(workspace.id)) return;
    this.#finishDeletion(workspace.id);
    const registry = this.#read();
    const incoming = toSynced(workspace);
    const meta = registry.workspaces.find((known) => known.id === workspace.id);
    if (meta) {
      this.#takeOver(registry, meta, incoming);
      delete meta.removedElsewhere;
    } else {
      const hasFiles = existsSync(join(this.dirFor(workspace.id), "documents.db"));
      registry.workspaces.push({
        ...incoming,
        ...(!hasFiles && { pendingSetup: true }),
      });
      if (registry.removed?.includes(workspace.id)) {
        addNews(registry, `“${workspace.name}” is back: another of your devices still needed it.`);
      }
      forgetRemoval(registry, workspace.id);
    }
    this.#write(registry);
  }

  #removeRemote(id: string, last?: SyncedWorkspace): void {
    const registry = this.#read();
    const meta = registry.workspaces.find((known) => known.id === id);
    if (!meta) return;
    // How it is shared stays, so that this device can still look for changes there.
    const { shared, ended } = meta;
    if (last) this.#takeOver(registry, meta, toSynced({ ...last, shared, ended }));
    meta.removedElsewhere = true;
    this.#write(registry);
  }

  #takeOver(registry: WorkspaceRegistry, meta: WorkspaceMeta, incoming: SyncedWorkspace): void {
    const aboutPasswords = newsOfPasswords(meta, incoming, lockOfFiles(this.dirFor(meta.id)));
    if (aboutPasswords) addNews(registry, aboutPasswords);
    if (!incoming.encrypted) dropNews(registry, newsOfFirstPassword(meta.name));
    if (!incoming.rival) delete meta.rival;
    if (!incoming.shared) delete meta.shared;
    if (!incoming.ended) delete meta.ended;
    if (!incoming.guests) delete meta.guests;
    Object.assign(meta, incoming);
  }

  /** Deletes old files now. After the workspace has come back, new ones would be deleted. */
  #finishDeletion(id: string): void {
    if (this.#read().deleted?.includes(id)) this.deleteFiles(id);
  }

  #append(meta: WorkspaceMeta): void {
    this.#finishDeletion(meta.id);
    mkdirSync(this.dirFor(meta.id), { recursive: true });
    const registry = this.#read();
    registry.workspaces.push(meta);
    forgetRemoval(registry, meta.id);
    this.#write(registry);
    this.#announce({ id: meta.id, kind: "create" });
  }

  #drop(registry: WorkspaceRegistry, id: string, seen?: Seen): void {
    const meta = registry.workspaces.find((known) => known.id === id);
    registry.workspaces = registry.workspaces.filter((meta) => meta.id !== id);
    registry.deleted = [...(registry.deleted ?? []), id];
    registry.removed = [...(registry.removed ?? []), id];
    this.#write(registry);
    const last = meta && seen && { ...toSynced(meta), seen };
    this.#announce({ id, kind: "delete", ...(last && { last }) });
  }

  #change(id: string, change: (meta: WorkspaceMeta) => void): void {
    const registry = this.#read();
    change(requireMeta(registry, id));
    this.#write(registry);
    this.#announce({ id, kind: "update" });
  }

  #announce(change: WorkspaceChange): void {
    for (const listener of [...this.#listeners]) {
      guarded(change.id, () => listener(change));
    }
  }

  /** Completes an interrupted change of password, and stores the lock beside the files. */
  finishPasswordChange(id: string): void {
    const folder = this.dirFor(id);
    if (!existsSync(folder)) return;
    finishRekeying(folder, (lock) => this.setLock(id, lock));
    const lock = this.fileLock(id);
    if (lock) noteLock(folder, lock);
  }

  #read(): WorkspaceRegistry {
    const files = ["", ".bak", ".tmp"].map((suffix) => this.#file + suffix);
    for (const file of files) {
      const registry = parseRegistry(readIfThere(file));
      if (registry) return registry;
    }
    const found = files.filter((file) => existsSync(file));
    if (found.length === 0) return defaultRegistry();
    for (const file of found) setAside(file);
    const registry = this.#rebuild();
    this.#write(registry);
    return registry;
  }

  /** Lists the workspaces that have a folder. Their names are lost. */
  #rebuild(): WorkspaceRegistry {
    const fallback = defaultRegistry();
    const folders = join(this.#root, "workspaces");
    const ids = existsSync(folders) ? readdirSync(folders).filter(isSafeId) : [];
    const workspaces = ids
      .filter((id) => existsSync(join(this.dirFor(id), "documents.db")))
      .map((id): WorkspaceMeta => {
        const lock = lockOfFiles(this.dirFor(id));
        const known = fallback.workspaces.find((meta) => meta.id === id);
        const named = known ?? { id, name: "Workspace", icon: DEFAULT_ICON, createdAt: Date.now() };
        return { ...named, encrypted: lock !== null, ...lock };
      });
    const activeId = workspaces.some((meta) => meta.id === fallback.activeId)
      ? fallback.activeId
      : (workspaces[0]?.id ?? fallback.activeId);
    return {
      version: fallback.version,
      activeId,
      workspaces: workspaces.length > 0 ? workspaces : fallback.workspaces,
      ...(existsSync(join(this.#root, REGISTRY_SYNC_DB)) && { rebuilt: true }),
    };
  }

  #write(registry: WorkspaceRegistry): void {
    // The backup is a copy, so the list itself is never missing. A damaged list must not replace it.
    const current = readIfThere(this.#file);
    if (parseRegistry(current)) writeFileAtomic(`${this.#file}.bak`, current!);
    else if (current) setAside(this.#file);
    writeFileAtomic(this.#file, JSON.stringify(registry, null, 2));
  }
}

/** Whether the table has anything. With a password that can't be read here, it counts as filled. */
function hasRows(folder: string, file: string, table: string): boolean {
  if (!existsSync(join(folder, file))) return false;
  try {
    const database = openDatabase(join(folder, file));
    const isFilled = database.get(`SELECT 1 FROM ${table}`) !== undefined;
    database.close();
    return isFilled;
  } catch {
    return true;
  }
}

function addNews(registry: WorkspaceRegistry, text: string): void {
  registry.news = [...(registry.news ?? []).filter((told) => told !== text), text];
}

function dropNews(registry: WorkspaceRegistry, text: string): void {
  registry.news = registry.news?.filter((told) => told !== text);
}

/** For the user, if two devices have set different passwords while they were offline. */
function newsOfPasswords(
  known: SyncedWorkspace,
  incoming: SyncedWorkspace,
  files: WorkspaceLock | null | undefined,
): string | undefined {
  const { name, rival } = incoming;
  const [before, now] = [lockOf(known), lockOf(incoming)];
  // A new computer has no files yet, so its user doesn't know the workspace without a password.
  if (!before && now && files === null) return newsOfFirstPassword(name);
  if (!before || !now || !rival || sameLock(rival, known.rival ?? null)) return undefined;
  const both = `“${name}” was given different passwords on two of your devices.`;
  if (sameLock(before, now)) {
    return `${both} The one that was set here counts. To use it there too, choose “Change password…” there and enter it as the new one.`;
  }
  if (!sameLock(before, rival)) return undefined;
  return `${both} The one that was set on the other device counts, and this computer still opens with its own. To use the other one here too, choose “Change password…” and enter it as the new one.`;
}

function newsOfFirstPassword(name: string): string {
  return `“${name}” was given a password on another of your devices. You need that password on this computer too. Until you have entered it here once, its files on this computer are not encrypted.`;
}

function forgetRemoval(registry: WorkspaceRegistry, id: string): void {
  registry.removed = registry.removed?.filter((other) => other !== id);
}

/** A failure in one workspace must not affect the others. */
function guarded(id: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[account] workspace ${id}: ${errorText(error)}`);
  }
}

/** The lock on the list, which all devices have. The files here may still have an earlier one. */
export function lockOf(meta: SyncedWorkspace | undefined): WorkspaceLock | null {
  const { encrypted, kdf, verifier } = meta ?? {};
  return encrypted && kdf && verifier ? { kdf, verifier } : null;
}

function toPublic(meta: WorkspaceMeta): PublicWorkspace {
  const { id, name, icon, encrypted, createdAt, shared, ended } = meta;
  return {
    id,
    name,
    icon,
    encrypted,
    createdAt,
    rememberOnDevice: meta.rememberOnDevice === true,
    pendingSetup: meta.pendingSetup === true,
    ...(shared && { shared: publicSharing(shared) }),
    ...(ended && { ended }),
  };
}

function publicSharing({ role, status, owner, ownerEmail }: WorkspaceSharing) {
  return { role, status, owner, ...(ownerEmail && { ownerEmail }) };
}

function toSynced(meta: SyncedWorkspace): SyncedWorkspace {
  const { id, name, icon, encrypted, createdAt, kdf, verifier, rival, shared, ended } = meta;
  const { guests } = meta;
  return {
    id,
    name,
    icon,
    encrypted,
    createdAt,
    ...(kdf && { kdf }),
    ...(verifier && { verifier }),
    ...(rival && { rival }),
    ...(shared && { shared }),
    ...(ended && { ended }),
    ...(guests && { guests }),
  };
}

function defaultRegistry(): WorkspaceRegistry {
  const family = { id: DEFAULT_WORKSPACE_ID, name: "Family", icon: "\u{1F3E0}" };
  return {
    version: 1,
    activeId: DEFAULT_WORKSPACE_ID,
    workspaces: [{ ...family, encrypted: false, createdAt: Date.now() }],
  };
}

function requireMeta(registry: WorkspaceRegistry, id: string): WorkspaceMeta {
  const meta = registry.workspaces.find((known) => known.id === id);
  if (!meta) throw new Error(`unknown workspace: ${id}`);
  return meta;
}

function parseRegistry(bytes: Buffer | undefined): WorkspaceRegistry | undefined {
  const registry = recordOf(parseJson(bytes?.toString("utf8") ?? ""));
  const { workspaces } = registry;
  const isList = Array.isArray(workspaces) && workspaces.length > 0;
  return isList ? (registry as unknown as WorkspaceRegistry) : undefined;
}
