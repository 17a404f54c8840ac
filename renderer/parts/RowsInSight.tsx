import { defaultRangeExtractor, useVirtualizer, type Range } from "@tanstack/react-virtual";
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from "react";

interface RowsInSightProps<Row> {
  rows: readonly Row[];
  keyOf: (row: Row) => string;
  children: (row: Row, index: number) => ReactNode;
  /** The element that scrolls around the rows. */
  scroller: RefObject<HTMLElement | null>;
  /** Of each row, gap included. */
  rowHeight: number | ((row: Row) => number);
  /** The height is only the usual one: each row is measured once it is drawn. */
  varying?: boolean;
  /** Up to here all rows are drawn: nothing is gained, and the browser can search in them. */
  fewRows?: number;
}

/** A list of any length that draws only the rows in sight. */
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
  /** The row with the focus stays: the keyboard goes on from it when it has scrolled away. */
  const [focused, setFocused] = useState(-1);
  const [hasScroller, setHasScroller] = useState(false);

  // Drawn together with the rows, what scrolls around them is only known a drawing later.
  useLayoutEffect(() => setHasScroller(true), []);

  useLayoutEffect(() => {
    if (!room.current || !scroller.current) return;
    const above = room.current.getBoundingClientRect().top + scroller.current.scrollTop;
    const next = Math.round(above - scroller.current.getBoundingClientRect().top);
    setTop(next);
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
