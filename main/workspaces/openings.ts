// With which key a workspace opens, and which lock its files still have to get. Another device
// may have changed the password while the files here kept theirs: then they open with the old
// key, and move to the new lock as soon as both keys are known.

import { lockOf, type WorkspaceManager, type WorkspaceMeta } from "./registry.ts";
import type { RememberedKeys } from "./remembered-keys.ts";
import { earlierKeys, keyFits, sameLock, unlock, type WorkspaceLock } from "./workspace-lock.ts";

/** How a workspace opens: the key its files are under, and the lock they still have to get. */
export interface Opening {
  key?: Uint8Array;
  rekeyTo?: NewLock;
}

export interface NewLock {
  lock: WorkspaceLock | null;
  key?: Uint8Array;
}

const EARLIER_PASSWORD_NEEDED =
  "That is the password that counts now. This computer still needs the one that it last used: enter it too, once.";

export class Openings {
  readonly #registry: WorkspaceManager;
  readonly #remembered: RememberedKeys;
  /** Keys of new passwords that were entered while the files are still under the old one. */
  readonly #newKeys = new Map<string, Uint8Array>();

  constructor(registry: WorkspaceManager, remembered: RememberedKeys) {
    this.#registry = registry;
    this.#remembered = remembered;
  }

  isProtected({ encrypted, id }: Pick<WorkspaceMeta, "encrypted" | "id">): boolean {
    return encrypted || this.#registry.fileLock(id) !== null;
  }

  /** What the files here still ask for, when the password was changed or removed elsewhere. */
  earlierPassword(id: string): { isRemoved: boolean } | undefined {
    const wanted = lockOf(this.#registry.get(id));
    const files = this.#registry.fileLock(id);
    return files === null || sameLock(wanted, files) ? undefined : { isRemoved: wanted === null };
  }

  /** Undefined when a password is needed, or the given one is wrong. */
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

  /** The new lock carries these keys: its password then opens computers with older files, too. */
  keysUntilNow(meta: WorkspaceMeta, key: Uint8Array | undefined): Uint8Array[] {
    const locks = [lockOf(meta), this.#registry.fileLock(meta.id)];
    return [key, this.#newKeys.get(meta.id)]
      .filter((known) => known !== undefined)
      .flatMap((known) => [known, ...locks.flatMap((lock) => earlierKeys(lock, known))]);
  }

  /** To be called when the files have their new lock, or the user has locked them. */
  forgetNewKey(id: string): void {
    this.#newKeys.delete(id);
  }
}
