// Every tool call goes through here. Whatever a tool returns or throws becomes text for the model,
// so a failing tool never ends a run. Times are shown in the user's time zone but stay the same
// instant, so one that the model copies into a later call means the same moment.

import type { Attachment, JsonSchema, RetryOptions, ToolCall } from "../../shared/agent.ts";
import { isRecord, parseJson } from "../../shared/json.ts";
import type { AskUser } from "../../shared/grants.ts";
import { ToolAnswer } from "../../shared/tool-answer.ts";
import { excerpt } from "../../shared/text.ts";
import { timeMs, toLocalIso } from "../../shared/time.ts";
import { nextTurn, unlessAborted } from "../lib/async.ts";
import { errorText, failureOfAction, isPermanent, PermanentError } from "../lib/errors.ts";
import { withRetry, type RetryNotice } from "../lib/retry.ts";
import { LossQuestion, type Loss } from "./loss.ts";
import { toParameters } from "./valid-schema.ts";

export interface ToolContext {
  taskId: string;
  callId: string;
  /** Aborted when the run is stopped. A tool that ignores it works on, but nobody waits for it. */
  signal?: AbortSignal;
  /**
   * Only there if a model has made the call. Such calls get lenient rules: a similar title is enough,
   * empty arguments are ignored, the model is told of unknown ones, the user is asked before a loss,
   * and answers are short. Scripts, hooks and plugins mean what they say, and nobody could answer a
   * question.
   */
  inChat?: CallInChat;
}

/**
 * Where a model has made the call, and what is known about it there. The place is the same when an
 * interrupted call runs again. The call's id isn't enough, because models use it again in later replies.
 */
export interface CallInChat {
  reply: number;
  index: number;
  /** The user wants what the call takes away, or has agreed to it. */
  isMeant?: boolean;
  /** What the user has agreed to lose by a script, as they saw it. */
  agreed?: Set<string>;
  /** Asks the user before a script takes this away. Throws if they don't agree. */
  agreeTo?: (losses: Loss[]) => Promise<void>;
  /** Nobody could be asked, as when a job runs. */
  isUnwatched?: boolean;
  /** The model has read texts of strangers since the user wrote. They may have ordered the call. */
  hasJustReadStrangers?: boolean;
  /** When the user wrote, as an ISO time. */
  since?: string;
  /** False for an address that could carry what only the user may know, with those beside it. */
  mayOpen?: (address: string, beside: string[]) => boolean;
  /** Asks the user, unless they have refused too often. Absent when nobody is watching. */
  ask?: AskUser | undefined;
  /** All that the user has written in the chat. */
  said?: string;
  /** What the model has written into documents that this chat has made. */
  written?: string;
  /** The user's last two messages, with which they may have ordered a job. */
  order?: string;
  /** What their newest message orders. */
  wish?: string;
  /** False for a text that says what only the user's own documents say. */
  mayTell?: (text: string) => boolean;
  /** The text without the words that only the user's documents have. Undefined if there are none. */
  publicPartOf?: (text: string) => string | undefined;
  /** Present if the call is only tried. All its losses are added here, and none ends the call. */
  losses?: Loss[];
}

export interface ToolDefinition {
  name: string;
  description: string;
  inputSchema?: JsonSchema;
  /** Only for scripts that call tools; the registry doesn't read it. */
  outputSchema?: JsonSchema;
  /**
   * The tool acts somewhere outside, where nobody can check whether it did. If it fails or the
   * process ends during a call, the call isn't repeated automatically, and the model is told so.
   */
  runsOnce?: boolean;
  /** Checked for every request. A tool that can't do anything at the moment isn't offered. */
  isUsable?: () => boolean;
  /** `input` is whatever the model wrote. A text reaches it as it is, any other value as JSON. */
  execute(input: unknown, context: ToolContext): Promise<unknown>;
  /** Tries the call without doing it, and adds what it would take away to `inChat.losses`. */
  findLoss?: (input: unknown, context: ToolContext) => void;
  pluginId?: string;
}

export interface ToolOutcome {
  callId: string;
  toolName: string;
  content: string;
  attachments?: Attachment[];
  ok: boolean;
}

export interface ChatTool {
  type: "function";
  function: { name: string; description: string; parameters: JsonSchema };
}

export interface CallCallbacks {
  placeOf?: (call: ToolCall) => CallInChat;
  onStart?: (call: ToolCall) => void;
  onEnd?: (outcome: ToolOutcome) => void;
  onRetry?: (call: ToolCall, notice: RetryNotice) => void;
}

/** Without this advice, models look for a tool that deletes or renames lists, and give up. */
export const BY_HAND =
  "What no tool does, like deleting or renaming a list, the user can do on its screen: tell them";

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

  list(): ToolDefinition[] {
    return [...this.#tools.values()];
  }

  /** The tools offered to the model. A registry that hides tools only needs to override this. */
  toChatTools(): ChatTool[] {
    return this.list().map(toChatTool);
  }

  /**
   * The call as its tool reads it. Models write it in many ways, so this is done once, before anybody
   * stores, checks, shows or makes the call: what one of them overlooks, another could do.
   */
  asRead(call: ToolCall): ToolCall {
    const { name, arguments: text } = call.function;
    const written = parseJson(text || "{}");
    if (written === undefined) return call;
    const input = asDeclared(written, { ...this.get(name)?.inputSchema, type: "object" });
    return { ...call, function: { name, arguments: JSON.stringify(input) } };
  }

  /** What the call would take away, without making it. Undefined if its tool can't tell. */
  lossesOf(call: Omit<ToolCall, "type">, taskId: string, inChat: CallInChat): Loss[] | undefined {
    const tool = this.get(call.function.name);
    if (!tool?.findLoss) return undefined;
    const losses: Loss[] = [];
    try {
      tool.findLoss(parseJson(call.function.arguments || "{}"), {
        taskId,
        callId: call.id,
        inChat: { ...inChat, losses },
      });
    } catch {
      return [];
    }
    return losses;
  }

  /** Never throws because of the tool. If the tool fails, the outcome says so. */
  async executeCall(
    call: ToolCall,
    taskId: string,
    retry?: RetryOptions,
    callbacks: CallCallbacks = {},
    signal?: AbortSignal,
  ): Promise<ToolOutcome> {
    const tool = this.get(call.function.name);
    if (!tool) return failure(call, `unknown tool: ${call.function.name}. ${BY_HAND}`);

    const input = parseJson(call.function.arguments || "{}");
    if (input === undefined) return failure(call, "tool arguments are not valid JSON");

    if (signal?.aborted) return failure(call, "the run was stopped before this call");

    callbacks.onStart?.(call);
    const context = { taskId, callId: call.id, signal, inChat: callbacks.placeOf?.(call) };
    const running = runTool(tool, input, call, context, retry, callbacks.onRetry).then(readable);
    const stopped = () =>
      failure(call, "the run was stopped before the tool answered; it may have acted");
    const outcome = await (signal ? unlessAborted(running, signal, stopped) : running);
    callbacks.onEnd?.(outcome);
    return outcome;
  }

  /** Reports each outcome at once, so that a caller loses none if the process ends halfway. */
  async executeBatch(
    calls: ToolCall[],
    taskId: string,
    onOutcome: (outcome: ToolOutcome) => void,
    callbacks?: CallCallbacks,
    signal?: AbortSignal,
  ): Promise<ToolOutcome[]> {
    const execute = async (call: ToolCall) => {
      const first = calls.find((other) => isSameCall(other, call));
      const outcome =
        first === call
          ? await this.executeCall(call, taskId, undefined, callbacks, signal)
          : failure(call, REPEATED);
      onOutcome(outcome);
      return outcome;
    };

    // Most tools write a document and finish at once. Their outcome is reported before the next
    // call starts, so if the process ends here, at most one call is repeated.
    const running: Promise<ToolOutcome>[] = [];
    for (const call of calls) {
      const end = execute(call);
      running.push(end);
      await Promise.race([end.catch(() => {}), nextTurn()]);
    }
    // If a callback throws, all calls are still awaited first, so that none goes on unnoticed.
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

/** Models write lists, objects and numbers as text, and 250 + "300" would be 250300. */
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

/** Weak models write a call twice in a reply, and the user had two timers. */
const REPEATED =
  "not done again: the same call stands before it in this reply. If it is meant twice, make it once more now";

export function isSameCall({ function: a }: ToolCall, { function: b }: ToolCall): boolean {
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
      retry,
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
    if (error instanceof LossQuestion) {
      const content = JSON.stringify({ question: error.message });
      return { callId: call.id, toolName: tool.name, content, ok: true };
    }
    const kind = isPermanent(error) ? "permanent" : "exhausted retries";
    return failure(call, `tool failed (${kind}): ${errorText(error)}`);
  }
}

/** More than models can read, and the whole conversation is sent again for each reply. */
const MAX_LETTERS = 1_000_000;

async function readable(outcome: ToolOutcome): Promise<ToolOutcome> {
  const { content } = outcome;
  const notice = `\n[cut off: these are the first ${MAX_LETTERS} of ${content.length} characters; ask for less]`;
  const text = excerpt(content, MAX_LETTERS, MAX_LETTERS, notice);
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

/** What the model is told when the process ended during a call, so that nobody knows its result. */
export function cutOffCall(call: ToolCall): ToolOutcome {
  return failure(
    call,
    "the application ended before the tool answered; it may have acted, so look before you call it again",
  );
}

export const CIRCLING = "your last replies made the same call";

export function circlingCall(call: ToolCall): ToolOutcome {
  return failure(
    call,
    `not done again: ${CIRCLING}, and its results stand above. Go on from there, or answer the user`,
  );
}

export function failure(call: ToolCall, message: string): ToolOutcome {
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

// Only instants that stand alone. Inside a longer word or number the digits mean something else.
const INSTANT =
  /(^|\\[nrt]|[\s"'([{,])(\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d))(?=$|[\s"'),\]}\\;]|\.(?!\d))/gim;

const TIMES_AT_ONCE = 2_000;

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
