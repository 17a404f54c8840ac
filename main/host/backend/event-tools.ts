// The assistant's tools for the events of all calendars.

import {
  EVENT_RECUR_IDS,
  eventRuleSummary,
  MAX_EVENT_INTERVAL,
} from "../../../shared/event-rules.ts";
import { eachEntry } from "../../../shared/events.ts";
import { filled, isRecord, parseJson, recordOf } from "../../../shared/json.ts";
import { DAY_MS, localDateKey, readMs } from "../../../shared/time.ts";
import type { CalendarFacade, NewEvent } from "../../calendar/calendar-facade.ts";
import { PluginError } from "../../lib/errors.ts";
import { entriesArg, eventRuleArg } from "../../plugins/events.ts";
import {
  argumentsOf,
  filledText,
  limitOf,
  textOf,
  type ToolArguments,
} from "../../tools/arguments.ts";
import {
  createCommonFields,
  createCommonProps,
  docRefProps,
  isoDateTimeDesc,
} from "../../tools/define-plugin.ts";
import { askBeforeLoss, askBeforeNewAddress } from "../../tools/loss.ts";
import type { ToolContext, ToolDefinition } from "../../tools/tool-registry.ts";
import { choiceProp, numberProp, textProp } from "../../tools/value-schemas.ts";

/**
 * Spread into the schemas of both event_create and event_update, so that the two take the same
 * entry fields.
 */
const entryProps = eachEntry(() => textProp());
const LAST_DAY = "of whole days the last one";
const scopeProp = textProp(
  'If it repeats: the day of one time, "from 2027-02-01" for all from then on, or "series"',
);

/**
 * A tool as toolsWith writes it, before eventTools turns `properties` and `required` into an input
 * schema. Its findLoss and run get arguments that argumentsOf has already read against that
 * schema.
 */
interface EventTool extends Pick<ToolDefinition, "name" | "description" | "runsOnce"> {
  properties: Record<string, unknown>;
  required?: string[];
  findLoss?: (input: ToolArguments, call: ToolContext) => void;
  run: (input: ToolArguments, call: ToolContext) => Promise<unknown>;
}

/**
 * Builds the schema once for each tool and shares it between findLoss and execute, so both read
 * the raw input in the same way.
 */
export function eventTools(facade: CalendarFacade): ToolDefinition[] {
  return toolsWith(facade).map(({ properties, required, findLoss, run, ...tool }) => {
    const inputSchema = { type: "object", properties, required };
    return {
      ...tool,
      inputSchema,
      findLoss:
        findLoss && ((input, call) => findLoss(argumentsOf(input, inputSchema, call), call)),
      async execute(input, call) {
        // Only mentioned when a calendar refuses an event, to save tokens in each request.
        const { allowDuplicates, ...rest } = recordOf(input);
        // The schema doesn't declare allowDuplicates, so it is taken out before argumentsOf and
        // put back as it came. Nothing has checked its type, which is why event_create compares it
        // with true.
        const given = { ...argumentsOf(rest, inputSchema, call), allowDuplicates };
        // Within a chat, the loss is looked for once more with the very arguments that run gets.
        // Outside a chat, execute goes straight to run.
        if (call.inChat) findLoss?.(given, call);
        return run(given, call);
      },
    };
  });
}

function toolsWith(facade: CalendarFacade): EventTool[] {
  return [
    {
      name: "event_create",
      description:
        "Add an event to the user's calendar. One already there that moves: event_update. It makes no sound.",
      properties: {
        title: textProp(),
        start: textProp(`${isoDateTimeDesc}; a date alone is all day`),
        end: textProp(`The same; ${LAST_DAY}`),
        ...entryProps,
        notes: textProp(),
        recur: choiceProp(
          EVENT_RECUR_IDS,
          'On the start\'s weekday, day of the month or date. For "each second Thursday" add a year of single events',
        ),
        recur_every: {
          type: "integer",
          minimum: 1,
          maximum: MAX_EVENT_INTERVAL,
          description: '2 with "weekly" is every other week',
        },
        recur_until: textProp("Its last day, if it has one"),
        ...createCommonProps,
        calendar: {
          description:
            'Only for another calendar than usual: "local", or {serverId, calendarId} from settings_get',
        },
      },
      required: ["title", "start"],
      runsOnce: true,
      findLoss(input, call) {
        // Comes first, so that an invalid calendar throws before the user is asked anything. A
        // missing title becomes empty text here, because run is what refuses it.
        const { calendar } = calendarIn(input.calendar);
        const title = textOf(input.title) ?? "";
        askBeforeNewAddress(call, { ...input, title });
        const loss = facade.lossOfNewEvent(title, calendar);
        if (loss) askBeforeLoss(call, loss);
      },
      async run(input) {
        const title = textOf(input.title)?.trim();
        if (!title) throw new PluginError("an event needs a title");
        const entries = entriesArg(input);
        // The rule depends on the start that entriesArg has worked out, so the entries have to be
        // read first.
        const rule = eventRuleArg(input, entries.start);
        const event = await facade.create({
          ...entries,
          title,
          notes: textOf(input.notes),
          rule,
          ...calendarIn(input.calendar),
          // Only mentioned in a calendar's refusal, as above.
          allowDuplicates: input.allowDuplicates === true,
          ...createCommonFields(input),
        });
        // A repeating event gets the summary of its rule and no warning, as its first time may be
        // over while others are still to come.
        return { ...event, ...(rule ? eventRuleSummary(rule) : toldIfOver(event)) };
      },
    },
    {
      name: "event_list",
      description:
        "List events of all calendars, a repeating one each time. `truncated`: ask for a shorter range.",
      properties: {
        from: textProp(isoDateTimeDesc),
        to: textProp("A date is that day whole"),
        limit: numberProp("Default 50"),
      },
      run: (input) =>
        facade.list({ ...textsIn(input, ["from", "to"]), limit: limitOf(input.limit, 50) }),
    },
    {
      name: "event_update",
      description: "Change an event.",
      properties: {
        ...docRefProps,
        new_title: textProp(),
        notes: textProp("Added to its notes"),
        start: textProp(
          "A date or a time alone keeps the rest; dates as start and end make it all day",
        ),
        end: textProp(`Omit to keep the length; ${LAST_DAY}`),
        ...entryProps,
        scope: scopeProp,
      },
      runsOnce: true,
      findLoss(input, call) {
        // Built by the same editIn as in run, so the user is asked about the edit that would
        // really be made.
        askBeforeLoss(call, facade.lossOf("Change", editIn(input, call), call));
      },
      async run(input, call) {
        const event = await facade.update(editIn(input, call));
        // Only a new start can bring the warning. Adding notes to an event of last year says
        // nothing about the past.
        return { ...event, ...(input.start ? toldIfOver(event) : {}) };
      },
    },
    {
      name: "event_delete",
      description: "Delete an event.",
      properties: { ...docRefProps, scope: scopeProp },
      runsOnce: true,
      findLoss: (input, call) =>
        askBeforeLoss(
          call,
          facade.lossOf("Delete", textsIn(input, ["id", "title", "scope"]), call),
        ),
      run: (input) => facade.delete(textsIn(input, ["id", "title", "scope"])),
    },
  ];
}

/**
 * Collects the edit for both lossOf and update. The entries are spread last, so they win over a
 * text of the same name. `part` tells whether inChat is set at all.
 */
function editIn(input: ToolArguments, { inChat }: ToolContext) {
  const texts = textsIn(input, ["id", "title", "new_title", "notes", "scope"]);
  return { ...texts, part: inChat !== undefined, ...entriesArg(input) };
}

/** Warns of an event in the past. In late December, models write January with the old year. */
function toldIfOver({ start, end, recur }: Record<string, unknown>): { over?: string } {
  // The end counts before the start, and without a readable time Infinity keeps the warning away.
  // There is a day of tolerance: an event that ended 20 hours ago passes, one that ended 30 hours
  // ago is reported.
  const lastMs = readMs(end) ?? readMs(start) ?? Infinity;
  if (recur || lastMs > Date.now() - DAY_MS) return {};
  const today = localDateKey(Date.now());
  return {
    over: `This is in the past: today is ${today}. If the user means a later year, change it.`,
  };
}

/**
 * Picks the named arguments that are text and leaves the others out, instead of setting them to
 * undefined. From { id: "a", scope: 3 } and the names id, title and scope comes { id: "a" }. Empty
 * text is kept.
 */
function textsIn<Name extends string>(
  input: ToolArguments,
  names: readonly Name[],
): { [Key in Name]?: string } {
  const given = names.filter((name) => typeof input[name] === "string");
  return Object.fromEntries(given.map((name) => [name, input[name]])) as { [Key in Name]?: string };
}

/** Also accepts a calendar as `settings_get` writes it. An invalid one isn't the default. */
function calendarIn(value: unknown): Pick<NewEvent, "calendar"> {
  // A model may send the object as JSON text, so text is parsed first. What can't be parsed, such
  // as a bare local, is used as it is.
  const given = typeof value === "string" ? (parseJson(value) ?? value) : value;
  const { kind, serverId, calendarId } = recordOf(given);
  const [server, calendar] = [filled(serverId), filled(calendarId)];
  // A server id decides before any kind or name. Without a calendar id the key is left out.
  if (server) return { calendar: { serverId: server, ...(calendar && { calendarId: calendar }) } };

  // An object is named by its kind, or else by its calendarId, and capitals don't matter: both {
  // kind: "local" } and { calendarId: "Local" } mean the local calendar. Any other name throws, so
  // that the event doesn't end up in the usual calendar unnoticed.
  const name = filledText(isRecord(given) ? (kind ?? calendarId) : given)?.toLowerCase();
  if (!name) return {};
  if (name === "local") return { calendar: "local" };
  throw new PluginError('calendar must be "local" or {serverId, calendarId}; see settings_get');
}
