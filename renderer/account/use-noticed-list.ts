import { useCallback, useEffect, useEffectEvent, useState } from "react";
import type { SyncNotice } from "../../shared/account.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { useLatestOnly } from "../lib/latest-only.ts";

/**
 * What other devices ask of this one: read at once, when the server has news of that kind, and
 * when the window comes to the front. A failed read leaves the list as it was.
 */
export function useNoticedList<Item>(
  read: () => Promise<Item[]>,
  news: SyncNotice["type"],
): { items: readonly Item[]; refresh: () => void } {
  const [items, setItems] = useState<readonly Item[]>([]);
  const guard = useLatestOnly();
  const readNow = useEffectEvent(read);

  const [reads, setReads] = useState(0);
  const refresh = useCallback(() => setReads((count) => count + 1), []);
  useEffect(() => {
    const isLatest = guard.begin();
    readNow().then(
      (next) => isLatest() && setItems(next),
      () => {},
    );
    return guard.drop;
  }, [reads, guard]);

  useBridgeEvent(["sync-notice"], ({ notice }) => {
    if (notice.type === news) refresh();
  });
  useEffect(() => {
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [refresh]);

  return { items, refresh };
}
