/*
 * Runs a whole desktop backend against a local model server and checks what its search tools
 * answer and what a chat message takes along as context. Tests that need documents write them into
 * the temporary folder first, then open the backend on that folder and wait until its index is
 * filled. Tool calls are scripted as replies of the model server, so the backend carries them out
 * as it would for a real model. The variables below are shared between setup, tests and teardown,
 * and each test has to assign the backend itself.
 */
import { VELMORA_SERVER_URL } from "../../../shared/server-address.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { wordEmbeddings } from "../../../tests/stand-ins/embeddings.ts";
import { startModelServer, type ModelServer } from "../../../tests/stand-ins/model-server.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import { DocumentStore } from "../../documents/document-store.ts";
import { openDatabase } from "../../store/sqlite.ts";
import { SettingsStore } from "../../workspaces/settings-store.ts";
import { DesktopBackend } from "./backend.ts";

let folder: string;
let server: ModelServer;
let settings: SettingsStore;
let backend: DesktopBackend;

/**
 * A note that says only "automobile" has no word in common with the query "car", so a hit between
 * them proves that the search went by meaning.
 */
const embeddings = wordEmbeddings([
  ["car", "automobile"],
  ["garage", "workshop"],
]);

// The backend isn't created here, because tests first put documents into the folder or change the
// settings.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "backend-search-"));
  server = await startModelServer({
    models: [{ id: "auto", owned_by: "route" }],
    // The snippet repeats the query. For any other path the handler returns false.
    web: (path, { query }) =>
      path === "/v1/web/search" && {
        results: [{ url: "https://a.test/", title: "Page", snippet: `about ${String(query)}` }],
      },
  });
  settings = new SettingsStore(join(folder, "settings.json"), VELMORA_SERVER_URL);
  settings.update({
    servers: [{ id: "own", name: "Own", url: server.url, models: [] }],
    activeModel: { serverId: "own", modelId: "" },
  });
});

// The backend goes first, while its server still answers and the folder with its databases still
// exists.
afterEach(async () => {
  await backend.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

/** Opens the workspace, and waits until all of it can be found by meaning. */
async function open() {
  backend = await DesktopBackend.create(backendOptions(folder, { settings, embeddings }));
  const index = openDatabase(join(folder, "search.db"));
  // IS NOT also counts chunks whose embedded_hash is null; with <> the sum would skip them. On an
  // empty table the row is isFilled 0 and waiting null, so the wait can't end before the first
  // chunk is there.
  const waiting = index.prepare(
    `SELECT count(*) > 0 AS isFilled, sum(embedded_hash IS NOT content_hash) AS waiting
     FROM chunks`,
  );
  // Indexing goes on in the background after create has returned, so the counts are polled for up
  // to 60 seconds.
  await vi.waitFor(() => expect(waiting.get()).toEqual({ isFilled: 1, waiting: 0 }), 60_000);
  index.close();
}

/** What a tool answers the model. */
async function call(name: string, args: unknown): Promise<Record<string, { title: string }[]>> {
  // The first reply makes the backend run the tool, the second ends the turn after the model has
  // received the result.
  server.reply({ calls: [{ name, arguments: args }] }, { text: "Done." });
  const { id } = await backend.chat.send({ text: "Look it up" });
  const result = backend.chat.transcript(id).messages.findLast((entry) => entry.role === "tool");
  return JSON.parse(result?.content ?? "");
}

test("the assistant finds by meaning, in notes, memories, old conversations and on the web", async () => {
  const store = new DocumentStore(join(folder, "documents.db"));
  store.create({ type: "note", title: "automobile", body: "automobile workshop automobile" });
  store.create({ type: "note", title: "bread", body: "flour water salt" });
  const claim = "likes the old automobile";
  store.create({ type: "memory", title: "m", body: claim, data: { claim }, tags: ["a"] });
  store.close();
  await open();

  // With two notes and a limit of 1, only the nearest may come back, and "semantic" alone shows
  // that no word matched.
  const found = await call("search", { query: "car", scope: "notes+calendar", limit: 1 });
  expect(found.results).toMatchObject([{ title: "automobile", matched: ["semantic"] }]);
  const { memories } = await call("memory_search", { query: "car", limit: 1 });
  expect(memories).toMatchObject([{ content: claim, tags: ["a"] }]);
  const web = await call("websearch", { query: "zeppelin" });
  expect(web.results).toMatchObject([{ title: "Page", citation: "web:https://a.test/" }]);

  await backend.chat.send({ text: "Tell me of marmalade" });
  // The keyword strategy needs no embeddings, and nothing here waits until the new conversation
  // has any.
  const old = await call("search", { query: "marmalade", scope: "history", strategy: "keyword" });
  expect(old.results).toMatchObject([{ title: "Tell me of marmalade", type: "conversation" }]);
});

test("a server that cannot search the web is asked once, then the tool is gone", async () => {
  const bare = await startModelServer();
  settings.update({ servers: [{ id: "own", name: "Own", url: bare.url, models: [] }] });
  backend = await DesktopBackend.create(backendOptions(folder, { settings, embeddings }));
  // Both calls come in one reply, so a single turn covers the failed search and the page that
  // can't be read.
  bare.reply({
    calls: [
      { name: "websearch", arguments: { query: "pancakes" } },
      { name: "webfetch", arguments: { url: "https://a.test" } },
    ],
  });
  const { id } = await backend.chat.send({ text: "Find a recipe for pancakes" });
  // One entry for each request to the model: the first still offers websearch, the one after the
  // failed search no longer does.
  const offered = bare.requests.map(({ tools }) =>
    tools!.some((tool) => tool.function.name === "websearch"),
  );
  expect(offered).toEqual([true, false]);
  const answers = JSON.stringify(backend.chat.transcript(id).messages);
  expect(answers).toContain("Web search is not available here");
  expect(answers).toContain("can't be read by way of this model server");
  // The teardown closes only the shared server, so this one is closed here.
  await bare.close();
});

test("a message takes the one note along that it is about, and nothing when none is", async () => {
  const store = new DocumentStore(join(folder, "documents.db"));
  const about = store.create({
    type: "note",
    title: "automobile",
    body: "automobile workshop ".repeat(8),
  });
  for (const title of ["bread", "music", "tickets"]) store.create({ type: "note", title });
  store.close();
  await open();

  const sent = async (text: string) => {
    const { id } = await backend.chat.send({ text });
    return backend.chat.transcript(id).messages.find((entry) => entry.role === "user");
  };
  const question = "car garage ".repeat(8);
  // Matching an array also compares its length, so a second hit would fail the test.
  expect((await sent(question))?.context?.hits).toMatchObject([{ docId: about.id, kind: "note" }]);
  expect(server.requests.at(-1)?.messages.at(-1)?.content).toContain("automobile workshop");
  expect((await sent("0000 1111 2222"))?.context).toBeUndefined();

  // The question itself is now an old conversation, and nearer than any note.
  await backend.close();
  // Opening again waits until the earlier conversations are indexed too, so they really compete
  // with the note.
  await open();
  const again = await sent(question);
  expect(again?.context?.hits.map((hit) => hit.source)).toEqual(["docs"]);

  // The backend stays open, so this also checks that the setting counts from the next message on.
  settings.update({ autoContext: false });
  expect((await sent(question))?.context).toBeUndefined();
});
