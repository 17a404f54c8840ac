// The parts of the screens before the application.

import type { ReactNode } from "react";
import { Button } from "../../parts/Button.tsx";
import { Drawing, Sign } from "../../parts/Glyph.tsx";
import { Notice } from "../../parts/Notice.tsx";
import type { SignInFailure } from "../failures.ts";
import { Hillside } from "./Hillside.tsx";
import "./auth.css";

interface AuthScreenProps {
  /** For the very first screen, which has a larger heading. */
  welcome?: boolean;
  onBack?: () => void;
  /** A large symbol above the heading. */
  sign?: ReactNode;
  children: ReactNode;
}

/**
 * The sign is hidden from screen readers, so the children have to say in words whatever it stands
 * for, even when it is a spinner.
 */
export function AuthScreen({ welcome, onBack, sign, children }: AuthScreenProps) {
  return (
    <main className="auth">
      <Hillside />
      <div className={welcome ? "auth-column welcome" : "auth-column"}>
        {onBack && (
          <Button className="auth-back" look="quiet" onClick={onBack}>
            <Sign text="‹" /> Back
          </Button>
        )}
        {sign && (
          <div className="auth-sign" aria-hidden="true">
            {sign}
          </div>
        )}
        {children}
      </div>
    </main>
  );
}

export function AuthTitle({ children }: { children: ReactNode }) {
  return <h1 className="auth-title">{children}</h1>;
}

export function AuthText({ dim, children }: { dim?: boolean; children: ReactNode }) {
  return <p className={dim ? "auth-text dim" : "auth-text"}>{children}</p>;
}

interface AuthButtonProps {
  title: string;
  kind?: "primary" | "secondary" | "ghost";
  /**
   * "button" if left out, unlike in HTML, where a button inside a form submits it by default. A
   * form's main button has to pass "submit".
   */
  type?: "button" | "submit";
  onClick?: () => void;
  disabled?: boolean;
  /** Shows that this button's own action is in progress. */
  busy?: boolean;
  icon?: ReactNode;
  /** It appears after some seconds. */
  isLate?: boolean;
}

/**
 * Translates the kinds into the looks of Button: "ghost" becomes "quiet", for instance. `as const`
 * keeps the values as literal types instead of plain strings.
 */
const LOOKS = { primary: "primary", secondary: "plain", ghost: "quiet" } as const;

/**
 * While busy, the button is disabled against a second press, the spinner takes the icon's place
 * and the title gets an ellipsis: "Try again" becomes "Try again…". isLate only adds a class.
 * There is no timer here, so the button is in the page from the start and its delay is a matter of
 * styling.
 */
export function AuthButton(props: AuthButtonProps) {
  const { title, kind = "primary", type, onClick, disabled = false, busy = false } = props;
  const { icon, isLate } = props;
  return (
    <Button
      className={isLate ? "auth-button late" : "auth-button"}
      type={type ?? "button"}
      look={LOOKS[kind]}
      disabled={disabled || busy}
      onClick={onClick}
    >
      {busy ? <span className="spinner" aria-hidden="true" /> : icon}
      <span className="ellipsis">{busy ? `${title}…` : title}</span>
    </Button>
  );
}

interface AuthErrorProps {
  failure: SignInFailure | null;
  onRetry?: () => void;
}

/**
 * Draws nothing without a failure, so a screen can place it unconditionally and pass the gate's
 * failure straight on. The retry button exists only if onRetry is given.
 */
export function AuthError({ failure, onRetry }: AuthErrorProps) {
  if (!failure) return null;
  const retry = onRetry && (
    <Button small onClick={onRetry}>
      Try again
    </Button>
  );
  return (
    <div className="auth-error">
      <Notice tone="bad" text={failure.message} actions={retry} />
    </div>
  );
}

/**
 * The circle is the key's bow, and all the strokes start on the line x + y = 24. The shaft begins
 * at (11.2, 12.8), which is 3.2 across and 3.2 up from the centre (8, 16), so about 4.5 away: just
 * on the circle's edge. Whoever moves or resizes the circle has to move that point too.
 */
export function KeyMark() {
  return (
    <Drawing size={36}>
      <circle cx="8" cy="16" r="4.5" />
      <path d="M11.2 12.8 20 4M16.5 7.5l2.8 2.8M13.6 10.4l1.9 1.9" />
    </Drawing>
  );
}

/**
 * The colours are fixed, so the mark doesn't follow the text colour of the button around it. It is
 * hidden from screen readers and needs a title beside it.
 */
export function GoogleMark() {
  return (
    <svg width="17" height="17" viewBox="0 0 48 48" aria-hidden="true">
      <path
        fill="#ea4335"
        d="M24 9.5c3.5 0 6.7 1.2 9.2 3.6l6.9-6.9C35.9 2.4 30.5 0 24 0 14.6 0 6.5 5.4 2.6 13.2l8 6.2C12.4 13.7 17.7 9.5 24 9.5z"
      />
      <path
        fill="#4285f4"
        d="M47 24.6c0-1.6-.2-3.1-.4-4.6H24v9h12.9c-.6 3-2.2 5.5-4.8 7.2l7.7 6c4.5-4.2 7.2-10.4 7.2-17.6z"
      />
      <path
        fill="#fbbc05"
        d="M10.5 28.6A14.5 14.5 0 0 1 9.8 24c0-1.6.3-3.1.8-4.6l-8-6.2A24 24 0 0 0 0 24c0 3.9.9 7.5 2.6 10.8l7.9-6.2z"
      />
      <path
        fill="#34a853"
        d="M24 48c6.5 0 12-2.1 15.9-5.8l-7.7-6c-2.2 1.5-5 2.3-8.2 2.3-6.3 0-11.6-4.2-13.5-9.9l-7.9 6.2C6.5 42.6 14.6 48 24 48z"
      />
    </svg>
  );
}
