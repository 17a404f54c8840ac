import { useEffect, useState } from "react";
import type { UserQuestion } from "../../shared/grants.ts";
import { useBridgeEvent } from "../lib/bridge.ts";

export interface WaitingGrant {
  id: string;
  request: UserQuestion;
}

/** What joins a workspace comes in several pieces. */
const GATHER_MS = 800;

const isFromOthers = ({ request }: WaitingGrant) =>
  "isFromOthers" in request && request.isFromOthers === true;

/**
 * Capabilities that scripts and plugins ask for, answered one at a time in their order. Those
 * that came with a shared workspace are one question; what comes later waits for the next.
 */
export function useGrantRequests() {
  const [queue, setQueue] = useState<readonly WaitingGrant[]>([]);
  const [gathered, setGathered] = useState<readonly WaitingGrant[]>([]);
  const [busy, setBusy] = useState(false);

  // The host sends waiting requests again when a page was not listening.
  useBridgeEvent(["grant-request"], ({ id, request }) =>
    setQueue((all) => (all.some((known) => known.id === id) ? all : [...all, { id, request }])),
  );
  useBridgeEvent(["grant-withdrawn"], ({ id }) =>
    setQueue((all) => all.filter((known) => known.id !== id)),
  );
  // A workspace that closes has declined whatever was waiting.
  useBridgeEvent(["workspace-switched", "workspace-locked"], () => {
    setQueue([]);
    setGathered([]);
  });

  const [first] = queue;
  const isGathering = first !== undefined && isFromOthers(first) && gathered.length === 0;
  useEffect(() => {
    if (!isGathering) return;
    const timer = setTimeout(() => setGathered(queue.filter(isFromOthers)), GATHER_MS);
    return () => clearTimeout(timer);
  }, [isGathering, queue]);

  const asked = first && !isFromOthers(first) ? [first] : gathered;

  const decide = async (isAllowed: (id: string) => boolean) => {
    if (busy) return;
    setBusy(true);
    for (const { id } of asked) {
      try {
        await assistant.grantRespond(id, isAllowed(id));
      } catch {
        // The host no longer waits for this answer, or declines when the workspace closes.
      }
    }
    setQueue((all) => all.filter((known) => !asked.includes(known)));
    setGathered([]);
    setBusy(false);
  };

  return { asked, busy, decide: (isAllowed: (id: string) => boolean) => void decide(isAllowed) };
}
