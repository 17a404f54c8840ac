// Ids that every device calculates in the same way, so if two devices copy an event, it is one
// document. Guests can calculate them too, and name such a document before it is there.

import { createHash } from "node:crypto";

export function stableDocId(namespace: string, key: string): string {
  const digits = createHash("sha1").update(`${namespace}\0${key}`, "utf8").digest("hex");
  const variant = ((parseInt(digits.charAt(16), 16) & 3) | 8).toString(16);
  return [
    digits.slice(0, 8),
    digits.slice(8, 12),
    `8${digits.slice(13, 16)}`,
    variant + digits.slice(17, 20),
    digits.slice(20, 32),
  ].join("-");
}

export function isStableDocId(id: string): boolean {
  return /^.{8}-.{4}-8/.test(id);
}
