// A model server on a local port that answers from a script, either streamed or at once. It is as
// strict as real ones about the order of messages, and can fail in all the ways they do.
// npx node tests/stand-ins/model-server.ts --port 8123 --replies replies.json
// The file contains a list of replies. Without it, the server repeats each message.

import { readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import type { ChatRequest, ProviderMessage } from "../../main/agent/types.ts";

export interface ScriptedReply {
  /** The reply is only used for requests whose last message contains this text. */
  when?: string;
  /** The reply is used for every request that matches; otherwise only once. */
  repeat?: boolean;

  text?: string;
  reasoning?: string;
  calls?: { name: string; arguments?: unknown; id?: string }[];
  finishReason?: string;
  usage?: { prompt_tokens: number; completion_tokens: number; cached_tokens?: number };

  /** Refuses the request with this status. */
  status?: number;
  /** For a refusal, after how many seconds to try again. */
  retryAfter?: number;
  /**
   * What happens after the first half of the text: nothing more comes, the connection ends, or an
   * error is sent.
   */
  fault?: "stall" | "cut-off" | "error-chunk";
  /** Waits this long before it answers. */
  delayMs?: number;
  /** The pause between the parts of a text, so that it can be watched. */
  pieceDelayMs?: number;
  lineEnd?: "\n" | "\r\n" | "\r";
  /** Sends this many bytes at a time, even if that splits characters or lines. */
  writeBytes?: number;
}

export interface ModelServerOptions {
  port?: number;
  key?: string;
  replies?: ScriptedReply[];
  /** The models that GET /v1/models returns. */
  models?: Record<string, unknown>[];
  /** Refuses every request that contains a picture. */
  blind?: boolean;
  /** The answer to a request for a summary. It doesn't use up a reply. */
  summary?: Record<string, unknown>;
  /** Creates each reply instead of the script. */
  play?: (request: ChatRequest) => Promise<ScriptedReply>;
  /** Answers for the web search, by path and body. When absent, these requests fail with 501. */
  web?: (path: string, body: Record<string, unknown>) => unknown;
}

export interface ModelServer {
  url: string;
  /** Requests without this key are refused. */
  key: string | undefined;
  /** While this is set, no request is answered. */
  silent: boolean;
  /** All requests so far, including those that were refused. */
  requests: (ChatRequest & { stream?: boolean })[];
  /** The authorization header of every request so far. */
  tokens: (string | undefined)[];
  /** Adds replies to the script. */
  reply(...replies: ScriptedReply[]): void;
  close(): Promise<void>;
}

const DEFAULT_MODELS = [
  {
    id: "stand-in",
    owned_by: "tests",
    kind: "chat",
    context_window: 128_000,
    max_output_tokens: 8_000,
    cache_ttl_seconds: 300,
    pricing: { input_per_mtok: 1, output_per_mtok: 4, cache_hit_input_scale: 0.1 },
  },
];

export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const { port = 0, models = DEFAULT_MODELS, summary = { state: "summarised" }, web } = options;
  const script = [...(options.replies ?? [])];
  const requests: ModelServer["requests"] = [];
  const tokens: ModelServer["tokens"] = [];

  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    tokens.push(request.headers.authorization);
    if (running.silent) return;
    if (running.key && request.headers.authorization !== `Bearer ${running.key}`) {
      return sendJson(response, 401, { error: { message: "Incorrect API key provided." } });
    }
    const body = await readJsonBody(request);
    if (request.url === "/v1/models") return sendJson(response, 200, { data: models });
    if (request.url?.startsWith("/v1/web/")) {
      return web
        ? sendJson(response, 200, web(request.url, body))
        : sendJson(response, 501, { error: { message: "no web search here" } });
    }
    if (request.url !== "/v1/chat/completions") {
      return sendJson(response, 404, { error: { message: "no such route" } });
    }

    const chat = body as unknown as ModelServer["requests"][number];
    requests.push(chat);
    const problem = orderProblem(chat.messages);
    if (problem) return sendJson(response, 400, { error: { message: problem } });
    if (options.blind && JSON.stringify(chat.messages).includes('"image_url"')) {
      return sendJson(response, 400, { error: { message: "image input is not supported" } });
    }
    // Only requests for summaries have neither tools nor a conversation id.
    const reply =
      chat.tools === undefined && chat.conversation_id === undefined
        ? { text: JSON.stringify(summary) }
        : options.play
          ? await options.play(chat)
          : takeReply(script, chat.messages);
    if (reply.delayMs) await wait(reply.delayMs);
    if (reply.status) {
      if (reply.retryAfter) response.setHeader("retry-after", reply.retryAfter);
      return sendJson(response, reply.status, { error: { message: "scripted refusal" } });
    }
    if (chat.stream) return stream(response, chat, reply);
    sendJson(response, 200, completionOf(chat, reply));
  };

  const server = createServer((request, response) => {
    serve(request, response).catch((error: unknown) => {
      console.error("[model-server]", error);
      response.destroy();
    });
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(port, "127.0.0.1", resolve);
  });
  const running: ModelServer = {
    key: options.key,
    silent: false,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    tokens,
    reply: (...replies) => void script.push(...replies),
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  return running;
}

function takeReply(script: ScriptedReply[], messages: ProviderMessage[]): ScriptedReply {
  const last = textOf(messages.at(-1));
  const at = script.findIndex((reply) => reply.when === undefined || last.includes(reply.when));
  const reply = script[at];
  if (!reply) return { text: `You said: ${last.split("\n")[0]}` };
  if (!reply.repeat) script.splice(at, 1);
  return reply;
}

function textOf(message: ProviderMessage | undefined): string {
  const content = message?.content ?? "";
  if (typeof content === "string") return content;
  return content.map((part) => (part.type === "text" ? part.text : "")).join("\n");
}

/**
 * What is wrong with the order of the messages. Every call must be complete and answered directly
 * after its reply, and there must be no other results.
 */
function orderProblem(messages: ProviderMessage[]): string | undefined {
  let open = new Set<string>();
  for (const [place, message] of messages.entries()) {
    if (message.role === "user" && messages[place - 1]?.role === "user") {
      return `messages[${place}]: roles must alternate`;
    }
    if (message.role === "user" && messages[place - 1]?.role === "tool") {
      return `messages[${place}]: unexpected role user after role tool`;
    }
    if (message.role === "system" && place > 0) {
      return `messages[${place}]: the system message must be at the beginning`;
    }
    if (message.role === "assistant" && !message.content && !message.tool_calls?.length) {
      return `messages[${place}]: an assistant message needs content or tool calls`;
    }
    if (message.role === "tool") {
      if (!open.delete(message.tool_call_id ?? "")) {
        return `messages[${place}]: a tool message must answer a call of the reply before it`;
      }
      continue;
    }
    if (open.size > 0) {
      return `messages[${place}]: tool calls without a result: ${[...open].join(", ")}`;
    }
    for (const { function: called } of message.tool_calls ?? []) {
      if (!/^[\w-]{1,64}$/.test(called.name)) return `messages[${place}]: bad function name`;
      try {
        JSON.parse(called.arguments);
      } catch {
        return `messages[${place}]: arguments are no JSON`;
      }
    }
    open = new Set(message.tool_calls?.map((call) => call.id));
  }
  return open.size > 0 ? `tool calls without a result: ${[...open].join(", ")}` : undefined;
}

function usageOf({ usage }: ScriptedReply) {
  const { prompt_tokens = 0, completion_tokens = 0, cached_tokens = 0 } = usage ?? {};
  return {
    prompt_tokens,
    completion_tokens,
    total_tokens: prompt_tokens + completion_tokens,
    prompt_tokens_details: { cached_tokens },
  };
}

let callCount = 0;

function callsOf({ calls = [] }: ScriptedReply) {
  return calls.map((call) => ({
    id: call.id ?? `tool_${++callCount}`,
    type: "function" as const,
    function: {
      name: call.name,
      // A text is sent unchanged, so a script can also send invalid arguments.
      arguments:
        typeof call.arguments === "string" ? call.arguments : JSON.stringify(call.arguments ?? {}),
    },
  }));
}

function completionOf(request: ChatRequest, reply: ScriptedReply) {
  const calls = callsOf(reply);
  return {
    id: "completion",
    object: "chat.completion",
    created: Math.floor(Date.now() / 1000),
    model: request.model,
    choices: [
      {
        index: 0,
        message: {
          role: "assistant",
          content: reply.text ?? null,
          ...(calls.length > 0 && { tool_calls: calls }),
        },
        finish_reason: reply.finishReason ?? (calls.length > 0 ? "tool_calls" : "stop"),
      },
    ],
    usage: usageOf(reply),
  };
}

const wordsOf = (text: string): string[] => text.match(/\s*\S+\s*/g) ?? [];

async function stream(
  response: ServerResponse,
  request: ChatRequest,
  reply: ScriptedReply,
): Promise<void> {
  const { text = "", reasoning, fault, lineEnd = "\n", pieceDelayMs = 0 } = reply;
  response.writeHead(200, { "content-type": "text/event-stream" });
  response.flushHeaders();

  let waiting = "";
  const flush = async () => {
    const bytes = Buffer.from(waiting);
    waiting = "";
    const size = reply.writeBytes ?? bytes.length;
    for (let at = 0; at < bytes.length; at += size) {
      response.write(bytes.subarray(at, at + size));
      if (size < bytes.length) await wait(1);
    }
  };
  const event = (data: unknown) => {
    waiting += `data: ${typeof data === "string" ? data : JSON.stringify(data)}${lineEnd}${lineEnd}`;
  };
  const chunk = (delta: object, finish_reason: string | null = null, further: object = {}) =>
    event({
      id: "chunk",
      model: request.model,
      choices: [{ index: 0, delta, finish_reason }],
      ...further,
    });

  waiting += `: hello${lineEnd}${lineEnd}`;
  for (const thought of wordsOf(reasoning ?? "")) {
    chunk({ reasoning_content: thought });
    if (pieceDelayMs > 0) {
      await flush();
      await wait(pieceDelayMs);
    }
  }
  const words = wordsOf(text);
  const sent = fault ? words.slice(0, Math.ceil(words.length / 2)) : words;
  for (const word of sent) {
    chunk({ content: word });
    if (pieceDelayMs > 0) {
      await flush();
      await wait(pieceDelayMs);
    }
  }
  if (fault) {
    if (fault === "error-chunk") event({ error: { message: "scripted failure" } });
    await flush();
    if (fault !== "stall") response.end();
    return;
  }

  const calls = callsOf(reply);
  for (const [index, call] of calls.entries()) {
    // Sent in two parts, as real servers do.
    const { name, arguments: whole } = call.function;
    const half = Math.floor(whole.length / 2);
    const head = { ...call, function: { name, arguments: whole.slice(0, half) } };
    chunk({ tool_calls: [{ index, ...head }] });
    chunk({ tool_calls: [{ index, function: { arguments: whole.slice(half) } }] });
  }
  const reason = reply.finishReason ?? (calls.length > 0 ? "tool_calls" : "stop");
  chunk({}, reason, { usage: usageOf(reply) });
  event("[DONE]");
  await flush();
  response.end();
}

async function readJsonBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const pieces: Buffer[] = [];
  for await (const piece of request) pieces.push(piece as Buffer);
  const text = Buffer.concat(pieces).toString("utf8");
  return text ? (JSON.parse(text) as Record<string, unknown>) : {};
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
}

if (import.meta.main) {
  const argument = (name: string) => {
    const at = process.argv.indexOf(`--${name}`);
    return at === -1 ? undefined : process.argv[at + 1];
  };
  const file = argument("replies");
  const server = await startModelServer({
    port: Number(argument("port") ?? 0),
    replies: file ? (JSON.parse(readFileSync(file, "utf8")) as ScriptedReply[]) : [],
  });
  console.log(`model server at ${server.url}`);
}
