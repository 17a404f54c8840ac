import type { ReactNode } from "react";
import { Glyph, type GlyphName } from "./Glyph.tsx";

interface EmptyProps {
  text: ReactNode;
  glyph?: GlyphName;
  /** A button for what the user can do about it. */
  action?: ReactNode;
}

export function Empty({ text, glyph, action }: EmptyProps) {
  return (
    <div className="empty">
      {glyph && <Glyph name={glyph} size={28} />}
      <div>{text}</div>
      {action}
    </div>
  );
}
