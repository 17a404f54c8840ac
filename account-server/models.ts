// Gives signed-in devices a language model. Their requests are passed on to one OpenAI-compatible
// server, which gets this server's key and never the device's token.

import type { ServerResponse } from "node:http";
import { errorText } from "../main/lib/errors.ts";
import { Refusal } from "./routes.ts";

export interface ModelOptions {
  modelUrl?: string;
  modelKey?: string;
  /** The model that "auto" stands for. */
  model?: string;
  modelContext?: number;
}

const LIST_TIMEOUT_MS = 10_000;

export async function listModels(options: ModelOptions): Promise<Record<string, unknown>> {
  const route = {
    id: "auto",
    owned_by: "route",
    kind: "chat",
    context_window: options.modelContext ?? null,
  };
  // "auto" is offered only when `completeChat` could resolve it, which takes both a URL and a
  // model.
  const routes = options.modelUrl && options.model ? [route] : [];
  return { data: [...routes, ...(await upstreamModels(options))] };
}

/**
 * Any failure gives an empty list, so listing models never fails because of the other server.
 */
async function upstreamModels(options: ModelOptions): Promise<unknown[]> {
  if (!options.modelUrl) return [];
  try {
    const answer = await fetch(`${baseOf(options)}/v1/models`, {
      headers: keyHeader(options),
      signal: AbortSignal.timeout(LIST_TIMEOUT_MS),
    });
    const { data } = (await answer.json()) as { data?: unknown };
    return answer.ok && Array.isArray(data) ? (data as unknown[]) : [];
  } catch {
    // The model "auto" stays in the list. Whoever asks it is told what is wrong.
    return [];
  }
}

/**
 * `conversation_id` is taken out and not passed on; all other fields go through as they came.
 * Refusals are possible only until the headers are written. After that, errors have to travel in
 * the body.
 */
export async function completeChat(
  options: ModelOptions,
  { conversation_id: _, ...request }: Record<string, unknown>,
  response: ServerResponse,
): Promise<void> {
  // A missing or empty model counts as "auto". Any other name is passed on unchanged.
  const model = request.model === "auto" || !request.model ? options.model : request.model;
  if (!options.modelUrl || !model) {
    throw new Refusal(
      424,
      "No language model is connected to this account server. Set ACCOUNT_SERVER_MODEL_URL and ACCOUNT_SERVER_MODEL, then restart it.",
      "no_model",
    );
  }
  // Without this, a streamed answer doesn't say how many tokens it has cost.
  const usage = request.stream === true ? { stream_options: { include_usage: true } } : {};
  // When the client leaves, the request to the model server is aborted too, so it needn't finish
  // an answer that nobody reads.
  const hangUp = new AbortController();
  response.on("close", () => hangUp.abort());

  let answer: Response;
  try {
    answer = await fetch(`${baseOf(options)}/v1/chat/completions`, {
      method: "POST",
      headers: { "content-type": "application/json", ...keyHeader(options) },
      body: JSON.stringify({ ...request, ...usage, model }),
      signal: hangUp.signal,
    });
  } catch (error) {
    // The abort came from the client's leaving, so there is nobody left to tell.
    if (hangUp.signal.aborted) return;
    const message = `The language model server cannot be reached: ${errorText(error)}`;
    throw new Refusal(502, message, "upstream");
  }
  // Checked before the status is passed on: a plain 401 would look to the device as if its own
  // token had been refused. Other error statuses go through with their body.
  if (answer.status === 401 || answer.status === 403) {
    const message = "The language model server refused this account server's key.";
    throw new Refusal(424, message, "upstream_key");
  }

  response.writeHead(answer.status, {
    "content-type": answer.headers.get("content-type") ?? "application/json",
    "cache-control": "no-store",
  });
  try {
    await forwardAnswer(answer, response);
  } catch (error) {
    if (hangUp.signal.aborted) return;
    const message = `The language model server broke off: ${errorText(error)}`;
    // The status has already been sent, so the error goes out as an event. The line feeds before
    // it end an event that broke off halfway.
    response.write(`\n\ndata: ${JSON.stringify({ error: { message } })}\n\n`);
  }
  response.end();
}

/** Clients end an event at two line feeds, so carriage returns before them are dropped. */
async function forwardAnswer(answer: Response, response: ServerResponse): Promise<void> {
  // A "\r\n" may be split between two pieces. A final "\r" is held back until the next one: "a\r"
  // and "\nb" are written as "a" and "\nb".
  let heldReturn = false;
  for await (const piece of answer.body ?? []) {
    // Latin-1 maps each byte to one character and back, so a UTF-8 character cut between pieces
    // stays whole. Decoding as UTF-8 here would damage it.
    let text = Buffer.from(piece as Uint8Array).toString("latin1");
    if (heldReturn) text = `\r${text}`;
    heldReturn = text.endsWith("\r");
    if (heldReturn) text = text.slice(0, -1);
    const goesOn = response.write(Buffer.from(text.replaceAll("\r\n", "\n"), "latin1"));
    // Waits until a slow client has caught up. "close" must end the wait as well, since "drain" no
    // longer comes once the client has gone.
    if (!goesOn)
      await new Promise((resolve) => response.once("drain", resolve).once("close", resolve));
  }
  // No line feed followed the last one, so it belongs to the content.
  if (heldReturn) response.write("\r");
}

function baseOf({ modelUrl }: ModelOptions): string {
  return modelUrl!.replace(/\/+$/, "").replace(/\/v1$/, "");
}

function keyHeader({ modelKey }: ModelOptions): Record<string, string> {
  return modelKey ? { authorization: `Bearer ${modelKey}` } : {};
}
