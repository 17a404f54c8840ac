// Line icons on a grid of 24, in the colour of the text around them.

const PATHS: Record<string, string> = {
  today:
    '<circle cx="12" cy="12" r="4"/><path d="M12 3v2M12 19v2M3 12h2M19 12h2M5.6 5.6 7 7M17 17l1.4 1.4M5.6 18.4 7 17M17 7l1.4-1.4"/>',
  calendar:
    '<rect x="4" y="5.5" width="16" height="15" rx="3"/><path d="M4 10.5h16M8.5 3v4M15.5 3v4"/>',
  chat: '<path d="M12 4.5c-4.7 0-8.5 3-8.5 6.8 0 2.2 1.3 4.2 3.3 5.4L6.3 20l3.6-1.9c.7.1 1.4.2 2.1.2 4.7 0 8.5-3 8.5-6.9S16.7 4.5 12 4.5z"/>',
  notes: '<path d="M6 3.5h8.5L19 8v12.5H6zM14.5 3.5V8H19M9 12.5h7M9 16h5"/>',
  todos: '<rect x="4" y="4" width="16" height="16" rx="4.5"/><path d="m8.5 12.2 2.5 2.5 4.8-5.2"/>',
  lists: '<path d="M9 6.5h11M9 12h11M9 17.5h11M4.5 6.5h.01M4.5 12h.01M4.5 17.5h.01"/>',
  timers:
    '<circle cx="12" cy="13.5" r="7"/><path d="M12 9.8v3.7l2.3 1.7M9.8 3.5h4.4M18 6.5l1.2 1.2"/>',
  connections:
    '<path d="M10 14a4 4 0 0 0 5.7 0l3-3A4 4 0 0 0 13 5.3l-1 1M14 10a4 4 0 0 0-5.7 0l-3 3a4 4 0 0 0 5.7 5.7l1-1"/>',
  plugins:
    '<rect x="4" y="4" width="6.5" height="6.5" rx="1.8"/><rect x="13.5" y="4" width="6.5" height="6.5" rx="1.8"/><rect x="4" y="13.5" width="6.5" height="6.5" rx="1.8"/><rect x="13.5" y="13.5" width="6.5" height="6.5" rx="1.8"/>',
  memory:
    '<path d="M12 5.2A3 3 0 0 0 6.5 6.5a3 3 0 0 0-1.8 5 3.2 3.2 0 0 0 1.6 5.2A3 3 0 0 0 12 18zM12 5.2a3 3 0 0 1 5.5 1.3 3 3 0 0 1 1.8 5 3.2 3.2 0 0 1-1.6 5.2A3 3 0 0 1 12 18zM8.5 10.5c1 0 1.8.6 2 1.5M15.5 10.5c-1 0-1.8.6-2 1.5"/>',
  workspaces:
    '<path d="m12 4 8.5 4.3L12 12.6 3.5 8.3zM3.5 12.2 12 16.5l8.5-4.3M3.5 16l8.5 4.3 8.5-4.3"/>',
  account:
    '<circle cx="12" cy="8.5" r="4"/><path d="M4.5 20c.8-3.6 3.8-5.5 7.5-5.5s6.7 1.9 7.5 5.5"/>',
  settings:
    '<circle cx="12" cy="12" r="3"/><path d="M12 3.5v3M12 17.5v3M3.5 12h3M17.5 12h3M6 6l2.1 2.1M15.9 15.9 18 18M6 18l2.1-2.1M15.9 8.1 18 6"/>',
  mic: '<rect x="9" y="3.5" width="6" height="11" rx="3"/><path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v2.5"/>',
  send: '<path d="M12 19V5.5M6.5 11 12 5.5l5.5 5.5"/>',
  undo: '<path d="M8.5 5.5 4.5 9.5l4 4M4.5 9.5H14a5 5 0 0 1 0 10h-3.5"/>',
  plus: '<path d="M12 5v14M5 12h14"/>',
  lock: '<rect x="5" y="10.5" width="14" height="10" rx="2.8"/><path d="M8 10.5V8a4 4 0 0 1 8 0v2.5"/>',
  key: '<circle cx="8" cy="15.5" r="4.2"/><path d="m11 12.5 8.5-8.5M16 7.5l3 3"/>',
  phone: '<rect x="6.5" y="2.5" width="11" height="19" rx="3"/><path d="M10.5 18.5h3"/>',
  laptop: '<rect x="4.5" y="5" width="15" height="10.5" rx="2"/><path d="M2.5 19h19"/>',
  cloud: '<path d="M7 18.5a4.2 4.2 0 0 1-.5-8.4 6 6 0 0 1 11.3 1.4 3.6 3.6 0 0 1-.3 7z"/>',
  play: '<path d="M8 5.5v13l10.5-6.5z" fill="currentColor"/>',
  pause: '<path d="M8.5 6v12M15.5 6v12" stroke-width="3.6"/>',
  restart: '<path d="M19.5 12a7.5 7.5 0 1 1-2.3-5.4M19.5 3.5v4h-4"/>',
};

/**
 * Looks up the drawing by name and wraps it in an svg element, returned as markup for a template.
 * The name must match a key of PATHS exactly. Since the table is typed by plain strings, the
 * compiler accepts a misspelled name. The tab bar passes its space names straight in, so a space
 * shown there needs an entry under that same name.
 */
export function icon(name: string, cls = ""): string {
  const path = PATHS[name];
  // An unknown name gives an empty string, so the template around it simply shows no drawing
  // instead of the word "undefined".
  if (!path) return "";
  // The view box has to stay at 24 by 24, because the coordinates in the table are written for
  // that grid. No size or line colour is set here, so both must come from the styles of the "ic"
  // class or of the extra class. Screen readers skip the drawing, so its meaning has to stand in
  // text beside it.
  return `<svg class="ic ${cls}" viewBox="0 0 24 24" aria-hidden="true">${path}</svg>`;
}
