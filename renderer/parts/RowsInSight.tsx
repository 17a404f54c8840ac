import { defaultRangeExtractor, useVirtualizer, type Range } from "@tanstack/react-virtual";
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from "react";
import { zoom } from "../lib/zoom.ts";

interface RowsInSightProps<Row> {
  rows: readonly Row[];
  keyOf: (row: Row) => string;
  children: (row: Row, index: number) => ReactNode;
  scroller: RefObject<HTMLElement | null>;
  /** The height of each row, including the gap. */
  rowHeight: number | ((row: Row) => number);
  /** Rows may be higher than `rowHeight`, so each is measured once it is drawn. */
  varying?: boolean;
  /** Up to this number, all rows are drawn, so that the browser's search finds them. */
  fewRows?: number;
}

/** A list that draws only the visible rows, so it can have any length. */
export function RowsInSight<Row>(props: RowsInSightProps<Row>) {
  const { rows, keyOf, children, fewRows = 150 } = props;
  if (rows.length > fewRows) return <ManyRows {...props} />;
  return rows.map((row, index) => (
    <div key={keyOf(row)} data-index={index} role="presentation">
      {children(row, index)}
    </div>
  ));
}

function ManyRows<Row>({
  rows,
  keyOf,
  children,
  scroller,
  rowHeight,
  varying,
}: RowsInSightProps<Row>) {
  const room = useRef<HTMLDivElement>(null);
  const [top, setTop] = useState(0);
  /** The row with the focus is drawn even after it was scrolled away, or keys would do nothing. */
  const [focused, setFocused] = useState(-1);
  const [hasScroller, setHasScroller] = useState(false);

  // The scrolling element appears with the rows, so they have to be drawn once more.
  useLayoutEffect(() => setHasScroller(true), []);

  useLayoutEffect(() => {
    if (!room.current || !scroller.current) return;
    const above = room.current.getBoundingClientRect().top;
    const below = above - scroller.current.getBoundingClientRect().top;
    setTop(Math.round(below / zoom() + scroller.current.scrollTop));
  }, [scroller, rows, hasScroller]);

  // eslint-disable-next-line react-hooks/incompatible-library -- this component is drawn anew on purpose
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: (index) => (typeof rowHeight === "number" ? rowHeight : rowHeight(rows[index]!)),
    getItemKey: (index) => keyOf(rows[index]!),
    scrollMargin: top,
    overscan: 5,
    rangeExtractor: (range: Range) => {
      const inSight = defaultRangeExtractor(range);
      if (focused < 0 || focused >= rows.length || inSight.includes(focused)) return inSight;
      return [...inSight, focused].sort((a, b) => a - b);
    },
  });

  return (
    <div
      ref={room}
      role="presentation"
      style={{ position: "relative", height: virtual.getTotalSize() }}
      onFocus={(event) => {
        const row = (event.target as HTMLElement).closest<HTMLElement>("[data-index]");
        setFocused(Number(row?.dataset.index ?? -1));
      }}
      onBlur={() => setFocused(-1)}
    >
      {virtual.getVirtualItems().map(({ key, index, start }) => (
        <div
          key={key}
          ref={varying ? virtual.measureElement : undefined}
          data-index={index}
          role="presentation"
          style={{ position: "absolute", top: start - top, left: 0, right: 0 }}
        >
          {children(rows[index]!, index)}
        </div>
      ))}
    </div>
  );
}
