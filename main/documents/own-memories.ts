// In a shared workspace everybody's memories are stored together, but "the user is allergic to
// nuts" is true only for the person who said it. So each memory is stored with its account, and
// other accounts don't see it.

import type { Document } from "../../shared/documents.ts";
import { MEMORY_TYPE } from "../../shared/memory.ts";
import type { DocumentStore } from "./document-store.ts";
import { withMethods } from "./with-methods.ts";

export interface MemoryOwner {
  currentAccount: () => string | null;
  /** In a private workspace, a memory without an account is the user's own. */
  isShared: () => boolean;
}

export function withOwnMemories(
  store: DocumentStore,
  { currentAccount, isShared }: MemoryOwner,
): DocumentStore {
  const isOwn = ({ type, data }: Document) => {
    if (type !== MEMORY_TYPE) return true;
    return typeof data.account === "string" ? data.account === currentAccount() : !isShared();
  };
  const get = (id: string) => {
    const document = store.get(id);
    return document && isOwn(document) ? document : undefined;
  };
  return withMethods(store, {
    get,
    list: (filter) => store.list(filter).filter(isOwn),
    search: (query, options) =>
      store.search(query, options).filter(({ id, type }) => type !== MEMORY_TYPE || get(id)),
    create(input) {
      const account = input.type === MEMORY_TYPE && currentAccount();
      return store.create(account ? { ...input, data: { ...input.data, account } } : input);
    },
    update(id, patch) {
      // Correcting a memory replaces all of its data, so the account is added again.
      const account = patch.data && get(id)?.type === MEMORY_TYPE && currentAccount();
      return store.update(id, account ? { ...patch, data: { ...patch.data, account } } : patch);
    },
  });
}
