import type { CSSProperties, ReactNode, Ref } from "react";
import { Button } from "../parts/Button.tsx";
import { Glyph, Sign, type GlyphName } from "../parts/Glyph.tsx";

export interface CardNote {
  text: string;
  failed?: boolean;
}

/** Why a card has no rows, or nothing while it has some or they are still being read. */
export function noteFor(
  read: { loaded: boolean; error: string | null },
  rows: number,
  empty: string,
): CardNote | undefined {
  if (rows || !read.loaded) return undefined;
  return read.error ? { text: read.error, failed: true } : { text: empty };
}

export interface FirstStep {
  label: string;
  onBegin: () => void;
}

interface HomeCardProps {
  title: string;
  glyph: GlyphName;
  /** Its share of the column's height, as far as it has rows to fill it. */
  weight: number;
  /** All rows there are, drawn or not; absent where they differ in height. */
  rowCount?: number;
  /** Absent while there is no screen to open. */
  onOpen: (() => void) | undefined;
  /** What stands in place of rows; the card then takes no more room than that. */
  note?: CardNote | undefined;
  /** What to do where there is nothing yet. */
  firstStep?: FirstStep | undefined;
  bodyClass?: string;
  /** For rows that take no focus themselves: the keyboard scrolls them from there. */
  isBodyAStop?: boolean;
  bodyRef?: Ref<HTMLDivElement>;
  /** The pointer has come over the card, or left it. */
  onPointer?: (isOver: boolean) => void;
  children: ReactNode;
}

export function HomeCard({
  title,
  glyph,
  weight,
  rowCount,
  onOpen,
  note,
  firstStep,
  bodyClass = "",
  isBodyAStop,
  bodyRef,
  onPointer,
  children,
}: HomeCardProps) {
  const name = (
    <>
      <Glyph name={glyph} size={16} />
      {title}
    </>
  );
  return (
    <section
      className="card home-card"
      style={{ "--weight": note ? 0 : weight, "--rows": rowCount } as CSSProperties}
      data-rows={note ? "none" : rowCount === undefined ? "mixed" : undefined}
      aria-label={title}
      onPointerEnter={() => onPointer?.(true)}
      onPointerLeave={() => onPointer?.(false)}
    >
      {onOpen ? (
        <button type="button" className="home-card-head" title={`Open ${title}`} onClick={onOpen}>
          {name}
          <span aria-hidden="true">
            <Sign text="→" size={14} />
          </span>
        </button>
      ) : (
        <h2 className="home-card-head">{name}</h2>
      )}
      <div
        ref={bodyRef}
        className={`home-card-body ${bodyClass}`}
        tabIndex={isBodyAStop ? 0 : undefined}
      >
        {note && (
          <p
            className={note.failed ? "home-note field-error" : "home-note"}
            role={note.failed ? "alert" : undefined}
          >
            {note.text}
          </p>
        )}
        {note && !note.failed && firstStep && (
          <Button small onClick={firstStep.onBegin}>
            {firstStep.label}
          </Button>
        )}
        {children}
      </div>
    </section>
  );
}
