// The actions that a clip's script can use. They change the drawn application the way the real
// screens change. They have no timing of their own: all waiting uses the clock of the pass.

import { a, tool as toolLine, u } from "./mockup.ts";
import { Pointer } from "./pointer.ts";
import { EASE, type Run, type Spot } from "./run.ts";

export type Target = string | HTMLElement;

const WORDS_PER_SECOND = 22;
const MOVED_DOWN = "translateY(8px) scale(.98)";

export interface MenuOptions {
  header: string;
  options: { t: string; s?: string; red?: boolean; k?: string }[];
}

/**
 * Derived from the object that makeKit returns, so a verb added there reaches the run(k) of every
 * tip without a second declaration.
 */
export type Kit = ReturnType<typeof makeKit>;

export function makeKit(run: Run) {
  const pointers: Partial<Record<"finger" | "cursor", Pointer>> = {};
  // A pointer is made when a script first asks for its kind, then reused for the rest of the pass.
  const pointer = (kind: "finger" | "cursor") => (pointers[kind] ??= new Pointer(run, kind));

  // A key is looked up within the scene of this pass only. A missing one throws here, at the verb
  // that named it.
  const need = (target: Target): HTMLElement => {
    const element = typeof target === "string" ? run.$(target) : target;
    if (!element) throw new Error(`no element [data-k="${target as string}"]`);
    return element;
  };
  // Left out, ms and easing stay undefined, so the defaults of Run.to apply. Arrays go through as
  // they are and must hold elements, not keys.
  const to = (
    target: Target | Element[],
    keyframes: Keyframe[] | PropertyIndexedKeyframes,
    ms?: number,
    easing?: string,
  ) => run.to(Array.isArray(target) ? target : need(target), keyframes, ms, easing);

  const screenOf = (phone: string) => need(`${phone}-scr`);
  const textOf = (target: Target) => {
    const element = need(target);
    return element.querySelector<HTMLElement>(":scope > .txt") ?? element;
  };

  // The markup needs a single root element, as anything after the first one is dropped.
  function add(parent: Target, markup: string, isFirst = false): HTMLElement {
    const template = document.createElement("template");
    template.innerHTML = markup.trim();
    const element = template.content.firstElementChild as HTMLElement;
    if (isFirst) need(parent).prepend(element);
    else need(parent).append(element);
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

  // With only an end state given, the movement starts from however the element looks now. The
  // class comes last, or the fade would not be seen.
  async function hide(target: Target, ms = 220, end = "translateY(6px) scale(.98)"): Promise<void> {
    const element = need(target);
    await to(element, { opacity: 0, transform: end }, ms);
    element.classList.add("hid");
  }

  async function fadeSwap(target: Target, markup: string): Promise<void> {
    const element = need(target);
    await to(element, { opacity: [1, 0] }, 190);
    element.innerHTML = markup;
    await to(element, { opacity: [0, 1] }, 190);
  }

  // The measured box is in on-screen pixels, but styles count design pixels: 300 measured at a
  // scale of 1.5 become 200px. The paddings are computed styles and need no such division.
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
    // Run.to leaves the last keyframe as inline styles. Restoring the old ones frees the element
    // from the fixed height and the clipping, so it can follow its content again.
    await borrowing(element, async () => {
      const full = heightOf(element);
      element.style.overflow = "hidden";
      await to(element, [FLAT, full], ms);
    });
  }

  // Nothing is given back here, unlike in grow: the flat size stays inline. The border is named
  // only in the last keyframe, so it shrinks from its present width.
  async function collapse(target: Target): Promise<void> {
    const element = need(target);
    const full = heightOf(element);
    element.style.overflow = "hidden";
    await to(element, [full, { ...FLAT, borderTopWidth: "0px" }], 300);
    element.classList.add("hid");
  }

  // The element's own colour is read before the movement, to have something to fade back to. The
  // offset counts eased progress, so with ease-out the full colour ends sooner than 0.4 × 900 =
  // 360 ms.
  async function flash(target: Target, colour = "var(--a-orange-bg)"): Promise<void> {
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
        900,
        "ease-out",
      ),
    );
  }

  /** The element may be placed by a `transform`, so this uses `scale`. */
  async function pulse(target: Target): Promise<void> {
    const element = need(target);
    await borrowing(element, () => to(element, { scale: ["1", "1.08", "1"] }, 520, "ease-in-out"));
  }

  async function type(
    target: Target,
    text: string,
    { cps = 18, keep = false }: { cps?: number; keep?: boolean } = {},
  ): Promise<void> {
    const field = textOf(target);
    field.classList.add("typing");
    // Iterates by code point, so an emoji made of two code units isn't torn apart.
    for (const character of text) {
      field.append(character);
      field.scrollLeft = field.scrollWidth;
      // At the default 18 a second, the base is about 56 ms: a space takes 33, other characters
      // between 44 and 72.
      const rhythm = character === " " ? 0.6 : 0.8 + 0.5 * Math.random();
      await run.sleep((1000 / cps) * rhythm);
    }
    if (!keep) field.classList.remove("typing");
  }

  function clear(target: Target): void {
    const field = textOf(target);
    field.textContent = "";
    field.classList.remove("typing");
  }

  // Measures the children, lets the change happen at once, then slides each child from its old
  // place to its new one. The change must be synchronous and move the same elements: one that it
  // creates anew has no old place and simply appears.
  async function flip(container: Target, change: () => void): Promise<void> {
    const element = need(container);
    const before = new Map([...element.children].map((child) => [child, boxOf(child)]));
    change();
    const slides = [...element.children].map((child) => {
      const old = before.get(child);
      if (!old) return Promise.resolve();
      const now = boxOf(child);
      // A child that was 90 on-screen pixels lower at a scale of 1.5 starts at translate(0px,
      // 60px). Shifts under half a design pixel are skipped.
      const [dx, dy] = [(old.x - now.x) / run.scale(), (old.y - now.y) / run.scale()];
      if (Math.abs(dx) + Math.abs(dy) < 0.5) return Promise.resolve();
      return run.to(child, { transform: [`translate(${dx}px, ${dy}px)`, "none"] }, 520);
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
    // The dark layer must be the first child and the panel the second, so the markup passed in
    // needs exactly one root. closeOv relies on the same order.
    await Promise.all([
      to([cover.children[0] as Element], { opacity: [0, 1] }, scrimMs),
      to([cover.children[1] as Element], { transform: [`translateY(${from})`, "none"] }, ms),
    ]);
    return cover;
  }

  function menu(phone: string, { header, options }: MenuOptions): Promise<HTMLElement> {
    const rows = options.map(
      ({ t, s, red, k }) =>
        `<div class="choice${red ? " red" : ""}"${k ? ` data-k="${k}"` : ""}>` +
        `<b>${t}</b>${s ? `<small>${s}</small>` : ""}</div>`,
    );
    return overlay(
      phone,
      `<div class="action-menu">
        <div class="choices"><div class="menu-head">${header}</div>${rows.join("")}</div>
        <div class="choices"><div class="choice cancel"><b>Cancel</b></div></div></div>`,
      { scrimMs: 260, ms: 340, from: "110%" },
    );
  }

  function sheet(phone: string, markup: string): Promise<HTMLElement> {
    return overlay(phone, `<div class="sheet"><i class="grabber"></i>${markup}</div>`, {
      scrimMs: 280,
      ms: 420,
      from: "100%",
    });
  }

  // Takes a cover that menu or sheet resolved to. It leaves the document only once both movements
  // have ended.
  async function closeOv(cover: HTMLElement): Promise<void> {
    await Promise.all([
      to([cover.children[0] as Element], { opacity: 0 }, 220),
      to([cover.children[1] as Element], { transform: "translateY(110%)" }, 260),
    ]);
    cover.remove();
  }

  async function banner(phone: string, markup: string, k: string): Promise<HTMLElement> {
    const card = add(screenOf(phone), `<div class="banner" data-k="${k}">${markup}</div>`);
    await show(card, 380, "translateY(-30px)");
    return card;
  }

  async function say(text: string): Promise<void> {
    const message = add("d-chat", u(text));
    // Tilted by the separate rotate property, because show ends with a transform of "none", which
    // would undo a tilt set there.
    message.style.rotate = "-0.4deg";
    await show(message, 300, "translateY(10px)");
  }

  async function tool(label: string, detail: string, ms: number): Promise<void> {
    const line = add("d-chat", toolLine(label, detail, false));
    await show(line, 240, "translateY(6px)");
    await run.sleep(ms);
    line.classList.add("ok");
    await run.sleep(160);
  }

  /** Writes an answer word by word. A bold name is one word, so no tag is cut in half. */
  async function reply(markup: string): Promise<void> {
    const message = add("d-chat", a(""));
    let said = "";
    // "Add <b>milk run</b> now" gives the pieces "Add", a space, the whole bold part, a space and
    // "now". Only the three that aren't blank wait, about 45 ms each. Elements in the markup must
    // not contain others, as the first alternative allows no tag inside.
    for (const [piece] of markup.matchAll(/<(\w+)[^>]*>[^<]*<\/\1>|[^\s<]+|\s+/g)) {
      said += piece;
      message.innerHTML = said;
      if (piece.trim()) await run.sleep(1000 / WORDS_PER_SECOND);
    }
  }

  return {
    run,
    EASE,
    // A getter, so that a clip which never reads it gets no cursor.
    get cursor() {
      return pointer("cursor");
    },
    need,
    sleep: run.sleep.bind(run),
    tween: run.tween.bind(run),
    to,
    all: (...verbs: Promise<unknown>[]) => Promise.all(verbs),
    step(i: number) {
      // A script of a killed pass that still gets here stops before it can change the highlighted
      // step.
      run.check();
      run.onStep(i);
    },
    pt: run.pt.bind(run),
    tap: (spot: Spot) => pointer("finger").tap(spot),
    click: (spot: Spot) => pointer("cursor").tap(spot),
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
  // Null means there was no attribute, which is then removed again instead of left empty. The
  // whole attribute is put back, so inline styles that anything else sets during the work are
  // lost.
  const own = element.getAttribute("style");
  await work();
  if (own === null) element.removeAttribute("style");
  else element.setAttribute("style", own);
}

/**
 * In on-screen pixels, which flip divides by the scale.
 */
function boxOf(element: Element): { x: number; y: number } {
  const { left, top } = element.getBoundingClientRect();
  return { x: left, y: top };
}
