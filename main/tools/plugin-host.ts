// Activates plugins over one document store. It makes sure that no two of them use the same
// document type, screen or tool name.

import type { Document } from "../../shared/documents.ts";
import type { SharedPlace } from "../../shared/sharing.ts";
import type { HostedUiView, PluginManifest } from "../../shared/ui-views.ts";
import type { ToolDefinition } from "./tool-registry.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { validateManifest } from "./manifest.ts";

export interface PluginContext {
  store: DocumentStore;
  /** The shares whose people can read the document. */
  sharesOf?: ((document: Document) => SharedPlace[]) | undefined;
}

export interface PluginDefinition {
  manifest: PluginManifest;
  /** Must return exactly the tools that the manifest declares. */
  activate(context: PluginContext): ToolDefinition[];
}

export interface ToolSet {
  tools: ToolDefinition[];
  uiViews: HostedUiView[];
  docTypes: string[];
}

/**
 * Plugins are handled in the order given, and the first problem throws, so the caller gets either
 * the whole set or nothing. The manifest is validated before activate() runs, because the later
 * steps read its lists. By the time a plugin is refused, those before it have been activated.
 */
export function activatePlugins(plugins: PluginDefinition[], context: PluginContext): ToolSet {
  const types = new Map<string, string>();
  const views = new Map<string, string>();
  const names = new Map<string, string>();
  const set: ToolSet = { tools: [], uiViews: [], docTypes: [] };
  for (const plugin of plugins) {
    const { manifest } = plugin;
    const { id: pluginId, docTypes, ui } = manifest;
    const problems = validateManifest(manifest);
    if (problems.length) {
      throw new Error(`invalid manifest for ${pluginId || "?"}: ${problems.join("; ")}`);
    }
    const tools = plugin.activate(context);
    checkTools(manifest, tools);
    // Each kind of name has its own map, so a tool may be called like a document type.
    for (const { type } of docTypes) claim(types, type, pluginId, "doc type");
    for (const { id } of ui?.views ?? []) claim(views, id, pluginId, "ui view id");
    for (const { name } of tools) claim(names, name, pluginId, "tool");
    set.tools.push(...tools);
    // The views are copied to carry their plugin's id, which leaves the manifest unchanged.
    set.uiViews.push(...(ui?.views ?? []).map((view) => ({ ...view, pluginId })));
    set.docTypes.push(...docTypes.map(({ type }) => type));
  }
  return set;
}

/**
 * The first claim stands. A second one throws even if it comes from the same plugin.
 */
function claim(owners: Map<string, string>, name: string, pluginId: string, what: string): void {
  const owner = owners.get(name);
  if (owner !== undefined) {
    throw new Error(`${what} ${name} claimed by both ${owner} and ${pluginId}`);
  }
  owners.set(name, pluginId);
}

/**
 * Order doesn't matter, and a set hides duplicates: [x, x] passes for a declared [x], but then
 * claim() throws at the second x.
 */
function checkTools(manifest: PluginManifest, tools: ToolDefinition[]): void {
  const returned = new Set(tools.map((tool) => tool.name));
  const declared = new Set(manifest.tools.map((tool) => tool.name));
  // With equal sizes, checking one direction is enough.
  if (returned.size === declared.size && [...returned].every((name) => declared.has(name))) return;
  throw new Error(
    `${manifest.id}: activate() returned tools [${[...returned].join(",")}] but manifest declares [${[...declared].join(",")}]`,
  );
}
