// The connection to one tool server. Whatever the server does must not affect anything else. If it
// sends too much or ends, its tools are no longer offered.

import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { FetchLike, Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js";
import type { ConnectionInfo, McpServerConfig } from "../../shared/connections.ts";
import { ToolAnswer } from "../../shared/tool-answer.ts";
import { nextTurn } from "../lib/async.ts";
import { runSoon, systemTimers, type SoonRun } from "../lib/clock.ts";
import { failureOfAction, RepeatableError, PluginError } from "../lib/errors.ts";
import { ownServerFetch } from "./own-server-fetch.ts";
import { SignInNeeded, type RemoteOAuthProvider } from "./remote-oauth.ts";
import { serverFailureText } from "./server-failure.ts";
import { answerOf, textOf } from "./tool-answer.ts";
import { listTools } from "./tool-list.ts";
import type { McpConnectionLike, McpToolInfo } from "./types.ts";

const CLIENT_INFO = { name: "assistant", version: "0.1.0" };

const STDERR_TAIL = 2_000;
/** The limit without any sign of progress. */
const CALL_TIMEOUT_MS = 60_000;
const LONGEST_CALL_MS = 30 * 60_000;
/** The pauses before a lost server is tried again. Each is twice as long as the one before. */
const FIRST_RETRY_MS = 1_000;
const LONGEST_RETRY_MS = 5 * 60_000;
/** After a connection of this length, the pauses begin from the shortest again. */
const STEADY_MS = 60_000;
const RELIST_MS = 500;
/** How many messages a server may send unasked in a period. Answers to requests don't count. */
const UNASKED_LIMIT = 5_000;
const UNASKED_WINDOW_MS = 5_000;
/** The client library's messages when an answer is too long. */
const TOO_LONG = /^ReadBuffer exceeded|^SSE .*too long/;

export interface ConnectionAuth {
  /** The API key of the server. */
  secret?: string;
  oauthProvider?: RemoteOAuthProvider;
}

interface ConnectionOptions {
  fetch?: FetchLike;
  onStatus?: () => void;
}

export class McpConnection implements McpConnectionLike {
  readonly config: McpServerConfig;
  readonly #findAuth: () => Promise<ConnectionAuth>;
  readonly #options: ConnectionOptions;
  #status: ConnectionInfo["status"] = "disconnected";
  #error: string | undefined;
  #tools: readonly McpToolInfo[] = [];
  #stderr = "";
  /** Loaded at the first connect. */
  #library!: typeof import("./client-library.ts");
  #client: Client | undefined;
  /** Set while a new session replaces one that the server has forgotten. */
  #revival: Promise<Client> | undefined;
  #auth: ConnectionAuth = {};
  #closed = false;
  #retries = 0;
  #connectedAtMs = 0;
  #cancelRetry = () => {};
  readonly #relist: SoonRun;

  constructor(
    config: McpServerConfig,
    auth: () => Promise<ConnectionAuth>,
    options: ConnectionOptions = {},
  ) {
    this.config = config;
    this.#findAuth = auth;
    this.#options = options;
    this.#relist = runSoon(RELIST_MS, () => void this.#readTools());
  }

  get status(): ConnectionInfo["status"] {
    return this.#status;
  }

  get error(): string | undefined {
    return this.#error;
  }

  get tools(): readonly McpToolInfo[] {
    return this.#tools;
  }

  async connect(): Promise<void> {
    this.#stderr = "";
    this.#closed = false;
    this.#cancelRetry();
    this.#enter("connecting");
    try {
      this.#library = await import("./client-library.ts");
      this.#auth = await this.#findAuth();
      const client = await this.#open();
      this.#tools = await listTools(client);
      if (this.#client !== client) throw new Error(this.#error ?? "The server ended.");
      this.#connectedAtMs = Date.now();
      this.#enter("connected");
    } catch (error) {
      // If the connection was lost in the meantime, its reason says more than this error.
      if (this.#status === "connecting")
        this.#fail(serverFailureText(error), { mayPass: !this.#isRefusal(error) });
      throw error;
    } finally {
      // From now on no sign-in page may open, because the user isn't expecting one.
      this.#auth.oauthProvider?.endSignIn();
    }
  }

  async callTool(name: string, args: Record<string, unknown>): Promise<unknown> {
    const client = this.#client;
    if (!client || this.#status !== "connected") {
      throw this.#notConnected();
    }
    let result: CallToolResult;
    try {
      result = await this.#request(client, name, args);
    } catch (error) {
      // If the connection was lost during the call, its reason says more than this error.
      const reason = this.#client ? undefined : this.#error;
      throw this.#failureOf(reason ? new Error(reason) : error, name);
    }
    // Long answers take a while, so other work gets a turn in between.
    await nextTurn();
    if (result.isError) {
      const text = this.#redact(textOf(result.content));
      throw new PluginError(text || `MCP tool "${name}" reported an error`);
    }
    const answer = answerOf(result);
    const secrets = this.#secrets();
    if (secrets.length === 0) return answer;
    await nextTurn();
    return redactAll(answer, secrets);
  }

  #failureOf(error: unknown, name: string): unknown {
    const { ErrorCode, McpError } = this.#library;
    if (error instanceof SignInNeeded) {
      this.#fail(error.message, { mayPass: false });
      return new PluginError(error.message);
    }
    const text = this.#redact(serverFailureText(error));
    const { InvalidParams, InvalidRequest, MethodNotFound } = ErrorCode;
    if (
      error instanceof McpError &&
      [InvalidParams, InvalidRequest, MethodNotFound].includes(error.code)
    ) {
      return new PluginError(text);
    }
    const clean = new Error(text, { cause: error });
    const onlyReads = this.#tools.find((tool) => tool.name === name)?.onlyReads;
    return onlyReads ? clean : failureOfAction(clean, name);
  }

  /** If the server was restarted and has forgotten our session, this opens a new one. */
  async #request(client: Client, name: string, args: Record<string, unknown>) {
    // The client's own callTool refuses answers that don't match the server's output schema.
    const { CallToolResultSchema } = this.#library;
    const request = { method: "tools/call", params: { name, arguments: args } } as const;
    const options = {
      timeout: CALL_TIMEOUT_MS,
      maxTotalTimeout: LONGEST_CALL_MS,
      resetTimeoutOnProgress: true,
      onprogress: () => {},
    };
    try {
      return await client.request(request, CallToolResultSchema, options);
    } catch (error) {
      if (!this.#isUnknownSession(error) || this.#closed) throw error;
      // The same error may come from the call itself, after it did its work. If a ping succeeds,
      // the server still knows us.
      const pinged = await client.ping().catch((failure: unknown) => failure);
      if (!this.#isUnknownSession(pinged)) throw error;
    }
    if (this.#client === client) this.#revival ??= this.#revive(client);
    const revived = (await this.#revival) ?? this.#client;
    if (!revived) throw this.#notConnected();
    return revived.request(request, CallToolResultSchema, options);
  }

  #isUnknownSession(error: unknown): boolean {
    const { StreamableHTTPError } = this.#library;
    return error instanceof StreamableHTTPError && [400, 404].includes(error.code!);
  }

  #notConnected(): Error {
    return new RepeatableError(`MCP server "${this.config.id}" is not connected`);
  }

  async #revive(forgotten: Client): Promise<Client> {
    try {
      const revived = await this.#handshake(this.#buildTransport());
      this.#relist.ask();
      return revived;
    } catch (error) {
      this.#fail(serverFailureText(error));
      throw error;
    } finally {
      this.#revival = undefined;
      void forgotten.close().catch(() => {});
    }
  }

  async close(): Promise<void> {
    this.#closed = true;
    this.#cancelRetry();
    this.#relist.cancel();
    this.#auth.oauthProvider?.endSignIn();
    const client = this.#client;
    this.#client = undefined;
    if (this.#status !== "error") this.#enter("disconnected");
    await client?.close().catch(() => {});
  }

  async #open(): Promise<Client> {
    const { oauthProvider } = this.#auth;
    const transport = this.#buildTransport();
    try {
      return await this.#handshake(transport);
    } catch (error) {
      if (!(error instanceof this.#library.UnauthorizedError) || !oauthProvider?.interactive)
        throw error;
      const code = await oauthProvider.waitForAuthorizationCode();
      await (transport as StreamableHTTPClientTransport).finishAuth(code);
      await transport.close().catch(() => {});
      return this.#handshake(this.#buildTransport());
    }
  }

  async #handshake(transport: Transport): Promise<Client> {
    // It may have been closed while it waited for the user.
    if (this.#closed) throw new Error("The connection was closed.");
    const client = new this.#library.Client(CLIENT_INFO, { capabilities: {} });
    this.#watch(transport, client);
    const { ToolListChangedNotificationSchema } = this.#library;
    client.setNotificationHandler(ToolListChangedNotificationSchema, () => this.#relist.ask());
    this.#client = client;
    await client.connect(transport);
    return client;
  }

  #buildTransport(): Transport {
    const { transport, auth } = this.config;
    const { secret, oauthProvider } = this.#auth;
    const { buildStdioTransport, SSEClientTransport, StreamableHTTPClientTransport } =
      this.#library;
    const apiKey = auth?.kind === "apiKey" && secret ? { ...auth, secret } : undefined;

    if (transport.type === "stdio") {
      return buildStdioTransport({
        config: transport,
        ...(apiKey && { secret, secretEnvVar: apiKey.envVar || "API_KEY" }),
        onStderr: (text) => (this.#stderr = this.#redact(this.#stderr + text).slice(-STDERR_TAIL)),
      });
    }

    const url = new URL(transport.url);
    const headers = { ...transport.headers };
    if (apiKey) {
      headers[apiKey.header ?? "Authorization"] = (apiKey.scheme ?? "Bearer ") + apiKey.secret;
    }
    const options = {
      fetch: ownServerFetch(url, headers, this.#options.fetch),
      authProvider: oauthProvider,
    };
    return transport.sse
      ? new SSEClientTransport(url, options)
      : new StreamableHTTPClientTransport(url, options);
  }

  /** Ends the connection if the server has ended or sends messages without end. */
  #watch(transport: Transport, client: Client): void {
    const lose = (reason: string, { mayPass = true } = {}) => {
      if (this.#client === client) this.#fail(reason, { mayPass });
    };
    let windowStartMs = Date.now();
    let unasked = 0;
    const count = () => {
      if (Date.now() - windowStartMs > UNASKED_WINDOW_MS) {
        windowStartMs = Date.now();
        unasked = 0;
      }
      if (++unasked === UNASKED_LIMIT) {
        lose("The server sends far more than it is asked for.", { mayPass: false });
      }
    };
    transport.onmessage = (message) => {
      if ("method" in message) count();
    };
    transport.onerror = ({ message }) => {
      if (TOO_LONG.test(message)) lose("The server's answer is too long.");
      else count();
    };
    client.onclose = () => {
      // While connecting, the error of the present request says more.
      if (this.#status === "connected") lose("The server ended the connection.");
    };
  }

  #enter(status: ConnectionInfo["status"], error?: string): void {
    this.#status = status;
    this.#error = error;
    this.#options.onStatus?.();
  }

  /** Whether the server refused access, which only the user can change. */
  #isRefusal(error: unknown): boolean {
    const { StreamableHTTPError, UnauthorizedError } = this.#library;
    if (error instanceof SignInNeeded || error instanceof UnauthorizedError) return true;
    return error instanceof StreamableHTTPError && [401, 403].includes(error.code!);
  }

  async #readTools(): Promise<void> {
    const client = this.#client;
    if (!client || this.#status !== "connected") return;
    try {
      const tools = await listTools(client);
      if (this.#client !== client) return;
      this.#tools = tools;
      this.#options.onStatus?.();
    } catch {
      // The known tools stay. If the server has ended, that is noticed separately.
    }
  }

  /** Connects again after a pause. It isn't used when the user would have to sign in. */
  #retryLater(): void {
    if (this.#connectedAtMs && Date.now() - this.#connectedAtMs > STEADY_MS) this.#retries = 0;
    this.#connectedAtMs = 0;
    const delayMs = Math.min(FIRST_RETRY_MS * 2 ** this.#retries++, LONGEST_RETRY_MS);
    this.#cancelRetry = systemTimers.after(delayMs, () => void this.connect().catch(() => {}));
  }

  #fail(reason: string, { mayPass = true } = {}): void {
    const client = this.#client;
    this.#client = undefined;
    void client?.close().catch(() => {});
    if (this.#closed) return;
    const text = [reason, this.#stderr.trim()].filter(Boolean).join("\n");
    this.#enter("error", this.#redact(text));
    if (mayPass) this.#retryLater();
  }

  #redact(text: string): string {
    return redact(text, this.#secrets());
  }

  #secrets(): string[] {
    const { secret = "", oauthProvider } = this.#auth;
    return [secret, ...(oauthProvider?.secrets() ?? [])].filter((hidden) => hidden.length > 3);
  }
}

/** Removes secrets from a text. A server may repeat its key in an error or an answer. */
function redact(text: string, secrets: readonly string[]): string {
  return secrets.reduce((clean, hidden) => clean.replaceAll(hidden, "•••"), text);
}

function redactAll(value: unknown, secrets: readonly string[]): unknown {
  if (value instanceof ToolAnswer) {
    return new ToolAnswer(redactAll(value.value, secrets), value.pictures);
  }
  if (typeof value === "string") return redact(value, secrets);
  if (Array.isArray(value)) return value.map((entry) => redactAll(entry, secrets));
  if (value === null || typeof value !== "object") return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => [redact(key, secrets), redactAll(entry, secrets)]),
  );
}
