import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { LongValues, sizeOf, type StoredBytes } from "./long-values.ts";
import { openDatabase } from "./sqlite.ts";

test("long values lie in parts for as long as a row has them", async () => {
  const database = openDatabase(":memory:");
  database.exec("CREATE TABLE states (id INTEGER PRIMARY KEY, state BLOB)");
  const open = () => new LongValues(database, { states: "state" });
  const all = (sql: string) => database.prepare(sql).all() as Record<string, never>[];
  const names = () => all("SELECT DISTINCT name FROM long_values").length;

  const values = open();
  const [short, long, longer, unused] = [10, 600_000, 900_000, 700_000].map((n) => randomBytes(n));
  await values.keepAhead("a", [short!, long!, longer!]);
  const insert = database.prepare("INSERT INTO states (state) VALUES (?)");
  // The last value was not kept ahead a second time.
  for (const value of [short!, long!, longer!, long!]) insert.run(values.stored("a", value));

  const stored = all("SELECT state FROM states").map((row): StoredBytes => row.state!);
  expect(stored.map((value) => typeof value)).toEqual(["object", "string", "string", "object"]);
  expect(all(`SELECT ${sizeOf("state")} AS bytes FROM states`).map((row) => row.bytes)).toEqual([
    10, 600_000, 900_000, 600_000,
  ]);
  for (const [at, value] of [short!, long!, longer!, long!].entries()) {
    expect(Buffer.compare(values.read(stored[at]!), value)).toBe(0);
    expect(Buffer.compare((await values.readInTurns(stored[at]!))!, value)).toBe(0);
  }

  const reading = values.readInTurns(stored[2]!);
  database.exec("UPDATE states SET state = x'00' WHERE id = 3");
  expect(await reading).toBeUndefined();
  expect(names()).toBe(1);
  database.exec("DELETE FROM states WHERE id = 2");
  expect(names()).toBe(0);

  await values.keepAhead("a", [unused!]);
  await values.keepAhead("b", [unused!]);
  await values.keepAhead("a", []);
  expect(names()).toBe(1);
  open();
  expect(names()).toBe(0);
});
