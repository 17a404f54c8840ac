/*
 * Draws the tick box for keeping a workspace password on this computer, and locks it with a hint
 * when the account status says nothing encrypts at rest.
 */
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { CheckField } from "../parts/Field.tsx";

interface RememberFieldProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
}

/** Lets this device open the workspace without the password. The keychain stores the key. */
export function RememberField({ checked, onChange }: RememberFieldProps) {
  const { answer: account } = useHostAnswer(() => assistant.accountStatus(), []);
  // Until the status is known a keychain is assumed, so the hint doesn't flash up and vanish.
  const hasKeychain = account?.encryptsAtRest ?? true;

  return (
    <div>
      <CheckField
        label="Remember on this device"
        checked={checked && hasKeychain}
        disabled={!hasKeychain}
        onChange={(event) => onChange(event.target.checked)}
      />
      {!hasKeychain && (
        <p className="field-hint remember-hint">
          This computer has no keychain to keep the password in, so you'll be asked for it each
          time.
        </p>
      )}
    </div>
  );
}
