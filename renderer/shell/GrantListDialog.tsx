/*
 * Shows several requests in one dialog, with tick boxes for scripts and plugins, and answers them
 * together. The only state kept here is the set of unticked ids; the buttons turn it into a
 * function from id to yes or no, which the caller's decide receives.
 */
import { useState } from "react";
import { AgreeButton, Button } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import type { GrantRequests } from "./use-grant-requests.ts";
import "./grant-dialog.css";

/** Asks at once about everything that came from elsewhere. */
export function GrantListDialog({ asked, busy, decide }: GrantRequests) {
  // Holds the refusals, not the approvals, so every box starts ticked and an id that isn't in the
  // set counts as allowed.
  const [declined, setDeclined] = useState<ReadonlySet<string>>(new Set());
  const toggle = (id: string) => {
    // A changed copy, because React skips the update when it gets the same set again. The delete
    // returns false if the id was absent, and only then is it added.
    const next = new Set(declined);
    if (!next.delete(id)) next.add(id);
    setDeclined(next);
  };
  // With 5 requests and 2 unticked, the button says "Allow 3". At 0 it is disabled, which leaves
  // "Decline all" as the answer.
  const chosen = asked.length - declined.size;

  return (
    <Dialog
      wide
      title={`Allow ${asked.length} scripts and plugins?`}
      foot={
        <>
          <Button disabled={busy} onClick={() => decide(() => false)}>
            Decline all
          </Button>
          <AgreeButton
            disabled={busy || chosen === 0}
            onClick={() => decide((id) => !declined.has(id))}
          >
            {chosen === asked.length ? "Allow all" : `Allow ${chosen}`}
          </AgreeButton>
        </>
      }
    >
      <p>They came from another device or a backup. Untick what you don’t know.</p>
      <ul className="stack loose grant-list">
        {asked.map(({ id, request }) => {
          if ("title" in request) return null;
          const { scriptName, description, expansions, review } = request;
          return (
            <li key={id}>
              <label>
                <input
                  type="checkbox"
                  checked={!declined.has(id)}
                  disabled={busy}
                  onChange={() => toggle(id)}
                />
                <div>
                  <strong>{scriptName}</strong> {review ? "(plugin)" : "(script)"}
                  <p>It says of itself: “{description}”</p>
                  <small>It is asking for: {expansions.join(", ")}</small>
                </div>
              </label>
            </li>
          );
        })}
      </ul>
    </Dialog>
  );
}
