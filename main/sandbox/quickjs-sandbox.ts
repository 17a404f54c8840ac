// Runs scripts so that even the worst can't harm the host. Each has an engine of its own in another
// thread. It can only use the functions that it is given, and it is ended when its time is up.

import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { extname } from "node:path";
import { Worker } from "node:worker_threads";
import { errorText, isPermanent, PluginError } from "../lib/errors.ts";
import {
  type CallReply,
  DEFAULT_LIMITS,
  MEMORY_SHARE,
  type EngineEnd,
  type FromEngine,
  type HostFunction,
  type RunOrder,
  type SandboxLimits,
  type SandboxRequest,
  type SandboxResult,
  type ToEngine,
} from "./types.ts";

/**
 * How many scripts can run at once, over all groups. Five groups with three scripts each leave one
 * place free.
 */
const THREADS = 16;
/** For each group, so that scripts that sleep or wait for each other only delay their own. */
const THREADS_EACH = 3;
/** After this many runs, a thread is replaced, which frees its memory. */
const RUNS_PER_THREAD = 200;
/**
 * How long a thread without work is kept for the next script.
 */
const IDLE_MS = 30_000;
/** Normally the engine ends a script in time. If one long step blocks it, its thread is ended. */
const STUCK_AFTER_MS = 1_000;

/**
 * From this length on, a turn of tool calls is followed by a pause as long as the turn itself.
 */
const LONG_TURN_MS = 20;

/**
 * Takes the extension of the running module, so the source starts a `.ts` thread and a build a
 * `.js` one.
 */
const THREAD_FILE = new URL(`./engine-thread${extname(import.meta.url)}`, import.meta.url);

/**
 * Holds the promise, not the finished module, so that runs that start together share one
 * compilation.
 */
let compiled: Promise<WebAssembly.Module> | undefined;

function wasmModule(): Promise<WebAssembly.Module> {
  const file = createRequire(import.meta.url).resolve("@jitl/quickjs-wasmfile-release-sync/wasm");
  // The right side is evaluated only on the first call. Each thread gets the same compiled module
  // and needn't compile it again.
  return (compiled ??= WebAssembly.compile(readFileSync(file)));
}

/**
 * A run first takes a place, which limits how many run at once, and then a thread, new or idle. It
 * gives them back in the opposite order, so the thread is already idle when the next run in the
 * queue gets the place.
 */
export class QuickJsSandbox {
  /**
   * Used from the end, so the thread that rested last works again and the others can reach their
   * idle time.
   */
  readonly #idle: EngineThread[] = [];
  /**
   * Threads at work as well as idle ones, until they are dropped. `close` ends what is in here.
   */
  readonly #threads = new Set<EngineThread>();
  readonly #queue: Place[] = [];
  readonly #turns = new OneEachTurn();
  readonly #taken = new Set<Place>();
  #closed = false;

  /** Runs a script. Rejects only if there is no engine; everything else is in the result. */
  async run(request: SandboxRequest): Promise<SandboxResult> {
    // Taken before the run waits for a place, so waiting counts as well: of 6,000 ms, a run that
    // waited 2,000 has 4,000 left.
    const startedAt = performance.now();
    const limits = { ...DEFAULT_LIMITS, ...request.limits };
    const order: Omit<RunOrder, "remainingMs"> = {
      source: request.source,
      paramsText: JSON.stringify(request.params ?? null),
      toolNames: [...request.api.keys()],
      limits,
    };
    // All scripts of this sandbox share one row of turns, so many of them together can't crowd the
    // host either.
    const call: CallHost = (name, input) =>
      this.#turns.run(() => callHost(request.api, name, input, limits));

    const place = await this.#takePlace(request.group);
    // The place must be freed even if no thread can be had; otherwise it would stay taken and the
    // queue would get shorter of room each time.
    try {
      const thread = await this.#takeThread();
      // Stays undefined if the thread fails, which tells `#giveBack` not to use it again.
      let end: EngineEnd | undefined;
      try {
        const remainingMs = limits.wallMs - (performance.now() - startedAt);
        end = await thread.run({ ...order, remainingMs }, call);
      } finally {
        this.#giveBack(thread, end);
      }
      return resultOf(end);
    } finally {
      this.#taken.delete(place);
      this.#fillPlaces();
    }
  }

  async close(): Promise<void> {
    // Set before the threads end. Runs that fail now free their places, and those that move up
    // from the queue must find the sandbox closed.
    this.#closed = true;
    await Promise.all([...this.#threads].map((thread) => thread.end()));
  }

  #takePlace(group: string | undefined): Promise<Place> {
    return new Promise((resolve) => {
      const place: Place = { group, take: () => resolve(place) };
      this.#queue.push(place);
      this.#fillPlaces();
    });
  }

  #fillPlaces(): void {
    const hasRoom = ({ group }: Place) =>
      group === undefined ||
      [...this.#taken].filter((place) => place.group === group).length < THREADS_EACH;
    // The first in the queue whose group has room, not simply the first. If group a has three
    // places and the queue is a, b, then b goes ahead. One place per call is enough, because each
    // call follows one new entry or one freed place.
    const next = this.#taken.size < THREADS ? this.#queue.findIndex(hasRoom) : -1;
    if (next < 0) return;
    const place = this.#queue.splice(next, 1)[0]!;
    this.#taken.add(place);
    place.take();
  }

  async #takeThread(): Promise<EngineThread> {
    const wasm = await wasmModule();
    // Checked after the wait for the module, during which the sandbox may have been closed. From
    // here until the thread is in `#threads` nothing waits, so `close` can't miss a new thread.
    if (this.#closed) throw new Error("the workspace has been closed");
    for (let idle = this.#idle.pop(); idle; idle = this.#idle.pop()) {
      if (!idle.hasEnded) return idle;
      this.#drop(idle);
    }
    const thread = new EngineThread(wasm);
    this.#threads.add(thread);
    return thread;
  }

  #giveBack(thread: EngineThread, end: EngineEnd | undefined): void {
    // After a limit the script may still be running in its thread, so that thread is ended.
    // Ordinary errors of a script don't count against it.
    const isSound = end !== undefined && !end.error?.kind.endsWith("-limit");
    if (isSound && thread.runs < RUNS_PER_THREAD && !this.#closed) {
      this.#idle.push(thread);
      thread.whenIdle(IDLE_MS, () => {
        const at = this.#idle.indexOf(thread);
        if (at >= 0) this.#idle.splice(at, 1);
        this.#drop(thread);
      });
    } else {
      this.#drop(thread);
    }
  }

  #drop(thread: EngineThread): void {
    this.#threads.delete(thread);
    void thread.end();
  }
}

interface Place {
  group: string | undefined;
  take: () => void;
}

type CallHost = (name: string, input: string) => Promise<string>;

/**
 * One worker, which can have only one script at a time: each run puts its own handlers into
 * `#onMessage` and `#onEnd`, so the one before must be over.
 */
class EngineThread {
  runs = 0;
  hasEnded = false;
  readonly #worker: Worker;
  #onMessage: (message: FromEngine) => void = () => {};
  #onEnd: (error: Error) => void = () => {};
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(wasm: WebAssembly.Module) {
    this.#worker = new Worker(THREAD_FILE, { workerData: { wasmModule: wasm } });
    this.#worker.on("message", (message: FromEngine) => this.#onMessage(message));
    this.#worker.on("error", (error) => this.#onEnd(error as Error));
    // Comes after `terminate` as well as after a crash. If an error came first, the run has
    // already been rejected and this changes nothing for it.
    this.#worker.on("exit", () => {
      this.hasEnded = true;
      this.#onEnd(new Error("the workspace has been closed"));
    });
  }

  run(order: RunOrder, callHost: CallHost): Promise<EngineEnd> {
    this.runs++;
    // Without this, the idle timer of the last rest could end the thread in the middle of the
    // script.
    clearTimeout(this.#idleTimer);
    this.#worker.ref();
    const send = (message: ToEngine) => this.#worker.postMessage(message);
    let isOver = false;
    // The thread may be running another script by then.
    const reply = (answer: CallReply) => {
      if (!isOver) send({ type: "reply", ...answer });
    };
    return new Promise<EngineEnd>((resolve, reject) => {
      const { wallMs } = order.limits;
      // With 4,000 ms left, this fires after 5,000. It resolves, so the caller gets a normal
      // result, and the kind makes `#giveBack` end the thread, which is what stops the script. A
      // blocked thread can't report, so the console is empty.
      const stuck = setTimeout(
        () => {
          const message = `wall-clock limit exceeded (${wallMs}ms)`;
          const stats = { wallMs, cpuMs: wallMs, hostCalls: 0 };
          resolve({ error: { kind: "wall-limit", message, permanent: true }, console: [], stats });
        },
        Math.max(0, order.remainingMs) + STUCK_AFTER_MS,
      );
      this.#onEnd = (error) => {
        clearTimeout(stuck);
        reject(error);
      };
      this.#onMessage = (message) => {
        // `isOver` is set first, so tools that are still at work find their answers dropped.
        if (message.type === "end") {
          isOver = true;
          clearTimeout(stuck);
          resolve(message.end);
          return;
        }
        const { call, name, input } = message;
        callHost(name, input).then(
          (text) => reply({ call, text }),
          (error: unknown) => {
            // Only the text and whether it is permanent go to the thread, not the error object.
            const failure = { message: errorText(error), permanent: isPermanent(error) };
            reply({ call, failure });
          },
        );
      };
      send({ type: "run", ...order });
    }).finally(() => {
      this.#onMessage = () => {};
      this.#onEnd = () => {};
    });
  }

  whenIdle(ms: number, end: () => void): void {
    // A waiting thread must not keep the process from ending.
    this.#worker.unref();
    // The timer must not hold up the process either.
    this.#idleTimer = setTimeout(end, ms).unref();
  }

  async end(): Promise<void> {
    clearTimeout(this.#idleTimer);
    await this.#worker.terminate();
  }
}

/** Leaves time for everything else when a script calls tools as fast as it can. */
class OneEachTurn {
  readonly #waiting: (() => void)[] = [];
  /**
   * Stays true during pauses too, so a new call joins the queue and doesn't start out of turn.
   */
  #busy = false;

  run<T>(start: () => Promise<T>): Promise<T> {
    return new Promise((resolve) => {
      // The promise is passed on, not waited for. Only the start of a call takes a turn; after
      // that, calls run side by side.
      this.#waiting.push(() => resolve(start()));
      if (!this.#busy) this.#next();
    });
  }

  #next(): void {
    const start = this.#waiting.shift();
    this.#busy = start !== undefined;
    if (!start) return;
    const startedAt = performance.now();
    start();
    // By now other events have had their chance. The time includes what followed directly on the
    // start, such as writing a quick answer as JSON. After 5 ms the next call starts at once,
    // after 80 ms only 80 ms later.
    setImmediate(() => {
      const tookMs = performance.now() - startedAt;
      if (tookMs < LONG_TURN_MS) this.#next();
      else setTimeout(() => this.#next(), tookMs);
    });
  }
}

async function callHost(
  api: ReadonlyMap<string, HostFunction>,
  name: string,
  inputText: string,
  limits: SandboxLimits,
): Promise<string> {
  const { hostCallTimeoutMs: timeoutMs, memoryBytes } = limits;
  const call = api.get(name);
  if (!call) throw new Error(`unknown tool: ${name}`);
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    const late = () => reject(new Error(`tool ${name} timed out after ${timeoutMs}ms`));
    timer = setTimeout(late, timeoutMs);
  });
  try {
    // A function that loses to the timeout isn't stopped; its answer is just no longer used.
    const value = await Promise.race([call(JSON.parse(inputText)), timeout]);
    const most = memoryBytes / MEMORY_SHARE;
    // Counted first, because writing a huge result as JSON would block the process.
    const text = lettersIn(value, most) > most ? undefined : (JSON.stringify(value) ?? "null");
    // Checked again, because `lettersIn` counts only the texts, while JSON adds keys, numbers,
    // quotes and escapes.
    if (text !== undefined && text.length <= most) return text;
    const megabytes = Math.round(most / 1024 / 1024);
    throw new PluginError(
      `the answer is too large for a script (over ${megabytes} MB); ask for less`,
    );
  } finally {
    clearTimeout(timer);
  }
}

/** Stops counting when there are more than `most`. */
function lettersIn(value: unknown, most: number): number {
  // Only texts count. With `most` at 10, the list "aaaaaa", "bbbbbb", "c" gives 6, then 12, and
  // the last one isn't looked at. Each member gets only what is left of the limit, so nested lists
  // stop early as well.
  if (typeof value === "string") return value.length;
  let letters = 0;
  if (typeof value !== "object" || value === null) return letters;
  for (const member of Object.values(value)) {
    letters += lettersIn(member, most - letters);
    if (letters > most) break;
  }
  return letters;
}

/**
 * An error goes before any value. Without `valueText` the key `value` is left out, while the text
 * "null" gives a real null.
 */
function resultOf({ console, stats, error, valueText }: EngineEnd): SandboxResult {
  if (error) return { ok: false, error, console, stats };
  if (valueText === undefined) return { ok: true, console, stats };
  return { ok: true, value: JSON.parse(valueText) as unknown, console, stats };
}
