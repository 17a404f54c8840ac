/*
 * Mounts a list of 1000 rows, enough for the windowed drawing, and checks which rows the page
 * contains although the parent is never drawn again.
 */
import { useRef } from "react";
import { expect, test, vi } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { RowsInSight } from "./RowsInSight.tsx";

const ROWS = Array.from({ length: 1000 }, (_, index) => `Row ${index}`);

function LongList() {
  const scroller = useRef<HTMLDivElement>(null);
  return (
    <div ref={scroller}>
      <RowsInSight rows={ROWS} keyOf={(row) => row} scroller={scroller} rowHeight={40}>
        {(row) => row}
      </RowsInSight>
    </div>
  );
}

test("a long list shows its first rows although nothing draws it a second time", async () => {
  vi.spyOn(Element.prototype, "clientHeight", "get").mockReturnValue(400);
  const page = await mountPage(<LongList />);
  // Ten rows of 40 fit into 400, so the last is Row 9.
  expect(page.text()).toContain("Row 9");
  expect(page.text()).not.toContain("Row 99");
  vi.restoreAllMocks();
});
