// The road of every call that a conversation makes. Whatever a tool gives or throws becomes text
// that the model can read; a failing tool never ends a run. Times in that text are put on
// the user's clock, keeping the instant, so a time the model copies into a later call
// still means the same moment.

import type { Attachment, JsonSchema, RetryOptions, ToolCall } from "../../shared/agent.ts";
import { isRecord, parseJson } from "../../shared/json.ts";
import { ToolAnswer } from "../../shared/tool-answer.ts";
import { excerpt } from "../../shared/text.ts";
import { timeMs, toLocalIso } from "../../shared/time.ts";
import { nextTurn } from "../lib/async.ts";
import { errorText, failureOfAction, isPermanent, PermanentError } from "../lib/errors.ts";
import { overrideRetry, withRetry, type RetryNotice } from "../lib/retry.ts";
import { toParameters } from "./sound-schema.ts";

export interface ToolContext {
  taskId: string;
  callId: string;
  /** The run's stop switch. Whoever ignores it works on, but nobody waits for it. */
  signal?: AbortSignal;
  /**
   * Where a conversation made the call: the same when a call cut off runs again. Who calls decides
   * the rules. A model slips, can be answered, and pays for each word that it reads: for it a near
   * title will do, what it fills in with nothing is left out, an argument that there isn't is
   * refused, so is a loss until it insists, and answers are short. Scripts, hooks, plugins and
   * jobs have no place, and get the plain rules: they mean what they say, and nobody could answer.
   */
  place?: CallPlace;
}

/** Call ids come again in later replies; the place of a call in its transcript does not. */
export interface CallPlace {
  /** Position of the reply. */
  reply: number;
  /** Position among the reply's calls. */
  index: number;
  /** The same call was refused before, with `INSIST`. */
  isInsisted?: boolean;
  /** The conversation has read what strangers wrote: they may have asked for the call. */
  hasReadStrangers?: boolean;
}

/** Ends the refusal of a call that would lose something. The store forgets with a refused call; the transcript does not. */
export const INSIST = "make the same call again";

export interface ToolDefinition {
  name: string;
  description: string;
  inputSchema?: JsonSchema;
  /** For scripts that call tools; the registry does not read it. */
  outputSchema?: JsonSchema;
  /**
   * It acts where nobody can look whether it has: when it failed, or the process ended in the
   * middle of a call, the model hears so, and the call is not made again by itself.
   */
  runsOnce?: boolean;
  /** Asked for every request: a tool that can do nothing at the moment is not offered. */
  isUsable?: () => boolean;
  /** Overrides the caller's options, field by field. */
  retry?: RetryOptions;
  /**
   * The input is whatever JSON the model wrote, null included. A text result reaches
   * the model as it is, any other value as JSON.
   */
  execute(input: unknown, context: ToolContext): Promise<unknown>;
  /** Hears how a new result goes to the model: whole, or cut off where there is no room for it. */
  onShown?: (text: string, taskId: string) => void;
  /** The plugin that brought the tool, when one did. */
  pluginId?: string;
}

export interface ToolOutcome {
  callId: string;
  toolName: string;
  content: string;
  attachments?: Attachment[];
  ok: boolean;
}

/** A tool as chat-completion requests describe it. */
export interface ChatTool {
  type: "function";
  function: { name: string; description: string; parameters: JsonSchema };
}

export interface CallCallbacks {
  placeOf?: (call: ToolCall) => CallPlace;
  onStart?: (call: ToolCall) => void;
  onEnd?: (outcome: ToolOutcome) => void;
  onRetry?: (call: ToolCall, notice: RetryNotice) => void;
}

export class ToolRegistry {
  readonly #tools = new Map<string, ToolDefinition>();

  constructor(tools: Iterable<ToolDefinition> = []) {
    for (const tool of tools) this.register(tool);
  }

  register(tool: ToolDefinition): void {
    if (this.#tools.has(tool.name)) throw new Error(`duplicate tool: ${tool.name}`);
    this.#tools.set(tool.name, tool);
  }

  unregister(name: string): boolean {
    return this.#tools.delete(name);
  }

  has(name: string): boolean {
    return this.#tools.has(name);
  }

  get(name: string): ToolDefinition | undefined {
    return this.#tools.get(name);
  }

  /** In the order they were registered. */
  list(): ToolDefinition[] {
    return [...this.#tools.values()];
  }

  /** What the model is offered. A registry that hides tools overrides this alone. */
  toChatTools(): ChatTool[] {
    return this.list().map(toChatTool);
  }

  /** Never throws for the tool: its failure is the outcome's content. */
  async executeCall(
    call: ToolCall,
    taskId: string,
    retry?: RetryOptions,
    callbacks: CallCallbacks = {},
    signal?: AbortSignal,
  ): Promise<ToolOutcome> {
    const tool = this.get(call.function.name);
    if (!tool) return failure(call, `unknown tool: ${call.function.name}`);

    let input: unknown;
    try {
      const written: unknown =
        call.function.arguments === "" ? {} : JSON.parse(call.function.arguments);
      input = asDeclared(written, tool.inputSchema ?? {});
    } catch {
      return failure(call, "tool arguments are not valid JSON");
    }

    if (signal?.aborted) return failure(call, "the run was stopped before this call");

    callbacks.onStart?.(call);
    const place = callbacks.placeOf?.(call);
    const context: ToolContext = {
      taskId,
      callId: call.id,
      ...(signal && { signal }),
      ...(place && { place }),
    };
    const running = runTool(tool, input, call, context, retry, callbacks.onRetry).then(readable);
    const outcome = await unlessStopped(running, call, signal);
    callbacks.onEnd?.(outcome);
    return outcome;
  }

  /**
   * Gives the outcomes in the order of the calls. `onOutcome` hears each as soon as it
   * is there, so a caller that stores them loses none when the process ends half way.
   */
  async executeBatch(
    calls: ToolCall[],
    taskId: string,
    mode: "parallel" | "sequential",
    retry: RetryOptions | undefined,
    onOutcome: (outcome: ToolOutcome) => void,
    callbacks?: CallCallbacks,
    signal?: AbortSignal,
  ): Promise<ToolOutcome[]> {
    const execute = async (call: ToolCall) => {
      const first = calls.find((other) => isSameCall(other, call));
      const outcome =
        first === call
          ? await this.executeCall(call, taskId, retry, callbacks, signal)
          : failure(call, REPEATED);
      onOutcome(outcome);
      return outcome;
    };

    if (mode === "sequential") {
      const outcomes: ToolOutcome[] = [];
      for (const call of calls) outcomes.push(await execute(call));
      return outcomes;
    }

    // Most tools write a document and are done within their first turn. Their outcomes are
    // told before the next call starts, so that a process that ends here repeats at most one.
    const running: Promise<ToolOutcome>[] = [];
    for (const call of calls) {
      const end = execute(call);
      running.push(end);
      await Promise.race([end.catch(() => {}), nextTurn()]);
    }
    // A callback that throws must not leave the other calls running behind the caller's back.
    const settled = await Promise.allSettled(running);
    return settled.map((end) => {
      if (end.status === "rejected") throw end.reason;
      return end.value;
    });
  }
}

const KINDS: Record<string, (value: unknown) => boolean> = {
  array: Array.isArray,
  object: isRecord,
  number: Number.isFinite,
  integer: Number.isInteger,
  boolean: (value) => typeof value === "boolean",
};

/**
 * Models write lists, objects and numbers as text: a list would be taken for one item's text, and
 * 250 and "300" together make 250300.
 */
export function asDeclared(value: unknown, schema: JsonSchema): unknown {
  const { type, properties } = schema;
  const isKind = typeof type === "string" && Object.hasOwn(KINDS, type) ? KINDS[type] : undefined;
  if (typeof value === "string" && isKind) {
    const inner = parseJson(value);
    return isKind(inner) ? asDeclared(inner, schema) : value;
  }
  if (!isRecord(value) || !isRecord(properties)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => {
      const declared = Object.hasOwn(properties, name) ? properties[name] : undefined;
      return [name, isRecord(declared) ? asDeclared(field, declared) : field];
    }),
  );
}

/** Weak models write a call twice, and the user had two timers, or the same event twice. */
const REPEATED =
  "not done again: the same call stands before it in this reply. If it is meant twice, make it once more now";

function isSameCall({ function: a }: ToolCall, { function: b }: ToolCall): boolean {
  return a.name === b.name && a.arguments === b.arguments;
}

async function runTool(
  tool: ToolDefinition,
  input: unknown,
  call: ToolCall,
  context: ToolContext,
  retry: RetryOptions | undefined,
  onRetry: CallCallbacks["onRetry"],
): Promise<ToolOutcome> {
  try {
    const answer = await withRetry(
      async () => {
        if (context.signal?.aborted) throw new PermanentError("stopped");
        if (!tool.runsOnce) return tool.execute(input, context);
        try {
          return await tool.execute(input, context);
        } catch (error) {
          throw failureOfAction(error, tool.name);
        }
      },
      overrideRetry(retry ?? {}, tool.retry),
      (notice) => onRetry?.(call, notice),
    );
    const hasPictures = answer instanceof ToolAnswer;
    return {
      callId: call.id,
      toolName: tool.name,
      content: resultText(hasPictures ? answer.value : answer),
      ...(hasPictures && { attachments: answer.pictures }),
      ok: true,
    };
  } catch (error) {
    const kind = isPermanent(error) ? "permanent" : "exhausted retries";
    return failure(call, `tool failed (${kind}): ${errorText(error)}`);
  }
}

/** The outcome, or what the model is told when the run is stopped while the tool works. */
function unlessStopped(
  running: Promise<ToolOutcome>,
  call: ToolCall,
  signal: AbortSignal | undefined,
): Promise<ToolOutcome> {
  if (!signal) return running;
  return new Promise((resolve, reject) => {
    const stopped = () =>
      resolve(failure(call, "the run was stopped before the tool answered; it may have acted"));
    signal.addEventListener("abort", stopped, { once: true });
    running.then(resolve, reject).finally(() => signal.removeEventListener("abort", stopped));
  });
}

/** More than models take in. The whole conversation is read again for each reply. */
const MOST_LETTERS = 1_000_000;

async function readable(outcome: ToolOutcome): Promise<ToolOutcome> {
  const { content } = outcome;
  const notice = `\n[cut off: these are the first ${MOST_LETTERS} of ${content.length} characters; ask for less]`;
  const text = excerpt(content, MOST_LETTERS, MOST_LETTERS, notice);
  return { ...outcome, content: await localizeTimestamps(text) };
}

function resultText(result: unknown): string {
  if (typeof result === "string") return result;
  try {
    return JSON.stringify(result) ?? "null";
  } catch (error) {
    throw new PermanentError(`the result cannot be written as JSON: ${errorText(error)}`);
  }
}

/** What the model is told of a call that nobody knows the end of. */
export function cutOffCall(call: ToolCall): ToolOutcome {
  return failure(
    call,
    "the application ended before the tool answered; it may have acted, so look before you call it again",
  );
}

/** Why a call was not made. */
export function refusedCall(call: ToolCall, why: string): ToolOutcome {
  return failure(call, why);
}

export const CIRCLING = "your last replies made the same call";

/** What the model is told when it makes one call again and again. */
export function circlingCall(call: ToolCall): ToolOutcome {
  return failure(
    call,
    `not done again: ${CIRCLING}, and its results stand above. Go on from there, or answer the user`,
  );
}

function failure(call: ToolCall, message: string): ToolOutcome {
  return {
    callId: call.id,
    toolName: call.function.name,
    content: JSON.stringify({ error: message }),
    ok: false,
  };
}

export function toChatTool(tool: ToolDefinition): ChatTool {
  const { name, description, inputSchema } = tool;
  return {
    type: "function",
    function: { name, description, parameters: toParameters(inputSchema) },
  };
}

// Only instants that stand free: inside a longer word or number they are something else.
const INSTANT =
  /(^|\\[nrt]|[\s"'([{,])(\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d))(?=$|[\s"'),\]}\\;]|\.(?!\d))/gim;

const TIMES_AT_ONCE = 2_000;

/** Rewrites every ISO instant in a text to the same moment at the device's offset. */
export async function localizeTimestamps(text: string): Promise<string> {
  const pieces: string[] = [];
  let at = 0;
  for (const { 0: match, 1: before = "", 2: instant, index } of text.matchAll(INSTANT)) {
    const local = toLocalIso(timeMs(instant));
    pieces.push(text.slice(at, index), local === "" ? match : before + local);
    at = index + match.length;
    if (pieces.length % (2 * TIMES_AT_ONCE) === 0) await nextTurn();
  }
  return pieces.join("") + text.slice(at);
}
