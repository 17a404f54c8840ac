// Of a failure only its message crosses the bridge. Whatever the page has to branch
// on, an operation answers as a value.

import { failureText } from "../shared/failure-text.ts";

export type IpcEnvelope<Value = unknown> =
  { ok: true; value?: Value } | { ok: false; error: string };

/** Runs an operation and answers how it ended; never fails itself. */
export async function envelope<Value>(
  operation: () => Value | Promise<Value>,
): Promise<IpcEnvelope<Value>> {
  try {
    return { ok: true, value: await operation() };
  } catch (error) {
    return { ok: false, error: failureText(error) };
  }
}

export function openEnvelope<Value>(reply: IpcEnvelope<Value>): Value {
  if (!reply.ok) throw new Error(reply.error);
  return reply.value as Value;
}
