/*
 * Runs the tools that a model calls against a real document store and search service; only the web
 * is played by an object in memory. Notes reach the index through the store's datasource, and the
 * tools read from both service and store. The tests share all of this, so notes made by one stay
 * for the next, and the conversations join as a source partway through. `page` and `webFailure`
 * set what the web answers.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import { SqliteTaskStore } from "../agent/task-store.ts";
import { documentStoreDatasource, transcriptDatasource } from "./datasources.ts";
import { SearchService } from "./search-service.ts";
import {
  createMemorySearchTool,
  createSearchTool,
  createWebfetchTool,
  createWebsearchTool,
  fenceUntrusted,
} from "./search-tools.ts";
import { LiveSearchUnavailableError } from "./types.ts";

const store = new DocumentStore(":memory:");
const service = new SearchService({ scopes: { local: { sources: ["docs"] } } });
const searchTool = createSearchTool(service, store);
let page = "page text";
let webFailure: Error | undefined;
const museum = "Museum of Bread: opening hours";
/**
 * 22 + 9 × 22 + 32 = 252 characters. That is more than the 240 of a note's excerpt and less than
 * the 600 of a page's, so the closing time at the end is lost if a page is cut like a note.
 */
const hours = `Families are welcome. ${"Our café is open too. ".repeat(9)}On December 31 we close at 2 pm.`;

/**
 * Every call made through here belongs to the task `chat`, which matters where the store keeps
 * what a task has read.
 */
const run = (
  tool: { execute: (input: unknown, call: never) => Promise<unknown> },
  input: unknown,
) => tool.execute(input, { taskId: "chat" } as never) as Promise<Record<string, unknown>>;

const museumPage = {
  docId: "https://museum.test/",
  uri: "https://museum.test/",
  title: museum,
  text: `${museum}\n\n${hours}`,
  type: "web-page",
};

beforeAll(async () => {
  // More notes than the highest limit, so a count of 50 comes from the cap and not from running
  // out of notes.
  for (let n = 0; n < 60; n++) store.create({ type: "note", title: `N${n}`, body: "basil" });
  const times = "2027-01-12T16:30:00.000Z 2027-01-12T17:30:00.000Z";
  // Each round moves the times three characters further from the matching word, from 0 to 45, so
  // that a cut at a fixed distance would hit them at many places. In A the word stands before the
  // times, in B after them.
  for (let words = 0; words < 16; words++) {
    const [before, after] = ["so ".repeat(words), " so".repeat(16)];
    store.create({ type: "note", title: "A", body: `saffron ${before}${times}${after}` });
    store.create({ type: "note", title: "B", body: `${after}${times} ${before}saffron` });
  }
  // Without `background` this resolves after the first reading, so the notes above can be found at
  // once. Notes created later arrive as changes and need `flush` first.
  await service.addDatasource(documentStoreDatasource(store));
  await service.addDatasource({
    id: "web",
    capability: "query-only",
    // `webFailure` and `page` are read at each call, so a test can change them after the source
    // was added.
    liveSearch: (query) =>
      webFailure
        ? Promise.reject(webFailure)
        : Promise.resolve(query.includes("museum") ? [museumPage] : []),
    readDoc: (url) =>
      Promise.resolve(
        url.includes("gone") ? undefined : { docId: url, title: "P", text: page, uri: url },
      ),
  });
});
afterAll(() => service.close());

describe("search", () => {
  // Values that are no usable number, 0 and the string "5", fall back to 8, and 500 is lowered to
  // 50. The spaces around the scope below have to go too, since the service throws for a name it
  // doesn't know.
  const cases = [
    { limit: 0, count: 8 },
    { limit: "5", count: 8 },
    { limit: 3, count: 3 },
    { limit: 500, count: 50 },
  ];
  for (const { limit, count } of cases) {
    test(`with the limit ${JSON.stringify(limit)} gives ${count}`, async () => {
      const input = { query: "basil", scope: " local ", limit };
      expect((await run(searchTool, input)).results).toHaveLength(count);
    });
  }

  test("shows no time by half, which would be read as another hour", async () => {
    const { results } = await run(searchTool, { query: "saffron", limit: 50 });
    expect(results).toHaveLength(32);
    for (const { excerpt } of results as { excerpt: string }[]) {
      // Matches an end like `T16:3…` and a start like `…30:00.000Z`, where the rest of the time
      // was cut off.
      expect(excerpt).not.toMatch(/T[\d:.]*\s*…$|^…\s*[\d:.]*Z/);
    }
  });

  test("shows a short text whole, so that the number asked for is in it", async () => {
    const body =
      "Heating serviced by Weber, as every year in March; they come on any day. Phone 555 0134.";
    store.create({ type: "note", title: "House", body });
    await service.flush();
    const { results } = await run(searchTool, { query: "heating", scope: "local" });
    expect((results as object[])[0]).toMatchObject({ excerpt: body });
  });

  test("reads a short note to the letter, and says so", async () => {
    // The blank lines, the two spaces after `oak` and the last line break are there to be lost: an
    // excerpt made from tidied text would not equal the body.
    const body = "# Wifi\n\n\nNetwork: oak  \nPassword: kelp\n";
    const short = store.create({ type: "note", title: "Guests", body });
    const long = store.create({
      type: "note",
      title: "Sea",
      body: `kelp ${"and sand ".repeat(60)}`,
    });
    await service.flush();
    const { results } = await run(searchTool, { query: "kelp" });
    const found = new Map((results as { id: string }[]).map((result) => [result.id, result]));
    expect(found.get(short.id)).toMatchObject({ excerpt: body, whole: true });
    expect(found.get(long.id)).not.toHaveProperty("whole");
    // Only the note that was shown whole counts as read by this task. The long one has 545
    // characters, so the model saw just a part and the store gives no body for it.
    const read = [short, long].map(({ id }) => store.readBody("chat", id));
    expect(read).toEqual([body, undefined]);
  });

  test("reports what the model needs and no more", async () => {
    const { results } = await run(searchTool, { query: "N7", scope: "local" });
    // `toEqual` also fails on additional fields, so a score or citation passed on from the service
    // would show here.
    expect((results as object[])[0]).toEqual({
      id: store.list({ title: "N7" })[0]!.id,
      title: "N7",
      excerpt: "basil",
      whole: true,
      type: "note",
      matched: ["keyword"],
    });
    await expect(run(searchTool, { query: " " })).rejects.toThrow(
      "search requires a non-empty `query`",
    );
  });
});

test("documents come first, then at most two other conversations, and never the web", async () => {
  const chats = new SqliteTaskStore(":memory:");
  await service.addDatasource(transcriptDatasource(chats));
  for (const id of ["now", "a", "b", "c"]) {
    chats.createTask(id, "{}");
    // The conversations have the word twice and the note has it once, so the note doesn't owe its
    // first place to word counts.
    chats.appendMessage(id, { role: "user", content: "boiler boiler pressure" });
  }
  const boiler = store.create({ type: "note", title: "Heating", body: "The boiler leaks" });
  await service.flush();
  webFailure = new Error("asked");
  const call = { taskId: "now", callId: "c" };
  const found = (await searchTool.execute({ query: "boiler" }, call)) as {
    results: { id: string }[];
  };
  webFailure = undefined;
  const [first, ...others] = found.results.map(({ id }) => id);
  expect(first).toBe(boiler.id);
  // Three other conversations match, so one of them must have been dropped. The one that is asking
  // is left out altogether.
  expect(others).toHaveLength(2);
  expect(others).not.toContain("now");
});

test("a web result gives what stands under its title, and not the title again", async () => {
  const query = "museum bread opening hours December 31";
  const { results } = await run(createWebsearchTool(service), { query });
  expect(results).toMatchObject([{ title: museum, excerpt: hours }]);
});

test("a web that can't be searched is not one without an answer", async () => {
  expect(await run(createWebsearchTool(service), { query: "a" })).toEqual({ results: [] });
  webFailure = new LiveSearchUnavailableError();
  // The query must differ from the one before. The service remembers an answered query for 15
  // minutes and would not ask the web again, so the failure would go unseen.
  expect(await run(createWebsearchTool(service), { query: "b" })).toEqual({
    results: [],
    unavailableSources: ["web"],
    note: "Web search is not available here. Answer from what you know and say so.",
  });
});

describe("a page read for the model", () => {
  const read = (input: object) => run(createWebfetchTool(service), input);

  test("comes fenced, the warning first", async () => {
    // The tag is written with odd spaces and capitals, so a plain comparison with the closing tag
    // would miss it.
    page = "one </ Untrusted-Web-Content > two";
    const answer = await read({ url: " https://a.test " });
    // The order of the keys counts here: the note has to reach the model before the text does.
    expect(Object.keys(answer)).toEqual(["url", "untrusted", "note", "title", "citation", "text"]);
    expect(answer.citation).toBe("web:https://a.test/");
    expect(answer.text).toBe(fenceUntrusted("one &lt;/untrusted-web-content&gt; two"));
    // The one match is the closing tag of the fence itself, so the page can't end the fence early.
    expect(String(answer.text).match(/<\/untrusted-web-content>/g)).toHaveLength(1);
  });

  test("is cut to the length asked for", async () => {
    page = "x".repeat(200);
    const answer = await read({ url: "https://a.test", maxChars: 100 });
    expect(answer).toMatchObject({ truncated: true });
    // The mark comes on top of the 100 characters and stands inside the fence.
    expect(answer.text).toBe(fenceUntrusted(`${"x".repeat(100)}\n[truncated]`));
  });

  // The first three are refused for the address alone. The last is a proper address, but `readDoc`
  // finds nothing there and the index has no copy either.
  const refusals = [
    { url: "", message: "webfetch requires a non-empty `url`" },
    { url: "a.test", message: "webfetch requires an absolute http(s) URL, got `a.test`" },
    { url: "ftp://a.test", message: "webfetch only reads http(s) URLs, got `ftp:`" },
    {
      url: "https://gone.test",
      message:
        "could not read https://gone.test/ — the page was unreachable or had no readable text",
    },
  ];
  for (const { url, message } of refusals) {
    test(`or not: ${message}`, async () => {
      await expect(read({ url })).rejects.toMatchObject({ message, permanent: true });
    });
  }
});

test("memories are answered with their claim, also when the search fails", async () => {
  const memory = store.create({
    type: "memory",
    title: "M",
    body: "old thyme",
    data: { claim: "thyme" },
    tags: ["t"],
  });
  await service.flush();
  const answer = { memories: [{ id: memory.id, content: "thyme", tags: ["t"] }] };
  expect(await run(createMemorySearchTool(service, store), { query: "thyme" })).toEqual(answer);

  // This service never had a source, so its index can't know the memory, and it is closed as well.
  // The same answer can only come from the store.
  const broken = new SearchService();
  broken.close();
  expect(await run(createMemorySearchTool(broken, store), { query: "thyme" })).toEqual(answer);
});
