import { lstatSync, mkdtempSync, readdirSync, readlinkSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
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

test.runIf(process.platform === "linux")("an encrypted database sorts nothing on the disk", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-sql-"));
  const database = openDatabase(join(folder, "secret.db"), new Uint8Array(32).fill(7));
  database.exec("CREATE TABLE notes (body TEXT)");
  const add = database.prepare("INSERT INTO notes VALUES (?)");
  database.transaction(() => {
    for (let i = 0; i < 5000; i++) add.run(`${(i * 7919) % 5000} `.repeat(1000));
  });

  const isTemporary = (file: string) =>
    lstatSync(file, { throwIfNoEntry: false }) !== undefined &&
    readlinkSync(file).includes("etilqs");
  for (const _row of database.prepare("SELECT body FROM notes ORDER BY body").iterate()) {
    const open = readdirSync("/proc/self/fd").map((name) => join("/proc/self/fd", name));
    expect(open.filter(isTemporary)).toEqual([]);
    break;
  }
  database.close();
  rmSync(folder, { recursive: true });
});
