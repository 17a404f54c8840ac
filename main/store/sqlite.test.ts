import { expect, test } from "vitest";
import { openDatabase } from "./sqlite.ts";

test("a nested transaction that fails is undone alone, an outer one with all it holds", () => {
  const database = openDatabase(":memory:");
  database.exec("CREATE TABLE kept (name TEXT)");
  const add = (name: string) => database.prepare("INSERT INTO kept VALUES (?)").run(name);
  const names = () =>
    database.prepare("SELECT group_concat(name) AS names FROM kept").get() as { names: string };
  const failing = (work: () => void) => () => {
    work();
    throw new Error("no");
  };

  database.transaction(() => {
    add("outer");
    database.transaction(() => add("inner"));
    expect(() => database.transaction(failing(() => add("undone")))).toThrow("no");
    add("after");
  });
  expect(names()).toEqual({ names: "outer,inner,after" });

  const outer = failing(() => database.transaction(() => add("released")));
  expect(() => database.transaction(outer)).toThrow("no");
  expect(names()).toEqual({ names: "outer,inner,after" });
  expect(database.inTransaction).toBe(false);
  database.close();
});
