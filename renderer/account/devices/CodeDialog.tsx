// When one computer of the user gives another one the account's key, the new one shows a code, and the
// user types it on the first one.

import { useState } from "react";
import { CancelOrSubmit } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { TextField } from "../../parts/Field.tsx";
import { formatConfirmationCode } from "./pairing-texts.ts";
import "./pairing.css";

const CODE_DIGITS = 6;

export function ConfirmationCode({ code }: { code: string }) {
  return (
    <>
      <output className="pairing-code" aria-label="Confirmation code">
        {formatConfirmationCode(code)}
      </output>
      <p>
        Type it only on a computer that shows your own notes, and send it to nobody, not even to
        yourself: with it, others could read what you write.
      </p>
    </>
  );
}

interface CodeDialogProps {
  onTyped: (code: string) => void;
  onCancel: () => void;
}

/**
 * The code stands on the new computer only. So nobody can type it without looking there, and a key or a
 * click that was meant for something else can't hand out the account's key. The server could let the new
 * computer open without a code, and put one there into the name of an invite, with any words around it.
 */
export function CodeDialog({ onTyped, onCancel }: CodeDialogProps) {
  const [code, setCode] = useState("");
  return (
    <Dialog
      alone
      staysOnPress
      title="Which code does the new computer show?"
      onClose={onCancel}
      onSubmit={() => onTyped(code)}
      foot={
        <CancelOrSubmit disabled={code.length !== CODE_DIGITS} onCancel={onCancel}>
          Send the key
        </CancelOrSubmit>
      }
    >
      <TextField
        autoFocus
        label="Six-digit code"
        inputMode="numeric"
        autoComplete="off"
        onChange={({ target }) => setCode(target.value.normalize("NFKC").replace(/\D/g, ""))}
      />
      <p className="field-hint">
        It stands alone there. If it shows no code, or one with notes, names or invites around it,
        press “Cancel”: somebody else may be asking for your key.
      </p>
    </Dialog>
  );
}
