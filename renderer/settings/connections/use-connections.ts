// The list of connections, and the function for changing them. One change runs at a time, and each
// returns the new list.

import { useEffect, useState } from "react";
import type {
  ConnectionInfo,
  McpCatalogEntry,
  PendingCalendar,
} from "../../../shared/connections.ts";
import { useBridgeEvent } from "../../lib/bridge.ts";
import { errorText } from "../../lib/error-text.ts";
import { useLatestOnly } from "../../lib/latest-only.ts";

/** With this message the user has cancelled themselves, so no error is shown. */
const CANCELLED = "Google sign-in was cancelled.";

export function useConnections() {
  const [connections, setConnections] = useState<ConnectionInfo[] | null>(null);
  const [catalogue, setCatalogue] = useState<McpCatalogEntry[]>([]);
  const [pending, setPending] = useState<PendingCalendar[]>([]);
  const [error, setError] = useState<string | null>(null);
  const [running, setRunning] = useState(0);
  const [hasKeychain, setHasKeychain] = useState(true);
  const reads = useLatestOnly();
  const pendingReads = useLatestOnly();

  const read = () => {
    const isLatest = reads.begin();
    const isLatestPending = pendingReads.begin();
    assistant.mcpList().then(
      (list) => isLatest() && setConnections(list),
      (failure) => isLatest() && setError(errorText(failure)),
    );
    assistant.mcpPendingCalendars().then(
      (list) => isLatestPending() && setPending(list),
      () => isLatestPending() && setPending([]),
    );
  };
  useEffect(() => {
    read();
    assistant.mcpCatalog().then(setCatalogue, (failure) => setError(errorText(failure)));
    assistant.accountStatus().then(
      ({ encryptsAtRest }) => setHasKeychain(encryptsAtRest !== false),
      () => {},
    );
    // eslint-disable-next-line react-hooks/exhaustive-deps -- once, when the screen opens
  }, []);
  useBridgeEvent(["mcp-changed", "docs-changed"], read);

  /** Returns whether it succeeded. */
  const run = async (request: () => Promise<ConnectionInfo[]>): Promise<boolean> => {
    setError(null);
    setRunning((count) => count + 1);
    try {
      const list = await request();
      reads.drop();
      setConnections(list);
      return true;
    } catch (failure) {
      const message = errorText(failure);
      if (message !== CANCELLED) setError(message);
      return false;
    } finally {
      setRunning((count) => count - 1);
    }
  };

  return {
    connections,
    catalogue,
    pending,
    hasKeychain,
    error,
    showError: setError,
    dismissError: () => setError(null),
    isBusy: running > 0,
    run,
  };
}

export type RunConnectionAction = ReturnType<typeof useConnections>["run"];
