import { useCallback, useEffect, useState } from "react";
import { useBridgeEvent } from "./bridge.ts";
import { useLatestOnly } from "./latest-only.ts";

const ACCOUNT_CHANGED = ["account-changed"] as const;

/** The signed-in account, null while unknown or signed out. */
export function useAccountId(): string | null {
  const [accountId, setAccountId] = useState<string | null>(null);
  const guard = useLatestOnly();

  const read = useCallback(() => {
    const isLatest = guard.begin();
    assistant.accountStatus().then(
      (status) => {
        if (isLatest()) setAccountId(status.accountId);
      },
      // The id known so far is still the best guess.
      () => {},
    );
  }, [guard]);

  useEffect(() => {
    read();
    return guard.drop;
  }, [read, guard]);
  useBridgeEvent(ACCOUNT_CHANGED, read);

  return accountId;
}
