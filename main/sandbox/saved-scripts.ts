// Saved scripts: their documents, how they run, and the tool that the model gets for each of them.

import type { JsonSchema } from "../../shared/agent.ts";
import type { Document } from "../../shared/documents.ts";
import type { CapabilityGrant } from "../../shared/grants.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { PluginError } from "../lib/errors.ts";
import { paramsOf } from "../tools/arguments.ts";
import type { ToolContext, ToolDefinition } from "../tools/tool-registry.ts";
import { SCRIPT_TOOL_PREFIX, SCRIPT_TYPE, unapproved } from "./grants.ts";
import type { RunLog } from "./run-log.ts";
import type { ScriptRunner } from "./script-runner.ts";
import type { SandboxResult } from "./types.ts";
import {
  assertTrusted,
  type Code,
  FailedRun,
  isAbsentOr,
  isHistory,
  type IsTrusted,
  runnableText,
  type Version,
} from "./versioned.ts";

/** Together with the prefix for tools, a longer name would be too long for a tool. */
export const SCRIPT_NAME_RE = /^[a-zA-Z0-9_-]{1,56}$/;

interface ScriptVersion extends Version {
  /** Very old versions don't have these two fields. */
  description?: string;
  paramsSchema?: JsonSchema;
  source: string;
  grant: CapabilityGrant;
}

export type ScriptData = Code & {
  description: string;
  paramsSchema: JsonSchema;
  grant: CapabilityGrant;
  /**
   * Kept beside `grant`, because `runScript` refuses to start as long as `unapproved` finds
   * anything in these data.
   */
  approvedGrant: CapabilityGrant;
  version: number;
  versions: ScriptVersion[];
  /**
   * RunLog sets this together with `lastRunAt` in one update and takes a missing count as 0.
   */
  runs?: number;
  lastRunAt?: string;
};

export type ScriptDocument = Document<ScriptData>;

export interface CodeContext {
  store: DocumentStore;
  runner: Pick<ScriptRunner, "run">;
  isTrusted: IsTrusted;
  runs: Pick<RunLog, "note">;
}

/** Upper and lower case don't matter, unless two names differ only in that. */
export function findScript(store: DocumentStore, name: string): ScriptDocument | undefined {
  if (!name) return undefined;
  const found = store.list({ type: SCRIPT_TYPE, title: name }).filter(isScriptDocument);
  // With "Report" and "report" both saved, "report" gets its exact match, while "REPORT" gets
  // whichever the store lists first.
  return found.find(({ title }) => title === name) ?? found[0];
}

export function requireScript(store: DocumentStore, name: string): ScriptDocument {
  const script = findScript(store, name);
  if (script) return script;
  const saved = store.list({ type: SCRIPT_TYPE }).map(({ title }) => title);
  throw new PluginError(`no script named "${name}". Saved are: ${saved.join(", ") || "none"}`);
}

/**
 * What is stored may have any shape, so it is checked before it counts as `ScriptData`. Documents
 * that fail are left out of lookups and lists instead of raising an error there.
 */
function isScriptDocument(document: Document): document is ScriptDocument {
  const { source, grant, approvedGrant, description, paramsSchema, runs } =
    document.data as Partial<ScriptData>;
  return (
    typeof source === "string" &&
    typeof description === "string" &&
    typeof paramsSchema === "object" &&
    isGrant(grant) &&
    isGrant(approvedGrant) &&
    isAbsentOr("number", runs) &&
    isHistory(document.data)
  );
}

/**
 * `spaces` and `effects` may be missing and then count as empty lists. Without `tools`, `docTypes`
 * or `network` the value is no grant, since undefined isn't an array.
 */
export function isGrant(value: unknown): value is CapabilityGrant {
  if (typeof value !== "object" || value === null) return false;
  const { tools, docTypes, spaces = [], network, effects = [] } = value as Partial<CapabilityGrant>;
  return [tools, docTypes, spaces, network, effects].every(
    (list) => Array.isArray(list) && list.every((entry) => typeof entry === "string"),
  );
}

export function scriptSummary({ title, data }: ScriptDocument) {
  const { description, version, grant, runs, lastRunAt } = data;
  return {
    name: title,
    description,
    version,
    grant,
    ...(runs !== undefined && { runs, lastRunAt }),
  };
}

/** `advice` is added to the message if the script's grant isn't approved. */
export async function runScript(
  { store, runner, isTrusted, runs }: CodeContext,
  name: string,
  given: unknown,
  call: ToolContext,
  advice = "",
): Promise<SandboxResult> {
  const script = requireScript(store, name);
  const { id, title, data } = script;
  // Approval and trust are checked before the input is read and before any code starts, and each
  // of them ends the call with an exception.
  const expansions = unapproved(data);
  if (expansions.length) {
    throw new PluginError(
      `script "${name}" has unapproved capabilities (${expansions.join("; ")})${advice}`,
    );
  }
  assertTrusted(isTrusted, script, `script "${title}"`);
  const params = paramsOf(given, data.paramsSchema, call);
  // The runner asks this again during the run, so a script also stops when its call is aborted or
  // its document is deleted half way.
  const isWanted = () => !call.signal?.aborted && store.get(id) !== undefined;
  const code = runnableText(data);
  const { result } = await runner.run(title, code, data.grant, params, isWanted, call.inChat);
  // A run that ended with an error in its result counts too. If a check above throws or `run`
  // rejects, nothing is noted.
  runs.note(id);
  return result;
}

export function savedScripts(store: DocumentStore): ScriptDocument[] {
  return store.list({ type: SCRIPT_TYPE }).filter(isScriptDocument);
}

/**
 * Offers only trusted scripts whose names fit. A grant that still needs approval doesn't keep a
 * script out, so calling such a tool throws in `runScript`.
 */
export function savedScriptTools(context: CodeContext): ToolDefinition[] {
  // Keyed by title, so that no tool name occurs twice: of several scripts with the same title, the
  // first trusted one is taken.
  const tools = new Map<string, ToolDefinition>();
  for (const script of savedScripts(context.store)) {
    const { title } = script;
    // A name that model servers don't accept would make them refuse every request.
    if (!SCRIPT_NAME_RE.test(title) || tools.has(title)) continue;
    if (context.isTrusted(script)) tools.set(title, toolOf(script, context));
  }
  return [...tools.values()];
}

function toolOf({ title, data }: ScriptDocument, context: CodeContext): ToolDefinition {
  return {
    name: SCRIPT_TOOL_PREFIX + title,
    description: `[saved script v${data.version}] ${data.description}`,
    inputSchema: data.paramsSchema,
    runsOnce: true,
    // Finds the script again by its title on each call, so a source or grant changed since then
    // applies at once. The description and the input schema stay as they were when the tool was
    // built.
    async execute(input, call) {
      const result = await runScript(context, title, input, call);
      // The runner reports a script's failure as a value, but a tool has to throw, or the model
      // would take the failure for an answer.
      if (!result.ok) throw new FailedRun(`script ${title}`, result.error);
      return result.value;
    },
  };
}
