/*
 * Shows one ringing timer or alarm of this account at a time, with buttons that end it or
 * everything that rings. The documents are narrowed to those that ring for the account, then to
 * those ringing now, then to those not dismissed here. A dismissed item disappears before the host
 * has answered and comes back if ending it fails.
 */
import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { ringsFor } from "../../shared/ring.ts";
import { useAccountId } from "../lib/use-account-id.ts";
import { useAction } from "../lib/use-action.ts";
import { useAlarms, useTimers } from "../lib/use-rings.ts";
import { Button } from "../parts/Button.tsx";
import { Glyph } from "../parts/Glyph.tsx";
import { isFirstPress } from "./double-click.ts";
import { endRing } from "./ring-changes.ts";
import { ringingNow, type Ring } from "./ringing.ts";

export function RingingBar() {
  const docs = [...useTimers(), ...useAlarms()];
  const accountId = useAccountId();
  /** Items that were dismissed here but not yet by the host. */
  const [hidden, setHidden] = useState<readonly string[]>([]);
  const { busy, error, run } = useAction();

  const rings = ringingNow(docs.filter((doc) => ringsFor(doc.data, accountId)));
  // Ids that no longer ring are dropped, so the same item can be shown when it rings again.
  // Setting state while drawing ends here, because the lengths are equal the next time.
  const stillHidden = hidden.filter((id) => rings.some((ring) => ring.doc.id === id));
  if (stillHidden.length !== hidden.length) setHidden(stillHidden);

  const shown = rings.filter((ring) => !hidden.includes(ring.doc.id));
  const first = shown[0];
  // This also removes the bar, which gives the focus back.
  if (!first) return null;

  const dismiss = async (dismissed: Ring[]) => {
    const ids = dismissed.map((ring) => ring.doc.id);
    // Hidden before the request, so the next item moves up at once.
    setHidden((all) => [...all, ...ids]);
    const isDone = await run(() => Promise.all(dismissed.map(({ doc }) => endRing(doc))));
    // If one of several fails, the ids of all of them are taken out again.
    if (!isDone) setHidden((all) => all.filter((id) => !ids.includes(id)));
  };

  const others = shown.length - 1;
  return (
    <Bar isQuiet={first.quiet}>
      <Glyph name={first.kind === "timer" ? "timers" : "jobs"} size={22} />
      <div className="ringing-text">
        <div>
          <strong className="ellipsis">
            {first.doc.title || (first.kind === "timer" ? "Your timer" : "Your alarm")}
          </strong>
          {first.quiet ? " ended." : " is ringing."}
        </div>
        <div className="field-hint">
          {first.detail}
          {others > 0 && ` · ${others} more ringing`}
        </div>
        {error && <div className="field-error">{error}</div>}
      </div>
      {others > 0 && (
        <Button disabled={busy} onClick={() => void dismiss(shown)}>
          Dismiss all {shown.length}
        </Button>
      )}
      <Button
        look="primary"
        disabled={busy}
        // A second click would dismiss the next item before anybody has read it.
        onClick={(event) => isFirstPress(event) && void dismiss([first])}
      >
        Dismiss
      </Button>
    </Bar>
  );
}

/** When it disappears, the focus goes back to where it was before. */
function Bar({ isQuiet, children }: { isQuiet: boolean; children: ReactNode }) {
  const bar = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = bar.current;
    const before = document.activeElement;
    // Runs while the bar is still in the page, so a focused button still counts as inside. A focus
    // that has moved elsewhere is left alone.
    return () => {
      if (before instanceof HTMLElement && element?.contains(document.activeElement))
        before.focus();
    };
  }, []);
  return (
    <div
      ref={bar}
      className={isQuiet ? "ringing quiet" : "ringing"}
      role="alert"
      // If the user is typing and silences the ring with the mouse, they can go on typing.
      onMouseDown={(event) => event.preventDefault()}
    >
      {children}
    </div>
  );
}
