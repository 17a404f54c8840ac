/*
 * Checks that events survive being cut into chunks of whatever size, and that endless input is
 * refused in time.
 */
import { expect, test } from "vitest";
import { cpuTimeMs } from "../../tests/stand-ins/cpu-time.ts";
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
    // No blank line follows the last data line, so "cut" is not handed out. Size 1 also parts CR
    // from LF.
    expect(found).toEqual(["one", "two", "three"]);
  }
});

test("a line without end is refused before it holds anything up", () => {
  const parser = new EventStreamParser();
  const piece = "x".repeat(1000);
  const start = cpuTimeMs();
  expect(() => {
    // Just the throw ends this loop, at the 16,778th piece, the first to pass 16 * 1024 * 1024
    // characters.
    for (;;) parser.push(piece);
  }).toThrow("without end");
  // This took minutes when the text was read from the start again with each piece.
  expect(cpuTimeMs() - start).toBeLessThan(5000);
});
