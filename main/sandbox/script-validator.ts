// Tests a script before it is saved: does it name tools that exist, do its types fit, does
// it run. What it finds is written for the model, which mends the script and saves again.

import type { JsonSchema } from "../../shared/agent.ts";
import type { CapabilityGrant } from "../../shared/grants.ts";
import { buildCapabilityApi } from "./capability-api.ts";
import { memoryStoreApi } from "./memory-store.ts";
import type { QuickJsSandbox } from "./quickjs-sandbox.ts";
import type { SandboxFetch } from "./sandbox-fetch.ts";
import type { CheckScript } from "./script-checker.ts";
import { buildGlobalsDts, type LookupTool, sampleFromSchema } from "./script-declarations.ts";
import type { SandboxLimits, SandboxResult } from "./types.ts";

const DRY_RUN_LIMITS: Partial<SandboxLimits> = { cpuMs: 1_000, wallMs: 5_000 };

export interface ScriptDraft {
  name: string;
  description: string;
  paramsSchema: JsonSchema;
  source: string;
  grant: CapabilityGrant;
}

export interface ScriptValidation {
  /** None when the draft is good. */
  problems: string[];
  warnings: string[];
  /** Only when it differs from the source. */
  compiledSource?: string;
}

export type ValidateScript = (draft: ScriptDraft) => Promise<ScriptValidation>;

export interface ScriptValidatorOptions {
  engine: Pick<QuickJsSandbox, "run">;
  check: CheckScript;
  lookupTool: LookupTool;
}

export function createScriptValidator(options: ScriptValidatorOptions): ValidateScript {
  const { check, lookupTool } = options;
  return async (draft) => {
    const declared = buildGlobalsDts(draft, lookupTool);
    if (declared.problems.length) return { problems: declared.problems, warnings: [] };

    const { problems, compiledSource } = await check(draft.source, declared.text);
    if (problems.length) return { problems, warnings: [] };

    const { failure, unknown } = await dryRun(draft, compiledSource ?? draft.source, options);
    if (failure && unknown.length === 0) return { problems: [failure], warnings: [] };
    // It may only have missed what a real tool would have answered.
    const warning = `${failure}\n(may be a false alarm: no sample output available for ${unknown.join(", ")})`;
    return {
      problems: [],
      warnings: failure ? [warning] : [],
      ...(compiledSource !== undefined && { compiledSource }),
    };
  };
}

/** Runs the script on made-up documents and answers, under its real grant. */
async function dryRun(
  { grant, paramsSchema }: ScriptDraft,
  source: string,
  { engine, lookupTool }: ScriptValidatorOptions,
): Promise<{ failure?: string; unknown: string[] }> {
  const unknown = new Set<string>();
  const fetch: SandboxFetch = async ({ url }) => {
    unknown.add(`fetch ${new URL(url).hostname}`);
    return { status: 200, headers: {}, text: "" };
  };
  const api = buildCapabilityApi({
    grant,
    store: memoryStoreApi(),
    async executeTool(name) {
      const schema = lookupTool(name)?.outputSchema;
      if (schema) return sampleFromSchema(schema);
      unknown.add(name);
      return null;
    },
    fetch,
  });
  const params = sampleFromSchema(paramsSchema);
  const result = await engine.run({ source, params, api, limits: DRY_RUN_LIMITS });
  return { ...(!result.ok && { failure: failureText(result) }), unknown: [...unknown] };
}

function failureText({ error, console }: Extract<SandboxResult, { ok: false }>): string {
  const lines = console.slice(-3).map(({ level, text }) => `console.${level}: ${text}`);
  return [`dry-run failed (${error.kind}): ${error.message}`, ...lines].join("\n");
}
