// Records that are stored as JSON among the secrets. One that can't be read is set aside before
// another takes its place, as it may have keys that exist nowhere else.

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
