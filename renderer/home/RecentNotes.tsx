/*
 * Lists notes on a Home card, as many as fit its height, each with its title and age. The card's
 * body is measured through a ref that `HomeCard` attaches, and the resulting count cuts the list.
 */
import { useRef } from "react";
import { relative } from "../lib/time-labels.ts";
import { useDocHeads } from "../lib/use-docs.ts";
import { HomeCard, noteFor, type FirstStep } from "./HomeCard.tsx";
import { useRowsThatFit } from "./use-rows-that-fit.ts";

const USUAL_ROWS = 4;
/** More rows than even the highest window can show. */
const MAX_ROWS = 60;

interface RecentNotesProps {
  nowMs: number;
  /**
   * Without it the heading is no button and the note rows are disabled as well.
   */
  onOpen: (() => void) | undefined;
  onOpenNote: (noteId: string) => void;
  firstStep: FirstStep | undefined;
}

export function RecentNotes({ nowMs, onOpen, onOpenNote, firstStep }: RecentNotesProps) {
  // Nothing is sorted here: the rows keep the order in which this hook delivers them, and the cut
  // keeps the first ones.
  const read = useDocHeads("note", MAX_ROWS);
  const { docs } = read;
  const body = useRef<HTMLDivElement>(null);
  const rows = useRowsThatFit(body, docs.length, USUAL_ROWS);

  return (
    <HomeCard
      title="Recent notes"
      glyph="notes"
      weight={1}
      rowCount={docs.length}
      onOpen={onOpen}
      note={noteFor(read, docs.length, "No notes yet.")}
      firstStep={firstStep}
      bodyRef={body}
    >
      {docs.slice(0, rows).map((note) => (
        <button
          key={note.id}
          type="button"
          data-row
          className="row home-row"
          disabled={!onOpen}
          onClick={() => onOpenNote(note.id)}
        >
          <span className="home-row-title ellipsis">{note.title}</span>
          <span className="home-row-time">{relative(note.updatedAt, nowMs)}</span>
        </button>
      ))}
    </HomeCard>
  );
}
