// The letters of pictures, apart from the texts they stand in: a note is written and read
// with every few words that are typed in it, and would carry megabytes along each time.
//
// A text's row says where its pictures belong. Whoever writes a body without knowing of that,
// as an earlier version of the application does, removes the note of it by the same write.

import { createHash } from "node:crypto";
import { joinPieces, piecesOf } from "../../shared/long-addresses.ts";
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

/** What no text holds any more. Its letters are let go of at the next start: undoing may ask for them. */
const UNUSED = `
  DELETE FROM pictures WHERE id NOT IN (
    SELECT json_extract(value, '$[1]') FROM document_pictures, json_each(places)
  );
`;

/** A body as its row has it. */
export interface StoredBody {
  body: string;
  /** JSON of where in it which pictures belong, in order; null without any. */
  places: string | null;
}

type Place = [at: number, id: string];

interface Picture {
  data: string;
}

const MOST_KNOWN = 6;

export class PictureStore {
  readonly #database: SqlDriver;
  /** Those used last. */
  #known: (Picture & { id: string })[] = [];

  constructor(database: SqlDriver) {
    this.#database = database;
    database.exec(SCHEMA);
    database.exec(UNUSED);
  }

  /** Keeps the pictures of the text, within the transaction that writes it. */
  takeOut(text: string): StoredBody {
    const pieces = piecesOf(text);
    // As the database would give it back.
    if (pieces.length === 1) return { body: text.toWellFormed(), places: null };
    const places: Place[] = [];
    let body = "";
    for (const [at, piece] of pieces.entries()) {
      if (at % 2) places.push([body.length, this.#keep(piece)]);
      else body += piece;
    }
    return { body: body.toWellFormed(), places: JSON.stringify(places) };
  }

  /** Belongs behind every write of a body. */
  notePlaces(documentId: string, { places }: StoredBody): void {
    if (places === null) return;
    this.#database
      .prepare("INSERT INTO document_pictures (document_id, places) VALUES (?, ?)")
      .run(documentId, places);
  }

  putBack({ body, places }: StoredBody): string {
    if (places === null) return body;
    const pieces: string[] = [];
    let done = 0;
    for (const [at, id] of JSON.parse(places) as Place[]) {
      pieces.push(body.slice(done, at), this.#read(id));
      done = at;
    }
    return joinPieces([...pieces, body.slice(done)]);
  }

  #keep(data: string): string {
    const known = this.#known.find((one) => one.data === data);
    const id = known?.id ?? createHash("sha256").update(data, "latin1").digest("base64");
    this.#remember(id, data);
    // Known here, it may still be gone from the file, as when its transaction failed.
    const isKept = this.#database.prepare("SELECT 1 FROM pictures WHERE id = ?").get(id);
    if (!isKept) this.#database.prepare("INSERT INTO pictures VALUES (?, ?)").run(id, data);
    return id;
  }

  #read(id: string): string {
    const known =
      this.#known.find((one) => one.id === id) ??
      (this.#database.prepare("SELECT data FROM pictures WHERE id = ?").get(id) as Picture);
    this.#remember(id, known.data);
    return known.data;
  }

  #remember(id: string, data: string): void {
    const others = this.#known.filter((one) => one.id !== id);
    this.#known = [{ id, data }, ...others].slice(0, MOST_KNOWN);
  }
}
