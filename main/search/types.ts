// What the search service says to its sources, its users and the embedding model.

/** Every list given must admit a document; an empty list admits nothing. */
export interface SearchFilter {
  sources?: string[];
  spaces?: string[];
  types?: string[];
  tags?: string[];
}

export type SearchStrategy = "hybrid" | "keyword" | "semantic";

export interface SearchRequest {
  query: string;
  /** The name of a filter that the host has defined. */
  scope?: string;
  filter?: SearchFilter;
  limit?: number;
  strategy?: SearchStrategy;
}

export type MatchedBy = "keyword" | "semantic" | "live";

/** One passage; a document can be hit more than once. */
export interface SearchHit {
  source: string;
  docId: string;
  /** Which passage of the document. */
  seq: number;
  title: string;
  excerpt: string;
  space: string | null;
  type: string | null;
  uri: string | null;
  /** Orders the hits of one search; says nothing across searches. */
  score: number;
  matched: MatchedBy[];
  /** -1 to 1, when the passage was near in meaning. */
  semanticSimilarity?: number;
  /** The source, a colon and the document's id. */
  citation: string;
}

/** A document as its source gives it. */
export interface SourceDocument {
  docId: string;
  title: string;
  text: string;
  space?: string;
  type?: string;
  tags?: string[];
  uri?: string;
  /** As `listVersions` gives it. */
  version?: string;
}

/** A document in full, as a search user reads it. */
export interface SearchDocument {
  source: string;
  docId: string;
  title: string;
  text: string;
  uri: string | null;
  citation: string;
}

/** The type of every document that comes from the web. */
export const WEB_PAGE_TYPE = "web-page";

export interface SourceChange {
  docId: string;
  deleted?: boolean;
}

/**
 * Something to search. One that can list its documents is kept in the index and needs
 * `listDocIds` and `readDoc`; a query-only one is asked anew at each search.
 */
export interface Datasource {
  id: string;
  capability: "enumerable" | "query-only";
  listDocIds?(): Promise<string[]>;
  /**
   * Every document with a text that changes when the document does, in pages. Spares
   * reading those that the index knows already.
   */
  listVersions?(): Iterable<{ docId: string; version: string }[]>;
  readDoc?(docId: string): Promise<SourceDocument | undefined>;
  /** Returns the way to unsubscribe. */
  subscribe?(listener: (change: SourceChange) => void): () => void;
  /** Best first. */
  liveSearch?(query: string, limit: number): Promise<SourceDocument[]>;
  /** How long a live result stays in the index. */
  cacheTtlMs?: number;
}

/** Thrown by a live source that cannot search at all, as opposed to finding nothing. */
export class LiveSearchUnavailableError extends Error {
  override readonly name = "LiveSearchUnavailableError";
  readonly sourceId: string;

  constructor(sourceId: string, message = `${sourceId} live search is unavailable`) {
    super(message);
    this.sourceId = sourceId;
  }
}

/**
 * Turns texts into vectors of one width. An error whose `retryable` is false is final;
 * after any other the service tries again later.
 */
export interface EmbeddingsProvider {
  /** One vector for each text, in order. */
  embed(texts: string[]): Promise<ArrayLike<number>[]>;
  /** For models that treat questions unlike documents. */
  embedQuery?(text: string): Promise<ArrayLike<number>>;
  /** Vectors of different models are never compared. */
  readonly modelId?: string;
}
