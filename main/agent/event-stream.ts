// Reads the data lines of server-sent events. Lines may end with LF, CR LF or CR, and a chunk may
// end in the middle of a CR LF.

import { parseJson } from "../../shared/json.ts";
import { PermanentError } from "../lib/errors.ts";

/** Much more than one piece of an answer ever needs. */
const MAX_EVENT_LENGTH = 16 * 1024 * 1024;

export class EventStreamParser {
  #line = "";
  #event: string[] = [];
  #eventLength = 0;
  #endedWithCr = false;
  /** The text of an answer that doesn't consist of events. */
  #body = "";

  push(text: string): string[] {
    if (text === "") return [];
    // The last chunk ended with the CR of a CR LF, and that has already ended the line.
    const fresh = this.#endedWithCr && text.startsWith("\n") ? text.slice(1) : text;
    this.#endedWithCr = text.endsWith("\r");

    // Only the new text is searched: a long line must not be read again with each piece.
    const lines = fresh.split(/\r\n|\r|\n/);
    const rest = lines.pop() ?? "";
    if (lines.length === 0) {
      this.#line += rest;
    } else {
      lines[0] = this.#line + (lines[0] ?? "");
      this.#line = rest;
    }
    const finished: string[] = [];
    for (const line of lines) {
      if (line === "") {
        finished.push(...this.#event);
        this.#event = [];
        this.#eventLength = 0;
      } else if (line.startsWith("data:")) {
        this.#event.push(line.slice("data:".length).trim());
        this.#eventLength += line.length;
      } else if (line.startsWith("error:")) {
        // Some servers report a failure like this, and then end as if all went well.
        const said = line.slice("error:".length);
        this.#event.push(JSON.stringify({ error: parseJson(said) ?? said }));
        this.#eventLength += line.length;
      } else if (this.#body || line.trimStart().startsWith("{")) {
        this.#body += line;
      }
    }
    if (this.#eventLength + this.#line.length + this.#body.length > MAX_EVENT_LENGTH) {
      throw new PermanentError("the model server sent one piece of an answer without end");
    }
    return finished;
  }

  /** Some servers are asked for events but answer with one JSON object. This returns it. */
  end(): string[] {
    const body = (this.#body + this.#line).trim();
    return body.startsWith("{") ? [body] : [];
  }
}

/** The data lines of a response. If the body ends within an event, that event is dropped. */
export async function* sseData(
  body: ReadableStream<Uint8Array>,
  read: <T>(work: Promise<T>) => Promise<T> = (work) => work,
): AsyncGenerator<string> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  const parser = new EventStreamParser();
  try {
    for (;;) {
      const { done, value } = await read(reader.read());
      if (done) return yield* parser.end();
      yield* parser.push(decoder.decode(value, { stream: true }));
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}
