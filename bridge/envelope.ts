// When a request fails, only the message crosses the bridge. If the page has to tell outcomes
// apart, the request answers with a value instead.

import { failureText } from "../shared/failure-text.ts";

export type IpcEnvelope<Value = unknown> =
  { ok: true; value?: Value } | { ok: false; error: string };

/** Never throws. */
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
