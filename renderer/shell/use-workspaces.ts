// Which workspace the window shows, and whether it has to be unlocked first. Who is
// signed in comes along, so that the gate need not begin with a question.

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
  /** The workspace to unlock before anything else is shown. */
  lockedId: string | null;
  refresh: () => Promise<void>;
  /** Has the host try again to open what did not open. */
  retry: () => Promise<void>;
  /** Fails with the host's reason when the workspace cannot be opened. */
  switchTo: (id: string) => Promise<void>;
}

export function useWorkspaces(): Workspaces {
  const [state, setState] = useState<WorkspaceState | null>(null);
  const [list, setList] = useState<PublicWorkspace[]>([]);
  const [account, setAccount] = useState<AccountStatus | null>(null);
  /** A locked workspace the user asked for, while another one is still open. */
  const [pendingUnlock, setPendingUnlock] = useState<string | null>(null);
  const guard = useLatestOnly();
  /** Owed from the reading that should have forgotten the request to whichever wins. */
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
        // At once: the browser would paint an empty window before it.
        flushSync(() => {
          setState(nextState);
          setList(nextList);
          setAccount(nextAccount);
        });
        if (forgetsUnlock.current) setPendingUnlock(null);
        // Another device may have deleted it, or removed its password.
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
  // The session may have ended behind the lock screen, where no password would help.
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
      // Once the host has switched, there is no store left to save the open note in.
      await saveBeforeLeaving();
      const result = await assistant.workspaceSwitch(id);
      forgetsUnlock.current = false;
      setPendingUnlock(result.status === "needs-password" ? result.id : null);
    },
  };
}
