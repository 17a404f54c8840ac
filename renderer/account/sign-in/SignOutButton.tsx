import { useStore } from "../../lib/store.ts";
import type { AccountGate } from "./account-gate.ts";
import { AuthButton } from "./auth-kit.tsx";

interface SignOutButtonProps {
  gate: AccountGate;
  /** For a screen that is usually gone in a moment: the button only appears if something hangs. */
  isLate?: boolean;
}

export function SignOutButton({ gate, isLate }: SignOutButtonProps) {
  const { busy } = useStore(gate);
  const signOut = () => void gate.signOut();
  return (
    <AuthButton title="Sign out" kind="ghost" isLate={isLate} disabled={busy} onClick={signOut} />
  );
}
