// Lists who may use what this account shares, and which shares of others the account has accepted.
// Only the account's own devices write this list, and it is synced with their list of workspaces.
// The server also knows invites and members, but that isn't enough. Whoever can sign in to the
// account can send an invite, a dishonest server can invent one, and after the server was restored
// from a backup, people are members again who were removed.
//
// Earlier versions had no such list. Folders, lists and tags that they have shared are taken over
// once, with everybody who is a guest at that moment. `begin` marks that this is done. After that,
// nobody can become a guest in this way.

import { createHash } from "node:crypto";
import { normalizeEmail } from "../../shared/sharing.ts";
import type { WorkspaceSharing } from "../../shared/workspaces.ts";
import { fromHex, toHex } from "../crypto/encodings.ts";
import type { OutgoingInvite, RosterMember } from "../sync/client/sharing-calls.ts";
import { LISTED_COLLECTION } from "../sync/records/log-record.ts";
import type { SyncedWorkspace, WorkspaceRegistryBacking } from "./workspace-partitions.ts";

export class GuestList {
  readonly #registry: Pick<WorkspaceRegistryBacking, "get" | "noteGuest">;
  readonly #workspaceId: string;
  readonly #ownKey: string | undefined;

  /** Whoever accepts shares, or asks for them, also names the account's present public key. */
  constructor(
    registry: Pick<WorkspaceRegistryBacking, "get" | "noteGuest">,
    workspaceId: string,
    ownKey?: string,
  ) {
    this.#registry = registry;
    this.#workspaceId = workspaceId;
    this.#ownKey = ownKey;
  }

  /**
   * Call this before the invite is sent. After a crash, nothing else shows who has sent it. Each
   * invite has its own entry, so that two devices can invite people at the same time.
   */
  invited(email: string, inviteId: string, collectionId?: string): void {
    const keys = this.#notesFrom(publicKeyOf(email, collectionId));
    this.#note(invitation(email, collectionId) + inviteId, [removal(email, collectionId), ...keys]);
  }

  /** This person was removed or has left. Only a new invite lets them in again. */
  removed(email: string, collectionId?: string): void {
    this.#note(removal(email, collectionId), this.#invitations(email, collectionId));
  }

  /** Call this when a new sharing begins. Members and invites of an earlier one no longer count. */
  removeEverybody(): void {
    this.#note(EMPTIED, Object.keys(this.#notes));
  }

  /**
   * Whether the invite lets somebody in. Undefined if no device of the account has sent it. A
   * person who is invited again may also use an earlier invite, because the server may have been
   * restored from a backup and know only that one. A very old invite lets nobody in.
   */
  has({ id, targetEmail: email }: SentInvite, collectionId?: string): boolean | undefined {
    if (this.isOver({ id, targetEmail: email }, collectionId)) return false;
    if (this.#isOut(email, collectionId)) return false;
    if (this.#notes[invitation(email, collectionId) + id] === undefined) return undefined;
    const isOpen = Date.now() < this.#invitedAt(email, collectionId) + INVITE_LIFE_MS;
    return isOpen || this.#keysOf(email, collectionId).length > 0;
  }

  /** Whether the invite was declined, refused or taken back. */
  isOver({ id, targetEmail: email }: SentInvite, collectionId?: string): boolean {
    return this.#notes[invitation(email, collectionId) + id] === OVER;
  }

  /** The invites that devices of the account have sent, with their addresses. */
  addresses(collectionId = ""): Map<string, string> {
    const invitations = this.#notesFrom(`in ${collectionId} `).map((note) => note.split(" "));
    return new Map(invitations.map(([, , email = "", id = ""]) => [id, email]));
  }

  /** The invite with the address to which it was sent. The server could name another one. */
  asSent(invite: OutgoingInvite, collectionId?: string): OutgoingInvite {
    const targetEmail = this.addresses(collectionId).get(invite.id);
    return targetEmail ? { ...invite, targetEmail } : invite;
  }

  /** All invites to the collection, if none of them lets anybody in any more. */
  overInvites(collectionId: string): string[] {
    const known = [...this.addresses(collectionId)];
    const isUsed = known.some(([id, targetEmail]) => this.has({ id, targetEmail }, collectionId));
    return isUsed ? [] : known.map(([id]) => id);
  }

  #invitedAt(email: string, collectionId?: string): number {
    const invitations = this.#invitations(email, collectionId);
    return Math.max(0, ...invitations.map((note) => this.#timeOf(note)));
  }

  /** Whether this person was removed since their last invite, maybe on another device. */
  #isOut(email: string, collectionId?: string): boolean {
    const invitedAt = this.#invitedAt(email, collectionId);
    const emptiedAt = invitedAt > 0 ? this.#timeOf(EMPTIED) : 0;
    return Math.max(emptiedAt, this.#timeOf(removal(email, collectionId))) > invitedAt;
  }

  /**
   * This invite was declined, refused or taken back. The server could say later that it was accepted, and the
   * clock of the device that has sent it may be ahead.
   */
  noteOver({ id, targetEmail: email }: SentInvite, collectionId?: string): void {
    this.#markOver([invitation(email, collectionId) + id]);
  }

  /**
   * Call this before somebody gets a key by their invite. It fails if their address has led to
   * another public key since they were last invited. Otherwise the server could replace that key
   * long after they were let in, or let in a second person with an invite that it has made up.
   */
  tieToKey({ targetEmail: email }: SentInvite, publicKeyHex: string, collectionId?: string): void {
    const known = this.#keysOf(email, collectionId);
    const note = publicKeyOf(email, collectionId) + publicKeyHex;
    if (known.length === 0) this.#note(note, this.#invitations(email, collectionId));
    else if (!known.includes(note)) throw new Error(OTHER_KEY);
  }

  /** Whether somebody was given a key, even if the server says that it has never arrived. */
  mayHaveKey(email: string, collectionId?: string): boolean {
    return this.#keysOf(email, collectionId).length > 0;
  }

  /** The public keys to which the address has led since its last invite. */
  #keysOf(email: string, collectionId?: string): string[] {
    const invitedAt = this.#invitedAt(email, collectionId);
    const known = this.#notesFrom(publicKeyOf(email, collectionId));
    return known.filter((note) => this.#timeOf(note) > invitedAt);
  }

  /**
   * The public key of the owner whose workspace this account has joined. The server could name
   * another one later, so its first answer counts until the next invite.
   */
  firstOwnerKey(answer: Uint8Array): Uint8Array {
    if (!this.#shared) return answer;
    return fromHex(this.#firstKey(String(this.#shared.inviteId), toHex(answer)));
  }

  /**
   * The same for a received folder, list or tag, for good: with another key, its owner could only share
   * it under another id. The invites of others can name this one, too.
   */
  firstCollectionKey(collectionId: string, answerHex: string): string {
    const acceptance = `${collectionId} ${this.#timeOf(ACCEPTED + collectionId)}`;
    return this.#firstKey(collectionId, answerHex, acceptance);
  }

  #firstKey(shared: string, answerHex: string, acceptance = shared): string {
    // A device that hasn't heard of the first one may have noted another.
    const [known] = this.#ownerKeys(shared).sort((a, b) => this.#timeOf(a) - this.#timeOf(b));
    const key = known?.split(" ").at(-1) ?? answerHex;
    const note = `owner ${acceptance} ${key}`;
    if (!(note in this.#notes)) this.#note(note);
    return key;
  }

  /**
   * Call this before a member gets the keys. From then on, the account, the public key and the
   * address belong together. Otherwise the server could exchange two members when one is removed.
   */
  letIn(member: Member): void {
    const entry = `${beginningFor(member)}${normalizeEmail(member.email ?? "")}`;
    this.#note(MEMBER + entry, [FORMER + entry]);
  }

  isIn(member: Omit<Member, "email">): boolean {
    return this.#staying().some((entry) => entry.startsWith(beginningFor(member)));
  }

  /** Everybody who has the newest key, with the address to which their invite went. */
  members(): { account: string; email: string }[] {
    return this.#members().map((entry) => {
      const [account = "", , email = ""] = entry.split(" ");
      return { account, email };
    });
  }

  /** The server may have named one account for several people. They can only be removed together. */
  emailsOf(accounts: string[]): string[] {
    const members = this.members().filter(({ account }) => accounts.includes(account));
    return members.map(({ email }) => email).filter(Boolean);
  }

  /** Call this when a workspace has a new key, with everybody who got it. All others are out. */
  keepOnly(members: Omit<Member, "email">[]): void {
    const staying = members.map(beginningFor);
    for (const entry of this.#members()) {
      if (staying.some((beginning) => entry.startsWith(beginning))) continue;
      this.#note(FORMER + entry, [MEMBER + entry]);
    }
  }

  /** From now on, only people in this list are guests of the collection. */
  begin(collectionId: string): void {
    if (!this.hasBegun(collectionId)) this.#note(BEGUN + collectionId);
  }

  hasBegun(collectionId: string): boolean {
    return collectionId.startsWith(LISTED_COLLECTION) || BEGUN + collectionId in this.#notes;
  }

  /** From now on, the workspace is private. Its shared log stays until a device has read all of it. */
  endSharing(): void {
    this.#note(newEnd());
  }

  /** From now on, all devices of the account use another log for the workspace. */
  beginLog(kind: LogKind): void {
    this.#note(`${LOG}${nextLog(this.#notes, kind)} ${this.#notesFrom(END).length}`);
  }

  /**
   * Call this before anybody gets the key of this epoch, and send the list first. No other key may
   * have its number, and the account's devices use no key that isn't noted.
   */
  noteKey(epoch: number, key: Uint8Array): void {
    this.#note(`${workspaceKey(epoch, key)} ${this.#removals()}`);
  }

  /**
   * The first epoch whose key may be used. People who were removed may have earlier ones, also from a
   * device that made a key before it heard of their removal.
   */
  leastEpoch(): number {
    const removals = this.#removals();
    const isOutdated = (note: string) => Number(note.split(" ")[3]) < removals;
    const outdated = numbersIn(this.#workspaceKeys().filter(isOutdated), MADE);
    return Math.max(this.#shared?.epoch ?? 0, ...outdated.map((epoch) => epoch + 1));
  }

  /** The keys of the present sharing. An earlier one had another log, with epochs of its own. */
  #workspaceKeys(): string[] {
    return this.#notesFrom(MADE).filter((note) => this.#timeOf(note) > this.#timeOf(EMPTIED));
  }

  /** This grows when somebody is removed or uninvited, so it is lower where that isn't known. */
  #removals(): number {
    return this.#notesFrom(`${OUT} `).reduce((sum, note) => sum + this.#timeOf(note), 0);
  }

  /**
   * Leaves out the keys that are not in this list. A device from which the server hides who was removed
   * could have made them, and given them to these people.
   */
  ownKeysAmong(keys: Map<number, Uint8Array>): Map<number, Uint8Array> {
    const isOwn = ([epoch, key]: [number, Uint8Array]) =>
      this.#workspaceKeys().some((note) => note.startsWith(workspaceKey(epoch, key)));
    return new Map([...keys].filter(isOwn));
  }

  /** The last epoch for which a device of the account has made a key, even if that has failed. */
  lastEpoch(): number {
    const { epoch = 0 } = this.#shared ?? {};
    return Math.max(epoch, ...numbersIn(this.#workspaceKeys(), MADE));
  }

  /** This account is no longer in somebody else's workspace. */
  noteLeft(inviteId: string): void {
    this.#note(LEFT + inviteId);
  }

  /** What has ended begins again only with an invite from the address that had sent the first one. */
  accepted(collectionId: string, sender?: string | null, inviteId?: string): void {
    const from = sender ? `from ${collectionId} ${normalizeEmail(sender)}` : undefined;
    const known = this.#notesFrom(`from ${collectionId} `);
    const [first] = known.sort((one, other) => this.#timeOf(one) - this.#timeOf(other));
    if (first !== from && this.hasEnded(collectionId)) return;
    this.#note(ACCEPTED + collectionId, [ACCEPTED + collectionId, GIVEN_BACK + collectionId]);
    if (inviteId) {
      const overruled = [GIVEN_BACK + collectionId, DECLINED + inviteId];
      this.#note(`by ${collectionId} ${inviteId} ${this.#ownKey}`, overruled);
    }
    if (from && !known.includes(from)) this.#note(from);
  }

  /** The address from which the share's invite came, with all others who have named the share in one. */
  senderOf(collectionId: string): string | undefined {
    const beginning = `from ${collectionId} `;
    const addresses = this.#notesFrom(beginning).map((note) => note.slice(beginning.length));
    return addresses.sort().join(" ") || undefined;
  }

  /** Another device may have accepted the invite before, without this one having heard of it. */
  declined(inviteId: string): void {
    this.#note(DECLINED + inviteId, this.#notesFrom("by "));
  }

  gaveBack(collectionId: string): void {
    this.#note(GIVEN_BACK + collectionId, [ACCEPTED + collectionId]);
  }

  /** Call this when the owner has ended the share. An invite that was accepted since stays valid. */
  noteEnd(collectionId: string): void {
    this.#markOver(this.#ownerKeys(collectionId));
  }

  /** Whether the share has ended, and was not accepted again. */
  hasEnded(collectionId: string): boolean {
    const acceptedAt = this.#timeOf(ACCEPTED + collectionId);
    return this.#ownerKeys(`${collectionId} ${acceptedAt}`).some((note) => !this.#timeOf(note));
  }

  #ownerKeys(acceptance: string): string[] {
    return this.#notesFrom(`owner ${acceptance} `);
  }

  /** With another key of the account, a share has ended until its guest accepts it anew. */
  wasAcceptedUnderThisKey(collectionId: string): boolean {
    return this.#isBy(collectionId, this.#ownKey);
  }

  /** Undefined if no device of the account has noted anything about the share. */
  hasAccepted(collectionId: string): boolean | undefined {
    const acceptedAt = this.#timeOf(ACCEPTED + collectionId);
    const givenBackAt = this.#timeOf(GIVEN_BACK + collectionId);
    if (acceptedAt === givenBackAt) return undefined;
    return acceptedAt > givenBackAt && this.#isBy(collectionId);
  }

  /** Whether an invite that wasn't declined has led to the share. Earlier versions didn't note which. */
  #isBy(collectionId: string, key = ""): boolean {
    const givenBackAt = this.#timeOf(GIVEN_BACK + collectionId);
    const notes = this.#notesFrom(`by ${collectionId} `).filter(
      (note) => this.#timeOf(note) > givenBackAt,
    );
    const isValid = (note: string) =>
      note.endsWith(key) && this.#timeOf(note) > this.#timeOf(DECLINED + note.split(" ")[2]);
    return notes.length === 0 || notes.some(isValid);
  }

  get #notes(): Record<string, number> {
    return this.#registry.get(this.#workspaceId)?.guests ?? {};
  }

  get #shared(): WorkspaceSharing | undefined {
    return this.#registry.get(this.#workspaceId)?.shared;
  }

  #invitations(email: string, collectionId?: string): string[] {
    return this.#notesFrom(invitation(email, collectionId));
  }

  #notesFrom(beginning: string): string[] {
    return Object.keys(this.#notes).filter((note) => note.startsWith(beginning));
  }

  /** The members, without people who were removed but still have the newest key. */
  #staying(): string[] {
    return this.#members().filter((entry) => !this.#isOut(entry.split(" ")[2] ?? ""));
  }

  #members(): string[] {
    return this.#notesFrom(MEMBER)
      .map((note) => note.slice(MEMBER.length))
      .filter((entry) => {
        const endedAt = Math.max(this.#timeOf(FORMER + entry), this.#timeOf(EMPTIED));
        return this.#timeOf(MEMBER + entry) > endedAt;
      });
  }

  #timeOf(note: string): number {
    return this.#notes[note] ?? 0;
  }

  #markOver(notes: string[]): void {
    for (const note of notes) {
      if (this.#notes[note] !== OVER) this.#registry.noteGuest(this.#workspaceId, note, OVER);
    }
  }

  /** The entry gets a later time than those it replaces, even if another clock is ahead. */
  #note(note: string, overruled: string[] = []): void {
    const at = Math.max(Date.now(), ...[EMPTIED, ...overruled].map((one) => this.#timeOf(one) + 1));
    this.#registry.noteGuest(this.#workspaceId, note, at);
  }
}

/**
 * How the workspace is shared after the entries of two devices were merged. What one of them has made
 * private stays so, even if the other one has shared it anew without having heard of that.
 */
export function mergedSharing(entry: ListedWorkspace): WorkspaceSharing | undefined {
  const { shared, guests = {} } = entry;
  if (shared?.role === "member") {
    return guests[`${LEFT}${shared.inviteId}`] === undefined ? shared : undefined;
  }
  const number = lastLog(guests);
  // Either nobody has shared the workspace, or an earlier version.
  if (!shared || number === 0) return shared;
  // A device that has missed an end must not begin the sharing again.
  const notes = Object.keys(guests);
  const ends = numbersIn(notes, END).length;
  const isActive = isOdd(number) && numbersIn(notes, `${LOG}${number} `).includes(ends);
  return { ...shared, workspace: logOf(entry), status: isActive ? "active" : "unshared" };
}

export type ListedWorkspace = Pick<SyncedWorkspace, "id" | "shared" | "guests">;

/**
 * The name of an own workspace's log on the server. Each log has the same readers from its first
 * record to its last, so a new one begins whenever the workspace becomes shared or private.
 */
export function logOf({ id, guests = {} }: ListedWorkspace, number = lastLog(guests)): string {
  return number === 0 ? id : `${id}_${number}`;
}

/** The log that an own workspace gets when it becomes shared or private. */
export function nextLogOf(entry: ListedWorkspace, kind: LogKind): string {
  return logOf(entry, nextLog(entry.guests, kind));
}

/** The logs that an own workspace had before, with the one that earlier versions shared. */
export function earlierLogsOf(entry: ListedWorkspace): string[] {
  const numbers = [0, ...numbersIn(Object.keys(entry.guests ?? {}), LOG)];
  return numbers
    .filter((number) => number < lastLog(entry.guests))
    .map((number) => logOf(entry, number));
}

/**
 * Whether an own workspace is in a shared log. Once the sharing is over, others can't use that any
 * more, but some of their last words may only be there.
 */
export function hasSharedLog({ shared, guests }: ListedWorkspace): boolean {
  const number = lastLog(guests);
  // Earlier versions shared the first log.
  return number === 0 ? shared?.role === "owner" : isOdd(number);
}

/** Whether others could ever write there, so that the plugins in it may be theirs. */
export function hadOthers({ shared, ended, guests }: Partial<SyncedWorkspace>): boolean {
  // The numbers of the logs stay, whatever the server leaves out or a backup brings back.
  const wasInSharedLog = numbersIn(Object.keys(guests ?? {}), LOG).some(isOdd);
  return shared !== undefined || ended !== undefined || wasInSharedLog;
}

/** The logs are numbered. Shared ones have odd numbers, so two devices never mix up the two kinds. */
function lastLog(guests: Record<string, number> = {}): number {
  return Math.max(0, ...numbersIn(Object.keys(guests), LOG));
}

function nextLog(guests: Record<string, number> = {}, kind: LogKind): number {
  const last = lastLog(guests);
  return last + (isOdd(last) === (kind === "shared") ? 2 : 1);
}

const isOdd = (number: number) => number % 2 === 1;

/** Each number has its own entry, because two devices may note different ones at the same time. */
function numbersIn(notes: string[], kind: string): number[] {
  const found = notes.filter((note) => note.startsWith(kind));
  return found.map((note) => Number.parseInt(note.slice(kind.length)));
}

function workspaceKey(epoch: number, key: Uint8Array): string {
  return `${MADE}${epoch} ${createHash("sha256").update(key).digest("hex")}`;
}

/** The entries that number the logs. No number may be used again, and far higher ones would repeat. */
export function logsAmong(guests: Record<string, number> = {}): Record<string, number> {
  const isLog = (note: string) => /^(log \d{1,9} |end )/.test(note);
  return Object.fromEntries(Object.entries(guests).filter(([note]) => isLog(note)));
}

type LogKind = "shared" | "private";
type SentInvite = Pick<OutgoingInvite, "id" | "targetEmail">;
type Member = Pick<RosterMember, "account" | "publicKey" | "email">;

/**
 * After this time, nobody comes with an invite any more, whatever the server says. People have 14 days
 * to accept, but the owner's computers may be off for weeks after that.
 */
const INVITE_LIFE_MS = 90 * 24 * 60 * 60_000;

// Each entry begins with one of these words. Its value is the time at which it was noted, and of two
// opposite entries the later one counts.
/** Followed by the account, the public key and the address. */
const MEMBER = "member ";
const FORMER = "former ";
/** A new sharing has begun. */
const EMPTIED = "emptied";
/** Followed by the epoch, the key's hash and the number of removals of which its maker had heard. */
const MADE = "made ";
/** Followed by the log's number, and the number of ends of which the device had heard. */
const LOG = "log ";
/** Each end of a sharing has an entry of its own, since two devices can note different ones. */
const END = "end ";
export const newEnd = () => END + Date.now();
const BEGUN = "begun ";
const LEFT = "left ";
const ACCEPTED = "accepted ";
const GIVEN_BACK = "given back ";
/** Followed by the invite. */
const DECLINED = "declined ";
/** Followed by the collection, if it isn't the whole workspace, and the address. */
const OUT = "out ";
/** The value of an entry that is over, in place of a time. */
const OVER = 0;

const OTHER_KEY =
  "The account server names another key for this person than before, so they were not given access. Remove them, and invite them again.";

function beginningFor({ account, publicKey }: Omit<Member, "email">): string {
  return `${account} ${publicKey && toHex(publicKey)} `;
}

function invitation(email: string, collectionId = ""): string {
  return `in ${collectionId} ${normalizeEmail(email)} `;
}

function publicKeyOf(email: string, collectionId = ""): string {
  return `key ${collectionId} ${normalizeEmail(email)} `;
}

function removal(email: string, collectionId = ""): string {
  return `${OUT}${collectionId} ${normalizeEmail(email)} `;
}
