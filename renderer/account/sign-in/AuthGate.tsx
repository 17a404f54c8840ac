import { useEffect, useState, type ReactNode } from "react";
import type { AccountStatus } from "../../../shared/account.ts";
import { useStore } from "../../lib/store.ts";
import { Notice } from "../../parts/Notice.tsx";
import { RingingBar } from "../../planning/RingingBar.tsx";
import { TourHost } from "../../shell/TourHost.tsx";
import { createAccountGate, gateStep } from "./account-gate.ts";
import { AuthError, AuthScreen, AuthText, AuthTitle } from "./auth-kit.tsx";
import { BrandMark } from "./BrandMark.tsx";
import { DeviceRequestBar } from "../devices/DeviceRequests.tsx";
import { CatchingUp, SyncBootstrapBar } from "../full-copy.tsx";
import { JoinedNotice } from "../devices/JoinedNotice.tsx";
import { LinkDeviceCard } from "../devices/LinkDeviceCard.tsx";
import { OtherKeyBar } from "../OtherKey.tsx";
import { SignInScreen } from "./SignInScreen.tsx";
import { SignOutButton } from "./SignOutButton.tsx";
import { VaultKeyRequests } from "../devices/VaultKeyRequests.tsx";
import { VaultScreen } from "./VaultScreen.tsx";

interface AuthGateProps {
  /** The account as it was when `activeId` was read. */
  account: AccountStatus | null;
  /** The open workspace. On a new computer there is none until the key has arrived. */
  activeId: string | null;
  /** Whether the account's list of workspaces hasn't arrived yet. */
  awaitsList: boolean;
  /** Other messages that are shown above the application. */
  notices: ReactNode;
  children: ReactNode;
}

/** Shows the sign-in until somebody is signed in and this device has their key. */
export function AuthGate({ account, activeId, awaitsList, notices, children }: AuthGateProps) {
  const [gate] = useState(() => createAccountGate(account));
  const { status, intent, strayLink, failure } = useStore(gate);
  useEffect(() => gate.start(), [gate]);

  const step = gateStep(status, intent);
  // The application stays when the workspace closes for a moment, as for a new password.
  const [wasOpen, setWasOpen] = useState(false);
  // The gate may still be asking for the account's status.
  const isOut = account?.signedIn === false;
  const isIn = step === "done" && !isOut && (activeId !== null || wasOpen);
  if (wasOpen !== isIn) setWasOpen(isIn);

  if (step === "done" && !isIn && awaitsList) {
    return (
      <AuthScreen>
        <AuthTitle>Waiting for your workspaces</AuthTitle>
        <AuthText>
          {status?.sessionEnded
            ? "This computer’s sign-in has ended before it could read your list of workspaces. Sign out, then sign in again."
            : "This computer has your key, but the server has not sent your list of workspaces yet. They open by themselves as soon as it does. If this takes long, check your internet connection."}
        </AuthText>
        <AuthError failure={failure} />
        <SignOutButton gate={gate} />
      </AuthScreen>
    );
  }

  switch (step === "done" && !isIn ? "checking" : step) {
    case "checking":
      return (
        <AuthScreen>
          <div className="auth-checking">
            <BrandMark />
            <AuthTitle>Velmora</AuthTitle>
            <AuthText dim>Checking your account…</AuthText>
            {status?.signedIn && <SignOutButton gate={gate} isLate />}
          </div>
        </AuthScreen>
      );
    case "sign-in":
      return <SignInScreen gate={gate} />;
    case "pairing":
      return (
        <AuthScreen onBack={gate.goBack}>
          <AuthTitle>Set up from another device</AuthTitle>
          <LinkDeviceCard link={gate.link} progress={status?.pairing} />
        </AuthScreen>
      );
    case "vault":
      return <VaultScreen gate={gate} />;
    case "done":
      return (
        <CatchingUp>
          <div className="app">
            <RingingBar key={activeId} />
            <div className="account-bars">
              {/* They hide the other notices, and one of those says how to sign in again. */}
              {!status?.sessionEnded && <VaultKeyRequests />}
              <SyncBootstrapBar />
              <OtherKeyBar />
              <DeviceRequestBar />
              <JoinedNotice link={gate.link} />
              {strayLink && <StrayLinkNotice onDismiss={gate.forgetLink} />}
              {notices}
            </div>
            {children}
            <TourHost />
          </div>
        </CatchingUp>
      );
  }
}

/** A link for adding a device was opened on a device that already belongs to the account. */
function StrayLinkNotice({ onDismiss }: { onDismiss: () => void }) {
  const text = (
    <>
      That link is for setting up a <b>new</b> device — open it there, or use Account → “Add a
      device” to invite one from here.
    </>
  );
  return <Notice text={text} onDismiss={onDismiss} />;
}
