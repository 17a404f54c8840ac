// The actions that a clip's script can use. They change the drawn application the way the real
// screens change. They have no timing of their own: all waiting uses the clock of the pass.

import { a, tool as toolLine, u } from "./mockup.ts";
import { Pointer, type TapOptions } from "./pointer.ts";
import { EASE, type Run, type Spot } from "./run.ts";

export type Target = string | HTMLElement;

const MOVED_DOWN = "translateY(8px) scale(.98)";

export interface MenuOptions {
  header?: string;
  options?: { t: string; s?: string; red?: boolean; k?: string }[];
  cancel?: boolean;
}

export type Kit = ReturnType<typeof makeKit>;

export function makeKit(run: Run) {
  const pointers: Partial<Record<"finger" | "cursor", Pointer>> = {};
  const pointer = (kind: "finger" | "cursor") => (pointers[kind] ??= new Pointer(run, kind));

  const $ = (target: Target | null) => (typeof target === "string" ? run.$(target) : target);
  const need = (target: Target): HTMLElement => {
    const element = $(target);
    if (!element) throw new Error(`no element [data-k="${target as string}"]`);
    return element;
  };
  const to = (
    target: Target | Element[] | null,
    keyframes: Keyframe[] | PropertyIndexedKeyframes,
    ms?: number,
    easing?: string,
  ) => run.to(Array.isArray(target) ? target : $(target), keyframes, ms, easing);

  const screenOf = (phone: string) => need(`${phone}-scr`);
  const textOf = (target: Target) => {
    const element = need(target);
    return element.querySelector<HTMLElement>(":scope > .txt") ?? element;
  };

  function add(
    parent: Target,
    markup: string,
    place: "beforeend" | "afterbegin" | "before" | "after" = "beforeend",
  ): HTMLElement {
    const template = document.createElement("template");
    template.innerHTML = markup.trim();
    const element = template.content.firstElementChild as HTMLElement;
    const beside = need(parent);
    if (place === "beforeend") beside.append(element);
    else if (place === "afterbegin") beside.prepend(element);
    else beside[place](element);
    return element;
  }

  async function show(target: Target, ms = 280, from = MOVED_DOWN): Promise<void> {
    const element = need(target);
    element.classList.remove("hid");
    await to(
      element,
      [
        { opacity: 0, transform: from },
        { opacity: 1, transform: "none" },
      ],
      ms,
    );
  }

  async function hide(target: Target, ms = 220, end = "translateY(6px) scale(.98)"): Promise<void> {
    const element = need(target);
    await to(element, { opacity: 0, transform: end }, ms);
    element.classList.add("hid");
  }

  async function fadeSwap(target: Target, markup: string, ms = 380): Promise<void> {
    const element = need(target);
    await to(element, { opacity: [1, 0] }, ms / 2);
    element.innerHTML = markup;
    await to(element, { opacity: [0, 1] }, ms / 2);
  }

  const heightOf = (element: HTMLElement) => {
    const { paddingTop, paddingBottom } = getComputedStyle(element);
    const height = `${element.getBoundingClientRect().height / run.scale()}px`;
    return { height, minHeight: "0px", paddingTop, paddingBottom, opacity: 1 };
  };
  const FLAT = {
    height: "0px",
    minHeight: "0px",
    paddingTop: "0px",
    paddingBottom: "0px",
    opacity: 0,
  };

  async function grow(target: Target, ms = 360): Promise<void> {
    const element = need(target);
    element.classList.remove("hid");
    await borrowing(element, async () => {
      const full = heightOf(element);
      element.style.overflow = "hidden";
      await to(element, [FLAT, full], ms);
    });
  }

  async function collapse(target: Target, ms = 320, remove = true): Promise<void> {
    const element = need(target);
    const full = heightOf(element);
    element.style.overflow = "hidden";
    await to(element, [full, { ...FLAT, borderTopWidth: "0px" }], ms);
    if (remove) element.remove();
    else element.classList.add("hid");
  }

  async function flash(target: Target, colour = "var(--a-orange-bg)", ms = 900): Promise<void> {
    const element = need(target);
    const own = getComputedStyle(element).backgroundColor;
    await borrowing(element, () =>
      to(
        element,
        [
          { backgroundColor: colour },
          { backgroundColor: colour, offset: 0.4 },
          { backgroundColor: own },
        ],
        ms,
        "ease-out",
      ),
    );
  }

  /** The element may be placed by a `transform`, so this uses `scale`. */
  async function pulse(target: Target, ms = 520): Promise<void> {
    const element = need(target);
    await borrowing(element, () => to(element, { scale: ["1", "1.08", "1"] }, ms, "ease-in-out"));
  }

  async function type(
    target: Target,
    text: string,
    { cps = 18, keep = false }: { cps?: number; keep?: boolean } = {},
  ): Promise<HTMLElement> {
    const field = textOf(target);
    field.classList.add("typing");
    for (const character of text) {
      field.append(character);
      field.scrollLeft = field.scrollWidth;
      const rhythm = character === " " ? 0.6 : 0.8 + 0.5 * Math.random();
      await run.sleep((1000 / cps) * rhythm);
    }
    if (!keep) field.classList.remove("typing");
    return field;
  }

  function clear(target: Target): void {
    const field = textOf(target);
    field.textContent = "";
    field.classList.remove("typing");
  }

  async function flip(container: Target, change: () => void, ms = 420): Promise<void> {
    const element = need(container);
    const before = new Map([...element.children].map((child) => [child, boxOf(child)]));
    change();
    const slides = [...element.children].map((child) => {
      const old = before.get(child);
      if (!old) return Promise.resolve();
      const now = boxOf(child);
      const [dx, dy] = [(old.x - now.x) / run.scale(), (old.y - now.y) / run.scale()];
      if (Math.abs(dx) + Math.abs(dy) < 0.5) return Promise.resolve();
      return run.to(child, { transform: [`translate(${dx}px, ${dy}px)`, "none"] }, ms);
    });
    await Promise.all(slides);
  }

  /** Slides something up over the phone's screen, with a dark layer behind it. */
  async function overlay(
    phone: string,
    markup: string,
    { scrimMs, ms, from }: { scrimMs: number; ms: number; from: string },
  ): Promise<HTMLElement> {
    const cover = add(
      screenOf(phone),
      `<div class="overlay"><div class="scrim"></div>${markup}</div>`,
    );
    await Promise.all([
      to([cover.children[0] as Element], { opacity: [0, 1] }, scrimMs),
      to([cover.children[1] as Element], { transform: [`translateY(${from})`, "none"] }, ms),
    ]);
    return cover;
  }

  function menu(phone: string, options: MenuOptions = {}): Promise<HTMLElement> {
    const { header, options: entries = [], cancel = true } = options;
    const rows = entries.map(
      ({ t, s, red, k }) =>
        `<div class="choice${red ? " red" : ""}"${k ? ` data-k="${k}"` : ""}>` +
        `<b>${t}</b>${s ? `<small>${s}</small>` : ""}</div>`,
    );
    const head = header ? `<div class="menu-head">${header}</div>` : "";
    const end = cancel
      ? '<div class="choices"><div class="choice cancel"><b>Cancel</b></div></div>'
      : "";
    return overlay(
      phone,
      `<div class="action-menu"><div class="choices">${head}${rows.join("")}</div>${end}</div>`,
      { scrimMs: 260, ms: 340, from: "110%" },
    );
  }

  function sheet(phone: string, markup: string, { k }: { k?: string } = {}): Promise<HTMLElement> {
    const key = k ? ` data-k="${k}"` : "";
    return overlay(phone, `<div class="sheet"${key}><i class="grabber"></i>${markup}</div>`, {
      scrimMs: 280,
      ms: 420,
      from: "100%",
    });
  }

  async function closeOv(cover?: HTMLElement | null): Promise<void> {
    if (!cover) return;
    await Promise.all([
      to([cover.children[0] as Element], { opacity: 0 }, 220),
      to([cover.children[1] as Element], { transform: "translateY(110%)" }, 260),
    ]);
    cover.remove();
  }

  async function banner(
    phone: string,
    markup: string,
    { k }: { k?: string } = {},
  ): Promise<HTMLElement> {
    const key = k ? ` data-k="${k}"` : "";
    const card = add(screenOf(phone), `<div class="banner"${key}>${markup}</div>`);
    await show(card, 380, "translateY(-30px)");
    return card;
  }

  async function say(chat: Target, text: string): Promise<HTMLElement> {
    const message = add(chat, u(text));
    message.style.rotate = "-0.4deg";
    await show(message, 300, "translateY(10px)");
    return message;
  }

  async function tool(chat: Target, label: string, detail = "", ms = 900): Promise<HTMLElement> {
    const line = add(chat, toolLine(label, detail, false));
    await show(line, 240, "translateY(6px)");
    await run.sleep(ms);
    line.classList.add("ok");
    await run.sleep(160);
    return line;
  }

  /** Writes an answer word by word. A bold name is one word, so no tag is cut in half. */
  async function reply(
    chat: Target,
    markup: string,
    { wps = 22 }: { wps?: number } = {},
  ): Promise<HTMLElement> {
    const message = add(chat, a(""));
    let said = "";
    for (const [piece] of markup.matchAll(/<(\w+)[^>]*>[^<]*<\/\1>|[^\s<]+|\s+/g)) {
      said += piece;
      message.innerHTML = said;
      if (piece.trim()) await run.sleep(1000 / wps);
    }
    return message;
  }

  return {
    run,
    EASE,
    get finger() {
      return pointer("finger");
    },
    get cursor() {
      return pointer("cursor");
    },
    $,
    $$: (selector: string, root: Element = run.scene) => [
      ...root.querySelectorAll<HTMLElement>(selector),
    ],
    need,
    sleep: run.sleep.bind(run),
    tween: run.tween.bind(run),
    to,
    all: (...verbs: Promise<unknown>[]) => Promise.all(verbs),
    step(i: number) {
      run.check();
      run.onStep(i);
    },
    pt: run.pt.bind(run),
    tap: (spot: Spot, options?: TapOptions) => pointer("finger").tap(spot, options),
    click: (spot: Spot, options?: TapOptions) => pointer("cursor").tap(spot, options),
    add,
    show,
    hide,
    fadeSwap,
    grow,
    collapse,
    flash,
    pulse,
    type,
    clear,
    flip,
    menu,
    sheet,
    banner,
    closeOv,
    say,
    tool,
    reply,
  };
}

/** Runs the work, then gives the element back its own inline styles. */
async function borrowing(element: HTMLElement, work: () => Promise<void>): Promise<void> {
  const own = element.getAttribute("style");
  await work();
  if (own === null) element.removeAttribute("style");
  else element.setAttribute("style", own);
}

function boxOf(element: Element): { x: number; y: number } {
  const { left, top } = element.getBoundingClientRect();
  return { x: left, y: top };
}
