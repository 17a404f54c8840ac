// A new password is typed twice, because nobody can recover a forgotten one.

import { useState } from "react";
import { RememberField } from "./RememberField.tsx";

export const PASSWORDS_DIFFER = "Passwords don't match.";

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

export function NewPassword({ secret, label, autoFocus }: NewPasswordProps) {
  return (
    <>
      <PasswordField
        label={label}
        value={secret.password}
        onChange={secret.setPassword}
        autoFocus={autoFocus}
      />
      <PasswordField label="Confirm password" value={secret.again} onChange={secret.setAgain} />
      <RememberField checked={secret.remember} onChange={secret.setRemember} />
    </>
  );
}

interface PasswordFieldProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  autoFocus?: boolean;
  /** Pressing Enter doesn't submit the form. */
  needsButton?: boolean;
}

export function PasswordField(props: PasswordFieldProps) {
  const { label, value, onChange, autoFocus, needsButton } = props;
  return (
    <input
      className="input"
      type="password"
      autoComplete="off"
      autoFocus={autoFocus}
      placeholder={label}
      aria-label={label}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => {
        if (needsButton && event.key === "Enter") event.preventDefault();
      }}
    />
  );
}
