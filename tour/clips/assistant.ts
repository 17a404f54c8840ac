// What the assistant does with the user's own documents, told as one story: a recipe
// becomes a note, the note a shopping list, and a week of dinners one request.

import { a, desk, dh, list, row, tint, tool, u } from "../mockup.ts";
import type { Tip } from "../tips.ts";
import type { Kit } from "../verbs.ts";

/**
 * Also opens the chat of the second tip, which goes on from where the first one ends.
 */
const RECIPE_ASK = "Find an easy weeknight chicken tikka masala recipe and save it as a note";
const SHOP_ASK = "Make a shopping list from it. I already have rice, garlic and onions.";
const WEEK_ASK =
  "Plan easy dinners for Monday, Wednesday and Friday. Put them on my calendar at 6:30 and make one shopping list.";

/**
 * The counts must match INGREDIENTS and STEPS: 9 lines and 5 lines. The text is markup, and it
 * serves both as the live reply and as history in priorChat.
 */
const RECIPE_SAVED =
  "Saved <b>Chicken Tikka Masala</b> to Notes: 9 ingredients and 5 steps, about 40 minutes.";

const INGREDIENTS = [
  "1½ lb chicken thighs, in pieces",
  "¾ cup plain yogurt",
  "2 tbsp garam masala",
  "1 onion, chopped",
  "3 garlic cloves",
  "1 thumb of fresh ginger, grated",
  "14 oz can crushed tomatoes",
  "½ cup heavy cream",
  "Rice and cilantro, to serve",
];

const STEPS = [
  "Coat the chicken in the yogurt and half the garam masala.",
  "Brown it in a hot pan, then set it aside.",
  "Soften onion, garlic and ginger with the rest of the spice.",
  "Add the tomatoes and simmer for 10 minutes.",
  "Stir in cream and chicken and cook for 10 more.",
];

/**
 * The lines go in as markup, unescaped, so a < or & in them would have to be written as an entity.
 */
const items = (lines: string[]) => lines.map((line) => `<li>${line}</li>`).join("");

/**
 * The key rscroll sits on the whole page, so the clip can slide heading, ingredients and steps up
 * together.
 */
const recipeNote = `<div class="note-page" data-k="rscroll"><h1>Chicken Tikka Masala</h1>
  <p class="meta">Serves 4 · 40 min · source linked below</p>
  <h2>Ingredients</h2><ul>${items(INGREDIENTS)}</ul><h2>Steps</h2><ol>${items(STEPS)}</ol></div>`;

/**
 * The 9 ingredients without onion, garlic and rice. Rice shares its line with cilantro, so
 * cilantro stays and 7 entries are left, the number that the clip's texts repeat. Their keys run
 * from si0 to si6.
 */
const SHOP = [
  ["Chicken thighs", "1½ lb"],
  ["Plain yogurt", "¾ cup"],
  ["Garam masala", ""],
  ["Fresh ginger", ""],
  ["Crushed tomatoes", "14 oz can"],
  ["Heavy cream", "½ cup"],
  ["Cilantro", ""],
].map(([t, s], i) => row({ k: `si${i}`, check: false, t, s }));

/**
 * Each scene is built from nothing, so the second tip has to bring the first tip's conversation
 * along as finished markup.
 */
const priorChat =
  u(RECIPE_ASK) +
  tool("Searched the web", "weeknight chicken tikka masala") +
  tool("Created a note", "Chicken Tikka Masala") +
  a(RECIPE_SAVED);

/** Types the user's words and sends them to the chat. */
async function ask(k: Kit, text: string, cps = 32): Promise<void> {
  await k.click("d-cmp");
  await k.type("d-cmp", text, { cps, keep: true });
  await k.click("d-send");
  // Empties the field before the message joins the chat, so that the words don't stand in both.
  k.clear("d-cmp");
  await k.say(text);
}

/** Entries, and beside them room for the one that is picked. */
const picker = (title: string, width: number, rows: string[], hint: string) =>
  `<div class="columns"><div style="width:${width}px">${dh(title)}${list(rows, "list")}</div>
    <div class="detail" data-k="detail"><p class="empty">${hint}</p></div></div>`;

/** Adds an entry at the top and picks it. */
async function pickNew(k: Kit, markup: string, detail: string): Promise<void> {
  // Needs the keys list and detail, so it works on a scene made with picker. The detail is swapped
  // last and takes the place of the hint.
  const added = k.add("list", markup, true);
  added.classList.add("selected");
  await k.grow(added);
  await k.fadeSwap("detail", detail);
}

const ev = (title: string, time: string, hue = "blue") =>
  `<div class="ev"${tint(hue)}><b>${title}</b><small>${time}</small></div>`;

/**
 * The position is the day: entry 0 becomes day-0, and DINNERS points to it by that number. Friday
 * is an empty string, so its column starts with no event.
 */
const WEEK = [
  ["Mon", ev("Standup", "9:30")],
  ["Tue", ev("Dentist", "10:00")],
  ["Wed", ev("Standup", "9:30")],
  ["Thu", ev("Yoga", "6:30")],
  ["Fri", ""],
];

/**
 * 0, 2 and 4 are Monday, Wednesday and Friday in WEEK, the days that WEEK_ASK names.
 */
const DINNERS: [day: number, title: string][] = [
  [0, "🍋 Lemon pasta"],
  [2, "🌮 Sheet-pan fajitas"],
  [4, "🐟 Miso salmon"],
];

export const ASSISTANT_TIPS: Tip[] = [
  {
    group: "assistant",
    title: "Find a recipe, keep it as a note",
    body: "Ask in the assistant column. It searches the web, reads a recipe, and the note shows up in Notes, ready to cook from.",
    size: [800, 540],
    steps: [
      "Ask for a recipe, and ask it to save it",
      "It searches the web and reads a recipe",
      "It writes a note with ingredients and steps",
      "The note is in Notes, already open",
    ],
    build: () =>
      desk({
        nav: "notes",
        chat: "",
        main: picker(
          "Notes",
          128,
          [
            row({ t: "Weekend", s: "Yesterday" }),
            row({ t: "Ideas", s: "Oct 21" }),
            row({ t: "Book club", s: "Oct 18" }),
          ],
          "Pick a note, or start a new one.",
        ),
      }),
    // The number given to k.step is an index into steps above; each part of the clip sets it
    // before its first action.
    async run(k) {
      k.step(0);
      await ask(k, RECIPE_ASK);

      k.step(1);
      await k.tool("Searched the web", "weeknight chicken tikka masala", 1100);
      await k.tool("Read a recipe page", "serves 4 · 40 min", 1000);

      k.step(2);
      await k.tool("Created a note", "Chicken Tikka Masala", 700);
      await k.reply(RECIPE_SAVED);

      k.step(3);
      await pickNew(k, row({ t: "Chicken Tikka Masala", s: "Just now" }), recipeNote);
      await k.sleep(800);
      // Moves the note up after a short rest, to bring its lower part into view.
      await k.to("rscroll", { transform: "translateY(-120px)" }, 2000, "ease-in-out");
    },
  },
  {
    group: "assistant",
    title: "Turn a recipe into a shopping list",
    body: "Follow up in the same chat. Say what you already have, and it builds a list of only what you need, ready to check off at the store.",
    size: [800, 540],
    steps: [
      "Ask for a list from the recipe, minus what you have",
      "It reads the note and builds the list",
      "The list is in Lists, ready to check off",
    ],
    build: () =>
      desk({
        nav: "lists",
        chat: priorChat,
        main: picker(
          "Lists",
          140,
          [
            row({ ic: "🛒", t: "Groceries", s: "6 items" }),
            row({ ic: "🎒", t: "Packing — Tahoe", s: "12 items" }),
          ],
          "Pick a list.",
        ),
      }),
    async run(k) {
      k.step(0);
      await ask(k, SHOP_ASK);

      k.step(1);
      await k.tool("Read a note", "Chicken Tikka Masala", 700);
      await k.tool("Created a list", "Tikka masala shopping", 800);
      await k.tool("Added 7 items", "", 700);
      await k.reply(
        "Made <b>Tikka masala shopping</b> with 7 items. I left out the rice, garlic and onions.",
      );

      k.step(2);
      await pickNew(
        k,
        row({ ic: "🍛", t: "Tikka masala shopping", s: "7 items" }),
        dh("Tikka masala shopping", "<small>7 items</small>") + list(SHOP),
      );
      // Two of the seven are enough to show how checking off looks. The boxes exist from pickNew
      // on, so this must come after it. Box and row each get a class of their own.
      for (const item of ["si0", "si1"]) {
        await k.click(`${item}-ck`);
        k.need(`${item}-ck`).classList.add("on");
        k.need(item).classList.add("done-t");
      }
    },
  },
  {
    group: "assistant",
    title: "Plan the week in one ask",
    body: "Bigger asks work too. The assistant breaks one request into steps: it can look things up, add calendar events, write notes and build a single combined list.",
    size: [800, 540],
    steps: [
      "Ask for the whole plan at once",
      "It works through each part",
      "Events, recipes and one list, all in place",
    ],
    // The heading is the position plus 2, so Mon is 2 and Fri is 6, as in “Nov 2 – 6”.
    build: () =>
      desk({
        nav: "calendar",
        chat: "",
        main: `${dh("Calendar", "<small>Nov 2 – 6</small>")}<div class="week">${WEEK.map(
          ([day, events], i) => `<div data-k="day-${i}"><h4>${day} ${i + 2}</h4>${events}</div>`,
        ).join("")}</div>`,
      }),
    async run(k) {
      k.step(0);
      await ask(k, WEEK_ASK, 34);
      k.step(1);
      await k.tool("Searched the web", "3 searches", 1200);
      await k.tool("Created 3 notes", "recipes", 700);
      // Kept as a promise, so that the events drop in while this line is still at work. They start
      // at about 0, 260 and 520 and take 300, so the last is done at about 820, before the 900
      // given here.
      const adding = k.tool("Added 3 events", "6:30 PM", 900);
      for (const [i, [day, title]] of DINNERS.entries()) {
        if (i > 0) await k.sleep(260);
        // Not awaited: the next event may start while this one still grows.
        void k.grow(k.add(`day-${day}`, ev(title, "6:30 PM", "orange")), 300);
      }
      // The line about the list must not appear before this one has finished.
      await adding;
      await k.tool("Created a list", "Dinners this week · 16 items", 800);
      k.step(2);
      await k.reply(
        "Planned 3 dinners at 6:30. The recipes are in Notes, and everything to buy is in <b>Dinners this week</b>.",
      );
      await k.sleep(800);
    },
  },
];
