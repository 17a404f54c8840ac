// How much of a log is answered at once, and how its readers know that it is still the same.

import { createHash } from "node:crypto";

const PAGE_RECORDS = 500;
const PAGE_BYTES = 8 * 1024 * 1024;

/** The first records that fit into a page, and at least one. Ask for `recordLimit` rows. */
export function pageOf<Row extends { data: Uint8Array }>(rows: Iterable<Row>): Row[] {
  const page: Row[] = [];
  let bytes = 0;
  for (const row of rows) {
    bytes += row.data.length;
    if (page.length > 0 && bytes > PAGE_BYTES) break;
    page.push(row);
  }
  return page;
}

export function recordLimit(asked: number): number {
  return asked || PAGE_RECORDS;
}

/**
 * `head` names the newest record by its number and content. A reader sends back the last name that
 * it got. If this server was restored from a backup, another record may have that number since, and
 * `isOther` says so.
 */
export function identityOf(
  { latest, floor = 0 }: { latest: number; floor?: number },
  known: string | null,
  recordAt: (seq: number) => { data: Uint8Array } | undefined,
): { head?: string; isOther: boolean } {
  const nameOf = (seq: number) => {
    const record = recordAt(seq);
    return (
      record && `${seq}-${createHash("sha256").update(record.data).digest("hex").slice(0, 16)}`
    );
  };
  const head = nameOf(latest);
  const seq = Number.parseInt(known ?? "0");
  return { head, isOther: head !== known && seq > floor && nameOf(seq) !== known };
}
