import type { CSSProperties, ReactNode, Ref } from "react";
import { Button } from "../parts/Button.tsx";
import { Glyph, Sign, type GlyphName } from "../parts/Glyph.tsx";

export interface CardNote {
  text: string;
  failed?: boolean;
}

/** Why a card has no rows; undefined if it has some or they are still being loaded. */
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
  /** The card's share of the height, if it has enough rows to fill it. */
  weight: number;
  /** How many rows there are in total. Absent if they differ in height. */
  rowCount?: number;
  /** Absent if there is no screen to open. */
  onOpen: (() => void) | undefined;
  /** Shown instead of rows. The card is then only as high as this text. */
  note?: CardNote | undefined;
  /** What the user can do when there is nothing yet. */
  firstStep?: FirstStep | undefined;
  bodyClass?: string;
  /** Set this if the rows can't get the focus, so that the keyboard can still scroll the card. */
  isBodyFocusable?: boolean;
  bodyRef?: Ref<HTMLDivElement>;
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
  isBodyFocusable,
  bodyRef,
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
        tabIndex={isBodyFocusable ? 0 : undefined}
      >
        {note && (
          <p
            className={note.failed ? "home-note field-error" : "home-note dim"}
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
