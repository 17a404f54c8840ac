// The HTML that a note may contain. A note may come from anybody who shares one, so everything that
// is drawn from it is checked here. Nothing in it can run, send something or cover the page.

import type { Root } from "hast";
import { fromHtml } from "hast-util-from-html";
import { defaultSchema, sanitize, type Schema } from "hast-util-sanitize";
import { toHtml } from "hast-util-to-html";
import { visit } from "unist-util-visit";
import { limitTables } from "./table-grid.ts";

const SVG_TAGS = words(`
  svg g path circle ellipse rect line polyline polygon text tspan defs marker linearGradient
  radialGradient stop mask clipPath pattern symbol desc
`);

/** The attributes have the names of the page's tree: stroke-width is strokeWidth. */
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
  // These are removed with their content. For other tags the text stays.
  strip: ["script", "style"],
  tagNames: [...(defaultSchema.tagNames ?? []), ...SVG_TAGS],
  attributes: {
    ...defaults,
    "*": [...(defaults["*"] ?? []), "className", "id", "title", ...SVG_ATTRS],
    a: [...withAnyClass(defaults.a), "title"],
    code: withAnyClass(defaults.code),
    input: [...(defaults.input ?? []), "checked", "disabled", "type"],
  },
  // Only pictures have a source, and a picture stored in the note itself is harmless there.
  protocols: { ...defaultSchema.protocols, src: ["http", "https", "data"] },
};

export function sanitizeTree(tree: Root): Root {
  const clean = sanitize(tree, noteSanitizeSchema) as Root;
  // Ids get a prefix, and references inside a drawing need it too.
  visit(clean, "element", ({ properties }) => {
    for (const [name, value] of Object.entries(properties)) {
      if (typeof value !== "string") continue;
      if (value.startsWith("url(#")) {
        properties[name] = `url(#${noteSanitizeSchema.clobberPrefix}${value.slice(5)}`;
      }
      // A tag that isn't closed can take in the words after it, and a click would send them there.
      if (name === "href" && /[^!-~]/.test(value.trim())) delete properties[name];
    }
  });
  limitTables(clean);
  return clean;
}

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
