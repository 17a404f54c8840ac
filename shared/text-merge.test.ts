/*
 * Checks the merge of two edited versions of a text against the one both started from. Each merge
 * takes the common text first, then the side that counts as here, then the incoming side. That
 * order matters, because where both rewrote the same place the incoming words stand first. The
 * examples spell out the text they expect, a seeded random run looks only for lost words, and the
 * last test compares CPU times.
 */
import { expect, test } from "vitest";
import { cpuTimeMs } from "../tests/stand-ins/cpu-time.ts";
import { mergeKeepingAll } from "./text-merge.ts";

// In "further on", X continues the word b and XY begins with it, so X counts as an earlier state
// of XY and isn't added again. In "all deleted here", a and b return along with c3, because an
// empty text still holds one empty line and so isn't a pure deletion.
test.each([
  { name: "apart", mine: "a1\nb\nc", theirs: "a\nb\nc3", merged: "a1\nb\nc3" },
  { name: "between", mine: "a1\nb\nc1", theirs: "a\nb2\nc", merged: "a1\nb2\nc1" },
  {
    name: "both at the end",
    mine: "a\nb\nc\n\nX",
    theirs: "a\nb\nc\n\nY",
    merged: "a\nb\nc\n\nY\n\nX",
  },
  { name: "lines side by side", mine: "a1\nb\nc1", theirs: "a1\nb2\nc", merged: "a1\nb2\nc1" },
  { name: "one line, two places", mine: "a\n1b\nc", theirs: "a\nb2\nc", merged: "a\n1b2\nc" },
  { name: "the same words", mine: "a\nX\nc", theirs: "a\nY\nc", merged: "a\nY\nX\nc" },
  { name: "further on", mine: "a\nbXY\nc", theirs: "a\nbX\nc", merged: "a\nbXY\nc" },
  { name: "deleted here, changed there", mine: "a\nc", theirs: "a\nb2\nc", merged: "a\nb2\nc" },
  { name: "all deleted here", mine: "", theirs: "a\nb\nc3", merged: "a\nb\nc3" },
])("$name", ({ mine, theirs, merged }) => {
  expect(mergeKeepingAll("a\nb\nc", mine, theirs)).toBe(merged);
});

// In the dose, 3 and 100 each occur in some version, so looking up single figures wouldn't stop "3
// x 100". The whole sequence decides: 3, 100 is neither 3, 50 nor 2, 100, so both lines stay.
test.each([
  { base: "Pay 5 € to Ann", mine: "Pay €60 to Ann", theirs: "Pay 120 to Ann" },
  { base: "Dose 2 x 50 mg", mine: "Dose 3 x 50 mg", theirs: "Dose 2 x 100 mg" },
])("$mine and $theirs make no third amount", ({ base, mine, theirs }) => {
  expect(mergeKeepingAll(base, mine, theirs)).toBe(`${theirs}\n${mine}`);
});

test("a number on its way back is no other one than what it has grown to here", () => {
  expect(mergeKeepingAll("at 12.", "at 1234.", "at 123.")).toBe("at 1234.");
});

// A shared beginning is dropped as an earlier version only if it ends where a word ends: Tea goes
// into Tea bags, but Butter stays beside Buttermilk. A bare blank or empty item stays too, as room
// for the other side's next word.
test.each([
  {
    base: "- Milk",
    mine: "\n- Buttermilk",
    theirs: "\n- Butter",
    merged: "\n- Butter\n- Buttermilk",
  },
  { base: "- ", mine: "Buttermilk", theirs: "Butter", merged: "Butter\n- Buttermilk" },
  { base: "- ", mine: "Butter", theirs: "Buttermilk", merged: "Buttermilk\n- Butter" },
  { base: "- Milk", mine: "\n- Bread", theirs: "\n- ", merged: "\n- \n- Bread" },
  { base: "- Milk", mine: "\n- Bread", theirs: "\n-", merged: "\n-\n- Bread" },
  { base: "Milk", mine: " bread", theirs: " ", merged: "  bread" },
  { base: "- Milk", mine: "\n- Tea bags", theirs: "\n- Tea", merged: "\n- Tea bags" },
])(
  "$theirs, begun elsewhere behind $base, is not lost in $mine",
  ({ base, mine, theirs, merged }) => {
    expect(mergeKeepingAll(base, base + mine, base + theirs)).toBe(base + merged);
  },
);

/**
 * The stray m means the halves don't add up to the old line. They are still matched, because the
 * first and last words, one and four, are unchanged while the number of lines differs.
 */
const broken = [
  { name: "broken in two here", mine: "x\none two m\nthree four\ny" },
  { name: "broken in three here", mine: "x\none two\nm\nthree four\ny" },
  { name: "broken near its start", mine: "x\none\nm two three four\ny" },
];
test.each(broken)("a line $name takes in what is written into either half", ({ mine }) => {
  const base = "x\none two three four\ny";
  const theirs = "x\n0 one two three four five\ny";
  const merged = mine.replace("one", "0 one").replace("four", "four five");
  expect(mergeKeepingAll(base, mine, theirs)).toBe(merged);
  expect(mergeKeepingAll(base, theirs, mine)).toBe(merged);
  // Now the broken text is the common one and this side has joined it. The five written into the
  // lower half must land at the end of the joined line, and m stays deleted.
  expect(mergeKeepingAll(mine, base, mine.replace("four", "four five"))).toBe(
    "x\none two three four five\ny",
  );
});

test("both add an item to a list whose bullets their editors write anew", () => {
  const list = (item: string) => `- Six eggs\n- ${item}\n- Rye bread`;
  // Both sides changed every old line by its bullet, yet the old items must not appear twice. The
  // argument holds a line break, so the expected list has four items, Salt from the incoming side
  // first.
  expect(mergeKeepingAll("* Six eggs\n* Rye bread", list("Tea"), list("Salt"))).toBe(
    list("Salt\n- Tea"),
  );
});

// What directly continues the old text goes first, so "urday" precedes " at noon". If both begin a
// word after the same blank, the words typed here stay next to it and the incoming ones get a
// space of their own: Ada, then Ben.
test.each([
  {
    name: "an empty item, which the live editor writes bare",
    base: "-",
    ends: [" Figs", " Tea"],
    merged: "- Tea\n- Figs",
  },
  {
    name: "half a word, one with its rest",
    base: "On Sat",
    ends: [" at noon", "urday"],
    merged: "On Saturday at noon",
  },
  {
    name: "a blank, each with a word",
    base: "Thanks. ",
    ends: ["Ada", "Ben"],
    merged: "Thanks. Ada Ben",
  },
  {
    name: "a blank, one with another blank",
    base: "Call ",
    ends: [" later", "Eva"],
    merged: "Call Eva later",
  },
])("both go on behind $name", ({ base, ends: [mine, theirs], merged }) => {
  expect(mergeKeepingAll(base, base + mine, base + theirs)).toBe(merged);
});

test("the blank of an empty item stays when somebody has written behind it", () => {
  for (const [mine, theirs] of [
    ["- [ ]", "- [ ] Tea"],
    ["- [ ] Tea", "- [ ]"],
  ] as const) {
    // Either side may have removed the blank. A removal made here is undone and an incoming one is
    // skipped; otherwise the result would be "- [ ]Tea".
    expect(mergeKeepingAll("- [ ] ", mine, theirs)).toBe("- [ ] Tea");
  }
});

test("an item that is still empty counts in a numbered list", () => {
  expect(
    mergeKeepingAll(
      "1. Milk\n2.\n3. Eggs",
      "1. Milk\n2. Tea\n3. Eggs",
      "1. Ham\n2. Milk\n3.\n4. Eggs",
    ),
  ).toBe("1. Ham\n2. Milk\n3. Tea\n4. Eggs");
});

test.each(["Mai", "maj", "toukokuuta", "května", "5."])(
  "two appointments on 15. %s both stay on that day",
  (month) => {
    const days = `13. ${month} A\n14. ${month} B\n`;
    const [mine, theirs] = ["C", "D"].map((words) => `15. ${month} ${words}\n`);
    // The days before look like items 13 and 14 of a list, but the second 15 must not be counted
    // up to 16.
    expect(mergeKeepingAll(days, days + mine, days + theirs)).toBe(days + theirs + mine);
  },
);

test("a numbered list in a quote counts on, and by itself", () => {
  // The line without > ends the first quote, so Bus keeps number 1 and Cook number 2 while the
  // quoted items before them count up to 4.
  const note = (...items: string[]) =>
    `1. Shop\n${items.map((item, at) => `   > ${at + 1}. ${item}\n   >\n`).join("")}\n   > 1. Bus\n2. Cook`;
  expect(
    mergeKeepingAll(note("Milk", "Eggs"), note("Milk", "Tea", "Eggs"), note("Ham", "Milk", "Eggs")),
  ).toBe(note("Ham", "Milk", "Tea", "Eggs"));
});

test.each([
  { base: "  * Tea", one: "- Tea", other: "  - Tea bags", lines: ["- Tea bags"] },
  { base: "* [ ] Tea", one: "- [x] Tea", other: "   1. [ ] Tea", lines: ["- [x] Tea"] },
  { base: "- [x] Tea", one: "* [ ] Tea", other: "   1. [x] Tea", lines: ["* [ ] Tea"] },
  {
    base: "* [ ] Buy some tea. Ask Anna.",
    one: "- [x] Buy some tea. Ask Anna.",
    other: "1. [ ] Buy some tea. Ask Ben.",
    lines: ["- [x] Buy some tea. Ask Ben."],
  },
  { base: "* Rome", one: "1990. Rome", other: "# Rome", lines: ["# Rome", "1990. Rome"] },
  { base: "* [ ] Tea", one: "- [x] Tea", other: "1. Ham", lines: ["- [x] Tea", "1. Ham"] },
])("both change the marks of $base: $one and $other", ({ base, one, other, lines }) => {
  // Swapping the sides may swap the order of lines that both stay, so the lines are sorted before
  // comparing. Which marks win must not depend on the side.
  expect(mergeKeepingAll(base, one, other).split("\n").sort()).toEqual(lines);
  expect(mergeKeepingAll(base, other, one).split("\n").sort()).toEqual(lines);
});

test("no word that either side has written is lost", () => {
  let seed = 7;
  // The fixed seed makes every run repeat the same cases. The product stays far below 2^53, so the
  // arithmetic is exact.
  const below = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit;
  for (let round = 0; round < 2000; round++) {
    const base = Array.from({ length: 1 + below(12) }, (_, i) =>
      below(3) ? `line ${i} of it` : "",
    );
    const written: string[] = [];
    const edited = (side: string) => {
      const lines = [...base];
      for (let edit = below(4); edit >= 0; edit--) {
        const at = below(lines.length + 1);
        const word = `<${side}${edit}>`;
        const line = lines[at];
        if (below(4) === 0) {
          // A line holding a written word is never deleted whole, and past the end there is
          // nothing to remove.
          if (!line?.includes("<")) lines.splice(at, 1);
          continue;
        }
        written.push(word);
        if (line === undefined || below(2)) lines.splice(at, 0, word);
        else lines[at] = `${line.slice(0, below(2) * 4)}${word}${line.slice(4)}`;
      }
      return lines.join("\n");
    };
    const [mine, theirs] = [edited("m"), edited("t")];
    const merged = mergeKeepingAll(base.join("\n"), mine, theirs);
    // A word such as <m0> is four characters long, so a later edit on the same side can overwrite
    // it. Only words still present in a side's final text must survive.
    const kept = written.filter((word) => (mine + theirs).includes(word));
    const missing = kept.filter((word) => !merged.includes(word));
    expect(missing, JSON.stringify({ round, base, mine, theirs, merged })).toEqual([]);
  }
});

test("of a paragraph that both have worded anew, only the disputed sentence stands there twice", () => {
  const base = "- [ ] We meet at five. Bring your own food. Anna has the tickets.";
  const mine = base.replace("five", "six").replace("food", "bread");
  const theirs = base.replace("five", "seven").replace("Anna", "Ben");
  expect(mergeKeepingAll(base, mine, theirs)).toBe(
    "- [ ] We meet at seven. We meet at six. Bring your own bread. Ben has the tickets.",
  );
  // The disputed sentence is the last one and has no space after it, so the merge must add one
  // between the two versions.
  expect(mergeKeepingAll(base, base.replace("Anna", "Mum"), base.replace("Anna", "Dad"))).toBe(
    "- [ ] We meet at five. Bring your own food. Dad has the tickets. Mum has the tickets.",
  );
});

test("a long paragraph costs about as much as the same words in many lines", () => {
  const timeOf = (text: string) => {
    const theirs = text.replace("one", "two");
    const times = Array.from({ length: 7 }, () => {
      const before = cpuTimeMs();
      mergeKeepingAll(text, `${text} three`, theirs);
      return cpuTimeMs() - before;
    });
    // The fastest of seven runs is the one least disturbed by other work.
    return Math.min(...times);
  };
  const line = "Just one more word and a few others";
  // Both texts have 288,000 characters. The first has no sentence end, so it can't be split and is
  // compared as one piece. A ratio, unlike a time limit, doesn't depend on the machine's speed.
  expect(timeOf(`${line} `.repeat(8000))).toBeLessThan(6 * timeOf(`${line}\n`.repeat(8000)));
});
