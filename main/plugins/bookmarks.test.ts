/*
 * Checks that the bookmark tools and their view come last, then saves two links and follows them
 * through the list, its limit and a refusal.
 */
import { expect, test } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { bookmarksPlugin } from "./bookmarks.ts";

test("links are saved and listed, newest first, behind every other plugin's tools", async () => {
  const { call, refusal, store, toolSet } = await openTools([bookmarksPlugin]);
  expect(toolSet.tools.slice(-2).map(({ name }) => name)).toEqual([
    "bookmark_add",
    "bookmark_list",
  ]);
  expect(toolSet.uiViews.at(-1)?.id).toBe("bookmarks");

  const first = await call("bookmark_add", { title: "A", url: "https://a.test", note: "read" });
  const second = await call("bookmark_add", { title: "B", url: "https://b.test" });
  // Renaming the older link makes it the one changed last. It still has to come second, so the
  // order goes by when a link was added.
  store.update(first.id, { title: "A2" });
  expect(store.get(first.id)?.body).toBe("read");
  expect((await call("bookmark_list")).bookmarks).toEqual([second, { ...first, title: "A2" }]);
  expect((await call("bookmark_list", { limit: 1 })).bookmarks).toHaveLength(1);
  expect(await refusal("bookmark_add", { title: "C" })).toBe("bookmark_add needs title and url");
});
