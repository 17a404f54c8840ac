// Recommendation cards of the Home screen.

import type { Document } from "./documents.ts";
import { timeMs } from "./time.ts";
import type { UiThemeToken } from "./ui-views.ts";

export type SpotlightAction =
  { type: "start-timer"; minutes: number; label: string } | { type: "open-view"; viewId: string };

export type SpotlightData = {
  /** Cards with a higher number are shown first. */
  priority: number;
  /** A new card with the same key replaces the old one. */
  key?: string;
  accent?: UiThemeToken;
  /** The timer or alarm that the card is about. It ends when the card is dismissed. */
  subjectId?: string;
  actionLabel?: string;
  action?: SpotlightAction;
  expiresAt?: string;
};

export function spotlightExpired(card: Document, nowMs: number = Date.now()): boolean {
  return timeMs(card.data.expiresAt) <= nowMs;
}
