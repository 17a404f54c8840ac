// The line icons, on a square of 24 by 24. Dots and rays are `bold`.

import type { ReactNode } from "react";

/**
 * Replaces the stroke width of 1.7 that a path would inherit from the svg. Segments such as "h.01"
 * have almost no length, so their round caps make them dots about 2.6 units wide.
 */
const bold = { strokeWidth: 2.6 };

/** The icons of screens, by the ids of the screens. */
const SCREENS = {
  home: (
    <path d="m3.5 11 8.5-7.5L20.5 11M5.5 9.4V18a2 2 0 0 0 2 2H9.6v-5.6h4.8V20h2.1a2 2 0 0 0 2-2V9.4" />
  ),
  events: (
    <>
      <rect x="3.5" y="5" width="17" height="15.5" rx="3" />
      <path d="M3.5 10h17M8 3v4M16 3v4" />
    </>
  ),
  chat: (
    <path d="M8 18.5H7a3.5 3.5 0 0 1-3.5-3.5V8A3.5 3.5 0 0 1 7 4.5h10A3.5 3.5 0 0 1 20.5 8v7a3.5 3.5 0 0 1-3.5 3.5h-4.5L8 21.5z" />
  ),
  notes: (
    <>
      <rect x="5" y="3.5" width="14" height="17" rx="2.8" />
      <path d="M8.5 8.5h7M8.5 12h7M8.5 15.5h4" />
    </>
  ),
  todos: (
    <>
      <rect x="4" y="4" width="16" height="16" rx="4" />
      <path d="m8.3 12.3 2.6 2.6 4.9-5.4" />
    </>
  ),
  lists: (
    <>
      <path d="M9.5 6.5h10.5M9.5 12h10.5M9.5 17.5h10.5" />
      <path {...bold} d="M4.8 6.5h.01M4.8 12h.01M4.8 17.5h.01" />
    </>
  ),
  timers: (
    <>
      <circle cx="12" cy="13.5" r="7.5" />
      <path d="M12 13.5V9.3M12 6V3M9.8 3h4.4M17.6 7.9l1.5-1.5" />
    </>
  ),
  memory: (
    <>
      <path d="M12 5.6A2.9 2.9 0 0 0 6.5 6 3.1 3.1 0 0 0 4 9.3a3.2 3.2 0 0 0 .3 5.4A3.3 3.3 0 0 0 7.7 19 2.6 2.6 0 0 0 12 18.2z" />
      <path d="M12 5.6a2.9 2.9 0 0 1 5.5.4A3.1 3.1 0 0 1 20 9.3a3.2 3.2 0 0 1-.3 5.4 3.3 3.3 0 0 1-3.4 4.3 2.6 2.6 0 0 1-4.3-.8z" />
      <path d="M9.3 9.2c-.2 1-.9 1.6-1.9 1.7M9.4 15.3c-.3-.8-1-1.3-1.8-1.3M14.7 9.2c.2 1 .9 1.6 1.9 1.7M14.6 15.3c.3-.8 1-1.3 1.8-1.3" />
    </>
  ),
  connections: <path d="M9 3v4.5M15 3v4.5M6.5 7.5h11v3.7a5.5 5.5 0 0 1-11 0zM12 16.7V21" />,
  plugins: (
    <path d="M4.5 9.3A1.8 1.8 0 0 1 6.3 7.5h3.1c.5 0 .7-.5.5-.9a2.3 2.3 0 1 1 4.2 0c-.2.4 0 .9.5.9h1.1a1.8 1.8 0 0 1 1.8 1.8v1.9c0 .5.5.7.9.5a2.3 2.3 0 1 1 0 4.2c-.4-.2-.9 0-.9.5v2.3a1.8 1.8 0 0 1-1.8 1.8H6.3a1.8 1.8 0 0 1-1.8-1.8z" />
  ),
  account: (
    <>
      <circle cx="12" cy="8" r="4" />
      <path d="M4.5 20.3a7.5 7.5 0 0 1 15 0" />
    </>
  ),
  settings: (
    <>
      <circle cx="12" cy="12" r="5.8" />
      <circle cx="12" cy="12" r="2" />
      <path
        {...bold}
        d="M12 3.2v.8M12 20v.8M3.2 12H4M20 12h.8M5.780 5.780l.55.55M17.670 17.670l.55.55M5.780 18.220l.55-.55M17.670 6.330l.55-.55"
      />
    </>
  ),
  timeline: (
    <>
      <path d="M5.5 3.5v17M10.5 6.5h9.5M10.5 12h6M10.5 17.5h8" />
      <path {...bold} d="M5.5 6.5h.01M5.5 12h.01M5.5 17.5h.01" />
    </>
  ),
  jobs: (
    <>
      <circle cx="12" cy="13" r="7.5" />
      <path d="M12 8.8V13l2.8 1.9M3.7 6.3l2.8-2.5M20.3 6.3l-2.8-2.5" />
    </>
  ),
  scripts: <path d="m7.5 7.5-4.5 4.5 4.5 4.5M16.5 7.5 21 12l-4.5 4.5M13.7 5l-3.4 14" />,
};

/**
 * Adds icons that belong to no screen. It has to stand above SIGNS, which takes the settings, chat
 * and notes drawings from it while the module loads. With "satisfies" the exact keys survive,
 * where a Record annotation would widen them to any string.
 */
export const GLYPHS = {
  ...SCREENS,
  workspaces: (
    <path d="m12 3.5 8.5 4.5L12 12.5 3.5 8zM3.5 12.2 12 16.7l8.5-4.5M3.5 16.3l8.5 4.5 8.5-4.5" />
  ),
  palette: (
    <>
      <path d="M12 3.5a8.5 8.5 0 1 0 0 17c1.5 0 2-1 1.7-2.1-.4-1.5.5-2.7 2-2.7h2.1c1.7 0 2.7-1.2 2.7-3.2 0-5-3.8-9-8.5-9z" />
      <path {...bold} d="M7.8 12.5h.01M9.8 8.3h.01M14.5 8.3h.01" />
    </>
  ),
  compass: (
    <>
      <circle cx="12" cy="12" r="8.5" />
      <path d="m15.5 8.5-2 5-5 2 2-5z" />
    </>
  ),
  info: (
    <>
      <circle cx="12" cy="12" r="8.5" />
      <path d="M12 11v5" />
      <path {...bold} d="M12 8h.01" />
    </>
  ),
  assistant: (
    <>
      <path d="M9.8 3.5c.8 4.5 2.2 5.9 6.7 6.7-4.5.8-5.9 2.2-6.7 6.7-.8-4.5-2.2-5.9-6.7-6.7 4.5-.8 5.9-2.2 6.7-6.7z" />
      <path d="M17.8 14.3c.4 2.3 1.1 3 3.4 3.4-2.3.4-3 1.1-3.4 3.4-.4-2.3-1.1-3-3.4-3.4 2.3-.4 3-1.1 3.4-3.4z" />
    </>
  ),
} satisfies Record<string, ReactNode>;

/**
 * Derived from the keys, so a new entry in GLYPHS or SCREENS is accepted as a name without a
 * change here, and a removed one becomes a type error where it is still used.
 */
export type GlyphName = keyof typeof GLYPHS;

/**
 * The name must be a key of GLYPHS. Text from outside has to pass through glyphForPanel first,
 * since an unknown name would draw an empty svg.
 */
export function Glyph({ name, size = 18 }: { name: GlyphName; size?: number }) {
  return <Drawing size={size}>{GLYPHS[name]}</Drawing>;
}

/**
 * Drawn directly and not listed in GLYPHS, so it can't be chosen by name. The last segment is a
 * dot made by the round cap, here at the normal stroke width.
 */
export function WarningTriangle({ size = 16 }: { size?: number }) {
  return (
    <Drawing size={size}>
      <path d="M12 4 2.8 19.5h18.4zM12 10v4.5M12 17.1v.01" />
    </Drawing>
  );
}

/** Characters that are used as icons. Many fonts draw them in colour or not at all. */
const SIGNS = {
  "⏸": <path {...bold} d="M9 6.5v11M15 6.5v11" />,
  "▶": <path d="M8 5.8v12.4a.6.6 0 0 0 .9.5l9.8-6.2a.6.6 0 0 0 0-1L8.9 5.3A.6.6 0 0 0 8 5.8z" />,
  "📎": (
    <path d="m19.8 11.3-8.1 8.1a5 5 0 0 1-7.1-7.1l8.2-8.2a3.35 3.35 0 0 1 4.7 4.7l-8.2 8.2a1.65 1.65 0 0 1-2.35-2.35l7.6-7.6" />
  ),
  "⚙": GLYPHS.settings,
  "💬": GLYPHS.chat,
  "‹": <path d="m14.5 6-6 6 6 6" />,
  "›": <path d="m9.5 6 6 6-6 6" />,
  "✕": <path d="m7 7 10 10M17 7 7 17" />,
  "⟨⟨": <path d="m11.5 7-5 5 5 5M17.5 7l-5 5 5 5" />,
  "⟩⟩": <path d="m6.5 7 5 5-5 5M12.5 7l5 5-5 5" />,
  "✓": <path d="m5.5 12.5 4.3 4.3 8.7-9.6" />,
  "✏️": (
    <path d="m4.5 19.5.9-4.2L16.2 4.5a1.7 1.7 0 0 1 2.4 0l.9.9a1.7 1.7 0 0 1 0 2.4L8.7 18.6zM14 6.7l3.3 3.3" />
  ),
  "🗑": (
    <path d="M4.5 6.8h15M9.5 6.8V4.5h5v2.3M6.5 6.8l.8 11.4a1.8 1.8 0 0 0 1.8 1.6h5.8a1.8 1.8 0 0 0 1.8-1.6l.8-11.4M10.2 10.5v5.5M13.8 10.5v5.5" />
  ),
  "🔒": (
    <>
      <rect x="5" y="10.5" width="14" height="9.5" rx="2.4" />
      <path d="M8.2 10.5V7.8a3.8 3.8 0 0 1 7.6 0v2.7" />
    </>
  ),
  "👥": (
    <>
      <circle cx="9" cy="8.5" r="3.4" />
      <path d="M2.8 19.2a6.2 6.2 0 0 1 12.4 0M15.4 5.4a3.4 3.4 0 0 1 0 6.2M17.6 14.2a6.2 6.2 0 0 1 3.6 5" />
    </>
  ),
  "⏳": (
    <path d="M7 3.8h10M7 20.2h10M8 3.8c0 4.3 4 5.2 4 8.2s-4 3.9-4 8.2M16 3.8c0 4.3-4 5.2-4 8.2s4 3.9 4 8.2" />
  ),
  "🔗": (
    <path d="M10.2 13.8a3.8 3.8 0 0 0 5.4 0l3.1-3.1a3.8 3.8 0 0 0-5.4-5.4l-1.3 1.3M13.8 10.2a3.8 3.8 0 0 0-5.4 0l-3.1 3.1a3.8 3.8 0 0 0 5.4 5.4l1.3-1.3" />
  ),
  "👁": (
    <>
      <path d="M2.8 12S6 5.8 12 5.8 21.2 12 21.2 12 18 18.2 12 18.2 2.8 12 2.8 12z" />
      <circle cx="12" cy="12" r="2.8" />
    </>
  ),
  "📄": GLYPHS.notes,
  "🔔": <path d="M6 16.5V11a6 6 0 0 1 12 0v5.5l1.5 1.8h-15zM10 21h4" />,
  "🔕": <path d="M6 16.5V11a6 6 0 0 1 9.5-4.9M18 11v5.5l1.5 1.8H8M10 21h4M4 4l16 16" />,
  "🔁": (
    <path d="M4.5 11.5v-1a3.5 3.5 0 0 1 3.5-3.5h11M16 4l3 3-3 3M19.5 12.5v1a3.5 3.5 0 0 1-3.5 3.5H5M8 20l-3-3 3-3" />
  ),
  "📍": (
    <>
      <path d="M12 21s6.5-6 6.5-11a6.5 6.5 0 0 0-13 0c0 5 6.5 11 6.5 11z" />
      <circle cx="12" cy="10" r="2.3" />
    </>
  ),
  "📋": (
    <>
      <rect x="5" y="5" width="14" height="15.5" rx="2.6" />
      <path d="M9 5V3.8h6V5M9 11h6M9 15h4" />
    </>
  ),
  "→": <path d="M5 12h14M13.5 6.5 19 12l-5.5 5.5" />,
  "▸": <path d="m10 8 4 4-4 4" />,
  "▾": <path d="m8 10 4 4 4-4" />,
} satisfies Record<string, ReactNode>;

/**
 * The character itself stays in the text for screen readers. It isn't laid out, because the browser
 * would load fonts of many megabytes for it.
 */
export function Sign({ text, size = 16 }: { text: keyof typeof SIGNS; size?: number }) {
  // The drawing is hidden from assistive technology, so the name comes from aria-label. The hidden
  // span still counts in textContent, so code that reads an entry's text finds the character
  // there, before the words that follow it.
  return (
    <span className="sign" role="img" aria-label={text}>
      <Drawing size={size}>{SIGNS[text]}</Drawing>
      <span hidden>{text}</span>
    </span>
  );
}

/** Shown as the narrow "+", which every font has. */
export function WidePlus() {
  return <span className="wide-plus">＋</span>;
}

/**
 * The frame that the icons share. The shapes use 24 units whatever the size, so the lines scale
 * too: at size 18, a stroke of 1.7 units is about 1.3 pixels wide. The colour is that of the
 * surrounding text. As the svg is hidden from screen readers, a control that shows nothing else
 * needs a label of its own.
 */
export function Drawing({ size, children }: { size: number; children: ReactNode }) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.7}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      style={{ display: "block", flexShrink: 0 }}
    >
      {children}
    </svg>
  );
}

/** Undefined for an emoji. Models also write names such as "leaf", which would appear as a word. */
function glyphForPanel(panelId: string, icon = ""): GlyphName | undefined {
  // Looks in SCREENS and not in GLYPHS, so a plugin with the id "palette" keeps its emoji.
  // Object.hasOwn leaves out inherited names: with "in", an id such as "constructor" would count
  // as a screen. A screen's id wins over whatever icon was passed.
  if (Object.hasOwn(SCREENS, panelId)) return panelId as keyof typeof SCREENS;
  // Two letters in a row mean a word: "leaf" gives the plugins icon, while "🌿" gives undefined and
  // is shown as it is. A single letter such as "A" isn't a word either and is shown. A missing
  // icon counts as empty and also gives undefined.
  return /\p{L}{2}/u.test(icon) ? "plugins" : undefined;
}

/** The icon of a screen. For plugins it is an emoji. */
export function PanelIcon({ id, emoji, size }: { id: string; emoji?: string; size?: number }) {
  // The size applies to line icons only, with 18 when it is absent. An emoji takes its size from
  // the styles around it. Without a known id and without an emoji, an empty span is drawn.
  const name = glyphForPanel(id, emoji);
  return name ? <Glyph name={name} size={size} /> : <span aria-hidden="true">{emoji}</span>;
}

/**
 * The id and the emoji go to PanelIcon unchanged, which decides between them. The children become
 * the heading.
 */
interface ScreenTitleProps {
  id: string;
  emoji?: string;
  children: ReactNode;
}

/** The icon and the title at the top of every screen. */
export function ScreenTitle({ id, emoji, children }: ScreenTitleProps) {
  // The icon is hidden from screen readers in both of its forms, so the heading is announced by
  // its text alone.
  return (
    <div className="screen-title">
      <PanelIcon id={id} emoji={emoji} size={20} />
      <h1>{children}</h1>
    </div>
  );
}

/**
 * The mark has no text, so the role and aria-label give it a name for screen readers, and the
 * title shows the same words under the mouse pointer.
 */
export function Waiting({ label }: { label: string }) {
  return <span className="status-dot waiting-mark" role="img" aria-label={label} title={label} />;
}
