// Talks to a model server over the chat-completions protocol. Answers are streamed: the server may
// not be silent for long, but the answer may take any time. A broken stream is tried again.

import type { ModelInfo, ModelPricing, RetryOptions, ToolCall } from "../../shared/agent.ts";
import { isRecord, parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { AttemptGuard, CancelledError } from "./attempt-guard.ts";
import { bearer, sendAuthorized, type TokenSource } from "./account-auth.ts";
import { sseData } from "./event-stream.ts";
import { ThoughtSplitter } from "./thought-splitter.ts";
import { PermanentError } from "../lib/errors.ts";
import { LONGEST_ASKED_PAUSE_MS, withRetry, type RetryNotice } from "../lib/retry.ts";
import type { ChatCompletion, ChatRequest, ChatUsage, ModelClient } from "./types.ts";

const DEFAULT_IDLE_TIMEOUT_MS = 120_000;
/** After 300 seconds the request itself fails, and would be sent again from the beginning. */
const FIRST_TIMEOUT_MS = 290_000;
const MODEL_LIST_TIMEOUT_MS = 15_000;
const ERROR_BODY_LENGTH = 16_000;
const SHOWN_BODY_LENGTH = 300;
/** More than any model writes in one answer, including its thoughts. */
const MAX_ANSWER_LENGTH = 500_000;
/** How long a server that reads or thinks may keep the connection open with empty pieces. */
const LONGEST_EMPTY_MS = 3_600_000;
const MAX_LINKED_ERRORS = 8;

/** `first`: a new attempt begins, and what an earlier one wrote no longer counts. */
export type OnPiece = (text: string, first: boolean) => void;

export interface StreamingModelClientOptions {
  baseUrl: string;
  apiKey?: string;
  retry?: RetryOptions;
  onRetry?: (notice: RetryNotice) => void;
  fetchImpl?: typeof fetch;
  /** Used instead of `apiKey`. Its token must be meant for this server. */
  auth?: TokenSource;
  onDelta?: OnPiece;
  onReasoning?: OnPiece;
  /** Stops the current call and all later ones. */
  signal?: AbortSignal;
  idleTimeoutMs?: number;
  firstTimeoutMs?: number;
  /** A clock that only runs forward. The user may change the computer's own. */
  elapsedMs?: () => number;
}

export class StreamingModelClient implements ModelClient {
  readonly #options: StreamingModelClientOptions;

  constructor(options: StreamingModelClientOptions) {
    this.#options = options;
  }

  complete(request: ChatRequest): Promise<ChatCompletion> {
    const { retry, onRetry, signal, onDelta, onReasoning } = this.#options;
    // If an attempt brings nothing, the text of the one before stays on the screen.
    let textSoFar = "";
    const attempt = async () => {
      const answer = new StreamedAnswer(onDelta, onReasoning);
      try {
        return await this.#attempt(request, answer);
      } catch (error) {
        textSoFar = answer.text ?? textSoFar;
        throw brokenOff(error, textSoFar);
      }
    };
    return withRetry(attempt, retry, onRetry, { signal });
  }

  silent(): StreamingModelClient {
    const { onDelta: _text, onReasoning: _thoughts, ...options } = this.#options;
    return new StreamingModelClient(options);
  }

  /** Runs ask for the list too, so stopping a run also ends the wait for a silent server. */
  async listModels(): Promise<ModelInfo[]> {
    const guard = new AttemptGuard(DEFAULT_IDLE_TIMEOUT_MS, this.#options.signal);
    return guard.race(this.#listModels()).finally(() => guard.end());
  }

  async #listModels(): Promise<ModelInfo[]> {
    const { auth, apiKey } = this.#options;
    const list = async () => this.#listModelsWith(auth ? await auth.token() : apiKey);
    try {
      return await list();
    } catch (error) {
      // One more try helps when the server had just closed a connection that was used again.
      const isWorthwhile =
        isUnreached(error) || (auth && isUnauthorized(error) && (await auth.refresh()));
      if (!isWorthwhile) throw error;
      return list();
    }
  }

  async #listModelsWith(token: string | null | undefined): Promise<ModelInfo[]> {
    const { baseUrl, fetchImpl = fetch } = this.#options;
    let response: Response;
    try {
      response = await fetchImpl(`${withoutSlash(baseUrl)}/v1/models`, {
        headers: bearer(token),
        signal: AbortSignal.timeout(MODEL_LIST_TIMEOUT_MS),
        redirect: "manual",
      });
    } catch (error) {
      throw new Error(unreachable(baseUrl, error), { cause: error });
    }
    if (isRedirect(response.status)) throw new Error(redirected(response.status));
    if (!response.ok) {
      const message = `GET /v1/models returned ${response.status}`;
      throw new ServerRefusal(message, response.status);
    }
    const answer: unknown = await response.json().catch(() => {
      // The other error would quote the answer, in which the server could write anything.
      throw new SyntaxError("The answer is not a list of models.");
    });
    const { data } = recordOf(answer);
    return Array.isArray(data) ? data.flatMap((entry) => modelOf(recordOf(entry))) : [];
  }

  async #attempt(request: ChatRequest, answer: StreamedAnswer): Promise<ChatCompletion> {
    const { signal, idleTimeoutMs = DEFAULT_IDLE_TIMEOUT_MS } = this.#options;
    const { firstTimeoutMs = FIRST_TIMEOUT_MS } = this.#options;
    const { elapsedMs = () => performance.now() } = this.#options;
    if (signal?.aborted) throw new CancelledError();

    const guard = new AttemptGuard(idleTimeoutMs, signal, firstTimeoutMs);
    try {
      const response = await guard.race(this.#send(request, guard.signal));
      if (!response.ok || !response.body || isWebPage(response)) {
        const body = response.body ? await guard.race(beginningOf(response)) : "no response body";
        throw refusal(response, body);
      }

      let grown = { length: 0, atMs: elapsedMs() };
      const read = async <T>(work: Promise<T>) => {
        const piece = await guard.race(work);
        guard.heard();
        if (answer.length > grown.length) grown = { length: answer.length, atMs: elapsedMs() };
        if (elapsedMs() - grown.atMs > LONGEST_EMPTY_MS) {
          throw new PermanentError("The model server has written nothing for an hour.");
        }
        return piece;
      };
      for await (const data of sseData(response.body, read)) {
        if (data === "[DONE]") return answer.completion();
        answer.add(data);
        if (answer.isFull) return answer.completion();
      }
      // Without an end mark, an answer is complete only if the model said why it stopped.
      if (!answer.finished) throw new Error("model server stream failed: the answer was cut off");
      return answer.completion();
    } finally {
      guard.end();
    }
  }

  #send(request: ChatRequest, signal: AbortSignal): Promise<Response> {
    const { baseUrl, apiKey, auth, fetchImpl = fetch } = this.#options;
    const key = auth ? {} : bearer(apiKey);
    return sendAuthorized(auth, (authorization) =>
      fetchImpl(`${withoutSlash(baseUrl)}/v1/chat/completions`, {
        method: "POST",
        headers: { "content-type": "application/json", ...key, ...authorization },
        body: JSON.stringify({ ...request, stream: true }),
        signal,
        redirect: "manual",
      }),
    );
  }
}

interface CallFragment {
  index?: number;
  id?: string;
  /** `name` and `arguments` should be texts, but servers send other things too. */
  function?: { name?: unknown; arguments?: unknown } | null;
}

interface StreamChunk {
  usage?: ChatUsage | null;
  error?: unknown;
  choices?: {
    finish_reason?: string | null;
    delta?: Delta | null;
    /** Used instead of `delta` when the server answers in one piece. */
    message?: Delta | null;
  }[];
}

interface Delta {
  /** Normally a text, but some servers send a list of parts. */
  content?: unknown;
  reasoning_content?: string | null;
  reasoning?: string | null;
  tool_calls?: CallFragment[] | null;
}

class StreamedAnswer {
  readonly #onDelta: OnPiece | undefined;
  readonly #onReasoning: OnPiece | undefined;
  readonly #calls: { index: number; call: ToolCall }[] = [];
  readonly #thoughts = new ThoughtSplitter();
  #usage: ChatUsage = { prompt_tokens: 0, completion_tokens: 0 };
  /** The length of text, thoughts and calls together. */
  #length = 0;
  /** The same with the empty lines between thoughts and text. */
  #contentLength = 0;
  #pieces = 0;
  #text: string | null = null;
  #reasoned = false;
  #finishReason: string | undefined;

  constructor(onDelta?: OnPiece, onReasoning?: OnPiece) {
    this.#onDelta = onDelta;
    this.#onReasoning = onReasoning;
  }

  get finished(): boolean {
    return this.#finishReason !== undefined;
  }

  get text(): string | null {
    return this.#text;
  }

  get length(): number {
    return this.#length;
  }

  /** A server that never ends would fill the memory, even with empty pieces. */
  get isFull(): boolean {
    return Math.max(this.#length, this.#contentLength, this.#pieces) >= MAX_ANSWER_LENGTH;
  }

  add(data: string): void {
    this.#pieces++;
    const chunk = recordOf(parseJson(data)) as StreamChunk;
    if (chunk.error !== undefined && chunk.error !== null) {
      throw new Error(sentenceIn(chunk.error) ?? "The model server broke off its answer.");
    }
    this.#usage = chunk.usage ?? this.#usage;

    const [choice] = chunk.choices ?? [];
    this.#finishReason = choice?.finish_reason || this.#finishReason;
    const delta = choice?.delta ?? choice?.message;
    if (!delta) return;

    const content = contentOf(delta.content);
    this.#contentLength += content.length;
    const { thought, text } = this.#thoughts.push(content);
    this.#addThought(delta.reasoning_content ?? delta.reasoning);
    this.#addThought(thought);
    this.#addText(text);
    delta.tool_calls?.forEach((fragment, place) => this.#addCall(fragment, place));
  }

  #addThought(thought: unknown): void {
    if (typeof thought !== "string" || !thought) return;
    this.#length += thought.length;
    this.#onReasoning?.(thought, !this.#reasoned);
    this.#reasoned = true;
  }

  #addText(text: string): void {
    const lettersLeft = Math.max(MAX_ANSWER_LENGTH - this.#length, 0);
    const piece = excerpt(text, lettersLeft, lettersLeft, "");
    if (!piece) return;
    this.#length += text.length;
    this.#onDelta?.(piece, this.#text === null);
    this.#text = (this.#text ?? "") + piece;
  }

  completion(): ChatCompletion {
    const calls = this.#calls.toSorted((a, b) => a.index - b.index).map(({ call }) => call);
    if (calls.length === 0 && !this.isFull) this.#addText(this.#thoughts.end());
    const reason = this.isFull ? "length" : (this.#finishReason ?? "stop");
    return {
      choices: [
        {
          message: { content: this.#text, ...(calls.length > 0 && { tool_calls: calls }) },
          finish_reason: calls.length > 0 && reason === "stop" ? "tool_calls" : reason,
        },
      ],
      usage: this.#usage,
    };
  }

  #addCall(fragment: CallFragment, place: number): void {
    const index = fragment.index ?? place;
    const name = textOf(fragment.function?.name);
    const text = textOf(fragment.function?.arguments);
    const id = textOf(fragment.id);
    this.#length += name.length + text.length;
    const known = this.#calls.findLast((earlier) => earlier.index === index)?.call;
    if (known && !(name && isAnotherCall(known, id, text))) {
      known.function.arguments += text;
      return;
    }
    this.#calls.push({
      index,
      call: {
        id: id || `call_${index}`,
        type: "function",
        function: { name, arguments: text },
      },
    });
  }
}

// Some servers send several complete calls with the same index or none. Others repeat the name
// with every piece of one call.
function isAnotherCall(known: ToolCall, id: string, text: string): boolean {
  if (id === known.id) return false;
  const { arguments: before } = known.function;
  const isWhole = isRecord(parseJson(before));
  return id ? isWhole || before === "" : isWhole && text !== "";
}

function contentOf(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content.map((part) => textOf(recordOf(part).text)).join("");
}

/** The arguments as text. Some servers send an object, which couldn't be read again later. */
function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  return value === undefined || value === null ? "" : JSON.stringify(value);
}

/** Enough of a refusal's body to find its message. The body may be endless. */
async function beginningOf(response: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  try {
    for await (const piece of response.body ?? []) {
      text += decoder.decode(piece, { stream: true });
      if (text.length >= ERROR_BODY_LENGTH) break;
    }
  } catch {
    // Without a body, the status is still reported.
  }
  return text;
}

// The whole conversation, and perhaps a key, would go to an address the user never entered.
function isRedirect(status: number): boolean {
  return status >= 300 && status < 400;
}

function isWebPage(response: Response): boolean {
  return /^text\/html\b/.test(response.headers.get("content-type") ?? "");
}

function redirected(status: number): string {
  return `The model server sends requests on to another address (${status}). Enter that address itself in the settings.`;
}

function refusal({ status, headers }: Response, body: string): Error {
  if (isRedirect(status)) return new PermanentError(redirected(status));
  const text = `model server returned ${status}: ${body.slice(0, SHOWN_BODY_LENGTH)}`;
  const message = sentenceIn(parseJson(body)) ?? text;
  const retryAfterMs = pauseAskedFor(headers.get("retry-after"));
  const moment = new Date(Date.now() + retryAfterMs);
  // The pause may be too long for a date.
  if (retryAfterMs <= LONGEST_ASKED_PAUSE_MS || Number.isNaN(moment.getTime())) {
    return new ServerRefusal(message, status, body, retryAfterMs);
  }
  const until = `It takes requests again from ${momentLabel(moment)}.`;
  return new ServerRefusal(
    `${message.replace(/[.!]?$/, ".")} ${until}`,
    status,
    body,
    retryAfterMs,
  );
}

/** The server's error message, in whichever form the server sends it. */
function sentenceIn(answer: unknown): string | undefined {
  if (typeof answer === "string") return answer.trim() || undefined;
  if (Array.isArray(answer)) return sentenceIn(answer[0]);
  const { message, msg, error, detail } = recordOf(answer);
  const said = [message, msg, error, detail].find(Boolean);
  return said ? sentenceIn(said) : undefined;
}

function pauseAskedFor(header: string | null): number {
  if (!header) return 0;
  const ms = Number.isNaN(Number(header)) ? Date.parse(header) - Date.now() : Number(header) * 1000;
  return ms > 0 ? ms : 0;
}

function momentLabel(moment: Date): string {
  const hour = { hour: "numeric", minute: "2-digit" } as const;
  const day = { weekday: "short", month: "short", day: "numeric" } as const;
  return moment.toLocaleString("en-US", { ...day, ...hour });
}

export class ServerRefusal extends Error {
  readonly status: number;
  /** The beginning of the server's answer. Absent when it refused to list its models. */
  readonly body: string | undefined;
  readonly permanent: boolean;
  /** How long the server asks us to wait before the next request. */
  readonly retryAfterMs: number;

  constructor(message: string, status: number, body?: string, retryAfterMs = 0) {
    super(message);
    this.status = status;
    this.body = body;
    this.retryAfterMs = retryAfterMs;
    // A busy server may answer later. Any other refusal would only be repeated.
    const mayPass = status === 408 || status === 429 || status >= 500;
    this.permanent = !mayPass;
  }
}

function isUnauthorized(error: unknown): boolean {
  return error instanceof ServerRefusal && error.status === 401;
}

/** The error and its causes: the outer errors of a failed request say little. */
export function* linkedErrors(error: unknown): Generator<Error> {
  const visited = new Set<Error>();
  const queue: unknown[] = [error];
  while (queue.length > 0 && visited.size < MAX_LINKED_ERRORS) {
    const next = queue.shift();
    if (!(next instanceof Error) || visited.has(next)) continue;
    visited.add(next);
    yield next;
    queue.push(next.cause);
    if (next instanceof AggregateError) queue.push(...(next.errors as unknown[]));
  }
}

export function messagesOf(error: unknown): string {
  return [...linkedErrors(error)].map(({ message }) => message).join("\n");
}

/** The error, together with the text that the user could already read. */
export function brokenOff(error: unknown, textSoFar: string): unknown {
  return textSoFar && error instanceof Error ? Object.assign(error, { textSoFar }) : error;
}

export function textBefore(failure: unknown): string | undefined {
  const links = [...linkedErrors(failure)] as { textSoFar?: string }[];
  return links.find(({ textSoFar }) => textSoFar)?.textSoFar?.trim() || undefined;
}

export function isUnreached(error: unknown): boolean {
  return [...linkedErrors(error)].some(({ message }) => message === "fetch failed");
}

export function statusOf(error: unknown): number | undefined {
  return [...linkedErrors(error)].find((link) => link instanceof ServerRefusal)?.status;
}

export function pauseAskedBy(error: unknown): number {
  const pauses = [...linkedErrors(error)].map((link) =>
    link instanceof ServerRefusal ? link.retryAfterMs : 0,
  );
  return Math.max(0, ...pauses);
}

/** Why a server couldn't be reached, from the error that says most. */
export function unreachable(baseUrl: string, error: unknown): string {
  if (!URL.canParse(baseUrl)) {
    return `Missing or invalid server address ${JSON.stringify(baseUrl)}`;
  }
  const failed = `Cannot reach ${new URL(baseUrl).host}`;
  let fallback = "";
  for (const link of linkedErrors(error)) {
    const { code } = link as { code?: unknown };
    if (typeof code === "string" && code) return `${failed}: ${code}`;
    if (link.message !== "fetch failed") fallback ||= link.message;
  }
  return fallback ? `${failed}: ${fallback}` : failed;
}

/** Names that servers use for the size of the context window. */
const WINDOW_NAMES = ["context_window", "context_length", "max_model_len", "max_context_length"];

function modelOf(entry: Record<string, unknown>): ModelInfo[] {
  const { id, owned_by, kind, display_price, display_context } = entry;
  if (typeof id !== "string") return [];
  return [
    {
      id,
      ownedBy: typeof owned_by === "string" ? owned_by : "",
      ...((kind === "chat" || kind === "embedding") && { kind }),
      contextWindow: WINDOW_NAMES.map((name) => numberOrNull(entry[name])).find(Boolean) ?? null,
      maxOutputTokens: numberOrNull(entry.max_output_tokens),
      cacheTtlSeconds: numberOrNull(entry.cache_ttl_seconds),
      pricing: pricingOf(recordOf(entry.pricing)),
      ...(typeof display_price === "string" && display_price && { displayPrice: display_price }),
      ...(typeof display_context === "string" &&
        display_context && { displayContext: display_context }),
    },
  ];
}

function pricingOf(pricing: Record<string, unknown>): ModelPricing | null {
  const inputPerMTok = numberOrNull(pricing.input_per_mtok);
  const outputPerMTok = numberOrNull(pricing.output_per_mtok);
  if (inputPerMTok === null || outputPerMTok === null) return null;
  const cacheHitInputScale = numberOrNull(pricing.cache_hit_input_scale) ?? 1;
  return { inputPerMTok, outputPerMTok, cacheHitInputScale };
}

function numberOrNull(value: unknown): number | null {
  return typeof value === "number" ? value : null;
}

function withoutSlash(url: string): string {
  return url.replace(/\/$/, "");
}
