import type { ReactNode } from "react";
import { Button } from "./Button.tsx";
import { WarningTriangle } from "./Glyph.tsx";

interface NoticeProps {
  text: ReactNode;
  tone?: "plain" | "ok" | "warn" | "bad";
  actions?: ReactNode;
  onDismiss?: () => void;
}

export function Notice({ text, tone = "plain", actions, onDismiss }: NoticeProps) {
  return (
    <div className={`notice ${tone}`} role={tone === "bad" ? "alert" : "status"}>
      {(tone === "bad" || tone === "warn") && <WarningTriangle />}
      <div className="notice-text">{text}</div>
      {(actions || onDismiss) && (
        <div className="notice-actions">
          {actions}
          {onDismiss && (
            <Button small look="quiet" onClick={onDismiss}>
              Dismiss
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

interface ErrorBannerProps {
  message: string;
  onRetry?: () => void;
  onDismiss?: () => void;
}

/** Says that something has failed. The screen decides when it disappears. */
export function ErrorBanner({ message, onRetry, onDismiss }: ErrorBannerProps) {
  const retry = onRetry && (
    <Button small onClick={onRetry}>
      Retry
    </Button>
  );
  return <Notice tone="bad" text={message} actions={retry} onDismiss={onDismiss} />;
}

/** Says why something failed, in the form or dialog where the user tried it. */
export function Failure({ text }: { text: string | null | undefined }) {
  if (!text) return null;
  return (
    <div className="field-error" role="alert">
      {text}
    </div>
  );
}

/** Says in one line that something has failed. A click hides it. */
export function ErrorLine({ message, onHide }: { message: string | null; onHide: () => void }) {
  if (!message) return null;
  return (
    <button type="button" className="error-line" role="alert" title="Hide" onClick={onHide}>
      {message}
    </button>
  );
}
