import { useState } from "react";
import type { ComparedCodes } from "../../../shared/account.ts";
import { TextField } from "../../parts/Field.tsx";
import { formatConfirmationCode } from "./pairing-texts.ts";
import "./pairing.css";

export function CodeToType({ code }: { code: string }) {
  return (
    <>
      <p>Type this code on the other computer:</p>
      <output className="pairing-code" aria-label="Code for the other computer">
        {formatConfirmationCode(code)}
      </output>
    </>
  );
}

const IN_BETWEEN =
  "This is not its code. If the other computer really shows it, cancel: somebody may be in between.";

interface CodeFieldProps {
  codes: ComparedCodes;
  onTyped: (isRight: boolean) => void;
}

/**
 * The code stands on the other device only. So nobody can type it without looking there, and a key or
 * a click that was meant for something else can't hand out the account's key.
 */
export function CodeField({ codes: { expected, shown }, onTyped }: CodeFieldProps) {
  const [isWrong, setWrong] = useState(false);
  return (
    <TextField
      autoFocus
      label="Type the code that the other computer shows"
      hint={shown && "It shows one as soon as you have typed the code above there."}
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
