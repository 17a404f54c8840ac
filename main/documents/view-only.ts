// Refuses changes to items that others share for reading only. Such changes would never reach
// anybody else. The screens don't offer them, and the assistant and scripts get the reason.

import type { DocumentStore } from "./document-store.ts";
import { withMethods } from "./with-methods.ts";

export function sparingViewOnly(
  store: DocumentStore,
  isViewOnly: (id: string) => boolean,
): DocumentStore {
  const refuse = (id: string) => {
    if (!isViewOnly(id)) return;
    const title = store.get(id)?.title ?? id;
    throw new Error(
      `"${title}" is shared with the user as view-only, so it was not changed. Whoever shared it can let them edit it.`,
    );
  };
  return withMethods(store, {
    update(id, patch) {
      refuse(id);
      return store.update(id, patch);
    },
    delete(id) {
      refuse(id);
      return store.delete(id);
    },
  });
}
