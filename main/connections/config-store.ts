// The saved connections of a workspace, in its file "mcp.json". They contain commands to run and
// perhaps keys, so a workspace with a password encrypts the file like its settings.

import { existsSync } from "node:fs";
import type { McpServerConfig } from "../../shared/connections.ts";
import { parseJson } from "../../shared/json.ts";
import { SealedFile, type TextCipher } from "../crypto/sealed-file.ts";
import { setAside } from "../lib/files.ts";

export const CONNECTIONS_FILE = "mcp.json";

export class McpConfigStore {
  readonly #file: SealedFile;

  constructor(path: string, cipher?: TextCipher) {
    this.#file = new SealedFile(path, cipher);
  }

  /** All connections, in the order in which they were last saved. */
  list(): McpServerConfig[] {
    return this.#read() ?? [];
  }

  get(id: string): McpServerConfig | undefined {
    return this.list().find((config) => config.id === id);
  }

  put(config: McpServerConfig): void {
    this.#replaceAll([...this.list().filter(({ id }) => id !== config.id), config]);
  }

  remove(id: string): void {
    this.#replaceAll(this.list().filter((config) => config.id !== id));
  }

  #replaceAll(configs: McpServerConfig[]): void {
    if (!this.#read() && existsSync(this.#file.path)) setAside(this.#file.path);
    this.#file.write(JSON.stringify(configs, null, 2));
  }

  #read(): McpServerConfig[] | undefined {
    try {
      const saved = parseJson(this.#file.read() ?? "");
      return Array.isArray(saved) ? (saved as McpServerConfig[]) : undefined;
    } catch {
      return undefined;
    }
  }
}
