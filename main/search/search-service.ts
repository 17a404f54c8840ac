// Finds things in the user's own data and on the web. Sources that can list their
// documents are kept in the index and followed from then on; the web is asked at each
// search. What words find, what is near in meaning and what the web gives are three
// ranked lists, joined by rank, since their scores can't be compared.

import { nextTurn, SerialQueue, settledWithin } from "../lib/async.ts";
import { type Clock, systemClock, systemTimers, type Timers } from "../lib/clock.ts";
import { errorText, isPermanent, PluginError } from "../lib/errors.ts";
import { deleteDatabase, isDamage, openDatabase, type SqlDriver } from "../store/sqlite.ts";
import { type ChunkerOptions, chunkDocument, contentHash } from "./chunker.ts";
import { ChunkIndex, matchesFilter } from "./chunk-index.ts";
import { fuseHits, type FusedHit } from "./fuse-hits.ts";
import {
  type Datasource,
  type EmbeddingsProvider,
  LiveSearchUnavailableError,
  type SearchDocument,
  type SearchFilter,
  type SearchHit,
  type SearchRequest,
  type SourceChange,
  type SourceDocument,
  WEB_PAGE_TYPE,
} from "./types.ts";

const DEFAULT_LIMIT = 8;
const DEFAULT_LIVE_TTL_MS = 15 * 60_000;
const RESYNC_YIELD_EVERY = 25;

const EMBED_BATCH = 32;
const EMBED_INTERVAL_MS = 15_000;
const EXCERPT_CHARS = 240;
/** Of a web page: reading it whole would cost far more. */
export const PAGE_EXCERPT_CHARS = 600;
// Time that the index may take at a stretch while others wait for the event loop.
const SLICE_MS = 10;
// Half an answer from a growing index is better than none for long.
const SWEEP_PATIENCE_MS = 3_000;

export interface SearchServiceOptions {
  /** The index file; made anew when it is damaged. */
  indexPath?: string;
  /** Encrypts the index file. */
  key?: Uint8Array;
  /** An open database in place of a file. */
  db?: SqlDriver;
  embeddings?: EmbeddingsProvider;
  chunker?: ChunkerOptions;
  scopes?: Record<string, SearchFilter>;
  keywordFloor?: number;
  vectorExtensionPath?: string;
  contentHashAlgorithm?: string;
  now?: Clock;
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
  readonly #unsubscribes = new Map<string, () => void>();
  readonly #unavailable = new Set<string>();
  /** Until when the results of a live search are in the index, by source and query. */
  readonly #searchedLive = new Map<string, number>();
  readonly #ingestion = new SerialQueue();
  /** The first sweeps of sources that came with `background`. */
  readonly #sweeps = new SerialQueue();
  /** Changes not ingested yet, by source and document: many edits cost one reading. */
  readonly #waitingChanges = new Map<string, SourceChange>();
  /** Read by a sweep and not yet written, by source and document. */
  readonly #swept = new Map<string, { source: Datasource; write: IndexWrite }>();
  #index: ChunkIndex;
  /** What was said of the embedding model since it last worked: it is asked every few seconds. */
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

  /**
   * Resolves when the source's documents are in the index, at once with `background`: a
   * first index takes seconds, and only who searches meanwhile has to wait for it.
   */
  async addDatasource(source: Datasource, options: { background?: boolean } = {}): Promise<void> {
    const { id } = source;
    if (this.#sources.has(id)) throw new Error(`datasource already registered: ${id}`);
    this.#sources.set(id, source);
    if (source.capability !== "enumerable") return;

    // Before the sweep, so that no change falls between the two.
    const unsubscribe = source.subscribe?.((change) => this.#queueChange(id, change));
    if (unsubscribe) this.#unsubscribes.set(id, unsubscribe);
    if (!options.background) return this.resync(id);
    // Beside the changes: a note written meanwhile can be found before the sweep has ended.
    this.#sweeps
      .run(async () => {
        await nextTurn();
        await this.resync(id);
      })
      .catch((error: unknown) => {
        // The index of a closed workspace has closed with it.
        if (!this.#closed) console.error(`[search] indexing ${id} failed: ${errorText(error)}`);
      });
  }

  removeDatasource(id: string, options: { purge?: boolean } = {}): void {
    this.#unsubscribes.get(id)?.();
    this.#unsubscribes.delete(id);
    this.#sources.delete(id);
    this.#unavailable.delete(id);
    if (options.purge !== false) this.#onIndex((index) => index.removeSource(id));
  }

  hasDatasource(id: string): boolean {
    return this.#sources.has(id);
  }

  /** Brings the index level with a source. */
  async resync(id: string): Promise<void> {
    const source = this.#sources.get(id);
    if (source?.capability !== "enumerable") return;
    if (!source.listDocIds || !source.readDoc) {
      throw new Error(`enumerable datasource ${id} must implement listDocIds/readDoc`);
    }

    // Written together before others get the event loop, and so before anything can change.
    const pause = pauses(() => this.#writeSwept());
    const listed = new Map<string, string | undefined>();
    if (source.listVersions) {
      for (const page of source.listVersions()) {
        for (const { docId, version } of page) listed.set(docId, this.#fingerprint(version));
        await pause();
        if (!this.#follows(source)) return;
      }
    } else {
      for (const docId of await source.listDocIds()) listed.set(docId, undefined);
      if (!this.#follows(source)) return;
    }

    const indexed = this.#onIndex((index) => index.fingerprints(id));
    // Those that only the index knows are gone, or came after the list: reading them tells.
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
      // One that can't be read must not keep all others out of the index.
      const write = await this.#prepare(source, docId, known).catch((error: unknown) => {
        if (this.#closed) return;
        console.error(`[search] reading ${id} ${docId} failed: ${errorText(error)}`);
      });
      const key = keyOf(id, docId);
      // One that changed meanwhile is read again in its turn.
      if (write && !this.#waitingChanges.has(key)) this.#swept.set(key, { source, write });
      await pause();
      if (!this.#follows(source)) return;
    }
    this.#writeSwept();
  }

  #writeSwept(): void {
    const writes = [...this.#swept.values()].filter(({ source }) => this.#follows(source));
    this.#swept.clear();
    if (writes.length === 0) return;
    this.#onIndex((index) => index.transaction(() => writes.forEach(({ write }) => write(index))));
  }

  /** Resolves when the sources that came with `background` are in the index. */
  async swept(): Promise<void> {
    await this.#sweeps.idle();
  }

  /** Resolves when everything that changed so far is in the index. */
  async flush(): Promise<void> {
    await this.#ingestion.idle();
  }

  /** Embeds passages until none waits; gives how many. Callers share a running pump. */
  pumpEmbeddings(batchSize = EMBED_BATCH): Promise<number> {
    this.#pump ??= this.#embedPending(batchSize).finally(() => (this.#pump = undefined));
    return this.#pump;
  }

  startEmbedLoop(intervalMs = EMBED_INTERVAL_MS): void {
    if (!this.#options.embeddings || this.#stopEmbedLoop) return;
    const { timers = systemTimers } = this.#options;
    this.#stopEmbedLoop = timers.every(intervalMs, () => {
      // The next tick tries again.
      this.pumpEmbeddings().catch(() => {});
    });
  }

  stopEmbedLoop(): void {
    this.#stopEmbedLoop?.();
    this.#stopEmbedLoop = undefined;
  }

  /** Best first. Fails on an unknown scope; a list that can't be had is left out. */
  async search(request: SearchRequest): Promise<SearchHit[]> {
    const { query, limit = DEFAULT_LIMIT, strategy = "hybrid" } = request;
    const filter = this.#filterOf(request);
    if (this.#sweeps.busy) await settledWithin(this.swept(), SWEEP_PATIENCE_MS);
    this.#onIndex((index) => index.purgeExpired());

    // First, so that words can find the fetched pages too.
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

  /**
   * A document in full, from its source or else as far as the index holds it. Fails only with
   * what a source has to say to the user.
   */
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

  /** Live sources that could not search when last asked. */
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
    for (const unsubscribe of this.#unsubscribes.values()) unsubscribe();
    this.#unsubscribes.clear();
    this.#sources.clear();
    this.#index.close();
  }

  #follows(source: Datasource): boolean {
    return !this.#closed && this.#sources.get(source.id) === source;
  }

  #queueChange(sourceId: string, change: SourceChange): void {
    const key = keyOf(sourceId, change.docId);
    // What the sweep has read of it is old now.
    this.#swept.delete(key);
    const isWaiting = this.#waitingChanges.has(key);
    this.#waitingChanges.set(key, change);
    if (isWaiting) return;

    this.#enqueue(async () => {
      const latest = this.#waitingChanges.get(key);
      this.#waitingChanges.delete(key);
      const source = this.#sources.get(sourceId);
      if (!source || !latest || this.#closed) return;
      if (latest.deleted) this.#onIndex((index) => index.removeDoc(sourceId, latest.docId));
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

  async #ingest(source: Datasource, docId: string): Promise<void> {
    const write = await this.#prepare(source, docId);
    if (write) this.#onIndex(write);
  }

  /** What to write of a document; nothing when the index holds it under the same fingerprint. */
  async #prepare(
    source: Datasource,
    docId: string,
    indexed?: string,
  ): Promise<IndexWrite | undefined> {
    const document = await source.readDoc?.(docId);
    if (!this.#follows(source)) return undefined;
    if (!document) return (index) => index.removeDoc(source.id, docId);

    const { chunker } = this.#options;
    const { title, text, space, type, tags, uri } = document;
    const fingerprint = this.#fingerprint(
      document.version ?? contentHash(JSON.stringify([title, text, space, type, tags, uri])),
    );
    if (fingerprint === indexed) return undefined;
    const chunks = chunkDocument(document, chunker);
    return (index) => void index.upsertDoc(source.id, document, chunks, { fingerprint });
  }

  /** Passages cut otherwise are other passages. */
  #fingerprint(version: string): string {
    const { chunker } = this.#options;
    return chunker ? version + JSON.stringify(chunker) : version;
  }

  async #embedPending(batchSize: number): Promise<number> {
    const { embeddings } = this.#options;
    // Vectors of another model say nothing to this one's questions, also when no text waits.
    if (embeddings?.modelId !== undefined && !this.#closed) {
      const { modelId } = embeddings;
      this.#onIndex(
        (index) => index.dimensions && index.ensureVectorTable(index.dimensions, modelId),
      );
    }
    let stored = 0;
    while (embeddings && !this.#closed && this.#index.canHoldVectors) {
      const pending = this.#onIndex((index) => index.pendingEmbedding(batchSize));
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
    // Without a model file search goes by words alone, which is no trouble.
    const { cause } = error as { cause?: NodeJS.ErrnoException };
    if (cause?.code === "ENOENT") return;
    const trouble = `${what}: ${errorText(error)}`;
    if (this.#toldOfModel.has(trouble)) return;
    this.#toldOfModel.add(trouble);
    console.warn(trouble);
  }

  // Conversations grow without end and repeat the words of the notes that they are about.
  // A source that a full list leaves out gets every second place with its own best.
  #ofEverySource<Hit extends { id: number }>(
    filter: SearchFilter,
    limit: number,
    find: (filter: SearchFilter) => Hit[],
  ): Hit[] {
    const best = find(filter);
    if (best.length < limit) return best;
    const heard = new Set(best.map(({ id }) => this.#index.chunkById(id)?.source));
    return [...this.#sources.values()]
      .filter(({ id, capability }) => capability === "enumerable" && !heard.has(id))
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
    // The words of a search among notes have no business on the web.
    const asked = [...this.#sources.values()].filter(
      ({ id, capability }) =>
        capability === "query-only" && matchesFilter(filter, { source: id, type: WEB_PAGE_TYPE }),
    );
    const answers = await Promise.all(
      asked.map((source) => this.#searchSource(source, query, limit)),
    );
    return answers.flat();
  }

  async #searchSource(source: Datasource, query: string, limit: number): Promise<LiveDocument[]> {
    const { id, cacheTtlMs = DEFAULT_LIVE_TTL_MS } = source;
    const key = `${id}\0${query.toLowerCase()}`;
    if (!source.liveSearch || (this.#searchedLive.get(key) ?? 0) > this.#now()) return [];

    try {
      const documents = await source.liveSearch(query, Math.max(limit, DEFAULT_LIMIT));
      if (!this.#follows(source)) return [];
      const expiresAtMs = this.#now() + cacheTtlMs;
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
      const chunks = chunkDocument(document, this.#options.chunker);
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
      // A model changed since: its vectors can't be compared with those stored.
      return vector?.length === this.#index.dimensions ? vector : undefined;
    } catch (error) {
      this.#tellOnce("[search] query embedding failed, keyword-only", error);
      return undefined;
    }
  }

  // Damage can show at any statement. Everything in the index comes from the sources,
  // so it is thrown away and filled again.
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

/** Tables of these names that are not ours. */
function isForeign(error: unknown): boolean {
  return (error as { code?: unknown } | null)?.code === "SQLITE_ERROR";
}

/** Lets others have the event loop whenever the work between two calls has held it long enough. */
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
      ...(hit.semanticSimilarity !== undefined && { semanticSimilarity: hit.semanticSimilarity }),
      citation: citationOf(source, docId),
    },
  ];
}

/** Of a short text whole, what is asked for can't be the part that is left out. */
function textExcerpt(text: string, snippet: string | null | undefined): string {
  return text.length <= EXCERPT_CHARS ? text : snippet?.trim() || text.slice(0, EXCERPT_CHARS);
}

/** The words that match are mostly those of the title, and the answer stands after it. */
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
