// A connected calendar, and the key that the user's devices share.

import { btn, cards, deskBody, deskFrame, dh, field, icon, large, phone, tint } from "../mockup.ts";
import type { Tip } from "../tips.ts";

/**
 * Positions and sizes are pixels of the scene, which Page scales as a whole.
 */
const box = (key: string, x: number, y: number, w: number, h: number, inner: string) =>
  `<div class="box" data-k="${key}" style="left:${x}px;top:${y}px;width:${w}px;height:${h}px">${inner}</div>`;

/**
 * Both variants contain the locks; an editable one just has them at opacity 0. The two events
 * share one lock key, so code that needs both locks has to go by the class ev-lock.
 */
function miniEvents(key: string, editable: boolean): string {
  const event = (title: string, time: string) =>
    `<div class="ev"${tint("blue")}><b>${title}</b><small>${time}</small>` +
    `<span class="ev-lock" data-k="${key}-lock" style="opacity:${editable ? 0 : 0.8}">${icon("lock")}</span></div>`;
  return `<div class="events" data-k="${key}">${event("Team offsite", "Mon 9:00")}${event("Lunch with Nora", "Wed 12:30")}</div>`;
}

/**
 * Starts out invisible, for the clip to fade in. The angle counts clockwise: 128 degrees leads
 * from the Google box down and to the left, towards the phone.
 */
const line = (key: string, x: number, y: number, length: number, degrees: number) =>
  `<i class="dash" data-k="${key}" style="left:${x}px;top:${y}px;width:${length}px;transform:rotate(${degrees}deg);opacity:0"></i>`;

/** No digits: on a new computer, people look for a code to type, and everybody knows what stands here. */
const CODE = "••• •••";
const GREETING = "Good morning";
const TODAY = "Friday, October 30";
/**
 * The phone has these cards from the start, and the computer shows the same ones at the end, as
 * proof that the data has arrived.
 */
const CARDS = cards({ Yoga: "6:30 PM" }, ["Renew passport", "Call Mom"]);

export const DEVICE_TIPS: Tip[] = [
  {
    group: "time",
    title: "Your calendars on every device",
    body: "Connect Google Calendar once and its events show on all your devices. To change those events from a device, connect Google there too; until then they're view-only. iPhone calendars can be shown too, turned on per workspace in Settings → Calendar.",
    size: [800, 560],
    steps: [
      "Connect Google Calendar on one device",
      "Its events reach all your devices, encrypted",
      "Elsewhere they're view-only until you connect there too",
    ],
    // Both lists of events are in the scene from the start. Opacity 0 keeps their room, so nothing
    // in the tiles moves when they appear.
    build: () =>
      line("l1", 330, 80, 160, 128) +
      line("l2", 320, 320, 150, 0) +
      box("g", 330, 30, 140, 70, '<div class="tile centre"><b>📅 Google</b></div>') +
      box(
        "ph",
        120,
        170,
        200,
        300,
        `<div class="tile" style="border-radius:24px"><b>Your phone</b>
             <p class="conn" data-k="ph-conn">Google Calendar · not connected</p>
             <div data-k="ph-ev" style="opacity:0">${miniEvents("pe", true)}</div></div>`,
      ) +
      box(
        "lt",
        470,
        200,
        250,
        240,
        `<div class="tile" style="height:200px;border-radius:12px"><b>Your laptop</b>
             <p class="conn" data-k="lt-conn">Google Calendar · not connected here</p>
             <div data-k="lt-ev" style="opacity:0">${miniEvents("le", false)}</div></div>
             <i class="laptop-foot"></i>`,
      ),
    async run(k) {
      const fadeIn = (key: string, ms: number) => k.to(key, { opacity: [0, 1] }, ms);
      // Replaces the words inside the line and leaves its key, so the clip can still find it.
      const connected = (key: string, text: string) => {
        k.need(key).innerHTML = `<span class="good">● ${text}</span>`;
      };
      k.step(0);
      await k.click("ph-conn");
      connected("ph-conn", "Google Calendar · connected");
      await fadeIn("l1", 300);
      await fadeIn("ph-ev", 400);
      await k.sleep(500);

      k.step(1);
      await fadeIn("l2", 300);
      // The packet belongs to no box, so it is added to the scene itself. It starts at 310 and
      // moves 150 to the right, ending at 460, just left of the laptop's box at 470.
      const packet = k.add(
        k.run.scene,
        `<div class="packet" style="left:310px;top:300px">${icon("lock")} 2 events</div>`,
      );
      await k.to(packet, { transform: ["none", "translateX(150px)"] }, 1000, "ease-in-out");
      packet.remove();
      await fadeIn("lt-ev", 400);
      await k.sleep(600);

      k.step(2);
      // Both at once, so that the lock and its reason, the missing connection, are seen together.
      await k.all(k.pulse("le-lock"), k.flash("lt-conn"));
      await k.sleep(600);
      await k.click("lt-conn");
      connected("lt-conn", "Google Calendar · connected here");
      // The key le leads to the list, and both locks are then found inside it by their class.
      for (const lock of k.need("le").querySelectorAll<HTMLElement>(".ev-lock"))
        lock.style.opacity = "0";
      // Starts at 0.4 and not at 0, because the events have been in view since the last step.
      await k.to("lt-ev", { opacity: [0.4, 1] }, 400);
    },
  },
  {
    group: "devices",
    title: "Signing in on a new computer",
    body: "Your data is locked with a key that only your devices hold. Sign in on a new computer and it asks one of your other devices for the key. Send it, type the code that the new computer shows, and that one unlocks.",
    size: [880, 600],
    steps: [
      "Sign in on the new computer",
      "Your phone asks: send it the key?",
      "Type the code that the new computer shows",
      "The computer unlocks with all your data",
    ],
    build: () =>
      deskFrame(
        { x: 20, y: 70, w: 620, h: 470 },
        `<div class="gate" data-k="gate"><i class="mark"></i><h1>Welcome back</h1>
             <div class="gate-words" data-k="gmsg">Sign in to your Velmora account.</div>
             <div class="gate-buttons" data-k="gbtns">
               ${btn("Continue with Google", { k: "google", kind: "pri-btn", wide: true })}
               ${btn("Continue with email", { wide: true })}</div></div>`,
      ) +
      phone({
        name: "Your phone",
        page: `${large(GREETING, { sub: TODAY })}<div class="stack">${CARDS}</div>`,
      }),
    // The clip swaps what is inside gmsg and gbtns, so gmsg can be swapped again later. The gate
    // around them stays until the last step replaces the whole body.
    async run(k) {
      k.step(0);
      await k.click("google");
      await k.fadeSwap("gbtns", "<p>Signed in as you@example.com</p>");
      await k.fadeSwap(
        "gmsg",
        `<p>On one of your other devices, press “Send the key” and type this code:</p><code>${CODE}</code>`,
      );

      k.step(1);
      // The key vb goes to k.banner, so that the tap below can find the banner.
      const banner = await k.banner(
        "p",
        '<span class="bi">🔑</span><span class="bt"><b>A computer is asking for the key</b><small>Tap to send it</small></span>',
        "vb",
      );
      await k.sleep(400);
      await k.tap("vb");
      const sheet = await k.sheet(
        "p",
        `<h2>Which code does the new computer show?</h2>
             <div class="print"><h4>Six-digit code</h4>${field("", "code")}</div>
             ${btn("Send the key", { k: "send", kind: "pri-btn", wide: true })}${btn("Cancel", { wide: true })}`,
      );
      banner.remove();

      k.step(2);
      await k.tap("code");
      // Types the constant that the computer displays, so the two codes agree.
      await k.type("code", CODE);
      await k.sleep(400);
      await k.tap("send");
      await k.closeOv(sheet);

      k.step(3);
      await k.fadeSwap(
        "gmsg",
        '<p class="good"><b>Key received.</b></p><p>Downloading your data…</p>',
      );
      await k.sleep(1000);
      // Drops the gate with everything in it. The new content is set first and then faded in, so
      // the gate itself isn't seen fading.
      const body = k.need("d-body");
      body.innerHTML = deskBody({
        main: `${dh(GREETING, `<small>${TODAY}</small>`)}<div class="two">${CARDS}</div>`,
      });
      await k.to(body, { opacity: [0, 1] }, 500);
    },
  },
];
