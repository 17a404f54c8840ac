// The client side of one tool server. Nothing a server does may reach further than its
// own connection: its answers are bounded, and one that floods or ends leaves an error to
// read and tools that are no longer offered.

import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { FetchLike, Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js";
import type { ConnectionInfo, McpServerConfig } from "../../shared/connections.ts";
import { systemClock, type Clock } from "../lib/clock.ts";
import { errorText, PluginError } from "../lib/errors.ts";
import { ownServerFetch } from "./own-server-fetch.ts";
import { SignInNeeded, type RemoteOAuthProvider } from "./remote-oauth.ts";
import type { McpConnectionLike, McpToolInfo } from "./types.ts";

const CLIENT_INFO = { name: "assistant", version: "0.1.0" };

const STDERR_TAIL = 2_000;
/** The name and first sentence of every tool go along with each chat request. */
const TOOL_LIMIT = 256;
const TOOL_PAGES = 20;
/** Notices and noise in one window; answers to our own requests are not counted. */
const UNASKED_LIMIT = 5_000;
const UNASKED_WINDOW_MS = 5_000;

export interface ConnectionAuth {
  /** The API key. */
  secret?: string;
  oauthProvider?: RemoteOAuthProvider;
}

export interface ConnectionOptions {
  fetch?: FetchLike;
  /** Hears every change of the status. */
  onStatus?: () => void;
  now?: Clock;
}

export class McpConnection implements McpConnectionLike {
  readonly config: McpServerConfig;
  readonly #findAuth: () => Promise<ConnectionAuth>;
  readonly #options: ConnectionOptions;
  #status: ConnectionInfo["status"] = "disconnected";
  #error: string | undefined;
  #tools: readonly McpToolInfo[] = [];
  #stderr = "";
  /** There from the first connect on. */
  #library!: typeof import("./client-library.ts");
  #client: Client | undefined;
  /** A new session under way in the place of a forgotten one. */
  #revival: Promise<Client> | undefined;
  #auth: ConnectionAuth = {};
  #closed = false;

  /** `auth` is asked at each connect. */
  constructor(
    config: McpServerConfig,
    auth: () => Promise<ConnectionAuth>,
    options: ConnectionOptions = {},
  ) {
    this.config = config;
    this.#findAuth = auth;
    this.#options = options;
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
    this.#enter("connecting");
    try {
      this.#library = await import("./client-library.ts");
      this.#auth = await this.#findAuth();
      const client = await this.#open();
      this.#tools = await listTools(client);
      if (this.#client !== client) throw new Error(this.#error ?? "The server ended.");
      this.#enter("connected");
    } catch (error) {
      // Lost on the way, with a better reason than the request that was cut off by it.
      if (this.#status === "connecting") this.#fail(errorText(error));
      throw error;
    } finally {
      // From here on a page would open without anybody having asked for it.
      this.#auth.oauthProvider?.endSignIn();
    }
  }

  async callTool(name: string, args: Record<string, unknown>): Promise<unknown> {
    const client = this.#client;
    if (!client || this.#status !== "connected") {
      throw new Error(`MCP server "${this.config.id}" is not connected`);
    }
    let result: CallToolResult;
    try {
      result = await this.#request(client, name, args);
    } catch (error) {
      const { ErrorCode, McpError } = this.#library;
      const isUnanswered =
        error instanceof McpError &&
        [ErrorCode.RequestTimeout, ErrorCode.ConnectionClosed].includes(error.code);
      // Tried again by itself, it would write a second message or pay a second time.
      if (isUnanswered) {
        throw new PluginError(
          `${this.#redact(error.message)}; "${name}" may have acted all the same`,
        );
      }
      if (!(error instanceof SignInNeeded)) throw this.#withoutSecrets(error);
      this.#fail(error.message);
      throw new PluginError(error.message);
    }

    const text = result.content
      .flatMap((block) => (block.type === "text" ? [block.text] : []))
      .join("\n");
    if (result.isError) {
      throw new PluginError(this.#redact(text) || `MCP tool "${name}" reported an error`);
    }
    return redactAll(result.structuredContent ?? (text || (result.content ?? null)), (part) =>
      this.#redact(part),
    );
  }

  /** A remote server that was started anew has forgotten us and refuses the call. */
  async #request(client: Client, name: string, args: Record<string, unknown>) {
    // The client's own callTool refuses an answer that breaks the server's output schema.
    const { CallToolResultSchema, StreamableHTTPError } = this.#library;
    const request = { method: "tools/call", params: { name, arguments: args } } as const;
    try {
      return await client.request(request, CallToolResultSchema);
    } catch (error) {
      const isForgotten = error instanceof StreamableHTTPError && [400, 404].includes(error.code!);
      if (!isForgotten || this.#closed) throw error;
    }
    if (this.#client === client) this.#revival ??= this.#revive(client);
    const revived = (await this.#revival) ?? this.#client;
    if (!revived) throw new Error(`MCP server "${this.config.id}" is not connected`);
    return revived.request(request, CallToolResultSchema);
  }

  async #revive(forgotten: Client): Promise<Client> {
    try {
      return await this.#handshake(this.#buildTransport());
    } catch (error) {
      this.#fail(errorText(error));
      throw error;
    } finally {
      this.#revival = undefined;
      void forgotten.close().catch(() => {});
    }
  }

  async close(): Promise<void> {
    this.#closed = true;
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
    // Closed while it waited for the user, say.
    if (this.#closed) throw new Error("The connection was closed.");
    const client = new this.#library.Client(CLIENT_INFO, { capabilities: {} });
    this.#watch(transport, client);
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
        onStderr: (text) => (this.#stderr = (this.#stderr + text).slice(-STDERR_TAIL)),
      });
    }

    const url = new URL(transport.url);
    const headers = { ...transport.headers };
    if (apiKey) {
      headers[apiKey.header ?? "Authorization"] = (apiKey.scheme ?? "Bearer ") + apiKey.secret;
    }
    const options = {
      fetch: ownServerFetch(url, headers, this.#options.fetch),
      ...(oauthProvider && { authProvider: oauthProvider }),
    };
    return transport.sse
      ? new SSEClientTransport(url, options)
      : new StreamableHTTPClientTransport(url, options);
  }

  /** Ends the connection when its server has ended, or sends without end. */
  #watch(transport: Transport, client: Client): void {
    const { now = systemClock } = this.#options;
    const lose = (reason: string) => {
      if (this.#client === client) this.#fail(reason);
    };
    let windowStartMs = now();
    let unasked = 0;
    const count = () => {
      if (now() - windowStartMs > UNASKED_WINDOW_MS) {
        windowStartMs = now();
        unasked = 0;
      }
      if (++unasked === UNASKED_LIMIT) lose("The server sends far more than it is asked for.");
    };
    transport.onmessage = (message) => {
      if ("method" in message) count();
    };
    transport.onerror = count;
    client.onclose = () => {
      // While connecting, the request under way tells more.
      if (this.#status === "connected") lose("The server ended the connection.");
    };
  }

  #enter(status: ConnectionInfo["status"], error?: string): void {
    this.#status = status;
    this.#error = error;
    this.#options.onStatus?.();
  }

  #fail(reason: string): void {
    const client = this.#client;
    this.#client = undefined;
    void client?.close().catch(() => {});
    if (this.#closed) return;
    const text = [reason, this.#stderr.trim()].filter(Boolean).join("\n");
    this.#enter("error", this.#redact(text));
  }

  #withoutSecrets(error: unknown): unknown {
    if (error instanceof Error) error.message = this.#redact(error.message);
    return error;
  }

  /** A server may repeat the key it was given, in an error or to the model. */
  #redact(text: string): string {
    const { secret, oauthProvider } = this.#auth;
    return [secret, ...(oauthProvider?.secrets() ?? [])]
      .filter((hidden) => hidden !== undefined && hidden.length > 3)
      .reduce<string>((clean, hidden) => clean.replaceAll(hidden!, "•••"), text);
  }
}

async function listTools(client: Client): Promise<McpToolInfo[]> {
  const tools: McpToolInfo[] = [];
  let cursor: string | undefined;
  for (let page = 0; page < TOOL_PAGES && tools.length < TOOL_LIMIT; page++) {
    const answer = await client.listTools(cursor === undefined ? undefined : { cursor });
    for (const { name, description = "", inputSchema, outputSchema } of answer.tools) {
      tools.push({ name, description, inputSchema, ...(outputSchema && { outputSchema }) });
    }
    cursor = answer.nextCursor;
    if (!cursor) break;
  }
  return tools.slice(0, TOOL_LIMIT);
}

function redactAll(value: unknown, redact: (text: string) => string): unknown {
  if (typeof value === "string") return redact(value);
  if (Array.isArray(value)) return value.map((entry) => redactAll(entry, redact));
  if (value === null || typeof value !== "object") return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, entry]) => [redact(key), redactAll(entry, redact)]),
  );
}
