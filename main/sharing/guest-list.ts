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
import type { WorkspaceRegistryBacking } from "./workspace-partitions.ts";

export class GuestList {
  readonly #registry: Pick<WorkspaceRegistryBacking, "get" | "noteGuest">;
  readonly #workspaceId: string;

  constructor(registry: Pick<WorkspaceRegistryBacking, "get" | "noteGuest">, workspaceId: string) {
    this.#registry = registry;
    this.#workspaceId = workspaceId;
  }

  /** Call this before the invite goes out: after a crash, nothing else shows who sent it. */
  invited(email: string, collectionId?: string): void {
    this.#note("in", email, collectionId);
  }

  /** From here on, an invite to this person is not the user's own, until they are invited again. */
  removed(email: string, collectionId?: string): void {
    this.#note("out", email, collectionId);
  }

  /** Undefined when no device of the account has ever invited or removed this person. */
  has(email: string, collectionId?: string): boolean | undefined {
    const [invitedAt, removedAt] = this.#times(email, collectionId);
    return invitedAt === removedAt ? undefined : invitedAt > removedAt;
  }

  /** To be called before a member gets the keys. From then on, only this key stands for them. */
  letIn(publicKey: Uint8Array): void {
    this.#note("in", toHex(publicKey));
  }

  letOut(publicKey: Uint8Array): void {
    this.#note("out", toHex(publicKey));
  }

  isIn(publicKey: Uint8Array): boolean {
    return this.has(toHex(publicKey)) === true;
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
    return this.#begun(collectionId) !== undefined;
  }

  /** Later keys of the workspace must prove that its owner made them. */
  lastEarlierEpoch(): number {
    return this.#begun("") ?? Infinity;
  }

  accepted(collectionId: string): void {
    this.#registry.noteGuest(this.#workspaceId, `accepted ${collectionId}`, Date.now());
  }

  hasAccepted(collectionId: string): boolean {
    const { guests = {} } = this.#registry.get(this.#workspaceId) ?? {};
    return guests[`accepted ${collectionId}`] !== undefined;
  }

  #begun(collectionId: string): number | undefined {
    return this.#registry.get(this.#workspaceId)?.guests?.[`begun ${collectionId}`];
  }

  /** Each note has its own field: two devices that invite at once must not undo each other's. */
  #note(what: "in" | "out", email: string, collectionId?: string): void {
    const now = Math.max(Date.now(), 1 + Math.max(...this.#times(email, collectionId)));
    this.#registry.noteGuest(this.#workspaceId, keyOf(what, email, collectionId), now);
  }

  #times(email: string, collectionId?: string): [invitedAt: number, removedAt: number] {
    const { guests = {} } = this.#registry.get(this.#workspaceId) ?? {};
    const at = (what: "in" | "out") => guests[keyOf(what, email, collectionId)] ?? 0;
    return [at("in"), at("out")];
  }
}

function keyOf(what: "in" | "out", email: string, collectionId = ""): string {
  return [what, collectionId, normalizeEmail(email)].join(" ");
}
