// An example of what a plugin can do without any code in the host: a document type, tools and a
// screen with a form. It is written the way an outside plugin would be.

import type { Document } from "../../shared/documents.ts";
import { compareTexts } from "../../shared/text.ts";
import { PluginError } from "../lib/errors.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { limitOf, textOf, type ToolArguments } from "../tools/arguments.ts";

/**
 * Stored bookmarks carry this string: `bookmark_add` writes it and `bookmark_list` filters by it.
 * The manifest's document type and the screen's sources use the same constant, so they can't drift
 * apart. With another value here, bookmarks saved earlier would no longer be listed.
 */
const BOOKMARK_TYPE = "bookmark";

export type BookmarkData = { url: string };

/**
 * With `as const` this is a tuple of fixed length, so it can be taken apart by position below with
 * exact types. The manifest spreads it into a fresh array.
 */
const tools = [
  {
    name: "bookmark_add",
    description: "Save a link with a title and optional markdown note.",
    inputSchema: {
      type: "object",
      properties: {
        title: { type: "string" },
        url: { type: "string" },
        note: { type: "string", description: "Optional markdown note" },
      },
      required: ["title", "url"],
    },
  },
  {
    name: "bookmark_list",
    description: "List saved bookmarks, newest first.",
    inputSchema: {
      type: "object",
      properties: { limit: { type: "number", description: "Default 20" } },
    },
  },
] as const;
/**
 * This goes by position. If the entries above change places, these names must follow, or the code
 * that saves would run under the description for listing.
 */
const [addTool, listTool] = tools;

/**
 * What both tools answer for a bookmark. The note is left out, and the cast checks nothing: a
 * document without a `url` would give `undefined` here.
 */
function bookmarkSummary({ id, title, data }: Document) {
  return { id, title, url: (data as BookmarkData).url };
}

export const bookmarksPlugin: PluginDefinition = {
  manifest: {
    id: "bookmarks",
    name: "Bookmarks",
    version: "0.1.0",
    description: "Saved links with notes — the M5 toy plugin",
    docTypes: [
      {
        type: BOOKMARK_TYPE,
        description: "A saved link with an optional markdown note in the body.",
        dataSchema: {
          type: "object",
          properties: { url: { type: "string" } },
          required: ["url"],
        },
      },
    ],
    tools: [...tools],
    ui: {
      views: [
        {
          id: "bookmarks",
          docType: BOOKMARK_TYPE,
          label: "Bookmarks",
          icon: "🔖",
          accent: "purple",
          widget: {
            components: [
              {
                kind: "stat",
                source: { docType: BOOKMARK_TYPE },
                label: "Saved links",
                aggregate: "count",
              },
              {
                kind: "list",
                source: {
                  docType: BOOKMARK_TYPE,
                  orderBy: "createdAt",
                  direction: "desc",
                  limit: 3,
                },
                itemSummary: "{data.url}",
              },
            ],
          },
          view: {
            components: [
              {
                kind: "list",
                source: { docType: BOOKMARK_TYPE, orderBy: "createdAt", direction: "desc" },
                itemSummary: "{data.url} · saved {createdAt|relative}",
                onPress: "edit",
              },
            ],
          },
          form: {
            fields: [
              { key: "title", label: "Title", input: "text", target: "title", required: true },
              { key: "url", label: "URL", input: "text", target: "data", required: true },
            ],
            body: true,
          },
        },
      ],
    },
  },
  // Each tool is its declaration from above plus an `execute`, so what the manifest announces and
  // what runs share one name and one input schema.
  activate: ({ store }) => [
    {
      ...addTool,
      async execute(input, call) {
        const given = (input ?? {}) as ToolArguments;
        const title = textOf(given.title);
        const url = textOf(given.url);
        // An empty string is refused like a missing value. The check comes before the store is
        // touched, so a refused call saves nothing.
        if (!title || !url) throw new PluginError("bookmark_add needs title and url");
        const body = textOf(given.note);
        const bookmark = { type: BOOKMARK_TYPE, title, body, data: { url } };
        // The document is created inside the callback, not before it, so that `oncePerCall`
        // decides by `call` whether it runs.
        return store.oncePerCall(call, () => bookmarkSummary(store.create(bookmark)));
      },
    },
    {
      ...listTool,
      async execute(input) {
        const { limit } = (input ?? {}) as ToolArguments;
        // Sorting must come before the cut, or the newest bookmark could be the one cut off.
        // Comparing `b` with `a` puts the later `createdAt` first. Without a usable limit, 20 are
        // returned.
        const bookmarks = store
          .list({ type: BOOKMARK_TYPE })
          .sort((a, b) => compareTexts(b.createdAt, a.createdAt))
          .slice(0, limitOf(limit, 20));
        return { bookmarks: bookmarks.map(bookmarkSummary) };
      },
    },
  ],
};
