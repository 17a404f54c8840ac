// What a script run takes and gives. A run never throws for anything the script did:
// its end, good or bad, is a value.

export interface SandboxLimits {
  memoryBytes: number;
  /** Time spent running the script itself; waiting for tools costs none of it. */
  cpuMs: number;
  /** From the call to the end, with all waiting. */
  wallMs: number;
  hostCallTimeoutMs: number;
}

/** The largest text that may go in or out: a script holds it as text and as values. */
export const MEMORY_SHARE = 4;

export const DEFAULT_LIMITS: SandboxLimits = {
  memoryBytes: 64 * 1024 * 1024,
  cpuMs: 2_000,
  wallMs: 30_000,
  hostCallTimeoutMs: 30_000,
};

/** One capability. A thrown error may say by `permanent` that trying again is no use. */
export type HostFunction = (input: unknown) => Promise<unknown>;

export interface SandboxRequest {
  /** Those of one group never take all places. */
  group?: string;
  /** The body of an async function. */
  source: string;
  params?: unknown;
  api: ReadonlyMap<string, HostFunction>;
  limits?: Partial<SandboxLimits>;
}

export type SandboxErrorKind =
  "compile" | "runtime" | "host-call" | "cpu-limit" | "wall-limit" | "memory-limit";

export interface SandboxError {
  kind: SandboxErrorKind;
  message: string;
  /** Whether trying again cannot help. */
  permanent: boolean;
  stack?: string;
}

export interface ConsoleLine {
  level: "log" | "warn" | "error";
  text: string;
}

export interface RunStats {
  wallMs: number;
  cpuMs: number;
  hostCalls: number;
}

export type SandboxResult = { console: ConsoleLine[]; stats: RunStats } & (
  { ok: true; value?: unknown } | { ok: false; error: SandboxError }
);

/** What the host tells the thread of an engine, and hears from it. Only text crosses. */
export interface RunOrder {
  source: string;
  paramsText: string;
  toolNames: string[];
  limits: SandboxLimits;
  /** What is left of the run's time. */
  remainingMs: number;
}

export interface CallReply {
  call: number;
  text?: string;
  failure?: { message: string; permanent: boolean };
}

export type FromEngine =
  { type: "call"; call: number; name: string; input: string } | { type: "end"; end: EngineEnd };

export type ToEngine = ({ type: "run" } & RunOrder) | ({ type: "reply" } & CallReply);

export interface EngineEnd {
  console: ConsoleLine[];
  stats: RunStats;
  /** JSON; absent when the script returned nothing. */
  valueText?: string;
  error?: SandboxError;
}
