/*
 * Checks in an in-memory database which rows of `doc_cols` outlive a new stamp: all of them if the
 * old account is named as an earlier one, but only those with an empty collection under another
 * key.
 */
import { expect, test } from "vitest";
import { openDatabase } from "../../store/sqlite.ts";
import { EngineStore } from "./engine-store.ts";

test("what is known of shares outlives another name of the account, but not another key", () => {
  const store = new EngineStore(openDatabase(":memory:"));
  const known = () => store.column("SELECT doc_id FROM doc_cols");
  store.enforceKeyStamp(new Uint8Array(32));
  store.enforceAccountStamp("first");
  store.run("INSERT INTO doc_cols (doc_id, collection_id) VALUES ('note', 'share'), ('own', '')");
  // Without the list of earlier accounts, the new name would empty every table.
  store.enforceAccountStamp("second", ["first"]);
  expect(known()).toEqual(["note", "own"]);
  expect(store.getMeta("reemitAfter")).toBe("0");
  store.enforceKeyStamp(new Uint8Array(32).fill(1));
  // It has private words, which are private under every key.
  expect(known()).toEqual(["own"]);
});
