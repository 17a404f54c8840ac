/*
 * Exercises SearchService from outside: documents go into a DocumentStore, the service follows it
 * through a datasource, and searches show what reached the index. Each test gets a fresh store,
 * service and clock. Timers run on that clock, so waiting for the embedding loop or for an old web
 * answer means advancing it by hand. Changes to the store arrive later, which is why most tests
 * call flush before they search.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { cpuTimeMs } from "../../tests/stand-ins/cpu-time.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { wordEmbeddings } from "../../tests/stand-ins/embeddings.ts";
import { SqliteTaskStore } from "../agent/task-store.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { documentStoreDatasource, transcriptDatasource } from "./datasources.ts";
import { SearchService, type SearchServiceOptions } from "./search-service.ts";
import { LiveSearchUnavailableError, type LiveSource, type SourceDocument } from "./types.ts";

let store: DocumentStore;
let service: SearchService;
let clock: ReturnType<typeof controlledClock>;

/**
 * The options come last, so a test can add a model or an index file and still keep the controlled
 * clock.
 */
const serviceWith = (options: SearchServiceOptions = {}) =>
  new SearchService({ now: clock.now, timers: clock.timers, ...options });

beforeEach(() => {
  clock = controlledClock();
  store = new DocumentStore(":memory:");
  service = serviceWith();
  // Keeps expected failures out of the output and lets tests count what was logged.
  for (const level of ["error", "warn"] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => {
  // Some tests have closed the service themselves by now, so closing it twice must do no harm.
  service.close();
  store.close();
  vi.restoreAllMocks();
});

/**
 * Writes to the store alone. The service learns of it only if a datasource has been added.
 */
const note = (title: string, body = "") => store.create({ type: "note", title, body });
const titles = async (query: string, rest = {}) =>
  (await service.search({ query, ...rest })).map((hit) => hit.title);

/** A web in which every query finds one page, with a list of the queries. */
function aWeb() {
  const web = {
    queries: [] as string[],
    failure: undefined as Error | undefined,
    source: {
      id: "web",
      capability: "query-only",
      liveSearch: async (query: string): Promise<SourceDocument[]> => {
        // Recorded before the failure is thrown, so that failed attempts are counted too.
        web.queries.push(query);
        if (web.failure) throw web.failure;
        const url = `https://a.test/${query}`;
        return [
          { docId: url, uri: url, title: "Page", text: `all about ${query}`, type: "web-page" },
        ];
      },
    } satisfies LiveSource,
  };
  return web;
}

describe("a source that lists its documents", () => {
  test("is searched though one of its documents can't be read", async () => {
    note("Garden", "basil");
    const source = documentStoreDatasource(store);
    const bad = note("Bad", "basil");
    note("Balcony", "basil");
    // Only one id fails. Listing and subscription still come from the real source.
    const readDoc = async (id: string) => {
      if (id === bad.id) throw new Error("no text");
      return source.readDoc(id);
    };
    await service.addDatasource({ ...source, readDoc });
    // Sorted, because the order of the hits is not what is tested here.
    expect((await titles("basil")).sort()).toEqual(["Balcony", "Garden"]);
  });

  test("is searched from the start and followed from then on", async () => {
    const kept = note("Garden", "basil");
    const gone = note("Old", "basil");
    await service.addDatasource(documentStoreDatasource(store));
    expect(await titles("basil")).toHaveLength(2);

    store.delete(gone.id);
    store.update(kept.id, { body: "thyme" });
    note("New", "thyme");
    // Waits until the deletion, the update and the new note have been taken into the index.
    await service.flush();
    expect(await titles("basil")).toEqual([]);
    expect((await titles("thyme")).sort()).toEqual(["Garden", "New"]);
  });

  test("is there at once in the background, and a search waits for what was there", async () => {
    for (let n = 0; n < 300; n++) note(`N${n}`, "basil");
    await service.addDatasource(documentStoreDatasource(store), { background: true });
    // The call has returned before anything was indexed. Without the background option it would
    // return with the documents already searchable.
    expect(service.stats().chunks).toBe(0);
    note("New", "thyme");
    // The limit is above 300, so a missing note would show in the count.
    expect(await titles("basil", { limit: 400 })).toHaveLength(300);
    expect(await titles("thyme")).toEqual(["New"]);
  });

  test("leaves a closed index alone when it is still being read", async () => {
    for (let n = 0; n < 300; n++) note(`N${n}`, "basil");
    await service.addDatasource(documentStoreDatasource(store), { background: true });
    // Gives the background reading one turn of the event loop, so that closing falls into the
    // middle of it.
    await new Promise((resolve) => setImmediate(resolve));
    service.close();
    await service.whenIndexed();
    // The reading has nobody to report a failure to, so it would show up as a logged error.
    expect(console.error).not.toHaveBeenCalled();
  });

  test("is brought level at the next start, without writing what did not change", async () => {
    const folder = mkdtempSync(join(tmpdir(), "search-"));
    const indexPath = join(folder, "search.db");
    // Opens the same index file again with a new service, while the store lives on.
    const restart = async () => {
      service.close();
      service = serviceWith({ indexPath });
      await service.addDatasource(documentStoreDatasource(store));
    };
    const gone = note("Gone", "basil");
    note("Kept", "basil");
    await restart();
    // The service must be closed before the store changes. Otherwise it would hear of the changes
    // at once, and the next start would have nothing to catch up on.
    service.close();
    store.delete(gone.id);
    note("New", "basil");
    await restart();
    expect((await titles("basil")).sort()).toEqual(["Kept", "New"]);
    rmSync(folder, { recursive: true });
  });

  test("keeps what is written after it was listed", async () => {
    note("Before", "basil");
    const source = documentStoreDatasource(store);
    // This list is taken before "After" exists, and the source goes on returning it. The resync
    // therefore sees an indexed document that the list lacks, and must not take it for a deleted
    // one.
    const listed = [...source.listVersions()];
    await service.addDatasource({ ...source, listVersions: () => listed });
    note("After", "basil");
    await service.flush();
    await service.resync("docs");
    expect((await titles("basil")).sort()).toEqual(["After", "Before"]);
  });

  test("is registered once", async () => {
    await service.addDatasource(documentStoreDatasource(store));
    // The promise rejects, so the failure has to be awaited.
    await expect(service.addDatasource(documentStoreDatasource(store))).rejects.toThrow(
      "datasource already registered: docs",
    );
  });

  test("never holds the event loop for long, however much there is", async () => {
    // About 1080 characters, or 270 tokens, so that each note makes exactly one passage.
    const body = "A sentence of an ordinary note, with *some* emphasis. ".repeat(20);
    store.transaction(() => {
      for (let n = 0; n < 3000; n++) note(`Note ${n}`, `${body}${n}`);
    });
    let longest = 0;
    let last = cpuTimeMs();
    // The timer can only fire when the event loop is free, so the largest step between two beats
    // shows the longest stretch of uninterrupted work.
    const beat = setInterval(() => {
      longest = Math.max(longest, cpuTimeMs() - last);
      last = cpuTimeMs();
    }, 1);
    await service.addDatasource(documentStoreDatasource(store));
    store.transaction(() => {
      for (const { id } of store.list({ limit: 500 })) store.update(id, { body: "changed" });
    });
    // The transaction above blocks the loop itself. Starting the measure again keeps its time from
    // being blamed on the service.
    last = cpuTimeMs();
    await service.flush();
    clearInterval(beat);
    // The aim is 50 ms, but garbage collection may come in between.
    expect(longest).toBeLessThan(250);
    // The 500 changed notes replaced their old passages instead of adding to them.
    expect(service.stats().chunks).toBe(3000);
  });
});

describe("scopes", () => {
  beforeEach(async () => {
    service.defineScope("notes", { types: ["note"], sources: ["docs"] });
    // An empty scope sets no limits.
    service.defineScope("all", {});
    await service.addDatasource(documentStoreDatasource(store));
    note("N", "basil");
    store.create({ type: "todo", title: "T", body: "basil" });
    await service.flush();
  });

  test("narrow a search, together with its own filter", async () => {
    expect(await titles("basil", { scope: "notes" })).toEqual(["N"]);
    expect(await titles("basil", { scope: "notes", filter: { types: ["todo"] } })).toEqual([]);
    // The names are listed in alphabetical order, though "notes" was defined first.
    await expect(titles("basil", { scope: "x" })).rejects.toThrow(
      "unknown scope: x (available: all, notes)",
    );
  });

  test("keep the words of a private search from the web", async () => {
    const web = aWeb();
    await service.addDatasource(web.source);
    // This scope names no sources, only a type. That alone must be enough to keep the query on
    // this machine.
    service.defineScope("diary", { types: ["note"] });
    expect(await titles("basil", { scope: "diary" })).toEqual(["N"]);
    expect(web.queries).toEqual([]);
    // The same words without a scope do go to the web, which shows that the source was working all
    // along.
    expect(await titles("basil")).toContain("Page");
    expect(web.queries).toEqual(["basil"]);
  });
});

test("the note about somebody is found among a hundred chats that mention her", async () => {
  const tasks = new SqliteTaskStore(":memory:");
  // Each chat consists of little more than the name, so a hundred of them could fill the results
  // and push out the longer note.
  for (let n = 0; n < 100; n++) {
    tasks.createTask(`${n}`, JSON.stringify({ prompt: "Anna" }));
    tasks.appendMessage(`${n}`, { role: "user", content: "Anna" });
  }
  note("Choir", "Anna sings alto. She lives by the mill and has two cats.");
  await service.addDatasource(documentStoreDatasource(store));
  await service.addDatasource(transcriptDatasource(tasks));
  // The note has to appear without a filter as well as with one that leaves the chats out.
  for (const filter of [{}, { types: ["note"] }, { sources: ["docs"] }]) {
    expect(await titles("Anna", { filter })).toContain("Choir");
  }
  tasks.close();
});

describe("the web", () => {
  test("is asked once for the same words, until the answer is old", async () => {
    const web = aWeb();
    await service.addDatasource(web.source);
    const [hit] = await service.search({ query: "basil" });
    // The page is matched by its words too, not only as an answer of the live source.
    expect(hit).toMatchObject({
      citation: "web:https://a.test/basil",
      matched: ["keyword", "live"],
    });
    // Another spelling in capitals counts as the same query, so the list below still has one
    // entry.
    expect(await titles("Basil")).toEqual(["Page"]);
    expect(web.queries).toHaveLength(1);
    expect((await service.getDocument("web", "https://a.test/basil"))?.text).toContain("all about");

    // After fifteen minutes the stored answer is too old and the source is asked again.
    await clock.advance(15 * 60_000);
    await titles("BASIL");
    expect(web.queries).toHaveLength(2);
  });

  test("is said to be unavailable, and tried again", async () => {
    const web = aWeb();
    await service.addDatasource(web.source);
    web.failure = new LiveSearchUnavailableError();
    expect(await titles("basil")).toEqual([]);
    expect(service.unavailableLiveSources()).toEqual(["web"]);
    web.failure = undefined;
    // The failure was not kept as an answer: the same words are sent again at once, and success
    // clears the mark.
    expect(await titles("basil")).toEqual(["Page"]);
    expect(service.unavailableLiveSources()).toEqual([]);
  });
});

describe("search by meaning", () => {
  // A new object for each test, because some of them change its model or make it fail.
  const embeddings = () => wordEmbeddings([["car", "automobile"]]);

  test("finds other words for the same thing once passages are embedded", async () => {
    service = serviceWith({ embeddings: embeddings() });
    await service.addDatasource(documentStoreDatasource(store));
    note("Garage", "the automobile needs oil");
    note("Kitchen", "oven and pots");
    await service.flush();
    // The note says "automobile", and until it has a vector only its words can match.
    expect(await titles("car")).toEqual([]);

    service.startEmbedLoop();
    // Fifteen seconds on the controlled clock are enough for the loop to embed both notes.
    await clock.advance(15_000);
    expect(service.stats().embedded).toBe(2);
    const [hit] = await service.search({ query: "car oil", strategy: "semantic" });
    expect(hit).toMatchObject({ title: "Garage", matched: ["semantic"] });
    expect(hit?.semanticSimilarity).toBeGreaterThan(0.5);
    // The passage begins with the title, as the chunker builds it.
    expect(hit?.excerpt).toBe("Garage\n\nthe automobile needs oil");
  });

  test("starts anew with another model, also when nothing was written since", async () => {
    const model = embeddings();
    service = serviceWith({ embeddings: model });
    await service.addDatasource(documentStoreDatasource(store));
    note("Garage", "the automobile needs oil");
    await service.flush();
    expect(await service.pumpEmbeddings()).toBe(1);
    // Nothing is left to embed, so a second round does no work.
    expect(await service.pumpEmbeddings()).toBe(0);
    // Vectors of different models can't be compared, so a new name makes the existing ones
    // worthless, though the note itself is unchanged.
    model.modelId = "other words";
    expect(await service.pumpEmbeddings()).toBe(1);
  });

  test("goes on by words when the model fails, and stops trying only when told", async () => {
    const failing = embeddings();
    service = serviceWith({ embeddings: failing });
    await service.addDatasource(documentStoreDatasource(store));
    note("Garage", "oil");
    await service.flush();
    service.startEmbedLoop();

    // An error that doesn't say whether to retry is taken as passing: the pump returns 0 and one
    // timer stays armed for another attempt.
    failing.failure = new Error("busy");
    expect(await service.pumpEmbeddings()).toBe(0);
    expect(clock.armed).toBe(1);
    await clock.advance(60_000);
    // The failure lasts through a minute of retries, yet it is reported a single time.
    expect(console.warn).toHaveBeenCalledTimes(1);
    failing.failure = undefined;
    expect(await service.pumpEmbeddings()).toBe(1);
    // This is the signal to give up. The search still answers by words, since it needs no vector
    // for them.
    failing.failure = Object.assign(new Error("no such model"), { retryable: false });
    expect(await titles("oil")).toEqual(["Garage"]);
    // Gives the pump a passage to embed, so that it meets the final error and disarms the timer.
    note("More");
    await service.flush();
    await service.pumpEmbeddings();
    expect(clock.armed).toBe(0);
  });

  test("survives being closed while the model works", async () => {
    // Replaced by the promise's own resolve function once embed is called, which lets the test
    // decide when the model answers.
    let finish = (_: number[][]) => {};
    const slow = { embed: () => new Promise<number[][]>((resolve) => (finish = resolve)) };
    service = serviceWith({ embeddings: slow });
    await service.addDatasource(documentStoreDatasource(store));
    note("A");
    await service.flush();
    const pump = service.pumpEmbeddings();
    // The order matters: the service is closed while the pump still waits, and only then does the
    // vector arrive. It must be dropped, so the count is 0.
    service.close();
    finish([[1, 0]]);
    expect(await pump).toBe(0);
  });
});

describe("a damaged index", () => {
  let folder: string;
  let indexPath: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "search-"));
    indexPath = join(folder, "search.db");
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  test("that can't be opened is made anew", async () => {
    // Plain text instead of a database, so opening the file fails at once.
    writeFileSync(indexPath, "no database ".repeat(1000));
    note("A", "basil");
    service = serviceWith({ indexPath, key: Buffer.alloc(32, 1) });
    await service.addDatasource(documentStoreDatasource(store));
    expect(await titles("basil")).toEqual(["A"]);
  });

  test("that fails later is filled again from its sources", async () => {
    for (let n = 0; n < 400; n++) note(`N${n}`, `basil ${"filler text ".repeat(40)}${n}`);
    service = serviceWith({ indexPath });
    await service.addDatasource(documentStoreDatasource(store));
    // Closing releases the file before the test writes into it directly.
    service.close();

    const { openSync, writeSync, closeSync, statSync } = await import("node:fs");
    // Opens the file for writing without emptying it.
    const file = openSync(indexPath, "r+");
    // Leaves the first pages intact. They contain the names of the tables, so the file can still be
    // opened.
    const from = 20 * 4096;
    // Overwrites everything after the first 81,920 bytes, so the damage shows only when those
    // pages are read.
    writeSync(file, Buffer.alloc(statSync(indexPath).size - from, 0xff), 0, undefined, from);
    closeSync(file);

    service = serviceWith({ indexPath });
    await service.addDatasource(documentStoreDatasource(store));
    // The result isn't checked, because this search may be the one that runs into the damage. The
    // flush then waits for the index to be filled again.
    await titles("basil");
    await service.flush();
    expect(await titles("basil", { limit: 20 })).toHaveLength(20);
    // One passage for each of the 400 notes: nothing is missing and nothing was added twice.
    expect(service.stats().chunks).toBe(400);
  });
});
