/*
 * Exercises the functions a script gets from its grant, the matching of hosts and the wording of
 * grants. Most tests build a scene with an in-memory store and then use only what the grant
 * offers, called by name as a script would do it, while the store itself stands in for the user's
 * own edits. The network tests need the local server that is started before them and share its
 * address. Grants and host patterns are also checked directly, and the request budget runs on a
 * clock that the test sets.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import { buildCapabilityApi, createAuditLog } from "./capability-api.ts";
import {
  assertGrantAllowed,
  EMPTY_GRANT,
  grantExpansions,
  hostAllowed,
  toGrant,
} from "./grants.ts";
import { nodeFetch, rateLimitedFetch } from "./sandbox-fetch.ts";

/**
 * Each call has a store and an audit log of its own. Against a grant for habits in work, “mine”
 * matches, “elsewhere” fails by its space alone and “other” by its type alone, so both halves of
 * the scope check are tested apart.
 */
function scene(grant: object) {
  const store = new DocumentStore(":memory:");
  const changes: string[] = [];
  const make = (title: string, type: string, space: string) => store.create({ title, type, space });
  const documents = {
    mine: make("mine", "habit", "work"),
    elsewhere: make("elsewhere", "habit", "home"),
    other: make("other", "note", "work"),
  };
  // Listening starts after the three documents are made, so the list holds only changes that the
  // test itself causes.
  store.onChange(({ kind }) => changes.push(kind));
  const audit = createAuditLog();
  const api = buildCapabilityApi({
    grant: toGrant(grant),
    audit,
    store,
    fetch: nodeFetch,
    // The grant's tools are offered only if there is an executor. This one answers with the tool's
    // name.
    executeTool: async (name) => name,
  });
  // The name has to be one that the grant offers. For another the map has no entry, and the call
  // throws at once instead of rejecting.
  const call = (name: string, input?: unknown) => api.get(name)!(input);
  return { store, changes, documents, audit, api, call };
}
const habitsAtWork = { doc_types: ["habit"], spaces: ["work"] };

test("a script finds what its grant names and nothing else", () => {
  expect([...scene({}).api.keys()]).toEqual([]);
  expect([...scene({ tools: ["a"], network: ["x.example"] }).api.keys()]).toEqual(["a", "fetch"]);
  // One document type brings all seven store functions. Types and spaces are checked inside each
  // call, not by leaving functions out.
  expect([...scene({ doc_types: ["habit"] }).api.keys()]).toHaveLength(7);
});

// The first text continues the script's older reading, so the user's addition has to be merged
// into it. The other two already contain the user's sentence from the list and must be stored
// exactly as written.
test.each([
  {
    from: "its first reading",
    written: "Dear Grandpa\n\nBye",
    stays: "Dear Grandpa, we saw lions.\n\nBye",
  },
  {
    from: "the list",
    written: "Dear Grandpa, we saw tigers.",
    stays: "Dear Grandpa, we saw tigers.",
  },
  {
    from: "the list, in capitals",
    written: "DEAR GRANDPA, WE SAW LIONS.",
    stays: "DEAR GRANDPA, WE SAW LIONS.",
  },
])(
  "what the user wrote before a script listed again stays once when it writes from $from",
  async ({ written, stays }) => {
    const { store, call } = scene({ doc_types: ["note"] });
    const { id } = store.create({ type: "note", title: "Letter", body: "Dear Grandpa" });
    await call("store_get", { id });
    store.update(id, { body: "Dear Grandpa, we saw lions." });
    // Listing counts as reading, so the script now knows two texts of the letter. Doing it twice
    // must not push out the first one, which the first case still starts from.
    await call("store_list");
    await call("store_list");
    await call("store_update", { id, body: written });
    expect(store.get(id)!.body).toBe(stays);
  },
);

test("documents outside the grant cannot be seen, changed or made", async () => {
  const { call, documents, changes, audit } = scene(habitsAtWork);
  const { elsewhere, other } = documents;
  for (const { id } of [elsewhere, other]) {
    // Reading answers null, just as for an id that doesn't exist, while the functions below
    // reject.
    expect(await call("store_get", { id })).toBeNull();
    for (const name of ["store_update", "store_delete", "store_links"]) {
      await expect(call(name, { id, title: "x" })).rejects.toThrow(
        `capability denied: document ${id} is not in scope`,
      );
    }
  }
  // The third case names no space, so the store's default, personal, would apply, and that is
  // outside the grant too.
  const refused = [
    ["store_create", { type: "note", title: "x" }, "docType note is not granted"],
    ["store_create", { type: "habit", title: "x", space: "home" }, "space home is not granted"],
    ["store_create", { type: "habit", title: "x" }, "default space personal is not granted"],
    ["store_update", { id: documents.mine.id, space: "home" }, "space home is not granted"],
    ["store_list", { type: "note" }, "docType note is not granted"],
    ["store_list", { space: "home" }, "space home is not granted"],
    ["store_search", { query: "mine", space: "home" }, "space home is not granted"],
  ] as const;
  for (const [name, input, reason] of refused) {
    await expect(call(name, input)).rejects.toMatchObject({
      message: `capability denied: ${reason}`,
      permanent: true,
    });
  }
  expect(changes).toEqual([]);
  // The reads that answered null left no entry either, since a read is recorded only when it hands
  // out a document.
  expect(audit.entries.filter(({ kind }) => kind !== "denied")).toEqual([]);
  // Searching drops a type that isn't granted, where listing refuses it. This has to come after
  // the audit check, because even a search without hits is recorded as a store entry.
  expect(await call("store_search", { query: "other elsewhere", types: ["note"] })).toEqual([]);
});

test("what the user writes while a script works on a note stays", async () => {
  const { call, store, documents } = scene({ doc_types: ["note"] });
  const { id } = documents.other;
  store.update(id, { body: "Dear Grandpa" });
  await call("store_get", { id });
  store.update(id, { body: "Dear Grandpa, we saw lions." });
  // The second round goes on from the script's own first text, not from the stored one. Its longer
  // ending must replace “Signed”, and the lions must neither vanish nor appear twice.
  for (const end of ["Signed", "Signed and sealed"]) {
    await call("store_update", { id, body: `Dear Grandpa\n\n${end}` });
    expect(store.get(id)?.body).toBe(`Dear Grandpa, we saw lions.\n\n${end}`);
  }
});

test("and stands there once, if the script goes on with what its update answered", async () => {
  const { call, store, documents } = scene({ doc_types: ["note"] });
  const { id } = documents.other;
  store.update(id, { body: "Dear Grandpa" });
  await call("store_get", { id });
  store.update(id, { body: "Dear Grandpa\n\nWe saw lions." });
  // An update without a body answers with the text that the script knew, here “Dear Grandpa”
  // without the lions. That is why only this part comes back in capitals below.
  const { body } = (await call("store_update", { id, tags: ["sent"] })) as { body: string };
  await call("store_update", { id, body: body.toUpperCase() });
  expect(store.get(id)?.body).toBe("DEAR GRANDPA\n\nWe saw lions.");
});

test("a script finds a document by the tag that it gave it", async () => {
  const { call } = scene({ doc_types: ["habit"] });
  await call("store_create", { type: "habit", title: "Run", tags: ["Daily"] });
  // The tag is stored as “daily”. The search finds it only because the tag in the query is brought
  // into the same form.
  expect(await call("store_list", { tag: "Daily" })).toMatchObject([{ title: "Run" }]);
});

test("a limit counts only what the script may see", async () => {
  const { call, store } = scene(habitsAtWork);
  // These are newer than “mine” but out of scope. If the limit were applied before the scope, one
  // of them would use it up and the script would get nothing.
  for (let n = 0; n < 10; n++) store.create({ type: "habit", title: `run ${n}`, space: "home" });
  expect(await call("store_list", { limit: 1 })).toMatchObject([{ title: "mine" }]);
  store.create({ type: "habit", title: "run at work", space: "work" });
  expect(await call("store_search", { query: "run", limit: 1 })).toMatchObject([
    { title: "run at work" },
  ]);
});

test("a script cannot write what would break the screens", async () => {
  const { call } = scene({ doc_types: ["habit"] });
  const bad = [
    { title: 5 },
    { title: "x", data: [1] },
    { title: "x", tags: "a" },
    { title: "x", body: {} },
    {},
  ];
  // The type is valid in each case, so the refusal comes from the other fields. The empty object
  // fails because a title is required.
  for (const input of bad)
    await expect(call("store_create", { type: "habit", ...input })).rejects.toThrow(/must be/);
  const made = await call("store_create", {
    type: "habit",
    title: "x",
    id: "chosen",
    createdAt: "1999-01-01",
    data: null,
  });
  // An id or a creation date from the script causes no error. It is just not among the fields that
  // are taken over.
  expect(made).not.toMatchObject({ id: "chosen" });
});

test("what is new in a grant is said in words, and narrowing says nothing", () => {
  const wide = toGrant({
    tools: ["a", "b"],
    doc_types: ["t"],
    network: ["x.example", "recipes.localhost"],
    effects: ["sound"],
  });
  expect(grantExpansions(EMPTY_GRANT, wide)).toEqual([
    "sending what it reads to the internet",
    "tool a",
    "tool b",
    "reading, changing and deleting documents of type t",
    "network access to x.example",
    "network access to programs on this computer or in your home network (recipes.localhost)",
    "effect sound",
  ]);
  // Gives only the first sentence, which is where the warning about the internet stands when there
  // is one. The first pair of tools below doesn't cause it, the second does.
  const asks = (...tools: string[]) => grantExpansions(EMPTY_GRANT, toGrant({ tools }))[0];
  expect(asks("note_list", "search")).toBe("tool note_list");
  expect(asks("note_list", "note_helper")).toMatch("to the internet");
  expect(grantExpansions(wide, toGrant({ tools: ["a"], spaces: ["s"] }))).toEqual([]);
  // No list of spaces means all spaces, so dropping the list widens the grant. An empty list means
  // none, so the next line gains one space.
  expect(grantExpansions(toGrant({ spaces: ["s"] }), toGrant({}))).toEqual(["all spaces"]);
  expect(grantExpansions(toGrant({ spaces: [] }), toGrant({ spaces: ["s"] }))).toEqual(["space s"]);
  expect(() => toGrant({ effects: ["sound", "smell"] })).toThrow('unknown effect "smell"');
  expect(() => assertGrantAllowed(toGrant({ doc_types: ["script", "plugin"] }))).toThrow(
    "grants may not include docTypes: script, plugin",
  );
  expect(() =>
    assertGrantAllowed(toGrant({ tools: ["a", "script__b", "plugin_install"] })),
  ).toThrow("script/plugin tools: script__b, plugin_install");
});

test("a wildcard covers the hosts below a domain", () => {
  const allowed = (host: string, pattern: string) =>
    hostAllowed(new URL(`https://${host}/`), [pattern]);
  // Case doesn't matter, but there must be a dot before the domain: “evilx.example” ends in
  // “x.example” and still fails, as does the bare domain.
  expect(
    ["a.x.example", "A.b.X.example", "x.example", "evilx.example"].map((host) =>
      allowed(host, "*.X.example"),
    ),
  ).toEqual([true, true, false, false]);
  expect(allowed("a.x.example", "x.example")).toBe(false);
  expect(allowed("x.example", "*")).toBe(false);
  // The end of an address says nothing about who it belongs to, so wildcards don't apply to
  // addresses.
  expect(allowed("127.0.0.1", "*.0.0.1")).toBe(false);
  expect(allowed("x.example.", "*.")).toBe(false);
});

test("hosts are taken as models write them", () => {
  // Each entry is reduced to the form that a parsed address has as its host name: without scheme,
  // path and port, and with the umlaut in its ASCII form. Otherwise the later comparison would not
  // match.
  const network = ["https://api.example.com/v1", "*.x.example", "Müller.example", "nas:8080"];
  expect(toGrant({ network }).network).toEqual([
    "api.example.com",
    "*.x.example",
    "xn--mller-kva.example",
    "nas",
  ]);
});

let server: Server;
let url: string;
beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url === "/away")
      return void response.writeHead(302, { location: "http://127.0.0.1:1/" }).end();
    if (request.url === "/huge") {
      // Sends pieces of 1 MiB until the other side hangs up. A full buffer ends the loop, and
      // “drain” starts it again. The empty error handler is needed because a cut connection would
      // otherwise end the test process with an unhandled error.
      const piece = Buffer.alloc(1024 * 1024);
      const more = () => {
        while (!response.destroyed && response.write(piece));
      };
      response.on("drain", more).on("error", () => {});
      return more();
    }
    let text = "";
    request
      .on("data", (piece) => (text += piece))
      .on("end", () => {
        const { host, "x-a": given } = request.headers;
        // Echoes what arrived. The second word is true only if the Host header is the server's
        // own, not one that the script chose.
        response.end(`${request.method} ${host === new URL(url).host} ${String(given)} ${text}`);
      });
  });
  // Port 0 lets the system pick a free port, so the address is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.closeAllConnections());

test("a script reaches the hosts of its grant, and a redirect only tells where it would lead", async () => {
  const { call, audit } = scene({ network: ["127.0.0.1"] });
  expect(
    await call("fetch", {
      url: `${url}/x?secret=1`,
      method: "POST",
      headers: { "x-a": 1, Host: "b.example" },
      body: "hi",
    }),
  ).toMatchObject({ status: 200, text: "POST true 1 hi" });
  expect(await call("fetch", { url: `${url}/away` })).toMatchObject({
    status: 302,
    headers: { location: "http://127.0.0.1:1/" },
  });
  await expect(call("fetch", { url: `${url}/huge` })).rejects.toThrow("too long");
  // The log has the path without the query, so the secret in the address doesn't end up there.
  expect(audit.entries[0]).toMatchObject({
    kind: "network",
    name: "127.0.0.1",
    detail: "POST /x -> 200",
    ok: true,
  });
});

test("other hosts and other protocols are refused, however they are written", async () => {
  const { call } = scene({ network: ["a.example"] });
  const refused = [
    ["file:///etc/passwd", "capability denied: protocol file: is not allowed"],
    [`${url}/`, "capability denied: host 127.0.0.1 is not on the network allowlist"],
    ["http://localhost/", "capability denied: host localhost is not on the network allowlist"],
    [
      "http://a.example@127.0.0.1/",
      "capability denied: host 127.0.0.1 is not on the network allowlist",
    ],
    ["http://2130706433/", "capability denied: host 127.0.0.1 is not on the network allowlist"],
    ["nonsense", "fetch: invalid url nonsense"],
  ] as const;
  for (const [address, reason] of refused)
    await expect(call("fetch", { url: address })).rejects.toThrow(reason);
});

test("all scripts together have a budget for each host", async () => {
  let now = 0;
  const fetch = rateLimitedFetch(async () => ({ status: 200, headers: {}, text: "" }), {
    perMinute: 2,
    now: () => now,
  });
  const ask = (host: string) => fetch({ url: `https://${host}/` });
  // Both spellings of a.example use up its budget of two, while b.example has one of its own. The
  // next request to a.example is therefore the third.
  await Promise.all([ask("a.example"), ask("A.example"), ask("b.example")]);
  await expect(ask("a.example")).rejects.toThrow(
    "rate limit: 2 requests/minute to a.example exhausted — do not retry in a loop",
  );
  // After a full minute on the test's clock the host can be asked again.
  now = 60_000;
  await ask("a.example");
});
