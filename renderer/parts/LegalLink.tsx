import type { ReactNode } from "react";
import { legalUrl } from "../../shared/product.ts";

interface LegalLinkProps {
  page: "terms" | "privacy" | "eula" | "support";
  children: ReactNode;
}

/** A link to a page of the product's site. While there is no site, it is plain text. */
export function LegalLink({ page, children }: LegalLinkProps) {
  const url = legalUrl(page);
  if (!url) return children;
  return (
    <a href={url} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}
