// Connections to outside tool servers, as stored and as shown.

export interface McpServerConfig {
  id: string;
  label: string;
  transport:
    | { type: "stdio"; command: string; args?: string[]; env?: Record<string, string> }
    | { type: "http"; url: string; headers?: Record<string, string>; sse?: boolean };
  auth?:
    | { kind: "none" }
    | { kind: "apiKey"; envVar?: string; header?: string; scheme?: string }
    | { kind: "oauth"; scopes?: string[] };
}

export interface McpCatalogEntry {
  key: string;
  label: string;
  source: "curated";
  description?: string;
  homepage?: string;
  oauthFlow?: "google-calendar";
  template?: McpServerConfig;
  needsApiKey?: boolean;
}

export interface ConnectionInfo {
  id: string;
  label: string;
  transport: "stdio" | "http";
  auth: "none" | "apiKey" | "oauth";
  status: "connecting" | "connected" | "error" | "disconnected";
  error: string | null;
  /** The model calls a tool by its `wireName`, which also names the connection. */
  tools: { wireName: string; originalName: string; description: string }[];
  hasSecret: boolean;
}

/** A calendar that this account has connected on another device but not here. */
export interface PendingCalendar {
  sourceKey: string;
  provider: string;
  label: string;
  serverId: string;
}
