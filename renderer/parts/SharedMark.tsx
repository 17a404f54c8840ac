/*
 * Draws a small sign as an image, with its label as tooltip and accessible name.
 */
import { Sign } from "./Glyph.tsx";

interface SharedMarkProps {
  sign?: "👁" | "🔗";
  label: string;
}

export function SharedMark({ sign = "🔗", label }: SharedMarkProps) {
  return (
    <span className="shared-mark" role="img" title={label} aria-label={label}>
      <Sign text={sign} size={13} />
    </span>
  );
}
