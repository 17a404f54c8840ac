// The one road on which stored scripts run for real. Each run gets what its grant names at
// that moment, and a list of what it used.

import { AsyncLocalStorage } from "node:async_hooks";
import type { CapabilityGrant } from "../../shared/grants.ts";
import { Readings } from "../documents/readings.ts";
import { failureOfAction, PermanentError, PluginError } from "../lib/errors.ts";
import {
  type AuditEntry,
  type AuditLog,
  buildCapabilityApi,
  createAuditLog,
  type ScriptStore,
} from "./capability-api.ts";
import { assertGrantAllowed } from "./grants.ts";
import type { QuickJsSandbox } from "./quickjs-sandbox.ts";
import { nodeFetch, type SandboxFetch } from "./sandbox-fetch.ts";
import type { HostFunction, SandboxLimits, SandboxResult } from "./types.ts";

/** A granted tool may be a script too, even the one that runs. */
const DEEPEST_CALL = 4;
/** How soon a run is held back once nobody wants it any more. */
const LOOK_EVERY_MS = 250;

interface Run {
  id: string;
  /** The script or plugin that began it. */
  owner: string;
  depth: number;
  isWanted: () => boolean;
  /** The names of its calls that have no answer yet. */
  underWay: string[];
  readings: Readings;
}

export interface ScriptRunnerOptions {
  engine: Pick<QuickJsSandbox, "run">;
  store?: ScriptStore;
  executeTool?: (name: string, input: unknown, runId: string) => Promise<unknown>;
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
  readonly #inRun = new AsyncLocalStorage<Run>();
  #runs = 0;

  constructor(options: ScriptRunnerOptions) {
    this.#options = options;
  }

  /**
   * Rejects for a grant that nobody can give; whatever the script does is in the result. Once it is
   * no longer wanted, as after a stop, it reaches nothing more.
   */
  async run(
    name: string,
    source: string,
    grant: CapabilityGrant,
    params: unknown,
    isWanted = () => true,
  ): Promise<ScriptRunOutcome> {
    assertGrantAllowed(grant);
    const caller = this.#inRun.getStore();
    const depth = (caller?.depth ?? 0) + 1;
    if (depth > DEEPEST_CALL) {
      throw new PluginError(`${name} was called through too many other scripts`);
    }
    const { engine, store, onAudit, limits } = this.#options;
    const audit = createAuditLog();
    const run: Run = {
      id: `script-run-${++this.#runs}`,
      owner: caller?.owner ?? name.split(/[.#]/)[0]!,
      depth,
      isWanted: () => isWanted() && caller?.isWanted() !== false,
      underWay: [],
      readings: new Readings(caller?.readings),
    };
    // Whoever waits for a deeper one must not keep the place that it needs.
    const group = `${run.owner} ${depth}`;
    const start = () =>
      this.#inRun.run(run, () =>
        engine.run({ group, source, params, api: this.#api(grant, audit, run), limits }),
      );
    // It may read a note by a tool and write it through the store, or the other way round.
    const result = await (store?.holdingReads?.(run.id, run.readings, start) ?? start());
    onAudit?.(name, audit.entries);
    return { result: withDeeds(result, audit.entries, run), audit: audit.entries };
  }

  /** Calls come in from the engine's thread, and belong to whoever started the script. */
  #api(grant: CapabilityGrant, audit: AuditLog, run: Run): Map<string, HostFunction> {
    const { id, isWanted, underWay, readings } = run;
    const { store, executeTool: execute, fetchImpl = nodeFetch } = this.#options;
    const fetch: SandboxFetch = (request) =>
      fetchImpl(request).catch((error: unknown) => {
        // Sent, and no answer came: for the rest of the run nobody knows what it has done.
        const wasHeard = failureOfAction(error, "fetch") !== error;
        if (wasHeard && !ONLY_READS.test(`${request.method} `)) underWay.push("fetch");
        throw error;
      });
    const executeTool = execute && ((name: string, input: unknown) => execute(name, input, id));
    const inRun = AsyncLocalStorage.snapshot();
    const api = buildCapabilityApi({ grant, audit, store, executeTool, fetch, readings });
    let wantedAt = performance.now();
    const whileWanted = (name: string, call: HostFunction) => async (input: unknown) => {
      const now = performance.now();
      if (now - wantedAt > LOOK_EVERY_MS) {
        if (!isWanted()) throw new PermanentError("the script was stopped");
        wantedAt = now;
      }
      underWay.push(name);
      return inRun(call, input).finally(() => underWay.splice(underWay.indexOf(name), 1));
    };
    return new Map([...api].map(([name, call]) => [name, whileWanted(name, call)]));
  }
}

const DEEDS_TOLD = 10;
const ONLY_READS = /^(GET|HEAD) /i;

/** Whoever runs it again after a failure would do a second time what was done before it. */
function withDeeds(
  result: SandboxResult,
  entries: readonly AuditEntry[],
  { underWay }: Run,
): SandboxResult {
  if (result.ok) return result;
  const deeds = entries.flatMap((entry) => deedOf(entry) ?? []);
  const told = deeds.slice(0, DEEDS_TOLD).join(", ");
  const more = deeds.length > DEEDS_TOLD ? `, and ${deeds.length - DEEDS_TOLD} more` : "";
  const open = [...new Set(underWay)].join(", ");
  const { error } = result;
  const parts = [
    error.message,
    told && `done before that: ${told}${more}`,
    open && `not answered yet, and may have acted: ${open}`,
  ];
  return { ...result, error: { ...error, message: parts.filter(Boolean).join(" — ") } };
}

function deedOf({ kind, name, detail = "", ok }: AuditEntry): string | undefined {
  if (!ok) return undefined;
  if (kind === "tool") return name;
  if (kind === "store" && /^(create|update|delete)$/.test(name)) return `${name} ${detail}`;
  if (kind === "network" && !ONLY_READS.test(detail)) return `${detail} from ${name}`;
  return undefined;
}
