// The assistant's tools for its own scripts, which are confirmed once and can then run again.

import type { JsonSchema } from "../../shared/agent.ts";
import { EVENT_ENTRIES } from "../../shared/events.ts";
import { JOB_TYPE, type JobData } from "../../shared/jobs.ts";
import { PRIORITIES } from "../../shared/todos.ts";
import type { UiView } from "../../shared/ui-views.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { PluginError } from "../lib/errors.ts";
import { filledText, textOf, type ToolArguments } from "../tools/arguments.ts";
import { definePlugin } from "../tools/define-plugin.ts";
import { askBeforeLoss, lossOfDocument } from "../tools/loss.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { choiceProp, listProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";
import { newestWidget } from "../tools/newest-widget.ts";
import {
  assertGrantAllowed,
  type ConfirmGrant,
  EFFECT_KINDS,
  grantInputOf,
  SCRIPT_TYPE,
  toGrant,
} from "./grants.ts";
import {
  findScript,
  requireScript,
  runScript,
  SCRIPT_NAME_RE,
  type ScriptData,
  type ScriptDocument,
  scriptSummary,
} from "./saved-scripts.ts";
import type { RunLog } from "./run-log.ts";
import type { ScriptRunner } from "./script-runner.ts";
import type { ValidateScript } from "./script-validator.ts";
import {
  approvedBefore,
  codeOf,
  confirmExpansion,
  type IsOwnVersion,
  type IsTrusted,
  keptVersion,
  SavesByName,
  versionList,
  withVersion,
} from "./versioned.ts";

/**
 * The whole object is handed on: script_run adds the store and gives it to runScript, and a save
 * gives saveScript a copy that may have another confirmGrant.
 */
interface ScriptsPluginOptions {
  runner: Pick<ScriptRunner, "run">;
  validate: ValidateScript;
  /**
   * Asked only if the call's own context brings no inChat.ask.
   */
  confirmGrant: ConfirmGrant;
  /**
   * Decides whether a stored script may lend its params schema to a new save, and is passed to
   * approvedBefore for the earlier approval.
   */
  isTrusted: IsTrusted;
  /**
   * Used by script_rollback: if it says no, the save is marked as others' code when the user is
   * asked.
   */
  isOwnVersion: IsOwnVersion;
  /** Called when this user has saved a script here. */
  onSaved: (document: ScriptDocument) => void;
  runs: Pick<RunLog, "note" | "write">;
}

/**
 * The model reads this text twice, in the description of script_save and in that of its source
 * field. It has to agree with what the checker and the sandbox offer, so a new store function or
 * global must be named here as well.
 */
export const SCRIPT_SOURCE_CONTRACT =
  "Source is the BODY of an async JavaScript function: `params` (matching params_schema) is in scope, granted capabilities are async functions on `tools` (granted tool names, plus store_create/store_get/store_update/store_delete/store_list/store_search/store_links when doc_types are granted, plus fetch({url,method,headers,body}) when network is granted), console.log, URL, Intl and setTimeout work (no modules, no timers beyond the run), and the return value (JSON-serializable, keep it compact) is the result. TypeScript annotations are allowed — a save is checked against the granted surface; fix any returned problems by re-saving, and read warnings as hints.";

/**
 * Spread into a tool's definition to give it both properties and required. nameInput({ version:
 * numberProp() }, "version") requires ["name", "version"], and nameInput() just the name.
 */
const nameInput = (more: JsonSchema = {}, ...required: string[]) => ({
  properties: { name: textProp(), ...more },
  required: ["name", ...required],
});

/**
 * Must fit what saveScript stores. runs and lastRunAt are not among the names listed first,
 * because saveScript leaves both out while there is no run count.
 */
const scriptDataSchema = objectProp(
  ["description", "paramsSchema", "source", "grant", "approvedGrant", "version"],
  {
    description: textProp(),
    paramsSchema: { type: "object" },
    source: textProp(),
    compiledSource: textProp(),
    compiledFrom: textProp(),
    grant: { type: "object" },
    approvedGrant: { type: "object" },
    version: numberProp(),
    versions: { type: "array" },
    lastRunAt: textProp(),
    runs: numberProp(),
  },
);

const PRIORITY = PRIORITIES.map((priority) => `"${priority}"`).join("|");
const ENTRIES = EVENT_ENTRIES.map(({ field }) => `${field}?`).join(", ");
/**
 * Tells the model the shape of each type's data. Priorities and event fields follow the shared
 * constants, but the rest is written by hand and has to be changed along with those types.
 */
const DATA_OF_TYPES = `Their data: todo {status: "open"|"done", due?: "2026-12-31T10:00", priority?: ${PRIORITY}}; event {start, end?, ${ENTRIES}}; list {items: [{text, done}]}; note {parentId?: its folder}. store_update replaces all of data: pass {...doc.data, status: "done"}. Alarms and timers only by their tools.`;

/**
 * The form in which a grant arrives, with names such as doc_types. toGrant turns it into the
 * stored form and grantInputOf turns that back for a rollback, so a new field has to be handled in
 * both.
 */
export const grantSchema = objectProp(
  [],
  {
    tools: listProp(textProp(), "Tool wire names it may call"),
    doc_types: listProp(
      textProp(),
      `Document types it may read/write via store_* functions. ${DATA_OF_TYPES}`,
    ),
    spaces: listProp(textProp(), "Spaces it may touch (omit for all spaces)"),
    network: listProp(
      textProp(),
      'Hostnames fetch may reach: exact, or "*." and a domain, e.g. "*.example.com"',
    ),
    effects: listProp(choiceProp(EFFECT_KINDS), "Terminal effects its schedules may declare"),
  },
  "Capabilities the script needs. Omitted fields mean none. The user confirms any expansion.",
);

/**
 * The placeholders name fields of the stored data, so a field renamed in scriptDataSchema must be
 * renamed here too.
 */
const scriptsView: UiView = {
  id: "scripts",
  docType: SCRIPT_TYPE,
  label: "Scripts",
  icon: "📜",
  widget: newestWidget(SCRIPT_TYPE, "Saved scripts", "v{data.version} · {data.description}"),
  view: {
    components: [
      {
        kind: "table",
        source: { docType: SCRIPT_TYPE, orderBy: "title" },
        allowDelete: true,
        columns: [
          { header: "Script", value: "{title}" },
          { header: "Purpose", value: "{data.description}" },
          { header: "Version", value: "{data.version}" },
          { header: "Runs", value: "{data.runs}" },
          { header: "Last run", value: "{data.lastRunAt|relative}" },
        ],
      },
    ],
  },
};

/**
 * Both script_save and script_rollback end in the save function below, so a restored version is
 * checked, confirmed and numbered like a new one. The other tools don't write a script's code.
 */
export function scriptsPlugin(options: ScriptsPluginOptions): PluginDefinition {
  // Kept for the life of the plugin, so that all saves pass through the same object. saveScript
  // waits for the type check and the user between its first read and its write, which leaves time
  // for a second save of the same name.
  const saves = new SavesByName();
  const save = (
    store: DocumentStore,
    input: ToolArguments,
    { inChat }: ToolContext,
    isOthersCode = false,
  ) => {
    const name = textOf(input.name) ?? "";
    // Tested before saveScript runs, so a name that doesn't match is never checked further,
    // confirmed or stored.
    if (!SCRIPT_NAME_RE.test(name)) {
      throw new PluginError(`script name must match ${SCRIPT_NAME_RE.source}`);
    }
    // A question in the chat goes before the general one. The options are copied because other
    // calls share them.
    const asking = { ...options, confirmGrant: inChat?.ask ?? options.confirmGrant };
    return saves.run(name, () => saveScript(store, name, input, asking, isOthersCode));
  };

  return definePlugin(
    {
      id: "scripts",
      name: "Scripts",
      version: "0.1.0",
      description: "Reusable sandboxed CodeMode scripts with capability grants and versioning",
    },
    [
      {
        type: SCRIPT_TYPE,
        description: "A saved sandboxed script: source, parameter schema, grant, versions.",
        dataSchema: scriptDataSchema,
      },
    ],
    [
      {
        name: "script_save",
        description: `Save (or version) a reusable sandboxed script. Prefer this over regenerating code: a saved script reruns later via script_run with fresh params. The user confirms any capability expansion. ${SCRIPT_SOURCE_CONTRACT}`,
        properties: {
          name: textProp(
            `Unique script name (${SCRIPT_NAME_RE.source}); saving an existing name creates a new version`,
          ),
          description: textProp(
            "What the script does and when to run it — shown to the model for reuse",
          ),
          source: textProp(SCRIPT_SOURCE_CONTRACT),
          params_schema: {
            type: "object",
            description: "JSON Schema for the params object future runs will pass (default: {}).",
          },
          grant: grantSchema,
          note: textProp("Short changelog note for this version"),
        },
        required: ["name", "description", "source"],
        run: (input, { store }, call) => save(store, input, call),
      },
      {
        name: "script_run",
        description:
          "Run a saved script by name with params matching its params_schema. Returns the script's compact result; on failure returns the error so you can fix the script with script_save.",
        ...nameInput({
          params: {
            type: "object",
            description: "Arguments per the script's params_schema",
          },
        }),
        runsOnce: true,
        async run({ name, params }, { store }, call) {
          const code = { ...options, store };
          const advice = " — re-save it to confirm";
          // A failing script is an answer with ok: false and not an exception, so the model can
          // read the error and save a corrected version.
          const result = await runScript(code, textOf(name) ?? "", params, call, advice);
          const lines = result.console.slice(-10);
          return {
            ...(result.ok
              ? { ok: true, result: result.value }
              : {
                  ok: false,
                  error: { kind: result.error.kind, message: result.error.message },
                }),
            ...(lines.length > 0 && { console: lines }),
          };
        },
      },
      {
        name: "script_list",
        description:
          "List saved scripts (name, purpose, params schema) so existing scripts are rerun instead of regenerated.",
        run: (_, { store }) => ({
          scripts: store.list({ type: SCRIPT_TYPE }).map(({ title, data }) => {
            // Stored data isn't checked here, so any of these may be undefined. Source and grant
            // are left to script_get to keep the list short.
            const { description, paramsSchema, version } = data as Partial<ScriptData>;
            return { name: title, description, paramsSchema, version };
          }),
        }),
      },
      {
        name: "script_get",
        description:
          "Fetch a saved script's full source, grant, and version history (for editing).",
        ...nameInput(),
        run({ name }, { store }) {
          // Has to come before the script is read, or what it writes would be absent from this
          // answer.
          options.runs.write();
          const script = requireScript(store, textOf(name) ?? "");
          // This is the source as it was written, not the compiled one, so type annotations
          // survive an edit.
          const { paramsSchema, source, versions } = script.data;
          return {
            ...scriptSummary(script),
            paramsSchema,
            source,
            versions: versionList(versions),
          };
        },
      },
      {
        name: "script_rollback",
        description:
          "Restore a previous version of a script (as a new version). The user re-confirms if the restored grant expands the currently approved one.",
        ...nameInput({ version: numberProp() }, "version"),
        // Nothing is rewound. If a script is at version 3, going back to version 1 stores its code
        // as version 4, with the note "rollback to v1". If the old code no longer passes the
        // check, the current version stays.
        run(input, { store }, call) {
          const name = textOf(input.name) ?? "";
          const script = requireScript(store, name);
          const kept = keptVersion(script.data.versions, input.version, `script "${name}"`);
          // The kept version comes last, so its description and schema win. Where it has no such
          // field, that of the current script is used.
          const { description, paramsSchema } = { ...script.data, ...kept };
          // Has the form of script_save's input, because saveScript reads params_schema and an
          // unconverted grant.
          const restored = {
            name,
            description,
            source: kept.source,
            params_schema: paramsSchema,
            grant: grantInputOf(kept.grant),
            note: `rollback to v${kept.version}`,
          };
          return save(store, restored, call, !options.isOwnVersion(script, { ...kept }));
        },
      },
      {
        name: "script_delete",
        description: "Delete a saved script by name.",
        ...nameInput(),
        mayLose: true,
        run({ name }, { store }, call) {
          const script = requireScript(store, textOf(name) ?? "");
          // Must stay before the deletion. Its result isn't used, so only an exception from it can
          // keep the script.
          askBeforeLoss(call, lossOfDocument(script));
          store.delete(script.id);
          return { deleted: name };
        },
      },
    ],
    { views: [scriptsView] },
  );
}

/**
 * Works in a fixed order: check the input, validate, ask the user, read again, write. Bad input
 * throws, while problems in the script are returned with saved: false. From the last read to the
 * write there is no await, so no run or other save can come between them; adding one would break
 * this.
 */
async function saveScript(
  store: DocumentStore,
  name: string,
  input: ToolArguments,
  { validate, confirmGrant, isTrusted, onSaved, runs: log }: ScriptsPluginOptions,
  isOthersCode: boolean,
) {
  const description = filledText(input.description);
  if (!description) throw new PluginError("description is required");
  const source = textOf(input.source) ?? "";
  if (!source.trim()) throw new PluginError("source is required");
  const grant = toGrant(input.grant);
  assertGrantAllowed(grant);
  const before = findScript(store, name);
  // A schema left out is taken from the earlier version, but only from a trusted one. An empty
  // object is not "left out": passing {} replaces the earlier schema.
  const paramsSchema =
    schemaOf(input.params_schema) ??
    (before && isTrusted(before) ? before.data.paramsSchema : undefined) ??
    objectProp([], {});

  // Comes before the question, so that the user isn't asked to approve a script that can't be
  // saved.
  const checked = await validate({ name, description, paramsSchema, source, grant });
  const warnings = checked.warnings.length ? { warnings: checked.warnings } : {};
  if (checked.problems.length) return { saved: false, problems: checked.problems, ...warnings };

  // Looked up anew, because the script may have changed during the check and the approval has to
  // be the current one.
  const approved = approvedBefore(findScript(store, name), isTrusted);
  const request = { scriptName: name, description, grant };
  // Whether a scheduled job would run this script. Case is ignored, so a job for "Report" counts
  // for "report"; jobs without a script never match.
  const runsAlone = store.list({ type: JOB_TYPE }).some(({ data }) => {
    const { script, status } = data as JobData;
    return status === "scheduled" && script?.name.toLowerCase() === name.toLowerCase();
  });
  // The answer isn't used, so a refusal can end the save only by throwing. Up to here nothing of
  // the new version is stored.
  await confirmExpansion(confirmGrant, approved, request, { isOthersCode, runsAlone });

  // Read again, because it may have run or changed while the user was thinking.
  log.write();
  const existing = findScript(store, name);
  const { runs, lastRunAt, version: lastVersion, versions } = existing?.data ?? {};
  // A new script gets 0 + 1 = 1, and one at version 3 gets 4. The number comes from the latest
  // read, not from the one before the question.
  const version = (lastVersion ?? 0) + 1;
  const savedAt = new Date().toISOString();
  const note = filledText(input.note);
  // The approved grant is replaced and not merged, so a save with fewer tools also records a
  // smaller approval. The run count belongs to the script and not to a version, so it is carried
  // over.
  const data: ScriptData = {
    description,
    paramsSchema,
    ...codeOf(source, checked.compiledSource),
    grant,
    approvedGrant: grant,
    version,
    versions: withVersion(versions, {
      version,
      description,
      paramsSchema,
      source,
      grant,
      savedAt,
      ...(note && { note }),
    }),
    ...(runs !== undefined && { runs, lastRunAt }),
  };
  const body = `${description}\n\n\`\`\`js\n${source}\n\`\`\``;
  // Whether to update or create depends on the second read, as the script may have been deleted or
  // created meanwhile. An update passes no title.
  const saved = (
    existing
      ? store.update(existing.id, { data, body })
      : store.create({ type: SCRIPT_TYPE, title: name, data, body })
  ) as ScriptDocument;
  // Called only once the store has the script, so never for a draft with problems.
  onSaved(saved);
  return { saved: true, ...scriptSummary(saved), ...warnings };
}

/** The schema for a tool's input. Model servers accept only objects there. */
function schemaOf(value: unknown): JsonSchema | undefined {
  // Null counts as left out, so the caller falls back to the earlier schema.
  if (value === undefined || value === null) return undefined;
  const schema = value as JsonSchema;
  if (typeof value !== "object" || Array.isArray(value)) {
    throw new PluginError("params_schema must be a JSON Schema object");
  }
  // A missing type is accepted and not filled in: { properties: {} } passes as it is, while {
  // type: "array" } throws. The trial run adds "object" itself.
  if (schema.type !== undefined && schema.type !== "object") {
    throw new PluginError('params_schema.type must be "object"');
  }
  return schema;
}
