// Who may do what with a shared folder or list. An item follows its own share if it has one, and
// otherwise that of the nearest shared folder around it.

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

/** The message for an item for which `useIsTakenOut` is true. */
export function takenOutText(isReadOnly: boolean): string {
  const now = isReadOnly
    ? "You can still read it as it was, but no longer see what the others change."
    : "You keep it, but the others no longer see what you change.";
  return `This is no longer shared with you. ${now} To share it again, ask whoever shared it.`;
}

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

/** The share's id if the item itself is shared; null otherwise. */
export function inlineCollectionId({ data }: Item): string | null {
  const { collectionId } = shareOf(data);
  return typeof collectionId === "string" ? collectionId : null;
}

/**
 * The people with whom this account shares the item. A guest's copy may still contain the owner's
 * list, which doesn't count.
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

/** The nearest share around the item that was received from another person. */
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

/** Whether the item was taken out of a share that still exists. */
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

/** The share's id if the item itself is shared by somebody else. */
export function receivedAs(item: Item, sharedWithMe: readonly SharedCollection[]): string | null {
  const own = inlineCollectionId(item);
  return sharedWithMe.some(({ collectionId }) => collectionId === own) ? own : null;
}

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
