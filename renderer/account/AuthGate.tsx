/*
 * Keeps the application back until the account is ready. The gate from createAccountGate holds the
 * state, gateStep derives one step from the status, and the switch draws the screen for it. The
 * screens only call methods of the gate; what comes of them returns through useStore and may lead
 * to another step.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { AccountStatus } from "../../shared/account.ts";
import { useStore } from "../lib/store.ts";
import { RingingBar } from "../planning/RingingBar.tsx";
import { TourHost } from "../shell/TourHost.tsx";
import { createAccountGate, gateStep } from "./account-gate.ts";
import { AuthScreen, AuthText, AuthTitle } from "./auth-kit.tsx";
import { BrandMark } from "./BrandMark.tsx";
import { SignInScreen } from "./SignInScreen.tsx";
import { VaultScreen } from "./VaultScreen.tsx";

interface AuthGateProps {
  /** What is known of the account when the gate appears. */
  account: AccountStatus | null;
  /**
   * Mounted only in the "done" step, so falling back to an earlier step unmounts the application
   * and drops its component state.
   */
  children: ReactNode;
}

/** Lets the application in once somebody is signed in and this device holds their key. */
export function AuthGate({ account, children }: AuthGateProps) {
  // The initializer runs once per mount, so a later change of the account prop doesn't reach the
  // gate.
  const [gate] = useState(() => createAccountGate(account));
  const { status, probe, ask, busy, failure, googleAvailable, knownEmail } = useStore(gate);
  // What start returns serves as the effect's cleanup, so the arrow must keep returning it.
  useEffect(() => gate.start(), [gate]);

  switch (gateStep(status)) {
    case "checking":
      return (
        <AuthScreen>
          <div className="auth-checking">
            <BrandMark />
            <AuthTitle>Velmora</AuthTitle>
            <AuthText dim>Checking your account…</AuthText>
          </div>
        </AuthScreen>
      );
    case "sign-in":
      return (
        <SignInScreen
          googleAvailable={googleAvailable}
          knownEmail={knownEmail}
          encryptsAtRest={status?.encryptsAtRest ?? true}
          busy={busy}
          failure={failure}
          onGoogle={() => void gate.signIn()}
        />
      );
    case "vault":
      return (
        <VaultScreen
          probe={probe}
          ask={ask}
          busy={busy}
          failure={failure}
          onAsk={() => void gate.askForKey()}
          onRetryProbe={() => void gate.settle()}
          onSignInAgain={() => void gate.signOut()}
          onStartFresh={() => void gate.startFresh()}
        />
      );
    case "done":
      return (
        <div className="app">
          <RingingBar />
          {children}
          <TourHost />
        </div>
      );
  }
}
