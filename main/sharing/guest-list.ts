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

  /** This person was taken out or has left. No invite of before lets them in again. */
  removed(email: string, collectionId?: string): void {
    const invitations = Object.keys(this.#notes).filter((note) =>
      note.startsWith(invitation(email, collectionId)),
    );
    this.#note(removal(email, collectionId), invitations);
  }

  /** Whether the invite lets anybody in. Undefined when no device of the account has sent it. */
  has({ id, targetEmail }: SentInvite, collectionId?: string): boolean | undefined {
    const invitedAt = this.#at(invitation(targetEmail, collectionId) + id);
    const removedAt = this.#at(removal(targetEmail, collectionId));
    return invitedAt === removedAt ? undefined : invitedAt > removedAt;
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
