import type { UserQuestion } from "../../shared/grants.ts";
import { Button } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { GrantReviewDialog } from "./GrantReviewDialog.tsx";

interface QuestionDialogProps {
  request: UserQuestion;
  busy: boolean;
  onDecide: (approved: boolean) => void;
}

/** What the assistant may not decide by itself. Only the two buttons close it. */
export function QuestionDialog({ request, busy, onDecide }: QuestionDialogProps) {
  if (!("title" in request)) {
    return <GrantReviewDialog request={request} busy={busy} onDecide={onDecide} />;
  }
  return (
    <Dialog
      title={request.title}
      foot={
        <>
          <Button disabled={busy} onClick={() => onDecide(false)}>
            Decline
          </Button>
          <Button look="primary" disabled={busy} onClick={() => onDecide(true)}>
            {request.action}
          </Button>
        </>
      }
    >
      <p>{request.text}</p>
    </Dialog>
  );
}
