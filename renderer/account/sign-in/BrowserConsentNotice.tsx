/*
 * Shows a dialog for as long as the host reports a sign-in that is waiting in the browser. The
 * first state is asked for, and later ones arrive as events that replace it. Cancelling only tells
 * the host: the dialog goes away when the pending state changes.
 */
import { useEffect } from "react";
import { useBridgeEvent } from "../../lib/bridge.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { Button } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { GoogleMark } from "./auth-kit.tsx";

/** Covers everything while a sign-in page is waiting in the browser. */
export function BrowserConsentNotice() {
  const { answer: pending, show } = useHostAnswer(() => assistant.consentPending(), []);
  useBridgeEvent(["consent-pending"], (event) => show(event.pending));
  // Null means that nothing is waiting or that no answer has come yet. A sign-in marked `inApp`
  // gets no dialog.
  const isUp = pending !== null && !pending.inApp;

  useEffect(() => {
    if (!isUp) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === "Escape") cancel();
    };
    // Listens before the dialog does, because that keeps its keys to itself.
    window.addEventListener("keydown", onKeyDown, true);
    // The `true` has to be repeated here, since a capturing listener isn't removed without it.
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

/**
 * A failed request is dropped silently, and the dialog then stays up.
 */
function cancel(): void {
  assistant.consentCancel().catch(() => {});
}
