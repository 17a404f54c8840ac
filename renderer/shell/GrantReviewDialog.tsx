/*
 * Lays out one request from a script or plugin so that the user can judge it before answering.
 * Everything shown comes from the request, and the dialog keeps no state: the answer goes straight
 * to the caller. The presence of a review decides whether the wording says plugin or script, and
 * adds the sections about what was learned and what gets set up.
 */
import { FROM_OTHERS_TEXT, type GrantRequest } from "../../shared/grants.ts";
import { AgreeButton, Button } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import "./grant-dialog.css";

interface GrantReviewDialogProps {
  request: GrantRequest;
  /**
   * Disables both buttons while true, so a second answer can't be given.
   */
  busy: boolean;
  /**
   * Gets true from Allow and false from Decline. The caller has to take the dialog away
   * afterwards.
   */
  onDecide: (approved: boolean) => void;
}

/** Asks whether a script or plugin may use what it needs. Only the two buttons close it. */
export function GrantReviewDialog({ request, busy, onDecide }: GrantReviewDialogProps) {
  // The expansions fill the list of what is being asked for, while the grant fills the full scope
  // below it. The expansions also serve as list keys, so they should be distinct.
  const { scriptName, description, grant, expansions, review, isFromOthers } = request;
  // The sum is compared before && applies: no tools, one hook and no views give 1 > 0, so the
  // section appears. For a script this is undefined, which renders nothing.
  const setsUp = review && review.tools.length + review.hooks.length + review.views.length > 0;

  return (
    <Dialog
      wide
      title={`Allow ${review ? "plugin" : "script"} “${scriptName}”?`}
      foot={
        <>
          <Button disabled={busy} onClick={() => onDecide(false)}>
            Decline
          </Button>
          <AgreeButton disabled={busy} onClick={() => onDecide(true)}>
            Allow
          </AgreeButton>
        </>
      }
    >
      {isFromOthers && <p>{FROM_OTHERS_TEXT}</p>}
      {/* Whoever made it could speak as if they were the program. */}
      <p>It says of itself: “{description}”</p>
      {review?.learned && (
        <div className="learned">
          <b>Learned from {review.learned.from}</b>
          <p className="dim">{review.learned.summary}</p>
        </div>
      )}
      <section className="stack grant-section asked">
        <h3>It is asking for</h3>
        <ul>
          {expansions.map((expansion) => (
            <li key={expansion}>{expansion}</li>
          ))}
        </ul>
      </section>
      <section className="stack grant-section">
        <h3>Full scope after approval</h3>
        <Chips label="Tools" items={grant.tools} />
        <Chips label="Documents" items={grant.docTypes} />
        <Chips label="Spaces" items={grant.spaces ?? ["all spaces"]} />
        <Chips label="Network" items={grant.network} />
        <Chips label="Effects" items={grant.effects ?? []} />
      </section>
      {setsUp && (
        <section className="stack grant-section">
          <h3>What it sets up</h3>
          {review.tools.length > 0 && (
            <ul>
              {review.tools.map((tool) => (
                <li key={tool.name}>
                  <code>{tool.name}</code> — {tool.description}
                </li>
              ))}
            </ul>
          )}
          <Chips label="Background" items={review.hooks} />
          <Chips label="Views" items={review.views} />
          <Chips label="Doc types" items={review.docTypes} />
        </section>
      )}
    </Dialog>
  );
}

function Chips({ label, items }: { label: string; items: readonly string[] }) {
  // Without this, an empty list would leave a bare label. The caller passes an empty list for
  // missing effects, so that row disappears, but passes "all spaces" for missing spaces, so that
  // the wide scope is spelled out.
  if (!items.length) return null;
  return (
    <div className="grant-chips">
      <span>{label}</span>
      <div className="chips">
        {items.map((item) => (
          <span key={item} className="chip">
            {item}
          </span>
        ))}
      </div>
    </div>
  );
}
