// Where the reading of the partition's log stands. It goes on ahead of long merges. The position
// that is kept follows when they are done.

import type { LogIdentity } from "../client/partitions.ts";
import type { EngineStore } from "./engine-store.ts";
import type { Mark } from "./marks.ts";

export class LogReading {
  readonly #database: EngineStore;
  /** Documents whose long changes are being merged while the log is read on. */
  readonly late = new Map<string, Promise<void>>();
  /** The changes that the log holds since it began anew. The others are sent again. */
  held: Set<string> | undefined;
  /** How far the server had pruned the log when it was last read. */
  floor = 0;
  /** All of this device's own records up to here were read, or sent by this engine. */
  #ownUntil: number | undefined;
  /** How many records this engine has sent since then that the reading has not passed. */
  #sentSince = 0;
  #ahead: number | undefined;
  #lateFailure: Error | undefined;

  constructor(database: EngineStore) {
    this.#database = database;
  }

  /** Fails once after a late merge did. The reading then begins again from the kept position. */
  begin(): number {
    const failure = this.#lateFailure;
    this.#lateFailure = undefined;
    if (failure) throw failure;
    return this.#ahead ?? this.#database.getCursor("changeCursor");
  }

  moveTo(position: number): void {
    if (this.#lateFailure) return;
    if (this.late.size > 0) this.#ahead = position;
    else this.#database.setCursor("changeCursor", position);
  }

  /** To be called whenever a late merge is done. */
  catchUp(): void {
    if (this.late.size > 0 || this.#ahead === undefined) return;
    this.#database.setCursor("changeCursor", this.#ahead);
    this.#ahead = undefined;
  }

  lateFailed(error: Error): void {
    this.#ahead = undefined;
    this.#lateFailure = error;
  }

  /** From this position on, the log may be read without this device's own records. */
  get ownUntil(): number | undefined {
    const first = this.#database.getMeta("ownUntil");
    if (first === undefined || this.#ownUntil === undefined) return undefined;
    return Math.max(Number(first), this.#ownUntil);
  }

  hasReadOwn(until: number): void {
    if (this.#database.getMeta("ownUntil") === undefined)
      this.#database.setCursor("ownUntil", until);
    this.#ownUntil = until;
    this.#sentSince = 0;
  }

  /** The next reading takes this device's own records, too. */
  readOwnAgain(): void {
    this.#ownUntil = undefined;
  }

  sent(records: number): void {
    this.#sentSince += records;
  }

  /** Notes that the server left out own records. False when this engine did not send them all. */
  passOwn(records: number): boolean {
    this.#sentSince -= records;
    return this.#sentSince >= 0;
  }
}

/** Whether the server has begun its log anew, as after it was put back from a backup. */
export function isOtherLog(page: LogIdentity & { latest: number }, cursor: number): boolean {
  return page.isOther === true || page.latest < cursor;
}

export function keepHead(database: EngineStore, mark: Mark, { head }: LogIdentity): void {
  if (typeof head !== "string") database.deleteMeta(mark);
  else if (database.getMeta(mark) !== head) database.setMeta(mark, head);
}

/**
 * The next reading expects what was pushed. If it went to another log than the one that was read
 * last, the newest record that was known before shows that.
 */
export function keepPushed(database: EngineStore, mark: Mark, answer: LogIdentity): void {
  if (!answer.isOther) keepHead(database, mark, answer);
}

/**
 * The server numbers the records of a log in a row. What it leaves out would never be asked for
 * again, so nothing behind a hole is taken.
 */
export function checkWhole(
  { changes, latest }: { changes: { seq: number }[]; latest: number },
  cursor: number,
  { isPart }: { isPart: boolean },
): void {
  const first = changes[0]?.seq ?? latest + 1;
  const isWhole =
    (isPart || first === cursor + 1) && changes.every(({ seq }, at) => seq === first + at);
  if (!isWhole) throw new Error("The account server has left out something that others wrote.");
}
