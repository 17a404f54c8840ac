// The user's order of tags decides which section comes first, on every device.

import {
  desk,
  dh,
  grip,
  large,
  list,
  nb,
  phone,
  row,
  sec,
  seg,
  chip,
  chips,
  type RowOptions,
} from "../mockup.ts";
import type { Tip } from "../tips.ts";
import type { Kit } from "../verbs.ts";

const HUES: Record<string, [phone: string, desk: string]> = {
  work: ["green", "purple"],
  home: ["blue", "red"],
  car: ["purple", "green"],
};

const tagVar = (tag: string, onDesk: boolean) => `var(--a-${HUES[tag]?.[onDesk ? 1 : 0]})`;

function tagPill(
  tag: string,
  options: { count?: number; k?: string; small?: boolean; onDesk?: boolean } = {},
): string {
  const { count, k, small = false, onDesk = false } = options;
  // Compares with undefined and doesn't test for truth, so a count of 0 would still be written.
  const words = count === undefined ? `#${tag}` : `#${tag} ${count}`;
  return `<span class="tag-pill${small ? " small" : ""}" style="--hue:${tagVar(tag, onDesk)}"${k ? ` data-k="${k}"` : ""}>${words}</span>`;
}

function todoRow(options: RowOptions, onDesk: boolean): string {
  // Turns “#work · Today” into a pill followed by “ · Today”. A row without small text gets no s
  // at all, and check: false comes first below so that a row can override it.
  const s = options.s?.replace(/#([\w-]+)/g, (_, tag: string) =>
    tagPill(tag, { small: true, onDesk }),
  );
  return row({ check: false, ...options, ...(s && { s }) });
}

/**
 * The order here is the order before the drag, in the sidebar and in the sections of both apps.
 * dragTag relies on home coming right after work.
 */
const TODOS: Record<string, RowOptions[]> = {
  work: [
    { t: "Send Q3 deck", pri: "high", s: "#work · Today" },
    { t: "Expense report", pri: "none", s: "#work · Fri" },
  ],
  home: [
    { t: "Call the plumber", pri: "high", s: "#home · Today" },
    { t: "Fix the gate latch", pri: "med", s: "#home · Tomorrow" },
  ],
  car: [{ t: "Get the oil changed", pri: "low", s: "#car" }],
};

/**
 * Both apps stand in one scene, so their keys must differ: the prefix d gives dsecs and ds-work,
 * no prefix gives secs and s-work.
 */
function orderSecs(prefix = "", onDesk = false): string {
  const sections = Object.entries(TODOS).map(([tag, todos]) => {
    const k = `${prefix}s-${tag}`;
    const rows = todos.map((todo) => todoRow(todo, onDesk));
    return `<div data-k="${k}">${sec(`#${tag}`)}${list(rows, `${k}-list`)}</div>`;
  });
  return `<div data-k="${prefix}secs">${sections.join("")}</div>`;
}

const MODES = ["List", "Board", "Dashboard"];

function todosHead(counts: Record<string, number>): string {
  const tags = Object.entries(counts).map(([tag, count]) =>
    tagPill(tag, { count, k: `tc-${tag}` }),
  );
  return (
    large("To-dos", {
      right: `<span>${nb("undo", "dim")}${nb("plus")}</span>`,
    }) +
    seg(MODES, "List") +
    chips([chip("All"), chip("Open", true), chip("Done")]) +
    `<div class="chips" data-k="tagbar">${tags.join("")}${chip("✎ Edit tags")}</div>`
  );
}

function tagEntry(tag: string): string {
  return `<div class="nav tag-entry" data-k="dt-${tag}">${grip(`dt-${tag}`)}<i class="tag-dot" style="background:${tagVar(tag, true)}"></i>#${tag}</div>`;
}

export const TAG_ORDER: Tip = {
  group: "todos",
  title: "Choose which tag comes first",
  body: "On the computer, the tags in the To-dos sidebar are listed in your order: drag one to move it. Your phone follows a moment later, and Ctrl+Z (⌘Z on a Mac) puts it back.",
  size: [880, 600],
  steps: [
    "Open To-dos on the computer",
    "Drag a tag in the sidebar",
    "Both apps sort by the new order",
  ],
  build: () =>
    desk({
      x: 20,
      y: 70,
      w: 620,
      h: 470,
      nav: "todos",
      side: `<div class="side-tags" data-k="dtags"><hr /><h4>Tags</h4>${Object.keys(TODOS).map(tagEntry).join("")}</div>`,
      main: dh("To-dos", `<div class="modes">${seg(MODES, "List")}</div>`) + orderSecs("d", true),
    }) +
    phone({
      name: "Your phone",
      tab: "todos",
      tabs: ["today", "calendar", "chat", "todos"],
      page: todosHead({ work: 2, home: 2, car: 1 }) + orderSecs(),
    }),
  run: dragTag,
};

async function dragTag(k: Kit): Promise<void> {
  k.step(0);
  await k.sleep(600);

  k.step(1);
  const [home, work] = [k.need("dt-home"), k.need("dt-work")];
  // The rectangle is measured on the screen, after scaling, while the moves below are in pixels of
  // the scene. At a scale of 0.5, 16 measured pixels are 32.
  const height = home.getBoundingClientRect().height / k.run.scale();
  const { cursor } = k;
  await cursor.show("dt-home-grip");
  await cursor.press();
  home.style.zIndex = "2";
  await k.to(home, { boxShadow: "var(--a-lift)", backgroundColor: "var(--a-card)" }, 140);

  const start = { x: cursor.x ?? 0, y: cursor.y ?? 0 };
  let hasMadeRoom = false;
  // y shrinks on the way up, so travelled grows from 0 to height. The entry follows the cursor at
  // each call, and work moves down once, when more than half is travelled: past 16 for a height of
  // 32.
  await cursor.move({ x: start.x, y: start.y - height }, 700, (_x, y) => {
    const travelled = start.y - y;
    home.style.transform = `translateY(${-travelled}px)`;
    if (hasMadeRoom || travelled <= height / 2) return;
    hasMadeRoom = true;
    void k.to(work, { transform: ["none", `translateY(${height}px)`] }, 160);
  });
  await cursor.release();
  await k.sleep(200);
  // Transforms and animations go and the real order changes with no await between, so nothing
  // jumps. If they stayed, both entries would be shifted a second time from their new places.
  for (const entry of [home, work]) {
    entry.getAnimations().forEach((animation) => animation.cancel());
    entry.removeAttribute("style");
  }
  work.before(home);

  k.step(2);
  // Returns a function, because k.flip is given the move to make. With ds- it puts ds-home before
  // ds-work.
  const homeFirst = (prefix: string) => () =>
    k.need(`${prefix}work`).before(k.need(`${prefix}home`));
  await k.flip("dsecs", homeFirst("ds-"));
  await k.sleep(650);
  // The phone follows later, its sections and its tag bar together.
  await k.all(k.flip("secs", homeFirst("s-")), k.flip("tagbar", homeFirst("tc-")));
  await k.flash("s-home-list");
  await cursor.hide();
}
