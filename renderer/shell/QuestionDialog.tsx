import { useState } from "react";
import type { UserAnswer } from "../../shared/grants.ts";
import { ConfirmationCode, ConfirmationField } from "../account/devices/ConfirmationCode.tsx";
import { CancelOrSubmit } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { Deeds } from "./Deeds.tsx";
import { GrantListDialog } from "./GrantListDialog.tsx";
import { GrantReviewDialog } from "./GrantReviewDialog.tsx";
import type { GrantRequests } from "./use-grant-requests.ts";

/** Shows what only the user can answer. Questions about rights can only be closed by a button. */
export function QuestionDialog(grants: GrantRequests) {
  const { asked, busy } = grants;
  const [typed, setTyped] = useState("");
  if (asked.length > 1) return <GrantListDialog {...grants} />;
  const request = asked[0]!.request;
  const decide = (answer: UserAnswer) => grants.decide(() => answer);
  if (!("title" in request)) {
    return <GrantReviewDialog request={request} busy={busy} onDecide={decide} />;
  }
  const { shownCode, expectedCode, asksForCode } = request;
  const hasField = asksForCode ?? !!expectedCode;
  const cancel = () => decide(false);
  return (
    <Dialog
      title={request.title}
      onClose={cancel}
      onSubmit={() => decide(typed || true)}
      busy={busy}
      staysOnPress
      alone={hasField || !!shownCode}
      wide={request.deeds?.some(({ changes }) => changes)}
      foot={
        <CancelOrSubmit
          look={request.isLoss ? "danger" : "primary"}
          busy={busy}
          disabled={hasField && !typed}
          agrees={!hasField}
          onCancel={cancel}
        >
          {request.action}
        </CancelOrSubmit>
      }
    >
      {request.deeds && <Deeds deeds={request.deeds} />}
      {request.text.split("\n\n").map((paragraph) => (
        <p key={paragraph}>{paragraph}</p>
      ))}
      {shownCode && <ConfirmationCode code={shownCode} />}
      {hasField && (
        <ConfirmationField shown={shownCode} expected={expectedCode} onTyped={setTyped} />
      )}
    </Dialog>
  );
}
