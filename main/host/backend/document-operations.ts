// The document requests of the screens. Each successful write is announced.

import { isDeepStrictEqual } from "node:util";
import type {
  Document,
  DocumentEdit,
  DocumentInput,
  DocumentPatch,
  DocumentQuery,
  StoreSearchHit,
} from "../../../shared/documents.ts";
import { JOB_TYPE, type JobData } from "../../../shared/jobs.ts";
import { withEditedClaim, withNewClaim } from "../../../shared/memory.ts";
import { stampRingFor } from "../../../shared/ring.ts";
import { mergeKeepingAll } from "../../../shared/text-merge.ts";
import type { DocumentStore } from "../../documents/document-store.ts";
import {
  createNestedDocument,
  deleteFolderPreservingChildren,
  moveNestedDocument,
} from "../../plugins/notes-tree.ts";
import { switchOffTimer } from "../../sandbox/plugins-plugin.ts";

export interface DocumentOperationsOptions {
  documents: DocumentStore;
  currentAccountId: () => string | null;
  onChanged: () => void;
  /** Whether somebody else has brought the document. */
  isFromOthers: (id: string) => boolean;
  beforeRead?: (ids: readonly string[]) => void;
}

const LONG_TEXT = 500_000;

export class DocumentOperations {
  readonly #options: DocumentOperationsOptions;
  readonly #documents: DocumentStore;
  #written: Promise<void> = Promise.resolve();

  constructor(options: DocumentOperationsOptions) {
    this.#options = options;
    this.#documents = options.documents;
  }

  /** Empty texts in the query are ignored. */
  list(query: DocumentQuery = {}): Document[] {
    const { type, space, title, ids } = query;
    if (ids) this.#options.beforeRead?.(ids);
    return this.#documents.list({
      ...query,
      type: type || undefined,
      space: space || undefined,
      title: title || undefined,
    });
  }

  search(query: string): StoreSearchHit[] {
    return this.#documents.search(query);
  }

  /** If the text contains a large new picture, that is stored first, in steps. */
  withPictures<Result>(
    body: string | undefined,
    write: (documents: this) => Result,
  ): Result | Promise<Result> {
    if (body === undefined || body.length < LONG_TEXT) return write(this);
    const written = this.#documents.keepPictures(body).then(() => write(this));
    const before = this.#written;
    const end = () => before;
    this.#written = written.then(end, end);
    return written;
  }

  get written(): Promise<void> {
    return this.#written;
  }

  /** A new timer or alarm rings for the account that has created it. */
  create(input: DocumentInput): Document {
    return this.#announced(() =>
      this.#documents.create(stampRingFor(withNewClaim(input), this.#options.currentAccountId())),
    );
  }

  /** If the user edits a memory, their text becomes the claim that the assistant reads. */
  update(id: string, { baseBody, ...patch }: DocumentEdit): Document {
    const stored = this.#documents.get(id);
    if (stored && baseBody !== undefined && patch.body !== undefined) {
      patch.body = mergeKeepingAll(baseBody, patch.body, stored.body);
    }
    const edit = stored ? withEditedClaim(stored, patch) : patch;
    return this.#announced(() => this.#documents.update(id, edit));
  }

  /** Changes the document only if the changed fields still have the values that the user saw. */
  change(id: string, before: DocumentPatch, patch: DocumentPatch): Document | null {
    const stored = this.#documents.get(id);
    const keys = Object.keys(patch) as (keyof DocumentPatch)[];
    const isAsRead = (key: keyof DocumentPatch) => isDeepStrictEqual(stored?.[key], before[key]);
    return !stored || keys.every(isAsRead) ? this.update(id, patch) : null;
  }

  delete(id: string): boolean {
    const document = this.#documents.get(id);
    if (document?.type === JOB_TYPE) switchOffTimer(this.#documents, document.data as JobData);
    const deleted = this.#documents.delete(id) || document !== undefined;
    if (deleted) this.#options.onChanged();
    return deleted;
  }

  createNote(input: DocumentInput, parentId: string | null): Document {
    return this.#announced(() => createNestedDocument(this.#documents, input, parentId));
  }

  moveNote(id: string, parentId: string | null, sortKey?: string): Document {
    return this.#announced(() => moveNestedDocument(this.#documents, id, parentId, sortKey));
  }

  /**
   * Deletes a folder. Its content moves to where the folder was. The user's own notes in somebody
   * else's folder are private, and the folder around it may be shared, so these go to the top level.
   */
  deleteFolder(id: string): { deleted: string; reparentedTo: string | null } {
    const { deleted, reparentedTo } = this.#announced(() =>
      deleteFolderPreservingChildren(this.#documents, id, this.#options.isFromOthers(id)),
    );
    return { deleted, reparentedTo };
  }

  #announced<Result>(write: () => Result): Result {
    const result = write();
    this.#options.onChanged();
    return result;
  }
}
