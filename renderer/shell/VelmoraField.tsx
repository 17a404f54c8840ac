/*
 * Renders three canvases while one particular theme is on, and hands them to the drawing code.
 */
import { useEffect, useRef, useSyncExternalStore } from "react";
import { onThemeChange } from "../lib/appearance.ts";
import { startField } from "./field.ts";

const isActive = () => document.documentElement.dataset.theme === "velmora";

/** The moving dots in the background of the Lumeria theme. */
export function VelmoraField() {
  const active = useSyncExternalStore(onThemeChange, isActive);
  const field = useRef<HTMLDivElement>(null);

  // The canvases exist only while the theme is active, so a switch must run this again. The
  // returned stop function becomes the effect's cleanup.
  useEffect(() => {
    const [dots, pulse, glow] = field.current?.querySelectorAll("canvas") ?? [];
    if (dots && pulse && glow) return startField({ dots, pulse, glow });
  }, [active]);

  if (!active) return null;
  return (
    <div ref={field} className="moving-field" aria-hidden="true">
      <canvas />
      <canvas />
      <canvas />
    </div>
  );
}
