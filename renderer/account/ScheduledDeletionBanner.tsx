/*
 * Shows a warning bar for an account that is due to be deleted, with one button that keeps the
 * account. The call runs through useAction, whose busy flag disables the button and whose error is
 * handed to the bar.
 */
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { AccountBar } from "./AccountBar.tsx";
import { deletionDate } from "./account-texts.ts";

interface ScheduledDeletionBannerProps {
  when: string;
  onKept: () => void;
}

export function ScheduledDeletionBanner({ when, onKept }: ScheduledDeletionBannerProps) {
  const { busy, error, run } = useAction();
  const keep = async () => {
    // The parent is told only when run resolves to a truthy value; otherwise onKept is never
    // called.
    if (await run(() => assistant.accountKeep())) onKept();
  };
  return (
    <AccountBar
      tone="warn"
      title={`This account is scheduled for deletion on ${deletionDate(when)}`}
      error={error}
      actions={
        <Button small look="primary" disabled={busy} onClick={() => void keep()}>
          {busy ? "Keeping…" : "Keep my account"}
        </Button>
      }
    >
      On that date everything Velmora stores for this account is erased. Until that date nothing
      changes — the app works normally on all your devices.
    </AccountBar>
  );
}
