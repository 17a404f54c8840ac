import type { ReactNode } from "react";
import { Button } from "./Button.tsx";
import { WarningTriangle } from "./Glyph.tsx";

interface NoticeProps {
  text: ReactNode;
  tone?: "plain" | "ok" | "warn" | "bad";
  actions?: ReactNode;
}

/** A message inside a screen. */
export function Notice({ text, tone = "plain", actions }: NoticeProps) {
  return (
    <div className={`notice ${tone}`} role={tone === "bad" ? "alert" : "status"}>
      {(tone === "bad" || tone === "warn") && <WarningTriangle />}
      <div className="notice-text">{text}</div>
      {actions && <div className="notice-actions">{actions}</div>}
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
  const actions = (onRetry || onDismiss) && (
    <>
      {onRetry && (
        <Button small onClick={onRetry}>
          Retry
        </Button>
      )}
      {onDismiss && (
        <Button small look="quiet" onClick={onDismiss}>
          Dismiss
        </Button>
      )}
    </>
  );
  return <Notice tone="bad" text={message} actions={actions} />;
}

/** The same in one line. A click hides it. */
export function ErrorLine({ message, onHide }: { message: string | null; onHide: () => void }) {
  if (!message) return null;
  return (
    <button type="button" className="error-line" role="alert" title="Hide" onClick={onHide}>
      {message}
    </button>
  );
}
