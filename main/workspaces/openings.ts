// Finds the key with which a workspace opens. If another device has changed the password, the files
// here still have the old one. They open with the old key, and are encrypted with the new one as soon
// as both are known.

import { lockOf, type WorkspaceManager, type WorkspaceMeta } from "./registry.ts";
import type { RememberedKeys } from "./remembered-keys.ts";
import { earlierKeys, keyFits, sameLock, unlock, type WorkspaceLock } from "./workspace-lock.ts";

export interface Opening {
  /** The present key of the files; absent if they aren't encrypted. */
  key?: Uint8Array;
  /** The new lock that the files have to get first. */
  rekeyTo?: NewLock;
}

export interface NewLock {
  lock: WorkspaceLock | null;
  key?: Uint8Array;
  /** The user is changing the password here, so the list doesn't have it yet. */
  isChange?: true;
}

const EARLIER_PASSWORD_NEEDED =
  "That is the password that counts now. This computer still needs the one that it last used: enter it too, once.";

export class Openings {
  readonly #registry: WorkspaceManager;
  readonly #remembered: RememberedKeys;
  /** The keys of new passwords that were entered here while the files still have the old one. */
  readonly #newKeys = new Map<string, Uint8Array>();

  constructor(registry: WorkspaceManager, remembered: RememberedKeys) {
    this.#registry = registry;
    this.#remembered = remembered;
  }

  isProtected({ encrypted, id }: Pick<WorkspaceMeta, "encrypted" | "id">): boolean {
    return encrypted || this.#registry.fileLock(id) !== null;
  }

  /** Whether the files still need an earlier password, as another device has changed or removed it. */
  earlierPassword(id: string): { isRemoved: boolean } | undefined {
    const wanted = lockOf(this.#registry.get(id));
    const files = this.#registry.fileLock(id);
    return files === null || sameLock(wanted, files) ? undefined : { isRemoved: wanted === null };
  }

  /** Returns undefined if a password is needed or the given one is wrong. */
  find({ id }: WorkspaceMeta, password?: string): Opening | undefined {
    this.#registry.finishPasswordChange(id);
    const wanted = lockOf(this.#registry.get(id));
    const files = this.#registry.fileLock(id);
    const typed = (lock: WorkspaceLock | null) =>
      lock && password !== undefined ? unlock(lock, password) : undefined;

    const kept = this.#remembered.get(id);
    const remembered = files && kept && keyFits(files, kept) ? kept : undefined;
    if (sameLock(wanted, files)) {
      const key = password === undefined ? remembered : typed(files);
      return files && !key ? undefined : { key };
    }

    const newKey = typed(wanted);
    const earlier = newKey ? earlierKeys(wanted, newKey) : [];
    const oldKey = typed(files) ?? earlier.find((known) => files && keyFits(files, known));
    if (password !== undefined && !oldKey && !newKey) return undefined;
    if (newKey) this.#newKeys.set(id, newKey);

    const key = oldKey ?? remembered;
    const nextKey = this.#newKeys.get(id);
    const isNextKnown = wanted === null || nextKey !== undefined;
    if ((files === null || key) && isNextKnown) {
      return { key, rekeyTo: { lock: wanted, key: nextKey } };
    }
    if (key) return { key };
    if (newKey) throw new Error(EARLIER_PASSWORD_NEEDED);
    return undefined;
  }

  /**
   * The keys for a new lock to contain. Its password then also opens computers whose files still have
   * an earlier one.
   */
  keysUntilNow(meta: WorkspaceMeta, key: Uint8Array | undefined): Uint8Array[] {
    const locks = [lockOf(meta), this.#registry.fileLock(meta.id)];
    return [key, this.#newKeys.get(meta.id)]
      .filter((known) => known !== undefined)
      .flatMap((known) => [known, ...locks.flatMap((lock) => earlierKeys(lock, known))]);
  }

  /** Call this when the files have their new lock, or the user has locked them. */
  forgetNewKey(id: string): void {
    this.#newKeys.delete(id);
  }
}
