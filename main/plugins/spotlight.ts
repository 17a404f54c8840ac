// Recommendation cards that the assistant puts on the Home screen. If a card is about a timer or
// alarm, dismissing the card silences that too.

import { ringDismissal } from "../../shared/alarms.ts";
import type { Document } from "../../shared/documents.ts";
import type { SpotlightAction, SpotlightData } from "../../shared/spotlight.ts";
import { UI_THEME_TOKENS, type UiThemeToken } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import {
  choiceOf,
  filledText,
  referenceOf,
  textOf,
  type ToolArguments,
} from "../tools/arguments.ts";
import { definePlugin, docRefProps, resolveDoc, summarize } from "../tools/define-plugin.ts";
import { choiceProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";

const SPOTLIGHT_TYPE = "spotlight";

const ACCENTS: readonly UiThemeToken[] = UI_THEME_TOKENS;

/**
 * Only the priority must be there, because `spotlight_suggest` writes one on each call, if only 0.
 * The other fields depend on what the call gave.
 */
const spotlightDataSchema = objectProp(["priority"], {
  priority: numberProp(),
  accent: choiceProp(ACCENTS),
  subjectId: textProp(),
  actionLabel: textProp(),
  action: { type: "object" },
  expiresAt: textProp(),
});

/**
 * What suggesting and listing both answer for a card. The accent and the button label are stored
 * but not reported back.
 */
function spotlightSummary(card: Document) {
  const { priority, key, subjectId, action, expiresAt } = card.data as SpotlightData;
  return summarize(card, { priority, key, subjectId, action, expiresAt });
}

/**
 * Refuses zero, negatives and values that aren't numbers. NaN fails as well, since comparing it
 * with 0 is false.
 */
const isPositive = (value: unknown): value is number => typeof value === "number" && value > 0;

/** What the card's button does. A card has one action at most; a timer is preferred to a view. */
function actionOf(input: ToolArguments, title: string): SpotlightAction | undefined {
  // The title labels the timer: 25 minutes on a card called Focus give a start-timer action with
  // minutes 25 and label "Focus", whatever `open_view` says.
  const minutes = input.start_timer_minutes;
  if (isPositive(minutes)) return { type: "start-timer", minutes, label: title };
  // Also reached when the minutes are zero or negative, so a timer that can't run doesn't suppress
  // the view.
  const viewId = filledText(input.open_view);
  return viewId ? { type: "open-view", viewId } : undefined;
}

/** The timer or alarm that a card is about. Any other id is ignored. */
function subjectOf(store: Pick<DocumentStore, "get">, value: unknown): string | undefined {
  // An id that is empty, unknown or of another type gives undefined and no error: the card is
  // still made, only without a subject.
  const id = textOf(value);
  const subject = id ? store.get(id) : undefined;
  return subject && ["timer", "alarm"].includes(subject.type) ? subject.id : undefined;
}

/**
 * Silences what the card is about and tells what that was. The result is undefined if there is
 * nothing to silence: no subject, one deleted since the card was made, or one for which
 * `ringDismissal` gives nothing. The card holds only an id, so the subject's present state is read
 * from the store.
 */
function dismissSubject(store: DocumentStore, card: Document, nowMs: number) {
  const { subjectId } = card.data as SpotlightData;
  const subject = subjectId ? store.get(subjectId) : undefined;
  const dismissal = subject && ringDismissal(subject, nowMs);
  if (!dismissal) return undefined;
  // Only the data is written, so the type and title returned below still hold after the update.
  store.update(subject.id, { data: dismissal.data });
  return { id: subject.id, type: subject.type, title: subject.title };
}

/**
 * Both the expiry of new cards and the silencing of subjects take their time from `now`, so a test
 * can hold the clock still by passing its own.
 */
export function spotlightPlugin({ now = Date.now } = {}): PluginDefinition {
  return definePlugin(
    {
      id: "spotlight",
      name: "Spotlight",
      version: "0.1.0",
      description: "Agent recommendations on the home screen",
    },
    [
      {
        type: SPOTLIGHT_TYPE,
        description: "A recommendation card shown in the home-screen Spotlight.",
        dataSchema: spotlightDataSchema,
      },
    ],
    [
      {
        name: "spotlight_suggest",
        description:
          'Surface (or refresh) a recommendation card on the home screen. Pass a stable `key` (e.g. "weather", "daily-summary") to UPDATE that card in place on later calls instead of creating a duplicate — always reuse a key for recurring cards so the slot doesn\'t blink. Optionally attach ONE action: set start_timer_minutes to offer a timer, or open_view to link to a panel. If the card is ABOUT a timer or alarm that is going off, pass that document\'s id as `about_id` so dismissing the card also stops it.',
        properties: {
          title: textProp("Short headline"),
          key: textProp(
            "Stable id for a recurring card; re-suggesting with the same key updates it in place",
          ),
          detail: textProp("Optional one- or two-line explanation (markdown)"),
          accent: choiceProp(ACCENTS, "Accent color token"),
          priority: numberProp("Higher shows first (default 0)"),
          about_id: textProp(
            "Id of the timer or alarm this card reports on; dismissing the card then dismisses it too",
          ),
          action_label: textProp("Button label; defaults from the action"),
          start_timer_minutes: numberProp("Action: start a timer of this many minutes"),
          open_view: textProp(
            'Action: open this screen: "todos", "lists", "notes", "events" (the calendar), "timers" (and alarms), "chat", or the id of a plugin\'s view',
          ),
          expires_in_minutes: numberProp(
            "Card self-clears after this many minutes — set on time-sensitive cards",
          ),
        },
        required: ["title"],
        mayLose: true,
        // Everything is checked and derived before the first write, so a refused title or accent
        // leaves the store as it was. With a key, the first card found that bears it is
        // overwritten; without one, each call makes a new card.
        run(input, { store }) {
          const title = textOf(input.title);
          if (!title) throw new PluginError("a card needs a title");
          // An unknown colour is refused with a message that names the allowed ones, while a call
          // without an accent goes through.
          const accent = choiceOf(input.accent, ACCENTS, "accent");
          const lifeMinutes = input.expires_in_minutes;
          // An empty key counts as none, so such a card is never found again by key.
          const key = textOf(input.key) || undefined;
          // Built whole at each call, with undefined for what the call left out, so a repeated
          // suggestion doesn't inherit the accent, action or expiry of the card it replaces.
          const data: SpotlightData = {
            priority: (input.priority ?? 0) as number,
            key,
            accent,
            subjectId: subjectOf(store, input.about_id),
            actionLabel: textOf(input.action_label) || undefined,
            action: actionOf(input, title),
            expiresAt: isPositive(lifeMinutes)
              ? new Date(now() + lifeMinutes * 60_000).toISOString()
              : undefined,
          };

          // A detail that is left out doesn't clear the text: the update then keeps the body the
          // card had, although the data beside it is renewed.
          const body = textOf(input.detail);
          const before = key
            ? store.list({ type: SPOTLIGHT_TYPE }).find((card) => card.data.key === key)
            : undefined;
          // Updating keeps the card's id, so whatever refers to the card still finds it.
          const card = before
            ? store.update(before.id, { title, body, data })
            : store.create({ type: SPOTLIGHT_TYPE, title, body, data });
          return spotlightSummary(card);
        },
      },
      {
        name: "spotlight_dismiss",
        description:
          "Remove a recommendation card, by id or title. A card reporting a timer or alarm going off (see about_id) dismisses that too — the card is the notice, not the noise.",
        properties: docRefProps,
        run(input, { store }) {
          const card = resolveDoc(store, SPOTLIGHT_TYPE, referenceOf(input), "spotlight card");
          // The subject is silenced before the card goes. If that fails, the card is still there
          // and dismissing it can be tried again.
          const alsoDismissed = dismissSubject(store, card, now());
          store.delete(card.id);
          return { dismissed: card.id, title: card.title, alsoDismissed };
        },
      },
      {
        name: "spotlight_list",
        description:
          "List the recommendation cards currently on the home screen, highest priority first.",
        run(_input, { store }) {
          // A missing or unreadable priority counts as 0. NaN would compare as equal to every
          // other priority and upset the order.
          const priorityOf = (card: Document) => Number(card.data.priority) || 0;
          // The sort is stable, so cards of equal priority keep the order in which the store lists
          // them.
          const cards = store
            .list({ type: SPOTLIGHT_TYPE })
            .sort((a, b) => priorityOf(b) - priorityOf(a));
          return { cards: cards.map(spotlightSummary) };
        },
      },
    ],
  );
}
