/*
 * Draws a bell button that shows whether a timer or an alarm rings for one user and asks to switch
 * that. It keeps no state, so the bell changes only when a changed document comes in.
 */
import type { Document } from "../../../shared/documents.ts";
import { ringsFor } from "../../../shared/ring.ts";
import { Sign } from "../../parts/Glyph.tsx";
import { setSoundFor } from "../ring-changes.ts";

export function SoundToggle({ doc, me }: { doc: Document; me: string | null }) {
  if (!me) return null;
  const rings = ringsFor(doc.data, me);
  // Asks for the opposite of what this render shows. Until the document changes, a second click
  // asks for the same thing again.
  const toggle = () => {
    // The switch shows what is stored, so if this fails, it simply stays as it was.
    setSoundFor(doc, me, !rings).catch(() => {});
  };
  return (
    <button
      type="button"
      className="ring-toggle"
      title={
        rings
          ? "Rings for you — click for notification only"
          : "Notification only for you — click to ring"
      }
      aria-label={rings ? `Silence ${doc.title} for me` : `Ring ${doc.title} for me`}
      aria-pressed={!rings}
      onClick={toggle}
    >
      <Sign text={rings ? "🔔" : "🔕"} />
    </button>
  );
}
