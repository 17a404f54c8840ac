// The functions that a script can call with its grant. What isn't granted doesn't exist for it.

import type { Document, DocumentPatch } from "../../shared/documents.ts";
import { typesWhere } from "../../shared/document-types.ts";
import type { CapabilityGrant, Deed } from "../../shared/grants.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";
import { type BodyCheck, DEFAULT_SPACE, type DocumentStore } from "../documents/document-store.ts";
import { Readings } from "../documents/readings.ts";
import { withoutWebPictures } from "../documents/web-pictures.ts";
import { errorText, PluginError } from "../lib/errors.ts";
import { isGiven } from "../tools/arguments.ts";
import { changedLines, excerptOf, lettersLost } from "../tools/changed-lines.ts";
import { askBeforeLoss, lossOfDocument } from "../tools/loss.ts";
import type { CallInChat } from "../tools/tool-registry.ts";
import { hostAllowed } from "./grants.ts";
import type { SandboxFetch } from "./sandbox-fetch.ts";
import type { HostFunction } from "./types.ts";

/**
 * What scripts need of the document store. A trial run has a store of its own, without the last two,
 * as nobody has a note open there.
 */
export type ScriptStore = Pick<
  DocumentStore,
  "create" | "get" | "update" | "delete" | "list" | "search" | "links"
> &
  Partial<Pick<DocumentStore, "checkingBodies" | "holdingReads">>;

/**
 * Denials and tools or requests that threw have ok set to false, and in the latter case the detail
 * is the error's text. Only tools and requests are timed, so other entries have no ms.
 */
export interface AuditEntry {
  at: string;
  kind: "tool" | "store" | "network" | "denied";
  name: string;
  detail?: string;
  ok: boolean;
  ms?: number;
}

/** What a run has used, and what it was refused. */
export interface AuditLog {
  readonly entries: AuditEntry[];
  record(entry: Omit<AuditEntry, "at">): void;
}

export function createAuditLog(): AuditLog {
  const entries: AuditEntry[] = [];
  return {
    entries,
    // The time is that of recording. For a timed call this is its end, and ms counts back from
    // there.
    record: (entry) => void entries.push({ at: new Date().toISOString(), ...entry }),
  };
}

interface CapabilityOptions {
  grant: CapabilityGrant;
  audit?: AuditLog;
  store?: ScriptStore;
  executeTool?: (name: string, input: unknown) => Promise<unknown>;
  fetch: SandboxFetch;
  /** What the script has read, shared with the tools that it calls. */
  readings?: Readings;
  /**
   * Without it, changes to text and data are made without asking. Pictures are still filtered and
   * writes still noted.
   */
  inChat?: CallInChat;
}

/**
 * Builds the map in three independent parts: tools, store functions and fetch. Each needs its part
 * of the grant, and the first two also need the matching option. A name that is set later replaces
 * an earlier one.
 */
export function buildCapabilityApi(options: CapabilityOptions): Map<string, HostFunction> {
  const { grant, audit, store, executeTool, readings = new Readings(), inChat } = options;
  const api = new Map<string, HostFunction>();
  // Checked in the store, because both the script and its tools write there.
  const offer = (name: string, call: HostFunction) => {
    // The question comes first: if it throws, the write is not noted as done. A new document has
    // no id yet, so there is nothing to compare it with.
    const check: BodyCheck = (write) => {
      const document = inChat && write.id !== undefined && store?.get(write.id);
      if (document) {
        const before = readings.textBefore(document.id, write.bodyBefore());
        askBeforeChange(document, inChat, before, write.body);
      }
      if (write.id !== undefined) readings.noteWrite(write.id);
      // Pictures are judged by the same list of hosts as fetch.
      return withoutWebPictures(write, (url) => hostAllowed(url, grant.network));
    };
    // The right side is for runs without a store or with one that can't check. What is offered has
    // to return a promise, because an undefined answer from checkingBodies would make the call run
    // a second time.
    api.set(name, (input) => store?.checkingBodies?.(check, () => call(input)) ?? call(input));
  };
  // Without an executor the list is empty, which is what makes the assertion in the loop hold.
  for (const name of executeTool ? grant.tools : []) {
    offer(name, (input) => timed(audit, "tool", name, () => executeTool!(name, input)));
  }
  if (store && grant.docTypes.length > 0) {
    for (const [name, call] of storeFunctions(scopedStore(store, grant, readings, audit, inChat))) {
      // Being async, this turns what the store functions throw into a rejection. A call without
      // input gets an empty object, so the script reads “id must be given” and not an error about
      // undefined.
      offer(name, async (input) => call((input ?? {}) as Fields));
    }
  }
  // This doesn't go through offer, as a request writes no document.
  if (grant.network.length > 0) api.set("fetch", grantedFetch(options));
  return api;
}

type Fields = Record<string, unknown>;

/**
 * Brings the script's loose input into the form that the store expects. Nothing here looks at the
 * grant, so it must be given the scoped store.
 */
function storeFunctions(store: ScriptStore): [string, (input: Fields) => unknown][] {
  const idOf = (input: Fields) => required(input.id, "id");
  return [
    [
      "store_create",
      (input) =>
        store.create({
          ...writableFields(input),
          type: required(input.type, "type"),
          title: required(input.title, "title"),
        }),
    ],
    ["store_get", (input) => store.get(idOf(input)) ?? null],
    ["store_update", (input) => store.update(idOf(input), writableFields(input))],
    ["store_delete", (input) => store.delete(idOf(input))],
    [
      "store_list",
      (input) =>
        store.list(present({ ...input, tag: asStored(input.tag), limit: countOf(input.limit) })),
    ],
    [
      "store_search",
      ({ query, ...rest }) =>
        store.search(required(query, "query"), present({ ...rest, limit: countOf(rest.limit) })),
    ],
    ["store_links", (input) => store.links(idOf(input))],
  ];
}

/** Checks the types, because screens rely on them. */
function writableFields({ title, body, data, tags, space }: Fields): DocumentPatch {
  const check = (isGood: boolean, name: string, kind: string) => {
    if (!isGood) throw new PluginError(`${name} must be ${kind}`);
  };
  for (const [name, value] of Object.entries({ title, body, space })) {
    check(!isGiven(value) || typeof value === "string", name, "text");
  }
  // For typeof a list is an object too, so lists have to be excluded by themselves.
  check(!isGiven(data) || (typeof data === "object" && !Array.isArray(data)), "data", "an object");
  const isText = (tag: unknown) => typeof tag === "string";
  check(!isGiven(tags) || (Array.isArray(tags) && tags.every(isText)), "tags", "a list of texts");
  // Other names are dropped without an error. As type is one of them, an update can't move a
  // document to a type outside the grant.
  return present({ title, body, data, tags, space });
}

/**
 * Leaves out the key itself: a title “x” with an undefined body becomes an object with only the
 * title.
 */
function present(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => isGiven(value)));
}

/**
 * Nothing is converted: the number 5 is refused as an id. An empty text passes.
 */
function required(value: unknown, name: string): string {
  if (typeof value === "string") return value;
  throw new PluginError(`${name} must be given, as text`);
}

/** A script looks for a tag as it wrote it, but tags are stored in this form. */
function asStored(tag: unknown): unknown {
  return typeof tag === "string" ? tag.trim().toLowerCase() : tag;
}

/**
 * Rounds down, so 2.7 becomes 2, and 0 is allowed. The condition is negated because comparing NaN
 * gives false, so “many” is refused as well as -1.
 */
function countOf(limit: unknown): number | undefined {
  if (!isGiven(limit)) return undefined;
  const count = Math.floor(Number(limit));
  if (!(count >= 0)) throw new PluginError("limit must be a number from 0");
  return count;
}

/**
 * Records the refusal and returns the error. The caller has to throw it.
 */
function denied(audit: AuditLog | undefined, name: string, detail: string): PluginError {
  audit?.record({ kind: "denied", name, detail, ok: false });
  return new PluginError(`capability denied: ${detail}`);
}

/** The part of the store that the grant covers. The rest seems not to exist. */
function scopedStore(
  store: ScriptStore,
  grant: CapabilityGrant,
  readings: Readings,
  audit?: AuditLog,
  inChat?: CallInChat,
): ScriptStore {
  // A grant without a list covers all spaces, one with an empty list covers none.
  const spaceGranted = (space: string) => !grant.spaces || grant.spaces.includes(space);
  const inScope = (found: { type: string; space: string }) =>
    grant.docTypes.includes(found.type) && spaceGranted(found.space);
  const record = (name: string, detail: string) =>
    audit?.record({ kind: "store", name, detail, ok: true });

  const assertType = (name: string, type: string) => {
    if (!grant.docTypes.includes(type)) {
      throw denied(audit, name, `docType ${type} is not granted`);
    }
  };
  // A missing space passes here, and each caller deals with it: create checks the default space,
  // list and search go through the granted ones, and update has nothing to move.
  const assertSpace = (name: string, space: string | undefined) => {
    if (space !== undefined && !spaceGranted(space)) {
      throw denied(audit, name, `space ${space} is not granted`);
    }
  };
  // The text is the same for a document that doesn't exist and one outside the grant, so the
  // script can't find out which ids are in use.
  const reach = (name: string, id: string): Document => {
    const document = store.get(id);
    if (document && inScope(document)) return document;
    throw denied(audit, name, `document ${id} is not in scope`);
  };
  // Each space is asked for separately, so that a limit counts only what the script may see.
  const spacesFor = (space: string | undefined) =>
    space === undefined && grant.spaces ? new Set(grant.spaces) : new Set([space]);
  // A type that the grant names twice would otherwise be listed twice.
  const granted = [...new Set(grant.docTypes)];
  // Documents from create, get, update and list pass through here, so that a later update can tell
  // which text the script started from. Search hits don't. Planned fields, if there are any, cover
  // the stored ones.
  const read = (document: Document, source?: string): Document => {
    readings.remember(document.id, document.body, source);
    return { ...document, ...readings.planned.get(document.id) };
  };

  return {
    create(input) {
      assertType("create", input.type);
      assertSpace("create", input.space);
      // Checked before anything is written, since others would already hear of the new document.
      if (input.space === undefined && !spaceGranted(DEFAULT_SPACE)) {
        throw denied(audit, "create", `default space ${DEFAULT_SPACE} is not granted`);
      }
      const document = store.create(input);
      record("create", `${document.type} ${document.id}`);
      return read(document);
    },
    get(id) {
      // This doesn't use reach, because a document out of scope is answered like a missing one,
      // without an error or a denial in the log.
      const document = store.get(id);
      if (!document || !inScope(document)) return undefined;
      record("get", `${document.type} ${id}`);
      return read(document);
    },
    update(id, patch) {
      const before = reach("update", id);
      const { type, body: now, data } = before;
      assertSpace("update", patch.space);
      const { body } = patch;
      // The text that the script's new body is based on. If the readings know none, it is the
      // current one, and then there is nothing to merge.
      const known = readings.sourceOf(id, body) ?? now;
      const isOutdated = body !== undefined && known !== now;
      // Say the script read “Dear Grandpa”, the user made it “Dear Grandpa, we saw lions.” and the
      // script writes “Dear Grandpa”, an empty line and “Signed”. The merged text has both the
      // lions and the signature.
      const merged = isOutdated ? { body: mergeKeepingAll(known, now, body) } : {};
      if (inChat && patch.data) {
        // The key differs from the plain id, under which the body is kept, so the two texts don't
        // mix.
        const dataBefore = readings.textBefore(`data of ${id}`, linesOf(data));
        askBeforeChange(before, inChat, dataBefore, linesOf(patch.data));
      }
      // The merged body has to come last to win over the one in the patch.
      const document = store.update(id, { ...patch, ...merged });
      record("update", `${type} ${id}`);
      // The script gets the text that it wrote. Writing back the merged one would double some
      // parts.
      return read({ ...document, body: body ?? known }, known);
    },
    delete(id) {
      const document = reach("delete", id);
      const { type } = document;
      // Asked before anything happens: if this throws, the document stays and no deletion is
      // recorded.
      askBeforeDeed(document, lossOfDocument(document), inChat);
      const deleted = store.delete(id);
      record("delete", `${type} ${id}`);
      return deleted;
    },
    list(query = {}) {
      if (query.type !== undefined) assertType("list", query.type);
      assertSpace("list", query.space);
      const types = query.type === undefined ? granted : [query.type];
      // Within a type the newest come first over all spaces, but the types follow one another.
      // With a limit of 3, two habits and five notes give both habits and one note, if habits are
      // granted first.
      const found = types.flatMap((type) =>
        newestFirst(
          [...spacesFor(query.space)].map((space) => store.list({ ...query, type, space })),
        ),
      );
      // The limit has so far been applied to each type and space separately, so together there can
      // be more. Without a limit, slice keeps everything.
      const documents = found.slice(0, query.limit);
      record("list", `${documents.length} ${types.join("|")} docs`);
      // Only what the script really gets is remembered as read.
      return documents.map((document) => read(document));
    },
    search(query, options = {}) {
      assertSpace("search", options.space);
      // Types that aren't granted are dropped silently. If none is left, the list is empty, which
      // differs from not naming types at all.
      const types = options.types?.filter((type) => grant.docTypes.includes(type));
      const asked = types ?? granted;
      // For the store an empty list of types means all types.
      const hits = asked.length
        ? [...spacesFor(options.space)].flatMap((space) =>
            store.search(query, { ...options, types: asked, space }),
          )
        : [];
      // Hits stay grouped by space, in the order of the grant, and the limit cuts from the end.
      const limited = hits.slice(0, options.limit);
      record("search", `"${query}" -> ${limited.length} hits`);
      return limited;
    },
    links(id) {
      const { type } = reach("links", id);
      const links = store.links(id);
      record("links", `${type} ${id}`);
      // A link without an id leads to no document and stays visible. One with an id is shown only
      // if its target exists and is in scope, since it would otherwise reveal a hidden document.
      const visible = (link: { id?: string }) => {
        const target = link.id === undefined ? undefined : store.get(link.id);
        return target ? inScope(target) : link.id === undefined;
      };
      return {
        outgoing: links.outgoing.filter(visible),
        incoming: links.incoming.filter(visible),
      };
    },
  };
}

const BUILT_IN_TYPES = typesWhere(() => true);

/**
 * A script may empty the notes that it should tag, or tick the to-dos that it should count. Other
 * types of documents belong to the plugin that brought them, which may clear them unasked.
 */
function askBeforeDeed({ type, createdAt }: Document, deed: Deed, inChat?: CallInChat): void {
  if (BUILT_IN_TYPES.includes(type)) askBeforeLoss({ inChat }, { ...deed, createdAt });
}

function askBeforeChange(document: Document, inChat: CallInChat, before: string, after: string) {
  // The changes that lose the most letters come first. Sorting has to happen before they are
  // shortened to excerpts, as it needs the whole change.
  const changes = changedLines(before, after, inChat.wish)
    .sort((a, b) => lettersLost(b) - lettersLost(a))
    .map(excerptOf);
  askBeforeDeed(document, { deed: `Change “${document.title}”`, changes }, inChat);
}

/** Each field has a line of its own. */
const linesOf = (fields: object) => JSON.stringify(fields, null, 1);

/** A single list stays in the order of the store. */
function newestFirst(lists: Document[][]): Document[] {
  // Sorting is needed only where the lists of several spaces are joined.
  if (lists.length === 1) return lists[0]!;
  return lists.flat().sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1));
}

function grantedFetch({ grant, audit, fetch }: CapabilityOptions): HostFunction {
  return async (input) => {
    const { url: address, method, headers, body } = (input ?? {}) as Fields;
    // Gives null for an invalid address instead of throwing. The checks below and the request use
    // this parsed form, so the host that was judged is the one that is asked.
    const url = URL.parse(String(address));
    if (!url) throw new PluginError(`fetch: invalid url ${String(address)}`);
    if (url.protocol !== "https:" && url.protocol !== "http:") {
      throw denied(audit, "fetch", `protocol ${url.protocol} is not allowed`);
    }
    if (!hostAllowed(url, grant.network)) {
      throw denied(audit, "fetch", `host ${url.hostname} is not on the network allowlist`);
    }
    // Values are turned into text, so a header of 1 is sent as “1”. isNamed is true only if the
    // grant has this very host: a.x.example under the pattern *.x.example is allowed but not
    // named.
    const request = {
      url: url.href,
      method: !isGiven(method) ? "GET" : String(method),
      // If a server has several host names, a connection made for one must not be used for another.
      headers: Object.fromEntries(
        Object.entries((headers ?? {}) as Fields)
          .filter(([name]) => name.toLowerCase() !== "host")
          .map(([name, value]) => [name, String(value)]),
      ),
      ...(isGiven(body) && { body: String(body) }),
      isNamed: grant.network.some((host) => host.toLowerCase() === url.hostname),
    };
    return timed(
      audit,
      "network",
      url.hostname,
      () => fetch(request),
      ({ status }) => `${request.method} ${url.pathname} -> ${status}`,
    );
  };
}

/**
 * Records one entry whether the call succeeds or fails, and passes the result or the error on
 * unchanged.
 */
async function timed<T>(
  audit: AuditLog | undefined,
  kind: "tool" | "network",
  name: string,
  use: () => Promise<T>,
  detailOf?: (result: T) => string,
): Promise<T> {
  // This is elapsed time, so it includes waiting for the tool or the server.
  const startedAt = performance.now();
  const ms = () => Math.round(performance.now() - startedAt);
  try {
    const result = await use();
    const detail = detailOf?.(result);
    audit?.record({ kind, name, ...(detail && { detail }), ok: true, ms: ms() });
    return result;
  } catch (error) {
    audit?.record({ kind, name, detail: errorText(error), ok: false, ms: ms() });
    throw error;
  }
}
