import type { ReactNode } from "react";
import { Glyph, type GlyphName } from "./Glyph.tsx";

interface EmptyProps {
  text: ReactNode;
  title?: string;
  glyph?: GlyphName;
  /** What to do about it. */
  action?: ReactNode;
}

export function Empty({ text, title, glyph, action }: EmptyProps) {
  return (
    <div className="empty">
      {glyph && <Glyph name={glyph} size={28} />}
      {title && <h3>{title}</h3>}
      <div>{text}</div>
      {action}
    </div>
  );
}
