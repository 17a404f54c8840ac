// Which workspace the window shows, and whether it has to be unlocked first. The account's status
// is read at the same time, so that the sign-in doesn't have to wait for it.

import { useCallback, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { AccountStatus } from "../../shared/account.ts";
import type { PublicWorkspace, WorkspaceState } from "../../shared/workspaces.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { saveBeforeLeaving } from "../lib/open-doc.ts";

const NOTHING_OPEN: WorkspaceState = { activeId: null, locked: false, lockedId: null };

export interface Workspaces {
  /** Null until the host has answered for the first time. */
  state: WorkspaceState | null;
  list: PublicWorkspace[];
  account: AccountStatus | null;
  /** The workspace that has to be unlocked before anything else is shown. */
  lockedId: string | null;
  refresh: () => Promise<void>;
  /** Asks the host to try again after a workspace couldn't be opened. */
  retry: () => Promise<void>;
  /** Rejects with the host's reason if the workspace can't be opened. */
  switchTo: (id: string) => Promise<void>;
}

export function useWorkspaces(): Workspaces {
  const [state, setState] = useState<WorkspaceState | null>(null);
  const [list, setList] = useState<PublicWorkspace[]>([]);
  const [account, setAccount] = useState<AccountStatus | null>(null);
  /** A locked workspace that the user wants to open, while another one is still open. */
  const [pendingUnlock, setPendingUnlock] = useState<string | null>(null);
  const guard = useLatestOnly();
  /**
   * A reading should have reset the request to unlock, but was overtaken by a newer one. That one
   * has to do it.
   */
  const forgetsUnlock = useRef(false);

  const read = useCallback(
    ({ keepPendingUnlock = false } = {}) => {
      if (!keepPendingUnlock) forgetsUnlock.current = true;
      const isLatest = guard.begin();
      const answers = Promise.all([
        assistant.workspaceState().catch(() => NOTHING_OPEN),
        assistant.workspacesList().catch(() => []),
        assistant.accountStatus().catch(() => null),
      ]);
      return answers.then(([nextState, nextList, nextAccount]) => {
        if (!isLatest()) return;
        // Drawn at once, because the browser would otherwise show an empty window for a moment.
        flushSync(() => {
          setState(nextState);
          setList(nextList);
          setAccount(nextAccount);
        });
        if (forgetsUnlock.current) setPendingUnlock(null);
        // Another device may have deleted the workspace or removed its password.
        const isProtected = (id: string | null) =>
          nextList.some((workspace) => workspace.id === id && workspace.encrypted);
        setPendingUnlock((id) => (isProtected(id) ? id : null));
        forgetsUnlock.current = false;
      });
    },
    [guard],
  );

  useEffect(() => {
    void read();
    return guard.drop;
  }, [read, guard]);
  useBridgeEvent(["workspace-switched", "workspace-locked"], () => void read());
  // The sign-in may have ended while the lock screen was shown, and then a password wouldn't help.
  useBridgeEvent(["account-changed"], () => void read({ keepPendingUnlock: true }));

  return {
    state,
    list,
    account,
    lockedId: pendingUnlock ?? (state?.locked ? state.lockedId : null),
    refresh: read,
    retry: async () => {
      await assistant.workspaceRetry();
      await read();
    },
    switchTo: async (id) => {
      // After the switch, the open note couldn't be saved any more.
      await saveBeforeLeaving();
      const result = await assistant.workspaceSwitch(id);
      forgetsUnlock.current = false;
      setPendingUnlock(result.status === "needs-password" ? result.id : null);
    },
  };
}
