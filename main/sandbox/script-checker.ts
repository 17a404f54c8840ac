// Checks the types of scripts in a thread. Checking some types never ends, and then the thread is
// ended.

import { extname } from "node:path";
import { IdleThread } from "../lib/idle-thread.ts";
import type { CheckedScript } from "./type-check.ts";

const IDLE_MS = 60_000;
const LIMIT_MS = 30_000;

/**
 * The thread's file has the same extension as this module, so the path fits both TypeScript
 * sources and built JavaScript.
 */
const THREAD_FILE = new URL(`./type-check-thread${extname(import.meta.url)}`, import.meta.url);

export type CheckScript = (source: string, globalsDts: string) => Promise<CheckedScript>;

export class ScriptChecker {
  readonly #thread = new IdleThread<{ source: string; globalsDts: string }, CheckedScript>({
    file: THREAD_FILE,
    idleMs: IDLE_MS,
    closed: "the workspace has been closed",
  });
  readonly #limitMs: number;

  constructor({ limitMs = LIMIT_MS }: { limitMs?: number } = {}) {
    this.#limitMs = limitMs;
  }

  /**
   * If the thread gives no result, that becomes a problem of the script, so callers need no
   * separate error path. As an arrow function it keeps its `this` when passed on alone.
   */
  readonly check: CheckScript = async (source, globalsDts) =>
    (await this.#thread.run({ source, globalsDts }, this.#limitMs)) ?? {
      problems: ["the type check did not end — write simpler types"],
    };

  close(): Promise<void> {
    return this.#thread.close();
  }
}
