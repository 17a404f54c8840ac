/*
 * Collects an address, a reason and an optional note, and sends them to the host as one report.
 * The address is either given by the caller, and then shown as plain text, or typed here. The
 * parent hears of a success through onDone and has to close the dialog itself; after a failure
 * everything entered stays in place beside the error.
 */
import { useState } from "react";
import { useAction } from "../../lib/use-action.ts";
import { CancelOrSubmit } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { Field, Options, SelectField, TextField } from "../../parts/Field.tsx";
import { Failure } from "../../parts/Notice.tsx";
import { EXAMPLE_EMAIL, looksLikeEmail } from "./email-address.ts";

/**
 * The id is what is sent as the reason, the label is what the user sees. The initial state "spam"
 * has to be one of these ids.
 */
const REASONS = [
  { id: "spam", label: "Spam or unwanted contact" },
  { id: "harassment", label: "Harassment or bullying" },
  { id: "sexual", label: "Sexual or explicit content" },
  { id: "violence", label: "Violence or threats" },
  { id: "illegal", label: "Illegal content" },
  { id: "other", label: "Something else" },
];

/**
 * Enforced by the textarea while typing, so it counts the spaces that are trimmed off later.
 */
const NOTE_MAX = 1000;

interface ReportSenderDialogProps {
  /** When absent, the user types the address. */
  email?: string;
  /**
   * Sent along when the report starts from an invitation.
   */
  inviteId?: string;
  onDone: (email: string) => void;
  onClose: () => void;
}

/** Reports a person to the operator of the server. This also blocks them. */
export function ReportSenderDialog(props: ReportSenderDialogProps) {
  const { email: givenEmail, inviteId, onDone, onClose } = props;
  const [typed, setTyped] = useState("");
  const [reason, setReason] = useState("spam");
  const [note, setNote] = useState("");
  const { busy, error, run } = useAction();
  // A given address is used exactly as it is; only a typed one is trimmed and put in lower case.
  const email = givenEmail ?? typed.trim().toLowerCase();
  const canSend = !busy && looksLikeEmail(email);

  const send = async () => {
    // Repeats the condition that disables the button, so a submit that arrives some other way
    // can't send an invalid address or start a second report.
    if (!canSend) return;
    const words = note.trim();
    // Spreading an empty string or undefined adds no keys. With a note of "  " and no invitation,
    // the report is just { email, reason }.
    const report = { email, reason, ...(words && { note: words }), ...(inviteId && { inviteId }) };
    if (await run(() => assistant.shareReportSender(report))) onDone(email);
  };

  return (
    <Dialog
      title="Report someone"
      busy={busy}
      onClose={onClose}
      onSubmit={() => void send()}
      foot={
        <CancelOrSubmit busy={busy} disabled={!canSend} onCancel={onClose}>
          {busy ? "Reporting…" : "Report and block"}
        </CancelOrSubmit>
      }
    >
      <p>
        This goes to whoever runs this server, and blocks them here as well. Nobody at Velmora can
        read what was shared with you — what you write below is the only description of it that
        reaches us.
      </p>
      {givenEmail ? (
        <div className="field">
          <span className="field-label">Reporting</span>
          <span>{givenEmail}</span>
        </div>
      ) : (
        <TextField
          label="Their email address"
          type="email"
          autoComplete="off"
          placeholder={EXAMPLE_EMAIL}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      )}
      <SelectField
        label="What kind of problem is this?"
        value={reason}
        onChange={(event) => setReason(event.target.value)}
      >
        <Options of={REASONS} />
      </SelectField>
      <Field label="Anything to add? (optional)">
        {(control) => (
          <textarea
            className="input"
            rows={3}
            maxLength={NOTE_MAX}
            placeholder="What happened"
            value={note}
            onChange={(event) => setNote(event.target.value)}
            {...control}
          />
        )}
      </Field>
      <Failure text={error} />
    </Dialog>
  );
}
