// Draws diagrams as SVG. The library for this is large, so it is loaded with the first diagram.
// Each text is drawn only once, until the colours change.

import type { Mermaid } from "mermaid";
import { useSyncExternalStore } from "react";
import { isDark, onThemeChange } from "../../lib/appearance.ts";

const THEME_VARIABLES = {
  background: "--bg-deep",
  primaryColor: "--bg-hover",
  primaryBorderColor: "--accent",
  primaryTextColor: "--text",
  lineColor: "--text-dim",
  secondaryColor: "--bg-raised",
  tertiaryColor: "--bg-raised",
};

const svgCache = new Map<string, string>();
let mermaidReady: Promise<Mermaid> | undefined;
let themeEpoch = 0;
let drawings = 0;

// Registered before the listeners of the diagrams, so that they find the cache empty.
onThemeChange(() => {
  themeEpoch++;
  mermaidReady = undefined;
  svgCache.clear();
});

/** A number that changes with the colours. */
export function useThemeEpoch(): number {
  return useSyncExternalStore(onThemeChange, () => themeEpoch);
}

export function drawnDiagram(code: string): string | undefined {
  return svgCache.get(code);
}

export async function drawDiagram(code: string): Promise<string> {
  const known = svgCache.get(code);
  if (known !== undefined) return known;

  const epoch = themeEpoch;
  // Each drawing needs its own id, because the library removes the element with this id.
  const id = `mmd-${++drawings}-${epoch}`;
  try {
    const mermaid = await loadMermaid();
    const { svg } = await mermaid.render(id, code);
    if (epoch === themeEpoch) svgCache.set(code, svg);
    return svg;
  } catch (failure) {
    for (const leftOver of [id, `d${id}`, `i${id}`]) document.getElementById(leftOver)?.remove();
    throw failure;
  }
}

function loadMermaid(): Promise<Mermaid> {
  mermaidReady ??= import("mermaid").then(({ default: mermaid }) => {
    mermaid.initialize({
      startOnLoad: false,
      // With this setting, a diagram can't run scripts.
      securityLevel: "strict",
      theme: "base",
      themeVariables: themeVariables(),
      fontFamily: "var(--mono)",
    });
    return mermaid;
  });
  return mermaidReady;
}

function themeVariables(): Record<string, string | boolean> {
  const settings: Record<string, string | boolean> = { darkMode: isDark() };
  // The library calculates with the colours, so it needs their values and not their names.
  const sample = document.body.appendChild(document.createElement("i"));
  // With a transition, the old colour would still be there when the new one is read.
  sample.style.transition = "none";
  for (const [setting, name] of Object.entries(THEME_VARIABLES)) {
    sample.style.color = `var(${name})`;
    settings[setting] = getComputedStyle(sample).color;
  }
  sample.remove();
  return settings;
}

/** The width in pixels; undefined if the drawing doesn't contain it. */
export function intrinsicWidth(svg: string): number | undefined {
  const width =
    /max-width:\s*(\d+(?:\.\d+)?)px/.exec(svg)?.[1] ??
    /viewBox="\s*\S+[\s,]+\S+[\s,]+(\d+(?:\.\d+)?)/.exec(svg)?.[1];
  return width === undefined ? undefined : Number(width);
}
