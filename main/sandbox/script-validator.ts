// Checks a script before it is saved: its tools, its types, and whether it runs.

import type { JsonSchema } from "../../shared/agent.ts";
import type { CapabilityGrant } from "../../shared/grants.ts";
import { buildCapabilityApi } from "./capability-api.ts";
import { memoryStoreApi } from "./memory-store.ts";
import type { QuickJsSandbox } from "./quickjs-sandbox.ts";
import type { CheckScript } from "./script-checker.ts";
import { buildGlobalsDts, type LookupTool, sampleFromSchema } from "./script-declarations.ts";
import type { SandboxError, SandboxLimits, SandboxResult } from "./types.ts";

/** Nothing in a trial run takes time, so a script that runs longer would never end. */
const DRY_RUN_LIMITS: Partial<SandboxLimits> = {
  cpuMs: 1_000,
  wallMs: 5_000,
  hostCallTimeoutMs: 100,
};

interface ScriptDraft {
  name: string;
  description: string;
  paramsSchema: JsonSchema;
  source: string;
  grant: CapabilityGrant;
}

interface ScriptValidation {
  problems: string[];
  warnings: string[];
  /** Only set if it differs from the source. */
  compiledSource?: string;
}

export type ValidateScript = (draft: ScriptDraft) => Promise<ScriptValidation>;

interface ScriptValidatorOptions {
  engine: Pick<QuickJsSandbox, "run">;
  check: CheckScript;
  lookupTool: LookupTool;
}

export function createScriptValidator(options: ScriptValidatorOptions): ValidateScript {
  const { check, lookupTool } = options;
  return async (draft) => {
    // For JavaScript this is a template text, and its error message would help nobody.
    if (draft.source.trimStart().startsWith("```")) return { problems: [FENCED], warnings: [] };
    const declared = buildGlobalsDts(draft, lookupTool);
    if (declared.problems.length) return { problems: declared.problems, warnings: [] };

    const { problems, compiledSource } = await check(draft.source, declared.text);
    if (problems.length) return { problems, warnings: [] };

    const result = await dryRun(draft, compiledSource ?? draft.source, options);
    if (result.ok) {
      const isIdle = result.value === undefined && result.stats.hostCalls === 0;
      return { problems: [], warnings: isIdle ? [IDLE] : [], compiledSource };
    }
    const failure = failureText(result);
    if (isCertain(result.error, draft.source)) return { problems: [failure], warnings: [] };
    return { problems: [], warnings: [`${failure}\n${FALSE_ALARM}`], compiledSource };
  };
}

const IDLE =
  "It is saved, but the trial used no tool and returned nothing. If the work stands in a function, end with a call of it, such as: return main();";

const FENCED = "leave out the ``` around the script";

const FALSE_ALARM =
  "It is saved. The trial had made-up params, made-up answers and no documents: if it should end like this with those, all is well.";

/** Whether the script would fail like this with any parameters. */
function isCertain({ kind, message }: SandboxError, source: string): boolean {
  // With a made-up date, a script may search for the next Monday for ever. A made-up name is in no
  // grant.
  if (kind.endsWith("-limit")) return !/\bparams\b/.test(source);
  if (message.endsWith(" sample is not granted")) return false;
  return /^ReferenceError|can never settle|capability denied: (docType|space|default space|protocol)/.test(
    message,
  );
}

/** Runs the script with its real grant, but with made-up documents and answers. */
async function dryRun(
  { grant, paramsSchema }: ScriptDraft,
  source: string,
  { engine, lookupTool }: ScriptValidatorOptions,
): Promise<SandboxResult> {
  const api = buildCapabilityApi({
    grant,
    store: memoryStoreApi(),
    async executeTool(name) {
      const schema = lookupTool(name)?.outputSchema;
      return schema ? sampleFromSchema(schema) : null;
    },
    fetch: async () => ({ status: 200, headers: {}, text: "" }),
  });
  const params = sampleFromSchema({ type: "object", ...paramsSchema });
  return engine.run({ source, params, api, limits: DRY_RUN_LIMITS });
}

function failureText({ error, console }: Extract<SandboxResult, { ok: false }>): string {
  const lines = console.slice(-3).map(({ level, text }) => `console.${level}: ${text}`);
  return [`dry-run failed (${error.kind}): ${error.message}`, ...lines].join("\n");
}
