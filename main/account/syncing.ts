// What the screens are told of the account's syncing.

import type { AccountSyncStatus } from "../../shared/account.ts";
import type { Account } from "./account.ts";

/** Of the open workspace; null while it does not sync. */
export function syncStatus({ engines, bootstrapPending }: Account): AccountSyncStatus | null {
  const { open, openFailure } = engines;
  if (!open) {
    if (openFailure === undefined) return null;
    return {
      pendingPush: 0,
      lastSyncAt: null,
      lastError: openFailure,
      bootstrapRequired: false,
      bootstrapPending,
    };
  }
  const { pendingPush, lastSyncAt, lastError, bootstrapRequired } = open.engine.status();
  return { pendingPush, lastSyncAt, lastError, bootstrapRequired, bootstrapPending };
}
