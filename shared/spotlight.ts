// Recommendation cards of the Home screen.

import type { Document } from "./documents.ts";
import { timeMs } from "./time.ts";
import type { UiThemeToken } from "./ui-views.ts";

export type SpotlightAction =
  { type: "start-timer"; minutes: number; label: string } | { type: "open-view"; viewId: string };

export type SpotlightData = {
  /** Higher shows first. */
  priority: number;
  /** Names the slot of a recurring card; suggesting again with it replaces the card. */
  key?: string;
  accent?: UiThemeToken;
  /** The timer or alarm it reports on, which ends when the card is dismissed. */
  subjectId?: string;
  actionLabel?: string;
  action?: SpotlightAction;
  expiresAt?: string;
};

export function spotlightExpired(card: Document, nowMs: number = Date.now()): boolean {
  const { expiresAt } = card.data;
  return timeMs(expiresAt) <= nowMs;
}
