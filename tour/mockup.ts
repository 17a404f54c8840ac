// The parts from which clips draw small screens of the application. Each returns markup in design
// pixels. The texts given to it are markup too, since clips pass bold names and small icons.
// Elements that a clip moves have a key.

import { icon } from "./icons.ts";
import { chainOf, stopCss, WHEEL_LABEL, wheelLit, type Space } from "./wheel.ts";

export { icon };

/**
 * The leading space lets the result follow a tag name or another attribute directly, as in `<div
 * class="rows"${key(k)}>`. A missing or empty key gives no attribute at all.
 */
const key = (k: string | undefined) => (k ? ` data-k="${k}"` : "");
/** The key of a part, made from the key of the whole; none if the whole has none. */
const part = (k: string | undefined, name: string) => (k ? key(`${k}-${name}`) : "");

/** Gives a part its colour: the strong tone for text, and the pale one for the surface. */
export const tint = (hue: string) => ` style="--hue:var(--a-${hue});--pale:var(--a-${hue}-bg)"`;

export function esc(text: string): string {
  // The ampersand must be replaced first. In the other order "a<b" would become "a&lt;b" and then
  // "a&amp;lt;b". Quotes stay as they are, so the result suits text between tags, not attribute
  // values.
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
}

interface PhoneOptions {
  k?: string;
  name: string;
  tab?: Space;
  page: string;
  tabs?: Space[];
}

/** The phone at the right edge of a scene, with its name above it. */
export function phone({ k = "p", name, tab = "today", page, tabs }: PhoneOptions): string {
  // With the default key the screen is found as "p-scr", so two phones in one scene need different
  // values of k. The composer gets no key here, which leaves its field and button without one.
  return `<div class="phone">
    <div class="screen" data-k="${k}-scr">
      <div class="pages"><div class="page">${page}</div></div>
      ${composer("mic")}${tabbar(tab, tabs)}
      <i class="island"></i>${status()}<i class="home-bar"></i>
    </div>
  </div><div class="tag">${name}</div>`;
}

function status(): string {
  const bars = [4, 6, 8, 10].map((height) => `<i style="height:${height}px"></i>`).join("");
  return `<div class="status"><b>9:41</b><span class="signal">${bars}</span><span class="battery"></span></div>`;
}

/**
 * The key is a prefix: "d" gives the field "d-cmp" and the button "d-send". Without it neither
 * element has a key.
 */
function composer(sign: string, k?: string): string {
  return `<div class="ask">${field("Ask your assistant…", k && `${k}-cmp`)}<span class="go"${part(k, "send")}>${icon(sign)}</span></div>`;
}

function tabbar(on: Space, tabs: Space[] = ["today", "calendar", "chat", "notes"]): string {
  const chain = chainOf(tabs);
  // The position is that in the chain, not in the tabs passed in. It is -1 if the chain lacks the
  // space, and that number goes on to the style helpers, so the lit tab has to be part of the
  // chain.
  const lit = chain.indexOf(on);
  const stops = chain.map(
    (space, i) =>
      `<div class="stop" style="${stopCss(lit, chain.length, i)}">` +
      `${icon(space)}<span>${WHEEL_LABEL[space]}</span></div>`,
  );
  return `<div class="wheel">
    <i class="lit" style="left:${wheelLit(lit, chain.length)}px"></i>${stops.join("")}</div>`;
}

export function large(
  title: string,
  { sub = "", right = "" }: { sub?: string; right?: string } = {},
): string {
  // An empty subtitle leaves out the whole small element, so no blank line takes up space under
  // the title.
  return `<div class="large"><div><h2>${title}</h2>${sub && `<small>${sub}</small>`}</div>${right}</div>`;
}

export function nb(name: string, cls = ""): string {
  return `<span class="nb ${cls}">${icon(name)}</span>`;
}

export function sec(t: string, right = ""): string {
  return `<div class="sec"><span>${t}</span>${right}</div>`;
}

export function list(rows: string[], k?: string): string {
  return `<div class="rows"${key(k)}>${rows.join("")}</div>`;
}

export interface RowOptions {
  k?: string;
  t?: string;
  s?: string;
  ic?: string;
  tr?: string;
  chev?: boolean;
  /**
   * Three states: missing draws no box, false an empty box and true a ticked one.
   */
  check?: boolean;
  /**
   * The value "none" still draws the mark, with its own class; only a missing value leaves it out.
   */
  pri?: "high" | "med" | "low" | "none";
  cls?: string;
}

export function row(options: RowOptions): string {
  // The texts default to empty strings because the template would otherwise print "undefined". The
  // other options are only tested, so they may stay undefined. With k "r", a subtitle and a check
  // box, the keys are "r", "r-s" and "r-ck".
  const { k, t = "", s = "", ic = "", tr = "", chev, check, pri, cls = "" } = options;
  return `<div class="row ${cls}"${key(k)}>
    ${pri ? `<i class="pri ${pri}"></i>` : ""}
    ${check === undefined ? "" : `<i class="ck${check ? " on" : ""}"${part(k, "ck")}></i>`}
    ${ic && `<span class="lead">${ic}</span>`}
    <div class="words"><b>${t}</b>${s && `<small${part(k, "s")}>${s}</small>`}</div>
    ${tr}${chev ? '<span class="chev">›</span>' : ""}
  </div>`;
}

export function grip(k: string): string {
  return `<span class="grip"${part(k, "grip")}>${"<i></i>".repeat(6)}</span>`;
}

export function chip(t: string, on = false): string {
  return `<span class="chip${on ? " on" : ""}">${t}</span>`;
}

export function chips(items: string[]): string {
  return `<div class="chips">${items.join("")}</div>`;
}

export function seg(options: string[], on: string): string {
  // Options are compared by their text, so the chosen one must be spelled exactly as in the list;
  // otherwise none is lit.
  const parts = options.map(
    (option) => `<span class="${option === on ? "on" : ""}">${option}</span>`,
  );
  return `<div class="seg">${parts.join("")}</div>`;
}

export function pill(t: string, kind: "" | "blue" | "green" = "", k?: string): string {
  // The kind picks a colour here, while for a button it is a class name. An empty kind adds no
  // style, so the pill keeps the colours of its class.
  return `<span class="pill"${kind && tint(kind)}${key(k)}>${t}</span>`;
}

export function btn(
  t: string,
  { k, kind = "", wide = false }: { k?: string; kind?: string; wide?: boolean } = {},
): string {
  return `<span class="btn ${kind}${wide ? " wide" : ""}"${key(k)}>${t}</span>`;
}

export function field(ph: string, k?: string): string {
  // The key sits on the box, so one lookup reaches both the empty text span and the placeholder.
  return `<div class="field"${key(k)}><span class="txt"></span><span class="ph">${ph}</span></div>`;
}

function slab(title: string, hue: string, items: string[]): string {
  return `<div class="slab"${tint(hue)}><h3>${title}</h3>${items.join("")}</div>`;
}

/** What the first screen shows of the calendar, with the time of each event, and of the to-dos. */
export function cards(events: Record<string, string>, todos: string[]): string {
  // Titles are object keys, so two events can't share one. Lines keep the order in which the
  // events were written, except that titles that are whole numbers would come first.
  const lines = Object.entries(events).map(
    ([title, time]) => `<div class="event-line"><b>${title}</b><span>${time}</span></div>`,
  );
  const open = todos.map((todo) => `<div class="todo-line"><i></i>${todo}</div>`);
  return slab("Calendar", "blue", lines) + slab("To-dos", "coral", open);
}

const DESK_NAV = [
  ["home", "🏠", "Home"],
  ["chat", "💬", "Chat"],
  ["notes", "📝", "Notes"],
  ["todos", "✅", "To-dos"],
  ["lists", "🗒️", "Lists"],
  ["calendar", "📅", "Calendar"],
  ["timers", "⏱️", "Timers"],
  ["account", "👤", "Account"],
  ["settings", "⚙️", "Settings"],
] as const;

interface DeskOptions {
  x?: number;
  y?: number;
  w?: number;
  h?: number;
  ws?: string;
  nav?: (typeof DESK_NAV)[number][0];
  main?: string;
  /** The chat with the assistant; no column for it when missing. */
  chat?: string;
  side?: string;
}

export function desk(options: DeskOptions): string {
  // Both functions get the same options, but the frame reads only position and size, and the body
  // only the contents.
  return deskFrame(options, deskBody(options));
}

/** An empty window: the frame and title bar around any content. */
export function deskFrame(options: DeskOptions, body: string): string {
  const { x = 20, y = 20, w = 760, h = 500 } = options;
  return `<div class="desk" style="left:${x}px;top:${y}px;width:${w}px;height:${h}px">
    <div class="title-bar"><i></i><i></i><i></i><span>Velmora</span></div>
    <div class="desk-body" data-k="d-body">${body}</div>
  </div>`;
}

export function deskBody(options: DeskOptions): string {
  // The chat has no default on purpose of the check below: an empty string still draws the column,
  // ready to be filled, and only undefined drops it. The result is exactly what the frame puts
  // inside "d-body", so it can also replace the contents of that element. The keys are fixed, so
  // two such windows in one scene would share them.
  const { ws = "🏠 Personal", nav = "home", main = "", chat, side = "" } = options;
  const items = DESK_NAV.map(
    ([id, emoji, label]) =>
      `<div class="nav${id === nav ? " on" : ""}" data-k="d-nav-${id}"><span>${emoji}</span>${label}</div>`,
  );
  return `<div class="side">
      <div class="ws" data-k="d-ws"><span data-k="d-wsname">${ws}</span><i>▾</i></div>
      ${items.join("")}${side}
    </div>
    <div class="main" data-k="d-main">${main}</div>
    ${chat === undefined ? "" : rail(chat)}`;
}

function rail(chat: string): string {
  return `<div class="rail">
    <div class="rail-head"><b>💬 Assistant</b><span>⇥</span></div>
    <div class="talk" data-k="d-chat">${chat}</div>
    ${composer("send", "d")}
  </div>`;
}

export function dh(title: string, right = ""): string {
  return `<div class="dh"><h2>${title}</h2>${right}</div>`;
}

export function u(t: string): string {
  return `<div class="user">${t}</div>`;
}

export function a(t: string): string {
  return `<div class="answer">${t}</div>`;
}

export function tool(t: string, s = "", ok = true): string {
  return `<div class="tool${ok ? " ok" : ""}"><i></i><span>${t}</span>${s && `<small>${s}</small>`}</div>`;
}
