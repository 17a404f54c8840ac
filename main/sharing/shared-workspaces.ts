// A whole workspace shared between accounts, as one device of one of them sees it. The owner
// hands out the keys and makes new ones when somebody goes; a member waits to be let in, and
// keeps a private copy in the end. What counts stands in two places: the account's list of
// workspaces and the server. `reconcile` brings the one in line with the other, so any step
// may be the last before the process dies.

import { recordOf } from "../../shared/json.ts";
import type {
  WorkspaceInvite,
  WorkspaceMember,
  WorkspaceSharing,
} from "../../shared/workspaces.ts";
import { clearCalendarsOfAccounts, clearCalendarsOutside } from "../calendar/calendar-sources.ts";
import { fromHex } from "../crypto/encodings.ts";
import type { OnError } from "../lib/errors.ts";
import { isSafeId } from "../lib/files.ts";
import { SyncApiError } from "../sync/client/net.ts";
import type { OutgoingInvite, SharedWorkspaceRow } from "../sync/client/sharing-calls.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import {
  generateWorkspaceKey,
  memberWorkspaceId,
  openWorkspaceKey,
  wrapWorkspaceKey,
} from "../sync/client/workspace-keyring.ts";
import type { Engine, ReadToEnd, SyncedStore } from "../sync/engine/types.ts";
import { workspacePayload, type WorkspaceInvitePayload } from "./invite-payload.ts";
import type { SyncedWorkspace, WorkspaceRegistryBacking } from "./workspace-partitions.ts";

export interface SharedWorkspacesDeps {
  transport: SyncTransport;
  accountId: string;
  sharingPrivateKey: Uint8Array;
  sharingPublicKey: Uint8Array;
  registry: WorkspaceRegistryBacking;
  /** What is begun and not ended, kept on this device across a kill. */
  memos: Pick<Engine, "keepMemo" | "memos">;
  /** The keys of those memos whose work is running. */
  underWay: Set<string>;
  /** The list of workspaces may not know what was shared under an earlier key. */
  isKeyNew: boolean;
  /** Of a workspace on this device, open or not. */
  engineFor: (workspaceId: string) => Engine | undefined;
  storeFor: (workspaceId: string) => SyncedStore | undefined;
  /** Moves every engine whose workspace now syncs elsewhere. */
  refreshEngines: () => void;
  onError: OnError;
}

class NestedSharingError extends Error {
  readonly owned: string[];
  readonly received: string[];

  constructor(owned: string[], received: string[]) {
    super(
      "This workspace has shared folders, lists or tags. Stop sharing those — and remove anything shared with you here — before sharing the whole workspace.",
    );
    this.name = "NestedSharingError";
    this.owned = owned;
    this.received = received;
  }
}

export interface IncomingWorkspaceInvite extends WorkspaceInvite {
  fromAccount: string;
}

const SHARE = "share:";
const JOIN = "join:";
const UNSHARE = "unshare:";
const LEAVE = "leave:";
const REMOVE = "remove:";

export class SharedWorkspaces {
  readonly #deps: SharedWorkspacesDeps;

  constructor(deps: SharedWorkspacesDeps) {
    this.#deps = deps;
  }

  // The owner

  async share(id: string): Promise<void> {
    const { registry, engineFor } = this.#deps;
    const entry = registry.get(id);
    if (!entry) throw new Error(`unknown workspace ${id}`);
    if (entry.shared?.role === "member") throw new Error("This workspace belongs to someone else");
    if (entry.shared?.status === "active") return;
    const engine = engineFor(id);
    if (!engine) throw new Error("Open the workspace before sharing it");
    await this.#refuseNested(engine);
    this.#deps.memos.keepMemo(UNSHARE + id);
    const { memos, underWay } = this.#deps;
    const key = SHARE + id;
    underWay.add(key);
    memos.keepMemo(key, id);
    try {
      this.#adoptShare(id, await this.#shareOnServer(id));
    } catch (error) {
      // Otherwise it may have been shared all the same, and reconciling finds out.
      if (error instanceof SyncApiError && !error.retryable) memos.keepMemo(key);
      throw error;
    } finally {
      underWay.delete(key);
    }
    await engineFor(id)?.syncNow();
  }

  async invite(id: string, email: string): Promise<OutgoingInvite> {
    const { name, icon } = this.#requireOwned(id);
    const payload: WorkspaceInvitePayload = { kind: "workspace", workspace: id, name, icon };
    return this.#deps.transport.createInvite(email, payload);
  }

  /** One for each address, newest first. */
  async pendingInvites(id: string): Promise<{ email: string; sentAt: string }[]> {
    this.#requireOwned(id);
    const newest = new Map<string, string>();
    for (const { targetEmail, createdAt } of await this.#openInvites(id)) {
      if (createdAt > (newest.get(targetEmail) ?? "")) newest.set(targetEmail, createdAt);
    }
    return Array.from(newest, ([email, sentAt]) => ({ email, sentAt })).sort((one, other) =>
      one.sentAt < other.sentAt ? 1 : one.sentAt > other.sentAt ? -1 : 0,
    );
  }

  async cancelInvite(id: string, email: string): Promise<void> {
    this.#requireOwned(id);
    let isAnswered = false;
    for (const invite of await this.#openInvites(id)) {
      if (invite.targetEmail !== email) continue;
      try {
        await this.#deps.transport.cancelInvite(invite.id);
      } catch (error) {
        if (!isMissing(error)) throw error;
        isAnswered = true;
      }
    }
    if (isAnswered) throw new Error(`${email} has already answered this invite.`);
  }

  async members(id: string): Promise<WorkspaceMember[]> {
    const sharing = this.#deps.registry.get(id)?.shared;
    if (sharing?.status !== "active") return [];
    const { owner, workspace } = sharing;
    const members = await this.#deps.transport.sharedWorkspaceMembers(owner, workspace);
    return members.map(({ account, email, role }) => ({ account, email, role }));
  }

  /** They keep a private copy of what there was, and receive nothing written later. */
  async remove(id: string, account: string): Promise<void> {
    this.#requireOwned(id);
    await this.#untilKilled(`${REMOVE}${id}:${account}`, account, async () => {
      await this.#rotate(id, [account]);
      this.#clearCalendars(id, (store) => clearCalendarsOfAccounts(store, [account]));
    });
  }

  async unshare(id: string): Promise<void> {
    this.#requireOwned(id);
    await this.#untilKilled(UNSHARE + id, id, () => this.#makePrivate(id));
  }

  // The member

  async incomingInvites(): Promise<IncomingWorkspaceInvite[]> {
    const invites = await this.#deps.transport.listIncomingInvites();
    return invites.flatMap(({ id, fromEmail, fromAccount, payload, expiresAt }) => {
      const workspace = workspacePayload(payload);
      if (!workspace || !fromAccount) return [];
      const { name, icon } = workspace;
      return { id, fromEmail, fromAccount, name, icon, expiresAt };
    });
  }

  /** Answers the id under which the workspace appears; it opens once the owner lets us in. */
  async accept(inviteId: string): Promise<string> {
    const { transport, registry, memos, underWay } = this.#deps;
    const invite = (await transport.listIncomingInvites()).find(({ id }) => id === inviteId);
    const payload = invite && workspacePayload(invite.payload);
    const owner = invite?.fromAccount;
    if (!payload || !isSafeId(owner)) throw new Error("Invite not found");

    const { workspace, name, icon } = payload;
    const join: Join = { owner, workspace, inviteId, name, icon };
    const key = JOIN + inviteId;
    underWay.add(key);
    memos.keepMemo(key, JSON.stringify(join));
    try {
      await transport.acceptInvite(inviteId);
      const known = registry
        .list()
        .find(({ shared }) => shared?.role === "member" && isOf(shared, owner, workspace));
      const id = known?.id ?? (await this.#addJoin(join));
      memos.keepMemo(key);
      return id;
    } catch (error) {
      // Lost on the way, the answer may still have been a yes: reconciling finds out.
      if (error instanceof SyncApiError && !error.retryable) memos.keepMemo(key);
      throw error;
    } finally {
      underWay.delete(key);
    }
  }

  async leave(id: string): Promise<void> {
    const sharing = this.#deps.registry.get(id)?.shared;
    if (sharing?.role !== "member") throw new Error("Only a member can leave a shared workspace");
    await this.#untilKilled(LEAVE + id, id, () => this.#goOut(id, sharing));
  }

  // Both

  /** True when the place of any shared workspace changed. */
  async reconcile(): Promise<boolean> {
    const { registry, transport, isKeyNew, onError } = this.#deps;
    const joins = this.#left(JOIN);
    const watched = registry
      .list()
      .filter(({ id, shared }) => isKeyNew || shared !== undefined || this.#isOwed(SHARE + id));
    if (watched.length === 0 && joins.length === 0) return false;

    const rows = await transport.listSharedWorkspaces();
    const before = this.#bindingsOf(watched);
    let invites: Promise<OutgoingInvite[]> | undefined;
    const outgoing = () => (invites ??= transport.listOutgoingInvites());

    for (const { key, text } of joins) {
      await this.#finishJoin(key, JSON.parse(text) as Join, rows).catch((error: unknown) =>
        onError("shared-workspace:join", error),
      );
    }
    for (const { id } of watched) {
      try {
        const entry = registry.get(id);
        if (!entry) continue;
        if (entry.shared?.role === "member") await this.#reconcileJoined(entry, rows);
        else await this.#reconcileOwned(entry, rows, outgoing);
      } catch (error) {
        onError(`shared-workspace:${id}`, error);
      }
    }
    return joins.length > 0 || before !== this.#bindingsOf(watched);
  }

  async #reconcileOwned(
    { id, shared }: SyncedWorkspace,
    rows: SharedWorkspaceRow[],
    outgoing: () => Promise<OutgoingInvite[]>,
  ): Promise<void> {
    const { accountId, transport, memos, onError } = this.#deps;
    const row = rows.find(({ role, workspace }) => role === "owner" && workspace === id);
    if (!row) return memos.keepMemo(SHARE + id);
    const isActive = row.status === "active";
    if (isActive && shared?.status !== "active") {
      // What the user never shared stays private, whatever the server says: it can seal a key
      // of its own to anybody, and would read all that is sent under it.
      if (!this.#isOwed(SHARE + id)) return;
      this.#adoptShare(id, row);
    }
    if (!isActive) {
      memos.keepMemo(UNSHARE + id);
      if (shared?.status !== "unshared") {
        this.#setBinding(id, {
          owner: accountId,
          workspace: id,
          role: "owner",
          status: "unshared",
        });
      }
      this.#clearCalendars(id, (store) => clearCalendarsOutside(store, [accountId]));
      return;
    }
    if (this.#isOwed(UNSHARE + id)) {
      await this.#makePrivate(id);
      memos.keepMemo(UNSHARE + id);
      return;
    }

    const { members, departed, spentInvites } = await transport.sharedWorkspaceRoster(
      accountId,
      id,
    );
    const owed = this.#left(`${REMOVE}${id}:`);
    const remove = members
      .map(({ account }) => account)
      .filter((account) => owed.some(({ text }) => text === account));
    const holdsKey = departed.some(
      ({ status, removedEpoch }) => status === "left" && removedEpoch === row.keyEpoch,
    );
    try {
      if (holdsKey || remove.length > 0) await this.#rotate(id, remove);
      for (const { key } of owed) memos.keepMemo(key);
    } finally {
      const inside = members.map(({ account }) => account);
      const staying = inside.filter((account) => !remove.includes(account));
      this.#clearCalendars(id, (store) => clearCalendarsOutside(store, [accountId, ...staying]));
    }
    for (const invite of await outgoing()) {
      const { acceptorPublicKey: key, status } = invite;
      if (workspacePayload(invite.payload)?.workspace !== id) continue;
      if (status !== "accepted" || !key || spentInvites.includes(invite.id)) continue;
      await this.#admit(id, invite.id, key).catch((error: unknown) =>
        onError(`shared-workspace:${id}:admit`, error),
      );
    }
  }

  async #reconcileJoined(
    { id, shared }: SyncedWorkspace,
    rows: SharedWorkspaceRow[],
  ): Promise<void> {
    if (!shared) return;
    if (this.#isOwed(LEAVE + id)) {
      await this.#goOut(id, shared);
      this.#deps.memos.keepMemo(LEAVE + id);
      return;
    }
    const live = rows.filter(
      (row) =>
        row.role === "member" &&
        row.status === "active" &&
        isOf(row, shared.owner, shared.workspace),
    );
    const isInside = live.some(({ memberStatus }) => memberStatus === "active");
    if (shared.status === "pending") {
      if (isInside) {
        if (!this.#goBackInto(id, shared)) this.#setBinding(id, { ...shared, status: "active" });
      } else if (!live.some(({ memberStatus }) => memberStatus === "invited")) {
        await this.#dropJoin(id);
      }
    } else if (!isInside) {
      await this.#keepPrivately(id);
    }
  }

  // Keys

  async #shareOnServer(id: string): Promise<SharedWorkspaceRow> {
    const { transport, sharingPublicKey } = this.#deps;
    try {
      const key = wrapWorkspaceKey(generateWorkspaceKey(), sharingPublicKey);
      return await transport.shareWorkspace(id, key);
    } catch (error) {
      // It may be shared all the same, with only the answer lost.
      const rows = await transport.listSharedWorkspaces().catch(() => []);
      const row = rows.find(
        ({ role, workspace, status }) =>
          role === "owner" && workspace === id && status === "active",
      );
      if (!row) throw error;
      return row;
    }
  }

  /** Takes accounts out and moves everybody who stays to a new key, in one step. */
  async #rotate(id: string, remove: string[]): Promise<void> {
    const { transport, accountId } = this.#deps;
    const { keyEpoch } = await transport.sharedWorkspaceKeys(accountId, id);
    if (keyEpoch === null) throw new Error("This workspace is not shared");
    const members = await transport.sharedWorkspaceMembers(accountId, id);
    const key = generateWorkspaceKey();
    const wraps = members
      .filter(({ account }) => !remove.includes(account))
      .map(({ account, email, publicKey }) => {
        if (!publicKey) throw new Error(`no sharing key published for ${email ?? account}`);
        return { member: account, wrappedKey: wrapWorkspaceKey(key, publicKey) };
      });
    await transport.rotateWorkspaceKey(accountId, id, remove, keyEpoch + 1, wraps);
  }

  /** With every key there ever was, so that the whole history opens. */
  async #admit(id: string, inviteId: string, publicKeyHex: string): Promise<void> {
    const { transport, accountId, sharingPrivateKey } = this.#deps;
    const { keys } = await transport.sharedWorkspaceKeys(accountId, id);
    const publicKey = fromHex(publicKeyHex);
    const wraps = keys.flatMap(({ epoch, wrappedKey }) => {
      const key = openWorkspaceKey(wrappedKey, sharingPrivateKey);
      return key ? { epoch, wrappedKey: wrapWorkspaceKey(key, publicKey) } : [];
    });
    await transport.addWorkspaceMember(accountId, id, inviteId, wraps);
  }

  // Becoming shared and private

  /** Members are served nothing from before, so the history is owed to them first of all. */
  #adoptShare(id: string, { sharedFromSeq }: SharedWorkspaceRow): void {
    const { engineFor, accountId, memos } = this.#deps;
    engineFor(id)?.requestReemit(sharedFromSeq);
    this.#setBinding(id, { owner: accountId, workspace: id, role: "owner", status: "active" });
    memos.keepMemo(SHARE + id);
  }

  async #refuseNested(engine: Engine): Promise<void> {
    const { transport } = this.#deps;
    const { owned, received } = engine.perItemShares();
    const invites = owned.length > 0 ? await transport.listOutgoingInvites() : [];
    const invited = new Set(
      invites
        .filter(({ status }) => status === "pending")
        .map(({ payload }) => recordOf(payload).collectionId),
    );
    const live: string[] = [];
    for (const id of owned) {
      const grants = invited.has(id) ? [] : await transport.listGrants(id).catch(() => []);
      if (invited.has(id) || grants.some(({ status }) => status === "active")) live.push(id);
    }
    if (live.length > 0 || received.length > 0) throw new NestedSharingError(live, received);
  }

  async #makePrivate(id: string): Promise<void> {
    const { transport, accountId, storeFor, engineFor } = this.#deps;
    const { members, departed } = await transport.sharedWorkspaceRoster(accountId, id);
    const others = members.filter(({ role }) => role === "member").map(({ account }) => account);
    const isHere = storeFor(id) !== undefined;
    if (others.length + departed.length > 0) {
      if (!isHere) throw new Error("Open the workspace before making it private");
      refuseUnread(await this.#readToTheEnd(id), {
        stranded:
          "This device is missing part of this workspace's history, so nobody was removed. Restore it from a device that has everything or from a backup, or make the workspace private on another device.",
        failed: "This device can't sync just now, so nobody was removed. Try again.",
      });
      if (others.length > 0) await this.#rotate(id, others);
      // What they wrote until the new key reached them belongs to the workspace, too.
      refuseUnread(await this.#readToTheEnd(id), {
        stranded:
          "Everyone else is out, but this device is missing part of this workspace's history. Restore it from a device that has everything or from a backup, then try again to make it private.",
        failed:
          "Everyone else is out, but this device couldn't finish syncing. Try again to make it private.",
      });
    } else if (isHere) {
      await this.#readToTheEnd(id);
    }
    const store = storeFor(id);
    if (store) clearCalendarsOutside(store, [accountId]);
    await transport.unshareWorkspace(accountId, id);
    this.#setBinding(id, { ...this.#requireOwned(id).shared, status: "unshared" });
    await engineFor(id)?.syncNow();
  }

  async #readToTheEnd(id: string): Promise<ReadToEnd> {
    const engine = this.#deps.engineFor(id);
    if (!engine) return "failed";
    // Whoever is still in gets what was written for them.
    await engine.syncNow();
    return engine.readToEnd();
  }

  // Joining and leaving

  async #addJoin({ owner, workspace, inviteId, name, icon }: Join): Promise<string> {
    const { registry, refreshEngines } = this.#deps;
    const id = memberWorkspaceId(owner, workspace, inviteId);
    if (!registry.get(id)) {
      const into = await this.#keptCopy(owner, workspace).catch(() => undefined);
      const shared: WorkspaceSharing = {
        owner,
        workspace,
        role: "member",
        status: "pending",
        inviteId,
        ...(into && { into }),
      };
      registry.addWorkspace({ id, name, icon, encrypted: false, createdAt: Date.now(), shared });
    }
    refreshEngines();
    return id;
  }

  /** Accepted in an earlier run, which did not live to list the workspace. */
  async #finishJoin(key: string, join: Join, rows: SharedWorkspaceRow[]): Promise<void> {
    const { registry, memos } = this.#deps;
    const isListed = registry
      .list()
      .some(({ shared }) => shared?.role === "member" && isOf(shared, join.owner, join.workspace));
    const isLive = rows.some(
      ({ inviteId, memberStatus }) =>
        inviteId === join.inviteId && (memberStatus === "invited" || memberStatus === "active"),
    );
    if (isLive && !isListed) await this.#addJoin(join);
    memos.keepMemo(key);
  }

  /** The private copy that an earlier time in the workspace has left. */
  async #keptCopy(owner: string, workspace: string): Promise<string | undefined> {
    const { transport, registry } = this.#deps;
    for (const row of await transport.listSharedWorkspaces()) {
      const isOver = row.memberStatus === "left" || row.memberStatus === "removed";
      if (row.role !== "member" || !isOver || !row.inviteId || !isOf(row, owner, workspace)) {
        continue;
      }
      const copy = registry.get(memberWorkspaceId(owner, workspace, row.inviteId));
      if (copy && !copy.shared) return copy.id;
    }
    return undefined;
  }

  /** Brings what was edited in the copy meanwhile back to the others; false without a copy. */
  #goBackInto(joinId: string, { into, ...sharing }: WorkspaceSharing): boolean {
    const { registry } = this.#deps;
    const copy = into && registry.get(into);
    if (!copy || copy.shared || !registry.removeJoined(joinId)) return false;
    this.#setBinding(copy.id, { ...sharing, status: "active", rejoined: true });
    return true;
  }

  async #goOut(id: string, { owner, workspace, status }: WorkspaceSharing): Promise<void> {
    try {
      await this.#deps.transport.leaveSharedWorkspace(owner, workspace);
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
    if (status === "pending") await this.#dropJoin(id);
    else await this.#keepPrivately(id);
  }

  async #dropJoin(id: string): Promise<void> {
    if (this.#deps.registry.removeJoined(id)) this.#deps.refreshEngines();
    else await this.#keepPrivately(id);
  }

  async #keepPrivately(id: string): Promise<void> {
    const { registry, engineFor } = this.#deps;
    if (!registry.get(id)?.shared) return;
    this.#setBinding(id, undefined);
    await engineFor(id)?.syncNow();
  }

  // Small things

  /** Only a kill leaves the memo: whoever is told of a failure decides what comes next. */
  async #untilKilled(key: string, text: string, work: () => Promise<void>): Promise<void> {
    const { memos, underWay } = this.#deps;
    underWay.add(key);
    memos.keepMemo(key, text);
    try {
      await work();
    } finally {
      underWay.delete(key);
      memos.keepMemo(key);
    }
  }

  /** What an earlier run has begun and not ended. */
  #left(prefix: string): { key: string; text: string }[] {
    const { memos, underWay } = this.#deps;
    return memos.memos(prefix).filter(({ key }) => !underWay.has(key));
  }

  #isOwed(key: string): boolean {
    return this.#left(key).some((memo) => memo.key === key);
  }

  #setBinding(id: string, sharing: WorkspaceSharing | undefined): void {
    this.#deps.registry.setShared(id, sharing);
    this.#deps.refreshEngines();
  }

  #bindingsOf(entries: SyncedWorkspace[]): string {
    return JSON.stringify(entries.map(({ id }) => [id, this.#deps.registry.get(id)?.shared]));
  }

  #requireOwned(id: string): SyncedWorkspace & { shared: WorkspaceSharing } {
    const entry = this.#deps.registry.get(id);
    const shared = entry?.shared;
    if (shared?.role !== "owner" || shared.status !== "active") {
      throw new Error("Only the owner of a shared workspace can do that");
    }
    return { ...entry!, shared };
  }

  async #openInvites(id: string): Promise<OutgoingInvite[]> {
    const now = Date.now();
    const invites = await this.#deps.transport.listOutgoingInvites();
    return invites.filter(
      ({ status, expiresAt, payload }) =>
        status === "pending" &&
        Date.parse(expiresAt) > now &&
        workspacePayload(payload)?.workspace === id,
    );
  }

  /** The next pass does it again when it fails. */
  #clearCalendars(id: string, clear: (store: SyncedStore) => void): void {
    try {
      const store = this.#deps.storeFor(id);
      if (store) clear(store);
    } catch (error) {
      this.#deps.onError(`shared-workspace:${id}:calendars`, error);
    }
  }
}

interface Join {
  owner: string;
  workspace: string;
  inviteId: string;
  name: string;
  icon: string;
}

function refuseUnread(read: ReadToEnd, messages: Record<"stranded" | "failed", string>): void {
  if (read !== "read") throw new Error(messages[read]);
}

function isOf(
  place: { owner: string; workspace: string },
  owner: string,
  workspace: string,
): boolean {
  return place.owner === owner && place.workspace === workspace;
}

function isMissing(error: unknown): boolean {
  return error instanceof SyncApiError && error.status === 404;
}
