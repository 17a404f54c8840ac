// The types for running a script. A run never throws because of the script; success and failure are
// both returned as a value.

export interface SandboxLimits {
  memoryBytes: number;
  /** The time for which the script itself may run. Waiting for tools doesn't count. */
  cpuMs: number;
  /** The total time from start to end, including all waiting. */
  wallMs: number;
  hostCallTimeoutMs: number;
}

/**
 * A text that goes in or out may take at most this part of the memory (one over this number),
 * because the script needs it both as text and as values.
 */
export const MEMORY_SHARE = 4;

export const DEFAULT_LIMITS: SandboxLimits = {
  memoryBytes: 64 * 1024 * 1024,
  cpuMs: 2_000,
  wallMs: 30_000,
  hostCallTimeoutMs: 30_000,
};

/**
 * A function that the script can call. If it throws an error with `permanent`, trying again won't
 * help.
 */
export type HostFunction = (input: unknown) => Promise<unknown>;

export interface SandboxRequest {
  /** Scripts of the same group never take all places. */
  group?: string;
  /** The script, which is the body of an async function. */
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
  /** If true, trying again won't help. */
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

/** The messages between the host and an engine's thread. They contain only text. */
export interface RunOrder {
  source: string;
  paramsText: string;
  toolNames: string[];
  limits: SandboxLimits;
  /** How much time the run has left. */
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
  /** The result as JSON; absent if the script returned nothing. */
  valueText?: string;
  error?: SandboxError;
}
