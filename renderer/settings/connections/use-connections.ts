// The list of connections, and the function for changing them. Each change returns the new list.

import { useState } from "react";
import type { ConnectionInfo } from "../../../shared/connections.ts";
import { errorText } from "../../lib/error-text.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";

/** The failure after the user has cancelled the sign-in. It isn't shown as an error. */
const CANCELLED = "Google sign-in was cancelled.";

const CHANGES = ["mcp-changed", "docs-changed"] as const;

export function useConnections() {
  const connections = useHostAnswer(() => assistant.mcpList(), CHANGES);
  const pending = useHostAnswer(() => assistant.mcpPendingCalendars(), CHANGES);
  const catalogue = useHostAnswer(() => assistant.mcpCatalog(), []);
  const account = useHostAnswer(() => assistant.accountStatus(), []);
  const [error, setError] = useState<string | null>(null);
  const [running, setRunning] = useState(0);

  /** Returns whether it succeeded. */
  const run = async (request: () => Promise<ConnectionInfo[]>): Promise<boolean> => {
    setError(null);
    setRunning((count) => count + 1);
    try {
      connections.show(await request());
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
    connections: connections.answer,
    catalogue: catalogue.answer ?? [],
    pending: pending.answer ?? [],
    hasKeychain: account.answer?.encryptsAtRest ?? true,
    error: error ?? connections.error ?? catalogue.error,
    showError: setError,
    dismissError: error ? () => setError(null) : undefined,
    isBusy: running > 0,
    run,
  };
}

export type ConnectionsState = ReturnType<typeof useConnections>;
