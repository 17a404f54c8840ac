/*
 * Lists the invitations that await an answer and lets the user accept, decline, block or report
 * each one. A row asks for confirmation, makes the host call and tells this component, which hides
 * the invitation at once and asks the host for a fresh list. Reporting goes through a dialog held
 * here instead of in the row. After an acceptance a status text stays until the collection turns
 * up among the received items. With no invitation to show and nothing awaited, the section is not
 * rendered at all.
 */
import { useState } from "react";
import { dateLabel } from "../../lib/time-labels.ts";
import type { IncomingInvite, ShareRole } from "../../../shared/sharing.ts";
import { useAction } from "../../lib/use-action.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { useWorkspaceShared } from "../../lib/workspace-shared.ts";
import { Button } from "../../parts/Button.tsx";
import { ConfirmDialog } from "../../parts/ConfirmDialog.tsx";
import { ErrorBanner } from "../../parts/Notice.tsx";
import { AccountSection } from "../AccountSection.tsx";
import { ReportSenderDialog } from "./ReportSenderDialog.tsx";
import { useSharedWithMe } from "./shared-items.ts";
import "./people.css";

export function SharedWithYou() {
  const { answer: invites, refresh } = useHostAnswer(
    () => assistant.sharesIncoming(),
    ["account-changed", "docs-changed", "sync-notice"],
  );
  // Invitations that were answered here. The host's list may still contain them for a while.
  const [handled, setHandled] = useState<ReadonlySet<string>>(new Set());
  const [error, setError] = useState<string | null>(null);
  // The whole invitation is kept, because the status text needs its sender and collection id after
  // its row has gone. A later acceptance replaces it.
  const [accepted, setAccepted] = useState<IncomingInvite | null>(null);
  const received = useSharedWithMe();
  // Accepted, but the owner's device has to do the next step, which may take days.
  const awaited = received.some(
    ({ collectionId }) => collectionId === accepted?.payload.collectionId,
  )
    ? null
    : accepted;
  // The address is stored apart from the invitation, where it may be missing. The row only passes
  // one that exists.
  const [reporting, setReporting] = useState<{ id: string; email: string } | null>(null);
  const inSharedWorkspace = useWorkspaceShared();

  // A new Set is needed for React to notice the change. Building it from the previous value keeps
  // both ids when two invitations are answered in quick succession.
  const onAnswered = (id: string) => {
    setHandled((known) => new Set(known).add(id));
    refresh();
  };

  const visible = invites?.filter(({ id }) => !handled.has(id)) ?? [];
  // After the last invitation is accepted, the awaited one alone keeps the section on the page.
  if (visible.length === 0 && !awaited) return null;
  return (
    <AccountSection title="Shared with you">
      {inSharedWorkspace && (
        <p className="field-hint">
          You're in a shared workspace, and shared items can't be accepted into one. Switch to a
          private workspace to accept.
        </p>
      )}
      {error && <ErrorBanner message={error} onDismiss={() => setError(null)} />}
      {awaited && (
        <p role="status">
          Accepted. It appears here as soon as {awaited.fromEmail ?? "its owner"} opens the
          workspace that it is in.
        </p>
      )}
      {visible.length > 0 && (
        <ul className="card card-rows">
          {visible.map((invite) => (
            <InviteRow
              key={invite.id}
              invite={invite}
              canAccept={!inSharedWorkspace}
              onError={setError}
              onAccepted={() => setAccepted(invite)}
              onAnswered={() => onAnswered(invite.id)}
              onReport={(email) => setReporting({ id: invite.id, email })}
            />
          ))}
        </ul>
      )}
      {reporting && (
        <ReportSenderDialog
          email={reporting.email}
          inviteId={reporting.id}
          onDone={() => {
            setReporting(null);
            // The id is still readable here: setting the state to null affects the next render,
            // not this closure. The invitation is hidden without a separate decline call, as its
            // id went out with the report.
            onAnswered(reporting.id);
          }}
          onClose={() => setReporting(null)}
        />
      )}
    </AccountSection>
  );
}

interface InviteRowProps {
  invite: IncomingInvite;
  /**
   * False only disables Accept. Declining, blocking and reporting still work.
   */
  canAccept: boolean;
  /**
   * Handed to useAction, so a failure in any row shows in the one banner above the list.
   */
  onError: (message: string | null) => void;
  onAccepted: () => void;
  onAnswered: () => void;
  onReport: (email: string) => void;
}

export const ROLE_TEXT: Record<ShareRole, string> = { viewer: "View only", editor: "Can edit" };

function InviteRow(props: InviteRowProps) {
  const { invite, canAccept, onError, onAccepted, onAnswered, onReport } = props;
  const { id, fromEmail, payload, createdAt } = invite;
  // Names the confirmation that is open. Being a single value, it can't have two open at once.
  const [asking, setAsking] = useState<"accept" | "decline" | "block" | null>(null);
  const { busy, run } = useAction(onError);
  // An empty address is treated like a missing one. In both cases Block and Report, which need an
  // address, aren't offered.
  const sender = fromEmail || "Someone";
  // Any other value becomes null and is shown as "Shared collection", where a lookup in ROLE_TEXT
  // would give undefined.
  const role = payload.role === "viewer" || payload.role === "editor" ? payload.role : null;

  // onAnswered runs only after the work has succeeded. After a failure the invitation stays listed
  // and can be answered again.
  const answer = (work: () => Promise<unknown>) => run(() => work().then(onAnswered));
  const accept = () =>
    answer(async () => {
      // onAccepted comes after the host has agreed and before onAnswered hides the row. In the
      // reverse order the section could vanish for a moment if this was the last invitation.
      await assistant.shareAcceptInvite(id);
      onAccepted();
    });
  const decline = () => answer(() => assistant.shareDeclineInvite(id));
  const block = (email: string) =>
    answer(async () => {
      // Blocking comes first, and the decline is tried only if it succeeds. If the decline then
      // fails, the sender is blocked but the invitation remains in the list, with the error above
      // it.
      await assistant.shareBlockSender(email);
      await assistant.shareDeclineInvite(id);
    });

  return (
    <li>
      <div className="row-text">
        <span>{sender} shared content with you</span>
        <small>
          {role ? ROLE_TEXT[role] : "Shared collection"} · invited {dateLabel(createdAt)}
        </small>
      </div>
      <div className="buttons">
        {fromEmail && (
          <>
            <Button
              small
              look="danger"
              disabled={busy}
              title={`Refuse this and every future invite from ${fromEmail}.`}
              onClick={() => setAsking("block")}
            >
              Block
            </Button>
            <Button
              small
              look="danger"
              disabled={busy}
              title="Tell whoever runs this server about this person, and block them."
              onClick={() => onReport(fromEmail)}
            >
              Report
            </Button>
          </>
        )}
        <Button
          small
          disabled={busy}
          title="Turn this invite down. It won't come back."
          onClick={() => setAsking("decline")}
        >
          Decline
        </Button>
        <Button
          small
          look="primary"
          disabled={busy || !canAccept}
          onClick={() => setAsking("accept")}
        >
          {busy ? "Working…" : "Accept"}
        </Button>
      </div>
      {asking === "accept" && (
        <ConfirmDialog
          isHarmless
          agrees
          title={`Accept what ${sender} shares?`}
          text="It belongs to somebody else, and appears among your own notes, lists and to-dos. Everybody who has it reads what you write in it."
          action="Accept"
          onConfirm={() => void accept()}
          onClose={() => setAsking(null)}
        />
      )}
      {asking === "decline" && (
        <ConfirmDialog
          title="Decline this invite?"
          text={`It won't come back. To see what ${sender} shared, you would need a new invite.`}
          action="Decline"
          onConfirm={() => void decline()}
          onClose={() => setAsking(null)}
        />
      )}
      {asking === "block" && fromEmail && (
        <ConfirmDialog
          title={`Block ${fromEmail}?`}
          text="This invite is turned down for good, and they can't send you another one until you unblock them. What they share with you already stays. They aren't told."
          action="Block"
          onConfirm={() => void block(fromEmail)}
          onClose={() => setAsking(null)}
        />
      )}
    </li>
  );
}
