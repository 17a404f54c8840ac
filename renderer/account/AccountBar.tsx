import type { ReactNode } from "react";
import { Failure, Notice } from "../parts/Notice.tsx";

interface AccountBarProps {
  title?: string;
  tone?: "plain" | "warn";
  children: ReactNode;
  error?: string | null;
  actions?: ReactNode;
}

/** A bar above every screen with a question about the account. */
export function AccountBar({ title, tone, children, error, actions }: AccountBarProps) {
  const text = (
    <>
      {title && <b>{title}</b>}
      <div>{children}</div>
      <Failure text={error} />
    </>
  );
  return <Notice tone={tone} text={text} actions={actions} />;
}
