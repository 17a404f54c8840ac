import { useCallback, useEffect, useState } from "react";
import type { AccountStatus } from "../../shared/account.ts";
import type { BackendEventType } from "../../bridge/events.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { errorText } from "../lib/error-text.ts";
import { useLatestOnly } from "../lib/latest-only.ts";

const ACCOUNT_CHANGED = ["account-changed"] as const;

export interface FollowedStatus {
  /** Null before the first answer; a failed read leaves what is known. */
  status: AccountStatus | null;
  error: string | null;
  refresh: () => void;
  /** Takes a status that came as another request's answer. */
  show: (status: AccountStatus) => void;
}

/** The account as the host has it, read again on these events. */
export function useAccountStatus(
  events: readonly BackendEventType[] = ACCOUNT_CHANGED,
): FollowedStatus {
  const [status, setStatus] = useState<AccountStatus | null>(null);
  const [error, setError] = useState<string | null>(null);
  const guard = useLatestOnly();

  const refresh = useCallback(() => {
    const isLatest = guard.begin();
    assistant.accountStatus().then(
      (next) => {
        if (!isLatest()) return;
        setStatus(next);
        setError(null);
      },
      (failure: unknown) => isLatest() && setError(errorText(failure)),
    );
  }, [guard]);
  useEffect(() => {
    refresh();
    return guard.drop;
  }, [refresh, guard]);
  useBridgeEvent(events, refresh);

  return {
    status,
    error,
    refresh,
    show: (next) => {
      guard.drop();
      setStatus(next);
    },
  };
}

/** Syncing alone cannot catch this device up, and no copy is on its way. */
export function isStranded(status: AccountStatus | null): boolean {
  return status?.sync?.bootstrapRequired === true && !status.sync.bootstrapPending;
}
