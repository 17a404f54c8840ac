import { ConfirmationCode } from "../account/devices/ConfirmationCode.tsx";
import { Button } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { GrantListDialog } from "./GrantListDialog.tsx";
import { GrantReviewDialog } from "./GrantReviewDialog.tsx";
import type { WaitingGrant } from "./use-grant-requests.ts";

interface QuestionDialogProps {
  asked: readonly WaitingGrant[];
  busy: boolean;
  onDecide: (isAllowed: (id: string) => boolean) => void;
}

/** Shows what only the user can answer. Questions about rights can only be closed by a button. */
export function QuestionDialog({ asked, busy, onDecide }: QuestionDialogProps) {
  const request = asked[0]!.request;
  const decide = (approved: boolean) => onDecide(() => approved);
  if (asked.length > 1) return <GrantListDialog asked={asked} busy={busy} onDecide={onDecide} />;
  if (!("title" in request)) {
    return <GrantReviewDialog request={request} busy={busy} onDecide={decide} />;
  }
  return (
    <Dialog
      title={request.title}
      onClose={() => decide(false)}
      busy={busy}
      staysOnPress
      foot={
        <>
          <Button disabled={busy} onClick={() => decide(false)}>
            Cancel
          </Button>
          <Button
            look={request.isLoss ? "danger" : "primary"}
            disabled={busy}
            onClick={() => decide(true)}
          >
            {request.action}
          </Button>
        </>
      }
    >
      {request.text.split("\n\n").map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
      {request.code && <ConfirmationCode code={request.code} />}
    </Dialog>
  );
}
