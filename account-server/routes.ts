// What a route is, and how its handler refuses. A handler runs inside one transaction:
// a refusal undoes it, and notices go out once it is committed.

import type { Store } from "./store.ts";

export interface ServerContext {
  store: Store;
  /** Milliseconds since 1970. */
  now: () => number;
  url: () => string;
  accessTtlMs: number;
  deletionDays: number;
  /** Sends a notice after the transaction, but never to the device that has caused it. */
  notify: (from: Caller, notice: Notice, accounts?: string[]) => void;
  disconnect: (device: string) => void;
}

export interface Caller {
  account: string;
  device: string;
}

export interface Call {
  params: Record<string, string>;
  query: URLSearchParams;
  body: Record<string, unknown>;
}

/** Only the token says who the caller is, never a field of the request. */
export interface SignedInCall extends Call, Caller {}

export interface Notice {
  type: string;
  [field: string]: unknown;
}

export type Answer = Record<string, unknown> | void;

export interface Route {
  method: string;
  path: string;
  signedIn: boolean;
  /** Work that cannot be done inside the transaction; its result is handed to `handle`. */
  prepare?: (call: Call) => Promise<unknown>;
  handle: (call: SignedInCall, prepared: unknown) => Answer;
}

export function route<Prepared = undefined>(
  method: string,
  path: string,
  handle: (call: SignedInCall, prepared: Prepared) => Answer,
  prepare?: (call: Call) => Promise<Prepared>,
): Route {
  return { method, path, signedIn: true, prepare, handle: handle as Route["handle"] };
}

/** A route for anyone who can reach the server. */
export function openRoute<Prepared = undefined>(
  method: string,
  path: string,
  handle: (call: Call, prepared: Prepared) => Answer,
  prepare?: (call: Call) => Promise<Prepared>,
): Route {
  return { method, path, signedIn: false, prepare, handle: handle as Route["handle"] };
}

/** The message is shown to the person unchanged, so it is a short sentence. */
export class Refusal extends Error {
  readonly status: number;
  readonly body: Record<string, unknown>;

  constructor(
    status: number,
    message: string,
    type = "refused",
    more: Record<string, unknown> = {},
  ) {
    super(message);
    this.status = status;
    this.body = { error: { message, type }, ...more };
  }
}

/** The same answer for what does not exist and for what belongs to somebody else. */
export function notFound(): Refusal {
  return new Refusal(404, "There is no such thing on this account.", "not_found");
}

export function textOf(body: Record<string, unknown>, name: string): string {
  const value = body[name];
  if (typeof value !== "string" || value === "") {
    throw new Refusal(400, `The request needs the text "${name}".`, "malformed");
  }
  return value;
}

export function optionalText(body: Record<string, unknown>, name: string): string | null {
  return body[name] === undefined || body[name] === null ? null : textOf(body, name);
}

export function textsOf(body: Record<string, unknown>, name: string): string[] {
  const list = listOf(body, name);
  if (list.every((entry) => typeof entry === "string")) return list;
  throw new Refusal(400, `The list "${name}" holds something else.`, "malformed");
}

export function rowsOf<Row>(
  body: Record<string, unknown>,
  name: string,
  fields: Record<keyof Row & string, "string" | "number">,
): Row[] {
  const rows = listOf(body, name);
  const isRow = (row: unknown) =>
    typeof row === "object" &&
    row !== null &&
    Object.entries(fields).every(([field, type]) => {
      const value = (row as Record<string, unknown>)[field];
      return typeof value === type && (type === "string" || Number.isInteger(value));
    });
  if (!rows.every(isRow)) {
    throw new Refusal(400, `The list "${name}" holds something else.`, "malformed");
  }
  return rows as Row[];
}

function listOf(body: Record<string, unknown>, name: string): unknown[] {
  const value = body[name];
  if (Array.isArray(value)) return value;
  throw new Refusal(400, `The request needs the list "${name}".`, "malformed");
}

export function wholeNumber({ query }: Call, name: string): number {
  const value = Number(query.get(name) ?? 0);
  if (!Number.isInteger(value) || value < 0) {
    throw new Refusal(400, `"${name}" must be a whole number.`, "malformed");
  }
  return value;
}

export function isoTime(ms: number): string {
  return new Date(ms).toISOString();
}

export const MINUTE_MS = 60_000;
export const DAY_MS = 24 * 60 * MINUTE_MS;
