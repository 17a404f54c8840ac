// All stored scripts run through this. Each run has a list of what it has used.

import { AsyncLocalStorage } from "node:async_hooks";
import type { CapabilityGrant } from "../../shared/grants.ts";
import { recordOf } from "../../shared/json.ts";
import { Readings } from "../documents/readings.ts";
import { errorText, failureOfAction, PermanentError, PluginError } from "../lib/errors.ts";
import { lettersLost } from "../tools/changed-lines.ts";
import { LossQuestion, partsOf, type Loss } from "../tools/loss.ts";
import type { CallInChat } from "../tools/tool-registry.ts";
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

/** A granted tool may be a script too, even the one that is running. */
const DEEPEST_CALL = 4;
/** How often a run checks whether it should still go on. */
const LOOK_EVERY_MS = 250;

interface Run {
  id: string;
  /** The script or plugin that started the run. */
  owner: string;
  depth: number;
  isWanted: () => boolean;
  /** The names of calls that haven't been answered yet. */
  underWay: string[];
  readings: Readings;
  inChat?: CallInChat;
  /** What would take something from the user waits until the script has ended. */
  waiting: { losses: Loss[]; again: () => Promise<unknown> }[];
}

interface ScriptRunnerOptions {
  engine: Pick<QuickJsSandbox, "run">;
  store?: ScriptStore;
  executeTool?: (name: string, input: unknown, run: Run) => Promise<unknown>;
  fetchImpl?: SandboxFetch;
  limits?: Partial<SandboxLimits>;
}

interface ScriptRunOutcome {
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
   * Rejects only if the grant contains something that nobody can allow. When `isWanted` returns
   * false, all further calls of the script fail. With `inChat`, the user is asked at the end about
   * all that the script would take from them. Until then it gets answers as if that were done.
   */
  async run(
    name: string,
    source: string,
    grant: CapabilityGrant,
    params: unknown,
    isWanted = () => true,
    inChat?: CallInChat,
  ): Promise<ScriptRunOutcome> {
    assertGrantAllowed(grant);
    const caller = this.#inRun.getStore();
    const depth = (caller?.depth ?? 0) + 1;
    if (depth > DEEPEST_CALL) {
      throw new PluginError(`${name} was called through too many other scripts`);
    }
    const { engine, store, limits } = this.#options;
    const audit = createAuditLog();
    const run: Run = {
      id: `script-run-${++this.#runs}`,
      owner: caller?.owner ?? name.split(/[.#]/)[0]!,
      depth,
      isWanted: () => isWanted() && caller?.isWanted() !== false,
      underWay: [],
      readings: new Readings(caller?.readings),
      // Whoever has agreed to the run hasn't seen yet what it would take away.
      inChat: inChat ? { ...inChat, isMeant: false, agreed: new Set() } : caller?.inChat,
      waiting: caller?.waiting ?? [],
    };
    // Each level of nested calls is a group. Otherwise a script that waits for another one could
    // occupy the place that the other needs.
    const group = `${run.owner} ${depth}`;
    const start = () =>
      this.#inRun.run(run, async () => {
        const api = this.#api(grant, audit, run);
        const result = await engine.run({ group, source, params, api, limits });
        return caller || !result.ok ? result : finished(result, run);
      });
    // A script may read a note with a tool and write it through the store.
    const result = await (store?.holdingReads?.(run.id, run.readings, start) ?? start());
    return { result: withActions(result, audit.entries, run), audit: audit.entries };
  }

  /** Calls come from another thread, so the context of whoever started the script is restored. */
  #api(grant: CapabilityGrant, audit: AuditLog, run: Run): Map<string, HostFunction> {
    const { isWanted, underWay, readings, inChat, waiting } = run;
    const { store, executeTool: execute, fetchImpl = nodeFetch } = this.#options;
    const fetch: SandboxFetch = (request) =>
      fetchImpl(request).catch((error: unknown) => {
        // The request was sent but not answered, so it may have done something.
        const wasSent = failureOfAction(error, "fetch") !== error;
        if (wasSent && !ONLY_READS.test(`${request.method} `)) underWay.push("fetch");
        throw error;
      });
    const executeTool = execute && ((name: string, input: unknown) => execute(name, input, run));
    const inRun = AsyncLocalStorage.snapshot();
    const api = buildCapabilityApi({ grant, audit, store, executeTool, fetch, readings, inChat });
    let wantedAt = performance.now();
    const whileWanted = (name: string, call: HostFunction) => async (input: unknown) => {
      const now = performance.now();
      if (now - wantedAt > LOOK_EVERY_MS) {
        if (!isWanted()) throw new PermanentError("the script was stopped");
        wantedAt = now;
      }
      underWay.push(name);
      const later = (error: unknown) => {
        if (!(error instanceof LossQuestion)) throw error;
        const again = () => whileWanted(name, call)(input);
        waiting.push({ losses: error.losses, again });
        const { id } = recordOf(input);
        readings.planned.set(id, { ...readings.planned.get(id), ...recordOf(input) });
        return name.startsWith("store_") ? api.get("store_get")!(input) : input;
      };
      return inRun(call, input)
        .catch(later)
        .finally(() => underWay.splice(underWay.indexOf(name), 1));
    };
    return new Map([...api].map(([name, call]) => [name, whileWanted(name, call)]));
  }
}

/** How much text goes. What is deleted without having one comes first, as nothing else shows it. */
const worstOf = ({ changes }: Loss) => Math.max(...(changes?.map(lettersLost) ?? [1e9]));

/** Does what had to wait, as far as the user agrees to it. What they haven't seen is a new question. */
async function finished(result: SandboxResult, { waiting, inChat }: Run): Promise<SandboxResult> {
  try {
    while (waiting.length) {
      const calls = waiting.splice(0);
      const losses = calls.flatMap((call) => call.losses).sort((a, b) => worstOf(b) - worstOf(a));
      await inChat!.agreeTo!(losses);
      for (const part of losses.flatMap(partsOf)) inChat!.agreed!.add(part);
      for (const { again } of calls) await again();
    }
    return result;
  } catch (error) {
    const failure = { kind: "host-call", message: errorText(error), permanent: true } as const;
    return { ...result, ok: false, error: failure };
  }
}

const ACTIONS_TOLD = 10;
const ONLY_READS = /^(GET|HEAD) /i;

/** Adds to a failure what the script had already done, so that nobody does it twice. */
function withActions(
  result: SandboxResult,
  entries: readonly AuditEntry[],
  { underWay }: Run,
): SandboxResult {
  if (result.ok) return result;
  const actions = entries.flatMap((entry) => actionIn(entry) ?? []);
  const named = actions.slice(0, ACTIONS_TOLD).join(", ");
  const more = actions.length > ACTIONS_TOLD ? `, and ${actions.length - ACTIONS_TOLD} more` : "";
  const open = [...new Set(underWay)].join(", ");
  const { error } = result;
  const parts = [
    error.message,
    named && `done before that: ${named}${more}`,
    open && `not answered yet, and may have acted: ${open}`,
  ];
  return { ...result, error: { ...error, message: parts.filter(Boolean).join(" — ") } };
}

function actionIn({ kind, name, detail = "", ok }: AuditEntry): string | undefined {
  if (!ok) return undefined;
  if (kind === "tool") return name;
  if (kind === "store" && /^(create|update|delete)$/.test(name)) return `${name} ${detail}`;
  if (kind === "network" && !ONLY_READS.test(detail)) return `${detail} from ${name}`;
  return undefined;
}
