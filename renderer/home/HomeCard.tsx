import type { ReactNode, Ref } from "react";
import { Glyph, type GlyphName } from "../parts/Glyph.tsx";

interface HomeCardProps {
  title: string;
  glyph: GlyphName;
  /** Its share of the column's height. */
  weight: number;
  /** Absent while there is no screen to open. */
  onOpen: (() => void) | undefined;
  bodyClass?: string;
  bodyRef?: Ref<HTMLDivElement>;
  children: ReactNode;
}

export function HomeCard({
  title,
  glyph,
  weight,
  onOpen,
  bodyClass = "",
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
    <section className="card home-card" style={{ flexGrow: weight }} aria-label={title}>
      {onOpen ? (
        <button type="button" className="home-card-head" title={`Open ${title}`} onClick={onOpen}>
          {name}
          <span aria-hidden="true">→</span>
        </button>
      ) : (
        <h2 className="home-card-head">{name}</h2>
      )}
      <div ref={bodyRef} className={`home-card-body ${bodyClass}`}>
        {children}
      </div>
    </section>
  );
}
