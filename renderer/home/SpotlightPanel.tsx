/*
 * Shows the running timer and the suggestion cards in a band that appears and leaves with
 * animation. Timers and sorted, unexpired cards become live panels; `usePanelSlots` turns these
 * into slots that outlive their panel until its exit is over. Cards beyond the panels are stacked
 * below as rows. The band itself stays mounted for a moment after its last panel has gone, so
 * hooks keep its last content for that time.
 */
import { useEffect, useRef, useState } from "react";
import type { Document } from "../../shared/documents.ts";
import { spotlightExpired, type SpotlightData } from "../../shared/spotlight.ts";
import type { TimerData } from "../../shared/timers.ts";
import { useMinuteTick } from "../lib/time-labels.ts";
import { undoFor } from "../lib/undo.ts";
import { useDocs } from "../lib/use-docs.ts";
import { useAlarms, useTimers } from "../lib/use-rings.ts";
import { Failure } from "../parts/Notice.tsx";
import { endRing } from "../planning/ring-changes.ts";
import type { Navigation } from "../shell/panels.tsx";
import { buildLivePanels, mergePanelSlots, type LivePanel, type PanelSlot } from "./panel-slots.ts";
import { bySpotlightPriority, timerToShow } from "./spotlight-choice.ts";
import { Suggestion } from "./Suggestion.tsx";
import { TimerCard } from "./TimerCard.tsx";
import "./spotlight.css";

const cardUndo = undoFor("card");
/**
 * How long the band stays mounted once nothing in it is live.
 */
const LINGER_MS = 650;
/** As long as the transition of the panels' size in the style sheet. */
const PANEL_EXIT_MS = 320;

type SpotlightPanelProps = Pick<Navigation, "openView" | "hasView">;

export function SpotlightPanel({ openView, hasView }: SpotlightPanelProps) {
  const timers = useTimers();
  const alarms = useAlarms();
  const cards = useDocs<SpotlightData>("spotlight").docs;
  const nowMs = useMinuteTick();
  const [error, setError] = useState<string | null>(null);

  useExpiredCardsRemoved(cards, nowMs);

  const timer = timerToShow(timers, nowMs);
  const suggestions = cards
    .filter((card) => !spotlightExpired(card, nowMs))
    .sort(bySpotlightPriority);
  // There are at most two panels, and a timer takes one of them. With three cards and a timer, one
  // card is a panel and two are rows; without the timer it is two panels and one row.
  const panelCount = timer ? 1 : 2;
  const live = buildLivePanels(timer, suggestions.slice(0, panelCount));
  const slots = usePanelSlots(live);

  const active = live.length > 0;
  const shown = useLinger(active, LINGER_MS);
  // While the band fades out, it still shows its last content.
  const stack = useLastWhile(active, suggestions.slice(panelCount));
  // Has to stay below the hooks, which React needs to run in the same order on every render.
  if (!shown) return null;

  // The ring the card reports on ends first: if that fails, the card stays and can be dismissed
  // again. The undo step is added only once the card has been deleted.
  const dismiss = async (card: Document<SpotlightData>) => {
    const subject = [...timers, ...alarms].find((doc) => doc.id === card.data.subjectId);
    if (subject) await endRing(subject);
    await assistant.docsDelete(card.id);
    cardUndo.pushSteps(`Dismissed “${card.title}”`, [{ before: card }]);
  };
  const suggestion = (doc: Document, single: boolean) => (
    <Suggestion
      key={doc.id}
      doc={doc as Document<SpotlightData>}
      single={single}
      openView={openView}
      hasView={hasView}
      onDismiss={() => dismiss(doc as Document<SpotlightData>)}
      onError={setError}
    />
  );

  return (
    <section
      className={active ? "card spotlight" : "card spotlight leaving"}
      aria-label="Spotlight"
    >
      <h2 className="group-title">
        <span aria-hidden="true">✦</span> Spotlight
      </h2>
      <div className="spotlight-panels" data-live={live.length || slots.length}>
        {slots.map((slot) => (
          <div
            key={slot.key}
            className="spotlight-slot"
            data-collapsed={slot.entering || slot.exiting || undefined}
            inert={slot.exiting}
          >
            <div className="spotlight-card">
              {slot.kind === "timer" ? (
                <>
                  <div className="timer-tag">{timerTagFor(slot.doc as Document<TimerData>)}</div>
                  <TimerCard doc={slot.doc as Document<TimerData>} onError={setError} />
                </>
              ) : (
                suggestion(slot.doc, true)
              )}
            </div>
          </div>
        ))}
      </div>
      {stack.length > 0 && (
        <div className="spotlight-stack">{stack.map((doc) => suggestion(doc, false))}</div>
      )}
      <Failure text={error} />
    </section>
  );
}

function timerTagFor({ data }: Document<TimerData>): string {
  if (data.status === "ringing") return "Time's up";
  return data.status === "paused" ? "Paused" : "Focus session";
}

/** The host removes expired cards too, but only when the window comes to the front. */
function useExpiredCardsRemoved(cards: readonly Document[], nowMs: number): void {
  const expiredIds = cards.filter((card) => spotlightExpired(card, nowMs)).map((card) => card.id);
  // The list of cards may be a new array on any render. As text it compares by value, so the
  // effect runs again only if the expired ids change.
  const expired = JSON.stringify(expiredIds);
  useEffect(() => {
    // A failure can go unreported because the panel filters expired cards out anyway.
    for (const id of JSON.parse(expired) as string[]) assistant.docsDelete(id).catch(() => {});
  }, [expired]);
}

function useLinger(active: boolean, graceMs: number): boolean {
  const [lingering, setLingering] = useState(false);
  // Set while rendering, so that `lingering` is already true when `active` turns false and the
  // band doesn't vanish for a frame.
  if (active && !lingering) setLingering(true);
  useEffect(() => {
    if (active) return;
    const timer = setTimeout(() => setLingering(false), graceMs);
    // Also stops the countdown if the band becomes active again in time.
    return () => clearTimeout(timer);
  }, [active, graceMs]);
  return active || lingering;
}

function useLastWhile<Value>(active: boolean, value: Value): Value {
  const [last, setLast] = useState(value);
  // Compared as JSON because the caller passes a new array on each render; comparing references
  // would set state over and over. The value must therefore survive `JSON.stringify`.
  if (active && JSON.stringify(last) !== JSON.stringify(value)) setLast(value);
  return active ? value : last;
}

function usePanelSlots(live: readonly LivePanel[]): PanelSlot[] {
  const [slots, setSlots] = useState<PanelSlot[]>(() => mergePanelSlots([], live));
  const keys = live.map((panel) => panel.key).join(" ");
  const [merged, setMerged] = useState(keys);
  // Merges only when a panel comes, goes or changes places. Recording the keys in the same step
  // keeps the next render from merging again.
  if (merged !== keys) {
    setMerged(keys);
    setSlots(mergePanelSlots(slots, live));
  }

  const keysOf = (state: "entering" | "exiting") =>
    slots.flatMap((slot) => (slot[state] ? slot.key : [])).join(" ");
  const isEmpty = live.length === 0;
  const exiting = keysOf("exiting");
  // One timeout serves all exiting slots. If another slot starts to leave, the keys change and the
  // wait starts anew, after which they are removed together.
  useEffect(() => {
    if (!exiting) return;
    const timer = setTimeout(
      () => setSlots((all) => all.filter((slot) => !slot.exiting)),
      // The last panels fade out together with the band.
      isEmpty ? LINGER_MS : PANEL_EXIT_MS,
    );
    return () => clearTimeout(timer);
  }, [exiting, isEmpty]);

  // Panels are known by their keys, as another may be added while the first is still growing.
  const entering = keysOf("entering");
  // Holds whichever of the two nested frame requests is pending, so that one cleanup can cancel
  // either.
  const frame = useRef(0);
  useEffect(() => {
    if (!entering) return;
    // In the first frame the panel has no width, and in the next one it begins to grow.
    frame.current = requestAnimationFrame(() => {
      frame.current = requestAnimationFrame(() =>
        setSlots((all) => all.map((slot) => ({ ...slot, entering: false }))),
      );
    });
    return () => cancelAnimationFrame(frame.current);
  }, [entering]);

  // The document may have changed since the slot was created.
  return slots.map((slot) => {
    // Only the keys trigger a merge, so newer content is laid over the slot here. An exiting slot
    // has no live panel and keeps the document stored in it.
    const panel = live.find((candidate) => candidate.key === slot.key);
    return panel ? { ...slot, ...panel } : slot;
  });
}
