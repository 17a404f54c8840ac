import { expect, test } from "vitest";
import { EventStreamParser } from "./event-stream.ts";

test.each(["\n", "\r\n", "\r"])("events are found with line end %j, cut anywhere", (end) => {
  const lines = [
    ": note",
    "",
    "event: x",
    "data: one",
    "data:two",
    "",
    "data: three",
    "",
    "data: cut",
  ];
  const text = lines.join(end);
  for (let size = 1; size <= text.length; size++) {
    const parser = new EventStreamParser();
    const found: string[] = [];
    for (let at = 0; at < text.length; at += size)
      found.push(...parser.push(text.slice(at, at + size)));
    expect(found).toEqual(["one", "two", "three"]);
  }
});
