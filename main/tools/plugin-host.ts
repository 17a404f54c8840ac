// Activates plugins over one document store. It makes sure that no two of them use the same
// document type, screen or tool name.

import type { Document } from "../../shared/documents.ts";
import type { ShareView } from "../../shared/sharing.ts";
import type { HostedUiView, PluginManifest } from "../../shared/ui-views.ts";
import type { ToolDefinition } from "./tool-registry.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { validateManifest } from "./manifest.ts";

export interface PluginContext {
  store: DocumentStore;
  /** The shares whose people can read the document. */
  sharesOf?: ((document: Document) => ShareView[]) | undefined;
  log(message: string): void;
}

export interface PluginDefinition {
  manifest: PluginManifest;
  /** Must return exactly the tools that the manifest declares. */
  activate(context: PluginContext): ToolDefinition[] | Promise<ToolDefinition[]>;
  deactivate?(): void | Promise<void>;
}

export type HostedTool = ToolDefinition & { pluginId: string };

export type PluginHostOptions = Pick<PluginContext, "sharesOf">;

/** If an activation fails, the host can't be used any more; make a new one. */
export class PluginHost {
  readonly #store: DocumentStore;
  readonly #plugins: PluginDefinition[];
  readonly #log: (message: string) => void;
  readonly #options: PluginHostOptions;
  readonly #tools = new Map<string, HostedTool>();
  readonly #docTypeOwners = new Map<string, string>();
  #active = false;

  constructor(
    store: DocumentStore,
    plugins: PluginDefinition[],
    log: (message: string) => void = () => {},
    options: PluginHostOptions = {},
  ) {
    this.#store = store;
    this.#plugins = plugins;
    this.#log = log;
    this.#options = options;
  }

  async activate(): Promise<void> {
    if (this.#active) throw new Error("PluginHost already active");
    const viewOwners = new Map<string, string>();
    for (const plugin of this.#plugins) {
      const { manifest } = plugin;
      const problems = validateManifest(manifest);
      if (problems.length) {
        throw new Error(`invalid manifest for ${manifest.id || "?"}: ${problems.join("; ")}`);
      }
      for (const { type } of manifest.docTypes) {
        claim(this.#docTypeOwners, type, manifest.id, "doc type");
      }
      for (const view of manifest.ui?.views ?? []) {
        claim(viewOwners, view.id, manifest.id, "ui view id");
      }

      const tools = await plugin.activate({
        store: this.#store,
        sharesOf: this.#options.sharesOf,
        log: (message) => this.#log(`[${manifest.id}] ${message}`),
      });
      checkTools(manifest, tools);
      for (const tool of tools) this.#host(tool, manifest.id);
    }
    this.#active = true;
  }

  get tools(): HostedTool[] {
    this.#assertActive();
    return [...this.#tools.values()];
  }

  get docTypes(): string[] {
    return [...this.#docTypeOwners.keys()];
  }

  get uiViews(): HostedUiView[] {
    this.#assertActive();
    return this.#plugins.flatMap(({ manifest }) =>
      (manifest.ui?.views ?? []).map((view) => ({ ...view, pluginId: manifest.id })),
    );
  }

  async deactivate(): Promise<void> {
    for (const plugin of this.#plugins) await plugin.deactivate?.();
    this.#tools.clear();
    this.#docTypeOwners.clear();
    this.#active = false;
  }

  #host(tool: ToolDefinition, pluginId: string): void {
    if (this.#tools.has(tool.name)) {
      throw new Error(`duplicate tool across plugins: ${tool.name}`);
    }
    this.#tools.set(tool.name, { ...tool, pluginId });
  }

  #assertActive(): void {
    if (!this.#active) throw new Error("PluginHost not activated");
  }
}

function claim(owners: Map<string, string>, name: string, pluginId: string, what: string): void {
  const owner = owners.get(name);
  if (owner !== undefined) {
    throw new Error(`${what} ${name} claimed by both ${owner} and ${pluginId}`);
  }
  owners.set(name, pluginId);
}

function checkTools(manifest: PluginManifest, tools: ToolDefinition[]): void {
  const returned = new Set(tools.map((tool) => tool.name));
  const declared = new Set(manifest.tools.map((tool) => tool.name));
  if (returned.size === declared.size && [...returned].every((name) => declared.has(name))) return;
  throw new Error(
    `${manifest.id}: activate() returned tools [${[...returned].join(",")}] but manifest declares [${[...declared].join(",")}]`,
  );
}
