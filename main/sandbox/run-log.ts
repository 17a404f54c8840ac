// Counts in each script's document how often it has run. Writing that takes longer than a small
// script, so several runs are written together.

import type { DocumentStore } from "../documents/document-store.ts";
import { runSoon, systemClock, type Clock, type SoonRun, type Timers } from "../lib/clock.ts";
import { errorText } from "../lib/errors.ts";

const WRITE_AFTER_MS = 1_000;

interface RunLogOptions {
  store: DocumentStore;
  now?: Clock;
  timers?: Timers;
}

export class RunLog {
  readonly #options: RunLogOptions;
  readonly #unwritten = new Map<string, { runs: number; lastRunAt: string }>();
  readonly #soon: SoonRun;

  constructor(options: RunLogOptions) {
    this.#options = options;
    this.#soon = runSoon(WRITE_AFTER_MS, () => this.write(), options.timers);
  }

  note(scriptId: string): void {
    const { now = systemClock } = this.#options;
    const runs = (this.#unwritten.get(scriptId)?.runs ?? 0) + 1;
    this.#unwritten.set(scriptId, { runs, lastRunAt: new Date(now()).toISOString() });
    this.#soon.ask();
  }

  /** Call this before reading the counts, and before the store closes. */
  write(): void {
    this.#soon.cancel();
    if (this.#unwritten.size === 0) return;
    const { store } = this.#options;
    try {
      store.transaction(() => {
        for (const [id, { runs, lastRunAt }] of this.#unwritten) {
          const script = store.get(id);
          if (!script) continue;
          const before = Number(script.data.runs ?? 0);
          store.update(id, { data: { ...script.data, runs: before + runs, lastRunAt } });
        }
      });
      this.#unwritten.clear();
    } catch (error) {
      console.error(`[sandbox] counting runs failed: ${errorText(error)}`);
    }
  }
}
