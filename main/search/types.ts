/** A document must match every list that is given. An empty list matches nothing. */
export interface SearchFilter {
  sources?: string[];
  spaces?: string[];
  types?: string[];
  tags?: string[];
}

export type SearchStrategy = "hybrid" | "keyword" | "semantic";

export interface SearchRequest {
  query: string;
  /** The name of a filter that was defined with `defineScope`. */
  scope?: string;
  filter?: SearchFilter;
  limit?: number;
  strategy?: SearchStrategy;
}

export type MatchedBy = "keyword" | "semantic" | "live";

/** One passage that was found. A document may have several. */
export interface SearchHit {
  source: string;
  docId: string;
  /** The number of the passage in its document. */
  seq: number;
  title: string;
  excerpt: string;
  space: string | null;
  type: string | null;
  uri: string | null;
  /** Only for sorting the hits of one search; scores of different searches can't be compared. */
  score: number;
  matched: MatchedBy[];
  /** From -1 to 1; given if the passage was found by its meaning. */
  semanticSimilarity?: number;
  /** The source, a colon and the document's id. */
  citation: string;
}

export interface SourceDocument {
  docId: string;
  title: string;
  text: string;
  space?: string;
  type?: string;
  tags?: string[];
  uri?: string;
  /** The same as in `listVersions`. */
  version?: string;
}

export interface SearchDocument {
  source: string;
  docId: string;
  title: string;
  text: string;
  uri: string | null;
  citation: string;
}

export const WEB_PAGE_TYPE = "web-page";

export interface SourceChange {
  docId: string;
  deleted?: boolean;
}

/** A source that can list its documents. They are kept in the index. */
export interface ListedSource {
  id: string;
  capability: "enumerable";
  /** A version changes whenever its document does. Unchanged documents needn't be read again. */
  listVersions(): Iterable<{ docId: string; version: string }[]>;
  readDoc(docId: string): Promise<SourceDocument | undefined>;
  subscribe(listener: (change: SourceChange) => void): () => void;
}

/** A source that is asked at each search. */
export interface LiveSource {
  id: string;
  capability: "query-only";
  /** The best results first. */
  liveSearch(query: string, limit: number): Promise<SourceDocument[]>;
  readDoc?(docId: string): Promise<SourceDocument | undefined>;
}

export type Datasource = ListedSource | LiveSource;

/** The source couldn't search at all, which isn't the same as finding nothing. */
export class LiveSearchUnavailableError extends Error {
  override readonly name = "LiveSearchUnavailableError";
}

/** After an error with `retryable` false, the texts aren't tried again. */
export interface EmbeddingsProvider {
  /** One vector for each text, in order, and all of the same length. */
  embed(texts: string[]): Promise<ArrayLike<number>[]>;
  /** For models that treat questions differently from documents. */
  embedQuery?(text: string): Promise<ArrayLike<number>>;
  /** Vectors of different models are never compared. */
  readonly modelId?: string;
}
