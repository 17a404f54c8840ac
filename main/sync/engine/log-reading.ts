// The position up to which the partition's log was read. Reading continues while long changes are
// being merged, but the stored position only follows when these are finished.

import type { LogIdentity } from "../client/partitions.ts";
import type { EngineStore } from "./engine-store.ts";
import type { Mark } from "./marks.ts";

export class LogReading {
  readonly #database: EngineStore;
  /** Documents with long changes that are still being merged while reading continues. */
  readonly late = new Map<string, Promise<void>>();
  /**
   * The changes in a new log, and the ids of what was deleted before the workspace was shared. All
   * else is sent again.
   */
  inNewLog: Set<string> | undefined;
  /** Up to which position the server had deleted the log at the last reading. */
  floor = 0;
  /** The end of the log at the last reading. */
  latest = Infinity;
  /** Up to here, this device's own records were either read or sent by this engine. */
  #ownUntil: number | undefined;
  /** How many records this engine has sent since then, less those that the reading has passed. */
  #sentSince = 0;
  #ahead: number | undefined;
  #lateFailure: Error | undefined;

  constructor(database: EngineStore) {
    this.#database = database;
  }

  /** Where to read on. Throws once after a long merge has failed, and then starts further back. */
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

  /** Call this whenever a long change has been merged. */
  lateMerged(): void {
    if (this.late.size > 0 || this.#ahead === undefined) return;
    this.#database.setCursor("changeCursor", this.#ahead);
    this.#ahead = undefined;
  }

  lateFailed(error: Error): void {
    this.#ahead = undefined;
    this.#lateFailure = error;
  }

  /** After this position, this device's own records needn't be read. */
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

  readOwnAgain(): void {
    this.#ownUntil = undefined;
  }

  sent(records: number): void {
    this.#sentSince += records;
  }

  /** Counts own records that the server left out. False if this engine hasn't sent all of them. */
  passOwn(records: number): boolean {
    this.#sentSince -= records;
    return this.#sentSince >= 0;
  }
}

/** Whether the server has begun a new log, for example because it was restored from a backup. */
export function isOtherLog(page: LogIdentity & { latest: number }, cursor: number): boolean {
  return page.isOther === true || page.latest < cursor;
}

export function keepHead(database: EngineStore, mark: Mark, { head }: LogIdentity): void {
  if (typeof head !== "string") database.deleteMeta(mark);
  else if (database.getMeta(mark) !== head) database.setMeta(mark, head);
}

/** Notes the newest record after sending. If another log has answered, reading must notice that. */
export function keepPushed(database: EngineStore, mark: Mark, answer: LogIdentity): void {
  if (!answer.isOther) keepHead(database, mark, answer);
}

/** The server numbers records without gaps. One that is skipped would never be requested again. */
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
