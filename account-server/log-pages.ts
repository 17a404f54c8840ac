// How much of a log is answered at once.

const PAGE_RECORDS = 500;
const PAGE_BYTES = 8 * 1024 * 1024;

/** At least one record, else no more than a page holds. Ask for `recordLimit` rows. */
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
