// Starts and controls the process in host-process.ts.

import { fork, type ChildProcess } from "node:child_process";
import { mkdirSync, renameSync, rmdirSync } from "node:fs";
import { basename, join } from "node:path";
import type { Duplex } from "node:stream";
import { fileURLToPath } from "node:url";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { DocumentData } from "../../shared/documents.ts";

const CHILD = fileURLToPath(new URL("./host-process.ts", import.meta.url));

/** The child process waits for this channel before each step, while its disk is being copied. */
export const FILM_CHANNEL = 4;

/** These processes end before it pays to optimize their WebAssembly. */
const SHORT_LIVED = ["--liftoff-only"];

/** The simulated keychain is a file in the profile, so it is deleted together with it. */
export const keychainIn = (profile: string, entry: string) =>
  join(profile, `system-keychain-${basename(entry)}`);

export function lockKeychain(profile: string): void {
  const keychain = keychainIn(profile, profile);
  renameSync(keychain, `${keychain}-away`);
  mkdirSync(keychain);
}

export function unlockKeychain(profile: string): void {
  const keychain = keychainIn(profile, profile);
  rmdirSync(keychain);
  renameSync(`${keychain}-away`, keychain);
}

export interface TextEdit {
  title?: string;
  tags?: string[];
  /** These fields are added to the document's data. */
  data?: DocumentData;
  /** Where to insert the word: 0 is the beginning and 1 the end. */
  insert?: { word: string; at: number };
  remove?: string;
}

type CallName =
  | "start"
  | "page"
  | "edit"
  | "killAfter"
  | "film"
  | "fillDisk"
  | "memory"
  | "notifications"
  | "saveTo"
  | "quit";

export interface HostCall {
  id: number;
  name: CallName;
  args: unknown[];
}

export interface HostAnswer {
  id: number;
  value?: unknown;
  error?: string;
}

export interface HostProcessOptions {
  profile: string;
  email: string;
  environment: NodeJS.ProcessEnv;
  clockErrorMs?: number;
  onOutput?: (text: string) => void;
  /**
   * Called before each write, and before and after each request that changes something. The host
   * stands still during the call, so the disk contains exactly what a kill would leave.
   */
  onStep?: () => void;
}

export class HostProcess {
  /** Calls the host like its page. */
  readonly page: AssistantBridge;
  isAlive = true;
  readonly ended: Promise<void>;
  readonly #child: ChildProcess;
  readonly #waiting = new Map<number, { resolve(value: unknown): void; reject(e: Error): void }>();
  #count = 0;

  private constructor(child: ChildProcess) {
    this.#child = child;
    this.page = new Proxy({} as AssistantBridge, {
      get: (_, name) =>
        name === "then" ? undefined : (...args: unknown[]) => this.call("page", name, ...args),
    });
    this.ended = new Promise((resolve) => {
      child.once("exit", () => {
        this.isAlive = false;
        for (const { reject } of this.#waiting.values()) reject(new Error("the host was killed"));
        this.#waiting.clear();
        resolve();
      });
    });
    child.on("message", ({ id, value, error }: HostAnswer) => {
      const call = this.#waiting.get(id);
      this.#waiting.delete(id);
      if (error === undefined) call?.resolve(value);
      else call?.reject(new Error(error));
    });
  }

  static async start(options: HostProcessOptions): Promise<HostProcess> {
    const { profile, email, environment, clockErrorMs = 0, onOutput = () => {}, onStep } = options;
    const child = fork(CHILD, [profile, email], {
      env: { ...process.env, ...environment },
      execArgv: ["--no-warnings", "--expose-gc", ...SHORT_LIVED],
      serialization: "advanced",
      stdio: ["ignore", "pipe", "pipe", "ipc", "pipe"],
    });
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding("utf8").on("data", onOutput);
    }
    await new Promise<void>((resolve, reject) => {
      child.once("message", () => resolve());
      child.once("exit", () => reject(new Error("the host did not start")));
    });
    const host = new HostProcess(child);
    if (onStep) {
      const channel = child.stdio[FILM_CHANNEL] as Duplex;
      channel.on("data", () => {
        onStep();
        channel.write("!");
      });
      channel.on("error", () => {});
      await host.call("film");
    }
    await host.call("start", clockErrorMs);
    return host;
  }

  call<T>(name: CallName, ...args: unknown[]): Promise<T> {
    if (!this.isAlive) return Promise.reject(new Error("the host was killed"));
    return new Promise<T>((resolve, reject) => {
      const id = this.#count++;
      this.#waiting.set(id, { resolve: resolve, reject });
      this.#child.send({ id, name, args } satisfies HostCall, (error) => error && reject(error));
    });
  }

  async quit(): Promise<void> {
    if (!this.isAlive) return;
    await this.call("quit").catch(() => {});
    this.kill();
    await this.ended;
  }

  /** Stops the process until `goOn` is called. */
  pause(): void {
    this.#child.kill("SIGSTOP");
  }

  goOn(): void {
    this.#child.kill("SIGCONT");
  }

  kill(): void {
    this.#child.kill("SIGKILL");
  }
}
