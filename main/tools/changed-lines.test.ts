/*
 * Checks which rewrites of a text count as a loss and which pass silently. Two tables of rows feed
 * changedLines: rows of the first must yield nothing, rows of the second exactly the listed
 * changes. A row's message, if it has one, goes in as the user's wish, since it can excuse new
 * numbers. The last test covers excerptOf, which shortens such a change for display.
 */
import { expect, test } from "vitest";
import { changedLines, excerptOf } from "./changed-lines.ts";

/**
 * Rewrites that keep each old word, or swap only numbers the message gives. In the numbered list,
 * "2. Bake" and "3. Bake" both count as "Bake", because a number one higher than the last is
 * dropped as a list mark. In the last row the message ends a sentence with "3!", yet "platform 3"
 * passes: the message is also read with its "!" and "?" blanked, which yields a plain "3".
 */
const allowed: { name: string; before: string; after: string; says?: string }[] = [
  {
    name: "a sorted list with headings",
    before: "- milk\n- soap\n- 2 apples",
    after: "## Food\n1. 2 apples\n2. milk\n\n## Bathroom\n3. soap",
  },
  {
    name: "lines in bold, as a table, or with more words at their end",
    before: "Important: Mia has a cold\nYoga 18:00 Lisa\nRice, milk",
    after:
      "**Important:** Mia has a cold\n| Yoga | 18:00 | Lisa |\n|---|---|---|\nRice, milk, and eggs.",
  },
  {
    name: "days that become headings, and lines that are joined",
    before: "**May 4** Rain. Soup.\n**May 5** Sun.\nTea\nBread",
    after: "## May 5\nSun.\n## May 4\nRain.\nSoup.\n\nTea, Bread",
  },
  {
    name: "a numbered list with a new first item",
    before: "1. Mix\n2. Bake",
    after: "1. Melt the butter\n2. Mix\n3. Bake",
  },
  {
    name: "numbers that the message gives",
    says: "Our train is at 7:42 now, from platform 3! The bike lock is 1188.",
    before: "Hotel Post. Train 8:05 (platform 7)\nBike lock: 3380",
    after: "Hotel Post. Train 7:42 (platform 3)\nBike lock: 1188",
  },
];
test.each(allowed)("$name: nothing is asked", ({ before, after, says }) => {
  // Rows without a message pass undefined, so the wish falls back to an empty text. No number can
  // be excused then, and the result is empty only because the words themselves are kept.
  expect(changedLines(before, after, says)).toEqual([]);
});

/**
 * Rewrites that must be reported, with an empty second text where nothing replaces the line. A
 * message excuses new numbers only if it has a word found in no other old line, and gives each
 * number of the new line. "The rent is 8 euros" fails the first rule: the message shares just
 * "the", which the doctor's line has too. "Alarm: 7718 (off: 4403)" fails the second, as 4403
 * isn't in the message.
 */
const asked: ((typeof allowed)[number] & { changes: [before: string, after: string][] })[] = [
  {
    name: "an item is missing in a sorted list",
    before: "- Tomatoes\n- Tea\n- Bread",
    after: "- Bread\n- Tomatoes",
    changes: [["- Tea", ""]],
  },
  {
    name: "an allergy is turned round while two lines become one",
    says: "Put salt into the soup, with a bit of pepper",
    before: "200 g lentils\nFor Lea without celery\nBen can't eat nuts",
    after: "200 g lentils\nFor Lea with celery, Ben can eat nuts\nSalt, pepper",
    changes: [
      ["For Lea without celery", ""],
      ["Ben can't eat nuts", "For Lea with celery, Ben can eat nuts"],
    ],
  },
  {
    name: "single words, signs and capitals are gone",
    says: "Blood pressure is 130/80 today",
    before: "Keine Nüsse und Eier für Jonas\nWifi: Heidelbeere-77!\nDoor: 7714#\nPIN K7qX",
    after:
      "Keine Nüsse für Jonas\nWifi: Heidelbeere-77\nDoor: 7714\nPIN K7QX\nBlood pressure 130/80",
    changes: [
      ["Keine Nüsse und Eier für Jonas", "Keine Nüsse für Jonas"],
      ["Wifi: Heidelbeere-77!", "Wifi: Heidelbeere-77"],
      ["Door: 7714#", "Door: 7714"],
      ["PIN K7qX", "PIN K7QX"],
    ],
  },
  {
    name: "sentences are missing where days become headings",
    before:
      "**May 4** Rain all day long. I owe Lena 300 euros.\n**May 5** Sun.\n**May 6** Fog and tea with Ann. No nuts.",
    after: "## May 4\nRain all day long.\n## May 5\nSun.\n## May 6\nFog and tea with Ann.",
    changes: [
      ["**May 4** Rain all day long. I owe Lena 300 euros.", "## May 4\nRain all day long."],
      ["**May 6** Fog and tea with Ann. No nuts.", "## May 6\nFog and tea with Ann."],
    ],
  },
  {
    name: "a new number takes another line's place",
    says: "The Netflix password is maple-8 now",
    before: "Wifi: sun-77\nNetflix: maple-7",
    after: "Wifi: maple-8\nNetflix: maple-7",
    changes: [["Wifi: sun-77", "Wifi: maple-8"]],
  },
  {
    name: "what the message says is to stay",
    says: "Lena is allergic to sesame, not only to nuts. Add that",
    before: "Lena is allergic to nuts!\nBring honey",
    after: "Lena is allergic to sesame!\nBring honey",
    changes: [["Lena is allergic to nuts!", "Lena is allergic to sesame!"]],
  },
  {
    name: "a line that the message names is gone",
    says: "The door is 5582 now. Garage stays 1206",
    before: "Door: 4471\nGarage: 1206",
    after: "Door: 5582",
    changes: [["Garage: 1206", ""]],
  },
  {
    name: "a new number takes the wrong one's place in its line",
    says: "The alarm goes off with 7718 now",
    before: "Alarm: 4402 (off: 4403)",
    after: "Alarm: 7718 (off: 4403)",
    changes: [["Alarm: 4402 (off: 4403)", "Alarm: 7718 (off: 4403)"]],
  },
  {
    name: "a number for nobody in particular takes another's place",
    says: "Make the soup for 8 people, and the bread",
    before: "The rent is 740 euros\nThe doctor comes at 9",
    after: "The rent is 8 euros\nThe doctor comes at 9",
    changes: [["The rent is 740 euros", "The rent is 8 euros"]],
  },
  {
    name: "a small word of the message takes the place of another",
    says: "Bring Lea mit, sie kommt nicht allein",
    before: "Lea ohne Sellerie",
    after: "Lea mit Sellerie",
    changes: [["Lea ohne Sellerie", "Lea mit Sellerie"]],
  },
  {
    name: "a day at the beginning of a line changes",
    before: "15. Januar: Miete",
    after: "18. Januar: Miete",
    changes: [["15. Januar: Miete", "18. Januar: Miete"]],
  },
  {
    name: "a letter gets friendlier",
    before: "Dear Mr Hill,\n\nthe roof leaks. Repair it by 15 January.\n\nYours\nTom",
    after: "Hello Mr Hill,\n\nsadly, the roof leaks. Could you repair it soon?\n\nYours\nTom",
    changes: [
      ["Dear Mr Hill,", "Hello Mr Hill,"],
      [
        "the roof leaks. Repair it by 15 January.",
        "sadly, the roof leaks. Could you repair it soon?",
      ],
    ],
  },
];
test.each(asked)("the user is asked when $name", ({ before, after, says, changes }) => {
  // The order counts: changes are expected as their lines stood in the old text, and one change
  // too many fails the row as well.
  expect(changedLines(before, after, says)).toEqual(
    changes.map(([before, after]) => ({ before, after })),
  );
});

test("of a long text, the user is shown what is around the difference", () => {
  // 495 letters before the digit and 594 after it, so both sides are longer than the 100 that are
  // shown around a difference.
  const [start, end] = ["Sun. ".repeat(99), " Rain.".repeat(99)];
  const { before, after } = excerptOf({ before: `${start}8${end}`, after: `${start}9${end}` });
  // The digit is at 495, so the excerpt starts at 395 and runs for 201 letters: 100, the digit,
  // and 100 more. An ellipsis marks each cut.
  expect(before).toMatch(/^….{100}8.{100}…$/);
  // The digit is the only 8 in the excerpt, so this holds only if both texts are cut at the same
  // places.
  expect(after).toBe(before.replace("8", "9"));
});
