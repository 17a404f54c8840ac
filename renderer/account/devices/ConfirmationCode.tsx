import { formatConfirmationCode } from "./pairing-texts.ts";
import "./pairing.css";

/** The six digits that both devices show for comparison. */
export function ConfirmationCode({ code }: { code: string }) {
  return (
    <output className="pairing-code" aria-label="Confirmation code">
      {formatConfirmationCode(code)}
    </output>
  );
}
