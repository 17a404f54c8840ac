import { useEffect } from "react";
import type { SyncNotice } from "../../shared/account.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";

const NONE: readonly never[] = [];

/**
 * A list of requests or invitations from others. It is read again when the server reports news,
 * after an answer, and when the window comes to the front.
 */
export function useNoticedList<Item>(
  read: () => Promise<Item[]>,
  news: SyncNotice["type"],
): { items: readonly Item[]; refresh: () => void } {
  const { answer, refresh } = useHostAnswer(read, ["account-changed"]);
  useBridgeEvent(["sync-notice"], ({ notice }) => {
    if (notice.type === news) refresh();
  });
  useEffect(() => {
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [refresh]);
  return { items: answer ?? NONE, refresh };
}
