// Copies of the whole account: backup files of the user, and copies from other devices. All checks
// come before the first write and before a key is made, because neither can be undone.

import { randomUUID } from "node:crypto";
import { recordOf, textOf } from "../../shared/json.ts";
import { isWorkspaceShared } from "../../shared/workspaces.ts";
import { fromBase64, fromHex, toHex } from "../crypto/encodings.ts";
import { generateVaultKey } from "../crypto/keys.ts";
import { settledWithin } from "../lib/async.ts";
import { hadOthers } from "../sharing/guest-list.ts";
import type { SyncedWorkspace } from "../sharing/workspace-partitions.ts";
import { withOwnId, withSharingOver } from "../sharing/workspace-registry-store.ts";
import {
  protectSnapshot,
  readSnapshotPayload,
  SnapshotError,
  snapshotProtectionOf,
  type SnapshotProtection,
} from "../sync/copies/snapshot-file.ts";
import { PARTITION } from "../sync/engine/routing.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import { readSaved } from "../sync/merging/crdt-reading.ts";
import {
  checkDocuments,
  snapshotContent,
  withNewIds,
  type AccountSnapshotPayload,
  type SnapshotContent,
} from "./account-snapshot.ts";
import { fillGaps, gapsIn, type BackupGap } from "./backup-gaps.ts";
import { installWorkspaceSnapshot, type SnapshotToInstall } from "./kept-snapshots.ts";
import type { Account } from "./account.ts";
import { replaceKey } from "./context.ts";
import type { RunningEngine } from "./engines.ts";
import {
  askBeforeReadable,
  askBeforeRestoring,
  askBeforeTakingKey,
  askBeforeTakingOver,
  isOtherAddress,
} from "./key-change.ts";
import { backfillSharingKey, publishedKeyOf, withdrawKeyRequest } from "./vault.ts";

const NOT_READY_TO_EXPORT = "Sign in and set up the vault before exporting";
const NOT_READY_TO_IMPORT = "Sign in and set up the vault before importing";
const LIST_NOT_READ =
  "Your list of workspaces could not be read from the server, so nothing was restored. Try again in a moment.";
/** How long an export waits for the latest changes. After that it contains what is here. */
const CATCH_UP_LIMIT_MS = 20_000;

/** The sender may have been offline, so changes that it hasn't read are still read here. */
const FROM_A_DEVICE = { keepGap: true };

export interface InstalledCopy {
  docs: number;
  /** The position in the open workspace's log, or 0 if the copy doesn't contain this workspace. */
  upToSeq: number;
  filled: string[];
}

export interface RestoredBackup extends InstalledCopy {
  /** Titles of documents that are in the file but were deleted or emptied in the account since. */
  missing?: string[];
}

interface InstallSnapshotOptions extends Pick<SnapshotToInstall, "isFile" | "keepGap"> {
  /** Which workspaces may be written to. By default, all of them. */
  fill?: (workspaceId: string) => boolean;
  /** Adds an entry of the copy's list of workspaces to the account's. By default, none is added. */
  applyEntry?: (entry: SyncedWorkspace) => void;
  /** The workspace for a copy that contains only one. */
  into?: string;
  /** Throws if the user has signed out since the work began. */
  checkSession?: () => void;
}

export class Snapshots {
  readonly #account: Account;
  readonly #startEngines: () => void;
  /** The new ids of workspaces that came back here, for another look at the same file. */
  readonly #broughtBack = new Map<string, string>();

  constructor(account: Account, startEngines: () => void) {
    this.#account = account;
    this.#startEngines = startEngines;
  }

  /** No passphrase: only the account's key opens the file. An empty one: anybody can open it. */
  async exportSyncSnapshot(passphrase?: string): Promise<Uint8Array> {
    const { engines, session } = this.#account;
    if (!session?.vaultKeyHex || !engines.open) throw new Error(NOT_READY_TO_EXPORT);
    const checkSession = this.#account.sessionCheck();
    await this.catchUp();
    checkSession();
    this.#requireRead();
    const protection = protectionFor(passphrase);
    const payload = this.accountSnapshotPayload({ readable: passphrase === "" });
    payload.keyName = publishedKeyOf(session.vaultKeyHex);
    // The vault key also opens what is shared. Without it in the backup, a user who has lost every
    // device would lose access to that. It is never part of a file that anybody can read.
    if (protection.kind === "passphrase") {
      payload.vaultKey = session.vaultKeyHex;
      payload.keySince = session.keySince;
    }
    return protectSnapshot(payload, protection, fromHex(session.vaultKeyHex));
  }

  /**
   * Throws if a workspace can't be read here, unless `carried` is given. Then the content of that
   * workspace comes from there, or is left out.
   */
  accountSnapshotPayload({
    readable = false,
    carried,
    include = () => true,
  }: {
    readable?: boolean;
    carried?: Map<string, SnapshotPayload>;
    include?: (running: RunningEngine) => boolean;
  } = {}): AccountSnapshotPayload {
    const { engines, session, binding, now } = this.#account;
    if (!session || !engines.open || !binding) throw new Error(NOT_READY_TO_EXPORT);
    const missing = this.unreadableWorkspaces();
    if (missing.length > 0 && !carried) {
      const message = "Unlock every password-protected workspace before exporting.";
      throw new SnapshotError("locked", message, missing);
    }
    const { accountId } = session;
    const running = [...engines.background, [binding.workspaceId, engines.open] as const];
    return {
      v: 2,
      accountId,
      email: session.email,
      createdAt: new Date(now()).toISOString(),
      registry: this.#account.registry()?.list() ?? [],
      ...(!readable && { list: engines.list() }),
      workspaces: [
        ...running
          .filter(([, workspace]) => include(workspace))
          .map(([partition, { engine }]) => {
            return { partition, body: engine.snapshotPayload(accountId, readable) };
          }),
        ...missing.flatMap((partition) => {
          const body = carried?.get(partition);
          return body ? { partition, body } : [];
        }),
      ],
    };
  }

  /** Workspaces that are locked or were never opened here. */
  unreadableWorkspaces(): string[] {
    const { engines, plans } = this.#account;
    const ids = (this.#account.registry()?.list() ?? []).map(({ id }) => id);
    return ids.filter((id) => !engines.of(id) && !plans.of(id).isWaiting);
  }

  /** Reads the latest changes, even for workspaces that were never opened on this device. */
  async catchUp(): Promise<void> {
    await settledWithin(this.#account.rounds.syncAll(), CATCH_UP_LIMIT_MS);
  }

  /** Restores documents of a backup file that were deleted or emptied since. */
  async bringBack(bytes: Uint8Array, passphrase?: string): Promise<number> {
    let count = 0;
    const checkSession = this.#account.sessionCheck();
    const content = await this.#withIdsHere(this.#read(bytes, passphrase));
    const found = await this.#gapsIn(content);
    checkSession();
    for (const { running, gaps } of found) {
      fillGaps(running, gaps);
      count += gaps.length;
    }
    await this.#account.rounds.syncAll();
    return count;
  }

  async #gapsIn({ workspaces, single }: SnapshotContent) {
    const { engines, binding } = this.#account;
    const bodies = single ? [{ partition: binding!.workspaceId, body: single }] : workspaces;
    const found: { running: RunningEngine; gaps: BackupGap[] }[] = [];
    for (const { partition, body } of bodies) {
      const running = engines.of(partition);
      if (running) found.push({ running, gaps: await gapsIn(body, running.store) });
    }
    return found;
  }

  #read(bytes: Uint8Array, passphrase?: string): SnapshotContent {
    const { vaultKeyHex, accountId } = this.#account.requireSession();
    const vaultKey = vaultKeyHex ? fromHex(vaultKeyHex) : undefined;
    const payload = readSnapshotPayload(bytes, { vaultKey, passphrase });
    const writtenBy = textOf(recordOf(payload).accountId);
    const content = snapshotContent(payload, writtenBy);
    const protection = snapshotProtectionOf(bytes);
    const isReadable = protection === "plaintext";
    // Anybody can choose a passphrase and name this account. Only its own computers know its key.
    const isOfOtherKey =
      protection === "passphrase" &&
      (!content.vaultKey || content.vaultKey !== (vaultKeyHex ?? content.vaultKey));
    const isOfOther = writtenBy !== accountId || isOfOtherKey;
    if (!isReadable && !isOfOther) return content;
    // Under another key, the same id means another workspace. The server could name another account.
    const isOfOtherList =
      isOfOtherKey || !vaultKeyHex || content.keyName !== publishedKeyOf(vaultKeyHex);
    // Anybody may have written a readable file. So it only brings documents that the user sees, and
    // never keys, people, or programs that run. Keys and people of another account mean nothing here.
    for (const body of bodiesOf(content)) {
      body.isReadable = isReadable || isOfOtherKey;
      if (isOfOther) body.upToSeq = 0;
      if (!body.sharing) continue;
      // These entries don't say where a document belongs, but that it has private words in it.
      const docCols = body.sharing.docCols.filter(({ collectionId }) => collectionId === PARTITION);
      Object.assign(body.sharing, { registry: [], docKeys: [], docCols });
    }
    const { vaultKey: _, list: _list, registry, ...documents } = content;
    return { ...documents, isOfOther, isOfOtherList, registry: registry.map(withSharingOver) };
  }

  /** Installs a backup file. A device without the account's key gets a new one for it. */
  async restoreFromBackup(bytes: Uint8Array, passphrase?: string): Promise<RestoredBackup> {
    const account = this.#account;
    const session = account.requireSession();
    const checkSession = account.sessionCheck();
    const content = this.#read(bytes, passphrase);
    for (const body of bodiesOf(content)) await checkDocuments(body);
    if (snapshotProtectionOf(bytes) === "plaintext") await askBeforeReadable(account);
    const isOfAnother = isOtherAddress(content.email, session.email);
    const bringsKey = content.vaultKey !== undefined && !session.vaultKeyHex;
    if (isOfAnother && bringsKey) await askBeforeTakingKey(account, content.email);
    else if (content.isOfOther || isOfAnother) await askBeforeTakingOver(account);
    const vaultKeyHex = content.vaultKey ?? toHex(generateVaultKey());
    const isOtherKey = !session.vaultKeyHex && (await askBeforeRestoring(account, content));
    checkSession();
    if (session.vaultKeyHex) {
      if (!(await account.boundWorkspace())) throw new Error(NOT_READY_TO_IMPORT);
      const restored = await this.#withIdsHere(content);
      checkSession();
      const before = this.#versions();
      await this.#takeList(restored, { isKeyNew: false });
      const installed = await this.#installBackup(restored, checkSession);
      checkSession();
      const after = this.#versions();
      const docs = [...after].filter(([id, version]) => before.get(id) !== version).length;
      const gaps = (await this.#gapsIn(restored)).flatMap((found) => found.gaps);
      return { ...installed, docs, missing: gaps.map(({ backup }) => backup.title) };
    }

    // The key is stored only at the end, or the account would look empty after an interruption.
    const isKeyNew = content.vaultKey === undefined;
    // The server could name a stolen key as the account's. Only one that replaces another counts as new.
    const keySince = isKeyNew || isOtherKey ? account.now() : (content.keySince ?? 0);
    let checkRestore = checkSession;
    try {
      await account.whileClosed(async () => {
        checkSession();
        replaceKey(session, {
          vaultKeyHex,
          keySince,
          isFromElsewhere: true,
          isKeyNew: isKeyNew || undefined,
          replacesKey: true,
        });
        checkRestore = account.sessionCheck();
        // The list comes first, because it says which workspaces have a password. These must not open
        // without it or be stored unencrypted.
        account.restoring = "list";
        account.usedLast = content.workspaces.at(-1)?.partition;
        // If the process ends meanwhile, the next start signs out. Otherwise a new key could open what is
        // here by then, also for somebody else.
        session.isRestoring = true;
        await account.persistSession();
      });
      await account.boundWorkspace();
      checkRestore();
      if (!account.scope) throw new Error(NOT_READY_TO_IMPORT);
      await this.#takeList(content, { isKeyNew, isKeyBack: !isKeyNew });
      account.restoring = "content";
      await account.boundWorkspace();
      checkRestore();
      const installed = await this.#installBackup(content, checkRestore);
      account.restoring = undefined;
      delete session.isRestoring;
      await account.persistSession();
      // This comes last: if the restore failed after it, other devices would be locked out.
      await settledWithin(backfillSharingKey(account), 5000);
      withdrawKeyRequest(account);
      this.#startEngines();
      await account.rounds.syncAll();
      return installed;
    } catch (error) {
      const giveUp = async () => {
        account.restoring = undefined;
        replaceKey(session, {});
        delete account.session?.isRestoring;
        await account.persistSession().catch(() => {});
      };
      // The account's own key may have come in the meantime, and started another session.
      await (account.session === session ? account.whileClosed(giveUp) : giveUp());
      throw error;
    } finally {
      account.restoring = undefined;
      account.changed();
    }
  }

  /**
   * Under the same key, a workspace of the backup goes into the one that has its id. If that is gone, if
   * others may by now read what was private, or if the backup has another key, it comes back as a new one:
   * then the same id can mean anything, such as the log of a deleted workspace.
   */
  async #withIdsHere(content: SnapshotContent): Promise<SnapshotContent> {
    const { engines, binding } = this.#account;
    const registry = this.#account.registry();
    // Another device may have added it.
    if (content.registry.some(({ id }) => !registry?.get(id))) await engines.registry?.round();
    // The server may have held back that one of them is shared.
    const listed = content.registry.flatMap(({ id }) => (registry?.get(id) ? id : []));
    await engines.takeList(content.list, listed);
    const open = content.single && registry?.get(binding!.workspaceId);
    if (open && this.#mayOthersRead(open)) {
      throw new Error("Others may read this workspace. Open a private one for this backup.");
    }
    const idOf = (entry: SyncedWorkspace) => {
      const same = content.isOfOtherList ? undefined : registry?.get(entry.id);
      if (same && (isWorkspaceShared(entry) || !isWorkspaceShared(same))) return entry.id;
      const name = `${entry.id} ${content.keyName} ${content.madeAt}`;
      const known = registry?.get(this.#broughtBack.get(name) ?? "");
      if (known && !this.#mayOthersRead(known)) return known.id;
      const id = randomUUID();
      this.#broughtBack.set(name, id);
      return id;
    };
    const newIds = content.registry.map((entry) => [entry.id, idOf(entry)] as const);
    return withNewIds(content, new Map(newIds.filter(([id, to]) => id !== to)));
  }

  /** True if the workspace is locked, as that can't be checked. */
  #mayOthersRead({ id, shared }: SyncedWorkspace): boolean {
    return shared !== undefined || this.#account.engines.of(id)?.engine.sharesNothing() !== true;
  }

  #versions(): Map<string, string> {
    const documents = this.#account.engines.all().flatMap(({ store }) => store.list());
    return new Map(documents.map(({ id, updatedAt, title }) => [id, `${updatedAt} ${title}`]));
  }

  async importCopy(bytes: Uint8Array, into: string): Promise<InstalledCopy> {
    const content = this.open(bytes);
    // The server could send the copy of a private workspace for a shared one, or a copy of all.
    if (content.single?.workspace !== into) {
      throw new SnapshotError("format", "This copy is of another workspace.");
    }
    const checkSession = this.#account.sessionCheck();
    await this.#account.engines.takeList(content.list, [into]);
    return this.installSnapshot(content, { into, checkSession, ...FROM_A_DEVICE });
  }

  /**
   * Installs a copy of all listed workspaces. It adds none: the server could send an old copy, in
   * which a private workspace is still shared. What it says of them comes first, since that may be news.
   */
  async installFullCopy(bytes: Uint8Array): Promise<InstalledCopy> {
    const content = this.open(bytes);
    if (content.single) {
      throw new SnapshotError(
        "format",
        "The other device sent one workspace, not all of them. Update it and try again.",
      );
    }
    const checkSession = this.#account.sessionCheck();
    await this.#account.engines.registry?.round();
    checkSession();
    const listed = (this.#account.registry()?.list() ?? []).map(({ id }) => id);
    await this.#account.engines.takeList(content.list, listed);
    checkSession();
    const fill = (workspaceId: string) => listed.includes(workspaceId);
    return this.installSnapshot(content, { ...FROM_A_DEVICE, fill, checkSession });
  }

  /** The function adds a workspace to the list, unless the list has ever contained it. */
  async additionsToList(): Promise<(entry: SyncedWorkspace) => void> {
    const list = this.#account.engines.registry;
    const checkSession = this.#account.sessionCheck();
    await list?.round();
    checkSession();
    const isListKnown = list !== undefined && list.engine.status().lastError === null;
    const registry = this.#account.registry();
    return (entry) => {
      if (!isListKnown || registry?.get(entry.id) || list.engine.isDeleted(entry.id)) return;
      registry?.applyRemote(entry);
    };
  }

  async installSnapshot(
    content: SnapshotContent,
    {
      fill = () => true,
      applyEntry,
      into,
      checkSession = this.#account.sessionCheck(),
      ...options
    }: InstallSnapshotOptions = {},
  ): Promise<InstalledCopy> {
    const account = this.#account;
    const { engines } = account;
    const { single } = content;
    if (single) {
      const target = into ?? account.binding?.workspaceId;
      if (!target) throw new Error(NOT_READY_TO_IMPORT);
      if (!fill(target)) return { docs: 0, upToSeq: 0, filled: [] };
      // The file may be of another workspace, and a position in that one's log means nothing here.
      const isFromThisPartition = into !== undefined;
      const copy = { ...options, isFromThisPartition };
      const installed = await this.#fill(target, single, copy, checkSession);
      if (!installed) {
        throw new Error(
          "That workspace isn’t open on this device any more, so its copy can’t be installed",
        );
      }
      await engines.of(target)?.round();
      account.changed();
      return { ...installed, filled: [target] };
    }

    if (applyEntry) for (const entry of content.registry) applyEntry(entry);
    const result: InstalledCopy = { docs: 0, upToSeq: 0, filled: [] };
    for (const { partition, body } of content.workspaces) {
      if (!fill(partition) || !this.#canHold(partition)) continue;
      const installed = await this.#fill(partition, body, options, checkSession);
      if (!installed) continue;
      result.docs += installed.docs;
      if (partition === account.binding?.workspaceId) result.upToSeq = installed.upToSeq;
      result.filled.push(partition);
    }
    await account.rounds.syncAll();
    account.changed();
    return result;
  }

  /** Whether the workspace can take a copy, now or when it is unlocked. */
  #canHold(workspaceId: string): boolean {
    const isListed = this.#account.registry()?.get(workspaceId) !== undefined;
    return isListed && !this.#account.plans.of(workspaceId).isWaiting;
  }

  async #fill(
    workspaceId: string,
    body: SnapshotPayload,
    options: Omit<SnapshotToInstall, "body">,
    checkSession: () => void,
  ): Promise<{ docs: number; upToSeq: number } | undefined> {
    const { engines, parked } = this.#account;
    // Files of earlier versions don't name their log, which was the workspace's first one.
    const copy = { ...options, body: { log: workspaceId, ...body } };
    const isOfThisLog = copy.body.log === this.#account.plans.of(workspaceId).logName;
    if (copy.isFile && isOfThisLog && copy.isFromThisPartition !== false) {
      copy.isFromThisPartition = await this.#isInLog(workspaceId, body.upToSeq);
    }
    for (;;) {
      checkSession();
      engines.refreshBackground();
      const running = engines.of(workspaceId);
      if (!running) {
        const { upToSeq, docs } = body;
        return parked.keep(workspaceId, copy) ? { docs: docs.length, upToSeq } : undefined;
      }
      try {
        return await installWorkspaceSnapshot(running.engine, copy);
      } catch (error) {
        // The workspace was opened or closed in the meantime and now has another engine.
        if (engines.of(workspaceId) === running) throw error;
      }
    }
  }

  /** If the position were beyond the end of the log, this device would never read new changes. */
  async #isInLog(workspaceId: string, position: number): Promise<boolean> {
    const { plans } = this.#account;
    const { logName, owner } = plans.of(workspaceId);
    try {
      const transport = this.#account.requireTransport();
      const log = await transport.listChanges(position, true, 1, logName, { owner });
      return log.latest >= position;
    } catch {
      return false;
    }
  }

  /** Reads a copy that only the account's devices can have made. */
  open(bytes: Uint8Array): SnapshotContent {
    const { session } = this.#account;
    if (!session?.vaultKeyHex) throw new Error(NOT_READY_TO_IMPORT);
    // Only the account's devices can encrypt with its key. Anything else may come from the server.
    if (snapshotProtectionOf(bytes) !== "vault") {
      throw new SnapshotError("decrypt", "This copy did not come from one of your devices.");
    }
    const payload = readSnapshotPayload(bytes, { vaultKey: fromHex(session.vaultKeyHex) });
    return snapshotContent(payload, session.accountId);
  }

  async #takeList(
    { registry: entries, list: news }: SnapshotContent,
    { isKeyNew, isKeyBack = false }: { isKeyNew: boolean; isKeyBack?: boolean },
  ): Promise<void> {
    const registry = this.#account.registry();
    const list = this.#account.engines.registry;
    // The backup contains the account's key, so the server's list can be read again and is newer.
    const addMissing = isKeyBack ? await this.additionsToList() : undefined;
    if (isKeyBack && list?.engine.status().lastError !== null) {
      throw new Error(LIST_NOT_READ);
    }
    // The server could hold back the news of who has come or left.
    const listed = entries.flatMap(({ id }) => (registry?.get(id) ? id : []));
    // Or that a workspace was deleted whose id the first one of a new computer has, too.
    const deleted = (news?.docs ?? []).filter(({ state }) => readSaved(fromBase64(state)).deleted);
    const known = [...listed, ...deleted.map(({ docId }) => docId)];
    if (!isKeyNew) await this.#account.engines.takeList(news, known);
    for (const entry of entries) {
      const known = registry?.get(entry.id);
      if (addMissing) addMissing(entry);
      else if (!known) registry?.addWorkspace(entry);
      else if (isKeyNew) registry?.applyRemote(entry);
      // The password and the sharing may have changed since the backup, so they stay as they are.
      else {
        const { name, icon } = entry;
        // Others may have written plugins in it, so the user is still asked before these run.
        const { ended } = hadOthers(known) ? known : withOwnId(entry, known.id);
        registry?.applyRemote({ ...known, name, icon, ended });
      }
    }
  }

  async #installBackup(
    { workspaces, single }: SnapshotContent,
    checkSession: () => void,
  ): Promise<InstalledCopy> {
    const account = this.#account;
    const content = { registry: [], workspaces, single };
    const installed = await this.installSnapshot(content, { isFile: true, checkSession });
    // The list was changed without its engine, which now has to look for the changes.
    account.engines.registry?.engine.start();
    await account.rounds.syncAll();
    return installed;
  }

  #requireRead(): void {
    const isRead = this.#account.engines.all().every(({ engine }) => engine.hasReadPartition());
    if (isRead) return;
    throw new Error(
      "This device has not caught up with your account yet. Connect to the internet and export again.",
    );
  }
}

function bodiesOf({ single, workspaces }: SnapshotContent): SnapshotPayload[] {
  return single ? [single] : workspaces.map(({ body }) => body);
}

function protectionFor(passphrase: string | undefined): SnapshotProtection {
  if (passphrase === undefined) return { kind: "vault" };
  return passphrase === "" ? { kind: "plaintext" } : { kind: "passphrase", passphrase };
}
