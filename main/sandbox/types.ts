// The types for running a script.

export interface SandboxLimits {
  memoryBytes: number;
  /** The time for the script itself. Waiting for tools doesn't count. */
  cpuMs: number;
  /** The time from start to end. */
  wallMs: number;
  hostCallTimeoutMs: number;
}

/** The limit for a text in or out is the memory divided by this, as its values need room too. */
export const MEMORY_SHARE = 4;

export const DEFAULT_LIMITS: SandboxLimits = {
  memoryBytes: 64 * 1024 * 1024,
  cpuMs: 2_000,
  wallMs: 30_000,
  hostCallTimeoutMs: 30_000,
};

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
  /** Whether trying again is useless. */
  permanent: boolean;
  stack?: string;
}

export interface ConsoleLine {
  level: "log" | "warn" | "error";
  text: string;
}

interface RunStats {
  wallMs: number;
  cpuMs: number;
  hostCalls: number;
}

export type SandboxResult = { console: ConsoleLine[]; stats: RunStats } & (
  { ok: true; value?: unknown } | { ok: false; error: SandboxError }
);

export interface RunOrder {
  source: string;
  paramsText: string;
  toolNames: string[];
  limits: SandboxLimits;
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
