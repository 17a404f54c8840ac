// What a note may bring along as raw HTML. A note can come from anyone it is shared with, so
// everything drawn from it passes this list: nothing in it runs, sends or covers the page.

import type { Root } from "hast";
import { fromHtml } from "hast-util-from-html";
import { defaultSchema, sanitize, type Schema } from "hast-util-sanitize";
import { toHtml } from "hast-util-to-html";
import { visit } from "unist-util-visit";
import { boundTables } from "./table-grid.ts";

const SVG_TAGS = words(`
  svg g path circle ellipse rect line polyline polygon text tspan defs marker linearGradient
  radialGradient stop mask clipPath pattern symbol desc
`);

/** By their names in the page tree: stroke-width is strokeWidth. */
const SVG_ATTRS = words(`
  viewBox xmlns width height fill stroke strokeWidth strokeLineCap strokeLineJoin strokeDashArray
  strokeDashOffset strokeOpacity fillOpacity fillRule opacity d cx cy r rx ry x y x1 x2 y1 y2 points
  transform offset stopColor stopOpacity gradientUnits gradientTransform markerEnd markerStart
  markerMid markerWidth markerHeight refX refY orient textAnchor dominantBaseline fontFamily
  fontSize fontWeight role ariaLabel preserveAspectRatio
`);

type AttributeRules = NonNullable<Schema["attributes"]>[string];

const defaults = defaultSchema.attributes ?? {};

const noteSanitizeSchema: Schema = {
  ...defaultSchema,
  // Gone with what they contain; other tags leave their text.
  strip: ["script", "style"],
  tagNames: [...(defaultSchema.tagNames ?? []), ...SVG_TAGS],
  attributes: {
    ...defaults,
    "*": [...(defaults["*"] ?? []), "className", "id", "title", ...SVG_ATTRS],
    a: [...withAnyClass(defaults.a), "title"],
    code: withAnyClass(defaults.code),
    input: [...(defaults.input ?? []), "checked", "disabled", "type"],
  },
  // Only images have a source, and a picture written into the note itself is harmless there.
  protocols: { ...defaultSchema.protocols, src: ["http", "https", "data"] },
};

/** The page tree without what the list forbids. */
export function sanitizeTree(tree: Root): Root {
  const clean = sanitize(tree, noteSanitizeSchema) as Root;
  // Ids got a prefix that keeps them apart from the application's; drawings refer to theirs.
  visit(clean, "element", ({ properties }) => {
    for (const [name, value] of Object.entries(properties)) {
      if (typeof value !== "string" || !value.startsWith("url(#")) continue;
      properties[name] = `url(#${noteSanitizeSchema.clobberPrefix}${value.slice(5)}`;
    }
  });
  boundTables(clean);
  return clean;
}

/** The same for HTML text. */
export function sanitizeHtml(value: string): string {
  return toHtml(sanitizeTree(fromHtml(value, { fragment: true })));
}

function withAnyClass(rules: AttributeRules = []): AttributeRules {
  const others = rules.filter((rule) => !(Array.isArray(rule) && rule[0] === "className"));
  return [...others, "className"];
}

function words(text: string): string[] {
  return text.trim().split(/\s+/);
}
