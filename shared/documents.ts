// The record behind everything a user keeps, and what the document store takes and
// gives. Each document type's own fields live in `data`; the file of that type names them.

export type DocumentData = Record<string, unknown>;

export interface Document<Data = DocumentData> {
  id: string;
  space: string;
  type: string;
  title: string;
  /** Markdown; empty when there is none. */
  body: string;
  data: Data;
  /** Lower case, sorted. */
  tags: string[];
  /** UTC instants with milliseconds. */
  createdAt: string;
  updatedAt: string;
}

export interface DocumentInput {
  type: string;
  title: string;
  body?: string;
  data?: DocumentData;
  tags?: string[];
  space?: string;
  /** Only set when a document with an id of its own is carried over from elsewhere. */
  id?: string;
  createdAt?: string;
  updatedAt?: string;
}

/** `data` replaces the whole data object, `tags` all tags. */
export interface DocumentPatch {
  title?: string;
  body?: string;
  data?: DocumentData;
  tags?: string[];
  space?: string;
  updatedAt?: string;
}

export interface DocumentEdit extends DocumentPatch {
  /** The text that the user began to edit. What others have changed since then is kept. */
  baseBody?: string;
}

export interface DocumentQuery {
  type?: string;
  space?: string;
  title?: string;
  tag?: string;
  ids?: readonly string[];
  limit?: number;
  /** Leaves the bodies empty: a list of titles doesn't need every text. */
  withoutBody?: boolean;
}

/** A document without its text, for long lists. The text is read when the document is opened. */
export type DocumentHead<Data = DocumentData> = Omit<Document<Data>, "body">;

export interface DocumentChange {
  id: string;
  docType: string;
  kind: "create" | "update" | "delete";
  origin: ChangeOrigin;
  /** For a deletion: the last update of the document, if the same transaction wrote one. */
  last?: Document;
}

/** An action on a document. Without `before` it was created, without `after` deleted. */
export interface DocumentStep {
  before?: Document;
  after?: Document;
}

/** Whoever reacts to a change must check where it was made, or every device reacts to it. */
export type ChangeOrigin = "device" | "sync";

/** What has changed since the last notice. Without ids, it may be any document of these types. */
export interface ChangedDocuments {
  types: readonly string[];
  ids?: readonly string[];
  /** Those of the ids that sync has changed, even if they were changed here as well. */
  syncedIds?: readonly string[];
}

export interface StoreSearchHit {
  id: string;
  space: string;
  type: string;
  title: string;
  snippet: string;
}

/** Wiki links; an outgoing one without an id leads nowhere yet. */
export interface DocumentLinks {
  outgoing: { title: string; id?: string; type?: string }[];
  incoming: { id: string; title: string; type: string }[];
}

/** What sync tells of the changes it brings from other devices. */
export interface RemoteWrites {
  /** What a deleted document contained, with the last changes by other devices. */
  dataOfDeleted(documentId: string): DocumentData | undefined;
  /** Names the shares to which a document belongs. Two documents with the same have the same readers. */
  collectionsOf(documentId: string): string[];
  /** Whether somebody else has brought the document. */
  isFromOthers(documentId: string): boolean;
  /** Called after each round that brought changes; gives the way to stop. */
  onRoundEnd(listener: () => void): () => void;
}

export interface SyncableStore {
  list(query?: DocumentQuery): Document[];
  get(id: string): Document | undefined;
  create(input: DocumentInput): Document;
  update(id: string, patch: DocumentPatch): Document;
  delete(id: string): boolean;
  /** All writes or none, announced after the outermost transaction. Only sync gives an origin. */
  transaction<T>(work: () => T, origin?: ChangeOrigin): T;
  hasDataOutside(types: string[], field: string, values: string[]): boolean;
  /** Another id than before means that the file was lost: nobody has deleted what is missing. */
  storeId(): string;
  onChange(listener: (change: DocumentChange) => void): () => void;
}

/** The part of the store that is needed to carry out or take back an action. */
export type DocumentWriter = Pick<SyncableStore, "list" | "get" | "create" | "update" | "delete">;
