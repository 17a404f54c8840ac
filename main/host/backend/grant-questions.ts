// Shows questions to the user and waits for the answers. No two questions ever have the same id, so
// an answer can't belong to a question of another workspace.

import type { UserQuestion } from "../../../shared/grants.ts";
import type { EventHub } from "./event-hub.ts";

let lastId = 0;

export class GrantQuestions {
  readonly #events: Pick<EventHub, "emit">;
  readonly #waiting = new Map<
    string,
    { request: UserQuestion; answer: (approved: boolean) => void }
  >();

  constructor(events: Pick<EventHub, "emit">) {
    this.#events = events;
  }

  /** The question stays open until it is answered, or the workspace closes. */
  ask(request: UserQuestion): Promise<boolean> {
    const id = `grant-${++lastId}`;
    return new Promise((resolve) => {
      this.#waiting.set(id, { request, answer: resolve });
      this.#events.emit({ type: "grant-request", id, request });
    });
  }

  /** An unknown or answered id changes nothing. */
  respond(id: string, approved: boolean): void {
    this.#waiting.get(id)?.answer(approved);
    this.#waiting.delete(id);
  }

  /** Shows the open questions again to a page that has just loaded. */
  askAgain(): void {
    for (const [id, { request }] of this.#waiting) {
      this.#events.emit({ type: "grant-request", id, request });
    }
  }

  /** Asks the open questions in another way because there is no window any more. */
  askElsewhere(ask: (request: UserQuestion) => Promise<boolean>): void {
    for (const [id, { request }] of this.#waiting) {
      // If nobody can be asked, the answer is no.
      void ask(request)
        .catch(() => false)
        .then((approved) => this.respond(id, approved));
    }
  }

  /** Withdraws all questions. Each counts as refused. */
  withdrawAll(): void {
    for (const id of [...this.#waiting.keys()]) {
      this.#events.emit({ type: "grant-withdrawn", id });
      this.respond(id, false);
    }
  }
}
