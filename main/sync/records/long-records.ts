// Encrypts and decrypts long records in a thread. A picture makes a record of many megabytes, which
// would block everything else.

import { extname } from "node:path";
import { nextTurn } from "../../lib/async.ts";
import { IdleThread } from "../../lib/idle-thread.ts";
import { SyncNetworkError } from "../client/net.ts";
import { recordWork, type Parcel, type RecordWork } from "./record-work.ts";

/** With fewer bytes, sending them to the thread would take longer than the work. */
export const LONG_RECORD_BYTES = 500_000;

const TURN_BYTES = 1_000_000;

export interface RecordTask {
  name: keyof RecordWork;
  args: unknown[];
}

export type RecordAnswer = { value: unknown } | { error: string };

const thread = new IdleThread<RecordTask, RecordAnswer>({
  file: new URL(`./record-thread${extname(import.meta.url)}`, import.meta.url),
  idleMs: 30_000,
  closed: "",
});

/** Works in the thread, or here if there are few bytes. */
export async function onRecords<Name extends keyof RecordWork>(
  bytes: number,
  name: Name,
  ...args: Parameters<RecordWork[Name]>
): Promise<Awaited<ReturnType<RecordWork[Name]>>> {
  type Value = Awaited<ReturnType<RecordWork[Name]>>;
  if (bytes < LONG_RECORD_BYTES) {
    return (recordWork[name] as (...args: unknown[]) => Value)(...args);
  }
  const answer = await thread.run({ name, args });
  if ("error" in answer) throw new Error(answer.error);
  return answer.value as Value;
}

export async function sendRecords(records: Uint8Array[], parcel: Parcel): Promise<Response> {
  const reply = await onRecords(bytesOf(records), "send", records, parcel);
  if ("failure" in reply) throw new SyncNetworkError(...reply.failure);
  return new Response(reply.text || null, reply);
}

/** Reads an answer in small steps, in a form that the thread can use without copying it. */
export async function gathered({ body }: Response): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  for await (const piece of (body ?? []) as AsyncIterable<Uint8Array>) pieces.push(piece);
  if (pieces.length === 1) return pieces[0]!;
  const whole = new Uint8Array(new SharedArrayBuffer(bytesOf(pieces)));
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
    if (at % TURN_BYTES < piece.length) await nextTurn();
  }
  return whole;
}

export const bytesOf = (records: Uint8Array[]): number =>
  records.reduce((sum, { length }) => sum + length, 0);
