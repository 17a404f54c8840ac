/*
 * Shows the addresses this account has blocked and lets the user unblock one, type another, or
 * open the report dialog. The list comes from the host, and no copy is edited here: blocking and
 * unblocking go through one helper, which asks the host for the list again after a success. The
 * typing form and the two buttons take turns in the same place. A rejected address and a failed
 * call share one error state, so both appear in the same banner.
 */
import { useState } from "react";
import { dateLabel } from "../../lib/time-labels.ts";
import { useAction } from "../../lib/use-action.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { Button, CancelOrSubmit } from "../../parts/Button.tsx";
import { ErrorBanner } from "../../parts/Notice.tsx";
import { AccountSection } from "../AccountSection.tsx";
import { EXAMPLE_EMAIL, looksLikeEmail } from "./email-address.ts";
import { ReportSenderDialog } from "./ReportSenderDialog.tsx";
import "./people.css";

/** The addresses from which this account accepts no invitations. */
export function BlockedSenders() {
  // A missing answer counts as an empty list, so the rendering below needs no null check.
  const { answer, refresh } = useHostAnswer(() => assistant.sharesBlocked(), ["account-changed"]);
  const blocked = answer ?? [];
  const [typed, setTyped] = useState("");
  const [isTyping, setIsTyping] = useState(false);
  const [reporting, setReporting] = useState(false);
  const { busy, error, setError, run } = useAction();

  // Passes on the result of run, which is truthy only if the work succeeded. A failure leaves the
  // list as it was, and tells block to keep its form open.
  const change = async (work: () => Promise<unknown>) => {
    const done = await run(work);
    if (done) refresh();
    return done;
  };
  // Runs on Cancel and after a successful block, and drops the text together with any error.
  // Escape takes another path: it hides the form but keeps the text.
  const stopTyping = () => {
    setIsTyping(false);
    setTyped("");
    setError(null);
  };
  const block = async () => {
    const email = typed.trim().toLowerCase();
    if (!looksLikeEmail(email)) {
      setError(`Enter a valid email address, e.g. ${EXAMPLE_EMAIL}.`);
      return;
    }
    // If the call fails, the form stays open with the typed text, so the user can correct it or
    // try again.
    if (await change(() => assistant.shareBlockSender(email))) stopTyping();
  };

  return (
    <AccountSection title="Blocking & reporting">
      <p className="field-hint">
        Nobody on this list can send you a share invite. Blocking hides anything they have already
        sent, and does not tell them they were blocked. Reporting does the same and tells whoever
        runs this server, which is the only thing that reaches anybody else they are writing to.
      </p>
      {error && <ErrorBanner message={error} onDismiss={() => setError(null)} />}
      {blocked.length === 0 ? (
        <p className="panel-lead">You haven't blocked anyone.</p>
      ) : (
        <ul className="card card-rows">
          {blocked.map(({ email, createdAt }) => (
            <li key={email}>
              <div className="row-text">
                <span>{email}</span>
                <small>Blocked {dateLabel(createdAt)}</small>
              </div>
              <Button
                small
                disabled={busy}
                aria-label={`Unblock ${email}`}
                onClick={() => void change(() => assistant.shareUnblockSender(email))}
              >
                Unblock
              </Button>
            </li>
          ))}
        </ul>
      )}
      {isTyping ? (
        <form
          className="buttons people-buttons"
          noValidate
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            void block();
          }}
          onKeyDown={(event) => {
            // The text isn't lost: it is there when the form is opened again.
            if (event.key === "Escape") setIsTyping(false);
          }}
        >
          <input
            autoFocus
            className="input"
            type="email"
            autoComplete="off"
            aria-label="Email address to block"
            placeholder={EXAMPLE_EMAIL}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
          <CancelOrSubmit busy={busy} onCancel={stopTyping}>
            {busy ? "Blocking…" : "Block"}
          </CancelOrSubmit>
        </form>
      ) : (
        <div className="buttons people-buttons">
          <Button disabled={busy} onClick={() => setIsTyping(true)}>
            Block an address
          </Button>
          <Button disabled={busy} onClick={() => setReporting(true)}>
            Report someone
          </Button>
        </div>
      )}
      {reporting && (
        <ReportSenderDialog
          onDone={() => {
            // The report blocks the sender as well, so the list has to be fetched again.
            setReporting(false);
            refresh();
          }}
          onClose={() => setReporting(false)}
        />
      )}
    </AccountSection>
  );
}
