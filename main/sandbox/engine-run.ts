// Runs one script in an engine that is then thrown away, so nothing is left for the next script.
// Some loops can't be interrupted, so this runs in a thread that can be ended (engine-thread.ts).

import variant from "@jitl/quickjs-wasmfile-release-sync";
import {
  newQuickJSWASMModuleFromVariant,
  newVariant,
  type QuickJSContext,
  type QuickJSDeferredPromise,
  type QuickJSHandle,
  type QuickJSWASMModule,
} from "quickjs-emscripten-core";
import { answerEveryday } from "./everyday.ts";
import { buildPrelude } from "./prelude.ts";
import {
  type CallReply,
  type ConsoleLine,
  type EngineEnd,
  MEMORY_SHARE,
  type RunOrder,
  type SandboxError,
  type SandboxErrorKind,
} from "./types.ts";
import { watchUnawaited } from "./unawaited.ts";

const PAGE_BYTES = 64 * 1024;
/** The memory that the engine itself needs, before the script has any. */
const OWN_PAGES = 256;
/** With this limit, endless recursion is an error in the script and doesn't crash the engine. */
const STACK_BYTES = 256 * 1024;
/** How many calls the host gets at the same time. More would slow it down. */
const CALLS_AT_ONCE = 32;
/** Only the last lines are shown. */
const CONSOLE_LINES = 100;
const JOBS_AT_ONCE = 1_000;
const WAIT = "setTimeout";

/** Limits the memory from outside, because the engine's own limit counts only a part of it. */
export async function newEngine(
  wasmModule: WebAssembly.Module,
  memoryBytes: number,
): Promise<QuickJSWASMModule> {
  const wasmMemory = new WebAssembly.Memory({
    initial: OWN_PAGES,
    maximum: OWN_PAGES + Math.ceil(memoryBytes / PAGE_BYTES),
  });
  return newQuickJSWASMModuleFromVariant(newVariant(variant, { wasmModule, wasmMemory }));
}

/** An engine that is ready for one script. This takes as long as a small script. */
export async function newContext(
  wasmModule: WebAssembly.Module,
  memoryBytes: number,
): Promise<QuickJSContext> {
  const runtime = (await newEngine(wasmModule, memoryBytes)).newRuntime();
  runtime.setMaxStackSize(STACK_BYTES);
  return runtime.newContext();
}

interface Thrown {
  name: string;
  message: string;
  stack?: string;
}

interface HostFailure {
  name: string;
  permanent: boolean;
}

interface WaitingCall {
  call: number;
  name: string;
  input: string;
}

type Limit = Extract<SandboxErrorKind, "cpu-limit" | "wall-limit" | "memory-limit">;

const LIMIT_TEXTS: Record<Limit, string> = {
  "cpu-limit": "CPU limit exceeded",
  "wall-limit": "wall-clock limit exceeded",
  "memory-limit": "out of memory: too much is waiting for tools",
};

/** Ends a run from the inside. The script can read the message. */
class RunFailure extends Error {
  readonly error: SandboxError;

  constructor(kind: SandboxErrorKind, message: string, rest: Partial<SandboxError> = {}) {
    super(message);
    this.error = { kind, message, permanent: true, ...rest };
  }
}

export class EngineRun {
  readonly #order: RunOrder;
  readonly #send: (call: WaitingCall) => void;
  readonly #vm: QuickJSContext;
  readonly #startedAt = performance.now();
  readonly #console: ConsoleLine[] = [];
  readonly #open = new Map<number, { name: string; promise: QuickJSDeferredPromise }>();
  readonly #waiting: WaitingCall[] = [];
  #waitingLength = 0;
  #sent = 0;
  #hostCalls = 0;
  #lastFailure: HostFailure | undefined;
  #replies: CallReply[] = [];
  #wake = () => {};
  #cpuMs = 0;
  #sliceAtMs = 0;
  #limit: Limit | undefined;
  #harness: Record<"describe" | "checkUnhandled" | "result", QuickJSHandle> | undefined;

  constructor(context: QuickJSContext, order: RunOrder, send: (call: WaitingCall) => void) {
    this.#order = order;
    this.#send = send;
    this.#vm = context;
    context.runtime.setInterruptHandler(() => this.#mustStop());
  }

  async run(): Promise<EngineEnd> {
    let end: Pick<EngineEnd, "valueText" | "error">;
    try {
      this.#installPrelude();
      const valueText = await this.#runScript();
      end = { valueText };
    } catch (error) {
      end = { error: error instanceof RunFailure ? error.error : bindingFailure(error) };
    }
    const wallMs = Math.round(performance.now() - this.#startedAt);
    const stats = { wallMs, cpuMs: Math.round(this.#cpuMs), hostCalls: this.#hostCalls };
    return { ...end, console: this.#console, stats };
  }

  reply(reply: CallReply): void {
    this.#replies.push(reply);
    this.#wake();
  }

  #installPrelude(): void {
    const vm = this.#vm;
    const { toolNames, paramsText, limits } = this.#order;
    const text = buildPrelude(toolNames, paramsText, limits.memoryBytes / MEMORY_SHARE);
    const call = vm.newFunction("call", (name, input) => this.#hostCall(name, input));
    const log = vm.newFunction("log", (level, line) => {
      this.#console.push({
        level: vm.getString(level) as ConsoleLine["level"],
        text: vm.getString(line),
      });
      if (this.#console.length > CONSOLE_LINES) this.#console.shift();
    });
    const ask = vm.newFunction("ask", (question) =>
      this.#mustStop() ? vm.undefined : vm.newString(answerEveryday(vm.getString(question))),
    );
    const wait = vm.newFunction("wait", (delayMs) => this.#wait(vm.getNumber(delayMs)));
    const made = this.#slice(() => {
      const prelude = vm.evalCode(text, "prelude.js");
      return prelude.error
        ? prelude
        : vm.callFunction(prelude.value, vm.undefined, call, log, ask, wait);
    });
    if (made.error) {
      const { message } = vm.dump(made.error) as Thrown;
      throw new RunFailure("runtime", `prelude failed: ${message}`);
    }
    this.#harness = {
      describe: vm.getProp(made.value, "describe"),
      checkUnhandled: vm.getProp(made.value, "checkUnhandled"),
      result: vm.getProp(made.value, "result"),
    };
  }

  async #runScript(): Promise<string | undefined> {
    const vm = this.#vm;
    const wrapped = watchUnawaited(`(async () => {\n${this.#order.source}\n})()`);
    const started = this.#slice(() => vm.evalCode(wrapped, "script.js"));
    if (started.error) throw this.#failure(started.error);

    const value = await this.#runToEnd(started.value);
    const { checkUnhandled } = this.#harness!;
    const checked = this.#slice(() => vm.callFunction(checkUnhandled, vm.undefined));
    if (checked.error) throw this.#failure(checked.error);
    const written = this.#slice(() => vm.callFunction(this.#harness!.result, vm.undefined, value));
    if (written.error) {
      const { error } = this.#failure(written.error);
      throw error.kind === "runtime"
        ? new RunFailure("runtime", `the result cannot be returned: ${error.message}`)
        : new RunFailure(error.kind, error.message);
    }
    return vm.typeof(written.value) === "string" ? vm.getString(written.value) : undefined;
  }

  /** Many scripts don't wait for their own functions, whose work must not be left half done. */
  async #runToEnd(promise: QuickJSHandle): Promise<QuickJSHandle> {
    const { runtime } = this.#vm;
    let callsAtAnswer: number | undefined;
    for (;;) {
      if (this.#limit) throw new RunFailure(this.#limit, LIMIT_TEXTS[this.#limit]);
      this.#takeReplies();
      this.#sendCalls();
      const state = this.#vm.getPromiseState(promise);
      // Calls that the script has already made are still sent.
      if (state.type === "rejected" && this.#waiting.length === 0) throw this.#failure(state.error);
      const result = state.type === "fulfilled" ? state.value : undefined;
      const isAnswered = result !== undefined && this.#vm.typeof(result) !== "undefined";
      if (isAnswered) callsAtAnswer ??= this.#hostCalls;
      if (this.#isLate()) {
        // A tool hasn't answered, but the script has its result without that. If it has made more
        // calls since, work would be cut off, which is an error.
        if (isAnswered && callsAtAnswer === this.#hostCalls) return result;
        const { wallMs } = this.#order.limits;
        throw new RunFailure("wall-limit", `wall-clock limit exceeded (${wallMs}ms)`);
      }

      const jobs = this.#slice(() => runtime.executePendingJobs(JOBS_AT_ONCE));
      if (jobs.error) throw this.#failure(jobs.error);
      if (jobs.value > 0 || this.#replies.length > 0 || this.#limit) continue;
      // Once there is a result, calls that only wait for time to pass don't matter.
      const open = [...this.#open.values()].filter(({ name }) => !isAnswered || name !== WAIT);
      // Only a tool's answer or the end of a wait can still change anything.
      if (open.length > 0) await this.#nextReply();
      else if (result) return result;
      else throw new RunFailure("runtime", "script is waiting on a promise that can never settle");
    }
  }

  #hostCall(nameHandle: QuickJSHandle, inputHandle: QuickJSHandle): QuickJSHandle {
    // The engine checks the limits only every few thousand steps, and this is a long one.
    if (this.#mustStop()) return this.#vm.undefined;
    const name = this.#vm.getString(nameHandle);
    const input = this.#vm.getString(inputHandle);
    const promise = this.#vm.newPromise();
    const call = this.#hostCalls++;
    this.#open.set(call, { name, promise });
    this.#waiting.push({ call, name, input });
    this.#waitingLength += input.length;
    // Waiting inputs are outside the engine's memory, but have to count for its limit.
    if (this.#waitingLength > this.#order.limits.memoryBytes) this.#limit ??= "memory-limit";
    return promise.handle;
  }

  /** A pause works like a tool that answers after this time. */
  #wait(delayMs: number): QuickJSHandle {
    const promise = this.#vm.newPromise();
    const call = this.#hostCalls++;
    this.#open.set(call, { name: WAIT, promise });
    this.#sent++;
    const longestMs = this.#order.limits.hostCallTimeoutMs;
    setTimeout(() => this.reply({ call }), Math.min(delayMs, longestMs)).unref();
    return promise.handle;
  }

  #sendCalls(): void {
    while (this.#waiting.length > 0 && this.#sent < CALLS_AT_ONCE) {
      const next = this.#waiting.shift()!;
      this.#waitingLength -= next.input.length;
      this.#sent++;
      this.#send(next);
    }
  }

  #takeReplies(): void {
    const vm = this.#vm;
    for (const { call, text, failure } of this.#replies.splice(0)) {
      const open = this.#open.get(call);
      if (!open) continue;
      this.#open.delete(call);
      this.#sent--;
      const { name, promise } = open;
      if (failure) this.#lastFailure = { name, permanent: failure.permanent };
      const reply = failure
        ? vm.newError(`tool ${name} failed: ${failure.message}`)
        : vm.newString(text ?? "null");
      if (failure) promise.reject(reply);
      else promise.resolve(reply);
      // A script that reads many long texts then needs memory for only one at a time.
      reply.dispose();
      promise.dispose();
    }
  }

  async #nextReply(): Promise<void> {
    const remainingMs = this.#order.remainingMs - (performance.now() - this.#startedAt);
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, Math.max(0, remainingMs) + 1);
      this.#wake = () => {
        clearTimeout(timer);
        resolve();
      };
    });
    this.#wake = () => {};
  }

  /** Counts the time. All work in the engine has to go through here. */
  #slice<T>(enter: () => T): T {
    this.#sliceAtMs = threadMs();
    try {
      return enter();
    } finally {
      this.#cpuMs += threadMs() - this.#sliceAtMs;
    }
  }

  #isLate(): boolean {
    return performance.now() - this.#startedAt > this.#order.remainingMs;
  }

  #mustStop(): boolean {
    if (this.#limit) return true;
    const usedMs = this.#cpuMs + (threadMs() - this.#sliceAtMs);
    if (this.#isLate()) this.#limit = "wall-limit";
    else if (usedMs > this.#order.limits.cpuMs) this.#limit = "cpu-limit";
    return this.#limit !== undefined;
  }

  #failure(error: QuickJSHandle): RunFailure {
    const { name, message, stack } = this.#describe(error);
    if (this.#limit) return new RunFailure(this.#limit, LIMIT_TEXTS[this.#limit]);
    const rest = stack ? { stack } : {};
    const last = this.#lastFailure;
    if (name === "SyntaxError") return new RunFailure("compile", message, rest);
    if (/out of memory/i.test(message)) return new RunFailure("memory-limit", message);
    if (last && message.includes(`tool ${last.name} failed`)) {
      return new RunFailure("host-call", message, { ...rest, permanent: last.permanent });
    }
    return new RunFailure("runtime", name === "Error" ? message : `${name}: ${message}`, rest);
  }

  #describe(error: QuickJSHandle): Thrown {
    const vm = this.#vm;
    const reply = this.#slice(() => vm.callFunction(this.#harness!.describe, vm.undefined, error));
    // Describing the error may fail too, by chance or on purpose.
    if (reply.error) return { name: "Error", message: "the script threw something unreadable" };
    return JSON.parse(vm.getString(reply.value)) as Thrown;
  }
}

/** The processor time of this thread, which doesn't grow while the computer does other things. */
function threadMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}

/** The engine itself has failed, for instance because it had no memory left for an error. */
function bindingFailure(error: unknown): SandboxError {
  const message = error instanceof Error ? error.message : String(error);
  const kind = /memory|abort/i.test(message) ? "memory-limit" : "runtime";
  return { kind, message, permanent: true };
}
