// Records kept as JSON under a credential id. A text that does not parse is put aside
// before its place is taken: it may hold keys that exist nowhere else.

import type { CredentialStore } from "../connections/credential-store.ts";

export async function readStoredJson(
  store: CredentialStore,
  id: string,
): Promise<{ text?: string; value?: unknown }> {
  const text = await store.get(id);
  if (text === undefined) return {};
  try {
    return { text, value: JSON.parse(text) as unknown };
  } catch {
    return { text };
  }
}

export function setTextAside(store: CredentialStore, id: string, text: string): Promise<void> {
  return store.set(`${id}.unreadable-${Date.now()}`, text);
}
