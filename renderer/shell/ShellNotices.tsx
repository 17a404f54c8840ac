import { useState } from "react";
import type { AccountStatus } from "../../shared/account.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { saveBeforeLeaving } from "../lib/open-doc.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { Notice } from "../parts/Notice.tsx";

interface ShellNoticesProps {
  account: AccountStatus | null;
  /** Says what was lost in the open workspace. */
  warning: string | undefined;
}

const OFFLINE =
  "This computer is offline. Everything you wrote is here; sign in again once it has a connection.";

/** Messages that are shown above every screen. */
export function ShellNotices({ account, warning }: ShellNoticesProps) {
  const [dismissed, setDismissed] = useState<string>();
  const { error, setError, run } = useAction();
  const [returned, setReturned] = useState<readonly string[]>([]);
  useBridgeEvent(["document-returned"], ({ title }) => {
    setReturned((titles) => [...titles.filter((known) => known !== title), title]);
  });

  // The sign-in only appears once signed out. The documents and the key stay on this computer.
  const signInAgain = async () => {
    // Without a connection the user couldn't sign in again, and couldn't read anything until then.
    if (navigator.onLine === false) return setError(OFFLINE);
    await saveBeforeLeaving();
    await run(() => assistant.accountSignOut({ force: true }));
  };

  const isEnded = account?.sessionEnded === true;
  const isWarned = warning !== undefined && warning !== dismissed;
  if (!isEnded && !isWarned && !returned.length) return null;
  return (
    <div className="shell-notices">
      {isEnded && (
        <Notice
          tone="warn"
          text={
            error ??
            "You are no longer signed in on this computer. Everything you wrote can still be read here; sign in again to sync, or sign out under Account if others use this computer."
          }
          actions={
            <Button small onClick={() => void signInAgain()}>
              Sign in again
            </Button>
          }
        />
      )}
      {isWarned && <Notice tone="warn" text={warning} onDismiss={() => setDismissed(warning)} />}
      {returned.map((title) => (
        <Notice
          key={title}
          text={`“${title}” is back. It was deleted, but somebody had written more in it before they heard of that.`}
          onDismiss={() => setReturned((titles) => titles.filter((other) => other !== title))}
        />
      ))}
    </div>
  );
}
