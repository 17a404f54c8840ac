/*
 * Runs small scripts through `ScriptRunner` in a real QuickJS engine and checks both their results
 * and the messages that they fail with. Tools and network are mostly functions written in the
 * test, and documents live in memory. The tests of `nodeFetch` instead talk to short-lived HTTP
 * servers on this computer, which listen on port 0 so that the system picks a free one. Most tests
 * share one engine, which is closed after the last of them.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import { toGrant } from "./grants.ts";
import { QuickJsSandbox } from "./quickjs-sandbox.ts";
import { nodeFetch } from "./sandbox-fetch.ts";
import { ScriptRunner } from "./script-runner.ts";

const engine = new QuickJsSandbox();
afterAll(() => engine.close());

test("a script that calls itself comes to an end", async () => {
  let runs = 0;
  const grant = toGrant({ tools: ["again"] });
  // This and `runner` refer to each other. That works because `runner` is read only when the
  // function is called, and the written type spares TypeScript a circular inference.
  const again: () => Promise<unknown> = async () => {
    runs++;
    const { result } = await runner.run("again", "return await tools.again()", grant, null);
    if (!result.ok) throw new Error(result.error.message);
    return result.value;
  };
  const runner = new ScriptRunner({ engine, executeTool: again });
  await expect(again()).rejects.toThrow("again was called through too many other scripts");
  // Four nested runs are allowed, so the fifth call is counted but refused before its script
  // starts, and the count ends at 5.
  expect(runs).toBeLessThan(10);
});

test("a run tells what it used, and a grant that nobody can give runs nothing", async () => {
  const runner = new ScriptRunner({ engine, executeTool: async () => 1 });
  const run = (grant: object) =>
    runner.run(
      "s",
      "await tools.a(); await tools.fetch({ url: 'https://b.example' })",
      toGrant(grant),
      null,
    );
  // The grant has the tool but only another host, so the first call succeeds and the second is
  // recorded as denied.
  const { result, audit } = await run({ tools: ["a"], network: ["a.example"] });
  expect(result).toMatchObject({ ok: false, error: { kind: "host-call", permanent: true } });
  expect(audit).toMatchObject([
    { kind: "tool", name: "a", ok: true },
    {
      kind: "denied",
      name: "fetch",
      detail: "host b.example is not on the network allowlist",
      ok: false,
    },
  ]);
  // Here the promise itself rejects, because the grant is checked before the engine gets the
  // script.
  await expect(run({ tools: ["script_run"] })).rejects.toThrow("grants may not include");
});

test("a run that fails half way says what it has done by then, so that nobody does it twice", async () => {
  const runner = new ScriptRunner({ engine, store: new DocumentStore(":memory:") });
  const source = (end: string) =>
    `await tools.store_list({}); await tools.store_create({ type: "note", title: "One" }); ${end}`;
  const run = (end: string) => runner.run("s", source(end), toGrant({ doc_types: ["note"] }), null);
  // `store_list` isn't mentioned, since only calls that change something count as done. A run that
  // succeeds keeps its result without any such addition.
  expect((await run("throw new Error('no entries')")).result).toMatchObject({
    error: { message: expect.stringMatching(/^no entries — done before that: create note \S+$/) },
  });
  expect((await run("return 1")).result).toMatchObject({ value: 1 });
});

test("a run that nobody wants any more does nothing more, nor do the scripts that it called", async () => {
  const store = new DocumentStore(":memory:");
  // The pause of 300 ms is longer than the 250 ms between two looks at `isWanted`, so each further
  // round asks again before it writes.
  const work =
    'for (let at = 0; at < 9; at++) { await tools.store_create({ type: "note", title: "One" }); await new Promise((next) => setTimeout(next, 300)); }';
  const grant = toGrant({ doc_types: ["note"], tools: ["inner"] });
  // The inner run is given no `isWanted` of its own. It stops only because the runner also asks
  // the run that called it.
  const executeTool = (): Promise<unknown> => runner.run("inner", work, grant, {});
  const runner = new ScriptRunner({ engine, store, executeTool });
  // Turns false with the second note, so the third `store_create` is refused and two notes remain.
  const isWanted = () => store.list().length < 2;
  const run = (source: string) => runner.run("outer", source, grant, {}, isWanted);
  // The outer script succeeds: its tool returns the inner outcome as a value, with the failure
  // inside, instead of throwing.
  expect((await run("return await tools.inner()")).result).toMatchObject({
    value: { result: { error: { message: expect.stringContaining("the script was stopped") } } },
  });
  expect(store.list()).toHaveLength(2);
});

test("a plugin that sleeps in all its timers holds up no other", async () => {
  // An engine of its own, so that closing it early doesn't end the one that the other tests share.
  const own = new QuickJsSandbox();
  const runner = new ScriptRunner({ engine: own });
  const sleep = "await new Promise((next) => setTimeout(next, 25_000))";
  let hasSlept = false;
  const sleeping = Array.from({ length: 20 }, (_, at) =>
    runner.run(`hog#${at}`, sleep, toGrant({}), {}).then(
      () => (hasSlept = true),
      () => {},
    ),
  );
  expect((await runner.run("other", "return 1", toGrant({}), {})).result).toMatchObject({
    value: 1,
  });
  // Still false, so the answer came while the others slept and not after their 25 seconds.
  expect(hasSlept).toBe(false);
  // Closed before the sleeping runs are awaited, as the test would otherwise have to sit out their
  // timers.
  await own.close();
  await Promise.all(sleeping);
});

test("only a host that the grant names may be one of the home network", async () => {
  const server = createServer((_, response) => response.end("warm")).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://localhost:${(server.address() as AddressInfo).port}/`;
  expect(await nodeFetch({ url, isNamed: true })).toMatchObject({ text: "warm" });
  await expect(nodeFetch({ url, isNamed: false })).rejects.toThrow("local or private");
  server.close();

  const asked: unknown[] = [];
  const runner = new ScriptRunner({
    engine,
    fetchImpl: async ({ isNamed }) => {
      asked.push(isNamed);
      return { status: 200, headers: {}, text: "" };
    },
  });
  const source = 'await tools.fetch({ url: "https://nas.home.example/" })';
  // The first entry is the host's own name, in other letter case, and counts as naming it. The
  // pattern lets the request through too, but names no host.
  for (const network of [["NAS.home.example"], ["*.home.example"]]) {
    await runner.run("s", source, toGrant({ network }), null);
  }
  expect(asked).toEqual([true, false]);
});

test("what a script sends arrives whole, whatever the method and the length that it names", async () => {
  const server = createServer((request, response) => request.pipe(response)).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // "Größe" has five characters but seven bytes in UTF-8, so a length of 5 taken from the script
  // would cut off the end. The server sends back what it received.
  for (const wanted of [
    { method: "DELETE" },
    { method: "PUT", headers: { "Content-Length": "5" } },
  ]) {
    expect(await nodeFetch({ url, body: "Größe", ...wanted })).toMatchObject({ text: "Größe" });
  }
  server.close();
});

test("a script learns that a site is up, also from one that packs its pages", async () => {
  const server = createServer((_, response) => {
    // The header promises gzip, but an answer to HEAD has no body, so there is nothing to unpack.
    response.writeHead(200, { "content-encoding": "gzip" }).end();
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  expect(await nodeFetch({ url, method: "HEAD" })).toMatchObject({ status: 200, text: "" });
  server.close();
});

test("a script reads the umlauts of a page in an old encoding, or that only says so", async () => {
  const server = createServer(({ url }, response) => {
    response.setHeader("content-type", "text/csv; charset=ISO-8859-1");
    // Both paths claim ISO-8859-1, but only `/old` keeps to it. Its single byte for "ö" isn't
    // valid UTF-8 there, which is how `nodeFetch` tells the two apart.
    response.end(Buffer.from("Größe", url === "/old" ? "latin1" : "utf8"));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  for (const path of ["old", "new"]) {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/${path}`;
    expect(await nodeFetch({ url })).toMatchObject({ text: "Größe" });
  }
  server.close();
});

test("a run whose time ends while a tool is at work says that the tool may have acted", async () => {
  // `pay` never answers, so it is still under way when the time is up, whereas `order` is already
  // recorded as done.
  const executeTool = async (name: string) => (name === "pay" ? new Promise(() => {}) : 1);
  const runner = new ScriptRunner({ engine, executeTool, limits: { wallMs: 3_000 } });
  const source = "await tools.order(); await tools.pay()";
  const { result } = await runner.run("s", source, toGrant({ tools: ["order", "pay"] }), {});
  expect(result).toHaveProperty(
    "error.message",
    "wall-clock limit exceeded (3000ms) — done before that: order — not answered yet, and may have acted: pay",
  );
});

// Only a POST whose connection broke may have reached the shop. A refused connection carried no
// request, and a GET changes nothing even if it arrived.
test.each([
  {
    method: "POST",
    code: "ECONNRESET",
    end: "no line — not answered yet, and may have acted: fetch",
  },
  { method: "POST", code: "ECONNREFUSED", end: "no line" },
  { method: "GET", code: "ECONNRESET", end: "no line" },
])(
  "a run says whether its $method that failed with $code may have acted",
  async ({ method, code, end }) => {
    // The code is set on the error object, as Node does for its own network errors.
    const fetchImpl = () => Promise.reject(Object.assign(new Error("no line"), { code }));
    const runner = new ScriptRunner({ engine, fetchImpl });
    const source = `await tools.fetch({ url: "https://shop.example/", method: "${method}" })`;
    const { result } = await runner.run("s", source, toGrant({ network: ["shop.example"] }), {});
    expect(result).toHaveProperty("error.message", `tool fetch failed: ${end}`);
  },
);
