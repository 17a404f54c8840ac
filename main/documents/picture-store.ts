// Stores pictures separately from the texts that contain them. A note is saved after every few
// words, and would otherwise be written with megabytes each time. A large picture is stored in
// parts, which can be written one by one before the text.
//
// For each text there is a row that says where its pictures belong. Writing the text deletes this
// row, because the old places would be wrong for a new text.

import { createHash } from "node:crypto";
import { joinParts, joinPieces, partsOfText, piecesOf } from "../../shared/long-addresses.ts";
import { nextTurn } from "../lib/async.ts";
import type { SqlDriver } from "../store/sqlite.ts";

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS pictures (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS document_pictures (
    document_id TEXT PRIMARY KEY REFERENCES documents(id) ON DELETE CASCADE,
    places TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE TRIGGER IF NOT EXISTS body_written AFTER UPDATE OF body ON documents BEGIN
    DELETE FROM document_pictures WHERE document_id = new.id;
  END;
`;

/** Undoing may need these pictures, so they are only deleted at the next start. */
const UNUSED = `
  DELETE FROM pictures WHERE id NOT IN (
    SELECT json_extract(value, '$[1]') FROM document_pictures, json_each(places)
  );
`;

export interface StoredBody {
  body: string;
  /** The positions and ids of the pictures in order, as JSON. Null if there are none. */
  places: string | null;
}

type Place = [at: number, id: string];

interface Picture {
  /** The ids of its parts. */
  ids: string[];
  data: string;
}

const MAX_KNOWN = 6;

export class PictureStore {
  readonly #database: SqlDriver;
  #known: Picture[] = [];

  constructor(database: SqlDriver) {
    this.#database = database;
    database.exec(SCHEMA);
    database.exec(UNUSED);
  }

  /** Must be called in the transaction that writes the text. */
  takeOut(text: string): StoredBody {
    const pieces = piecesOf(text);
    // The database would also replace broken letters, so both texts are the same.
    if (pieces.length === 1) return { body: text.toWellFormed(), places: null };
    const places: Place[] = [];
    let body = "";
    for (const [at, piece] of pieces.entries()) {
      if (at % 2 === 0) body += piece;
      else for (const id of this.#keep(piece)) places.push([body.length, id]);
    }
    return { body: body.toWellFormed(), places: JSON.stringify(places) };
  }

  async keepAhead(text: string): Promise<void> {
    for (const [at, piece] of piecesOf(text).entries()) {
      if (at % 2) for (const _ of this.#keep(piece)) await nextTurn();
    }
  }

  /** Must be called after every write of a body. */
  notePlaces(documentId: string, { places }: StoredBody): void {
    if (places === null) return;
    this.#database.run`INSERT INTO document_pictures (document_id, places)
      VALUES (${documentId}, ${places})`;
  }

  putBack({ body, places }: StoredBody): string {
    if (places === null) return body;
    const pieces: string[] = [];
    let done = 0;
    for (const [at, parts] of Map.groupBy(JSON.parse(places) as Place[], ([at]) => at)) {
      pieces.push(body.slice(done, at), this.#read(parts.map(([, id]) => id)));
      done = at;
    }
    return joinPieces([...pieces, body.slice(done)]);
  }

  /** Stores a picture, and yields the id of each part when that part is stored. */
  *#keep(data: string): Generator<string> {
    const known = this.#known.find((one) => one.data === data);
    // If a transaction has failed, the picture is known here but isn't stored.
    if (known?.ids.every((id) => this.#isKept(id))) return yield* known.ids;
    const ids: string[] = [];
    for (const letters of partsOfText(data)) {
      const id = createHash("sha256").update(letters, "latin1").digest("base64");
      this.#database.run`INSERT OR IGNORE INTO pictures VALUES (${id}, ${letters})`;
      ids.push(id);
      yield id;
    }
    this.#remember({ ids, data });
  }

  #read(ids: string[]): string {
    const known = this.#known.find((one) => one.ids.join() === ids.join());
    const data = known?.data ?? joinParts(ids.map((id) => this.#lettersOf(id)));
    this.#remember({ ids, data });
    return data;
  }

  #isKept(id: string): boolean {
    return this.#database.get`SELECT 1 FROM pictures WHERE id = ${id}` !== undefined;
  }

  #lettersOf(id: string): string {
    return this.#database.column`SELECT data FROM pictures WHERE id = ${id}`[0]!;
  }

  #remember(picture: Picture): void {
    const others = this.#known.filter((one) => one.data !== picture.data);
    this.#known = [picture, ...others].slice(0, MAX_KNOWN);
  }
}
