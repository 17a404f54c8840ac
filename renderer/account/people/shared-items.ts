// Who may do what with a shared item. The host says what others share, since they could write
// anything into the item itself. What isn't in a share follows the nearest folder around it that is.

import type { Document } from "../../../shared/documents.ts";
import { parentIdOf } from "../../../shared/notes-order.ts";
import {
  normalizeEmail,
  type SharedCollection,
  type SharePerson,
} from "../../../shared/sharing.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { useAccountStatus } from "../use-account-status.ts";

type Item = Pick<Document, "id" | "type" | "data">;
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
export function inlineCollectionId({ data }: Pick<Item, "data">): string | null {
  const { collectionId } = shareOf(data);
  return typeof collectionId === "string" ? collectionId : null;
}

/**
 * The people with whom this account shares the item. A guest's copy may still contain the owner's
 * list, which doesn't count.
 */
export function ownerSharePeople(
  { data }: Pick<Item, "data">,
  ownEmail: string | null,
): SharePerson[] {
  const { people } = shareOf(data);
  if (!Array.isArray(people)) return [];
  const named = (people as (Partial<SharePerson> | null)[]).filter(
    (person): person is SharePerson =>
      typeof person?.email === "string" && typeof person.inviteId === "string",
  );
  const isGuest = named.some(({ email }) => email === normalizeEmail(ownEmail ?? ""));
  return isGuest ? [] : named;
}

/** The shares of other people that have the item, or else the nearest folder around it. */
function receivedSharesOf(
  item: Item,
  folders: FoldersById,
  sharedWithMe: readonly SharedCollection[],
): SharedCollection[] {
  const visited = new Set<Item>();
  for (let at: Item | undefined = item; at && !visited.has(at);) {
    visited.add(at);
    const { id } = at;
    const shares = sharedWithMe.filter(({ documents }) => documents[id] === "in");
    if (shares.length > 0) return shares;
    at = folders.get(parentIdOf(at) ?? "");
  }
  return [];
}

/** Whether the item was taken out of a share that still exists, and is in no other. */
export function isTakenOut(id: string, sharedWithMe: readonly SharedCollection[]): boolean {
  const places = sharedWithMe.map(({ documents }) => documents[id]);
  return places.includes("out") && !places.includes("in");
}

export const useIsTakenOut = (id: string): boolean => isTakenOut(id, useSharedWithMe());

/** Who shares the item, if what the user writes in it goes to others. */
export function sharedByText(
  sharedWithMe: readonly SharedCollection[],
  id: string,
): string | undefined {
  const share = sharedWithMe.find(
    ({ role, documents }) => role === "editor" && documents[id] === "in",
  );
  return share && `Shared with you${share.email ? ` by ${share.email}` : ""}`;
}

/** What stands above an item's text, so that nobody writes there what the others shouldn't read. */
export const allReadText = (shared: string) =>
  `${shared}. Everybody who has it reads what you write here.`;

export function isViewOnly(
  item: Item,
  folders: FoldersById,
  sharedWithMe: readonly SharedCollection[],
): boolean {
  const shares = receivedSharesOf(item, folders, sharedWithMe);
  return shares.length > 0 && shares.every(({ role }) => role === "viewer");
}

/** The share's id if the item itself is shared by somebody else. */
export function receivedAs(item: Item, sharedWithMe: readonly SharedCollection[]): string | null {
  const share = sharedWithMe.find(
    ({ documents }) =>
      documents[item.id] === "in" && !Object.hasOwn(documents, parentIdOf(item) ?? ""),
  );
  return share?.collectionId ?? null;
}

export function liesInReceived(
  item: Item,
  folders: FoldersById,
  sharedWithMe: readonly SharedCollection[],
): boolean {
  return receivedSharesOf(item, folders, sharedWithMe).length > 0;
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
