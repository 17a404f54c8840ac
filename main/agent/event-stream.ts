// Reads the data lines of server-sent events. Servers end lines with LF, CR LF or CR,
// and any of them may fall on the border of two chunks.

import { parseJson } from "../../shared/json.ts";
import { PermanentError } from "../lib/errors.ts";

/** Far more than one piece of an answer needs. */
const MAX_EVENT_LENGTH = 16 * 1024 * 1024;

/** Turns decoded text, in whatever pieces it arrives, into the data lines of finished events. */
export class EventStreamParser {
  #line = "";
  #event: string[] = [];
  #eventLength = 0;
  #endedWithCr = false;
  /** What came in place of events. */
  #body = "";

  push(text: string): string[] {
    if (text === "") return [];
    // The second half of a CR LF whose first half has already ended the line.
    const fresh = this.#endedWithCr && text.startsWith("\n") ? text.slice(1) : text;
    this.#endedWithCr = text.endsWith("\r");

    // Only the new text is looked through: an endless line must not be read again each time.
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
        // Some servers tell of a failure so, and then end as if all were well.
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

  /** The one JSON object of a server that was asked for events and sends none. */
  end(): string[] {
    const body = (this.#body + this.#line).trim();
    return body.startsWith("{") ? [body] : [];
  }
}

/** An event that the end of the body cuts off is dropped. */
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
