import { AuthGate } from "../account/AuthGate.tsx";
import { BrowserConsentNotice } from "../account/BrowserConsentNotice.tsx";
import { WorkspaceLockScreen } from "../account/WorkspaceLockScreen.tsx";
import { AppShell } from "./AppShell.tsx";
import { useWorkspaces } from "./use-workspaces.ts";

/** Decides what fills the window: the lock screen, or the sign-in gate around the shell. */
export function App() {
  const { state, list, account, lockedId, refresh, switchTo } = useWorkspaces();

  if (!state) return <div className="boot" aria-busy="true" />;

  if (lockedId) {
    return (
      <WorkspaceLockScreen
        key={lockedId}
        lockedId={lockedId}
        workspaces={list}
        onUnlocked={refresh}
        onSwitch={switchTo}
      />
    );
  }

  // The key builds a new shell for every workspace: nothing of the old one stays on screen.
  return (
    <>
      <AuthGate account={account}>
        <AppShell key={state.activeId ?? "boot"} workspaces={list} activeId={state.activeId} />
      </AuthGate>
      <BrowserConsentNotice />
    </>
  );
}
