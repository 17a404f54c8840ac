/*
 * Saves the same two namesakes in both orders, each into its own in-memory store, and checks that
 * joining them gives one equal document either way.
 */
import { expect, test } from "vitest";
import type { Document } from "../../shared/documents.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { joinNamesakes, type Version } from "./versioned.ts";

type Saved = Document<{ version: number; versions: Version[] }>;

test("a script that two devices saved apart becomes one, the same on both", () => {
  // Both histories start at version 1, so joining has to number them anew.
  const saved = ["2026-01-01", "2026-01-02"].map((day, at) => ({
    id: `script-${at}`,
    type: "script",
    title: "report",
    createdAt: `${day}T08:00:00.000Z`,
    data: { version: 1, versions: [{ version: 1, savedAt: day, note: day }] },
  }));
  const joined = [saved, saved.toReversed()].map((order) => {
    const store = new DocumentStore(":memory:");
    for (const script of order) store.create(script);
    const scripts = () => store.list({ type: "script" }) as Saved[];
    joinNamesakes(store, scripts());
    // Now the title has one document left, so this second call must change nothing.
    joinNamesakes(store, scripts());
    return scripts().map(({ id, data }) => ({ id, data }));
  });
  // script-1 has the later createdAt and stays; the older save comes first in its history.
  expect(joined[0]).toEqual([
    {
      id: "script-1",
      data: {
        version: 2,
        versions: [
          { version: 1, savedAt: "2026-01-01", note: "2026-01-01" },
          { version: 2, savedAt: "2026-01-02", note: "2026-01-02" },
        ],
      },
    },
  ]);
  expect(joined[1]).toEqual(joined[0]);
});
