// The assistant's tools for data plugins. The settings screen uses them too.

import type { CapabilityToggle, GrantRequest } from "../../shared/grants.ts";
import type { JobData } from "../../shared/jobs.ts";
import type { PluginManifest } from "../../shared/ui-views.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { PluginError } from "../lib/errors.ts";
import { filledText, textOf, type ToolArguments } from "../tools/arguments.ts";
import { definePlugin } from "../tools/define-plugin.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import { flagProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";
import { type ConfirmGrant, grantInputOf, PLUGIN_TYPE, toGrant } from "./grants.ts";
import { restartTimerJobs } from "./hook-jobs.ts";
import {
  allHooks,
  findPlugin,
  installedPlugins,
  type PluginData,
  type PluginDocument,
  type PluginHooks,
  pluginSummary,
  requirePlugin,
  type TimersOn,
} from "./installed-plugins.ts";
import { assertPluginGrantAllowed, type ValidatePlugin } from "./plugin-validator.ts";
import { grantSchema, SCRIPT_SOURCE_CONTRACT } from "./scripts-plugin.ts";
import {
  approvedBefore,
  confirmExpansion,
  type IsOwnVersion,
  type IsTrusted,
  keptVersion,
  SavesByName,
  versionList,
  withVersion,
} from "./versioned.ts";

interface PluginsPluginOptions {
  validate: ValidatePlugin;
  confirmGrant: ConfirmGrant;
  isTrusted: IsTrusted;
  /**
   * Decides in a rollback whether the restored version is handled as someone else's code when the
   * user is asked.
   */
  isOwnVersion: IsOwnVersion;
  /** Called when this user has installed a plugin here. */
  onSaved: (document: PluginDocument) => void;
  /** This device runs the timers of plugins that are installed or switched on here. */
  here: () => TimersOn;
}

/**
 * Part of the description of plugin_install, so the model reads it before it writes a wrapper.
 * Changing the text changes what the model is told, not what the host enforces.
 */
const API_WRAPPER_CONTRACT =
  "When a tool wraps an external HTTP API: grant the exact hostname under `network` and call `tools.fetch({url, method, headers, body})` (body is a string; returns {status, headers, text}). Always check `status` — on non-2xx throw an Error including the status and a short snippet of `text` — and JSON.parse `text` inside try/catch. The host enforces a per-host rate limit on fetch; on a rate-limit error or HTTP 429, stop and report rather than retrying in a loop. Paginate with explicit bounds (never `while(true)`). Provide `learned_from` and `summary` so the review UI can show the user exactly what was inferred.";

/**
 * The model learns the manifest's format from this text, while plugin-validator.ts does the
 * checking. A new component kind, operator or input has to be added here as well, or the model
 * won't hear of it.
 */
const MANIFEST_DESCRIPTION =
  'The plugin manifest: {id, name, version, description, docTypes: [{type, description}], tools: [{name, description, inputSchema}], ui?: {views: [...]}}. Each ui view is REQUIRED to be this exact shape — malformed views are rejected: { id: "unique-view-id", docType: "<one of your declared docTypes>", label: "Habits", icon: "✅", widget: { components: [<component>] }, view: { components: [<component>] } }. Both `widget` and `view` are objects with a non-empty `components` array (NOT a bare widget object, NOT a top-level `components`). A component is { kind, source: { docType }, ... }; e.g. a count tile is { kind: "stat", source: { docType: "habit" }, aggregate: "count", label: "Total Habits" }, and a list is { kind: "list", source: { docType: "habit" }, itemTitle: "{title}" }. The kinds: {kind: "stat", source, aggregate: "count", label}; {kind: "list", source, itemTitle, itemSummary}; {kind: "table", source, columns: [{header, value: "{data.amount}"}]}; {kind: "cards", source, cardTitle, cardSubtitle}; {kind: "calendar", source, startField: "data.date"}; {kind: "chart", source, chart: "bar", groupBy: "data.category"}, which counts. A source may have where: [{path: "data.done", op: "eq"|"neq"|"lt"|"gte"|"exists", value}], orderBy and limit. A view with form: {fields: [{key: "amount", label, input: "text"|"number"|"date"|"datetime"|"select", target: "title"|"data", options?}]} lets the user add and change entries on the screen. Omit `ui` entirely if the plugin has no views.';

/**
 * The result is spread into a tool definition, and id is required in each case. idInput({ version
 * }, "version") gives the properties id and version, with required: ["id", "version"].
 */
const idInput = (more: object = {}, ...required: string[]) => ({
  properties: { id: textProp(), ...more },
  required: ["id", ...required],
});

const pluginDataSchema = objectProp(
  ["manifest", "impls", "grant", "approvedGrant", "enabled", "version"],
  {
    manifest: { type: "object" },
    impls: { type: "object" },
    grant: { type: "object" },
    approvedGrant: { type: "object" },
    learned: { type: "object" },
    enabled: flagProp(),
    version: numberProp(),
    versions: { type: "array" },
  },
);

/**
 * Only the manifest and the impls are required. A missing grant goes to toGrant as undefined, and
 * missing hooks mean that the plugin has none.
 */
const installInput = {
  properties: {
    manifest: { type: "object", description: MANIFEST_DESCRIPTION },
    impls: {
      type: "object",
      description: `One script per declared tool name (plus any hook impls): {<name>: {source}}. The tool's input arrives as \`params\` (matching the tool's inputSchema). ${SCRIPT_SOURCE_CONTRACT}`,
    },
    hooks: {
      type: "object",
      description:
        "Background handlers run in the sandbox: {timers: [{impl, at?, everySeconds?, effects?}], onChange: [{impl, docTypes?}]}. Timer params: {firedAt, scheduledFor}; change params: {id, kind, type?, title?}. Timer effects must sit inside the plugin grant's effects, and are made at every run: to remind only when something is due, call the tool timer_start instead.",
    },
    grant: {
      type: "object",
      description:
        "The plugin's capability ceiling (every tool runs under it). Omitted fields mean none. The user confirms any expansion.",
      properties: grantSchema.properties,
    },
    note: textProp("Short changelog note for this version"),
    learned_from: textProp(
      'Provenance when the plugin wraps an external source: the API or server it was learned from, e.g. "Acme REST API (https://api.example.com), docs v2"',
    ),
    summary: textProp(
      "Human-readable summary of what was inferred — endpoints wrapped, data mirrored, hooks, views. Shown to the user in the review/approval UI; always provide it when learning an external API.",
    ),
  },
  required: ["manifest", "impls"],
};

export function pluginsPlugin(options: PluginsPluginOptions): PluginDefinition {
  const { here } = options;
  // One instance for this plugin definition, used by plugin_install and plugin_rollback alike, so
  // that both save under the same name for the same plugin.
  const saves = new SavesByName();
  const install = (
    store: DocumentStore,
    input: ToolArguments,
    call: ToolContext,
    isOthersCode = false,
  ) => {
    // Runs before any validation, so the manifest may be missing or lack an id. The empty object
    // and String() keep that from throwing here, and leave the report to the validator.
    const { id } = (input.manifest ?? {}) as Partial<PluginManifest>;
    return saves.run(String(id), () => installPlugin(store, input, options, call, isOthersCode));
  };
  const named = (store: DocumentStore, id: unknown) => requirePlugin(store, textOf(id) ?? "");

  return definePlugin(
    {
      id: "plugins",
      name: "Plugins",
      version: "0.1.0",
      description: "Installs and manages data plugins (manifest + sandboxed scripts + grants)",
    },
    [
      {
        type: PLUGIN_TYPE,
        description: "An installed data plugin: manifest, tool scripts, capability grant.",
        dataSchema: pluginDataSchema,
      },
    ],
    [
      {
        name: "plugin_install",
        description: `Install (or update) a data plugin: a manifest with declared tools, a sandboxed script implementing each tool, declarative UI views, and one capability grant as the plugin's ceiling. Validation problems come back in-band — fix and re-install. The user confirms any grant expansion. ${API_WRAPPER_CONTRACT}`,
        ...installInput,
        run: (input, { store }, call) => install(store, input, call),
      },
      {
        name: "plugin_list",
        description: "List installed data plugins (id, tools, grant, enabled).",
        run: (_, { store }) => ({ plugins: installedPlugins(store).map(pluginSummary) }),
      },
      {
        name: "plugin_get",
        description: "Fetch an installed plugin's full manifest, scripts, and grant (for editing).",
        ...idInput(),
        run({ id }, { store }) {
          const plugin = named(store, id);
          const { manifest, impls, hooks, versions } = plugin.data;
          // sourcesOf reduces each script to its source, because that is the part one edits and
          // the form in which plugin_install takes it back.
          return {
            ...pluginSummary(plugin),
            manifest,
            impls: sourcesOf(impls),
            hooks,
            versions: versionList(versions),
          };
        },
      },
      {
        name: "plugin_rollback",
        description:
          "Restore a previous version of an installed plugin — manifest, scripts, hooks, UI, and grant — as a new version. Revalidates against the live host; the user re-confirms if the restored grant expands the currently approved one.",
        ...idInput({ version: numberProp() }, "version"),
        run({ id, version: wanted }, { store }, call) {
          const plugin = named(store, id);
          const { manifest: current, versions } = plugin.data;
          const kept = keptVersion(versions, wanted, `plugin "${current.id}"`);
          const { manifest, impls, hooks, grant, version } = kept;
          // Has the same form as the input of plugin_install, so a rollback goes through the same
          // validation and confirmation. It creates a new version instead of turning back the
          // count: restoring version 2 while 5 is current gives version 6. Without learned_from
          // and summary, learnedOf keeps what is stored now.
          const restored = {
            manifest,
            impls,
            hooks,
            grant: grantInputOf(grant),
            note: `rollback to v${version}`,
          };
          // The last argument is true if the kept version is not the user's own, which
          // confirmExpansion is then told.
          return install(store, restored, call, !options.isOwnVersion(plugin, { ...kept }));
        },
      },
      {
        name: "plugin_set_enabled",
        description: "Enable or disable an installed plugin without uninstalling it.",
        ...idInput({ enabled: flagProp() }, "enabled"),
        async run({ id, enabled: wanted }, { store }, { inChat }) {
          // A text such as "false" would count as true in the conditions below, so only real
          // booleans get through.
          if (typeof wanted !== "boolean") throw new PluginError("enabled must be true or false");
          // Only a change from off to on is put to the user. Switching off, or switching on what
          // is on already, goes ahead at once, and so does a call from outside a chat.
          if (wanted && !named(store, id).data.enabled) {
            await inChat?.agreeTo?.([{ deed: `Switch on the plugin “${textOf(id)}”` }]);
          }
          // Read after the question, because the plugin may have changed while the user was
          // thinking, and the update below writes the whole data back. Older data would undo that
          // change.
          const { id: documentId, data } = named(store, id);
          // The device that switches the plugin on again runs its timers.
          const timersOn = data.enabled ? data.timersOn : here();
          // The switch and the timer jobs change together, so a failure between the two can't
          // leave a disabled plugin with running timers.
          store.transaction(() => {
            const changed = store.update(documentId, {
              data: { ...data, enabled: wanted, timersOn },
            });
            restartTimerJobs(store, changed as PluginDocument, here(), Date.now());
          });
          return { id, enabled: wanted };
        },
      },
      {
        name: "plugin_uninstall",
        description: "Uninstall a data plugin by id (its documents remain).",
        ...idInput(),
        run({ id }, { store }) {
          const plugin = named(store, id);
          store.transaction(() => {
            store.delete(plugin.id);
            // Passes the plugin as it was read before the deletion, since by now the store no
            // longer holds it.
            restartTimerJobs(store, plugin, here(), Date.now());
          });
          return { uninstalled: id };
        },
      },
    ],
  );
}

async function installPlugin(
  store: DocumentStore,
  input: ToolArguments,
  { validate, confirmGrant, isTrusted, onSaved, here }: PluginsPluginOptions,
  { inChat }: ToolContext,
  isOthersCode: boolean,
) {
  const grant = toGrant(input.grant);
  // A forbidden grant throws here, before any script is tried. Other faults in the candidate come
  // back as a list of problems, which the model can correct and send again.
  assertPluginGrantAllowed(grant);
  const manifest = input.manifest as PluginManifest;
  // Turns null into undefined, since the code further on treats only undefined as "no hooks".
  const hooks = input.hooks ?? undefined;
  const candidate = {
    manifest,
    impls: (input.impls ?? {}) as Record<string, { source: string }>,
    hooks,
    grant,
  };
  const { problems, warnings: found, impls } = await validate(candidate);
  const warnings = found.length ? { warnings: found } : {};
  // Leaves before the user is asked, so nobody has to decide about a plugin that can't be
  // installed. Warnings alone don't stop the installation.
  if (problems.length) return { installed: false, problems, ...warnings };

  const before = findPlugin(store, manifest.id);
  const request = {
    scriptName: manifest.id,
    description: manifest.description ?? "",
    grant,
    review: reviewOf(manifest, hooks, learnedOf(input, before?.data, manifest)),
  };
  // Nothing has been stored yet, so if this throws, the installed version stays as it was. In a
  // chat the question goes through the chat's own ask, elsewhere through confirmGrant.
  await confirmExpansion(inChat?.ask ?? confirmGrant, approvedBefore(before, isTrusted), request, {
    isOthersCode,
    // Users who restore a version on the screen know what they do.
    runsAlone: inChat !== undefined && allHooks(hooks).length > 0,
  });

  // Read again, because it may have been changed or removed while the user was thinking.
  const existing = findPlugin(store, manifest.id);
  const learned = learnedOf(input, existing?.data, manifest);
  const disabled = stillDisabled(existing?.data, manifest, hooks);
  // A first installation gets version 1, and an update of version 4 becomes 5. It counts from the
  // fresh read, so a version saved during the question isn't numbered twice.
  const version = (existing?.data.version ?? 0) + 1;
  const note = filledText(input.note);
  // An update replaces the manifest, scripts, hooks and grant, but keeps the user's choices. A
  // plugin that was switched off stays off, and its timers stay with the device and account that
  // had them. approvedGrant may equal grant here only because confirmExpansion has returned. The
  // entry in versions holds just the sources, without the other fields of the validated scripts.
  const data: PluginData = {
    manifest,
    impls,
    hooks,
    grant,
    approvedGrant: grant,
    learned,
    disabled,
    enabled: existing?.data.enabled ?? true,
    timersOn: existing?.data.timersOn ?? here(),
    ...(existing?.data.begun && { begun: existing.data.begun }),
    version,
    versions: withVersion(existing?.data.versions, {
      version,
      manifest,
      impls: sourcesOf(impls),
      hooks,
      grant,
      savedAt: new Date().toISOString(),
      ...(note && { note }),
    }),
  };
  const toolNames = manifest.tools.map(({ name }) => name).join(", ");
  // Gives the document a readable text beside its data, for example "Tracks habits", an empty line
  // and "Tools: habit_add, habit_list".
  const body = `${manifest.description ?? ""}\n\nTools: ${toolNames}`;
  // In one transaction, because without its jobs the plugin's timers would never run.
  const saved = store.transaction(() => {
    const plugin = (
      existing
        ? store.update(existing.id, { data, body })
        : store.create({ type: PLUGIN_TYPE, title: manifest.id, data, body })
    ) as PluginDocument;
    restartTimerJobs(store, plugin, here(), Date.now());
    return plugin;
  });
  // Called once the transaction has returned, so a save that failed is never announced.
  onSaved(saved);
  return { installed: true, ...pluginSummary(saved), ...warnings };
}

function learnedOf(
  input: ToolArguments,
  earlier: PluginData | undefined,
  manifest: PluginManifest,
): PluginData["learned"] {
  const from = filledText(input.learned_from);
  const summary = filledText(input.summary);
  // An update that says nothing about its origin keeps the earlier entry. If only one of the two
  // is given, the other comes from that entry or else from a default: a first installation with
  // just a summary gets "agent" as its source.
  if (!from && !summary) return earlier?.learned;
  return {
    from: from ?? earlier?.learned?.from ?? "agent",
    summary: summary ?? earlier?.learned?.summary ?? manifest.description ?? "",
  };
}

function stillDisabled(
  earlier: PluginData | undefined,
  manifest: PluginManifest,
  hooks: PluginHooks | undefined,
): PluginData["disabled"] {
  // Carries the user's switches over to the new version, but only for names that it still has.
  // With "a" and "b" switched off and a manifest that now declares only "b", just "b" remains. If
  // "a" returns in a later version, it is switched on.
  const { tools = [], hooks: impls = [] } = earlier?.disabled ?? {};
  return disabledOf(
    tools.filter((name) => manifest.tools.some((tool) => tool.name === name)),
    impls.filter((name) => allHooks(hooks).some(({ impl }) => impl === name)),
  );
}

function disabledOf(tools: string[], hooks: string[]): PluginData["disabled"] {
  // With nothing switched off, the whole field is undefined instead of an object with empty lists.
  if (!tools.length && !hooks.length) return undefined;
  // An empty list has length 0, and spreading 0 adds no key, so only lists with names in them are
  // stored.
  return { ...(tools.length && { tools }), ...(hooks.length && { hooks }) };
}

/**
 * Copies nothing but the source, so whatever else codeOf has put into an entry stays out of the
 * version history and of the answer to plugin_get.
 */
function sourcesOf(impls: PluginData["impls"]): Record<string, { source: string }> {
  return Object.fromEntries(Object.entries(impls).map(([name, { source }]) => [name, { source }]));
}

/** What the user reads before they allow a plugin. */
export function reviewOf(
  manifest: PluginManifest,
  hooks: PluginHooks | undefined,
  learned: PluginData["learned"],
): GrantRequest["review"] {
  // Parts that are missing come out as undefined, false or 0, and the filter drops them. A timer
  // "tick" with everySeconds 60 and the effect "sound" reads "timer tick (every 60s) [sound]".
  const timers = (hooks?.timers ?? []).map(({ impl, everySeconds, at, effects }) =>
    [
      `timer ${impl}`,
      everySeconds !== undefined && `(every ${everySeconds}s)`,
      at && `(at ${at})`,
      effects?.length && `[${effects.join(", ")}]`,
    ]
      .filter(Boolean)
      .join(" "),
  );
  // No brackets after the name means that the hook names no document types. One for notes reads
  // "on-change log (note)".
  const changes = (hooks?.onChange ?? []).map(
    ({ impl, docTypes }) => `on-change ${impl}${docTypes ? ` (${docTypes.join(", ")})` : ""}`,
  );
  // Reads the tools and docTypes without guards, so it needs a manifest that has both lists. In
  // installPlugin this is called only after validation has found no problems.
  return {
    kind: "plugin",
    learned,
    tools: manifest.tools.map(({ name, description }) => ({ name, description })),
    hooks: [...timers, ...changes],
    views: (manifest.ui?.views ?? []).map(({ label }) => label),
    docTypes: manifest.docTypes.map(({ type }) => type),
  };
}

/** Call this when a timer's job is deleted. Otherwise the timer would look switched on. */
export function switchOffTimer(store: DocumentStore, { hook }: JobData): void {
  // A job need not belong to a plugin, and its plugin may be gone by now. Both are normal here, so
  // the function returns quietly and doesn't reach requirePlugin.
  if (!hook || !findPlugin(store, hook.pluginId)) return;
  const off = { kind: "hook", name: hook.hook, disabled: true } as const;
  setPluginCapabilityDisabled(store, hook.pluginId, off);
}

/** Switches a tool or hook on or off. Only the user does this, so nobody is asked. */
export function setPluginCapabilityDisabled(
  store: DocumentStore,
  pluginId: string,
  { kind, name, disabled: off }: Omit<CapabilityToggle, "id">,
): void {
  const { id, data } = requirePlugin(store, pluginId);
  const isTool = kind === "tool";
  // Hooks are known by their impl. Several hooks with the same script therefore share one switch.
  const known = isTool
    ? data.manifest.tools.map((tool) => tool.name)
    : allHooks(data.hooks).map((hook) => hook.impl);
  // Refuses names that the plugin doesn't have, so a misspelt one isn't stored as switched off
  // while the real tool goes on working.
  if (!known.includes(name)) {
    throw new PluginError(`plugin ${data.manifest.id} has no ${kind} "${name}"`);
  }
  // The name is removed first and then added only when switching off, so switching off twice
  // leaves one entry. For ["a", "b"] and the name "a", off gives ["b", "a"] and on gives ["b"].
  const switched = (names: string[] = []) => [
    ...names.filter((other) => other !== name),
    ...(off ? [name] : []),
  ];
  const { tools = [], hooks = [] } = data.disabled ?? {};
  // Only the list of the given kind changes. The other is passed through, since disabledOf builds
  // the whole field anew and would otherwise lose it.
  const disabled = isTool ? disabledOf(switched(tools), hooks) : disabledOf(tools, switched(hooks));
  // Version and history stay as they are: a switch is the user's setting and no new version of the
  // plugin.
  store.update(id, { data: { ...data, disabled } });
}
