import { expect, test } from "vitest";
import { mergeKeepingAll } from "./text-merge.ts";

test.each([
  { mine: "a\nbX\nc", theirs: "a\nb\nc\nd", merged: "a\nbX\nc\nd" },
  { mine: "a\nX\nc", theirs: "a\nY\nc", merged: "a\nY\nX\nc" },
  { mine: "a\nXY\nc", theirs: "a\nX\nc", merged: "a\nXY\nc" },
  { mine: "aX\nb\ncX", theirs: "a\nbY\nc", merged: "a\nbY\nc\naX\nb\ncX" },
  { mine: "X", theirs: "Y\nb\nc", merged: "Y\nb\nc\nX" },
  { mine: "", theirs: "a\nbY\nc", merged: "a\nbY\nc" },
  { mine: "a\nb\nc", theirs: "", merged: "" },
])("$mine and $theirs, both from one text, keep every word", ({ mine, theirs, merged }) => {
  expect(mergeKeepingAll("a\nb\nc", mine, theirs)).toBe(merged);
});
