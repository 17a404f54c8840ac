// The assistant's tools for the user's settings, such as the model or the calendar for new events.

import type { CalendarHome, CalendarTarget } from "../../shared/calendar.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { CONTEXT_MODES, MODEL_PROVIDERS, type Settings } from "../../shared/settings.ts";
import {
  publicSettings,
  resolveActiveServer,
  sanitizeCalendarHome,
  sanitizeSettings,
} from "../../shared/settings-rules.ts";
import { listLocalModels, resolveLocalSpec } from "../agent/local/catalogue.ts";
import { PermanentError } from "../lib/errors.ts";
import type { ToolDefinition } from "../tools/tool-registry.ts";
import { choiceProp, flagProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";
import { changeSettings } from "./change-settings.ts";
import { ACCOUNT_SERVER_URL } from "./environment.ts";
import type { SettingsStore } from "../workspaces/settings-store.ts";

/** With fewer steps, the assistant couldn't even find this tool again to change the number back. */
const MIN_STEPS = 5;

/**
 * The fields the assistant may write; patchFrom ignores everything else, even if it is a real
 * setting. `satisfies` makes the compiler reject a name that Settings doesn't have. A new entry
 * also belongs in UPDATE_SCHEMA, or the model isn't told about it. The order here is the order of
 * `updated` in the answer.
 */
const CHANGEABLE = [
  "defaultCalendarHome",
  "modelProvider",
  "localModel",
  "localThinking",
  "activeModel",
  "maxSteps",
  "contextMode",
  "webSearch",
] as const satisfies (keyof Settings)[];

/**
 * `ask` is handed on to changeSettings, which uses it to get the user's consent. Without
 * `writableCalendars`, settings_get lists just the local calendar.
 */
export function settingsTools(
  settings: SettingsStore,
  ask: (question: ActionRequest) => Promise<boolean>,
  writableCalendars: () => Promise<CalendarTarget[]> = async () => [],
): ToolDefinition[] {
  return [
    {
      name: "settings_get",
      description:
        "Read the assistant's user settings (model, context mode, default calendar home, etc.). Also lists connected calendars you can pass to settings_update as defaultCalendarHome.",
      inputSchema: objectProp([], {}),
      execute: async () => ({
        settings: publicSettings(settings.get()),
        calendars: [
          { kind: "local", name: "Personal (local only)" },
          ...(await writableCalendars()).flatMap(homesOf),
        ],
      }),
    },
    {
      name: "settings_update",
      description:
        "Update assistant settings. Use to change the default calendar for new events (defaultCalendarHome), model, maxSteps, contextMode, etc. Call settings_get first to see current values and available calendars. Pass only fields you want to change.",
      inputSchema: UPDATE_SCHEMA,
      execute: async (input) => {
        // All checks come before changeSettings, so a call that fails one of them has written
        // nothing and the user isn't asked about it.
        const patch = patchFrom(input);
        const updated = Object.keys(patch);
        if (updated.length === 0) {
          throw new PermanentError("settings_update requires at least one recognized field");
        }
        // The default only lets a patch without maxSteps pass the next check. It isn't added to
        // `patch`, so the stored number stays.
        const { modelProvider, localModel, activeModel, maxSteps = MIN_STEPS } = patch;
        if (maxSteps < MIN_STEPS) {
          throw new PermanentError(
            `nothing was changed: with fewer than ${MIN_STEPS} steps you could do hardly anything`,
          );
        }
        if (modelProvider || localModel || activeModel) {
          // Checks the settings as they would be afterwards, since one field can depend on a
          // stored one: switching modelProvider to "local" has to fit the localModel already
          // chosen. Changes to other fields skip this, so a model that has since disappeared
          // doesn't block, say, a new contextMode.
          await checkModel({ ...settings.get(), ...patch });
        }
        // A falsy result means that the user declined. Otherwise it holds the settings after the
        // change, which are returned without the parts that publicSettings withholds.
        const changed = await changeSettings(settings, patch, ask);
        if (!changed) throw new PermanentError("nothing was changed: the user has said no");
        return { updated, settings: publicSettings(changed) };
      },
    },
  ];
}

/**
 * Tells the model what it may pass. patchFrom checks the values again and is more lenient: it
 * takes a null calendar as local, and a calendar object without `kind`.
 */
const UPDATE_SCHEMA = objectProp([], {
  defaultCalendarHome: {
    description:
      'Default create home: "local", { "kind": "local" }, or { "kind": "mcp", "serverId", "calendarId" } (from settings_get.calendars).',
    oneOf: [
      choiceProp(["local"]),
      objectProp([], {
        kind: choiceProp(["local", "mcp"]),
        serverId: textProp(),
        calendarId: textProp(),
      }),
    ],
  },
  modelProvider: choiceProp([...MODEL_PROVIDERS].reverse()),
  localModel: textProp("Local model catalog id"),
  localThinking: flagProp(),
  activeModel: objectProp(
    [],
    { serverId: textProp(), modelId: textProp() },
    "Active chat server + model. serverId must be one of the configured servers (see settings_get); modelId '' selects the server's auto route.",
  ),
  maxSteps: numberProp("Max agent steps per chat turn"),
  contextMode: choiceProp(CONTEXT_MODES),
  webSearch: objectProp(
    [],
    { provider: choiceProp(["server", "duckduckgo"]) },
    "Provider behind the `websearch` and `webfetch` tools. 'server' proxies through the model server; 'duckduckgo' is keyless and needs no server (good for on-device use).",
  ),
});

/**
 * Gives entries in the form that settings_update takes back as defaultCalendarHome. Server "s1"
 * with the primary calendar "c1" becomes { kind: "mcp", serverId: "s1", calendarId: "c1", name,
 * primary: true }; for other calendars `primary` is absent instead of false.
 */
function homesOf({ serverId, calendars }: CalendarTarget) {
  return calendars.map(({ id, name, primary }) => ({
    kind: "mcp",
    serverId,
    calendarId: id,
    name,
    ...(primary && { primary: true }),
  }));
}

/** Leaves out invalid fields. Only an invalid calendar is an error. */
function patchFrom(input: unknown): Partial<Settings> {
  const given = new Map(Object.entries(input ?? {}));
  // Parsed ahead of sanitizeSettings so that a bad calendar throws here and isn't silently left
  // out like other bad fields.
  if (given.has("defaultCalendarHome")) {
    given.set("defaultCalendarHome", parseCalendarHome(given.get("defaultCalendarHome")));
  }
  const changes = CHANGEABLE.filter((field) => given.has(field));
  const valid = sanitizeSettings(
    Object.fromEntries(changes.map((field) => [field, given.get(field)])),
    ACCOUNT_SERVER_URL,
  );
  // Starts from the fields that were given, so nothing else in the sanitized result can slip into
  // the patch. With { maxSteps: 12, contextMode: "all" }, `changes` has both names, `valid` lacks
  // contextMode, and the patch is { maxSteps: 12 }.
  const kept = changes.filter((field) => field in valid);
  return Object.fromEntries(kept.map((field) => [field, valid[field]]));
}

/** Refuses a model that isn't offered. Without a model, the user couldn't even ask for another. */
async function checkModel(settings: Settings): Promise<void> {
  // May be another server than the one asked for, which is why the ids are compared below.
  const server = resolveActiveServer(settings);
  const isLocal = settings.modelProvider === "local";
  const { serverId } = settings.activeModel;
  // The first server would answer, which is mostly the account's.
  if (!isLocal && server?.id !== serverId) {
    const known = settings.servers.map(({ id, name }) => `${id} (${name})`).join(", ");
    throw new PermanentError(
      `nothing was changed: no server has the id "${serverId}", only: ${known}`,
    );
  }
  // The two kinds follow different rules. A local model must be in the list and ready to run. On a
  // server, an empty id is its auto route and passes, and so does any id if the server lists no
  // models. Otherwise the id must be listed: with only "m" on offer, "better" is refused.
  const wanted = isLocal ? resolveLocalSpec(settings.localModel).id : settings.activeModel.modelId;
  const offered = isLocal
    ? (await listLocalModels()).filter(({ ready }) => ready).map(({ id }) => id)
    : (server?.models ?? []).map(({ id }) => id);
  // Not every server lists its models.
  if (offered.includes(wanted) || (!isLocal && (!wanted || offered.length === 0))) return;
  const place = isLocal ? "this computer" : server?.name;
  throw new PermanentError(
    `nothing was changed: there is no model "${wanted}" on ${place}, only: ${offered.join(", ") || "none"}`,
  );
}

/**
 * Accepts the short forms "local" and null as well as an object. Returns a sanitized home or
 * throws, never undefined.
 */
function parseCalendarHome(value: unknown): CalendarHome {
  if (value === "local" || value === null) return { kind: "local" };
  const isObject = typeof value === "object";
  // The given value is spread last, so `kind` defaults to "mcp" but an explicit { kind: "local" }
  // keeps its own. A string such as "work" goes on unchanged and is refused below.
  const home = sanitizeCalendarHome(isObject ? { kind: "mcp", ...value } : value);
  if (!home) {
    throw new PermanentError(
      'invalid defaultCalendarHome — use "local" or { kind, serverId, calendarId }',
    );
  }
  return home;
}
