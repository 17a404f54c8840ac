/*
 * Checks both web sources and the HTML functions beneath them without contacting a real site. The
 * model server's source talks to a small HTTP server on the loopback address, whose answers each
 * test supplies through `serve`. The source for the results page gets a fake fetch that records
 * the requested addresses and returns a prepared response. `parseResults`, `pageToText` and
 * `pageTitle` are also called directly on strings. Several tests hold on to one distinction: a
 * search that can't be done rejects, while a page that can't be read gives undefined.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, describe, expect, test } from "vitest";
import { cpuTimeMs } from "../../tests/stand-ins/cpu-time.ts";
import { pageTitle, pageToText } from "../lib/html.ts";
import { duckDuckGoDatasource, parseResults, webDatasource } from "./web-datasources.ts";

describe("a model server's web search", () => {
  let server: Server;
  // Closes whatever `serve` started last, so each test in this group has to call `serve` exactly
  // once.
  afterEach(() => new Promise((resolve) => server.close(resolve)));

  type Answer = { status?: number; body?: unknown };
  // `answer` runs at every request, so a test can change a variable and get a different reply from
  // the same server.
  const serve = async (answer: (path: string, authorization?: string) => Answer) => {
    server = createServer((request, response) => {
      const { status = 200, body = {} } = answer(request.url ?? "", request.headers.authorization);
      response.writeHead(status).end(JSON.stringify(body));
    });
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    // The slash at the end is deliberate input: if the source kept it, the path would start with
    // two slashes and the comparison with the search path would fail.
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  };

  test("gives results, and the text of a page", async () => {
    // The entry whose `url` is a number has to vanish. The last one has neither title nor snippet,
    // so its address stands in as the title and its text ends in two line breaks.
    const results = [
      { url: "https://a.test/", title: "A", snippet: "s" },
      { url: 5 },
      { url: "https://b.test/" },
    ];
    const baseUrl = await serve((path) => ({
      body: path === "/v1/web/search" ? { results } : { title: "Page", text: "full" },
    }));
    const source = webDatasource({ baseUrl });
    expect(await source.liveSearch("q", 8)).toMatchObject([
      { docId: "https://a.test/", title: "A", text: "A\n\ns", type: "web-page" },
      { title: "https://b.test/", text: "https://b.test/\n\n" },
    ]);
    expect(await source.readDoc("https://c.test/")).toMatchObject({ title: "Page", text: "full" });
  });

  test("renews a token that has run out, once", async () => {
    let token = "old";
    const baseUrl = await serve((_path, authorization) =>
      authorization === "Bearer new" ? { body: { results: [] } } : { status: 401 },
    );
    let canRenew = false;
    const auth = {
      token: () => Promise.resolve(token),
      // Returns false while renewal is barred, so the 401 comes through. Later it swaps the token
      // and returns true, after which the request must succeed with the new one.
      refresh: () => Promise.resolve(canRenew && ((token = "new"), true)),
    };
    const source = webDatasource({ baseUrl, auth });
    await expect(source.liveSearch("q", 8)).rejects.toThrow("web search returned 401");
    canRenew = true;
    expect(await source.liveSearch("q", 8)).toEqual([]);
  });

  test("tells a server without web search from one that fails", async () => {
    let status = 501;
    const baseUrl = await serve(() => ({ status }));
    const source = webDatasource({ baseUrl });
    const unavailable = { name: "LiveSearchUnavailableError" };
    await expect(source.liveSearch("q", 8)).rejects.toMatchObject(unavailable);
    await expect(webDatasource({ baseUrl: "" }).liveSearch("q", 8)).rejects.toMatchObject(
      unavailable,
    );
    // The same server now fails instead of lacking the feature: the search rejects with its
    // status, and reading a page gives undefined.
    status = 500;
    await expect(source.liveSearch("q", 8)).rejects.toThrow("web search returned 500");
    expect(await source.readDoc("https://a.test/")).toBeUndefined();
  });
});

/**
 * Each link covers one case: a wrapped address with entities, an advertisement on the search site,
 * an address without a scheme, a relative path, and an escape that can't be decoded.
 */
const RESULTS_PAGE = `<html><body>
  <div class="result">
    <h2><a rel="nofollow" class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fa.test%2Fx%3Fy%3D1&amp;rut=1">Basil &amp; <b>co</b></a></h2>
    <a class="result__snippet" href="#">Water <b>basil</b>&#x27;s roots</a>
  </div>
  <div class="result result--ad">
    <a class="result__a" href="https://duckduckgo.com/y.js?ad=1">Ad</a>
    <a class="result__snippet" href="#">Buy now</a>
  </div>
  <a class="result__a other" href="//b.test/">B</a><a class="result__snippet">about b</a>
  <a class="result__a" href="/relative">C</a><a class="result__snippet">c</a>
  <a class="result__a" href="//duckduckgo.com/l/?uddg=%E0%A4%A">Broken</a>
</body></html>`;

// Only two of the five title links survive. The second keeps "about b" although the advertisement
// before it was dropped, which shows that snippets are paired before links are filtered.
test("a results page gives addresses, titles and the snippet of each", () => {
  expect(parseResults(RESULTS_PAGE)).toEqual([
    { url: "https://a.test/x?y=1", title: "Basil & co", snippet: "Water basil's roots" },
    { url: "https://b.test/", title: "B", snippet: "about b" },
  ]);
});

describe("search without a server", () => {
  const answering = (response: () => Response) => {
    const asked: string[] = [];
    // Calling `response` inside `then` turns a thrown error into a rejected promise, as a failed
    // fetch would give. A new response for each call matters because a body can be read only once.
    const source = duckDuckGoDatasource(
      (url) => (asked.push(url), Promise.resolve().then(response)),
    );
    return { asked, source };
  };

  test("reads the results page", async () => {
    const { asked, source } = answering(() => new Response(RESULTS_PAGE));
    expect(await source.liveSearch("basil & co", 1)).toMatchObject([
      { title: "Basil & co", text: "Basil & co\n\nWater basil's roots" },
    ]);
    // The ampersand has to be escaped, or the rest of the query would be read as another
    // parameter.
    expect(asked[0]).toMatch(/\?q=basil%20%26%20co&kl=us-en$/);
  });

  test("says when it can't search", async () => {
    const busy = answering(() => new Response("", { status: 429 }));
    await expect(busy.source.liveSearch("q", 1)).rejects.toThrow("duckduckgo returned 429");
    const offline = answering(() => {
      throw new Error("offline");
    });
    await expect(offline.source.liveSearch("q", 1)).rejects.toMatchObject({
      name: "LiveSearchUnavailableError",
      message: "duckduckgo request failed: offline",
    });
  });

  test("reads a page as text, cut to a length that a conversation can hold", async () => {
    // The six characters subtracted are the title "T <1>" and the space after it, so the text has
    // exactly `length` characters: 16,000 stays whole and 16,001 is cut.
    const page = (length: number) =>
      answering(() => new Response(`<title>T &lt;1&gt;</title>${"x".repeat(length - 6)}`)).source;
    expect(await page(16_000).readDoc("https://a.test/")).toMatchObject({ title: "T <1>" });
    expect((await page(16_000).readDoc("https://a.test/"))?.text).toHaveLength(16_000);
    expect((await page(16_001).readDoc("https://a.test/"))?.text).toMatch(/x\n\[truncated\]$/);
  });

  test("reads a page in the letters it was written in", async () => {
    // `\xfc` is ü, a single byte in Latin-1 and two bytes in UTF-8, so a wrong choice of encoding
    // shows in the result.
    const page = (charset: string) => `<meta charset="${charset}"><title>B</title>B\xfccher`;
    const html = { "content-type": "text/html" };
    // In order: the page names its encoding, the header overrules the page, an unknown name falls
    // back to UTF-8, and no name at all means UTF-8.
    for (const [body, headers] of [
      [Buffer.from(page("iso-8859-1"), "latin1"), html],
      [Buffer.from(page("utf-8"), "latin1"), { "content-type": "text/html; charset=Windows-1252" }],
      [Buffer.from(page("unheard-of")), html],
      [Buffer.from("<title>B</title>B\xfccher"), html],
    ] as const) {
      const { source } = answering(() => new Response(body, { headers }));
      expect((await source.readDoc("https://a.test/"))?.text).toBe("B Bücher");
    }
  });

  test("asks nothing of local addresses, and gives nothing for what is no page", async () => {
    const { asked, source } = answering(() => new Response("x"));
    // `127.1` is a short spelling of the loopback address, which URL parsing writes out in full.
    for (const url of ["http://localhost/", "http://127.1/", "ftp://a.test/", "a.test"]) {
      expect(await source.readDoc(url)).toBeUndefined();
    }
    // Proves that the refusal comes before the request, not after it.
    expect(asked).toEqual([]);
    for (const response of [
      new Response("x", { status: 404 }),
      new Response("<script>x</script>"),
      new Response("%PDF", { headers: { "content-type": "application/pdf" } }),
    ]) {
      expect(await answering(() => response).source.readDoc("https://a.test/")).toBeUndefined();
    }
  });
});

test("a page's text keeps words apart, and no page makes reading slow", () => {
  // Inline tags must not split "two", the `>` inside the comment must not end it, and a number
  // beyond Unicode's range stays as written.
  const html =
    "<style>p{}</style><h1>One</h1><p>t<b>w</b>o &#128512; &#9999999999;<!-- > --></p><SCRIPT>x</script >end < here";
  expect(pageToText(html)).toBe("One two 😀 &#9999999999; end < here");
  const start = cpuTimeMs();
  // Openings that are never closed are the worst case: code that searched to the end of the text
  // from each one would take quadratic time. The bound covers all twelve calls together.
  for (const piece of ["<", "<script", "<!--", "<script></script", "<title", "<title "]) {
    pageToText(piece.repeat(300_000));
    pageTitle(piece.repeat(300_000));
  }
  expect(cpuTimeMs() - start).toBeLessThan(5000);
});
