// A new password is typed twice, because nobody can recover a forgotten one.

import { useState } from "react";
import { PasswordInput } from "../parts/Field.tsx";
import { RememberField } from "./RememberField.tsx";

export const PASSWORDS_DIFFER = "Passwords don't match.";

/**
 * The two flags are not opposites. With "plum" and an empty second field both are false: not
 * ready, but no mismatch yet either. With "plum" and "pear" only differs is true, and with "plum"
 * twice only isReady.
 */
export function useNewPassword() {
  const [password, setPassword] = useState("");
  const [again, setAgain] = useState("");
  const [remember, setRemember] = useState(true);
  return {
    password,
    again,
    remember,
    setPassword,
    setAgain,
    setRemember,
    isReady: password !== "" && password === again,
    differs: password !== "" && again !== "" && password !== again,
  };
}

interface NewPasswordProps {
  secret: ReturnType<typeof useNewPassword>;
  label: "Password" | "New password";
  autoFocus?: boolean;
}

/**
 * Keeps no state of its own: what was typed belongs to the component that called useNewPassword,
 * and lasts as long as that one stays mounted.
 */
export function NewPassword({ secret, label, autoFocus }: NewPasswordProps) {
  return (
    <>
      <PasswordInput
        label={label}
        value={secret.password}
        onChange={(event) => secret.setPassword(event.target.value)}
        autoFocus={autoFocus}
      />
      <PasswordInput
        label="Confirm password"
        value={secret.again}
        onChange={(event) => secret.setAgain(event.target.value)}
      />
      <RememberField checked={secret.remember} onChange={secret.setRemember} />
    </>
  );
}
