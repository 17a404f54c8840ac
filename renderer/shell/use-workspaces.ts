// Which workspace the window shows, and whether it has to be unlocked first. The account's status
// is read with it, so that the sign-in needn't wait.

import { useCallback, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { AccountStatus } from "../../shared/account.ts";
import type { PublicWorkspace, WorkspaceState } from "../../shared/workspaces.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { saveBeforeLeaving } from "../lib/open-doc.ts";

const NOTHING_OPEN: WorkspaceState = { activeId: null, locked: false, lockedId: null };

export type Workspaces = ReturnType<typeof useWorkspaces>;

export function useWorkspaces() {
  /** Null until the host has answered for the first time. */
  const [state, setState] = useState<WorkspaceState | null>(null);
  const [list, setList] = useState<PublicWorkspace[]>([]);
  const [account, setAccount] = useState<AccountStatus | null>(null);
  /** A locked workspace that the user wants to open while this one is still open or locked. */
  const [wanted, setWanted] = useState<{ id: string; over: string | null } | null>(null);
  /** The workspace that the user is leaving. What they type now isn't meant for it. */
  const [leaving, setLeaving] = useState<string | null>(null);
  const readings = useRef({ begun: 0, shown: 0 });

  const read = useCallback(async () => {
    const reading = ++readings.current.begun;
    const [nextState, nextList, nextAccount] = await Promise.all([
      assistant.workspaceState().catch(() => NOTHING_OPEN),
      assistant.workspacesList().catch(() => []),
      assistant.accountStatus().catch(() => null),
    ]);
    // If news came faster than answers and only the last one counted, the window could go on showing a
    // workspace that is no longer open.
    if (reading < readings.current.shown) return;
    readings.current.shown = reading;
    assistant.setPlace(nextState.place);
    // Drawn at once, because the browser would otherwise show an empty window for a moment.
    flushSync(() => {
      setState(nextState);
      setList(nextList);
      setAccount(nextAccount);
      // Another device may have deleted the workspace or removed its password.
      const isLocked = (id: string) => nextList.some((one) => one.id === id && one.encrypted);
      setWanted((now) => (now?.over === shownId(nextState) && isLocked(now.id) ? now : null));
    });
  }, []);

  useEffect(() => void read(), [read]);
  // The sign-in may have ended while the lock screen was shown, and then a password wouldn't help.
  useBridgeEvent(["workspace-switched", "workspace-locked", "account-changed"], () => void read());

  return {
    state,
    list,
    account,
    /** The workspace that has to be unlocked before anything else is shown. */
    lockedId: wanted?.id ?? (state?.locked ? state.lockedId : null),
    leaving,
    refresh: read,
    /** Asks the host to try again after a workspace couldn't be opened. */
    retry: async () => {
      await assistant.workspaceRetry();
      await read();
    },
    /** Rejects with the host's reason if the workspace can't be opened. */
    switchTo: async (id: string) => {
      setLeaving(state && shownId(state));
      try {
        // After the switch, the open note couldn't be saved any more.
        await saveBeforeLeaving();
        const result = await assistant.workspaceSwitch(id);
        const needsPassword = result.status === "needs-password";
        setWanted(needsPassword ? { id: result.id, over: state && shownId(state) } : null);
      } finally {
        setLeaving(null);
      }
    },
  };
}

function shownId({ activeId, locked, lockedId }: WorkspaceState): string | null {
  return locked ? lockedId : activeId;
}
