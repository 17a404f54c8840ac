import { useEffect, useRef, useSyncExternalStore } from "react";
import { onThemeChange } from "../lib/appearance.ts";
import { startField } from "./field.ts";

const isActive = () => document.documentElement.dataset.theme === "velmora";

/** The moving constellation behind the Lumeria skin. */
export function VelmoraField() {
  const active = useSyncExternalStore(onThemeChange, isActive);
  const canvas = useRef<HTMLCanvasElement>(null);

  useEffect(() => {
    if (active && canvas.current) return startField(canvas.current);
  }, [active]);

  return active ? <canvas ref={canvas} className="field-canvas" aria-hidden="true" /> : null;
}
