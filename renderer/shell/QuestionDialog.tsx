import { useState } from "react";
import { ConfirmationCode, ConfirmationField } from "../account/devices/ConfirmationCode.tsx";
import { Button, CancelOrSubmit } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { Deeds } from "./Deeds.tsx";
import { GrantListDialog } from "./GrantListDialog.tsx";
import { GrantReviewDialog } from "./GrantReviewDialog.tsx";
import type { GrantRequests } from "./use-grant-requests.ts";

/** Shows what only the user can answer. Questions about rights can only be closed by a button. */
export function QuestionDialog(grants: GrantRequests) {
  const { asked, busy } = grants;
  const [isRightCode, setRightCode] = useState(false);
  if (asked.length > 1) return <GrantListDialog {...grants} />;
  const request = asked[0]!.request;
  const decide = (approved: boolean) => grants.decide(() => approved);
  if (!("title" in request)) {
    return <GrantReviewDialog request={request} busy={busy} onDecide={decide} />;
  }
  const { shownCode, expectedCode } = request;
  const cancel = () => decide(false);
  return (
    <Dialog
      title={request.title}
      onClose={cancel}
      onSubmit={shownCode ? undefined : () => decide(true)}
      busy={busy}
      staysOnPress
      wide={request.deeds?.some(({ changes }) => changes)}
      foot={
        shownCode ? (
          <Button onClick={cancel}>Cancel</Button>
        ) : (
          <CancelOrSubmit
            look={request.isLoss ? "danger" : "primary"}
            busy={busy}
            disabled={!!expectedCode && !isRightCode}
            agrees={!expectedCode}
            onCancel={cancel}
          >
            {request.action}
          </CancelOrSubmit>
        )
      }
    >
      {request.deeds && <Deeds deeds={request.deeds} />}
      {request.text.split("\n\n").map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
      {shownCode && <ConfirmationCode code={shownCode} />}
      {expectedCode && <ConfirmationField expected={expectedCode} onTyped={setRightCode} />}
    </Dialog>
  );
}
