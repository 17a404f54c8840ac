// The one road on which stored scripts run for real. Each run gets what its grant names at
// that moment, and a list of what it used.

import { AsyncLocalStorage } from "node:async_hooks";
import type { CapabilityGrant } from "../../shared/grants.ts";
import { PluginError } from "../lib/errors.ts";
import {
  type AuditEntry,
  buildCapabilityApi,
  createAuditLog,
  type ScriptStore,
} from "./capability-api.ts";
import { assertGrantAllowed } from "./grants.ts";
import type { QuickJsSandbox } from "./quickjs-sandbox.ts";
import { nodeFetch, type SandboxFetch } from "./sandbox-fetch.ts";
import type { SandboxLimits, SandboxResult } from "./types.ts";

/** A granted tool may be a script too, even the one that runs. */
const DEEPEST_CALL = 4;

export interface ScriptRunnerOptions {
  engine: Pick<QuickJsSandbox, "run">;
  store?: ScriptStore;
  executeTool?: (name: string, input: unknown) => Promise<unknown>;
  fetchImpl?: SandboxFetch;
  limits?: Partial<SandboxLimits>;
  onAudit?: (name: string, entries: AuditEntry[]) => void;
}

export interface ScriptRunOutcome {
  result: SandboxResult;
  audit: AuditEntry[];
}

export class ScriptRunner {
  readonly #options: ScriptRunnerOptions;
  readonly #depth = new AsyncLocalStorage<number>();

  constructor(options: ScriptRunnerOptions) {
    this.#options = options;
  }

  /** Rejects for a grant that nobody can give; whatever the script does is in the result. */
  async run(
    name: string,
    source: string,
    grant: CapabilityGrant,
    params: unknown,
  ): Promise<ScriptRunOutcome> {
    assertGrantAllowed(grant);
    const depth = (this.#depth.getStore() ?? 0) + 1;
    if (depth > DEEPEST_CALL) {
      throw new PluginError(`${name} was called through too many other scripts`);
    }
    const { engine, store, executeTool, fetchImpl = nodeFetch, limits, onAudit } = this.#options;
    const audit = createAuditLog();
    const api = buildCapabilityApi({
      grant,
      audit,
      store,
      executeTool:
        executeTool && ((tool, input) => this.#depth.run(depth, () => executeTool(tool, input))),
      fetch: fetchImpl,
    });
    const result = await engine.run({ source, params, api, limits });
    onAudit?.(name, audit.entries);
    return { result, audit: audit.entries };
  }
}
