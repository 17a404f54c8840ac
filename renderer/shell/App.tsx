/*
 * Takes the state of the workspaces from `useWorkspaces` and picks one screen in a fixed order: an
 * empty frame until the state is known, then the lock, then a failure, then the application inside
 * `AuthGate`. The hooks stand above these early returns, so waiting questions outlive a change of
 * screen. The screens get `refresh`, `retry` and `switchTo` and so act on the same state.
 */
import { useEffect } from "react";
import { AuthGate } from "../account/sign-in/AuthGate.tsx";
import { BrowserConsentNotice } from "../account/sign-in/BrowserConsentNotice.tsx";
import { WorkspaceLockScreen } from "../workspaces/WorkspaceLockScreen.tsx";
import { WorkspaceFailureScreen } from "../workspaces/WorkspaceFailureScreen.tsx";
import { keepFocus } from "../lib/keep-focus.ts";
import { EndedSharingNotices } from "../workspaces/EndedSharingNotices.tsx";
import { useWorkspaceActions } from "../workspaces/use-workspace-actions.tsx";
import { WorkspaceNews } from "../workspaces/WorkspaceNews.tsx";
import { WorkspaceSwitcher } from "../workspaces/WorkspaceSwitcher.tsx";
import { useIsOneAlone } from "../parts/Dialog.tsx";
import { AppShell } from "./AppShell.tsx";
import { QuestionDialog } from "./QuestionDialog.tsx";
import { ShellNotices } from "./ShellNotices.tsx";
import { useGrantRequests } from "./use-grant-requests.ts";
import { useWorkspaces } from "./use-workspaces.ts";

/** Decides what the window shows: the lock screen, the sign-in or the application. */
export function App() {
  // `lockedId` isn't simply `state.lockedId`: when the user picks Work on the lock screen of
  // Diary, it names Work. `leaving` is the workspace being left, and makes its shell inert.
  const { state, list, account, lockedId, leaving, refresh, retry, switchTo } = useWorkspaces();
  useEffect(keepFocus, []);
  // Kept here, because a lock screen may replace the rest while a script is waiting for its answer.
  const grants = useGrantRequests();
  // While this is true, the question below isn't drawn, but it stays first in `grants.asked`.
  const isOneAlone = useIsOneAlone();

  const activeId = state?.activeId ?? null;
  const { actions, dialog } = useWorkspaceActions({
    account,
    workspaces: list,
    activeId,
    refresh,
    switchTo,
  });

  if (!state) return <div className="boot" aria-busy="true" />;

  // A lock goes before a failure. The key gives each workspace its own lock screen, so a password
  // typed for one doesn't stand in the field of the next.
  if (lockedId) {
    return (
      <WorkspaceLockScreen
        key={lockedId}
        lockedId={lockedId}
        workspaces={list}
        news={state.news}
        onUnlocked={refresh}
        onSwitch={switchTo}
      />
    );
  }

  if (state.failure) {
    return (
      <WorkspaceFailureScreen
        failure={state.failure}
        workspaces={list}
        onRetry={retry}
        onSwitch={switchTo}
      />
    );
  }

  // The key creates everything anew for each workspace, so nothing of the old one stays.
  return (
    <>
      <AuthGate
        account={account}
        activeId={activeId}
        awaitsList={state.awaitsList === true}
        notices={
          <>
            <ShellNotices key={state.place} account={account} warning={state.warning} />
            <WorkspaceNews news={state.news} />
            <EndedSharingNotices
              workspaces={list}
              account={account}
              onChanged={refresh}
              onMembers={actions.onMembers}
            />
          </>
        }
      >
        <AppShell
          key={activeId ?? "boot"}
          workspaces={list}
          activeId={activeId}
          isLeft={activeId !== null && activeId === leaving}
          workspaceMenu={<WorkspaceSwitcher {...actions} workspaces={list} activeId={activeId} />}
        />
        {dialog}
      </AuthGate>
      {grants.asked[0] && !isOneAlone && <QuestionDialog key={grants.asked[0].id} {...grants} />}
      <BrowserConsentNotice />
    </>
  );
}
