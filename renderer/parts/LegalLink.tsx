import type { ReactNode } from "react";
import { legalUrl } from "../../shared/product.ts";

interface LegalLinkProps {
  page: "terms" | "privacy" | "eula" | "support";
  children: ReactNode;
}

/** A page of the product's site; it opens in the user's browser. Plain text without a site. */
export function LegalLink({ page, children }: LegalLinkProps) {
  const url = legalUrl(page);
  if (!url) return children;
  return (
    <a href={url} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}
