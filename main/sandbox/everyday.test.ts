/*
 * Runs small scripts in a real QuickJsSandbox and compares what they return with fixed values or
 * with what Node itself gives. A table of sources covers addresses, formatting, sorting and
 * timers, all in one shared sandbox that is closed after the last test. Two further tests check
 * that constructors reached through the added classes still belong to the script's side, and that
 * local times are right near clock changes. The latter needs a second sandbox under a fixed time
 * zone.
 */
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import { QuickJsSandbox } from "./quickjs-sandbox.ts";

const engine = new QuickJsSandbox();
afterAll(() => engine.close());

/**
 * A failed script gives its error message instead of throwing, so the table can expect errors in
 * the same way as values.
 */
const run = async (source: string) => {
  const result = await engine.run({ source, api: new Map() });
  return result.ok ? result.value : result.error.message;
};

const everyday: [source: string, value: unknown][] = [
  [
    'const u = new URL("../b?x=1&x=2#h", "https://a.example:8443/c/d/"); u.searchParams.set("q", "a b"); u.hostname = "b.example"; return String(u)',
    "https://b.example:8443/c/b?x=1&x=2&q=a+b#h",
  ],
  [
    'return [...new URLSearchParams({ a: 1, b: "ü" })].join("|") + new URLSearchParams([["c", "&"]])',
    "a,1|b,üc=%26",
  ],
  ['return new URL("nothing")', expect.stringContaining("Invalid URL")],
  [
    'return new Intl.NumberFormat("de-DE", { style: "currency", currency: "EUR" }).format(1234.5)',
    "1.234,50\u00a0€",
  ],
  ['return [3, 1].map(new Intl.NumberFormat("en").format).join()', "3,1"],
  [
    'return new Date("2026-03-02T12:00:00Z").toLocaleDateString("de-DE", { weekday: "long", timeZone: "UTC" })',
    "Montag",
  ],
  [
    'return new Date(0).toLocaleDateString(undefined, { weekday: "long" }) + (1).toLocaleString(undefined, { minimumFractionDigits: 2 })',
    new Date(0).toLocaleDateString(undefined, { weekday: "long" }) +
      (1).toLocaleString(undefined, { minimumFractionDigits: 2 }),
  ],
  ['return (12 + undefined).toLocaleString("en")', "NaN"],
  [
    'return Intl.DateTimeFormat().format(new Date("soon"))',
    expect.stringContaining("Invalid time"),
  ],
  [
    'return ["Zoo", "banana", "Äpfel", "apple", "Apple"].sort((a, b) => a.localeCompare(b, "en")).join()',
    "Äpfel,apple,Apple,banana,Zoo",
  ],
  ['return "n10".localeCompare("n2", undefined, { numeric: true })', 1],
  ["return (1234.5).toLocaleString('de-DE')", "1.234,5"],
  [
    "return Intl.DateTimeFormat().resolvedOptions().timeZone",
    Intl.DateTimeFormat().resolvedOptions().timeZone,
  ],
  [
    'const said = []; setTimeout(() => said.push("late"), 30); clearTimeout(setTimeout(() => said.push("never"), 5)); await new Promise((done) => setTimeout(done, 60)); return said',
    ["late"],
  ],
  [
    'return Object.groupBy ? Object.keys(Object.groupBy([1, 2], (n) => n % 2 ? "odd" : "even")) : "none"',
    ["odd", "even"],
  ],
];
for (const [source, value] of everyday) {
  test(source, async () => expect(await run(source)).toEqual(value));
}

test("what is asked of the host reaches nothing in it", async () => {
  for (const source of [
    'return new Intl.NumberFormat("en").constructor.constructor("return typeof process")()',
    'return new URL("https://a.example").constructor.constructor("return typeof process")()',
    'return Intl.constructor.constructor("return typeof process")()',
  ]) {
    // In Node, typeof process would be "object", so "undefined" shows that the function was built
    // among the script's own globals.
    expect(await run(source)).toBe("undefined");
  }
});

test("local times are right on the days when the clocks change", async () => {
  // The zone is set before this sandbox is made; the shared engine already exists under the
  // machine's own zone.
  vi.stubEnv("TZ", "America/New_York");
  const there = new QuickJsSandbox();
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await there.close();
  });
  // New York goes from UTC-5 to UTC-4 at 02:00 on 14 March 2027, so 06:00 there is 10:00 UTC, the
  // same moment as 12:00+02:00. On 7 November it returns to UTC-5, so 03:00 is 08:00 UTC.
  const source = `return [
    new Date(2027, 2, 14, 6),
    new Date("2027-03-14T06:00"),
    Date.parse("2027-03-14T06:00"),
    new Date(2027, 2, 14, 12).setHours(6),
    new Date(2027, 2, 13, 6).setDate(14),
    new Date("2027-03-14T12:00+02:00"),
    new Date("2027-11-07T03:00"),
  ].map((time) => new Date(time).toISOString())`;
  expect(await there.run({ source, api: new Map() })).toMatchObject({
    value: [...Array<string>(6).fill("2027-03-14T10:00:00.000Z"), "2027-11-07T08:00:00.000Z"],
  });
});
