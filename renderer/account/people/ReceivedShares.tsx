/*
 * Lists what others share with this account and opens a confirmation for leaving an item. The
 * dialog makes the call itself and reports back: success fetches the list again, failure puts a
 * message in the banner here. Nothing is rendered while there is neither an item nor an error.
 */
import { useState } from "react";
import type { ReceivedShare } from "../../../shared/sharing.ts";
import { errorText } from "../../lib/error-text.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { Button } from "../../parts/Button.tsx";
import { ErrorBanner } from "../../parts/Notice.tsx";
import { AccountSection } from "../AccountSection.tsx";
import { LeaveShareDialog } from "./LeaveShareDialog.tsx";
import { ROLE_TEXT } from "./SharedWithYou.tsx";

/**
 * Keyed by the kind of a share, so a new kind needs a text here.
 */
const KIND_TEXT = { folder: "Folder", list: "List", tag: "To-dos with a tag" };

/** Everything that other people share with this account, each with a button for leaving it. */
export function ReceivedShares() {
  const { answer, refresh } = useHostAnswer(
    () => assistant.sharesReceived(),
    ["account-changed", "docs-changed"],
  );
  const shares = answer ?? [];
  // Holds the whole share, not its id, so the open dialog keeps its title even if a refresh drops
  // the item from the list.
  const [leaving, setLeaving] = useState<ReceivedShare | null>(null);
  const [error, setError] = useState<string | null>(null);

  // The error is tested too, as its banner would otherwise disappear along with the last item.
  if (shares.length === 0 && !error) return null;
  return (
    <AccountSection title="Items from other people">
      {error && <ErrorBanner message={error} onDismiss={() => setError(null)} />}
      <ul className="card card-rows">
        {shares.map((share) => (
          <li key={share.collectionId}>
            <div className="row-text">
              <span>{share.title || "Nothing in it yet"}</span>
              <small>
                {KIND_TEXT[share.kind]} · {ROLE_TEXT[share.role]}
              </small>
            </div>
            <Button
              small
              aria-label={`Leave ${share.title || "what is shared"}`}
              onClick={() => setLeaving(share)}
            >
              Leave…
            </Button>
          </li>
        ))}
      </ul>
      {leaving && (
        <LeaveShareDialog
          share={leaving}
          onError={(failure) => setError(errorText(failure))}
          onLeft={refresh}
          onClose={() => setLeaving(null)}
        />
      )}
    </AccountSection>
  );
}
