// The account's syncing as a whole: what the screens are told of it, and its end.

import type { AccountSyncStatus } from "../../shared/account.ts";
import type { AccountContext } from "./context.ts";

/** Of the open workspace; null while it does not sync. */
export function syncStatus({
  engines,
  bootstrapPending,
}: AccountContext): AccountSyncStatus | null {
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

/** Closes every database and connection of the session. */
export function stopSyncing(account: AccountContext): void {
  account.timerRelay.close();
  account.notices.stop();
  account.cloudBackup?.reset();
  account.engines.closeAll();
  account.parked.close();
  account.plans.forgetKeyrings();
}
