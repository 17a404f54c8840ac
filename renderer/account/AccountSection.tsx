/*
 * Draws a titled section that assistive technology announces by its heading; useId gives each
 * instance its own id, so several sections can share a screen.
 */
import { useId, type ReactNode } from "react";
import "./account.css";

interface AccountSectionProps {
  title: string;
  /** A button for the whole section, beside its title. */
  action?: ReactNode;
  children: ReactNode;
}

export function AccountSection({ title, action, children }: AccountSectionProps) {
  const id = useId();
  return (
    <section className="stack account-section" aria-labelledby={id}>
      <header>
        <h2 id={id}>{title}</h2>
        {action}
      </header>
      {children}
    </section>
  );
}
