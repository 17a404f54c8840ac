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

const WRONG =
  "This is not its code. Press “Cancel” there, and type the first code again. If it stays wrong, cancel: somebody may be in between.";
const CODE_DIGITS = 6;

interface ConfirmationFieldProps {
  /** When absent, only the other computer will know whether the code is right. */
  expected?: string;
  /** With an empty text until the code can be used. */
  onTyped: (code: string) => void;
}

/**
 * The code stands on the other computer only. So nobody can type it without looking there, and a key
 * or a click that was meant for something else can't hand out the account's key.
 */
export function ConfirmationField({ expected, onTyped }: ConfirmationFieldProps) {
  const [isWrong, setWrong] = useState(false);
  return (
    <TextField
      autoFocus
      label={expected ? "Then type the code that it shows" : "Code for the new computer"}
      error={isWrong ? (expected ? WRONG : "A code has six digits.") : null}
      inputMode="numeric"
      autoComplete="off"
      onChange={({ target }) => {
        const typed = target.value.normalize("NFKC").replace(/\D/g, "");
        const isWhole = typed.length >= CODE_DIGITS;
        const isRight = expected ? typed === expected : typed.length === CODE_DIGITS;
        onTyped(isRight ? typed : "");
        setWrong(isWhole && !isRight);
      }}
    />
  );
}
