// Records kept as JSON under a credential id. A text that does not parse is put aside
// before its place is taken: it may hold keys that exist nowhere else.

import { parseJson } from "../../shared/json.ts";
import type { CredentialStore } from "../connections/credential-store.ts";

export async function readStoredJson(
  store: CredentialStore,
  id: string,
): Promise<{ text?: string; value?: unknown }> {
  const text = await store.get(id);
  return { text, value: parseJson(text ?? "") };
}

export function setTextAside(store: CredentialStore, id: string, text: string): Promise<void> {
  return store.set(`${id}.unreadable-${Date.now()}`, text);
}
