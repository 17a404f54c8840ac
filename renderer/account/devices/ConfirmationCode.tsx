import { useState } from "react";
import { TextField } from "../../parts/Field.tsx";
import { formatConfirmationCode } from "./pairing-texts.ts";
import "./pairing.css";

/** For the user to type on the other computer. */
export function ConfirmationCode({ code }: { code: string }) {
  return (
    <output className="pairing-code" aria-label="Confirmation code">
      {formatConfirmationCode(code)}
    </output>
  );
}

const FOR_THE_OTHER = "This is the code for the new computer. Type it there.";
const WRONG =
  "The new computer should show another code. Press “Cancel” there, and type its code again. If this one stays wrong, cancel here, too: somebody may be in between.";
const CODE_DIGITS = 6;

interface ConfirmationFieldProps {
  /** What this computer shows beside the field. */
  shown?: string;
  /** When absent, only the other computer will know whether the code is right. */
  expected?: string;
  /** With an empty text until the code can be used. */
  onTyped: (code: string) => void;
}

/**
 * The code stands on the other computer only. So nobody can type it without looking there, and a key
 * or a click that was meant for something else can't hand out the account's key.
 */
export function ConfirmationField({ shown, expected, onTyped }: ConfirmationFieldProps) {
  const [error, setError] = useState<string | null>(null);
  return (
    <TextField
      autoFocus
      label={expected ? "Then type here what the new computer shows" : "Code for the new computer"}
      error={error}
      inputMode="numeric"
      autoComplete="off"
      onChange={({ target }) => {
        const typed = target.value.normalize("NFKC").replace(/\D/g, "");
        const isRight = expected ? typed === expected : typed.length === CODE_DIGITS;
        onTyped(isRight ? typed : "");
        if (isRight || typed.length < CODE_DIGITS) setError(null);
        else if (!expected) setError("A code has six digits.");
        else setError(typed === shown ? FOR_THE_OTHER : WRONG);
      }}
    />
  );
}
