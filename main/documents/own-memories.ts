// In a shared workspace everybody has all memories, but "the user is allergic to nuts" is true of
// the one who said it. The assistant gets those of its own user alone.

import type { Document, DocumentData } from "../../shared/documents.ts";
import { MEMORY_TYPE } from "../../shared/memory.ts";
import type { DocumentStore } from "./document-store.ts";
import { withMethods } from "./with-methods.ts";

export interface MemoryOwner {
  currentAccount: () => string | null;
  /** With nobody else there, one that names nobody is the user's own too. */
  isShared: () => boolean;
}

export function isAboutUser(
  document: Document,
  { currentAccount, isShared }: MemoryOwner,
): boolean {
  if (document.type !== MEMORY_TYPE) return true;
  const { account } = document.data;
  return typeof account === "string" ? account === currentAccount() : !isShared();
}

/** Notes on a new memory who told it. */
export function withTeller<Input extends { type: string; data?: DocumentData }>(
  input: Input,
  account: string | null,
): Input {
  if (input.type !== MEMORY_TYPE || !account) return input;
  return { ...input, data: { ...input.data, account } };
}

/** The store as the assistant has it. */
export function knowingItsUser(store: DocumentStore, owner: MemoryOwner): DocumentStore {
  const own = (document: Document | undefined) =>
    document && isAboutUser(document, owner) ? document : undefined;
  return withMethods(store, {
    get: (id) => own(store.get(id)),
    list: (filter) => store.list(filter).filter((document) => isAboutUser(document, owner)),
    search: (query, options) => store.search(query, options).filter(({ id }) => own(store.get(id))),
    create: (input) => store.create(withTeller(input, owner.currentAccount())),
    update(id, patch) {
      const { type = "", data } = store.get(id) ?? {};
      const account = type === MEMORY_TYPE && patch.data && data?.account;
      return store.update(id, account ? { ...patch, data: { ...patch.data, account } } : patch);
    },
  });
}
