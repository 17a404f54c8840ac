// One story around a workspace called "Family": switching to it, making it, inviting
// somebody, and who can read what is in it.

import type { Point } from "../run.ts";
import type { Tip } from "../tips.ts";
import type { Kit } from "../verbs.ts";
import {
  btn,
  cards,
  desk,
  dh,
  field,
  icon,
  large,
  list,
  phone,
  pill,
  row,
  sec,
} from "../mockup.ts";

const CHILD = "Mila";
const INVITEE = "Jonas";
const SECOND_MEMBER = "Ruth";
const OWN_ADDRESS = "you@example.com";
const INVITEE_ADDRESS = "jonas@example.com";

const GREETING = dh("Good morning", "<small>Friday, October 30</small>");

/**
 * Takes what cards takes and puts the greeting above, so the workspaces differ in their cards
 * alone. GREETING also stands by itself over the new, empty workspace.
 */
const home = (...today: Parameters<typeof cards>) =>
  `${GREETING}<div class="two">${cards(...today)}</div>`;

const PERSONAL = home({ Yoga: "Today 6:30 PM", Dentist: "Tue 10:00 AM" }, [
  "Renew passport",
  "Return library books",
  "Call Mom",
]);
/**
 * These three to-dos come back as rows when the clip of the first tip opens To-dos, so both places
 * must be changed together.
 */
const FAMILY = home({ "Pizza night": "Today 6:00 PM", [`${CHILD} · soccer`]: "Sat 9:00 AM" }, [
  `Soccer cleats for ${CHILD}`,
  "Pay the water bill",
  "Book the vet",
]);

const SHARED = "<small>👥</small>";

/**
 * Starts hidden; openMenu places and shows it. Marks that don't apply leave no gap: an active
 * family gets “✓ 👥”, an inactive one “👥”, and an inactive personal nothing.
 */
function wsMenu({ family = true, active = "personal" } = {}): string {
  const item = (suffix: string, label: string, mark = "") => {
    const isActive = suffix === active;
    const end = [isActive && "✓", mark].filter(Boolean).join(" ");
    return `<div class="item${isActive ? " hl" : ""}" data-k="wm-${suffix}"><div>${label}</div><span>${end}</span></div>`;
  };
  return `<div class="drop hid" data-k="wm">
    ${item("personal", "🏠 Personal")}${item("work", "💼 Work", "🔒")}
    ${family ? item("family", "👪 Family", "👥") : ""}
    <hr />${item("new", "+ New workspace")}${item("members", "👥 Members…")}</div>`;
}

/** Opens the menu right under the switcher, wherever the window is. */
async function openMenu(k: Kit): Promise<void> {
  // Reads the place of the switcher when the clip runs, because invite gives the window a place of
  // its own. The menu is placed while it is still hidden, so it doesn't jump.
  const { x, y } = k.pt("d-ws", 0, 1);
  Object.assign(k.need("wm").style, { left: `${x}px`, top: `${y + 6}px` });
  await k.click("d-ws");
  await k.show("wm", 200, "translateY(-6px)");
  await k.sleep(300);
}

/**
 * wsMenu marks the active workspace, so from has to name the entry marked at the time, or two stay
 * marked.
 */
function highlight(k: Kit, from: string, to: string): void {
  k.need(`wm-${from}`).classList.remove("hl");
  k.need(`wm-${to}`).classList.add("hl");
}

/**
 * Covers the window below its top 28 pixels. For y 70 and h 470 it starts at 98 and is 442 high,
 * so it ends at 540, level with the window. The numbers must be those given to desk.
 */
function deskMembers({ x, y, w, h }: Record<"x" | "y" | "w" | "h", number>): string {
  return `<div class="cover hid" data-k="mm" style="left:${x}px;top:${y + 28}px;width:${w}px;height:${h - 28}px;border-radius:0 0 11px 11px">
    <div class="dialog" style="width:310px"><h2>👪 Family</h2>
      <p>Shared: everyone here sees and edits everything in this workspace.</p>
      ${list([row({ t: OWN_ADDRESS, tr: pill("Owner", "green") })], "mm-list")}
      <div class="line">${field("Add someone by email", "mm-email")}${btn("Invite", { k: "mm-go", kind: "pri-btn" })}</div>
      <div class="note hid" data-k="mm-note"></div>
      <div class="foot">${btn("Make private", { kind: "red-btn" })}${btn("Done")}</div>
    </div></div>`;
}

const what: Tip = {
  group: "workspaces",
  title: "One app, separate workspaces",
  body: "A workspace is its own set of notes, to-dos, lists, calendar and timers. Keep home and work apart, or share one with your family.",
  size: [800, 540],
  steps: [
    "Click the workspace name at the top of the sidebar",
    "Pick another workspace",
    "The whole app switches to it",
  ],
  build: () => desk({ main: PERSONAL }) + wsMenu(),
  async run(k) {
    k.step(0);
    await openMenu(k);

    k.step(1);
    highlight(k, "personal", "family");
    await k.sleep(250);
    await k.click("wm-family");
    await k.hide("wm", 160, "translateY(-4px)");

    k.step(2);
    // The scene is plain markup with no application behind it, so name, page and sidebar marks are
    // each changed by hand.
    k.need("d-wsname").textContent = "👪 Family";
    await k.fadeSwap("d-main", FAMILY);
    await k.sleep(500);
    await k.click("d-nav-todos");
    k.need("d-nav-home").classList.remove("on");
    k.need("d-nav-todos").classList.add("on");
    const todos = list([
      row({ check: false, pri: "high", t: `Soccer cleats for ${CHILD}`, s: "#kids · Today" }),
      row({ check: false, pri: "med", t: "Pay the water bill", s: "#house · Mon" }),
      row({ check: false, pri: "none", t: "Book the vet", s: "#pets" }),
    ]);
    await k.fadeSwap("d-main", dh("To-dos", "<small>👪 Family</small>") + todos);
  },
};

/**
 * The first is chosen when the scene is built. The clip picks number 3, the family, so a change of
 * order here must be followed there.
 */
const ICONS = ["📁", "🏠", "💼", "👪", "✈️", "🎨", "🎒"];

const create: Tip = {
  group: "workspaces",
  title: "Start a shared workspace",
  body: "New workspaces are shared by default, ready for the people you add. Turn Share with others off to keep one to yourself. You can switch a workspace between shared and private later.",
  size: [800, 540],
  steps: [
    "Open the workspace menu and choose New workspace",
    "Name it and pick an icon",
    "Leave Share with others on, or turn it off for a private one",
    "Create & switch",
  ],
  build: () => `${desk({ main: PERSONAL })}${wsMenu({ family: false })}
    <div class="cover whole hid" data-k="cm"><div class="dialog" style="width:350px">
      <h2>New workspace</h2>
      <label>Name</label>${field("e.g. Work", "cm-name")}
      <label>Icon</label><div class="emojis">${ICONS.map(
        (emoji, i) => `<span class="${i ? "" : "on"}" data-k="cm-e${i}">${emoji}</span>`,
      ).join("")}</div>
      <div class="tick" data-k="cm-share"><i class="on"></i>Share with others — everyone you add sees and edits everything here</div>
      <div class="tick"><i></i>Password-protect (encrypt this workspace at rest)</div>
      <div class="foot">${btn("Cancel")}${btn("Create &amp; switch", { k: "cm-go", kind: "pri-btn" })}</div>
    </div></div>`,
  async run(k) {
    k.step(0);
    await openMenu(k);
    k.need("wm-new").classList.add("hl");
    await k.click("wm-new");
    await k.hide("wm", 140);
    await k.show("cm", 260, "scale(.97)");

    k.step(1);
    await k.click("cm-name");
    await k.type("cm-name", "Family");
    await k.click("cm-e3");
    ICONS.forEach((_, i) => k.need(`cm-e${i}`).classList.toggle("on", i === 3));
    await k.sleep(250);

    k.step(2);
    // The tick isn't touched, so the workspace is created as shared, and its name gets the SHARED
    // sign below.
    await k.pulse("cm-share");
    await k.sleep(500);

    k.step(3);
    await k.click("cm-go");
    await k.hide("cm", 220, "scale(.98)");
    k.need("d-wsname").innerHTML = `👪 Family ${SHARED}`;
    await k.fadeSwap(
      "d-main",
      `${GREETING}<p class="empty" style="margin-top:60px">A fresh workspace. Add notes, to-dos and events — or invite people from 👥 Members…</p>`,
    );
  },
};

/**
 * The phone before the invite. The section s-inv is there but hidden, and s-list and s-count hold
 * one workspace until the last step of the clip adds the second.
 */
const inviteePage = () =>
  large("Workspaces") +
  sec("Your invite address") +
  list([
    row({
      ic: "✉️",
      t: INVITEE_ADDRESS,
      s: "People can invite you at this address — tap to copy or send it.",
      tr: pill("Share", "blue"),
      cls: "wrap",
    }),
  ]) +
  `<div class="hid" data-k="s-inv">${sec("Invites")}${list([
    row({
      k: "s-inv-row",
      ic: "👪",
      t: "Family",
      s: `Shared by ${OWN_ADDRESS}`,
      tr: pill("Invite", "blue", "s-inv-pill"),
    }),
  ])}</div>` +
  sec("Workspaces", pill("1", "", "s-count")) +
  list(
    [row({ ic: "🏠", t: "Personal", s: "Not password-protected", tr: pill("Open", "green") })],
    "s-list",
  ) +
  '<div style="height:10px"></div>' +
  list([
    row({
      t: "New workspace",
      s: "A separate set of notes, to-dos and account on this phone.",
      cls: "tint wrap",
    }),
  ]) +
  '<p class="foot-note">Each workspace holds one account’s data. Signing in as someone else opens their own workspace instead of mixing the two.</p>';

const invite: Tip = {
  group: "workspaces",
  title: "Invite someone into a workspace",
  body: "On the computer, Members… in the workspace menu lists who's in and takes an email to invite. They accept on their own device, and your computer lets them in.",
  size: [880, 600],
  steps: [
    "Workspace menu → 👥 Members…",
    "Type their email and click Invite",
    "They tap the invite and choose Join",
    "Your computer lets them in: it's shared",
  ],
  build() {
    const place = { x: 20, y: 70, w: 620, h: 470 };
    return (
      desk({ ...place, ws: `👪 Family ${SHARED}`, main: FAMILY }) +
      wsMenu({ active: "family" }) +
      deskMembers(place) +
      phone({ k: "s", name: `${INVITEE}'s phone`, tab: "workspaces", page: inviteePage() })
    );
  },
  async run(k) {
    k.step(0);
    await openMenu(k);
    highlight(k, "family", "members");
    await k.click("wm-members");
    await k.hide("wm", 140);
    await k.show("mm", 260, "scale(.97)");

    k.step(1);
    await k.click("mm-email");
    await k.type("mm-email", INVITEE_ADDRESS);
    await k.click("mm-go");
    k.clear("mm-email");
    k.need("mm-note").textContent = `Invited ${INVITEE_ADDRESS}. They join once they accept.`;
    await k.grow("mm-note");
    await k.grow("s-inv", 420);
    await k.flash("s-inv-row", "var(--a-blue-bg)");

    k.step(2);
    await k.tap("s-inv-row");
    const sheet = await k.menu("s", {
      header: "Join “Family”?",
      options: [
        { t: "Join", s: "You'll see and edit everything in it.", k: "s-join" },
        { t: "Decline", red: true },
      ],
    });
    await k.sleep(500);
    await k.tap("s-join");
    await k.closeOv(sheet);
    // The tap on Join isn't the end. The invite row is changed in place and the workspace isn't
    // added yet, because the owner's computer has to let the person in first.
    k.need("s-inv-row-s").textContent = "Accepted · waiting for the owner to let you in";
    const joining = k.need("s-inv-pill");
    joining.textContent = "Joining";
    joining.removeAttribute("style");
    await k.flash("s-inv-row");

    k.step(3);
    // First the member appears in the owner's list; then the invite on the phone folds up, and
    // Family joins the workspaces there.
    const member = k.add("mm-list", row({ t: INVITEE_ADDRESS, tr: pill("Member") }));
    await k.grow(member);
    await k.flash(member, "var(--a-green-bg)");
    await k.collapse("s-inv");
    const joined = k.add(
      "s-list",
      row({ ic: "👪", t: "Family", s: "Shared with you · Not password-protected", chev: true }),
    );
    k.need("s-count").textContent = "2";
    await k.grow(joined);
    await k.flash(joined, "var(--a-green-bg)");
  },
};

/**
 * Points in a scene of 800 by 560. The server is at its centre, and the two members are 130 above
 * and below that height. Lines, devices and packets take their places from these points, so they
 * move along when one is changed.
 */
const USER = { x: 150, y: 280 };
const SERVER = { x: 400, y: 280 };
const FIRST = { x: 650, y: 150 };
const SECOND = { x: 650, y: 410 };
/**
 * One face for a locked packet, whatever it holds, so two different contents look the same on
 * their way.
 */
const LOCKED = `${icon("lock")} 9f2#kQ…x7`;

/**
 * From SERVER to FIRST is 250 across and 130 up: a length of about 282 and an angle of about -0.48
 * rad, negative because y grows downwards. This fits a line that turns about its left end.
 */
function dashedLine(from: Point, to: Point, key?: string): string {
  const length = Math.hypot(to.x - from.x, to.y - from.y);
  const angle = Math.atan2(to.y - from.y, to.x - from.x);
  return `<i class="dash"${key ? ` data-k="${key}"` : ""} style="left:${from.x}px;top:${from.y}px;width:${length}px;transform:rotate(${angle}rad)"></i>`;
}

function deviceNode(k: string, device: "phone" | "laptop", at: Point, label: string): string {
  // Distances from the point to the left and top edges, then width and height. Left is half the
  // width, so the device is centred sideways; top is more than half the height, 56 of 84 for the
  // phone, so it sits a little high, with the label under it.
  const [left, top, width, height] = device === "phone" ? [32, 56, 64, 84] : [46, 40, 92, 64];
  return `<div class="node" style="left:${at.x - left}px;top:${at.y - top}px;width:${width}px">
    <div class="device" style="height:${height}px">${icon(device, "big")}<span class="badge" data-k="${k}">${icon("key")}</span></div>
    <b>${label}</b></div>`;
}

const privacy: Tip = {
  group: "workspaces",
  title: "Who can see a shared workspace",
  body: "Everything in a workspace is encrypted on your devices before it goes anywhere. Members' devices hold the key; Velmora's server only passes locked data along. Remove someone and the key changes. They keep a private copy of what was there up to then, and nothing after.",
  size: [800, 560],
  steps: [
    "Your device locks each change before it leaves",
    "The server only ever passes locked data along",
    "Members' devices hold the key and unlock it",
    "Remove someone: the key changes, and they keep a copy of everything up to now",
  ],
  // The elements cap and copy are in place but invisible until the clip shows them. Of the three
  // lines, the one to SECOND has a key, since the last step dims it.
  build:
    () => `${dashedLine(SERVER, FIRST)}${dashedLine(SERVER, SECOND, "line-2")}${dashedLine(USER, SERVER)}
    ${deviceNode("key-0", "phone", USER, "You")}
    ${deviceNode("key-1", "phone", FIRST, INVITEE)}
    ${deviceNode("key-2", "laptop", SECOND, SECOND_MEMBER)}
    <div class="node" style="left:${SERVER.x - 60}px;top:${SERVER.y - 46}px;width:120px">
      <div class="device server" style="height:78px">${icon("cloud", "huge")}</div><b>Velmora server</b></div>
    <p class="caption" data-k="cap" style="left:${SERVER.x - 90}px;top:${SERVER.y + 62}px;width:180px;opacity:0">Sees only locked data. It has no key.</p>
    <div class="packet purple hid" data-k="copy" style="left:${SECOND.x - 95}px;top:${SECOND.y - 62}px">📁 Family (private copy) · up to now</div>
    <p class="caption heading" style="left:250px;top:24px;width:300px">👪 Family workspace</p>`,
  async run(k) {
    /** Places the packet so that its centre is at the point. */
    const packet = (face: string, at: Point) => {
      const element = k.add(k.run.scene, `<div class="packet">${face}</div>`);
      // The element has to be in the scene already, or its width would be 0. offsetWidth leaves
      // scaling out, so the result is in pixels of the scene: at SERVER, a packet 120 wide gets
      // left 340.
      const place = (to: Point) => {
        element.style.left = `${to.x - element.offsetWidth / 2}px`;
        element.style.top = `${to.y - element.offsetHeight / 2}px`;
      };
      // The present centre, shared by turn and fly. A flight keeps it up to date, so the next one
      // starts where the last one ended.
      let now = at;
      place(at);
      return {
        element,
        turn(next: string) {
          element.innerHTML = next;
          // The new face may be wider or narrower, so the packet is centred again on the same
          // point.
          place(now);
        },
        async fly(to: Point, ms = 900) {
          // Holds the start, because now changes during the flight. Halfway from (150, 194) to
          // (400, 280), the packet is at (275, 237).
          const from = now;
          await k.tween(
            ms,
            (eased) => {
              now = {
                x: from.x + (to.x - from.x) * eased,
                y: from.y + (to.y - from.y) * eased,
              };
              place(now);
            },
            k.EASE.inout,
          );
        },
      };
    };
    // Keeps the packet clear of the device below it: 86 above USER is y 194. The laptop's top edge
    // is 40 above its point and the phone's 56, so 74 is enough for the laptop.
    const above = ({ x, y }: Point, by = 86) => ({ x, y: y - by });
    const fadeIn = (target: string | HTMLElement, ms = 300) =>
      k.to(target, { opacity: [0, 1] }, ms);

    k.step(0);
    const pizza = "🍕 Pizza night · Fri 6 PM";
    const one = packet(pizza, above(USER));
    await fadeIn(one.element);
    await k.sleep(700);
    // The key pulses before the face turns, so the locking is seen at the device, before the
    // packet leaves.
    await k.pulse("key-0");
    one.turn(LOCKED);
    await k.pulse(one.element);
    await k.sleep(400);

    k.step(1);
    await one.fly(SERVER);
    await fadeIn("cap");
    await k.sleep(900);

    k.step(2);
    // Starts exactly where the first one has stopped, so the two look like one until they part.
    const two = packet(LOCKED, SERVER);
    await k.all(one.fly(above(FIRST)), two.fly(above(SECOND, 74)));
    await k.all(k.pulse("key-1"), k.pulse("key-2"));
    one.turn(pizza);
    two.turn(pizza);
    await k.all(k.pulse(one.element), k.pulse(two.element));
    await k.sleep(1100);
    await k.to([one.element, two.element, k.need("cap")], { opacity: 0 }, 300);

    k.step(3);
    await k.to(
      "key-2",
      { transform: "translateY(26px) rotate(40deg)", opacity: 0 },
      600,
      "ease-in",
    );
    await k.to("line-2", { opacity: 0.15 }, 300);
    await k.show("copy", 360);
    // key-2 isn't among them: the person removed has lost theirs, and the two who stay get the
    // changed key.
    const kept = [k.need("key-0"), k.need("key-1")];
    for (const badge of kept) badge.classList.add("renewed");
    await k.to(
      kept,
      [
        { transform: "rotate(0) scale(1)" },
        { transform: "rotate(180deg) scale(1.25)" },
        { transform: "rotate(360deg) scale(1)" },
      ],
      800,
    );
    await k.sleep(400);
    const milk = "🛒 Add oat milk";
    // A change after the removal. It flies on to FIRST alone, while the line to SECOND stays
    // dimmed.
    const three = packet(milk, above(USER));
    await fadeIn(three.element, 260);
    three.turn(LOCKED);
    await three.fly(SERVER, 800);
    await three.fly(above(FIRST), 800);
    three.turn(milk);
    await k.pulse(three.element);
  },
};

export const WORKSPACE_TIPS = [what, create, invite, privacy];
