/*
 * Picks the dialog for the waiting requests: several go to the list, a single one without a title
 * goes to the grant review, and a single one with a title is drawn here as a plain question.
 */
import { CancelOrSubmit } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { Deeds } from "./Deeds.tsx";
import { GrantListDialog } from "./GrantListDialog.tsx";
import { GrantReviewDialog } from "./GrantReviewDialog.tsx";
import type { GrantRequests } from "./use-grant-requests.ts";

/** Shows what only the user can answer. Questions about rights can only be closed by a button. */
export function QuestionDialog(grants: GrantRequests) {
  const { asked, busy } = grants;
  if (asked.length > 1) return <GrantListDialog {...grants} />;
  // There must be at least one request, or this throws; the exclamation mark only quiets the type
  // checker.
  const request = asked[0]!.request;
  // The caller expects a function that answers per id. With a single request, a constant answer is
  // enough, and closing the plain question counts as a no.
  const decide = (approved: boolean) => grants.decide(() => approved);
  if (!("title" in request)) {
    return <GrantReviewDialog request={request} busy={busy} onDecide={decide} />;
  }
  return (
    <Dialog
      title={request.title}
      onClose={() => decide(false)}
      onSubmit={() => decide(true)}
      busy={busy}
      staysOnPress
      wide={request.deeds?.some(({ changes }) => changes)}
      foot={
        <CancelOrSubmit
          agrees
          look={request.isLoss ? "danger" : "primary"}
          busy={busy}
          onCancel={() => decide(false)}
        >
          {request.action}
        </CancelOrSubmit>
      }
    >
      {request.deeds && <Deeds deeds={request.deeds} />}
      {request.text.split("\n\n").map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
    </Dialog>
  );
}
