import { useEffect, useState } from "react";
import type { UserQuestion } from "../../shared/grants.ts";
import { useBridgeEvent } from "../lib/bridge.ts";

interface WaitingGrant {
  id: string;
  request: UserQuestion;
}

/** Scripts and plugins from elsewhere arrive one by one, and are asked about at once. */
const GATHER_MS = 800;

const isFromOthers = ({ request }: WaitingGrant) =>
  "isFromOthers" in request && request.isFromOthers === true;

/**
 * Scripts and plugins ask the user for rights, one after another. Only those that came from
 * elsewhere are one question.
 */
export function useGrantRequests() {
  const [queue, setQueue] = useState<readonly WaitingGrant[]>([]);
  const [gathered, setGathered] = useState<readonly WaitingGrant[]>([]);
  const [busy, setBusy] = useState(false);

  // If the page wasn't listening, the host sends waiting requests again.
  useBridgeEvent(["grant-request"], ({ id, request }) =>
    setQueue((all) => (all.some((known) => known.id === id) ? all : [...all, { id, request }])),
  );
  useBridgeEvent(["grant-withdrawn"], ({ id }) =>
    setQueue((all) => all.filter((known) => known.id !== id)),
  );
  // When a workspace closes, all waiting requests are refused.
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
        // The host no longer waits for this answer.
      }
    }
    setQueue((all) => all.filter((known) => !asked.includes(known)));
    setGathered([]);
    setBusy(false);
  };

  return { asked, busy, decide: (isAllowed: (id: string) => boolean) => void decide(isAllowed) };
}

export type GrantRequests = ReturnType<typeof useGrantRequests>;
