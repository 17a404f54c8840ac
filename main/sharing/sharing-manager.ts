// Shares single items of a private workspace: folders, lists, or the to-dos of a tag. Who may use
// them depends only on what the owner's devices can write: the guest list, the grants on the
// server and the memos on this device. The list of people in the document only shows the result.
//
// The process may end after any step. `reconcileShares` completes what a memo says has begun.

import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { Document } from "../../shared/documents.ts";
import { recordOf, textOf } from "../../shared/json.ts";
import { parentIdOf } from "../../shared/notes-order.ts";
import {
  normalizeEmail,
  normalizeTag,
  type BlockedSender,
  type EndedShare,
  type IncomingInvite,
  type ReceivedShare,
  type SenderReport,
  type SharedCollection,
  type SharedPlace,
  type SharePerson,
  type SharePersonInput,
  type ShareRole,
  type ShareView,
} from "../../shared/sharing.ts";
import { TAG_SHARE_TYPE, TODO_TYPE } from "../../shared/todos.ts";
import { fromHex } from "../crypto/encodings.ts";
import type { SerialQueue } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import { isMissing, SyncApiError } from "../sync/client/net.ts";
import type { OutgoingInvite } from "../sync/client/sharing-calls.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import type { Memo as EngineMemo } from "../sync/engine/marks.ts";
import type { SyncEngine } from "../sync/engine/sync-engine.ts";
import type { SyncedStore } from "../sync/engine/types.ts";
import type { SharedItem, ShareRule } from "../sync/records/log-record.ts";
import type { GuestList } from "./guest-list.ts";
import { allShares, isReceivedGone, shareOf, writeShare } from "./share-configs.ts";

export interface SharingManagerOptions {
  store: SyncedStore;
  engine: SyncEngine;
  transport: SyncTransport;
  workspaceId: string;
  /** The address to which others send invites for this account, if it is known. */
  ownEmail?: string | null;
  isWorkspaceShared: () => boolean;
  /** All managers of a workspace share this queue, so that changes don't overlap. */
  queue: SerialQueue;
  guests: GuestList;
  /** Those of the account's other workspaces. */
  otherGuests: () => GuestList[];
  /**
   * Reads the account's list of workspaces, because its other devices may have added guests. Fails if
   * that isn't possible.
   */
  readList: () => Promise<void>;
  /** Fails if the account has another key by now. Call this before somebody is invited. */
  requireOwnKey: () => Promise<void>;
}

/** What this device knows about an invite. Unlike the document, other people can't change this. */
interface Memo {
  collectionId: string;
  inviteId: string;
  /** The latest role. The invite itself only contains the first one. */
  role?: ShareRole;
  removal?: "stop" | "full";
  /** The change has begun and still has to be completed. */
  isOwed?: boolean;
  areKeysNew?: boolean;
  /** What had been taken out when new keys were made for this person. */
  keysSince?: string;
  /** New keys were made, but without having heard of the account's other devices. */
  hasFirstKeys?: boolean;
}

/** The value of an `ended:` memo until the user has read the notice. The engine sets it, too. */
const UNREAD = "1";
const GONE = { status: "revoked", hasLeft: true } as const;
const ALL_IS_SHARED = "Everything in a shared workspace is already shared with its members.";
const EARLIER_SHARE =
  "This invite is to something that an earlier version of Velmora has shared. Ask its owner to share a new folder or list in its place.";
const ACCEPT_ELSEWHERE =
  "You can't accept shared items into a shared workspace. Switch to a private workspace, then accept it there.";
const mayHaveCome = (failure: string) =>
  `${failure} Your answer may have arrived all the same. Then what was shared with you comes by itself.`;
const NOT_YOURS = "This was shared with you. Only its owner can decide who else has it.";

export const CANNOT_SYNC = "This device can't sync just now. Try again.";

export class SharingManager {
  readonly #options: SharingManagerOptions;

  constructor(options: SharingManagerOptions) {
    this.#options = options;
  }

  // What the owner does

  shareFolder(folderId: string, people: SharePersonInput[]): Promise<ShareView> {
    return this.#shareDocument({ kind: "folder", rootId: folderId }, folderId, people);
  }

  shareList(listId: string, people: SharePersonInput[]): Promise<ShareView> {
    return this.#shareDocument({ kind: "list", docId: listId }, listId, people);
  }

  shareTag(name: string, people: SharePersonInput[], space = "personal"): Promise<ShareView> {
    return this.#inTurn(async () => {
      this.#refuseWhereAllIsShared();
      const { store, engine } = this.#options;
      const tag = normalizeTag(name);
      if (!tag) throw new Error("Say which tag to share.");
      const find = () =>
        store.list({ type: TAG_SHARE_TYPE, space }).find(({ data }) => data.tag === tag);
      const found = find();
      // Two devices may share the tag at the same time. It must be one share, with one list of people.
      const newId = engine.newCollectionId(JSON.stringify([space, tag]));
      const share = await this.#register({ kind: "tag", tag }, found && shareOf(found), newId);
      const document =
        find() ??
        store.create({
          id: `tag-${newId.slice(-32)}`,
          type: TAG_SHARE_TYPE,
          title: `Shared tag: ${tag}`,
          space,
          data: { tag, ...share },
        });
      return this.#invite(this.#nameCollection(document.id, share), people);
    });
  }

  /** If the collection was lost with an earlier key of this account, the item gets a new one. */
  async addPerson(collectionId: string, person: SharePersonInput): Promise<ShareView> {
    this.#refuseWhereAllIsShared();
    const { kind, docId } = this.#requireShare(collectionId);
    if (kind === "folder") return this.shareFolder(docId, [person]);
    if (kind === "list") return this.shareList(docId, [person]);
    const { data, space } = this.#options.store.get(docId)!;
    return this.shareTag(data.tag as string, [person], space);
  }

  changeRole(collectionId: string, email: string, role: ShareRole): Promise<ShareView> {
    return this.#inTurn(async () => {
      const share = this.#requireShare(collectionId);
      requirePerson(share, email);
      return this.#changeRoles(share, email, role);
    });
  }

  /** Changes every invite to this person, as two devices of the owner may each have sent one. */
  async #changeRoles(share: ShareView, email: string, role: ShareRole): Promise<ShareView> {
    for (const person of share.people) {
      if (isActive(person, email)) await this.#changeRole(share, person, role);
    }
    return this.#latest(share);
  }

  async #changeRole(
    share: ShareView,
    { inviteId, status }: SharePerson,
    role: ShareRole,
  ): Promise<void> {
    const memo: Memo = { collectionId: share.collectionId, inviteId, role };
    if (status === "pending") {
      this.#keep(memo);
      this.#edit(share, inviteId, { role });
      return;
    }
    this.#keep({ ...memo, isOwed: true });
    try {
      await this.#grantAnew(memo, role);
    } catch (error) {
      // There was no change, so there is nothing to complete.
      this.#forget(inviteId);
      throw error;
    }
    this.#edit(share, inviteId, { role });
    this.#forget(inviteId);
  }

  /**
   * Withdraws every invite to this person, as two devices of the owner may each have sent one. This is
   * noted before anything waits for the server, as the window may be closed meanwhile.
   */
  async removePerson(
    collectionId: string,
    email: string,
    mode?: "stop" | "full",
  ): Promise<ShareView> {
    const known = this.#requireShare(collectionId);
    requirePerson(known, email);
    this.#options.guests.removed(email, collectionId);
    const removal = mode === "full" ? "full" : "stop";
    for (const person of known.people) {
      const { inviteId, status } = person;
      if (!isActive(person, email)) continue;
      const invite = { id: inviteId, targetEmail: email };
      if (status === "pending") this.#options.guests.noteOver(invite, collectionId);
      this.#keep({ collectionId, inviteId, removal, isOwed: true });
    }
    return this.#inTurn(async () => {
      const isOwed = (memo: Memo) => memo.isOwed && memo.collectionId === collectionId;
      for (const memo of this.#memos().filter(isOwed)) await this.#finish(memo);
      const share = this.#latest(known);
      const invites = invitesTo(collectionId, await this.#sentInvites());
      await this.#addEarlierGuests(share, invites);
      await this.#followGrants(this.#latest(share), invites);
      // If this fails, the next `reconcileShares` does it.
      await this.#endOrResume(this.#latest(share)).catch(() => {});
      return this.#latest(share);
    });
  }

  listShares(): ShareView[] {
    return allShares(this.#options.store);
  }

  hasOwnShares(): boolean {
    const { owned, received } = this.#options.engine.perItemShares();
    return (
      owned.length > 0 ||
      this.listShares().some(({ collectionId }) => !received.includes(collectionId))
    );
  }

  /** Lets in people who have accepted, and completes changes that an earlier run has begun. */
  reconcileShares(): Promise<{ grantsCreated: number }> {
    return this.#inTurn(async () => {
      const { engine } = this.#options;
      const failures: unknown[] = [];
      const attempt = async (work: () => Promise<unknown>) => {
        try {
          await work();
        } catch (error) {
          failures.push(error);
        }
      };
      for (const memo of this.#memos()) if (memo.isOwed) await attempt(() => this.#finish(memo));
      await attempt(() => this.#grantNewKeys());

      for (const share of this.listShares()) await attempt(() => this.#endLost(share));
      let grantsCreated = 0;
      const ownShares = () => this.listShares().filter((share) => this.#isOwn(share));
      let shares = ownShares();
      let invites: OutgoingInvite[] = [];
      try {
        if (shares.length > 0) invites = await this.#sentInvites();
      } catch (error) {
        // The window names everybody all the same, even if the server never answers this.
        for (const share of shares) this.#addMissingPeople(share, []);
        throw error;
      }
      if (shares.some((share) => invites.some((invite) => this.#isNews(share, invite)))) {
        await this.#catchUp();
        shares = ownShares();
      }
      for (const share of shares) {
        const { docId, collectionId } = share;
        const own = invitesTo(collectionId, invites);
        await attempt(async () => {
          await this.#addEarlierGuests(share, own);
          await this.#followGrants(share, own);
        });
        // This is noted, because the server could say later that they were accepted.
        const ended = own.filter((invite) => isOver(invite) && this.#isGuest(invite));
        for (const invite of ended) this.#options.guests.noteOver(invite, collectionId);
        this.#addMissingPeople(share, own);
        for (const person of this.#read(docId)?.people ?? []) {
          const invite = own.find(({ id }) => id === person.inviteId);
          // The invite was refused or has expired or ended. The person can then be invited again.
          if (person.status === "pending" && invite && isOver(invite)) {
            this.#edit(share, person.inviteId, { status: "revoked" });
            // The server could say this of somebody who has the key.
            if (this.#options.guests.mayHaveKey(person.email, collectionId)) {
              await attempt(() => this.#shutOut(share, person.inviteId));
            }
            continue;
          }
          if (person.status !== "pending" || !invite || !isAccepted(invite)) continue;
          if (normalizeEmail(invite.targetEmail) !== person.email) continue;
          await attempt(async () => {
            if (await this.#letIn(docId, collectionId, person, invite)) grantsCreated++;
          });
        }
        await attempt(() => this.#endOrResume(share));
      }
      for (const id of engine.perItemShares().owned) await attempt(() => this.#endUnnamed(id));
      await attempt(() => engine.resumePendingReencrypt());
      if (failures.length > 0) throw failures[0];
      return { grantsCreated };
    });
  }

  // What the recipient does

  async listIncomingInvites(): Promise<IncomingInvite[]> {
    const invites = await this.#options.transport.listIncomingInvites();
    return invites.flatMap((invite) => {
      const { kind, role, collectionId } = recordOf(invite.payload);
      // Anybody can send an invite, and its pictures would hold up the window.
      const payload = {
        role: textOf(role).slice(0, 20),
        collectionId: textOf(collectionId).slice(0, 200),
      };
      return kind === "workspace" ? [] : { ...invite, payload };
    });
  }

  /** The shared documents arrive when a device of the owner has let this account in. */
  async acceptInvite(id: string): Promise<void> {
    const { transport, engine, workspaceId, isWorkspaceShared, guests, readList } = this.#options;
    if (isWorkspaceShared()) throw new Error(ACCEPT_ELSEWHERE);
    const invite = (await transport.listIncomingInvites()).find((one) => one.id === id);
    const { collectionId } = recordOf(invite?.payload);
    // Nothing proves who has made a share of an earlier version, and the server could pass off any as
    // one. With a space or an "@", its id could also say something else in the guest list.
    const isListed = guests.hasBegun(String(collectionId)) && /^[\w-]+$/.test(String(collectionId));
    if (invite && !isListed) throw new Error(EARLIER_SHARE);
    if (typeof collectionId === "string") {
      guests.accepted(collectionId, invite?.fromEmail, id);
      // The account's other devices only accept documents of shares that are in this list.
      await readList();
    }
    try {
      await transport.acceptInvite(id, workspaceId);
    } catch (error) {
      if (!(error instanceof SyncApiError)) throw new Error(mayHaveCome(errorText(error)));
      guests.declined(id);
      throw error;
    }
    // It may have failed elsewhere before, or it moves here.
    for (const other of this.#options.otherGuests()) other.gaveBack(String(collectionId));
    // The invite is accepted anyway, and the next sync asks again.
    await engine.refreshSharedCollections().catch(() => {});
  }

  async declineInvite(id: string): Promise<void> {
    const { engine, guests, otherGuests, transport } = this.#options;
    for (const each of [guests, ...otherGuests()]) each.declined(id);
    await transport.declineInvite(id);
    // It may have come all the same.
    await engine.refreshSharedCollections().catch(() => {});
  }

  /** Returns whether something has changed that others share with this account. */
  refreshShared(): Promise<boolean> {
    return this.#options.engine.refreshSharedCollections();
  }

  isViewOnly(docId: string): boolean {
    return this.#options.engine.isViewOnly(docId);
  }

  /** Says of each document who shares it. What it says about itself is up to its owner. */
  sharedWithMe(): SharedCollection[] {
    const { engine } = this.#options;
    return engine.sharedCollections().map(({ collectionId, role }) => {
      const ids = engine.documentsReceived(collectionId);
      const takenOut = new Set(engine.documentsTakenOutOf(collectionId));
      const email = engine.memo(`from:${collectionId}`);
      const hasEnded = engine.memo(`ended:${collectionId}`) !== undefined;
      return {
        collectionId,
        role: role === "editor" ? "editor" : "viewer",
        documents: Object.fromEntries(ids.map((id) => [id, takenOut.has(id) ? "out" : "in"])),
        ...(email && { email }),
        ...(hasEnded && { hasEnded }),
      };
    });
  }

  /** The account's own and received shares that have ended, until the user has read the notice. */
  endedShares(): EndedShare[] {
    const { engine } = this.#options;
    const ended = engine.memos("ended:").filter(({ text }) => text === UNREAD);
    if (ended.length === 0) return [];
    const known = this.receivedShares();
    return ended.flatMap(({ key }): EndedShare[] => {
      const collectionId = key.slice("ended:".length);
      const share = known.find((one) => one.collectionId === collectionId);
      const email = engine.memo(`from:${collectionId}`);
      const from = { ...(email && { email }) };
      if (share) return [{ collectionId, title: share.title, kind: share.kind, ...from }];
      const lost = this.listShares().find((one) => one.collectionId === collectionId);
      if (!lost) return [];
      const { title: name, data } = this.#options.store.get(lost.docId)!;
      const title = lost.kind === "tag" ? String(data.tag) : name;
      // Whoever shares something with the user could write anybody into it.
      const people = email ? [] : lost.people.filter(({ hasLeft }) => hasLeft);
      return people.length > 0
        ? [{ collectionId, title, people: people.map(({ email, role }) => ({ email, role })) }]
        : [{ collectionId, title, ...from, isOwnCopy: true }];
    });
  }

  endedRead(collectionId: string): void {
    this.#options.engine.keepMemo(`ended:${collectionId}`, "read");
  }

  isWithOthers(docId: string): boolean {
    const { engine, isWorkspaceShared } = this.#options;
    if (isWorkspaceShared() || engine.isReceived(docId)) return true;
    const ids = engine.collectionsOf(docId);
    return this.listShares().some(
      ({ collectionId, people }) =>
        ids.includes(collectionId) && people.some(({ status }) => status === "accepted"),
    );
  }

  /** The shares whose people could read the document if it were stored like this. */
  sharesOf(document: Document): SharedPlace[] {
    const { engine, store } = this.#options;
    const ids = engine.collectionsOf(document.id, document);
    if (ids.length === 0) return [];
    if (engine.isReceived(document.id)) {
      return this.receivedShares().filter(({ collectionId }) => ids.includes(collectionId));
    }
    const shares = this.listShares().filter(
      ({ collectionId, people }) =>
        ids.includes(collectionId) && people.some(({ status }) => status !== "revoked"),
    );
    return shares.map(({ collectionId, kind, docId }) => {
      const { title, data } = store.get(docId)!;
      return { collectionId, kind, title: kind === "tag" ? String(data.tag) : title };
    });
  }

  isReceived(docId: string): boolean {
    return this.#options.engine.isReceived(docId);
  }

  isFromOthers(docId: string): boolean {
    return this.#options.engine.isFromOthers(docId);
  }

  receivedShares(): ReceivedShare[] {
    const { engine, store } = this.#options;
    const named = this.listShares();
    return this.sharedWithMe().flatMap(({ collectionId, role, documents }) => {
      const share = named.find(
        (one) => one.collectionId === collectionId && Object.hasOwn(documents, one.docId),
      );
      if (share) {
        const title = store.get(share.docId)?.title ?? "";
        return { collectionId, role, kind: share.kind, title };
      }
      if (isReceivedGone(engine, collectionId)) return [];
      const items = engine.documentsReceived(collectionId).flatMap((id) => store.get(id) ?? []);
      // The owner shares the same documents in a new collection. The next update removes this one.
      const hasEnded = engine.memo(`ended:${collectionId}`) !== undefined;
      if (hasEnded && items.every(({ id }) => engine.collectionsOf(id).length > 1)) return [];
      if (items.some(({ type }) => type !== TODO_TYPE)) {
        // The owner has deleted the folder itself but not its documents, or hides that it is shared.
        const ids = new Set<string | undefined>(items.map(({ id }) => id));
        const top = items.filter((item) => !ids.has(parentIdOf(item)));
        const title = top.map((item) => item.title).join(", ");
        return { collectionId, role, kind: top[0]?.type === "list" ? "list" : "folder", title };
      }
      const tags = items
        .map((item) => new Set(item.tags.map(normalizeTag)))
        .reduce<Set<string> | undefined>(
          (common, own) => common?.intersection(own) ?? own,
          undefined,
        );
      return { collectionId, role, kind: "tag", title: [...(tags ?? [])].join(", ") };
    });
  }

  /** Sends the last changes and leaves the share. This account's devices lose its documents. */
  leaveShare(collectionId: string): Promise<void> {
    return this.#inTurn(async () => {
      const { engine, guests, readList } = this.#options;
      await engine.syncNow();
      // The account's other devices hear of it first. Otherwise they would think that the owner has
      // ended the share, and keep its documents.
      guests.gaveBack(collectionId);
      try {
        await readList();
        await engine.leaveCollection(collectionId);
      } catch (error) {
        guests.accepted(collectionId);
        throw error;
      }
      await engine.syncNow();
    });
  }

  listBlockedSenders(): Promise<BlockedSender[]> {
    return this.#options.transport.listBlockedSenders();
  }

  async blockSender(email: string): Promise<void> {
    await this.#options.transport.blockSender(normalizeEmail(email));
  }

  unblockSender(email: string): Promise<void> {
    return this.#options.transport.unblockSender(normalizeEmail(email));
  }

  async reportSender(report: SenderReport): Promise<void> {
    const { email, reason, note, inviteId } = report;
    await this.#options.transport.reportSender({
      email: normalizeEmail(email),
      reason,
      ...(note?.trim() && { note: note.trim() }),
      ...(inviteId && { inviteId }),
    });
  }

  #inTurn<T>(operation: () => Promise<T>): Promise<T> {
    return this.#options.queue.run(operation);
  }

  #refuseWhereAllIsShared(): void {
    if (this.#options.isWorkspaceShared()) throw new Error(ALL_IS_SHARED);
  }

  // Shares

  #shareDocument(
    rule: Exclude<SharedItem, { kind: "tag" }>,
    docId: string,
    people: SharePersonInput[],
  ): Promise<ShareView> {
    return this.#inTurn(async () => {
      this.#refuseWhereAllIsShared();
      const { store, engine } = this.#options;
      const document = store.get(docId);
      if (document?.type !== rule.kind) throw new Error(`no ${rule.kind} with id ${docId}`);
      if (engine.isReceived(docId)) throw new Error(NOT_YOURS);
      const newId = engine.newCollectionId(docId);
      const share = await this.#register(rule, shareOf(document), newId);
      return this.#invite(this.#nameCollection(docId, share), people);
    });
  }

  async #register(
    rule: SharedItem,
    known: ShareView | undefined,
    newId: string,
  ): Promise<Pick<ShareView, "collectionId" | "people">> {
    const { engine } = this.#options;
    // Another device of the account may have created it, and its key may still be on the way.
    if (known && !engine.holdsCollection(known.collectionId)) await engine.syncNow();
    const fits = (id: string) => sameRule(engine.ruleOf(id), rule);
    const taken = this.listShares().map((share) => share.collectionId);
    const isKnown = known !== undefined && fits(known.collectionId);
    const collectionId = isKnown
      ? known.collectionId
      : (engine.perItemShares().owned.find((id) => fits(id) && !taken.includes(id)) ?? newId);
    await engine.ensureOwnedCollection(collectionId, { collectionId, ...rule });
    return { collectionId, people: isKnown ? known.people : [] };
  }

  /** Stores the collection's id in the document, before anybody is invited. */
  #nameCollection(docId: string, share: Pick<ShareView, "collectionId" | "people">): ShareView {
    if (this.#read(docId)?.collectionId !== share.collectionId) {
      writeShare(this.#options.store, docId, share);
    }
    const shared = this.#read(docId);
    if (!shared) throw new Error("What you are sharing has just been deleted.");
    return shared;
  }

  async #invite(share: ShareView, people: SharePersonInput[]): Promise<ShareView> {
    const { transport, guests, readList, requireOwnKey, ownEmail } = this.#options;
    const { docId, collectionId } = share;
    for (const { email: address, role } of people) {
      const email = normalizeEmail(address);
      const known = activePerson(this.#latest(share), email);
      if (known) {
        // They may be waiting with an invite that was never added to the guest list.
        this.#noteGuest(this.#latest(share), email);
        // The application may have ended before their invite was sent.
        if (known.status === "pending") {
          const sent = transport.createInvite(email, { collectionId, role }, known.inviteId);
          await sent.catch((error: unknown) => {
            if (!isConflict(error)) throw error;
          });
        }
        if (known.role !== role) await this.#changeRoles(this.#latest(share), email, role);
        continue;
      }
      // The window takes an item that names this address for somebody else's.
      if (email === normalizeEmail(ownEmail ?? "")) throw new Error("That is your own address.");
      await requireOwnKey();
      const inviteId = randomUUID();
      guests.invited(email, inviteId, collectionId);
      // This comes first: whoever may come in has to stand in the list that the user sees.
      this.#add(docId, { email, role, inviteId, status: "pending" });
      try {
        // The account's other devices must know of the invite, or they would refuse this person.
        await readList();
        await transport.createInvite(email, { collectionId, role }, inviteId);
      } catch (error) {
        // The server may have it all the same.
        guests.noteOver({ id: inviteId, targetEmail: email }, collectionId);
        this.#drop(docId, inviteId);
        throw error;
      }
    }
    return this.#latest(share);
  }

  /** The user wants this person as a guest, whichever invite they use. */
  #noteGuest({ collectionId, people }: ShareView, email: string): void {
    for (const person of people) {
      if (!isActive(person, email)) continue;
      const { guests } = this.#options;
      // A later invite would let the server name another public key for them.
      const isKnown = guests.has({ id: person.inviteId, targetEmail: email }, collectionId);
      if (!isKnown) guests.invited(email, person.inviteId, collectionId);
      // A removal that has failed must not be completed any more.
      if (this.#memo(person.inviteId)?.removal) this.#forget(person.inviteId);
    }
  }

  /** Somebody may also have written the collection's id into another document. */
  #ownShare(collectionId: string): ShareView | undefined {
    return this.listShares().find(
      (share) => share.collectionId === collectionId && this.#isOwn(share),
    );
  }

  #requireShare(collectionId: string): ShareView {
    const { engine } = this.#options;
    const share =
      this.#ownShare(collectionId) ??
      this.listShares().find((one) => one.collectionId === collectionId);
    if (!share) throw new Error("This is not shared any more.");
    if (engine.perItemShares().received.includes(collectionId)) throw new Error(NOT_YOURS);
    return share;
  }

  #isOwn({ docId, kind, collectionId }: ShareView): boolean {
    const { engine, store } = this.#options;
    const known = engine.ruleOf(collectionId);
    const rule = known?.kind === "ended" ? known.before : known;
    if (rule?.kind !== kind) return false;
    if (rule.kind === "folder") return rule.rootId === docId;
    return rule.kind === "list" ? rule.docId === docId : rule.tag === store.get(docId)?.data.tag;
  }

  #read(docId: string): ShareView | undefined {
    const document = this.#options.store.get(docId);
    return document && shareOf(document);
  }

  #latest(share: ShareView): ShareView {
    return this.#read(share.docId) ?? share;
  }

  #drop(docId: string, inviteId: string): void {
    const share = this.#read(docId);
    if (!share) return;
    const people = share.people.filter((person) => person.inviteId !== inviteId);
    writeShare(this.#options.store, docId, { ...share, people });
  }

  #add(docId: string, person: SharePerson): void {
    const share = this.#read(docId);
    if (!share) return;
    writeShare(this.#options.store, docId, { ...share, people: [...share.people, person] });
  }

  #edit(share: ShareView, inviteId: string, change: Partial<SharePerson>): ShareView {
    const person = this.#latest(share).people.find((one) => one.inviteId === inviteId);
    return person ? this.#replace(share, { ...person, ...change }) : this.#latest(share);
  }

  #replace(share: ShareView, person: SharePerson): ShareView {
    const { collectionId, people } = this.#latest(share);
    const edited = people.map((one) => (one.inviteId === person.inviteId ? person : one));
    writeShare(this.#options.store, share.docId, { collectionId, people: edited });
    return this.#latest(share);
  }

  /** Adds the guests of an earlier version, which had no guest list. */
  async #addEarlierGuests(share: ShareView, invites: OutgoingInvite[]): Promise<void> {
    const { guests } = this.#options;
    const { collectionId } = share;
    if (guests.hasBegun(collectionId)) return;
    // Another device may have done this already, and removed somebody since.
    await this.#catchUp();
    if (guests.hasBegun(collectionId)) return;
    const { people } = this.#latest(share);
    for (const invite of invites) {
      const isOut = people.some((one) => one.inviteId === invite.id && one.status === "revoked");
      if (isOut || !this.#isOpen(invite) || this.#isGuest(invite)) continue;
      guests.invited(invite.targetEmail, invite.id, collectionId);
      if (isAccepted(invite)) guests.tieToKey(invite, invite.acceptorPublicKey, collectionId);
    }
    guests.begin(collectionId);
  }

  /**
   * Adds people who are missing in the document, as when two devices have invited somebody at once. The
   * server may hide their invites.
   */
  #addMissingPeople({ docId, collectionId }: ShareView, invites: OutgoingInvite[]): void {
    const { guests } = this.#options;
    const known = new Set(this.#read(docId)?.people.map(({ inviteId }) => inviteId));
    for (const [inviteId, email] of guests.addresses(collectionId)) {
      if (known.has(inviteId) || !guests.has({ id: inviteId, targetEmail: email }, collectionId))
        continue;
      const invite = invites.find(({ id }) => id === inviteId);
      const role = invite && payloadOf(invite).role === "viewer" ? "viewer" : "editor";
      this.#add(docId, { email, role, inviteId, status: "pending" });
    }
  }

  async #sentInvites(): Promise<OutgoingInvite[]> {
    const invites = await this.#options.transport.listOutgoingInvites();
    return invites.map((invite) =>
      this.#options.guests.asSent(invite, String(payloadOf(invite).collectionId)),
    );
  }

  /** Whether the user has invited this person. Undefined if no device of the account did. */
  #isGuest(invite: OutgoingInvite): boolean | undefined {
    const { collectionId } = payloadOf(invite);
    return this.#options.guests.has(invite, String(collectionId));
  }

  /**
   * Whether the user has removed this person. Another device may just have invited them again, and the
   * folder or the server can tell of that before the list does.
   */
  async #isOut(invite: OutgoingInvite): Promise<boolean> {
    if (this.#isGuest(invite) === false) await this.#options.readList();
    return this.#isGuest(invite) === false;
  }

  #isOpen(invite: OutgoingInvite): boolean {
    return !isOver(invite) && this.#isGuest(invite) !== false;
  }

  #isNews({ collectionId, people }: ShareView, invite: OutgoingInvite): boolean {
    if (payloadOf(invite).collectionId !== collectionId) return false;
    const person = people.find(({ inviteId }) => inviteId === invite.id);
    return person ? person.status === "pending" && isAccepted(invite) : this.#isOpen(invite);
  }

  /** Call this before giving somebody a key, because another device may have made new ones. */
  async #catchUp(): Promise<void> {
    await this.#options.readList();
    await this.#options.engine.syncNow();
    await this.#readKeys();
  }

  async #readKeys(): Promise<void> {
    if ((await this.#options.engine.readToEnd()) === "failed") throw new Error(CANNOT_SYNC);
  }

  /** Ends a share that nobody has any more or is invited to. After a new invite, it is resumed. */
  async #endOrResume({ docId, collectionId }: ShareView): Promise<void> {
    const { engine, guests } = this.#options;
    const rule = engine.ruleOf(collectionId);
    const isUsed = () => {
      // The server could hold back changes of the guest list, but the share's newest key also says
      // which invites are over. People who were invited since may use any invite (`GuestList.has`).
      const since = [...guests.addresses(collectionId)].filter(([id]) => !rule?.over?.includes(id));
      const invited = new Set(since.map(([, email]) => email));
      return this.#read(docId)?.people.some(
        ({ inviteId: id, email, status }) =>
          status !== "revoked" &&
          invited.has(email) &&
          guests.has({ id, targetEmail: email }, collectionId),
      );
    };
    if (rule?.kind === "ended") {
      if (!isUsed()) return;
      await engine.ensureOwnedCollection(collectionId, rule.before);
      await this.#grantNewKeys();
    } else if (!isUsed()) {
      // Another device may just have invited somebody.
      await this.#catchUp();
      if (isUsed()) return;
      // It may also be inviting somebody at this moment, whom the folder doesn't name yet.
      const named = this.#read(docId)?.people.map(({ inviteId }) => inviteId);
      const isComing = (id: string, targetEmail: string) =>
        !named?.includes(id) && guests.has({ id, targetEmail }, collectionId);
      const known = [...guests.addresses(collectionId)];
      const over = known.flatMap(([id, email]) => (isComing(id, email) ? [] : [id]));
      await engine.endCollection(collectionId, over);
    }
  }

  /**
   * Ends a share that its folder, list or tag doesn't name: no window shows who has it. While the whole
   * workspace is shared, any member can take the name away.
   */
  async #endUnnamed(collectionId: string): Promise<void> {
    const { engine, guests, store } = this.#options;
    const isUnnamed = () => {
      const rule = engine.ruleOf(collectionId);
      if (!rule || rule.kind === "ended" || this.#ownShare(collectionId)) return false;
      if (rule.kind === "tag") return true;
      // It may be deleted, or not have come yet.
      return store.get(rule.kind === "folder" ? rule.rootId : rule.docId) !== undefined;
    };
    if (!isUnnamed()) return;
    // Another device may just be sharing it.
    await this.#catchUp();
    if (!isUnnamed()) return;
    // If something names it again, it is resumed for those who are still guests.
    const over = [...guests.addresses(collectionId)].flatMap(([id, targetEmail]) =>
      guests.has({ id, targetEmail }, collectionId) ? [] : [id],
    );
    await engine.endCollection(collectionId, over);
  }

  /** Ends a share that was made with an earlier key of this account. Nobody can use it any more. */
  async #endLost(share: ShareView): Promise<void> {
    const { engine, transport } = this.#options;
    const inside = share.people.filter(({ status }) => status === "accepted");
    if (inside.length === 0 || engine.holdsCollection(share.collectionId)) return;
    const grants = await transport.listGrants(share.collectionId).catch((error: unknown) => {
      if (isMissing(error)) return undefined;
      throw error;
    });
    if (!grants && !this.#isOfErasedAccount(share)) return this.#endReceived(share);
    for (const { inviteId } of inside) {
      const isIn = grants?.some((one) => one.inviteId === inviteId && one.status === "active");
      if (isIn) continue;
      engine.keepMemo(`ended:${share.collectionId}`, UNREAD);
      this.#edit(share, inviteId, GONE);
    }
  }

  /** Ends a received share that belongs to an earlier key of this account. Its content stays. */
  async #endReceived({ collectionId }: ShareView): Promise<void> {
    const { engine, transport } = this.#options;
    const key: EngineMemo = `ended:${collectionId}`;
    if (engine.memo(key) !== undefined || !engine.memo(`from:${collectionId}`)) return;
    const entries = await transport.listSharedWithMe();
    if (entries.some((entry) => entry.collectionId === collectionId)) return;
    this.#options.guests.noteEnd(collectionId);
    engine.keepMemo(key, UNREAD);
  }

  /** Whether the share belongs to a deleted account of this user, and not to somebody else. */
  #isOfErasedAccount({ docId }: ShareView): boolean {
    const { engine, ownEmail, isWorkspaceShared } = this.#options;
    const people = this.#peopleAround(docId);
    const isGuest = !ownEmail || people.some(({ email }) => email === normalizeEmail(ownEmail));
    return !isGuest && !engine.isReceived(docId) && !isWorkspaceShared();
  }

  /** Everybody who has the document or a folder around it, as these can be shared separately. */
  #peopleAround(docId: string): SharePerson[] {
    const { store } = this.#options;
    const visited = new Set<string>();
    for (let id: string | undefined = docId; id && !visited.has(id);) {
      visited.add(id);
      const document = store.get(id);
      id = document && parentIdOf(document);
    }
    return [...visited].flatMap((id) => this.#read(id)?.people ?? []);
  }

  // Grants

  async #followGrants(share: ShareView, invites: OutgoingInvite[]): Promise<void> {
    const { collectionId, people } = share;
    if (people.every(({ status }) => status === "pending")) return;
    const grants = await this.#options.transport.listGrants(collectionId);
    // A guest who may edit can also change the list of people, so it is corrected by the grants.
    for (const { inviteId, role, status, granteeAccount } of grants) {
      const person = people.find((candidate) => candidate.inviteId === inviteId);
      const invite = invites.find(({ id }) => id === inviteId);
      if (status !== "active" || !invite) continue;
      if (await this.#isOut(invite)) {
        // This person was removed, and then the server was restored from an older backup.
        await this.#shutOut(share, inviteId, granteeAccount);
        continue;
      }
      if (!person || person.status === "pending") continue;
      const { hasLeft: _, ...known } = person;
      const email = normalizeEmail(invite.targetEmail);
      const granted: SharePerson = { ...known, email, role, status: "accepted" };
      // They have missed the keys that were made since.
      if (person.status === "revoked")
        this.#options.engine.keepMemo(`regrant:${collectionId}`, "1");
      if (!isDeepStrictEqual(granted, person)) this.#replace(share, granted);
    }
    const out = people.filter(
      ({ inviteId, status }) =>
        status === "accepted" &&
        !grants.some((grant) => grant.inviteId === inviteId && grant.status === "active"),
    );
    // Another device may just have removed them.
    if (out.length > 0) await this.#catchUp();
    for (const { inviteId } of out) {
      const person = this.#latest(share).people.find((one) => one.inviteId === inviteId);
      if (person?.status !== "accepted") continue;
      const invite = invites.find(({ id }) => id === inviteId);
      if (invite && this.#isGuest(invite) === false) {
        await this.#shutOut(share, inviteId);
        continue;
      }
      // Either this person has left ("left") or their account was deleted. Or the share has ended
      // without anybody's wish: this account had another key for a while ("revoked"), or the server
      // was put back from a backup that knows neither the grant nor the invite.
      const grant = grants.find((one) => one.inviteId === inviteId);
      const hasLeft = grant?.status === "left";
      // The server could name an invite that no device of this account has sent.
      const isBack = grants.some(
        (other) =>
          other.granteeAccount === grant?.granteeAccount &&
          other.status === "active" &&
          invites.some((one) => one.id === other.inviteId && this.#isGuest(one)),
      );
      if (!isBack) {
        // If the server has forgotten the invite, it was restored from a backup. Then this person may
        // come back by an earlier invite, with words that nobody else has.
        if (invite) this.#options.guests.removed(invite.targetEmail, collectionId);
        await this.#shutOut(share, inviteId, hasLeft ? grant.granteeAccount : undefined);
      }
      this.#edit(share, inviteId, GONE);
      if (grant ? grant.status === "revoked" : !invite) {
        this.#options.engine.keepMemo(`ended:${collectionId}`, UNREAD);
      }
    }
  }

  /** Ends somebody's access. The server could say that another device has already made new keys. */
  async #shutOut(share: ShareView, inviteId: string, grantee?: string): Promise<void> {
    const { collectionId } = share;
    const memo: Memo = { collectionId, inviteId, removal: "stop", isOwed: true };
    this.#keep(memo);
    await this.#revoke(collectionId, grantee);
    await this.#finishRemoval(memo, share);
  }

  async #letIn(
    docId: string,
    collectionId: string,
    person: SharePerson,
    invite: AcceptedInvite,
  ): Promise<boolean> {
    const share = this.#read(docId);
    if (!share) return false;
    if (await this.#isOut(invite)) await this.#shutOut(share, invite.id);
    if (!this.#isGuest(invite)) return false;
    const wasInvitedToEdit = payloadOf(invite).role === "editor";
    const memo = this.#memo(invite.id);
    const role = memo?.role ?? (wasInvitedToEdit ? person.role : "viewer");
    const { engine } = this.#options;
    const takenOut = engine.takenOutOf(collectionId);
    if (takenOut && memo?.keysSince !== takenOut) {
      // The present key also opens what was taken out before this person came.
      engine.stopSharing(collectionId);
      this.#keep({ collectionId, inviteId: invite.id, role, keysSince: takenOut });
      await this.#grantNewKeys();
    }
    try {
      const granteeAccount = await this.#grant(collectionId, invite, role);
      if (!granteeAccount) return false;
      this.#edit(share, invite.id, { role, status: "accepted", granteeAccount });
      this.#forget(invite.id);
      return true;
    } catch (error) {
      if (!isConflict(error)) throw error;
      // Only the server says so, and it has the key by now. A newer invite still counts.
      this.#options.guests.noteOver(invite, collectionId);
      await this.#shutOut(share, invite.id);
      return false;
    }
  }

  /**
   * Gives the collection's key to somebody, once the account's other devices can get it too. If one
   * of them then removes this person, its new key counts as the later one, whatever its clock says. If one
   * has done so by now, nobody gets anything.
   */
  async #grant(
    collectionId: string,
    invite: AcceptedInvite,
    role: ShareRole,
  ): Promise<string | undefined> {
    const { engine, transport } = this.#options;
    const isUnsent = () => engine.unsentDocuments().includes(collectionId);
    if (isUnsent()) await engine.syncNow();
    if (isUnsent()) throw new Error(CANNOT_SYNC);
    if (!this.#isGuest(invite)) return undefined;
    this.#options.guests.tieToKey(invite, invite.acceptorPublicKey, collectionId);
    const wrappedKey = engine.sealKeyFor(fromHex(invite.acceptorPublicKey), collectionId);
    const grant = { inviteId: invite.id, role, wrappedKey };
    return (await transport.createGrant(collectionId, grant)).granteeAccount;
  }

  async #grantAnew({ collectionId, inviteId }: Memo, role: ShareRole): Promise<void> {
    await this.#catchUp();
    const invites = await this.#sentInvites();
    const invite = invites.find(({ id }) => id === inviteId);
    if (!invite || !isAccepted(invite)) {
      throw new Error("Their device can't be given other rights just now. Try again later.");
    }
    await this.#grant(collectionId, invite, role);
  }

  async #granteeOf({ collectionId, inviteId }: Memo): Promise<string | undefined> {
    const grants = await this.#options.transport.listGrants(collectionId);
    const isTheirs = (grant: (typeof grants)[number]) =>
      grant.inviteId === inviteId && grant.status === "active";
    return grants.find(isTheirs)?.granteeAccount;
  }

  async #revoke(collectionId: string, grantee: string | undefined): Promise<void> {
    if (grantee) await this.#options.transport.revokeGrant(collectionId, grantee);
  }

  /** If the invite was already answered, it stays so, but nothing is granted for it any more. */
  async #withdraw(inviteId: string): Promise<void> {
    try {
      await this.#options.transport.cancelInvite(inviteId);
    } catch (error) {
      if (!(error instanceof SyncApiError) || ![404, 409].includes(error.status)) throw error;
    }
  }

  /** Makes new keys after somebody's access has ended, so that they can't read later changes. */
  async #finishRemoval(memo: Memo, share?: ShareView): Promise<void> {
    const { engine } = this.#options;
    const { collectionId, inviteId, removal } = memo;
    // Under the new keys, so that no other device shows this and goes on writing under earlier ones.
    const showRemoved = () => share && this.#edit(share, inviteId, { status: "revoked" });
    if (!memo.areKeysNew && engine.ruleOf(collectionId)) {
      try {
        await this.#readKeys();
        // Every document gets a new key. This also finds documents that another device has added. That one may
        // have ended the sharing, too.
        await engine.ensureOwnedCollection(collectionId, engine.ruleOf(collectionId)!);
      } catch (error) {
        // The server could let only this fail, and what is written until then needs new keys, too.
        if (!memo.hasFirstKeys) engine.stopSharing(collectionId);
        this.#keep({ ...memo, hasFirstKeys: true });
        showRemoved();
        throw error;
      }
      engine.stopSharing(collectionId);
    }
    showRemoved();
    if (engine.ownsCollection(collectionId)) {
      this.#keep({ ...memo, areKeysNew: true });
      await this.#grantNewKeys();
      // The account's other devices need the new keys before the server refuses the earlier ones.
      await engine.syncNow();
      if (removal === "full") await engine.reEncryptCollection(collectionId);
      await this.#grantNewKeys();
    }
    this.#forget(inviteId);
  }

  async #grantToRemaining(collectionId: string): Promise<void> {
    const { transport } = this.#options;
    const grants = await transport.listGrants(collectionId);
    const invites = await this.#sentInvites();
    // The server could say at one moment that somebody has gone, and not at another. The window names
    // only those who haven't.
    const { people = [] } = this.#ownShare(collectionId) ?? {};
    const isGone = (id: string) =>
      people.some(({ inviteId, status }) => inviteId === id && status === "revoked");
    for (const { inviteId, role, status } of grants) {
      const invite = invites.find(({ id }) => id === inviteId);
      if (status !== "active" || !invite || !isAccepted(invite) || isGone(inviteId)) continue;
      try {
        await this.#grant(collectionId, invite, role);
      } catch (error) {
        if (!isConflict(error)) throw error;
      }
    }
  }

  /** Sends the valid key to everybody, if two devices of the owner have made one at once. */
  async #grantNewKeys(): Promise<void> {
    const { engine } = this.#options;
    if (engine.memos("regrant:").length === 0) return;
    await this.#catchUp();
    for (const { key } of engine.memos("regrant:")) {
      const collectionId = key.slice("regrant:".length);
      // The process may end while the keys are sent, and a newer one marks the folder anew.
      engine.keepMemo(key, "sending");
      if (engine.ownsCollection(collectionId)) await this.#grantToRemaining(collectionId);
      if (engine.memo(key) === "sending") engine.keepMemo(key);
    }
  }

  // Memos

  async #finish(memo: Memo): Promise<void> {
    const { collectionId, inviteId, role, removal } = memo;
    const share = this.#ownShare(collectionId);
    if (removal) {
      const grantee = await this.#granteeOf(memo);
      if (grantee === undefined) await this.#withdraw(inviteId);
      await this.#revoke(collectionId, grantee);
      await this.#finishRemoval(memo, share);
    } else if (role) {
      await this.#grantAnew(memo, role);
      if (share) this.#edit(share, inviteId, { role });
      this.#forget(inviteId);
    }
  }

  #keep(memo: Memo): void {
    this.#options.engine.keepMemo(`invite:${memo.inviteId}`, JSON.stringify(memo));
  }

  #forget(inviteId: string): void {
    this.#options.engine.keepMemo(`invite:${inviteId}`);
  }

  #memo(inviteId: string): Memo | undefined {
    const text = this.#options.engine.memo(`invite:${inviteId}`);
    return text === undefined ? undefined : (JSON.parse(text) as Memo);
  }

  #memos(): Memo[] {
    return this.#options.engine.memos("invite:").map(({ text }) => JSON.parse(text) as Memo);
  }
}

type AcceptedInvite = OutgoingInvite & { acceptorPublicKey: string };

function isAccepted(invite: OutgoingInvite): invite is AcceptedInvite {
  return invite.status === "accepted" && invite.acceptorPublicKey !== undefined;
}

/** Either the invite is there already, or another device has removed the person meanwhile. */
function isConflict(error: unknown): boolean {
  return error instanceof SyncApiError && error.status === 409;
}

function isOver({ status }: OutgoingInvite): boolean {
  return status !== "pending" && status !== "accepted";
}

function invitesTo(collectionId: string, invites: OutgoingInvite[]): OutgoingInvite[] {
  return invites.filter((invite) => payloadOf(invite).collectionId === collectionId);
}

function payloadOf({ payload }: OutgoingInvite): Record<string, unknown> {
  return recordOf(payload);
}

function isActive({ email, status }: SharePerson, address: string): boolean {
  return email === normalizeEmail(address) && status !== "revoked";
}

function activePerson(share: ShareView, address: string): SharePerson | undefined {
  return share.people.find((person) => isActive(person, address));
}

function requirePerson(share: ShareView, address: string): void {
  if (!activePerson(share, address)) throw new Error(`${address} does not have this any more.`);
}

function sameRule(one: ShareRule | undefined, other: SharedItem): boolean {
  if (one?.kind === "ended") return sameRule(one.before, other);
  if (one?.kind === "folder") return other.kind === "folder" && one.rootId === other.rootId;
  if (one?.kind === "list") return other.kind === "list" && one.docId === other.docId;
  return one?.kind === "tag" && other.kind === "tag" && one.tag === other.tag;
}
