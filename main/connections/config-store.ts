// The saved connections of a workspace, in its file "mcp.json". They contain commands to run and
// perhaps keys, so a workspace with a password encrypts the file like its settings.

import type { McpServerConfig } from "../../shared/connections.ts";
import { readIfThere, setAside, writeFileAtomic } from "../lib/files.ts";

export const CONNECTIONS_FILE = "mcp.json";

export interface TextSeal {
  encrypt(text: string): string;
  decrypt(text: string): string;
}

export class McpConfigStore {
  readonly #path: string;
  readonly #seal: TextSeal | undefined;

  constructor(path: string, seal?: TextSeal) {
    this.#path = path;
    this.#seal = seal;
  }

  /** All connections, in the order in which they were last saved. */
  list(): McpServerConfig[] {
    return this.#read() ?? [];
  }

  get(id: string): McpServerConfig | undefined {
    return this.list().find((config) => config.id === id);
  }

  put(config: McpServerConfig): void {
    this.replaceAll([...this.list().filter(({ id }) => id !== config.id), config]);
  }

  remove(id: string): void {
    this.replaceAll(this.list().filter((config) => config.id !== id));
  }

  replaceAll(configs: McpServerConfig[]): void {
    if (!this.#read() && readIfThere(this.#path)) setAside(this.#path);
    const text = JSON.stringify(configs, null, 2);
    writeFileAtomic(this.#path, this.#seal?.encrypt(text) ?? text, { mode: 0o600 });
  }

  #read(): McpServerConfig[] | undefined {
    try {
      const text = readIfThere(this.#path)?.toString("utf8");
      if (text === undefined) return undefined;
      const saved: unknown = JSON.parse(this.#unsealed(text));
      return Array.isArray(saved) ? (saved as McpServerConfig[]) : undefined;
    } catch {
      return undefined;
    }
  }

  /**
   * Decrypts the file. It may still be plain text from before the workspace had a password; the
   * next write encrypts it.
   */
  #unsealed(text: string): string {
    return !this.#seal || text.startsWith("[") ? text : this.#seal.decrypt(text);
  }
}
