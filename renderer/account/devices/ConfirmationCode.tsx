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

const IN_BETWEEN =
  "This is not its code. If the other computer really shows it, cancel: somebody may be in between.";

interface ConfirmationFieldProps {
  expected: string;
  onTyped: (isRight: boolean) => void;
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
      label="Type the code that the other computer shows"
      error={isWrong ? IN_BETWEEN : null}
      inputMode="numeric"
      autoComplete="off"
      onChange={({ target }) => {
        const typed = target.value.replace(/\D/g, "");
        onTyped(typed === expected);
        setWrong(typed.length >= expected.length && typed !== expected);
      }}
    />
  );
}
