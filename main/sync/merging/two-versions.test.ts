// What two people make of one document before they hear of each other, and what it must say
// afterwards: on every device, whoever was first.

import { describe, expect, test } from "vitest";
import type { DocumentPatch, DocumentInput } from "../../../shared/documents.ts";
import { LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";

/**
 * One conflict and the results that count as right for it. The test creates the document on device
 * a, lets everyone hear of it, then applies the first edit on a and the second on b before either
 * syncs again. If two results are fair, such as two orders of the added lines, both stand in the
 * list of results, and the devices may settle on either as long as they agree.
 */
interface Case {
  name: string;
  /**
   * Both edits start from this state, so it is the common base against which the merge tells what
   * each side changed.
   */
  before: DocumentInput;
  /** Null deletes it. */
  edits: [DocumentPatch | null, DocumentPatch | null];
  /** The document must match one of these. Other fields are as they were before. */
  after: DocumentPatch[];
}

/**
 * Each character of the first argument belongs to the name at the same position, and x ticks it. A
 * string shorter than the list leaves the rest unticked, so " x" with Milk, Eggs and Bread ticks
 * Eggs alone and "" ticks nothing. Each line ends with a newline, so that results can be put
 * together without a separator.
 */
const boxes = (ticked: string, ...names: string[]) =>
  names.map((name, at) => `- [${ticked[at] === "x" ? "x" : " "}] ${name}\n`).join("");
/**
 * The numbers come from the position. So moving one item also rewrites the numbers of those it
 * passes: if the first of three goes to the end, all three lines differ from before, though only
 * one was moved. The merge has to see through that.
 */
const numbered = (...names: string[]) => names.map((name, at) => `${at + 1}. ${name}\n`).join("");
/**
 * Puts an empty line between the paragraphs and a single newline at the end: two lines a and b
 * become a, an empty line, then b. A single argument gives a plain line without an empty one.
 */
const days = (...lines: string[]) => lines.map((line) => `${line}\n`).join("\n");
/**
 * The rows come without their last newline, which is added here. That is why two rows joined by a
 * newline, as either makes them, still give a well-formed table.
 */
const table = (rows: string) => `| What | How many |\n| --- | --- |\n${rows}\n`;
/**
 * Builds the data of a list. A leading "x " marks an item as done and is cut from its text: "x
 * Milk" becomes the text Milk with done set, while "Milk" stays open. Without arguments the result
 * is an empty list of items, not a missing one.
 */
const items = (...texts: string[]) => ({
  items: texts.map((text) => ({ text: text.replace(/^x /, ""), done: text.startsWith("x ") })),
});
/**
 * The title is the same before and after in the cases that use this, so they are about the body
 * alone.
 */
const note = (body: string): DocumentInput => ({ type: "note", title: "Ours", body });
/**
 * Called without items, it still has an empty items array. So two devices that each add a first
 * item are merged as lists, item by item, and not as a field that both have set anew.
 */
const list = (...texts: string[]): DocumentInput => ({
  ...{ type: "list", title: "Shop", data: items(...texts) },
});
/**
 * Fields given here win over the default title, which the case about two changed titles needs.
 */
const todo = (fields: DocumentPatch): DocumentInput => ({ type: "todo", title: "Pack", ...fields });
/**
 * Both orders of two pieces that are to be kept. The default separator is the one that joins two
 * titles: Children and School may become "Children / School" or "School / Children". For bodies
 * the cases pass a newline, a space or nothing, depending on whether the pieces end up as lines,
 * as words of one line or already bring their own separator.
 */
const either = (one: string, other: string, between = " / ") => [
  one + between + other,
  other + between + one,
];

/**
 * Shared by many cases and by a test further down, so it must not be sorted or reversed in place.
 */
const shop = ["Milk", "Eggs", "Bread"];
/**
 * The priority stays the same in both edits that build on this. It shows that a merge keeps the
 * fields nobody touched.
 */
const open = { status: "open", priority: "high" };
/**
 * The day is put behind a zero, so it must be a single digit: 1 gives 2026-01-01. Two such edits
 * agree on the status and differ only in completedAt, where either date may win but not a mixture
 * or a list of both.
 */
const done = (day: number) => ({ ...open, status: "done", completedAt: `2026-01-0${day}` });
/**
 * Start and end move together in the edit that uses the next constant. The expected result takes
 * both times from the one who moved the event and the location from the other, so fields of data
 * are merged one by one.
 */
const swim = { start: "2026-01-05T10:00", end: "2026-01-05T11:00" };
const moved = { start: "2026-01-06T10:00", end: "2026-01-06T11:00" };

/**
 * In each pair the first edit is made by a, the second by b. A case with one result says that
 * nothing is left to choose: if a ticks the first and third box and b the second and third, all
 * three must be ticked. Two new wordings of the same thing are mostly kept side by side, since
 * dropping one would lose what somebody wrote. The fields of a result replace those of the
 * document as a whole, so data must be written out completely and tags in alphabetical order.
 */
const cases: Case[] = [
  {
    name: "both tick the same box",
    before: note(boxes("", ...shop)),
    edits: [{ body: boxes(" x", ...shop) }, { body: boxes(" x", ...shop) }],
    after: [{ body: boxes(" x", ...shop) }],
  },
  {
    name: "both tick two boxes, one of them the same",
    before: note(boxes("", ...shop)),
    edits: [{ body: boxes("x x", ...shop) }, { body: boxes(" xx", ...shop) }],
    after: [{ body: boxes("xxx", ...shop) }],
  },
  {
    name: "both add the same box, each at another place",
    before: note(boxes("", ...shop)),
    edits: [{ body: boxes("", "Tea", ...shop) }, { body: boxes("", ...shop, "Tea") }],
    after: [{ body: boxes("", "Tea", ...shop) }, { body: boxes("", ...shop, "Tea") }],
  },
  {
    name: "one adds an item that the other's begins with",
    before: note("- Milk\n"),
    edits: [{ body: "- Milk\n- Buttermilk\n" }, { body: "- Milk\n- Butter\n" }],
    after: either("- Butter\n", "- Buttermilk\n", "").map((both) => ({ body: `- Milk\n${both}` })),
  },
  {
    name: "both add a line to code that has it already",
    before: note("a() {\n}\n\nb() {\n}\n\nc() {\n  return x;\n}\n"),
    edits: [
      { body: "a() {\n  return x;\n}\n\nb() {\n}\n\nc() {\n  return x;\n}\n" },
      { body: "a() {\n}\n\nb() {\n  return x;\n}\n\nc() {\n  return x;\n}\n" },
    ],
    after: [{ body: "a() {\n  return x;\n}\n\nb() {\n  return x;\n}\n\nc() {\n  return x;\n}\n" }],
  },
  {
    name: "each ticks a box that others are called like",
    before: note(`Monday\n${boxes("", "Gym", "Read")}\nTuesday\n${boxes("", "Gym", "Read")}`),
    edits: [
      { body: `Monday\n${boxes("x", "Gym", "Read")}\nTuesday\n${boxes("", "Gym", "Read")}` },
      { body: `Monday\n${boxes("", "Gym", "Read")}\nTuesday\n${boxes("x", "Gym", "Read")}` },
    ],
    after: [
      { body: `Monday\n${boxes("x", "Gym", "Read")}\nTuesday\n${boxes("x", "Gym", "Read")}` },
    ],
  },
  {
    name: "one moves a paragraph, the other writes in it",
    before: note(days("Monday soup", "Tuesday rice", "Wednesday fish")),
    edits: [
      { body: days("Tuesday rice", "Wednesday fish", "Monday soup") },
      { body: days("Monday soup with bread", "Tuesday rice", "Wednesday fish") },
    ],
    after: [{ body: days("Tuesday rice", "Wednesday fish", "Monday soup with bread") }],
  },
  {
    name: "one moves a numbered item, the other writes a number in it",
    before: note(numbered("Ramipril in the morning", "Aspirin", "Zinc")),
    edits: [
      { body: numbered("Aspirin", "Zinc", "Ramipril in the morning") },
      { body: numbered("Ramipril 5 mg in the morning", "Aspirin", "Zinc") },
    ],
    after: [{ body: numbered("Aspirin", "Zinc", "Ramipril 5 mg in the morning") }],
  },
  {
    name: "both move an item of a numbered list, each to another place",
    before: note(numbered("Bakery", "Market", "Pharmacy", "Library")),
    edits: [
      { body: numbered("Market", "Bakery", "Pharmacy", "Library") },
      { body: numbered("Market", "Pharmacy", "Library", "Bakery") },
    ],
    after: [
      { body: numbered("Market", "Bakery", "Pharmacy", "Library") },
      { body: numbered("Market", "Pharmacy", "Library", "Bakery") },
    ],
  },
  {
    name: "both set another time",
    before: note("We meet at 10:00\n"),
    edits: [{ body: "We meet at 10:30\n" }, { body: "We meet at 11:00\n" }],
    after: either("We meet at 10:30", "We meet at 11:00", "\n").map((body) => ({
      body: `${body}\n`,
    })),
  },
  {
    name: "each goes on with one of two like letters",
    before: note("We need s and s\n"),
    edits: [{ body: "We need sugar and s\n" }, { body: "We need s and salt\n" }],
    after: [{ body: "We need sugar and salt\n" }],
  },
  {
    name: "both fill the empty row of a table",
    before: note(table("|  |  |")),
    edits: [{ body: table("| Milk | 2 |") }, { body: table("| Eggs | 6 |") }],
    after: either("| Milk | 2 |", "| Eggs | 6 |", "\n").map((rows) => ({ body: table(rows) })),
  },
  {
    name: "both add to one cell of a table",
    before: note(table("| Milk | 2 |")),
    edits: [{ body: table("| Milk oat | 2 |") }, { body: table("| Milk soy | 2 |") }],
    after: either("oat", "soy", " ").map((added) => ({ body: table(`| Milk ${added} | 2 |`) })),
  },
  {
    name: "both write in a table that the editor keeps in shape",
    before: note("| Who | What |\n| --- | ---- |\n| Ann | cake |\n| Ben | tea  |\n"),
    edits: [
      { body: "| Who | What    |\n| --- | ------- |\n| Ann | cake    |\n| Ben | tea ice |\n" },
      { body: "| Who | What     |\n| --- | -------- |\n| Ann | cake pie |\n| Ben | tea      |\n" },
    ],
    after: ["----", "-------", "--------"].map((line) => ({
      body: `| Who | ${"What".padEnd(line.length)} |\n| --- | ${line} |\n| Ann | cake pie |\n| Ben | tea ice |\n`,
    })),
  },
  {
    name: "both add a column to a table",
    before: note("| A |\n| --- |\n| 1 |\n"),
    edits: [
      { body: "| A | B |\n| --- | --- |\n| 1 | 2 |\n" },
      { body: "| A | C |\n| --- | --- |\n| 1 | 3 |\n" },
    ],
    after: [
      { body: "| A | B | C |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n" },
      { body: "| A | C | B |\n| --- | --- | --- |\n| 1 | 3 | 2 |\n" },
    ],
  },
  {
    name: "one removes a column of a table, the other writes in it",
    before: note("| A | B | C |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\n"),
    edits: [
      { body: "| A | C |\n| --- | --- |\n| 1 | 3 |\n| 4 | 6 |\n" },
      { body: "| A | B | C |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 | 55 | 6 |\n" },
    ],
    after: ["", "| 4 | 6 |\n"].map((row) => ({
      body: `| A | C |\n| --- | --- |\n| 1 | 3 |\n| 4 | 55 | 6 |\n${row}`,
    })),
  },
  {
    name: "one puts a column into a table, the other adds a row and changes one",
    before: note("| A | C |\n| --- | --- |\n| 1 | 3 |\n| 4 | |\n"),
    edits: [
      { body: "| A | B | C |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 | 5 | |\n" },
      { body: "| A | C |\n| --- | --- |\n| 1 | 3 |\n| 4 | 6 |\n| 7 | 9 |\n" },
    ],
    after: [
      { body: "| A | B | C |\n| --- | --- | --- |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\n| 7 | | 9 |\n" },
    ],
  },
  {
    name: "both put a column into one place of a table, and fill some of its cells",
    before: note("| A | D |\n| --- | --- |\n| 1 | 4 |\n| 5 | 8 |\n"),
    edits: [
      { body: "| A | B | D |\n| --- | --- | --- |\n| 1 | 2 | 4 |\n| 5 | | 8 |\n" },
      { body: "| A | C | D |\n| --- | --- | --- |\n| 1 | 3 | 4 |\n| 5 | | 8 |\n" },
    ],
    after: [
      { body: "| A | B | C | D |\n| --- | --- | --- | --- |\n| 1 | 2 | 3 | 4 |\n| 5 | | | 8 |\n" },
      { body: "| A | C | B | D |\n| --- | --- | --- | --- |\n| 1 | 3 | 2 | 4 |\n| 5 | | | 8 |\n" },
    ],
  },
  {
    name: "both name a column that was blank, as each had put it in",
    before: note("| A | | D |\n| --- | --- | --- |\n| 1 | | 4 |\n"),
    edits: [
      { body: "| A | B | D |\n| --- | --- | --- |\n| 1 | | 4 |\n" },
      { body: "| A | C | D |\n| --- | --- | --- |\n| 1 | | 4 |\n" },
    ],
    after: ["B | C", "C | B"].map((names) => ({
      body: `| A | ${names} | D |\n| --- | --- | --- | --- |\n| 1 | | | 4 |\n`,
    })),
  },
  {
    name: "both add one thing to a list, and go on with the line below",
    before: note("- Milk\n\nBack on Sunday.\n"),
    edits: [
      { body: "- Milk\n- Soap\n- Towels\n\nBack on Sunday. Keys to Eva.\n" },
      { body: "- Milk\n- Towels\n- Honey\n\nBack on Sunday. Taxi at nine.\n" },
    ],
    after: either("Keys to Eva.", "Taxi at nine.", " ").flatMap((words) =>
      ["Soap\n- Towels\n- Honey", "Towels\n- Honey\n- Soap", "Honey\n- Soap\n- Towels"].map(
        (items) => ({
          body: `- Milk\n- ${items}\n\nBack on Sunday. ${words}\n`,
        }),
      ),
    ),
  },
  {
    name: "one moves an item and ticks it, the other goes on with it",
    before: note("- [ ] Milk\n- [ ] Eggs\n- [ ] Bread\n- [ ] Salt\n"),
    edits: [
      { body: "- [ ] Eggs\n- [ ] Bread\n- [ ] Salt\n- [x] Milk\n" },
      { body: "- [ ] Milk with oats\n- [ ] Eggs\n- [ ] Bread\n- [ ] Salt\n" },
    ],
    after: [{ body: "- [ ] Eggs\n- [ ] Bread\n- [ ] Salt\n- [x] Milk with oats\n" }],
  },
  {
    name: "one sets a word in bold, the other deletes it",
    before: note("Ben brings bread today\n"),
    edits: [{ body: "Ben brings **bread** today\n" }, { body: "Ben brings today\n" }],
    after: [{ body: "Ben brings today\n" }],
  },
  {
    name: "one deletes words, the other writes among them",
    before: note("Ben brings the fresh bread today\n"),
    edits: [{ body: "Ben brings today\n" }, { body: "Ben brings the very fresh bread today\n" }],
    after: [{ body: "Ben brings the very fresh bread today\n" }],
  },
  {
    name: "one joins two paragraphs, the other goes on with the first",
    before: note(days("Monday soup", "Tuesday rice")),
    edits: [
      { body: days("Monday soupTuesday rice") },
      { body: days("Monday soup and bread", "Tuesday rice") },
    ],
    after: [{ body: days("Monday soup and breadTuesday rice") }],
  },
  {
    name: "both set overlapping words in bold",
    before: note("one two three four\n"),
    edits: [{ body: "one **two three** four\n" }, { body: "one two **three four**\n" }],
    after: [{ body: "one **two three four**\n" }],
  },
  {
    name: "both change an address, each another half of it",
    before: note("Ask ann@home.example now\n"),
    edits: [{ body: "Ask ben@home.example now\n" }, { body: "Ask ann@work.example now\n" }],
    after: either("Ask ben@home.example now", "Ask ann@work.example now", "\n").map((body) => ({
      body: `${body}\n`,
    })),
  },
  {
    name: "both change a link to a note, each another word of it",
    before: note("See [[Summer trip]]\n"),
    edits: [{ body: "See [[Winter trip]]\n" }, { body: "See [[Summer plan]]\n" }],
    after: either("See [[Winter trip]]", "See [[Summer plan]]", "\n").map((body) => ({
      body: `${body}\n`,
    })),
  },
  {
    name: "both make a line a heading, of another level",
    before: note("Trip\n"),
    edits: [{ body: "# Trip\n" }, { body: "## Trip\n" }],
    after: [{ body: "# Trip\n" }, { body: "## Trip\n" }],
  },
  {
    name: "both untick a box",
    before: note(boxes("x", "Milk")),
    edits: [{ body: boxes("", "Milk") }, { body: boxes("", "Milk") }],
    after: [{ body: boxes("", "Milk") }],
  },
  {
    name: "both word one line anew",
    before: note("We meet at the stattion at 5\n"),
    edits: [{ body: "We meet at the station at 6\n" }, { body: "We meet at the station at 7\n" }],
    after: either("We meet at the station at 6", "We meet at the station at 7", "\n").map(
      (body) => ({ body: `${body}\n` }),
    ),
  },
  {
    name: "both give a note the same name",
    before: { type: "note", title: "Untitled note" },
    edits: [{ title: "Holiday in Greece" }, { title: "Holiday in Greece" }],
    after: [{ title: "Holiday in Greece" }],
  },
  {
    name: "both give a note a name",
    before: { type: "note", title: "Untitled note" },
    edits: [{ title: "Holiday in Greece" }, { title: "Greek summer" }],
    after: either("Holiday in Greece", "Greek summer").map((title) => ({ title })),
  },
  {
    name: "both rename a folder",
    before: { type: "folder", title: "Kids" },
    edits: [{ title: "Children" }, { title: "School" }],
    after: either("Children", "School").map((title) => ({ title })),
  },
  {
    name: "both write in several paragraphs",
    before: note(
      days("Monday soup", "Tuesday rice", "Wednesday fish", "Thursday pasta", "Friday pizza"),
    ),
    edits: [
      {
        body: days(
          ...["Monday tomato soup", "Tuesday rice", "Wednesday fish", "Thursday pasta"],
          "Friday cheese pizza",
        ),
      },
      {
        body: days(
          ...["Monday soup with bread", "Tuesday rice", "Wednesday grilled fish"],
          ...["Thursday pasta", "Friday pizza at home"],
        ),
      },
    ],
    after: [
      {
        body: days(
          ...["Monday tomato soup with bread", "Tuesday rice", "Wednesday grilled fish"],
          ...["Thursday pasta", "Friday cheese pizza at home"],
        ),
      },
    ],
  },
  {
    name: "both add to a numbered list",
    before: note(numbered("Bakery", "Market", "Pharmacy", "Library")),
    edits: [
      { body: numbered("Bakery", "Bank", "Market", "Pharmacy", "Library") },
      { body: numbered("Bakery", "Market", "Pharmacy", "Florist", "Library") },
    ],
    after: [{ body: numbered("Bakery", "Bank", "Market", "Pharmacy", "Florist", "Library") }],
  },
  {
    name: "both give a note a name, one with more words",
    before: { type: "note", title: "Untitled note" },
    edits: [{ title: "Holiday" }, { title: "Holiday in Greece" }],
    after: [{ title: "Holiday in Greece" }],
  },
  {
    name: "one adds to a title, the other words a part of it anew",
    before: todo({ title: "Call dentist" }),
    edits: [{ title: "Call dentist Monday" }, { title: "Call Dr Lee" }],
    after: [{ title: "Call Dr Lee Monday" }],
  },
  {
    name: "both add to one line",
    before: todo({ body: "Passport" }),
    edits: [{ body: "Passport, socks" }, { body: "Passport, tickets" }],
    after: either(", socks", ", tickets", "").map((added) => ({ body: `Passport${added}` })),
  },
  {
    name: "both add a tag",
    before: todo({ tags: ["home"] }),
    edits: [{ tags: ["home", "trip"] }, { tags: ["home", "kids"] }],
    after: [{ tags: ["home", "kids", "trip"] }],
  },
  {
    name: "one removes a tag, the other adds one",
    before: todo({ tags: ["home", "old"] }),
    edits: [{ tags: ["home"] }, { tags: ["home", "old", "kids"] }],
    after: [{ tags: ["home", "kids"] }],
  },
  {
    name: "both do a to-do",
    before: todo({ data: open }),
    edits: [{ data: done(1) }, { data: done(2) }],
    after: [{ data: done(1) }, { data: done(2) }],
  },
  {
    name: "both add the same item",
    before: list(),
    edits: [{ data: items("Milk") }, { data: items("Milk") }],
    after: [{ data: items("Milk") }],
  },
  {
    name: "both add the same item, one of them with a capital",
    before: list("Tea"),
    edits: [{ data: items("Tea", "Milk") }, { data: items("Tea", "milk", "Eggs") }],
    after: ["Milk", "milk"].map((milk) => ({ data: items("Tea", milk, "Eggs") })),
  },
  {
    name: "one deletes several lines, the other writes in one of them",
    before: note(boxes("", "Milk", "Eggs", "Tea", "Jam")),
    edits: [
      { body: boxes("", "Milk", "Jam") },
      { body: boxes("", "Milk", "Eggs", "Green tea", "Jam") },
    ],
    after: [{ body: boxes("", "Milk", "Green tea", "Jam") }],
  },
  {
    name: "one deletes several paragraphs, the other writes in one of them",
    before: note(days("Monday soup", "Tuesday rice", "Wednesday fish", "Thursday pasta")),
    edits: [
      { body: days("Monday soup", "Thursday pasta") },
      { body: days("Monday soup", "Tuesday fried rice", "Wednesday fish", "Thursday pasta") },
    ],
    after: [{ body: days("Monday soup", "Tuesday fried rice", "Thursday pasta") }],
  },
  {
    name: "one moves a paragraph, the other adds one beside it",
    before: note(days("Monday soup", "Tuesday rice", "Wednesday fish")),
    edits: [
      { body: days("Wednesday fish", "Monday soup", "Tuesday rice") },
      { body: days("Monday soup", "Tuesday rice", "Bread for both", "Wednesday fish") },
    ],
    after: [{ body: days("Wednesday fish", "Monday soup", "Tuesday rice", "Bread for both") }],
  },
  {
    name: "one makes a line a heading, the other sets its words in bold",
    before: note("Trip\n"),
    edits: [{ body: "# Trip\n" }, { body: "**Trip**\n" }],
    after: [{ body: "# **Trip**\n" }],
  },
  {
    name: "both add an item",
    before: list(),
    edits: [{ data: items("Milk") }, { data: items("Eggs") }],
    after: [{ data: items("Milk", "Eggs") }, { data: items("Eggs", "Milk") }],
  },
  {
    name: "one ticks an item, the other adds one",
    before: list("Milk", "Eggs"),
    edits: [{ data: items("x Milk", "Eggs") }, { data: items("Milk", "Eggs", "Bread") }],
    after: [{ data: items("x Milk", "Eggs", "Bread") }],
  },
  {
    name: "both word an item anew",
    before: list("Milk", "Eggs"),
    edits: [{ data: items("Milk 2l", "Eggs") }, { data: items("Milk 3l", "Eggs") }],
    after: [
      { data: items("Milk 2l", "Milk 3l", "Eggs") },
      { data: items("Milk 3l", "Milk 2l", "Eggs") },
    ],
  },
  {
    name: "both drag the same item to the top",
    before: list("Milk", "Eggs", "Bread", "Salt"),
    edits: [
      { data: items("Bread", "Milk", "Eggs", "Salt") },
      { data: items("Bread", "Milk", "Eggs", "Salt") },
    ],
    after: [{ data: items("Bread", "Milk", "Eggs", "Salt") }],
  },
  {
    name: "both clear what is ticked, and one adds an item",
    before: list("x Milk", "Eggs"),
    edits: [{ data: items("Eggs") }, { data: items("Eggs", "Tea") }],
    after: [{ data: items("Eggs", "Tea") }],
  },
  {
    name: "one deletes a note, the other writes in it",
    before: note(boxes("", ...shop)),
    edits: [null, { body: boxes("", ...shop, "Cheese for Anna") }],
    after: [{ body: boxes("", ...shop, "Cheese for Anna") }],
  },
  {
    name: "one moves an event, the other says more of it",
    before: { type: "event", title: "Swim", data: swim },
    edits: [{ data: moved }, { title: "Swimming", data: { ...swim, location: "Pool" } }],
    after: [{ title: "Swimming", data: { ...moved, location: "Pool" } }],
  },
];

/**
 * Syncs the devices in turn, round after round, until a whole round adds nothing to the server.
 * One round isn't enough: a device early in the list has not heard what a later one sent, and a
 * merge can itself be something new to send. The engines must have been started before.
 */
async function rest(devices: TestDevice[]): Promise<void> {
  // The number is read from the first device's server alone, so the list must not be empty and its
  // devices must share one server.
  const { server } = devices[0]!;
  for (let round = 0, latest = -1; latest !== server.latest; round++) {
    // Two devices that answer each other's merges with new ones would go on forever. The check
    // lets rounds 0 to 7 pass and makes the next one fail with this message, rather than with a
    // timeout.
    expect(round, "the devices keep answering each other").toBeLessThan(8);
    // Noted before anyone syncs, so that whatever is sent during this round makes the condition
    // fail to hold and brings another round.
    latest = server.latest;
    // One after the other, not at once: the order of the list is the order in which changes reach
    // the server, and the tests rely on that.
    for (const { engine } of devices) await engine!.syncNow();
  }
}

/** Orders of arrival for two who edit, and perhaps a third who only reads. */
const orders = ["ab", "ba", "abc", "bac", "cab", "bca"];

// Runs each case once for each order of arrival, with a fresh server and fresh devices, so no run
// sees documents of another.
describe.each(cases)("$name", ({ before, edits, after }) => {
  test.each(orders)("arriving in the order %s", async (order) => {
    const server = new LogServer();
    // The letters become devices in the order in which they will sync. In "bca" the reader c has
    // its turn between the two writers, in "cab" before both.
    const devices = [...order].map((name) => new TestDevice(name, server));
    for (const device of devices) device.start();
    // Found by name, not by position, because in "bac" the first device is b. The first edit of a
    // case thus belongs to a in every order.
    const [a, b] = ["a", "b"].map((name) => devices.find((device) => device.name === name)!);
    const { id } = a!.store.create(before);
    // Gives b the document before it edits. Without this the two edits would have no common base,
    // and b would have nothing to change.
    await rest(devices);
    // Nothing syncs between the two edits, so neither writer knows of the other's. That is the
    // conflict which the next rest has to settle.
    for (const [at, { store }] of [a!, b!].entries()) {
      const edit = edits[at];
      if (edit) store.update(id, edit);
      else store.delete(id);
    }
    await rest(devices);

    // What a user would see of the document. If it is gone, all four fields are undefined, which
    // matches no expected result, so a wrong deletion fails too.
    const contentIn = ({ store }: TestDevice) => {
      const { title, body, data, tags } = store.get(id) ?? {};
      // The order of tags carries no meaning here, so it is evened out. The sorting is done on a
      // copy, and the expected tags are not sorted, which is why cases list them in order.
      return { title, body, data, tags: tags?.toSorted() };
    };
    // Later spreads win: defaults for what a case doesn't mention, then the state before, then the
    // fields of the result. A folder that was only renamed is thus expected to have an empty body,
    // no data and no tags.
    const expected = after.map((fields) => ({
      body: "",
      data: {},
      tags: [],
      ...before,
      ...fields,
    }));
    const content = contentIn(a!);
    // The expected entries also carry the type, which the content leaves out. So the content only
    // has to be contained in one of them.
    expect(expected).toContainEqual(expect.objectContaining(content));
    // Matching some allowed result isn't enough for the others: they must have the very one that a
    // has.
    for (const device of devices) expect(contentIn(device)).toEqual(content);

    // By now b has seen everything, so its deletion must hold everywhere. If a merge had left
    // behind a version that some device still took for news, the document would come back here.
    b!.store.delete(id);
    await rest(devices);
    expect(devices.map(({ store }) => store.get(id))).toEqual(devices.map(() => undefined));
    // Covers the whole run, from the first sync to the deletion: no device may have reported
    // anything.
    expect(devices.flatMap(({ reports }) => reports)).toEqual([]);
    for (const { engine } of devices) engine!.close();
  });
});

// Sets two ways of coming back against each other. First b restores the note knowing that it was
// deleted, which a is not told. Then b writes in it without knowing, and a, who deleted it, is
// told once.
test("who deleted a note is told when somebody's new words bring it back, and only then", async () => {
  const server = new LogServer();
  const returned: string[] = [];
  const [a, b] = ["a", "b"].map(
    (name) => new TestDevice(name, server, { onReturn: (title) => returned.push(name + title) }),
  ) as [TestDevice, TestDevice];
  for (const device of [a, b]) device.start();
  const { id } = a.store.create({ type: "note", title: "Trip", body: "Day one" });
  await rest([a, b]);
  // Has to be read before the deletion, as the store gives nothing for a deleted note. It is the
  // whole document with its id, so creating it again brings back the same note and not a second
  // one.
  const before = b.store.get(id)!;
  a.store.delete(id);
  // Lets the deletion reach b first. Otherwise the next step would not be a restoration but an
  // edit made at the same time.
  await rest([a, b]);
  b.store.create(before);
  await rest([a, b]);
  expect(a.store.get(id)).toMatchObject({ body: "Day one" });
  expect(returned).toEqual([]);

  a.store.delete(id);
  // Made before b hears of the deletion. The words "and" and "two" are not in the version that a
  // deleted, so they outweigh it.
  b.store.update(id, { body: "Day one and two" });
  await rest([a, b]);
  // The entry is the device's name followed by the title. Comparing the whole list also shows that
  // b is told nothing and that a isn't told again in a later round.
  expect(returned).toEqual(["aTrip"]);
});

// Both writers make the same edit, and a third device deletes the note while it holds both
// versions. When new words bring the note back, the line that both added must be there once, not
// twice.
test("a note that was deleted while two versions of it stood side by side comes back as it was read", async () => {
  const server = new LogServer();
  const devices = ["a", "b", "c"].map((name) => new TestDevice(name, server));
  for (const device of devices) device.start();
  const [a, b, c] = devices as [TestDevice, TestDevice, TestDevice];
  const { id } = a.store.create(note(boxes("", "Milk", "Eggs")));
  await rest(devices);
  // Milk is ticked and Tea added on both devices, independently, so there are two separate changes
  // with the same content.
  for (const { store } of [a, b]) store.update(id, { body: boxes("x", "Milk", "Eggs", "Tea") });
  // Each sends its own edit and hears nothing, so the third device gets both as they were written.
  for (const writer of [a, b]) {
    writer.line = "drops answers";
    await writer.engine!.syncNow();
    // Needed for the steps below, in which both writers must hear of each other and of the
    // deletion.
    writer.line = "up";
  }
  await c.engine!.syncNow();
  c.store.delete(id);
  // Leaves out c, whose deletion is therefore not synced here. The two writers agree on one
  // version first, and a then adds Cheese to that.
  await rest([a, b]);
  a.store.update(id, { body: boxes("x", "Milk", "Eggs", "Tea", "Cheese") });
  await rest(devices);
  for (const { store } of devices) {
    // The exact text matters: one Tea, Milk still ticked and Cheese at the end, the same on all
    // three devices.
    expect(store.get(id)?.body).toBe(boxes("x", "Milk", "Eggs", "Tea", "Cheese"));
  }
});

// The counterpart to the cases in which new words win over a deletion. Whether a note returns
// depends on the set of words in its body, compared with what it held before both changes.
test("a tick, a move or a new name alone does not bring back what was deleted", async () => {
  const server = new LogServer();
  const devices = ["a", "b"].map((name) => new TestDevice(name, server));
  for (const device of devices) device.start();
  const [a, b] = devices as [TestDevice, TestDevice];
  const body = boxes("", ...shop);
  // Three separate notes with the same text, one for each kind of change, so that one which
  // wrongly returns can't hide behind another.
  const ids = Array.from({ length: 3 }, () => a.store.create(note(body)).id);
  await rest(devices);
  for (const id of ids) a.store.delete(id);
  // The box marks are cut off before words are compared, so "- [x] Milk" and "- [ ] Milk" both
  // leave just Milk.
  b.store.update(ids[0]!, { body: boxes("x", ...shop) });
  // The words are compared as a set, so another order adds nothing. The reversal makes a copy and
  // leaves the shared list as it is.
  b.store.update(ids[1]!, { body: boxes("", ...shop.toReversed()) });
  // The title isn't part of that comparison, so even a word that is new to the note, such as
  // Groceries, doesn't count.
  b.store.update(ids[2]!, { title: "Groceries" });
  await rest(devices);
  expect(devices.flatMap(({ store }) => store.list())).toEqual([]);
});
