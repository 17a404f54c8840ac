// Searches the web, through the model server's own search or a public results page.

import { sendAuthorized, type TokenSource } from "../agent/account-auth.ts";
import { errorText, PluginError } from "../lib/errors.ts";
import { decodeEntities, decodePage, pageTitle, pageToText, stripTags } from "../lib/html.ts";
import { createPublicFetch, isLocalHostname, type PublicFetch } from "../lib/public-fetch.ts";
import {
  LiveSearchUnavailableError,
  type LiveSource,
  type SourceDocument,
  WEB_PAGE_TYPE,
} from "./types.ts";

const WEB_TIMEOUT_MS = 45_000;
const PAGE_TIMEOUT_MS = 20_000;
/**
 * Applies to pages that `duckDuckGoDatasource` reads itself; text from the model server isn't cut
 * in this module.
 */
const MAX_FETCH_CHARS = 16_000;

/** The results page. Links to its own site aren't results. */
const HTML_ENDPOINT = "https://html.duckduckgo.com/html/";
const SEARCH_SITE = "duckduckgo.com";

/** Names what helps, because every other page would fail in the same way. */
const NO_PAGES =
  "Web pages can't be read by way of this model server. The user can choose DuckDuckGo under Settings → Harness → Web search, which reads them without one.";

const USER_AGENT =
  "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/122.0 Safari/537.36";

/**
 * `Required` makes `readDoc` obligatory, so both factories below must be able to read a page as
 * well as search.
 */
export type WebDatasource = Required<LiveSource>;

export interface WebDatasourceOptions {
  /** Empty if there is no model server. */
  baseUrl: string;
  /** Only set if the server may see the account's token. */
  auth?: TokenSource;
}

interface WebResult {
  url: string;
  title?: string;
  snippet?: string;
}

export function webDatasource(options: WebDatasourceOptions): WebDatasource {
  const { auth } = options;
  // The paths begin with a slash, so one at the end of the base is dropped. An empty string stays
  // empty, and the methods below take that to mean that no server is set.
  const baseUrl = options.baseUrl.replace(/\/$/, "");

  // `sendAuthorized` receives a function rather than a request under way, so it can send again
  // with other headers, and each attempt gets its own timeout. A redirect isn't followed and
  // counts as a response that isn't ok.
  const post = (path: string, body: unknown) =>
    sendAuthorized(auth, (headers) =>
      fetch(baseUrl + path, {
        method: "POST",
        headers: { "content-type": "application/json", ...headers },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(WEB_TIMEOUT_MS),
        // The query and the token must not go to any other address.
        redirect: "manual",
      }),
    );

  const readDoc = async (url: string): Promise<SourceDocument | undefined> => {
    const response = baseUrl ? await post("/v1/web/fetch", { url }) : undefined;
    // Throws only when no page at all could be read this way. Other bad statuses, and an answer
    // without text, concern this one page and give undefined.
    if (!response || isNotOffered(response)) throw new PluginError(NO_PAGES);
    if (!response.ok) return undefined;
    const page = (await response.json()) as { title?: unknown; text?: unknown };
    if (typeof page.text !== "string" || !page.text) return undefined;
    return webPage(url, typeof page.title === "string" ? page.title : "", page.text);
  };

  return {
    id: "web",
    capability: "query-only",
    readDoc,
    async liveSearch(query, limit) {
      if (!baseUrl) {
        throw new LiveSearchUnavailableError("no model server configured for web search");
      }
      const response = await post("/v1/web/search", { query, limit });
      if (isNotOffered(response)) {
        throw new LiveSearchUnavailableError("the server offers no web search");
      }
      // A plain error, unlike the two above: the server does offer search, but this request
      // failed.
      if (!response.ok) throw new Error(`web search returned ${response.status}`);

      const answer = (await response.json()) as { results?: WebResult[] };
      // An answer without a list counts as no results, and entries that are null or lack a text
      // `url` are skipped, so one bad entry doesn't lose the others.
      const results = (Array.isArray(answer.results) ? answer.results : []).filter(
        (result) => typeof result?.url === "string",
      );
      return results.map(({ url, title, snippet = "" }) =>
        webPage(url, title, `${title || url}\n\n${snippet}`),
      );
    },
  };
}

/** Most model servers have no search, and others aren't set up for it. */
function isNotOffered({ status }: Response): boolean {
  return [404, 405, 501].includes(status);
}

/** Needs no account and no key. */
export function duckDuckGoDatasource(fetchImpl: PublicFetch = publicFetch): WebDatasource {
  const get = (url: string) =>
    fetchImpl(url, {
      headers: { "user-agent": USER_AGENT, accept: "text/html" },
      signal: AbortSignal.timeout(PAGE_TIMEOUT_MS),
    });

  return {
    id: "web",
    capability: "query-only",
    // Bad statuses, network errors, timeouts and a body that breaks off all become
    // `LiveSearchUnavailableError`, because there is no other way for this source to search.
    async liveSearch(query, limit) {
      let html: string;
      try {
        const response = await get(`${HTML_ENDPOINT}?q=${encodeURIComponent(query)}&kl=us-en`);
        if (!response.ok) {
          throw new LiveSearchUnavailableError(`duckduckgo returned ${response.status}`);
        }
        html = await response.text();
      } catch (error) {
        // Passed on unchanged; otherwise the message about the status would be wrapped in a second
        // one about a failed request.
        if (error instanceof LiveSearchUnavailableError) throw error;
        throw new LiveSearchUnavailableError(`duckduckgo request failed: ${errorText(error)}`);
      }
      // A limit of 0 still gives one result. A negative one would make `slice` count from the end.
      return parseResults(html)
        .slice(0, Math.max(limit, 1))
        .map(({ url, title, snippet }) =>
          webPage(url, title, snippet ? `${title}\n\n${snippet}` : title),
        );
    },
    async readDoc(url) {
      // Has to stand before `get`, so that a local address or another scheme causes no request.
      if (!isPublicWebAddress(url)) return undefined;
      try {
        const response = await get(url);
        if (!response.ok || !isReadable(response)) return undefined;
        // The raw bytes are needed because `response.text()` always decodes as UTF-8, and pages
        // may use other encodings.
        const html = decodePage(await response.arrayBuffer(), response.headers);
        const text = pageToText(html);
        if (!text) return undefined;
        const cut =
          text.length > MAX_FETCH_CHARS ? `${text.slice(0, MAX_FETCH_CHARS)}\n[truncated]` : text;
        return webPage(url, pageTitle(html), cut);
      } catch {
        return undefined;
      }
    },
  };
}

/**
 * Can stand below its use as a default parameter, since defaults are evaluated at the call.
 * Calling `duckDuckGoDatasource` without an argument while this module is still loading would
 * throw.
 */
const publicFetch = createPublicFetch();

/**
 * The address is both `docId` and `uri`, so a result's id can be handed straight back to
 * `readDoc`.
 */
function webPage(url: string, title: string | undefined, text: string): SourceDocument {
  return { docId: url, title: title || url, text, type: WEB_PAGE_TYPE, uri: url };
}

function isPublicWebAddress(address: string): boolean {
  const url = URL.parse(address);
  return url !== null && /^https?:$/.test(url.protocol) && !isLocalHostname(url.hostname);
}

/** Pictures and archives would only give garbage. */
function isReadable(response: Response): boolean {
  // A response without a type is given the benefit of the doubt. `application/rss+xml` passes
  // through the optional part before the plus sign, while `application/pdf` doesn't.
  const type = response.headers.get("content-type");
  return !type || /^(?:text\/|application\/(?:[\w.+-]*\+)?(?:xml|json|xhtml))/i.test(type.trim());
}

export function parseResults(html: string): { url: string; title: string; snippet?: string }[] {
  // Each piece runs from just after one link's opening to the next link. The lookahead keeps out
  // tags such as `abbr`, and `slice(1)` drops what stands before the first link.
  const anchors = html.split(/<a(?=\s)/i).slice(1);
  // Snippets are matched to titles by position, so both lists must keep their advertisements. If
  // the second title is an advertisement, the third title still takes the third snippet.
  const snippets = anchors.filter((anchor) => hasClass(anchor, "result__snippet")).map(anchorText);
  return anchors
    .filter((anchor) => hasClass(anchor, "result__a"))
    .flatMap((anchor, position) => {
      const href = /\shref="([^"]*)"/i.exec(tagOf(anchor))?.[1];
      const url = href === undefined ? undefined : resolveHref(href);
      const title = anchorText(anchor);
      if (!url || !title || isOfSearchSite(url)) return [];
      return [{ url, title, snippet: snippets[position] }];
    });
}

/**
 * Without a closing bracket the result is empty, so the link has no class and is ignored.
 */
function tagOf(anchor: string): string {
  return anchor.slice(0, anchor.indexOf(">") + 1);
}

function hasClass(anchor: string, name: string): boolean {
  const classes = /\sclass="([^"]*)"/i.exec(tagOf(anchor))?.[1] ?? "";
  // Compares whole class names: "result__a other" contains `result__a`, but a longer name that
  // starts the same way doesn't count.
  return classes.split(/\s+/).includes(name);
}

function anchorText(anchor: string): string {
  const content = anchor.slice(anchor.indexOf(">") + 1);
  // If the closing tag is missing, the text runs up to the next link.
  const end = content.search(/<\/a\s*>/i);
  return stripTags(end < 0 ? content : content.slice(0, end));
}

/** The link goes through the search site, with the real address inside. */
function resolveHref(encoded: string): string | undefined {
  // Entities are decoded first, because the pattern below expects a bare `&` or `?` before the
  // parameter.
  const href = decodeEntities(encoded);
  const wrapped = /[?&]uddg=([^&#]*)/.exec(href)?.[1];
  if (wrapped !== undefined) {
    try {
      // An empty address or a broken escape gives undefined, so `parseResults` drops that link and
      // keeps the rest.
      return decodeURIComponent(wrapped).trim() || undefined;
    } catch {
      return undefined;
    }
  }
  if (/^https?:\/\//i.test(href)) return href;
  return href.startsWith("//") ? `https:${href}` : undefined;
}

function isOfSearchSite(url: string): boolean {
  const host = URL.parse(url)?.hostname ?? "";
  // The dot in front limits the match to real subdomains; another host that merely ends in the
  // same letters remains a result.
  return host === SEARCH_SITE || host.endsWith(`.${SEARCH_SITE}`);
}
