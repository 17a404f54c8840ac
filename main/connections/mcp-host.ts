// All connections of the open workspace, and their tools.

import { createHash } from "node:crypto";
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { McpServerConfig } from "../../shared/connections.ts";
import type { CredentialStore } from "./credential-store.ts";
import { McpConnection, type ConnectionAuth } from "./mcp-connection.ts";
import type { OAuthProviderFactory } from "./remote-oauth.ts";
import type { Connections, McpConnectionLike, McpToolInfo } from "./types.ts";

interface McpHostOptions {
  credentials?: CredentialStore;
  oauthProvider?: OAuthProviderFactory;
  fetch?: FetchLike;
  onStatus?: () => void;
}

interface ServerTool extends McpToolInfo {
  serverId: string;
  /** The name that the server uses. The model uses `name`. */
  originalName: string;
  runsOnce: boolean;
  execute(input: unknown): Promise<unknown>;
}

export class McpHost implements Connections {
  readonly #options: McpHostOptions;
  readonly #connections = new Map<string, McpConnectionLike>();
  #closed = false;

  constructor(options: McpHostOptions = {}) {
    this.#options = options;
  }

  /**
   * Connects to a server and replaces an earlier connection with the same id. If it fails, the
   * connection stays in the list with its error. Only an interactive connect may open a sign-in
   * page.
   */
  async connect(config: McpServerConfig, { interactive = false } = {}): Promise<McpConnectionLike> {
    let mayAsk = interactive;
    const auth = () => {
      const isAsked = mayAsk;
      // From now on, if it connects again by itself, no sign-in page opens.
      mayAsk = false;
      return this.#auth(config, isAsked);
    };
    const connection = new McpConnection(config, auth, {
      fetch: this.#options.fetch,
      onStatus: () => {
        if (this.get(config.id) === connection) this.#options.onStatus?.();
      },
    });
    await this.registerLocal(connection);
    // It may have been replaced or removed in the meantime.
    if (this.get(config.id) === connection) await connection.connect();
    return connection;
  }

  /** Adds a connection that already exists, and replaces an earlier one with the same id. */
  async registerLocal(connection: McpConnectionLike): Promise<void> {
    // A connection that is still being made must not start a server for a closed workspace.
    if (this.#closed) throw new Error("The workspace of this connection is closed.");
    const { id } = connection.config;
    const earlier = this.#connections.get(id);
    this.#connections.delete(id);
    this.#connections.set(id, connection);
    await earlier?.close();
  }

  async disconnect(id: string): Promise<void> {
    const connection = this.#connections.get(id);
    this.#connections.delete(id);
    await connection?.close();
  }

  get(id: string): McpConnectionLike | undefined {
    return this.#connections.get(id);
  }

  list(): McpConnectionLike[] {
    return [...this.#connections.values()];
  }

  /** The tools of every connected server. */
  tools(): ServerTool[] {
    const usedNames = new Set<string>();
    return this.list()
      .filter(({ status }) => status === "connected")
      .flatMap((connection) =>
        connection.tools.map((tool) => {
          const name = freeName(wireToolName(connection.config.id, tool.name), usedNames);
          usedNames.add(name);
          return {
            ...tool,
            name,
            serverId: connection.config.id,
            originalName: tool.name,
            runsOnce: !tool.onlyReads,
            execute: (input: unknown) =>
              connection.callTool(tool.name, (input ?? {}) as Record<string, unknown>),
          };
        }),
      );
  }

  async closeAll(): Promise<void> {
    this.#closed = true;
    await Promise.all([...this.#connections.keys()].map((id) => this.disconnect(id)));
  }

  async #auth(config: McpServerConfig, interactive: boolean): Promise<ConnectionAuth> {
    const { credentials, oauthProvider } = this.#options;
    if (!credentials) return {};
    if (config.auth?.kind === "apiKey") {
      const secret = await credentials.get(config.id);
      return secret ? { secret } : {};
    }
    if (config.auth?.kind === "oauth" && oauthProvider) {
      return { oauthProvider: await oauthProvider(config, credentials, interactive) };
    }
    return {};
  }
}

const NAME_LIMIT = 64;

/** Model servers refuse a whole request if one name is too long or has other characters. */
export function wireToolName(serverId: string, toolName: string): string {
  const full = `mcp__${serverId}__${toolName}`;
  const name = full.replace(/[^a-zA-Z0-9_-]/g, "_");
  if (name.length <= NAME_LIMIT) return name;
  const mark = createHash("sha256").update(full).digest("hex").slice(0, 8);
  return `${name.slice(0, NAME_LIMIT - 9)}_${mark}`;
}

function freeName(name: string, taken: ReadonlySet<string>): string {
  let free = name;
  for (let number = 2; taken.has(free); number++) {
    const suffix = `_${number}`;
    free = name.slice(0, NAME_LIMIT - suffix.length) + suffix;
  }
  return free;
}
