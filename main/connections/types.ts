// What every connection to a tool server offers. The built-in Google Calendar offers the same
// without a server.

import type { JsonSchema } from "../../shared/agent.ts";
import type { ConnectionInfo, McpServerConfig } from "../../shared/connections.ts";

/** A tool with the name that the server uses. */
export interface McpToolInfo {
  name: string;
  description: string;
  inputSchema: JsonSchema;
  outputSchema?: JsonSchema;
  /** The server says that the tool changes nothing, so a failed call may be repeated. */
  onlyReads?: boolean;
}

export interface McpConnectionLike {
  readonly config: McpServerConfig;
  readonly status: ConnectionInfo["status"];
  /** Why the last attempt to connect failed. */
  readonly error: string | undefined;
  /** The tools found when it last connected. */
  readonly tools: readonly McpToolInfo[];
  /** Whether one call of the event list returns all events of a period. */
  readonly paginatedEventList?: boolean;
  /** Rejects with the failure that is then also in `error`. */
  connect(): Promise<void>;
  /** Connects again after a failure that may have passed, such as a missing network. */
  recover?(): Promise<void>;
  /** Returns the structured result or else the text. `name` is the one that the server uses. */
  callTool(name: string, args: Record<string, unknown>): Promise<unknown>;
  /** Never rejects. */
  close(): Promise<void>;
}

/** All connections of the open workspace, whether connected or not. */
export interface Connections {
  get(id: string): McpConnectionLike | undefined;
  list(): readonly McpConnectionLike[];
}
