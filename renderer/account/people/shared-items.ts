// What other people may do with a folder or list, and what this account may do with theirs.
// An item is governed by the share that it is, else by that of the nearest folder around it.

import type { Document } from "../../../shared/documents.ts";
import {
  normalizeEmail,
  type SharedCollection,
  type SharePerson,
} from "../../../shared/sharing.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { useAccountStatus } from "../use-account-status.ts";

type Item = Pick<Document, "data">;
export type FoldersById = ReadonlyMap<string, Item>;

const NONE: readonly never[] = [];

/** Of something for which `useIsTakenOut`. */
export function takenOutText(isReadOnly: boolean): string {
  const now = isReadOnly
    ? "You can still read it as it was, but no longer see what the others change."
    : "You keep it, but the others no longer see what you change.";
  return `This is no longer shared with you. ${now} To share it again, ask whoever shared it.`;
}

/** The collections that others share with this account. */
export function useSharedWithMe(): readonly SharedCollection[] {
  const { answer } = useHostAnswer(
    () => assistant.sharedWithMe(),
    ["docs-changed", "account-changed"],
  );
  return answer ?? NONE;
}

export function useOwnEmail(): string | null {
  return useAccountStatus().status?.email ?? null;
}

/** The collection of the item's own share. */
export function inlineCollectionId({ data }: Item): string | null {
  const { collectionId } = shareOf(data);
  return typeof collectionId === "string" ? collectionId : null;
}

/**
 * Whom this account shares the item with. A guest who began anew keeps a copy of their own, in
 * which the owner's list still stands, with the guest in it.
 */
export function ownerSharePeople({ data }: Item, ownEmail: string | null): SharePerson[] {
  const { people } = shareOf(data);
  if (!Array.isArray(people)) return [];
  const named = (people as (Partial<SharePerson> | null)[]).filter(
    (person): person is SharePerson =>
      typeof person?.email === "string" && typeof person.inviteId === "string",
  );
  const isGuest = named.some(({ email }) => email === normalizeEmail(ownEmail ?? ""));
  return isGuest ? [] : named;
}

/** The nearest around it. Its owner may share a part of that with others, which changes nothing here. */
function receivedShareOf(
  item: Item,
  folders: FoldersById,
  sharedWithMe: readonly SharedCollection[],
): SharedCollection | undefined {
  const visited = new Set<Item>();
  for (let at: Item | undefined = item; at && !visited.has(at);) {
    visited.add(at);
    const own = inlineCollectionId(at);
    const share = sharedWithMe.find(({ collectionId }) => collectionId === own);
    if (share) return share;
    const parentId: unknown = at.data.parentId;
    at = typeof parentId === "string" ? folders.get(parentId) : undefined;
  }
  return undefined;
}

/** It has left its share, whose rest lives on. */
export function useIsTakenOut(id: string): boolean {
  return useSharedWithMe().some(({ takenOutIds }) => takenOutIds?.includes(id));
}

export function isViewOnly(
  item: Item,
  folders: FoldersById,
  sharedWithMe: readonly SharedCollection[],
): boolean {
  return receivedShareOf(item, folders, sharedWithMe)?.role === "viewer";
}

/** The share that an item itself is, when somebody else's. */
export function receivedAs(item: Item, sharedWithMe: readonly SharedCollection[]): string | null {
  const own = inlineCollectionId(item);
  return sharedWithMe.some(({ collectionId }) => collectionId === own) ? own : null;
}

/** In something that another person shares. */
export function liesInReceived(
  item: Item,
  folders: FoldersById,
  sharedWithMe: readonly SharedCollection[],
): boolean {
  return receivedShareOf(item, folders, sharedWithMe) !== undefined;
}

export function hasShareIndicator(
  item: Item,
  folders: FoldersById,
  sharedWithMe: readonly SharedCollection[],
  ownEmail: string | null,
): boolean {
  return (
    ownerSharePeople(item, ownEmail).some(({ status }) => status !== "revoked") ||
    liesInReceived(item, folders, sharedWithMe)
  );
}

function shareOf(data: Item["data"]): Record<string, unknown> {
  const { share } = data;
  return typeof share === "object" && share !== null ? (share as Record<string, unknown>) : {};
}
