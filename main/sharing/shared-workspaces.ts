// Shares a whole workspace between accounts. The owner's devices give the keys to members and make
// new ones when somebody leaves. A member waits until the owner's device lets them in, and keeps a
// private copy after leaving. `reconcile` updates the account's list of workspaces and the server
// from each other, so the process may end after any step.

import { randomUUID } from "node:crypto";
import { recordOf } from "../../shared/json.ts";
import { normalizeEmail } from "../../shared/sharing.ts";
import type {
  EndedSharing,
  InvitedPerson,
  WorkspaceInvite,
  WorkspaceMember,
  WorkspaceSharing,
} from "../../shared/workspaces.ts";
import { clearCalendarsOfAccounts, clearCalendarsOutside } from "../calendar/calendar-sources.ts";
import { removeDescriptions } from "../calendar/mirror-documents.ts";
import { fromHex, toHex } from "../crypto/encodings.ts";
import type { OnError } from "../lib/errors.ts";
import { isSafeId } from "../lib/files.ts";
import { isMissing, SyncApiError } from "../sync/client/net.ts";
import type {
  OutgoingInvite,
  RosterMember,
  SharedWorkspaceRow,
  WorkspaceKeys,
  WorkspaceRoster,
} from "../sync/client/sharing-calls.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import {
  generateWorkspaceKey,
  memberWorkspaceId,
  openWorkspaceKeys,
  wrapWorkspaceKey,
  type KeyPlace,
} from "../sync/client/workspace-keyring.ts";
import type { Memo } from "../sync/engine/marks.ts";
import type { SyncEngine } from "../sync/engine/sync-engine.ts";
import type { ReadToEnd, SyncedStore } from "../sync/engine/types.ts";
import { earlierLogsOf, GuestList, hasSharedLog, logOf, nextLogOf } from "./guest-list.ts";
import { isReceivedGone } from "./share-configs.ts";
import { workspacePayload, type WorkspaceInvitePayload } from "./invite-payload.ts";
import { CANNOT_SYNC } from "./sharing-manager.ts";
import type { SyncedWorkspace, WorkspaceRegistryBacking } from "./workspace-partitions.ts";

export interface SharedWorkspacesDeps {
  transport: SyncTransport;
  accountId: string;
  ownEmail: string | null;
  sharingPrivateKey: Uint8Array;
  sharingPublicKey: Uint8Array;
  registry: WorkspaceRegistryBacking;
  /** The engine of the account's list. It notes what has begun, for the next start after a crash. */
  memos: Pick<SyncEngine, "keepMemo" | "memos" | "isDeleted">;
  /** The memos of changes that are running at the moment. */
  underWay: Set<string>;
  /** The account has got another key, so what others have shared with it has ended. */
  hasReplacedKey: boolean;
  engineFor: (workspaceId: string) => SyncEngine | undefined;
  storeFor: (workspaceId: string) => SyncedStore | undefined;
  /** Reads the account's list of workspaces to its end. Returns false if that isn't possible. */
  readList: () => Promise<boolean>;
  /** Fails if the account has another key by now. Call this before somebody is invited. */
  requireOwnKey: () => Promise<void>;
  refreshEngines: () => void;
  /** Sends the present content of a private copy to a joined workspace, once that syncs. */
  bringInto: (joinedId: string, copyId: string) => void;
  onError: OnError;
}

const HAS_SHARED_ITEMS =
  "This workspace has shared folders, lists or tags. Stop sharing those — and remove anything shared with you here — before sharing the whole workspace.";

export interface IncomingWorkspaceInvite extends WorkspaceInvite {
  fromAccount: string;
}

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
    // Another device may have shared it, and let people in.
    await this.#deps.readList();
    if (registry.get(id)?.shared?.status === "active") return;
    refuseUnread(await this.#readToTheEnd(id), { stranded: CANNOT_SYNC, failed: CANNOT_SYNC });
    // Another device may also have accepted a folder here, which the members would get.
    await engine.refreshSharedCollections();
    await this.#refuseNested(engine);
    this.#clearCalendars(id, removeDescriptions);
    await this.#beginSharing(id);
    await engineFor(id)?.syncNow();
  }

  async invite(id: string, email: string): Promise<OutgoingInvite> {
    const { name, icon } = this.#requireOwned(id);
    await this.#deps.requireOwnKey();
    const address = normalizeEmail(email);
    const { members } = await this.#roster(id);
    if (this.#guests(id).emailsOf(members.map(accountOf)).includes(address)) {
      throw new Error(`${email} is already in this workspace.`);
    }
    const payload: WorkspaceInvitePayload = {
      kind: "workspace",
      workspace: this.#logOf(id),
      name,
      icon,
    };
    const inviteId = randomUUID();
    // This person may be waiting with an invite that no device of this account has sent.
    const earlier = (await this.#invitesTo(id))
      .filter(({ targetEmail }) => normalizeEmail(targetEmail) === address)
      .map((invite) => invite.id);
    const guests = this.#guests(id);
    const unknown = [...earlier, inviteId].filter(
      (one) => !guests.has({ id: one, targetEmail: address }),
    );
    const send = async () => {
      for (const one of unknown) guests.invited(address, one);
      // The account's other devices must know of the invite. Otherwise they would refuse this person.
      await this.#requireList();
      return this.#deps.transport.createInvite(email, payload, inviteId);
    };
    const attempt: Attempt = { id, email: address, invites: unknown };
    try {
      const invite = await this.#withMemo(`invite:${inviteId}`, JSON.stringify(attempt), send);
      this.dismissEnded(id);
      return invite;
    } catch (error) {
      this.#giveUp(attempt);
      throw error;
    }
  }

  /** The server may have the invite all the same, but no screen shows it. */
  #giveUp({ id, email, invites }: Attempt): void {
    for (const one of invites) this.#guests(id).noteOver({ id: one, targetEmail: email });
  }

  async pendingInvites(id: string): Promise<{ email: string; sentAt: string }[]> {
    this.#requireOwned(id);
    const newest = new Map<string, string>();
    for (const invite of await this.#openInvites(id)) {
      const { targetEmail, createdAt } = invite;
      if (!this.#guests(id).has(invite)) continue;
      if (createdAt > (newest.get(targetEmail) ?? "")) newest.set(targetEmail, createdAt);
    }
    return Array.from(newest, ([email, sentAt]) => ({ email, sentAt })).sort((one, other) =>
      other.sentAt.localeCompare(one.sentAt),
    );
  }

  /** Withdraws all open invites to somebody. */
  async #withdraw(id: string, email: string): Promise<void> {
    for (const invite of await this.#openInvites(id)) {
      if (normalizeEmail(invite.targetEmail) !== normalizeEmail(email)) continue;
      try {
        await this.#deps.transport.cancelInvite(invite.id);
        this.#guests(id).noteOver(invite);
      } catch (error) {
        // It was just answered.
        if (!isMissing(error)) throw error;
      }
    }
  }

  async members(id: string): Promise<WorkspaceMember[]> {
    const sharing = this.#deps.registry.get(id)?.shared;
    if (sharing?.status !== "active") return [];
    const { owner, workspace } = sharing;
    if (sharing.role === "owner") {
      // The server could leave out somebody who has the key, or name others.
      const guests = this.#guests(id).members();
      return [
        { account: owner, email: this.#deps.ownEmail, role: "owner" },
        ...guests.map((guest) => ({ ...guest, role: "member" as const })),
      ];
    }
    const { members } = await this.#deps.transport.sharedWorkspaceRoster(owner, workspace);
    // The assistant reads this, so nothing else may stand there.
    const roleOf = (account: string) => (account === owner ? "owner" : "member");
    return members.map(({ account, email }) => ({ account, email, role: roleOf(account) }));
  }

  /** For the owner: everybody who was invited but isn't a member, each once. */
  async invitedPeople(id: string): Promise<InvitedPerson[]> {
    this.#requireOwned(id);
    const { members, spentInvites } = await this.#roster(id);
    const guests = this.#guests(id);
    const inside = guests.emailsOf(members.map(accountOf));
    const people = new Map<string, InvitedPerson>();
    const rank = { gone: 0, invited: 1, joining: 2 };
    const invites = await this.#invitesTo(id);
    for (const [inviteId, email] of guests.addresses()) {
      const invite = invites.find((one) => one.id === inviteId);
      // The server could hide an invite, and show it when it was accepted.
      const status = invite ? stateOf(invite, spentInvites) : "invited";
      const isValid = status === "gone" || guests.has({ id: inviteId, targetEmail: email });
      if (!status || !isValid || inside.includes(email)) continue;
      const known = people.get(email);
      if (known && rank[known.status] >= rank[status]) continue;
      people.set(email, { email, status });
    }
    return [...people.values()];
  }

  /**
   * Withdraws an invite, even if it was accepted while this account's devices were offline. A device
   * that doesn't hear of this could still let somebody in, so there is a new key, which it doesn't have.
   */
  async cancelInvite(id: string, email: string): Promise<void> {
    this.#requireOwned(id);
    this.#guests(id).removed(email);
    await this.#withdraw(id, email);
    const { spentInvites } = await this.#roster(id);
    const refused = this.#refusedAmong(id, await this.#invitesTo(id), spentInvites);
    const accounts = refused.flatMap(({ acceptor }) => acceptor ?? []);
    await this.#rotate(id, accounts);
  }

  /** Removes a member. They keep a private copy and don't receive later changes. */
  async remove(id: string, account: string): Promise<void> {
    this.#requireOwned(id);
    // From now on, no device of the owner uses a key that they have. If this one fails to make a new
    // key, the next `reconcile` does it.
    for (const email of this.#guests(id).emailsOf([account])) this.#guests(id).removed(email);
    await this.#rotate(id, [account]);
    this.#clearCalendars(id, (store) => clearCalendarsOfAccounts(store, [account]));
  }

  /** Makes the workspace private. Everybody else keeps a copy of their own. */
  async unshare(id: string): Promise<void> {
    this.#requireOwned(id);
    const log = this.#logOf(id);
    // The window may be closed while the server is slow. Then nobody reads why it has failed.
    const isUnsure = () => !this.#deps.engineFor(id);
    await this.#withMemo(`unshare:${id}`, log, () => this.#makePrivate(id), isUnsure);
  }

  async #makePrivate(id: string): Promise<void> {
    const { transport, storeFor } = this.#deps;
    const { members, departed } = await this.#roster(id);
    if (members.length > 1 || departed.length > 0) {
      if (!storeFor(id)) throw new Error("Open the workspace before making it private");
      refuseUnread(await this.#readToTheEnd(id), {
        stranded:
          "This device is missing part of this workspace's history, so nobody was removed. Restore it from a device that has everything or from a backup, or make the workspace private on another device.",
        failed: "This device can't sync just now, so nobody was removed. Try again.",
      });
    }
    // The account's devices hear of it first. If the process ends now, the next start goes on.
    this.#endSharing(id);
    await this.#deps.readList();
    await this.#reconcileOwned(id, await transport.listSharedWorkspaces());
  }

  // The member

  async incomingInvites(): Promise<IncomingWorkspaceInvite[]> {
    const invites: IncomingWorkspaceInvite[] = [];
    for (const invite of await this.#deps.transport.listIncomingInvites()) {
      const { id, fromEmail, fromAccount, payload, expiresAt } = invite;
      const to = workspacePayload(payload);
      if (!to || !fromAccount) continue;
      const { workspace, name, icon } = to;
      const place = { owner: fromAccount, ownerEmail: fromEmail ?? undefined, workspace, name };
      const copyId = await this.#keptWorkspace(place).catch(() => undefined);
      const copy = copyId && { copyId, copyName: this.#deps.registry.get(copyId)?.name };
      invites.push({ id, fromEmail, fromAccount, name, icon, expiresAt, ...copy });
    }
    return invites;
  }

  /**
   * Returns the workspace's id on this device. It opens when the owner's device lets us in.
   * `sharedCopy` is the private copy that the user has agreed to share. The others get what is in it
   * now, and the copy itself stays private.
   */
  async accept(inviteId: string, sharedCopy?: string): Promise<string> {
    const { transport, memos } = this.#deps;
    const invite = (await transport.listIncomingInvites()).find(({ id }) => id === inviteId);
    const payload = invite && workspacePayload(invite.payload);
    const owner = invite?.fromAccount;
    if (!payload || !isSafeId(owner)) throw new Error("Invite not found");

    const { workspace, name, icon } = payload;
    // Another device may still have the deleted workspace's files, and the members would get them.
    if (memos.isDeleted(memberWorkspaceId(owner, workspace, inviteId))) {
      throw new Error("This invite was used before. Ask for a new one.");
    }
    if (sharedCopy) {
      // Otherwise the others would get nothing, although the user has agreed.
      if ((await this.#readToTheEnd(sharedCopy)) === "failed") {
        throw new Error("Your copy can't be read here. Unlock it first, or join without it.");
      }
    }
    const ownerEmail = invite.fromEmail ?? undefined;
    const place: Join = { owner, ownerEmail, workspace, inviteId, name, icon };
    const accept = async () => {
      await transport.acceptInvite(inviteId);
      const known = this.#joined(place);
      if (known) return known.id;
      const { id, copyId } = await this.#addJoin(place);
      // The server may have shown the user another invite than this.
      if (copyId && copyId === sharedCopy) this.#deps.bringInto(id, copyId);
      return id;
    };
    // The server may have done it although its answer was lost. The next `reconcile` finds out.
    const isUnsure = (error: unknown) => !(error instanceof SyncApiError) || error.retryable;
    return this.#withMemo(`join:${inviteId}`, JSON.stringify(place), accept, isUnsure);
  }

  async leave(id: string): Promise<void> {
    const sharing = this.#deps.registry.get(id)?.shared;
    if (sharing?.role !== "member") throw new Error("Only a member can leave a shared workspace");
    const { inviteId = "" } = sharing;
    await this.#withMemo(`leave:${id}`, inviteId, () => this.#finishLeaving(id, sharing));
  }

  dismissEnded(id: string): void {
    const { registry } = this.#deps;
    const { ended, shared } = registry.get(id) ?? {};
    if (!ended) return;
    const { isNews: _, ...read } = ended;
    registry.setShared(id, shared, read);
  }

  // Both

  /** Updates the list and the server from each other. Returns whether the list has changed. */
  async reconcile(): Promise<boolean> {
    const { registry, transport, engineFor, onError } = this.#deps;
    // The application has ended while these were being sent.
    for (const { key, text } of this.#leftOver("invite:")) {
      this.#giveUp(JSON.parse(text) as Attempt);
      this.#deps.memos.keepMemo(key);
    }
    const joins = this.#leftOver("join:");
    // The server treats the workspace as shared, although the account's list doesn't.
    const isRefused = (id: string) =>
      /^(KeyRotated|WorkspaceKey)Error/.test(engineFor(id)?.status().lastError ?? "");
    // If the process ends while a workspace becomes shared, its log may be new and the rest missing.
    const watched = registry
      .list()
      .filter((entry) => entry.shared || hasSharedLog(entry) || isRefused(entry.id));
    if (watched.length === 0 && joins.length === 0) return false;

    const rows = await transport.listSharedWorkspaces();
    const before = this.#sharingsOf(watched);

    for (const { key, text } of joins) {
      await this.#finishJoin(key, JSON.parse(text) as Join, rows).catch((error: unknown) =>
        onError("shared-workspace:join", error),
      );
    }
    for (const { id } of watched) {
      try {
        const isJoined = registry.get(id)?.shared?.role === "member";
        await (isJoined ? this.#reconcileJoined(id, rows) : this.#reconcileOwned(id, rows));
        await this.#followEpoch(id, rows);
      } catch (error) {
        onError(`shared-workspace:${id}`, error);
      }
    }
    return joins.length > 0 || before !== this.#sharingsOf(watched);
  }

  /** The account's list says whether a workspace is shared. The server can only end that. */
  async #reconcileOwned(id: string, rows: SharedWorkspaceRow[]): Promise<void> {
    const { accountId, registry, transport } = this.#deps;
    // After the server was restored from a backup, a sharing that had ended may go on there.
    for (const earlier of earlierLogsOf(registry.get(id) ?? { id })) {
      if (ownShareIn(rows, earlier)) await transport.unshareWorkspace(accountId, earlier);
    }
    const [ending] = this.#leftOver(`unshare:${id}`);
    if (ending) {
      // Another device may have shared it anew since.
      await this.#requireList();
      if (this.#isActive(id) && ending.text === this.#logOf(id)) return this.#makePrivate(id);
      this.#deps.memos.keepMemo(ending.key);
    }
    // Another run may begin a new log meanwhile.
    const log = this.#logOf(id);
    const isShared = ownShareIn(rows, log) !== undefined;
    const isWanted = this.#isActive(id) && !this.#isOutdated(id);
    const hasKey = isShared && isWanted && (await this.#hasKey(id));
    // The account may have got a new key, and another device may share the workspace under that.
    const isReplaced = isShared && !hasKey && (await this.#isKeyReplaced());
    if (isShared && isWanted && !isReplaced) return this.#reconcileMembers(id, hasKey);
    // Somebody else may have shared it, or the server was restored from a backup.
    if (isShared && !isReplaced) await transport.unshareWorkspace(accountId, log);
    if (this.#isActive(id)) await this.#followEnd(id, isReplaced);
    await this.#beginPrivateLog(id);
  }

  /** Notes that the sharing has ended. The user gets a notice, unless another device has ended it. */
  async #followEnd(id: string, isReplaced: boolean): Promise<void> {
    // Another device may have made it private, which is no news, or shared it anew.
    if (!(await this.#deps.readList()) || !this.#isActive(id)) return;
    const rows = await this.#deps.transport.listSharedWorkspaces();
    const own = rows.filter((row) => row.role === "owner" && row.workspace === this.#logOf(id));
    const isOver = isReplaced || this.#isUnderOtherKey(id);
    if (!isOver && own.some(({ status }) => status === "active")) return;
    const isNews = own.length === 0 || this.#isOutdated(id) || (await this.#isKeyReplaced());
    this.#endSharing(id, isNews ? await this.#endedForOwner(id) : undefined);
  }

  /** Removes uninvited members, makes a new key if necessary, and lets invited people in. */
  async #reconcileMembers(id: string, hasKey: boolean): Promise<void> {
    const { accountId, transport, onError } = this.#deps;
    const guests = this.#guests(id);
    const log = this.#logOf(id);
    const { members, departed, spentInvites } = await this.#roster(id);
    const invites = await this.#invitesTo(id);
    // The server could name invites that nobody has sent.
    const sent = guests.addresses();
    for (const invite of invites.filter((one) => sent.has(one.id))) {
      const isUsedUp = spentInvites.includes(invite.id) && !guests.mayHaveKey(invite.targetEmail);
      if (isUsedUp || !["pending", "accepted"].includes(invite.status)) guests.noteOver(invite);
    }
    // The server may name people whom nobody has let in. They are removed with the next new key.
    const inside = members.map(accountOf);
    // If the server was restored from a backup, a member may only be invited there.
    const waiting = invites
      .filter((invite) => ["invited", "joining"].includes(stateOf(invite, spentInvites) ?? ""))
      .map(({ targetEmail }) => normalizeEmail(targetEmail));
    const departedIds = departed.map(accountOf);
    const hasLeft = ({ account, email }: { account: string; email: string }) =>
      !inside.includes(account) && (departedIds.includes(account) || !waiting.includes(email));
    const goneNow = () => guests.members().filter(hasLeft);
    const refusedNow = () => this.#refusedAmong(id, invites, spentInvites);
    // Another device may have removed them, or let them in or invited them again.
    if (goneNow().length + refusedNow().length > 0) await this.#requireList();
    // It may also have shared the workspace anew, and these are the members of the earlier log.
    if (this.#logOf(id) !== log) {
      return this.#reconcileOwned(id, await transport.listSharedWorkspaces());
    }
    const [gone, refused] = [goneNow(), refusedNow()];
    const remove = refused.flatMap(({ acceptor }) => acceptor ?? []);
    try {
      const emails = gone.map(({ email }) => email).filter((one) => one && !waiting.includes(one));
      if (emails.length > 0) this.#tellWhoHasGone(id, emails);
      if (!hasKey || gone.length + remove.length > 0) await this.#rotate(id, remove);
      for (const invite of refused) guests.noteOver(invite);
    } finally {
      const staying = inside.filter((account) => !remove.includes(account));
      this.#clearCalendars(id, (store) => clearCalendarsOutside(store, [accountId, ...staying]));
    }
    for (const invite of invites) {
      if (stateOf(invite, spentInvites) !== "joining" || !guests.has(invite)) continue;
      await this.#admit(id, invite).catch((error: unknown) =>
        onError(`shared-workspace:${id}:admit`, error),
      );
    }
  }

  async #reconcileJoined(id: string, rows: SharedWorkspaceRow[]): Promise<void> {
    const { registry, transport } = this.#deps;
    const shared = registry.get(id)?.shared;
    if (!shared) return;
    const [leaving] = this.#leftOver(`leave:${id}`);
    if (leaving) {
      // The account's own list says whether they have joined anew since. The server could claim that.
      const isSame = leaving.text === (shared.inviteId ?? "");
      if (isSame) await this.#finishLeaving(id, shared);
      this.#deps.memos.keepMemo(leaving.key);
      if (isSame) return;
    }
    if (this.#isUnderOtherKey(id)) return this.#keepPrivately(id, { isNews: true });
    if (statusIn(rows, shared) === shared.status) return;
    // Removing it here removes it on all devices, so the latest changes to the list are read first.
    if (!(await this.#deps.readList())) return;
    const now = registry.get(id)?.shared;
    if (now?.role !== "member") return;
    const current = await transport.listSharedWorkspaces();
    const status = statusIn(current, now);
    if (status === now.status) return;
    if (status === "active") {
      this.#setSharing(id, { ...now, status: "active" });
    } else if (now.status === "pending") {
      await this.#dropJoin(id);
    } else {
      // The server also says "left" if the account has got another key, which nobody chose.
      const isNews =
        !hasLeft(now, current) || this.#deps.hasReplacedKey || (await this.#isKeyReplaced());
      await this.#keepPrivately(id, { isNews });
    }
  }

  // Keys

  async #beginSharing(id: string): Promise<void> {
    const { transport, sharingPublicKey, accountId, registry } = this.#deps;
    const workspace = nextLogOf(registry.get(id)!, "shared");
    const key = generateWorkspaceKey();
    const wrapped = this.#wrap(key, sharingPublicKey, { workspace, epoch: 1 });
    // If this fails, the list doesn't say yet that the workspace is shared, so it isn't.
    await transport.shareWorkspace(workspace, wrapped);
    const guests = this.#guests(id);
    guests.removeEverybody();
    guests.noteKey(1, key);
    guests.beginLog("shared");
    this.#setSharing(id, {
      owner: accountId,
      workspace,
      role: "owner",
      status: "active",
      epoch: 1,
    });
    await this.#deps.readList();
  }

  /** No number is used twice, even if the server has forgotten some of them. */
  #nextEpoch(id: string, keyEpoch: number): number {
    const lastEpoch = this.#guests(id).lastEpoch();
    const epoch = Math.max(keyEpoch, lastEpoch) + 1;
    // The server could make up the highest number there is, and no other key could follow.
    if (epoch > lastEpoch + 1e12) throw new Error("The account server has lost count of the keys.");
    return epoch;
  }

  /** Removes accounts and gives a new key to everybody who stays, in one step. */
  async #rotate(id: string, remove: string[]): Promise<void> {
    const { transport, accountId, sharingPublicKey } = this.#deps;
    const guests = this.#guests(id);
    const workspace = this.#logOf(id);
    const { keyEpoch } = await transport.sharedWorkspaceKeys(accountId, workspace);
    if (keyEpoch === null) throw new Error("This workspace is not shared");
    const { members } = await this.#roster(id);
    // Another device may have removed somebody, or let somebody in.
    await this.#requireList();
    // Members whom no device of this account has let in go too. Somebody else who can sign in may
    // have done it, or the server was restored from a backup in which they are still members.
    const isLeaving = (member: RosterMember) =>
      remove.includes(member.account) || (member.account !== accountId && !guests.isIn(member));
    const accounts = [...new Set([...remove, ...members.filter(isLeaving).map(accountOf)])];
    const emails = guests.emailsOf(accounts);
    // With another open invite, they could join again.
    for (const email of emails) await this.#withdraw(id, email);
    const key = generateWorkspaceKey();
    this.#requireOwned(id);
    const epoch = this.#nextEpoch(id, keyEpoch);
    const staying = members
      .filter((member) => !isLeaving(member))
      .map(({ account, email, publicKey: named }) => {
        const publicKey = account === accountId ? sharingPublicKey : named;
        if (!publicKey) throw new Error(`no sharing key published for ${email ?? account}`);
        return { account, publicKey };
      });
    const wraps = staying.map(({ account: member, publicKey }) => {
      return { member, wrappedKey: this.#wrap(key, publicKey, { workspace, epoch }) };
    });
    for (const email of emails) guests.removed(email);
    guests.noteKey(epoch, key);
    await this.#requireList();
    await transport.rotateWorkspaceKey(accountId, workspace, accounts, epoch, wraps);
    guests.keepOnly(staying);
    this.#noteEpoch(id, epoch);
  }

  /** Withdrawn invites that were accepted, so that these people wait to be let in. */
  #refusedAmong(id: string, invites: OutgoingInvite[], spent: string[]): OutgoingInvite[] {
    const guests = this.#guests(id);
    const isRefused = (invite: OutgoingInvite) =>
      guests.has(invite) === false && !guests.isOver(invite);
    return invites.filter((invite) => stateOf(invite, spent) === "joining" && isRefused(invite));
  }

  async #requireList(): Promise<void> {
    if (await this.#deps.readList()) return;
    throw new Error(CANNOT_SYNC);
  }

  /** Lets somebody in. They get the keys of all epochs, so that they can read the whole history. */
  async #admit(id: string, invite: OutgoingInvite): Promise<void> {
    const { transport, accountId } = this.#deps;
    const { id: inviteId, acceptor: account, acceptorPublicKey: publicKeyHex } = invite;
    // With a space in an account's id, its entry in the guest list could stand for two people.
    if (!isSafeId(account) || !publicKeyHex) return;
    const workspace = this.#logOf(id);
    const { keys } = await transport.sharedWorkspaceKeys(accountId, workspace);
    const publicKey = fromHex(publicKeyHex);
    const opened = this.#open(id, keys);
    const wraps = Array.from(opened, ([epoch, key]) => {
      return { epoch, wrappedKey: this.#wrap(key, publicKey, { workspace, epoch }) };
    });
    this.#guests(id).tieToKey(invite, publicKeyHex);
    this.#guests(id).letIn({ account, publicKey, email: invite.targetEmail });
    // Otherwise the account's other devices would remove this person again. One of them may just have
    // taken the invite back.
    await this.#requireList();
    if (!this.#guests(id).has(invite)) return;
    await transport.addWorkspaceMember(accountId, workspace, inviteId, wraps);
  }

  #wrap(key: Uint8Array, memberPublicKey: Uint8Array, place: KeyPlace): Uint8Array {
    return wrapWorkspaceKey(key, this.#deps.sharingPrivateKey, memberPublicKey, place);
  }

  #open(id: string, keys: WorkspaceKeys["keys"]): Map<number, Uint8Array> {
    const opened = openWorkspaceKeys(keys, {
      workspace: this.#logOf(id),
      memberPrivateKey: this.#deps.sharingPrivateKey,
      ownerPublicKey: undefined,
    });
    return this.#guests(id).ownKeysAmong(opened);
  }

  // Becoming shared and private

  async #refuseNested(engine: SyncEngine): Promise<void> {
    const { transport } = this.#deps;
    const shares = engine.perItemShares();
    const owned = shares.owned.filter((id) => !isItemDeleted(engine, id));
    if (shares.received.some((id) => !isReceivedGone(engine, id)))
      throw new Error(HAS_SHARED_ITEMS);
    const invites = owned.length > 0 ? await transport.listOutgoingInvites() : [];
    const invited = new Set(
      invites
        .filter(({ status }) => status === "pending")
        .map(({ payload }) => recordOf(payload).collectionId),
    );
    for (const id of owned) {
      const grants = invited.has(id) ? [] : await transport.listGrants(id).catch(() => []);
      if (invited.has(id) || grants.some(({ status }) => status === "active")) {
        throw new Error(HAS_SHARED_ITEMS);
      }
    }
    // The shared items were deleted, so no screen lets the user stop sharing them.
    for (const id of shares.received) await engine.leaveCollection(id);
    for (const id of shares.owned.filter((one) => !owned.includes(one))) {
      for (const { granteeAccount, status } of await transport.listGrants(id).catch(() => [])) {
        if (status === "active") await transport.revokeGrant(id, granteeAccount);
      }
    }
  }

  #endSharing(id: string, ended?: EndedSharing): void {
    const { shared } = this.#deps.registry.get(id) ?? {};
    if (!shared) return;
    this.#guests(id).endSharing();
    // Under a new key of the account, nobody can read the shared log any more.
    if (this.#isUnderOtherKey(id)) this.#guests(id).beginLog("private");
    this.#setSharing(id, { ...shared, status: "unshared" }, ended);
  }

  /**
   * Former members keep the keys of the shared log, and could go on writing there with the help of
   * the server. So the workspace goes on in another log once this device has read that one. Each
   * device then sends what the new log lacks.
   */
  async #beginPrivateLog(id: string): Promise<void> {
    const { registry, accountId, engineFor } = this.#deps;
    const isDue = () => !this.#isActive(id) && hasSharedLog(registry.get(id) ?? { id });
    if (!isDue() || (await this.#readToTheEnd(id)) !== "read" || !isDue()) return;
    this.#clearCalendars(id, (store) => clearCalendarsOutside(store, [accountId]));
    this.#guests(id).beginLog("private");
    this.#deps.refreshEngines();
    await this.#deps.readList();
    await engineFor(id)?.syncNow();
  }

  #isActive(id: string): boolean {
    return this.#deps.registry.get(id)?.shared?.status === "active";
  }

  /** The workspace was shared under another key of the account, so that sharing is over. */
  #isUnderOtherKey(id: string): boolean {
    const { shared } = this.#deps.registry.get(id) ?? {};
    return shared !== undefined && shared.key !== toHex(this.#deps.sharingPublicKey);
  }

  /** Earlier versions shared the first log, under keys that somebody else could have made. */
  #isOutdated(id: string): boolean {
    return this.#isUnderOtherKey(id) || this.#logOf(id) === id;
  }

  async #readToTheEnd(id: string): Promise<ReadToEnd> {
    const engine = this.#deps.engineFor(id);
    if (!engine) return "failed";
    // The remaining members get the last changes before the sharing ends.
    await engine.syncNow();
    return engine.readToEnd();
  }

  // Joining and leaving

  async #addJoin(join: Join): Promise<{ id: string; copyId?: string }> {
    const { owner, ownerEmail, workspace, inviteId, name, icon } = join;
    const { registry, refreshEngines } = this.#deps;
    const id = memberWorkspaceId(owner, workspace, inviteId);
    const copyId = await this.#keptWorkspace(join).catch(() => undefined);
    if (!registry.get(id)) {
      // The workspace is shared again, so the notice that its sharing has ended disappears.
      if (copyId) this.dismissEnded(copyId);
      const shared: WorkspaceSharing = {
        owner,
        workspace,
        role: "member",
        status: "pending",
        inviteId,
        key: toHex(this.#deps.sharingPublicKey),
        ...(ownerEmail && { ownerEmail }),
      };
      const createdAt = Date.now();
      registry.addWorkspace({ id, name, icon, encrypted: false, createdAt, shared });
    }
    refreshEngines();
    return { id, copyId };
  }

  /** Lists a workspace whose invite was accepted in an earlier run that was interrupted. */
  async #finishJoin(key: Memo, join: Join, rows: SharedWorkspaceRow[]): Promise<void> {
    if (isLive(join.inviteId, rows) && !this.#joined(join)) await this.#addJoin(join);
    this.#deps.memos.keepMemo(key);
  }

  #joined({ owner, workspace }: JoinPlace): SyncedWorkspace | undefined {
    const entries = this.#deps.registry.list();
    return entries.find(
      ({ shared }) => shared?.role === "member" && isOf(shared, owner, workspace),
    );
  }

  /** The newest private copy that this account has kept of a workspace to which it is invited again. */
  async #keptWorkspace({
    owner,
    ownerEmail,
    workspace,
    name,
  }: JoinPlace): Promise<string | undefined> {
    const { transport, registry } = this.#deps;
    const rows = await transport.listSharedWorkspaces();
    const copies = registry.list().filter(({ name: copyName, shared, ended }) => {
      const isTheirs = ownerEmail !== undefined && ended?.emails.includes(ownerEmail);
      if (shared || ended?.role !== "member" || !ended.workspace || !isTheirs) return false;
      const log = ended.workspace;
      const isOver = !rows.some((row) => row.status === "active" && isOf(row, owner, log));
      // The owner may have a new account, or may have created a lost workspace again.
      return log === workspace || (copyName === name && isOver);
    });
    return copies.sort((one, other) => other.ended!.endedAt - one.ended!.endedAt)[0]?.id;
  }

  async #finishLeaving(id: string, { owner, workspace, status }: WorkspaceSharing): Promise<void> {
    try {
      await this.#deps.transport.leaveSharedWorkspace(owner, workspace);
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
    if (status !== "pending") return this.#keepPrivately(id);
    // Another device of this account may have been let in in the meantime.
    if (!(await this.#deps.readList())) return;
    if (this.#deps.registry.get(id)?.shared?.status === "pending") await this.#dropJoin(id);
    else await this.#keepPrivately(id);
  }

  async #dropJoin(id: string): Promise<void> {
    if (this.#deps.registry.removeJoined(id)) this.#deps.refreshEngines();
    else await this.#keepPrivately(id);
  }

  async #keepPrivately(id: string, { isNews = false } = {}): Promise<void> {
    const { registry, engineFor } = this.#deps;
    const shared = registry.get(id)?.shared;
    if (!shared) return;
    if (shared.inviteId) this.#guests(id).noteLeft(shared.inviteId);
    this.#setSharing(id, undefined, {
      role: "member",
      emails: shared.ownerEmail ? [shared.ownerEmail] : [],
      workspace: shared.workspace,
      endedAt: Date.now(),
      ...(isNews && { isNews }),
    });
    await engineFor(id)?.syncNow();
  }

  /**
   * If the process ends, the next start completes the work. After a failure, the user decides, unless
   * it is unsure what has become of the work. Then the memo stays for the next `reconcile`.
   */
  async #withMemo<T>(
    key: Memo,
    text: string,
    work: () => Promise<T>,
    isUnsure: (error: unknown) => boolean = () => false,
  ): Promise<T> {
    const { memos, underWay } = this.#deps;
    let stays = false;
    underWay.add(key);
    memos.keepMemo(key, text);
    try {
      return await work();
    } catch (error) {
      stays = isUnsure(error);
      throw error;
    } finally {
      underWay.delete(key);
      if (!stays) memos.keepMemo(key);
    }
  }

  /** The members of an own workspace, as the server knows them. */
  #roster(id: string): Promise<WorkspaceRoster> {
    return this.#deps.transport.sharedWorkspaceRoster(this.#deps.accountId, this.#logOf(id));
  }

  #logOf(id: string): string {
    return logOf(this.#deps.registry.get(id) ?? { id });
  }

  #guests(id: string): GuestList {
    return new GuestList(this.#deps.registry, id);
  }

  /** Notes a member's new epoch if its key opens. With a made-up one, nothing could be sent. */
  async #followEpoch(id: string, rows: SharedWorkspaceRow[]): Promise<void> {
    const { registry, transport, sharingPrivateKey } = this.#deps;
    const { shared } = registry.get(id) ?? {};
    if (shared?.role !== "member") return;
    const { owner, workspace } = shared;
    const epoch = rows.find((row) => isOf(row, owner, workspace))?.keyEpoch ?? 0;
    if (epoch <= (shared.epoch ?? 0)) return;
    const { keys } = await transport.sharedWorkspaceKeys(owner, workspace);
    const named = await transport.sharedWorkspaceOwnerKey(owner, workspace);
    const opened = openWorkspaceKeys(keys, {
      workspace,
      memberPrivateKey: sharingPrivateKey,
      ownerPublicKey: this.#guests(id).firstOwnerKey(named),
    });
    if (opened.has(epoch)) this.#noteEpoch(id, epoch);
  }

  #noteEpoch(id: string, epoch: number): void {
    const { shared, ended } = this.#deps.registry.get(id) ?? {};
    if (shared?.status === "active") this.#setSharing(id, { ...shared, epoch }, ended);
  }

  /** The memos of changes that an earlier run has begun. */
  #leftOver(prefix: Memo): { key: Memo; text: string }[] {
    const { memos, underWay } = this.#deps;
    return memos.memos(prefix).filter(({ key }) => !underWay.has(key));
  }

  async #isKeyReplaced(): Promise<boolean> {
    const { transport, sharingPublicKey } = this.#deps;
    const { publicKey } = await transport.getSharingKey();
    return publicKey !== null && publicKey !== toHex(sharingPublicKey);
  }

  /** Whether the newest workspace key may be used: the server may have lost a later one. */
  async #hasKey(id: string): Promise<boolean> {
    const { transport, accountId } = this.#deps;
    const { keys } = await transport.sharedWorkspaceKeys(accountId, this.#logOf(id));
    const newest = Math.max(...keys.map(({ epoch }) => epoch));
    const isHere = () =>
      newest >= this.#guests(id).leastEpoch() && this.#open(id, keys).has(newest);
    if (isHere()) return true;
    // Another device may have made it a moment ago.
    await this.#requireList();
    return isHere();
  }

  async #endedForOwner(id: string): Promise<EndedSharing> {
    // The server may name people whom nobody has invited, and the user is offered to invite all again.
    const accepted = (await this.#invitesTo(id)).filter(
      (invite) => invite.status === "accepted" && this.#guests(id).has(invite),
    );
    const emails = [...new Set(accepted.map(({ targetEmail }) => normalizeEmail(targetEmail)))];
    return { role: "owner", emails, endedAt: Date.now(), isNews: true };
  }

  /** Tells the owner who has left, either by choice or because their account got another key. */
  #tellWhoHasGone(id: string, emails: string[]): void {
    for (const email of emails) this.#guests(id).removed(email);
    const { shared } = this.#requireOwned(id);
    this.#setSharing(id, shared, { role: "owner", emails, endedAt: Date.now(), isNews: true });
  }

  #setSharing(id: string, sharing: WorkspaceSharing | undefined, ended?: EndedSharing): void {
    const key = toHex(this.#deps.sharingPublicKey);
    this.#deps.registry.setShared(id, sharing && { ...sharing, key }, ended);
    this.#deps.refreshEngines();
  }

  #sharingsOf(entries: SyncedWorkspace[]): string {
    const { registry } = this.#deps;
    return JSON.stringify(
      entries.map(({ id }) => [id, registry.get(id)?.shared, registry.get(id)?.ended]),
    );
  }

  #requireOwned(id: string): SyncedWorkspace & { shared: WorkspaceSharing } {
    const entry = this.#deps.registry.get(id);
    const shared = entry?.shared;
    if (shared?.role !== "owner" || shared.status !== "active" || this.#isUnderOtherKey(id)) {
      throw new Error("Only the owner of a shared workspace can do that");
    }
    return { ...entry!, shared };
  }

  async #openInvites(id: string): Promise<OutgoingInvite[]> {
    return (await this.#invitesTo(id)).filter((invite) => stateOf(invite, []) === "invited");
  }

  async #invitesTo(id: string): Promise<OutgoingInvite[]> {
    const invites = await this.#deps.transport.listOutgoingInvites();
    return invites
      .filter(({ payload }) => workspacePayload(payload)?.workspace === this.#logOf(id))
      .map((invite) => this.#guests(id).asSent(invite));
  }

  /** If this fails, the next `reconcile` does it again. */
  #clearCalendars(id: string, clear: (store: SyncedStore) => void): void {
    try {
      const store = this.#deps.storeFor(id);
      if (store) clear(store);
    } catch (error) {
      this.#deps.onError(`shared-workspace:${id}:calendars`, error);
    }
  }
}

function isItemDeleted(engine: SyncEngine, collectionId: string): boolean {
  const rule = engine.ruleOf(collectionId);
  if (rule?.kind === "folder") return engine.isDeleted(rule.rootId);
  return rule?.kind === "list" && engine.isDeleted(rule.docId);
}

interface JoinPlace {
  owner: string;
  ownerEmail?: string;
  workspace: string;
  name: string;
}

interface Attempt {
  id: string;
  email: string;
  invites: string[];
}

interface Join extends JoinPlace {
  inviteId: string;
  icon: string;
}

/** The account's state in the workspace on the server; "unshared" if it is no member. */
function statusIn(
  rows: SharedWorkspaceRow[],
  { owner, workspace }: WorkspaceSharing,
): WorkspaceSharing["status"] {
  const live = rows
    .filter((row) => row.role === "member" && row.status === "active")
    .filter((row) => isOf(row, owner, workspace))
    .map(({ memberStatus }) => memberStatus);
  if (live.includes("active")) return "active";
  return live.includes("invited") ? "pending" : "unshared";
}

function ownShareIn(rows: SharedWorkspaceRow[], logName: string): SharedWorkspaceRow | undefined {
  return rows.find(
    ({ role, workspace, status }) =>
      role === "owner" && workspace === logName && status === "active",
  );
}

function isLive(inviteId: string, rows: SharedWorkspaceRow[]): boolean {
  return rows.some(
    (row) =>
      row.inviteId === inviteId &&
      (row.memberStatus === "invited" || row.memberStatus === "active"),
  );
}

/** Whether the account has left by choice, for example on another device. */
function hasLeft({ inviteId }: WorkspaceSharing, rows: SharedWorkspaceRow[]): boolean {
  return rows.some((row) => row.inviteId === inviteId && row.memberStatus === "left");
}

const accountOf = ({ account }: { account: string }): string => account;

function stateOf(
  { id, status, expiresAt }: OutgoingInvite,
  spent: string[],
): InvitedPerson["status"] | undefined {
  if (status === "accepted") return spent.includes(id) ? "gone" : "joining";
  return status === "pending" && Date.parse(expiresAt) > Date.now() ? "invited" : undefined;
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
