import type { ReactNode } from "react";
import { legalUrl } from "../../shared/product.ts";

interface LegalLinkProps {
  page: "terms" | "privacy" | "eula" | "support";
  children: ReactNode;
}

/** A page of the product's site; it opens in the user's browser. */
export function LegalLink({ page, children }: LegalLinkProps) {
  return (
    <a href={legalUrl(page)} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}
