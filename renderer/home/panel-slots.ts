// Panels of the band at the top of Home shrink and grow, so that nothing on Home jumps.

import type { Document } from "../../shared/documents.ts";
import type { TimerData } from "../../shared/timers.ts";

export interface LivePanel {
  key: string;
  kind: "timer" | "card";
  doc: Document;
}

export interface PanelSlot extends LivePanel {
  /** The panel has just been added, has no width yet and is about to grow. */
  entering: boolean;
  /** The panel is shrinking and will then be removed. */
  exiting: boolean;
}

export function buildLivePanels(
  timer: Document<TimerData> | undefined,
  cards: readonly Document[],
): LivePanel[] {
  const panels = cards.map((doc): LivePanel => ({ key: `card:${doc.id}`, kind: "card", doc }));
  return timer ? [{ key: `timer:${timer.id}`, kind: "timer", doc: timer }, ...panels] : panels;
}

export function mergePanelSlots(
  previous: readonly PanelSlot[],
  live: readonly LivePanel[],
): PanelSlot[] {
  const added = new Map(live.map((panel) => [panel.key, panel]));
  const kept = previous.map((slot): PanelSlot => {
    const panel = added.get(slot.key);
    added.delete(slot.key);
    if (panel) return { ...panel, entering: slot.entering, exiting: false };
    return slot.exiting ? slot : { ...slot, entering: false, exiting: true };
  });
  // The first panel of an empty band appears at full size.
  const entering = previous.some((slot) => !slot.exiting);
  return [...kept, ...[...added.values()].map((panel) => ({ ...panel, entering, exiting: false }))];
}
