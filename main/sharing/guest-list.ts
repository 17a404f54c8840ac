// Lists who may have what this account shares, and which shares of others it has accepted. Only the
// account's own devices write it, and it travels with their list of workspaces. The server knows of
// invites and members as well, but its word alone is not enough: whoever can sign in to the account
// can send an invite, a dishonest server can invent one, and one that was put back from a backup
// has people in again who were taken out.
//
// Earlier versions of this program kept no such notes. What they shared is taken over once, with
// everybody who is in at that moment. `begin` marks the end of that, and whatever is shared from now
// on begins with the mark: nobody can come in that way later.

import { normalizeEmail } from "../../shared/sharing.ts";
import { toHex } from "../crypto/encodings.ts";
import type { OutgoingInvite } from "../sync/client/sharing-calls.ts";
import type { WorkspaceRegistryBacking } from "./workspace-partitions.ts";

export class GuestList {
  readonly #registry: Pick<WorkspaceRegistryBacking, "get" | "noteGuest">;
  readonly #workspaceId: string;

  constructor(registry: Pick<WorkspaceRegistryBacking, "get" | "noteGuest">, workspaceId: string) {
    this.#registry = registry;
    this.#workspaceId = workspaceId;
  }

  /**
   * To be called before the invite goes out: after a crash, nothing else shows who sent it. Each has
   * a note of its own, so that two devices that invite at once don't undo each other's.
   */
  invited(email: string, inviteId: string, collectionId?: string): void {
    this.#note(invitation(email, collectionId) + inviteId, [removal(email, collectionId)]);
  }

  /** This person was taken out or has left. No invite lets them in until the next one is noted. */
  removed(email: string, collectionId?: string): void {
    this.#note(removal(email, collectionId), this.#invitations(email, collectionId));
  }

  /**
   * Whether the invite lets anybody in. Undefined when no device of the account has sent it. Whoever
   * is invited again can also come by an earlier invite: a server that was put back from a backup may
   * know no other.
   */
  has({ id, targetEmail: email }: SentInvite, collectionId?: string): boolean | undefined {
    const invitations = this.#invitations(email, collectionId);
    const removedAt = this.#at(removal(email, collectionId));
    if (removedAt > Math.max(0, ...invitations.map((note) => this.#at(note)))) return false;
    return invitations.includes(invitation(email, collectionId) + id) || undefined;
  }

  /** To be called before a member gets the keys. From then on, only this key stands for them. */
  letIn(publicKey: Uint8Array): void {
    const key = toHex(publicKey);
    this.#note(MEMBER + key, [FORMER + key]);
  }

  isIn(publicKey: Uint8Array): boolean {
    return this.#isMember(toHex(publicKey));
  }

  /** To be called when a workspace has a new key, with the public keys of all who got it. */
  onlyIn(publicKeys: Uint8Array[]): void {
    const staying = publicKeys.map(toHex);
    const members = Object.keys(this.#notes).filter((note) => note.startsWith(MEMBER));
    for (const note of members) {
      const key = note.slice(MEMBER.length);
      if (!staying.includes(key) && this.#isMember(key)) this.#note(FORMER + key, [note]);
    }
  }

  /**
   * From here on, only those who are noted are in. `lastEarlierEpoch` is the number of the last
   * workspace key that an earlier version made.
   */
  begin(collectionId = "", lastEarlierEpoch = 0): void {
    if (this.hasBegun(collectionId)) return;
    this.#registry.noteGuest(this.#workspaceId, `begun ${collectionId}`, lastEarlierEpoch);
  }

  hasBegun(collectionId = ""): boolean {
    return this.#notes[`begun ${collectionId}`] !== undefined;
  }

  /** Later keys of the workspace must prove that its owner made them. */
  lastEarlierEpoch(): number {
    return this.#notes["begun "] ?? Infinity;
  }

  accepted(collectionId: string): void {
    this.#note(`accepted ${collectionId}`);
  }

  hasAccepted(collectionId: string): boolean {
    return this.#notes[`accepted ${collectionId}`] !== undefined;
  }

  get #notes(): Record<string, number> {
    return this.#registry.get(this.#workspaceId)?.guests ?? {};
  }

  #invitations(email: string, collectionId?: string): string[] {
    const beginning = invitation(email, collectionId);
    return Object.keys(this.#notes).filter((note) => note.startsWith(beginning));
  }

  #isMember(key: string): boolean {
    return this.#at(MEMBER + key) > this.#at(FORMER + key);
  }

  #at(note: string): number {
    return this.#notes[note] ?? 0;
  }

  /** The note is later than those that it overrules, also when another device's clock is ahead. */
  #note(note: string, overruled: string[] = []): void {
    const at = Math.max(Date.now(), ...overruled.map((one) => this.#at(one) + 1));
    this.#registry.noteGuest(this.#workspaceId, note, at);
  }
}

type SentInvite = Pick<OutgoingInvite, "id" | "targetEmail">;

const MEMBER = "member ";
const FORMER = "former ";

function invitation(email: string, collectionId = ""): string {
  return `in ${collectionId} ${normalizeEmail(email)} `;
}

function removal(email: string, collectionId = ""): string {
  return `out ${collectionId} ${normalizeEmail(email)} `;
}
