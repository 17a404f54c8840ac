// Diagrams as SVG text. The library that draws them is large: it is fetched with the first
// diagram, and a text is drawn once for as long as the colours stay the same.

import type { Mermaid } from "mermaid";
import { useSyncExternalStore } from "react";
import { onThemeChange } from "../../lib/appearance.ts";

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

// Registered before any diagram's own listener, so that those find the caches emptied.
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
  // An id of its own for each drawing: the library removes what has the id from the page,
  // and that would be the drawing on screen.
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
      // A diagram can run no script and attach no handlers.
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
  const style = getComputedStyle(document.documentElement);
  const settings: Record<string, string | boolean> = { darkMode: style.colorScheme === "dark" };
  for (const [setting, name] of Object.entries(THEME_VARIABLES)) {
    const value = style.getPropertyValue(name).trim();
    if (value) settings[setting] = value;
  }
  return settings;
}

/** In pixels; undefined when the drawing does not say. */
export function intrinsicWidth(svg: string): number | undefined {
  const width =
    /max-width:\s*(\d+(?:\.\d+)?)px/.exec(svg)?.[1] ??
    /viewBox="\s*\S+[\s,]+\S+[\s,]+(\d+(?:\.\d+)?)/.exec(svg)?.[1];
  return width === undefined ? undefined : Number(width);
}
