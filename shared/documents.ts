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
  /** Given by writers that carry a document over from elsewhere. */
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

/** What a screen writes. */
export interface DocumentEdit extends DocumentPatch {
  /** The text that `body` was made from: what others have changed in it since is kept. */
  baseBody?: string;
}

export interface DocumentQuery {
  type?: string;
  space?: string;
  title?: string;
  tag?: string;
  /** Only these documents. */
  ids?: readonly string[];
  limit?: number;
  /** Answers empty bodies: a list of titles need not carry every text. */
  withoutBody?: boolean;
}

/** A document as a long list has it: its text is read when it is opened. */
export type DocumentHead<Data = DocumentData> = Omit<Document<Data>, "body">;

export interface DocumentChange {
  id: string;
  docType: string;
  kind: "create" | "update" | "delete";
  origin: ChangeOrigin;
  /** Of a deletion: what was written just before it, within the same transaction. */
  last?: Document;
}

/** What a deed did to one document. Without `before` it made it, without `after` it deleted it. */
export interface DocumentStep {
  before?: Document;
  after?: Document;
}

/**
 * Where a change was made: on this device, by whomever, or elsewhere, and sync brought it.
 * Whoever acts on changes must ask, or every device of an account does so.
 */
export type ChangeOrigin = "device" | "sync";

/** What has changed since it was last told; without ids, any document of these types. */
export interface ChangedDocuments {
  types: readonly string[];
  ids?: readonly string[];
  /** Those of the ids in which sync has brought something, perhaps beside what was done here. */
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
  /** What a document held when it was deleted, with what every device had written by then. */
  dataOfDeleted(documentId: string): DocumentData | undefined;
  /** Called after each round that brought changes; gives the way to stop. */
  onRoundEnd(listener: () => void): () => void;
}

/** What sync writes through: the document store, seen from outside. */
export interface SyncableStore {
  list(query?: DocumentQuery): Document[];
  get(id: string): Document | undefined;
  create(input: DocumentInput): Document;
  update(id: string, patch: DocumentPatch): Document;
  delete(id: string): boolean;
  /**
   * One commit for many writes, undone together. Changes are announced only when the
   * outermost one has returned, so an echo guard is held until then. Only sync gives an origin.
   */
  transaction<T>(work: () => T, origin?: ChangeOrigin): T;
  hasDataOutside(types: string[], field: string, values: string[]): boolean;
  /**
   * Names this store for as long as its file lives. Another name than last time means that
   * the file was lost and made anew: what is missing from it was not deleted by anybody.
   */
  storeId(): string;
  onChange(listener: (change: DocumentChange) => void): () => void;
}

/** As much of the store as a deed needs. */
export type DocumentWriter = Pick<SyncableStore, "list" | "get" | "create" | "update" | "delete">;
