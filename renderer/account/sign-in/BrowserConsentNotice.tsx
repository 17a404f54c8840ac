import { useEffect, useState } from "react";
import type { PendingConsent } from "../../../shared/account.ts";
import { useBridgeEvent } from "../../lib/bridge.ts";
import { Button } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { GoogleMark } from "./auth-kit.tsx";

/**
 * Covers everything while a sign-in page is waiting in the browser. The host says when that has
 * ended.
 */
export function BrowserConsentNotice() {
  const [pending, setPending] = useState<PendingConsent | null>(null);
  const isUp = pending !== null && !pending.inApp;

  useEffect(() => {
    let isGone = false;
    assistant.consentPending().then(
      (consent) => {
        if (!isGone) setPending(consent);
      },
      // The next event will tell.
      () => {},
    );
    return () => void (isGone = true);
  }, []);
  useBridgeEvent(["consent-pending"], (event) => setPending(event.pending));

  useEffect(() => {
    if (!isUp) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === "Escape") cancel();
    };
    // Listens before the dialog does, because that keeps its keys to itself.
    window.addEventListener("keydown", onKeyDown, true);
    return () => window.removeEventListener("keydown", onKeyDown, true);
  }, [isUp]);

  if (!isUp) return null;
  return (
    <Dialog
      title={
        <span className="consent-title">
          <GoogleMark />
          {pending.title}
        </span>
      }
      foot={
        <>
          <Button onClick={cancel}>Cancel</Button>
          <Button look="primary" onClick={() => void assistant.consentReopen().catch(() => {})}>
            Open the page again
          </Button>
        </>
      }
    >
      <p>
        Google's sign-in page is open in your browser. Finish there and you'll come straight back
        here.
      </p>
    </Dialog>
  );
}

function cancel(): void {
  assistant.consentCancel().catch(() => {});
}
