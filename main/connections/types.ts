// What a connection to a tool server is for everyone who uses one. The calendar adapter
// fulfils the same contract without a server of its own, so the mirror, the calendar
// and the agent never ask which kind they hold.

import type { JsonSchema } from "../../shared/agent.ts";
import type { ConnectionInfo, McpServerConfig, PendingCalendar } from "../../shared/connections.ts";

/** A tool under the server's own name. */
export interface McpToolInfo {
  name: string;
  description: string;
  inputSchema: JsonSchema;
  outputSchema?: JsonSchema;
  /** It changes nothing, says its server; so a failed call may be made again. */
  onlyReads?: boolean;
}

export interface McpConnectionLike {
  readonly config: McpServerConfig;
  readonly status: ConnectionInfo["status"];
  /** Why the last connect failed. */
  readonly error: string | undefined;
  /** Found at the last successful connect. */
  readonly tools: readonly McpToolInfo[];
  /** True when one call of its event listing gives every event of a window. */
  readonly paginatedEventList?: boolean;
  /** Rejects with the failure that `error` then tells. */
  connect(): Promise<void>;
  /** Connects again after a failure that may have passed, such as a missing network. */
  recover?(): Promise<void>;
  /**
   * By the server's own name of the tool. Gives its structured result, else its text.
   * A failure the server reports is a PluginError: trying again would not help.
   */
  callTool(name: string, args: Record<string, unknown>): Promise<unknown>;
  /** Never rejects. */
  close(): Promise<void>;
}

/** The connections of the open workspace, connected or not, in the order they came. */
export interface Connections {
  get(id: string): McpConnectionLike | undefined;
  list(): readonly McpConnectionLike[];
}

/** How the calendar follows the connections. Only `adopt` and `mirror` may reach a server. */
export interface CalendarFollower {
  /** Reads one server's events into the documents; true when that changed any. */
  mirror(serverId: string): Promise<boolean>;
  /** One pass over every connected calendar. */
  refresh(): Promise<unknown>;
  /** New events go to this server's primary calendar from now on, when it has one. */
  adopt(serverId: string): Promise<void>;
  /** New events no longer go to this server. */
  release(serverId: string): void;
  /** The connection is gone for good, and with it the events that only it brought. */
  forget(serverId: string): Promise<void>;
  /** What this account has connected on other devices and not here. */
  pending(connections: readonly McpServerConfig[]): PendingCalendar[];
}
