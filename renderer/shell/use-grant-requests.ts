import { useState } from "react";
import type { UserQuestion } from "../../shared/grants.ts";
import { useBridgeEvent } from "../lib/bridge.ts";

interface WaitingGrant {
  id: string;
  request: UserQuestion;
}

/** Capabilities that scripts and plugins ask for, answered one at a time in their order. */
export function useGrantRequests() {
  const [queue, setQueue] = useState<readonly WaitingGrant[]>([]);
  const [busy, setBusy] = useState(false);
  const first = queue[0];

  // The host sends waiting requests again when a page was not listening.
  useBridgeEvent(["grant-request"], ({ id, request }) =>
    setQueue((all) => (all.some((known) => known.id === id) ? all : [...all, { id, request }])),
  );
  // A workspace that closes has declined whatever was waiting.
  useBridgeEvent(["workspace-switched", "workspace-locked"], () => setQueue([]));

  const decide = async (approved: boolean) => {
    if (!first || busy) return;
    setBusy(true);
    try {
      await assistant.grantRespond(first.id, approved);
    } catch {
      // The host no longer waits for this answer, or declines when the workspace closes.
    }
    setQueue((all) => all.filter((known) => known.id !== first.id));
    setBusy(false);
  };

  return { first, busy, decide: (approved: boolean) => void decide(approved) };
}
