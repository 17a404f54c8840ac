import { useEffect, useState, type ReactNode } from "react";
import type { AccountStatus } from "../../shared/account.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { Loading } from "../parts/Loading.tsx";
import { RingingBar } from "../shell/RingingBar.tsx";
import { TourHost } from "../shell/TourHost.tsx";

/** Lets the application in once somebody is signed in and this device holds their key. */
export function AuthGate({ children }: { children: ReactNode }) {
  const [status, setStatus] = useState<AccountStatus | null>(null);
  const read = () => void assistant.accountStatus().then(setStatus, () => {});

  useEffect(read, []);
  useBridgeEvent(["account-changed"], read);

  if (!status?.signedIn || !status.vaultReady) return <Loading text="Checking your account…" />;
  return (
    <div className="app">
      <RingingBar />
      {children}
      <TourHost />
    </div>
  );
}
