// The assistant's event tools for all calendars. They replace those of the events plugin, which
// only knows the application's own events.

import { eventRuleSummary } from "../../../shared/event-rules.ts";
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
import { createCommonFields } from "../../tools/define-plugin.ts";
import { askBeforeLoss, askBeforeNewAddress } from "../../tools/loss.ts";
import type { ToolContext, ToolDefinition, ToolRegistry } from "../../tools/tool-registry.ts";

const CALENDAR_PROP = {
  description:
    'Only for another calendar than usual: "local", or {serverId, calendarId} from settings_get',
};

interface Replacement extends Pick<ToolDefinition, "runsOnce"> {
  findLoss?: (input: ToolArguments, call: ToolContext) => void;
  properties?: Record<string, unknown>;
  run: (input: ToolArguments, call: ToolContext) => Promise<unknown>;
}

export function wrapEventTools(registry: ToolRegistry, facade: CalendarFacade): void {
  for (const [name, replacement] of Object.entries(replacements(facade))) {
    const own = registry.get(name);
    if (!own) continue;
    const { runsOnce, properties, findLoss, run } = replacement;
    const schema = {
      ...own.inputSchema,
      properties: { ...(own.inputSchema?.properties as object), ...properties },
    };
    registry.unregister(name);
    registry.register({
      ...own,
      inputSchema: schema,
      runsOnce,
      findLoss: findLoss && ((input, call) => findLoss(argumentsOf(input, schema, call), call)),
      async execute(input, call) {
        // Only mentioned when a calendar refuses an event, to save tokens in each request.
        const { allowDuplicates, ...rest } = recordOf(input);
        const given = { ...argumentsOf(rest, schema, call), allowDuplicates };
        if (call.inChat) findLoss?.(given, call);
        return run(given, call);
      },
    });
  }
}

function replacements(facade: CalendarFacade): Record<string, Replacement> {
  return {
    event_create: {
      properties: { calendar: CALENDAR_PROP },
      runsOnce: true,
      findLoss(input, call) {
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
        return { ...event, ...(rule ? eventRuleSummary(rule) : toldIfOver(event)) };
      },
    },
    event_list: {
      run: (input) =>
        facade.list({ ...textsIn(input, ["from", "to"]), limit: limitOf(input.limit, 50) }),
    },
    event_update: {
      runsOnce: true,
      findLoss(input, call) {
        askBeforeLoss(call, facade.lossOf("Change", editIn(input, call), call));
      },
      async run(input, call) {
        const event = await facade.update(editIn(input, call));
        return { ...event, ...(input.start ? toldIfOver(event) : {}) };
      },
    },
    event_delete: {
      runsOnce: true,
      findLoss: (input, call) =>
        askBeforeLoss(
          call,
          facade.lossOf("Delete", textsIn(input, ["id", "title", "scope"]), call),
        ),
      run: (input) => facade.delete(textsIn(input, ["id", "title", "scope"])),
    },
  };
}

function editIn(input: ToolArguments, { inChat }: ToolContext) {
  const texts = textsIn(input, ["id", "title", "new_title", "notes", "scope"]);
  return { ...texts, part: inChat !== undefined, ...entriesArg(input) };
}

/** Warns of an event in the past. In late December, models write January with the old year. */
function toldIfOver({ start, end, recur }: Record<string, unknown>): { over?: string } {
  const lastMs = readMs(end) ?? readMs(start) ?? Infinity;
  if (recur || lastMs > Date.now() - DAY_MS) return {};
  const today = localDateKey(Date.now());
  return {
    over: `This is in the past: today is ${today}. If the user means a later year, change it.`,
  };
}

function textsIn<Name extends string>(
  input: ToolArguments,
  names: readonly Name[],
): { [Key in Name]?: string } {
  const given = names.filter((name) => typeof input[name] === "string");
  return Object.fromEntries(given.map((name) => [name, input[name]])) as { [Key in Name]?: string };
}

/** Also accepts a calendar as `settings_get` writes it. An invalid one isn't the default. */
function calendarIn(value: unknown): Pick<NewEvent, "calendar"> {
  const given = typeof value === "string" ? (parseJson(value) ?? value) : value;
  const { kind, serverId, calendarId } = recordOf(given);
  const [server, calendar] = [filled(serverId), filled(calendarId)];
  if (server) return { calendar: { serverId: server, ...(calendar && { calendarId: calendar }) } };

  const name = filledText(isRecord(given) ? (kind ?? calendarId) : given)?.toLowerCase();
  if (!name) return {};
  if (name === "local") return { calendar: "local" };
  throw new PluginError('calendar must be "local" or {serverId, calendarId}; see settings_get');
}
