// Searches the user's own data and the web. Sources that can list their documents are kept in an
// index, which follows their changes. The web is asked at each search. Results found by words, by
// meaning and on the web are joined by rank.

import { nextTurn, SerialQueue, settledWithin } from "../lib/async.ts";
import { type Clock, systemClock, systemTimers, type Timers } from "../lib/clock.ts";
import { errorText, isPermanent, PluginError } from "../lib/errors.ts";
import { deleteDatabase, isDamage, openDatabase } from "../store/sqlite.ts";
import { chunkDocument } from "./chunker.ts";
import { ChunkIndex, type ChunkIndexOptions, matchesFilter } from "./chunk-index.ts";
import { fuseHits, type FusedHit } from "./fuse-hits.ts";
import {
  type Datasource,
  type EmbeddingsProvider,
  type ListedSource,
  LiveSearchUnavailableError,
  type LiveSource,
  type SearchDocument,
  type SearchFilter,
  type SearchHit,
  type SearchRequest,
  type SourceChange,
  type SourceDocument,
  WEB_PAGE_TYPE,
} from "./types.ts";

const DEFAULT_LIMIT = 8;
const LIVE_TTL_MS = 15 * 60_000;
const RESYNC_YIELD_EVERY = 25;

const EMBED_BATCH = 32;
const EMBED_INTERVAL_MS = 15_000;
const EXCERPT_CHARS = 240;
/** Showing the whole page would cost far too many tokens. */
export const PAGE_EXCERPT_CHARS = 600;
// How long indexing may go on before other work gets a turn.
const SLICE_MS = 10;
// A search waits this long for an index that is being built, and answers with what is there.
const INDEX_WAIT_LIMIT_MS = 3_000;

export interface SearchServiceOptions extends ChunkIndexOptions {
  /** A damaged file is replaced by a new one. */
  indexPath?: string;
  key?: Uint8Array;
  embeddings?: EmbeddingsProvider;
  scopes?: Record<string, SearchFilter>;
  timers?: Timers;
}

interface LiveDocument {
  source: string;
  docId: string;
}

type IndexWrite = (index: ChunkIndex) => void;

export class SearchService {
  readonly #options: SearchServiceOptions;
  readonly #now: Clock;
  readonly #scopes: Map<string, SearchFilter>;
  readonly #sources = new Map<string, Datasource>();
  readonly #unsubscribes: (() => void)[] = [];
  readonly #unavailable = new Set<string>();
  /** The time until which the results of a live search stay in the index, by source and query. */
  readonly #searchedLive = new Map<string, number>();
  readonly #ingestion = new SerialQueue();
  /** First readings of sources that were added with `background`. */
  readonly #firstReadings = new SerialQueue();
  /** Changes to index, by source and document. Several edits need only one reading. */
  readonly #waitingChanges = new Map<string, SourceChange>();
  /** Documents that were read but not written to the index yet, by source and document. */
  readonly #prepared = new Map<string, { source: ListedSource; write: IndexWrite }>();
  #index: ChunkIndex;
  /** The model is tried every few seconds, so each problem is logged once until it works again. */
  readonly #toldOfModel = new Set<string>();
  #pump: Promise<number> | undefined;
  #stopEmbedLoop: (() => void) | undefined;
  #closed = false;

  constructor(options: SearchServiceOptions = {}) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
    this.#scopes = new Map(Object.entries(options.scopes ?? {}));
    this.#index = openIndex(options);
  }

  defineScope(name: string, filter: SearchFilter): void {
    this.#scopes.set(name, filter);
  }

  removeScope(name: string): void {
    this.#scopes.delete(name);
  }

  listScopes(): string[] {
    return [...this.#scopes.keys()].sort();
  }

  /** With `background`, resolves before the documents are in the index, which takes seconds. */
  async addDatasource(source: Datasource, options: { background?: boolean } = {}): Promise<void> {
    const { id } = source;
    if (this.#sources.has(id)) throw new Error(`datasource already registered: ${id}`);
    this.#sources.set(id, source);
    if (source.capability !== "enumerable") return;

    // The changes are followed before the first reading, so that none is missed.
    this.#unsubscribes.push(source.subscribe((change) => this.#queueChange(source, change)));
    if (!options.background) return this.resync(id);
    // Changes have their own queue, so a new note can be found before the first reading has ended.
    this.#firstReadings
      .run(async () => {
        await nextTurn();
        await this.resync(id);
      })
      .catch((error: unknown) => {
        // Closing the workspace closes the index too, and that is no failure.
        if (!this.#closed) console.error(`[search] indexing ${id} failed: ${errorText(error)}`);
      });
  }

  async resync(id: string): Promise<void> {
    const source = this.#sources.get(id);
    if (source?.capability !== "enumerable") return;

    // What was read is written before anything else can run, so it can't have changed since.
    const pause = pauses(() => this.#writePrepared());
    const listed = new Map<string, string | undefined>();
    for (const page of source.listVersions()) {
      for (const { docId, version } of page) listed.set(docId, version);
      await pause();
      if (!this.#follows(source)) return;
    }

    const indexed = this.#onIndex((index) => index.fingerprints(id));
    // Documents that are only in the index were deleted, or created after the list was read. Reading
    // them shows which.
    for (const docId of [...this.#onIndex((index) => index.listDocIds(id)), ...indexed.keys()]) {
      if (!listed.has(docId)) listed.set(docId, undefined);
    }

    let unchanged = 0;
    for (const [docId, fingerprint] of listed) {
      const known = indexed.get(docId);
      if (known !== undefined && known === fingerprint) {
        if (++unchanged % 1000 === 0) await pause();
        continue;
      }
      // One document that can't be read must not keep the others out of the index.
      const write = await this.#prepare(source, docId, known).catch((error: unknown) => {
        if (this.#closed) return;
        console.error(`[search] reading ${id} ${docId} failed: ${errorText(error)}`);
      });
      const key = keyOf(id, docId);
      // A document that has changed is waiting to be read again.
      if (write && !this.#waitingChanges.has(key)) this.#prepared.set(key, { source, write });
      await pause();
      if (!this.#follows(source)) return;
    }
    this.#writePrepared();
  }

  #writePrepared(): void {
    const writes = [...this.#prepared.values()].filter(({ source }) => this.#follows(source));
    this.#prepared.clear();
    if (writes.length === 0) return;
    this.#onIndex((index) => index.transaction(() => writes.forEach(({ write }) => write(index))));
  }

  async whenIndexed(): Promise<void> {
    await this.#firstReadings.idle();
  }

  async flush(): Promise<void> {
    await this.#ingestion.idle();
  }

  pumpEmbeddings(): Promise<number> {
    this.#pump ??= this.#embedPending().finally(() => (this.#pump = undefined));
    return this.#pump;
  }

  startEmbedLoop(): void {
    if (!this.#options.embeddings || this.#stopEmbedLoop) return;
    const { timers = systemTimers } = this.#options;
    this.#stopEmbedLoop = timers.every(EMBED_INTERVAL_MS, () => {
      // A failure is tried again at the next tick.
      this.pumpEmbeddings().catch(() => {});
    });
  }

  stopEmbedLoop(): void {
    this.#stopEmbedLoop?.();
    this.#stopEmbedLoop = undefined;
  }

  /** The best results first. Throws only for an unknown scope; a list that fails is left out. */
  async search(request: SearchRequest): Promise<SearchHit[]> {
    const { query, limit = DEFAULT_LIMIT, strategy = "hybrid" } = request;
    const filter = this.#filterOf(request);
    if (this.#firstReadings.busy) await settledWithin(this.whenIndexed(), INDEX_WAIT_LIMIT_MS);
    this.#onIndex((index) => index.purgeExpired());

    // The web comes first, so that the fetched pages are also searched by words.
    const live = await this.#searchLive(query, filter, limit);
    const vector = strategy === "keyword" ? undefined : await this.#queryVector(query);

    return this.#onIndex((index) => {
      const fused = fuseHits(
        {
          keyword:
            strategy === "semantic"
              ? []
              : this.#ofEverySource(filter, limit, (within) =>
                  index.keywordSearch(query, within, limit),
                ),
          semantic: vector
            ? this.#ofEverySource(filter, limit, (within) =>
                index.vectorSearch(vector, within, limit),
              )
            : [],
          live: live.flatMap(({ source, docId }) => {
            const first = index.docChunks(source, docId)[0];
            return first && matchesFilter(filter, first) ? [{ id: first.id }] : [];
          }),
        },
        limit,
      );
      return fused.flatMap((hit) => toSearchHit(index, hit));
    });
  }

  /** Asks the source, then the index. Throws only what a source has to tell the user. */
  async getDocument(source: string, docId: string): Promise<SearchDocument | undefined> {
    const citation = citationOf(source, docId);
    let failure: unknown;
    const document = await this.#sources
      .get(source)
      ?.readDoc?.(docId)
      .catch((error: unknown) => void (failure = error));
    if (document) {
      const { title, text, uri = null } = document;
      return { source, docId: document.docId, title, text, uri, citation };
    }

    const chunks = this.#onIndex((index) => index.docChunks(source, docId));
    const [first] = chunks;
    if (!first && failure instanceof PluginError) throw failure;
    if (!first) return undefined;
    const text = chunks.map((chunk) => chunk.text).join("\n\n");
    return { source, docId, title: first.title, text, uri: first.uri, citation };
  }

  unavailableLiveSources(): string[] {
    return [...this.#unavailable];
  }

  stats() {
    return { ...this.#onIndex((index) => index.stats()), scopes: this.listScopes() };
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.stopEmbedLoop();
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    this.#sources.clear();
    this.#index.close();
  }

  #follows(source: Datasource): boolean {
    return !this.#closed && this.#sources.get(source.id) === source;
  }

  #queueChange(source: ListedSource, change: SourceChange): void {
    const key = keyOf(source.id, change.docId);
    // What was read before is out of date.
    this.#prepared.delete(key);
    const isWaiting = this.#waitingChanges.has(key);
    this.#waitingChanges.set(key, change);
    if (isWaiting) return;

    this.#enqueue(async () => {
      const latest = this.#waitingChanges.get(key);
      this.#waitingChanges.delete(key);
      if (!latest || this.#closed) return;
      if (latest.deleted) this.#onIndex((index) => index.removeDoc(source.id, latest.docId));
      else await this.#ingest(source, latest.docId);
    });
  }

  #enqueue(work: () => Promise<void>): void {
    this.#ingestion
      .run(async () => {
        await this.#pause();
        await work();
      })
      .catch((error: unknown) => {
        console.error(`[search] ingestion failed: ${errorText(error)}`);
      });
  }

  readonly #pause = pauses();

  async #ingest(source: ListedSource, docId: string): Promise<void> {
    const write = await this.#prepare(source, docId);
    if (write) this.#onIndex(write);
  }

  /** Returns what has to be written to the index; undefined if the document hasn't changed. */
  async #prepare(
    source: ListedSource,
    docId: string,
    indexed?: string,
  ): Promise<IndexWrite | undefined> {
    const document = await source.readDoc(docId);
    if (!this.#follows(source)) return undefined;
    if (!document) return (index) => index.removeDoc(source.id, docId);

    const { version: fingerprint } = document;
    if (fingerprint !== undefined && fingerprint === indexed) return undefined;
    const chunks = chunkDocument(document);
    return (index) => void index.upsertDoc(source.id, document, chunks, { fingerprint });
  }

  async #embedPending(): Promise<number> {
    const { embeddings } = this.#options;
    // Vectors of another model are useless, so they go even if no text is waiting.
    if (embeddings?.modelId !== undefined && !this.#closed) {
      const { modelId } = embeddings;
      this.#onIndex(
        (index) => index.dimensions && index.ensureVectorTable(index.dimensions, modelId),
      );
    }
    let stored = 0;
    while (embeddings && !this.#closed && this.#index.canHoldVectors) {
      const pending = this.#onIndex((index) => index.pendingEmbedding(EMBED_BATCH));
      if (pending.length === 0) break;

      let vectors: ArrayLike<number>[];
      try {
        vectors = await embeddings.embed(pending.map((chunk) => chunk.text));
      } catch (error) {
        if (isPermanent(error)) {
          console.error(
            `[search] embed batch failed permanently, stopping embed loop: ${errorText(error)}`,
          );
          this.stopEmbedLoop();
        } else {
          this.#tellOnce("[search] embed batch failed (will retry)", error);
        }
        break;
      }
      this.#toldOfModel.clear();
      if (this.#closed) break;

      const entries = pending.flatMap(({ id, contentHash }, position) => {
        const vector = vectors[position];
        return vector ? [{ id, contentHash, vector }] : [];
      });
      const width = entries[0]?.vector.length ?? 0;
      const storedNow = this.#onIndex((index) =>
        width > 0 && index.ensureVectorTable(width, embeddings.modelId)
          ? index.storeEmbeddings(entries)
          : 0,
      );
      if (storedNow === 0) break;
      stored += storedNow;
    }
    return stored;
  }

  #tellOnce(what: string, error: unknown): void {
    // Without a model file the search uses only words, which is no problem.
    const { cause } = error as { cause?: NodeJS.ErrnoException };
    if (cause?.code === "ENOENT") return;
    const trouble = `${what}: ${errorText(error)}`;
    if (this.#toldOfModel.has(trouble)) return;
    this.#toldOfModel.add(trouble);
    console.warn(trouble);
  }

  // Conversations repeat words of notes. If the best hits leave a source out, its own are mixed in.
  #ofEverySource<Hit extends { id: number }>(
    filter: SearchFilter,
    limit: number,
    find: (filter: SearchFilter) => Hit[],
  ): Hit[] {
    const best = find(filter);
    if (best.length < limit) return best;
    const included = new Set(best.map(({ id }) => this.#index.chunkById(id)?.source));
    return [...this.#sources.values()]
      .filter(({ id, capability }) => capability === "enumerable" && !included.has(id))
      .filter(({ id }) => !filter.sources || filter.sources.includes(id))
      .map(({ id }) => find({ ...filter, sources: [id] }))
      .reduce(alternate, best);
  }

  #filterOf({ scope, filter = {} }: SearchRequest): SearchFilter {
    if (scope === undefined) return filter;
    const scoped = this.#scopes.get(scope);
    if (!scoped) {
      const names = this.listScopes().join(", ") || "none";
      throw new PluginError(`unknown scope: ${scope} (available: ${names})`);
    }
    return intersect(scoped, filter);
  }

  async #searchLive(query: string, filter: SearchFilter, limit: number): Promise<LiveDocument[]> {
    // What the user looks for in their notes must not be sent to the web.
    const asked = [...this.#sources.values()]
      .filter((source) => source.capability === "query-only")
      .filter(({ id }) => matchesFilter(filter, { source: id, type: WEB_PAGE_TYPE }));
    const answers = await Promise.all(
      asked.map((source) => this.#searchSource(source, query, limit)),
    );
    return answers.flat();
  }

  async #searchSource(source: LiveSource, query: string, limit: number): Promise<LiveDocument[]> {
    const { id } = source;
    const key = `${id}\0${query.toLowerCase()}`;
    if ((this.#searchedLive.get(key) ?? 0) > this.#now()) return [];

    try {
      const documents = await source.liveSearch(query, Math.max(limit, DEFAULT_LIMIT));
      if (!this.#follows(source)) return [];
      const expiresAtMs = this.#now() + LIVE_TTL_MS;
      this.#storeLive(id, documents, expiresAtMs);
      this.#rememberLive(key, expiresAtMs);
      this.#unavailable.delete(id);
      return documents.map(({ docId }) => ({ source: id, docId }));
    } catch (error) {
      if (error instanceof LiveSearchUnavailableError) this.#unavailable.add(id);
      else console.error(`[search] live search failed for ${id}: ${errorText(error)}`);
      return [];
    }
  }

  #storeLive(source: string, documents: SourceDocument[], expiresAtMs: number): void {
    const expiresAt = new Date(expiresAtMs).toISOString();
    for (const document of documents) {
      const chunks = chunkDocument(document);
      this.#onIndex((index) => index.upsertDoc(source, document, chunks, { expiresAt }));
    }
  }

  #rememberLive(key: string, untilMs: number): void {
    const now = this.#now();
    for (const [known, until] of this.#searchedLive) {
      if (until <= now) this.#searchedLive.delete(known);
    }
    this.#searchedLive.set(key, untilMs);
  }

  async #queryVector(query: string): Promise<ArrayLike<number> | undefined> {
    const { embeddings } = this.#options;
    if (!embeddings || !this.#index.vectorReady) return undefined;
    try {
      const vector = embeddings.embedQuery
        ? await embeddings.embedQuery(query)
        : (await embeddings.embed([query]))[0];
      // If the model has changed since, this vector can't be compared with the stored ones.
      return vector?.length === this.#index.dimensions ? vector : undefined;
    } catch (error) {
      this.#tellOnce("[search] query embedding failed, keyword-only", error);
      return undefined;
    }
  }

  // Any statement may find that the file is damaged. The index is then filled anew.
  #onIndex<T>(work: (index: ChunkIndex) => T): T {
    try {
      return work(this.#index);
    } catch (error) {
      const { indexPath, db } = this.#options;
      if (this.#closed || indexPath === undefined || db || !isDamage(error)) throw error;
      console.error(`[search] index damaged, building it anew: ${errorText(error)}`);
      this.#index.close();
      deleteDatabase(indexPath);
      this.#index = openIndex(this.#options);
      this.#searchedLive.clear();
      for (const id of this.#sources.keys()) this.#enqueue(() => this.resync(id));
      return work(this.#index);
    }
  }
}

function openIndex(options: SearchServiceOptions): ChunkIndex {
  const { indexPath, key, db } = options;
  const open = () =>
    new ChunkIndex({
      ...options,
      db: db ?? (indexPath === undefined ? undefined : openDatabase(indexPath, key)),
    });
  try {
    return open();
  } catch (error) {
    if (db || indexPath === undefined || !(isDamage(error) || isForeign(error))) throw error;
    console.error(`[search] index unreadable, building it anew: ${errorText(error)}`);
    deleteDatabase(indexPath);
    return open();
  }
}

/** Whether our tables are there with a different structure. */
function isForeign(error: unknown): boolean {
  return (error as { code?: unknown } | null)?.code === "SQLITE_ERROR";
}

/** Call the result between two steps of long work. It lets others run when that is due. */
function pauses(before = () => {}): () => Promise<void> {
  let since = performance.now();
  let steps = 0;
  return async () => {
    steps++;
    if (steps < RESYNC_YIELD_EVERY && performance.now() - since < SLICE_MS) return;
    before();
    await nextTurn();
    since = performance.now();
    steps = 0;
  };
}

function alternate<Hit>(first: Hit[], second: Hit[]): Hit[] {
  const longest = Math.max(first.length, second.length);
  return Array.from({ length: longest }, (_, at) => [
    ...first.slice(at, at + 1),
    ...second.slice(at, at + 1),
  ]).flat();
}

function intersect(first: SearchFilter, second: SearchFilter): SearchFilter {
  const both: SearchFilter = {};
  for (const field of ["sources", "spaces", "types", "tags"] as const) {
    const [a, b] = [first[field], second[field]];
    const values = a && b ? a.filter((value) => b.includes(value)) : (a ?? b);
    if (values) both[field] = values;
  }
  return both;
}

function toSearchHit(index: ChunkIndex, hit: FusedHit): SearchHit[] {
  const chunk = index.chunkById(hit.id);
  if (!chunk) return [];
  const { source, docId, seq, title, space, type, uri } = chunk;
  return [
    {
      source,
      docId,
      seq,
      title,
      excerpt: uri ? pageExcerpt(chunk.text, title) : textExcerpt(chunk.text, hit.snippet),
      space,
      type,
      uri,
      score: hit.score,
      matched: hit.matched,
      semanticSimilarity: hit.semanticSimilarity,
      citation: citationOf(source, docId),
    },
  ];
}

/** A short text is shown whole, so that it can't lack the answer. */
function textExcerpt(text: string, snippet: string | null | undefined): string {
  return text.length <= EXCERPT_CHARS ? text : snippet?.trim() || text.slice(0, EXCERPT_CHARS);
}

/** The title of a page mostly has the words that match, and the answer comes after it. */
function pageExcerpt(text: string, title: string): string {
  let rest = text.trim();
  while (title && rest.startsWith(title) && rest !== title) rest = rest.slice(title.length).trim();
  return rest.slice(0, PAGE_EXCERPT_CHARS);
}

function keyOf(source: string, docId: string): string {
  return `${source}\0${docId}`;
}

function citationOf(source: string, docId: string): string {
  return `${source}:${docId}`;
}
