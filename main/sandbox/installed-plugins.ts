// Data plugins, with which the assistant extends the application. A plugin is one document with a
// manifest, scripts and a grant.

import { rulesOf } from "../../shared/document-types.ts";
import type { Document } from "../../shared/documents.ts";
import type { CapabilityGrant, PluginRow } from "../../shared/grants.ts";
import type { HostedUiView, ManifestTool, PluginManifest } from "../../shared/ui-views.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { PluginError } from "../lib/errors.ts";
import { paramsOf } from "../tools/arguments.ts";
import { validateManifest } from "../tools/manifest.ts";
import type { CallInChat, ToolDefinition } from "../tools/tool-registry.ts";
import { type EFFECT_KINDS, PLUGIN_TYPE, unapproved } from "./grants.ts";
import { isGrant, type CodeContext } from "./saved-scripts.ts";
import {
  assertTrusted,
  type Code,
  FailedRun,
  isAbsentOr,
  isHistory,
  isTextList,
  runnableText,
  type Version,
  versionList,
} from "./versioned.ts";

/**
 * With `at` alone the timer runs once, with `everySeconds` alone it repeats from when its job is
 * made, and with both it starts at `at` and repeats from there. A timer with neither gets no job.
 */
export interface TimerHook {
  /** The name of the script that it runs. */
  impl: string;
  /** When it runs for the first time, or the only time. */
  at?: string;
  /**
   * Must be above 0 and below the limit in hook-jobs.ts. A number outside that range costs only
   * this timer its job, while a value of another type makes the whole plugin count as damaged.
   */
  everySeconds?: number;
  /**
   * Compared in order with those of the waiting job, so even a new order replaces the job, and an
   * interval without `at` then begins anew.
   */
  effects?: (typeof EFFECT_KINDS)[number][];
}

export interface ChangeHook {
  impl: string;
  /** When absent, the hook runs after every change. */
  docTypes?: string[];
}

export interface PluginHooks {
  timers?: TimerHook[];
  onChange?: ChangeHook[];
}

/** Names the device that runs a plugin's timers. */
export interface TimersOn {
  /** A device gets a new id at each sign-in. */
  device: string;
  /**
   * Tells one's own devices from other people's when timers are taken over, since only one's own
   * can be looked up as removed.
   */
  account: string;
  /** When the device took over from another. Timers that should have run before start then. */
  from?: string;
}

export interface PluginCandidate {
  manifest: PluginManifest;
  impls: Record<string, { source: string }>;
  hooks?: PluginHooks;
  grant: CapabilityGrant;
}

type PluginVersion = PluginCandidate & Version;

export type PluginData = {
  manifest: PluginManifest;
  /** The scripts, by the name of their tool or hook. */
  impls: Record<string, Code>;
  hooks?: PluginHooks;
  grant: CapabilityGrant;
  /**
   * Compared with `grant` but never handed to a run. If `grant` has tools a and b and this has
   * only a, the plugin stays out of use until b is approved; the other way round nothing is
   * missing.
   */
  approvedGrant: CapabilityGrant;
  learned?: { from: string; summary: string };
  /**
   * Holds names, not positions. A timer and a change hook that share a script are therefore
   * switched off together.
   */
  disabled?: { tools?: string[]; hooks?: string[] };
  enabled: boolean;
  timersOn?: TimersOn;
  /** Timers with a given time that have run, or at least begun to. */
  begun?: string[];
  version: number;
  versions: PluginVersion[];
};

export type PluginDocument = Document<PluginData>;

export function allHooks({ timers = [], onChange = [] }: PluginHooks = {}) {
  return [...timers, ...onChange];
}

/**
 * The title of a plugin document is its manifest id, which is why a search by title is enough. A
 * damaged document with that title is passed over in favour of the next valid one.
 */
export function findPlugin(store: DocumentStore, id: string): PluginDocument | undefined {
  return id ? store.list({ type: PLUGIN_TYPE, title: id }).find(isPluginDocument) : undefined;
}

export function requirePlugin(store: DocumentStore, id: string): PluginDocument {
  const plugin = findPlugin(store, id);
  if (!plugin) throw new PluginError(`no installed plugin "${id}"`);
  return plugin;
}

/** Leaves out damaged plugins. Another device or person may have written anything into them. */
export function installedPlugins(store: DocumentStore): PluginDocument[] {
  return store.list({ type: PLUGIN_TYPE }).filter(isPluginDocument);
}

/**
 * The order matters: the manifest is validated before its document types are read, and each later
 * check runs only if those before it passed.
 */
function isPluginDocument(document: Document): document is PluginDocument {
  const { manifest, impls, hooks, grant, approvedGrant, disabled, learned, enabled } =
    document.data as Partial<PluginData>;
  // Some damage shows only as an exception. With `hooks: null`, for instance, the default in
  // `areHooks` doesn't apply and taking it apart throws, which must count as damaged and not break
  // the whole list.
  try {
    const lists = [disabled?.tools, disabled?.hooks, learned && [learned.from, learned.summary]];
    return (
      validateManifest(manifest as PluginManifest).length === 0 &&
      manifest?.id === document.title &&
      // Otherwise a plugin's form could create jobs, which have all rights of the assistant.
      !manifest.docTypes.some(({ type }) => rulesOf(type).runs) &&
      typeof impls === "object" &&
      typeof enabled === "boolean" &&
      areHooks(hooks) &&
      isGrant(grant) &&
      isGrant(approvedGrant) &&
      lists.every(isTextList) &&
      isHistory(document.data)
    );
  } catch {
    return false;
  }
}

/**
 * The lists are checked first because `allHooks` spreads them, and each entry's `impl` next, so
 * that a null entry fails there before the last two checks take it apart. Whether a time makes
 * sense is left to hook-jobs.ts.
 */
export function areHooks({ timers = [], onChange = [] }: PluginHooks = {}): boolean {
  return (
    [timers, onChange].every(Array.isArray) &&
    allHooks({ timers, onChange }).every((hook) => typeof hook?.impl === "string") &&
    onChange.every(({ docTypes }) => isTextList(docTypes)) &&
    timers.every(
      ({ at, everySeconds, effects }) =>
        isAbsentOr("string", at) && isAbsentOr("number", everySeconds) && isTextList(effects),
    )
  );
}

/**
 * Tools, views, search scopes and change hooks all come through here, so a plugin whose grant has
 * grown loses them together until the user approves. Timer jobs don't: they may exist meanwhile,
 * and `readyHook` refuses them when they run.
 */
function enabledPlugins({
  store,
  isTrusted,
}: Pick<CodeContext, "store" | "isTrusted">): PluginDocument[] {
  return installedPlugins(store).filter(
    (plugin) => plugin.data.enabled && unapproved(plugin.data).length === 0 && isTrusted(plugin),
  );
}

export function pluginSummary({ data }: PluginDocument) {
  const { manifest, version, enabled, grant, learned, disabled } = data;
  return {
    id: manifest.id,
    name: manifest.name,
    description: manifest.description,
    version,
    enabled,
    tools: manifest.tools.map(({ name }) => name),
    grant,
    learned,
    disabled,
  };
}

/** A plugin's own tool must not look like one of a connection, or one that manages scripts. */
const OTHER_FAMILIES = ["mcp__", "script_", "plugin_"];

/**
 * Returns the prefix that matched, so "script__tea" gives "script_".
 */
export function otherFamily(toolName: string): string | undefined {
  return OTHER_FAMILIES.find((prefix) => toolName.startsWith(prefix));
}

export function dataPluginTools(context: CodeContext): ToolDefinition[] {
  const tools = enabledPlugins(context).flatMap(({ id, data }) =>
    data.manifest.tools
      .filter(({ name }) => !data.disabled?.tools?.includes(name) && !otherFamily(name))
      .map((tool) => scriptBackedTool(id, data.manifest.id, tool, context)),
  );
  // Two computers may have taken one name without hearing of each other. What is meant for one of these
  // tools must not go to the other, so neither is offered.
  const namesakes = Map.groupBy(tools, ({ name }) => name);
  // Disabled tools were dropped before the count. If two plugins both have a tool `brew`,
  // switching it off in one of them brings back the other's.
  return tools.filter(({ name }) => namesakes.get(name)!.length === 1);
}

function scriptBackedTool(
  documentId: string,
  pluginId: string,
  { name, description, inputSchema, outputSchema }: ManifestTool,
  context: CodeContext,
): ToolDefinition {
  return {
    name,
    description,
    inputSchema,
    outputSchema,
    pluginId,
    runsOnce: true,
    // The list of tools may be older than the call, so the plugin is read and checked again. Only
    // its document id is kept from the time of listing, along with what the manifest said about
    // the tool.
    async execute(input, call) {
      const plugin = context.store.get(documentId);
      if (!plugin || !isPluginDocument(plugin)) {
        throw new PluginError(`plugin ${pluginId} was uninstalled`);
      }
      assertCanRun(plugin, context);
      const { disabled, impls } = plugin.data;
      if (disabled?.tools?.includes(name)) {
        throw new PluginError(`tool ${name} was disabled by the user`);
      }
      const impl = implOf(impls, name);
      if (!impl) throw new PluginError(`${pluginId}: tool ${name} has no implementation`);
      // A function, so that each time it is asked it sees the present state: it turns false when
      // the call is aborted, the plugin is removed or switched off, or this tool is disabled.
      const isWanted = () => !call.signal?.aborted && isOn(context, plugin, "tools", name);
      const params = paramsOf(input, inputSchema, call);
      const runName = `${pluginId}.${name}`;
      return runImpl(context, plugin, runName, impl, params, isWanted, call.inChat);
    },
  };
}

export async function runDataPluginHook(
  context: CodeContext,
  pluginId: string,
  hook: string,
  params: unknown,
): Promise<unknown> {
  const { plugin, impl } = readyHook(context, pluginId, hook);
  const isWanted = () => isOn(context, plugin, "hooks", hook);
  return runImpl(context, plugin, `${pluginId}#${hook}`, impl, params, isWanted);
}

/**
 * Does all the checks of a hook run without starting it. The first that fails decides the message:
 * not installed, disabled, unapproved, not trusted, hook disabled, no script.
 */
export function readyHook(context: CodeContext, pluginId: string, hook: string) {
  const plugin = requirePlugin(context.store, pluginId);
  assertCanRun(plugin, context);
  const { disabled, impls } = plugin.data;
  if (disabled?.hooks?.includes(hook)) {
    throw new PluginError(`${pluginId}: hook ${hook} was disabled by the user`);
  }
  const impl = implOf(impls, hook);
  if (!impl) throw new PluginError(`${pluginId}: no hook implementation "${hook}"`);
  return { plugin, impl };
}

/**
 * The same conditions as in `enabledPlugins`, but with a reason for the caller. A condition added
 * to one belongs in the other too, or tools would be offered that then refuse to run.
 */
function assertCanRun(plugin: PluginDocument, { isTrusted }: CodeContext): void {
  const { manifest, enabled } = plugin.data;
  if (!enabled) throw new PluginError(`plugin ${manifest.id} is disabled`);
  if (unapproved(plugin.data).length) {
    throw new PluginError(`plugin ${manifest.id} has unapproved capabilities`);
  }
  assertTrusted(isTrusted, plugin, `plugin ${manifest.id}`);
}

/** Checked during a run, because the user may switch the plugin off or remove it. */
function isOn(
  { store }: CodeContext,
  { id }: PluginDocument,
  kind: "tools" | "hooks",
  name: string,
): boolean {
  // A removed plugin gives an empty object here, and `enabled` must be exactly true, so its run
  // counts as unwanted.
  const { enabled, disabled } = (store.get(id)?.data ?? {}) as Partial<PluginData>;
  return enabled === true && !disabled?.[kind]?.includes(name);
}

/**
 * A plain lookup would also find what objects inherit: a tool named "constructor" would get a
 * function instead of a script.
 */
function implOf(impls: Record<string, Code>, name: string): Code | undefined {
  return Object.hasOwn(impls, name) ? impls[name] : undefined;
}

/**
 * Runs with the plugin's `grant` as it was read at the start, so callers must have passed
 * `assertCanRun` first. An error in the script comes back as a result and is thrown here under the
 * run's name, such as "tea#boil" for a hook.
 */
async function runImpl(
  { runner }: CodeContext,
  { data }: PluginDocument,
  runName: string,
  impl: Code,
  params: unknown,
  isWanted: () => boolean,
  inChat?: CallInChat,
): Promise<unknown> {
  const code = runnableText(impl);
  const { result } = await runner.run(runName, code, data.grant, params, isWanted, inChat);
  if (!result.ok) throw new FailedRun(runName, result.error);
  return result.value;
}

export function dataPluginViews(context: Pick<CodeContext, "store" | "isTrusted">): HostedUiView[] {
  // `pluginId` comes after the spread, so a view can't claim to belong to another plugin.
  return enabledPlugins(context).flatMap(({ data: { manifest } }) =>
    (manifest.ui?.views ?? []).map((view) => ({ ...view, pluginId: manifest.id })),
  );
}

export function dataPluginSearchScopes(context: Pick<CodeContext, "store" | "isTrusted">) {
  return enabledPlugins(context)
    .map(({ data: { manifest } }) => ({
      pluginId: manifest.id,
      types: manifest.docTypes.map(({ type }) => type),
    }))
    .filter(({ types }) => types.length > 0);
}

/**
 * `docTypes` is passed on unfiltered, and the caller has to compare it with the document that
 * changed.
 */
export function dataPluginChangeHooks(context: Pick<CodeContext, "store" | "isTrusted">) {
  return enabledPlugins(context).flatMap(({ data: { manifest, hooks, disabled } }) =>
    (hooks?.onChange ?? [])
      .filter(({ impl }) => !disabled?.hooks?.includes(impl))
      .map((hook) => ({ ...hook, pluginId: manifest.id })),
  );
}

/**
 * Takes plugins that may not run as well, and says why in `enabled`, `unapproved` and
 * `fromOthers`. Absent values become null, false or empty.
 */
export function pluginRow(
  plugin: PluginDocument,
  isTrusted: CodeContext["isTrusted"],
  otherDeviceName: (on: TimersOn) => string | null,
): PluginRow {
  const { manifest, hooks = {}, disabled, learned, grant, enabled, version } = plugin.data;
  const { timersOn } = plugin.data;
  const hookRow = (impl: string, detail: string) => ({
    name: impl,
    detail,
    disabled: disabled?.hooks?.includes(impl) ?? false,
  });
  return {
    id: manifest.id,
    name: manifest.name,
    description: manifest.description ?? "",
    version,
    enabled,
    learned: learned ?? null,
    grant,
    unapproved: unapproved(plugin.data).length > 0,
    fromOthers: !isTrusted(plugin),
    tools: manifest.tools.map(({ name, description }) => ({
      name,
      detail: description,
      disabled: disabled?.tools?.includes(name) ?? false,
    })),
    hooks: [
      ...(hooks.timers ?? []).map((hook) => hookRow(hook.impl, timerDetail(hook))),
      ...(hooks.onChange ?? []).map((hook) => hookRow(hook.impl, changeDetail(hook))),
    ],
    timersOn: timersOn && hooks.timers?.length ? otherDeviceName(timersOn) : null,
    views: (manifest.ui?.views ?? []).map(({ label }) => label),
    docTypes: manifest.docTypes.map(({ type }) => type),
    versions: versionList(plugin.data.versions),
  };
}

function timerDetail({ everySeconds, at, effects }: TimerHook): string {
  // Parts that don't apply are false, undefined or 0 and get filtered out. An hourly timer with
  // one effect gives "timer every 3600s [sound]".
  return [
    "timer",
    everySeconds !== undefined && `every ${everySeconds}s`,
    at && `at ${at}`,
    effects?.length && `[${effects.join(", ")}]`,
  ]
    .filter(Boolean)
    .join(" ");
}

function changeDetail({ docTypes }: ChangeHook): string {
  return `on document change${docTypes ? ` (${docTypes.join(", ")})` : ""}`;
}
