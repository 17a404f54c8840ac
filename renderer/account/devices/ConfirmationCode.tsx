import { TextField } from "../../parts/Field.tsx";
import { formatConfirmationCode, isSameCode } from "./pairing-texts.ts";
import "./pairing.css";

interface ConfirmationCodeProps {
  code: string;
  onTyped: (isSame: boolean) => void;
}

/**
 * The six digits that both devices show. They have to be typed, because a key or a click that was
 * meant for something else must not hand out the account's key.
 */
export function ConfirmationCode({ code, onTyped }: ConfirmationCodeProps) {
  return (
    <>
      <output className="pairing-code" aria-label="Confirmation code">
        {formatConfirmationCode(code)}
      </output>
      <TextField
        autoFocus
        label="Type the code that the other computer shows"
        inputMode="numeric"
        autoComplete="off"
        onChange={({ target }) => onTyped(isSameCode(target.value, code))}
      />
    </>
  );
}
