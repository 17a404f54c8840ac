// The line icons of the notebook and its toolbar.

import type { ReactNode } from "react";
import { Drawing, GLYPHS } from "../parts/Glyph.tsx";

/**
 * Maps each icon name to the SVG shapes drawn inside it, and wraps the chosen shapes in a Drawing
 * of the wanted size. The names come from the keys of this object, so the type, the runtime check
 * and the lookup agree without a second list. With satisfies, the values are checked as React
 * nodes while the exact keys stay known to TypeScript.
 */
const ICONS = {
  folder: (
    <path d="M3.5 7.5A2.5 2.5 0 0 1 6 5h3.2a2 2 0 0 1 1.5.7l1 1.1a2 2 0 0 0 1.5.7H18a2.5 2.5 0 0 1 2.5 2.5v6.5A2.5 2.5 0 0 1 18 19H6a2.5 2.5 0 0 1-2.5-2.5z" />
  ),
  openFolder: (
    <path d="M3.5 17V7.5A2.5 2.5 0 0 1 6 5h3.2a2 2 0 0 1 1.5.7l1 1.1a2 2 0 0 0 1.5.7H16a2.5 2.5 0 0 1 2.5 2.5v.8M3.6 17.3l2.1-4.9a2 2 0 0 1 1.8-1.2h12a1.4 1.4 0 0 1 1.3 1.9l-1.9 4.7A2 2 0 0 1 17 19H4.8a1.25 1.25 0 0 1-1.2-1.7z" />
  ),
  undo: <path d="M9 14 4.5 9.5 9 5M4.5 9.5H14a5 5 0 0 1 0 10h-3" />,
  redo: <path d="m15 14 4.5-4.5L15 5M19.5 9.5H10a5 5 0 0 0 0 10h3" />,
  code: <path d="M8.5 7.5 4 12l4.5 4.5M15.5 7.5 20 12l-4.5 4.5" />,
  ul: GLYPHS.lists,
  ol: (
    <>
      <path d="M9.5 6.5H20M9.5 12H20M9.5 17.5H20" />
      <path
        strokeWidth={1.4}
        d="m3.6 5 1.5-.9V9M3.5 15.7c.1-1.7 2.7-1.6 2.6.1-.1 1.2-1.6 2-2.6 3.3h2.8"
      />
    </>
  ),
  task: GLYPHS.todos,
  quote: (
    <path d="M9.5 6.5C6.3 7.4 4.5 9.8 4.5 13v4.5h5.3V12H7M19 6.5c-3.2.9-5 3.3-5 6.5v4.5h5.3V12h-2.8" />
  ),
  callout: (
    <>
      <rect x="3.5" y="5" width="17" height="14" rx="3" />
      <path d="M12 8.5v4.2M12 15.5v.01" />
    </>
  ),
  codeblock: (
    <path d="M9 4.5H8a2 2 0 0 0-2 2v3.2C6 11 5.2 12 4 12c1.2 0 2 1 2 2.3v3.2a2 2 0 0 0 2 2h1M15 4.5h1a2 2 0 0 1 2 2v3.2c0 1.3.8 2.3 2 2.3-1.2 0-2 1-2 2.3v3.2a2 2 0 0 1-2 2h-1" />
  ),
  table: (
    <>
      <rect x="3.5" y="5" width="17" height="14" rx="2.5" />
      <path d="M3.5 9.7h17M3.5 14.3h17M12 9.7V19" />
    </>
  ),
  hr: <path d="M4 12h16" />,
  link: (
    <path d="M10.2 13.8a4 4 0 0 0 5.7 0l3-3a4 4 0 0 0-5.7-5.7l-1.1 1.1M13.8 10.2a4 4 0 0 0-5.7 0l-3 3a4 4 0 0 0 5.7 5.7l1.1-1.1" />
  ),
  image: (
    <>
      <rect x="3.5" y="5" width="17" height="14" rx="3" />
      <circle cx="8.5" cy="9.7" r="1.5" />
      <path d="m4.3 17 4.4-3.8 3.1 2.6 3.7-3.6 4.7 4.3" />
    </>
  ),
  wikilink: <path d="M6 5.5H3.5v13H6M10.5 5.5H8v13h2.5M13.5 5.5H16v13h-2.5M18 5.5h2.5v13H18" />,
  mathBlock: <path d="M17.5 7.8V5h-11l6.3 7-6.3 7h11v-2.8" />,
  mermaid: (
    <>
      <rect x="8.5" y="3.5" width="7" height="5" rx="1.3" />
      <rect x="3.5" y="15.5" width="6.5" height="5" rx="1.3" />
      <rect x="14" y="15.5" width="6.5" height="5" rx="1.3" />
      <path d="M12 8.5V12M6.7 15.5V12h10.6v3.5" />
    </>
  ),
} satisfies Record<string, ReactNode>;

/**
 * A new entry in ICONS extends this type by itself, and removing one makes code that still uses
 * the name fail to compile.
 */
export type NoteIconName = keyof typeof ICONS;

/**
 * Narrows a string that may not be an icon name, so that it can be passed to NoteIcon. It looks at
 * own keys only: with the in operator, "toString" would pass too, because objects inherit it.
 */
export function isNoteIcon(name: string): name is NoteIconName {
  return Object.hasOwn(ICONS, name);
}

/**
 * There is no fallback picture, so a name that isn't known to the compiler has to pass isNoteIcon
 * first.
 */
export function NoteIcon({ name, size = 16 }: { name: NoteIconName; size?: number }) {
  return <Drawing size={size}>{ICONS[name]}</Drawing>;
}
