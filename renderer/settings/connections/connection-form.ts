// Turns what the user has typed about a server into a connection that can be saved.

import type { McpServerConfig } from "../../../shared/connections.ts";

export interface ConnectionForm {
  id: string;
  label: string;
  transportType: "stdio" | "http";
  command: string;
  args: string;
  url: string;
  authKind: "none" | "apiKey" | "oauth";
  apiKey: string;
}

export const EMPTY_FORM: ConnectionForm = {
  id: "",
  label: "",
  transportType: "stdio",
  command: "",
  args: "",
  url: "",
  authKind: "none",
  apiKey: "",
};

export function buildConfig(form: ConnectionForm): McpServerConfig {
  const id = form.id.trim();
  const args = form.args.trim();
  return {
    id,
    label: form.label.trim() || id,
    transport:
      form.transportType === "stdio"
        ? {
            type: "stdio",
            command: form.command.trim(),
            ...(args && { args: wordsOf(args) }),
          }
        : { type: "http", url: form.url.trim() },
    auth: { kind: form.authKind },
  };
}

/** Splits a command into words as a shell does. Text in quotes is one word. */
function wordsOf(text: string): string[] {
  const words = text.match(/(?:"[^"]*"|'[^']*'|\S)+/g) ?? [];
  return words.map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, "$1$2"));
}
