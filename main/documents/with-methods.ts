/*
 * Lays replacement methods over a document store and leaves the store itself unchanged.
 */
import type { DocumentStore } from "./document-store.ts";

export function withMethods(store: DocumentStore, own: Partial<DocumentStore>): DocumentStore {
  return new Proxy(store, {
    get(target, name) {
      if (Object.hasOwn(own, name)) return own[name as keyof DocumentStore];
      const value: unknown = Reflect.get(target, name, target);
      // Methods run on the real store, so their calls through `this` bypass the replacements.
      return typeof value === "function" ? (value.bind(target) as unknown) : value;
    },
  });
}
