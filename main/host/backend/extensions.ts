// Saved scripts and data plugins in an open workspace. Both are documents, which a tool, a screen
// or another device may change at any time. What was made from them is then updated.

import { join } from "node:path";
import type { AskUser, CapabilityToggle, PluginRow } from "../../../shared/grants.ts";
import { type HostedUiView, SCREEN_IDS } from "../../../shared/ui-views.ts";
import { noteHookAction } from "../../dispatch/change-hooks.ts";
import type { DocumentStore } from "../../documents/document-store.ts";
import { singleFlight } from "../../lib/async.ts";
import { errorText, PermanentError } from "../../lib/errors.ts";
import type { ToolSet } from "../../tools/plugin-host.ts";
import { ExtensionTrust } from "../../sandbox/extension-trust.ts";
import { PLUGIN_TYPE, SCRIPT_TYPE, unapproved } from "../../sandbox/grants.ts";
import { matchTimerJobs, takeOverTimers } from "../../sandbox/hook-jobs.ts";
import {
  dataPluginChangeHooks,
  dataPluginSearchScopes,
  dataPluginTools,
  dataPluginViews,
  installedPlugins,
  type PluginDocument,
  pluginRow,
  readyHook,
  requirePlugin,
  runDataPluginHook,
  type TimersOn,
} from "../../sandbox/installed-plugins.ts";
import { createDataPluginValidator } from "../../sandbox/plugin-validator.ts";
import {
  pluginsPlugin,
  reviewOf,
  setPluginCapabilityDisabled,
} from "../../sandbox/plugins-plugin.ts";
import { QuickJsSandbox } from "../../sandbox/quickjs-sandbox.ts";
import {
  nodeFetch,
  rateLimitedFetch,
  type SandboxFetch,
  SANDBOX_FETCH_PER_MINUTE,
} from "../../sandbox/sandbox-fetch.ts";
import {
  type ScriptDocument,
  savedScripts,
  savedScriptTools,
  type CodeContext,
} from "../../sandbox/saved-scripts.ts";
import { RunLog } from "../../sandbox/run-log.ts";
import { ScriptChecker } from "../../sandbox/script-checker.ts";
import { ScriptRunner } from "../../sandbox/script-runner.ts";
import { createScriptValidator } from "../../sandbox/script-validator.ts";
import { scriptsPlugin } from "../../sandbox/scripts-plugin.ts";
import { joinNamesakes } from "../../sandbox/versioned.ts";
import type { SearchService } from "../../search/search-service.ts";
import { LossQuestion } from "../../tools/loss.ts";
import type { PluginDefinition } from "../../tools/plugin-host.ts";
import type { ToolDefinition, ToolRegistry } from "../../tools/tool-registry.ts";
import { LOAD_TOOLS_NAME } from "./deferred-tools.ts";
import type { BackendAccount } from "./types.ts";

/** These tools are added to every run. A second tool with the same name would make it fail. */
const TOOLS_OF_A_RUN = [LOAD_TOOLS_NAME, "expand_result", "chat_history"];

/** Explains why a tool is missing: scripts are synced, but the connections that they use aren't. */
function whyNot(toolName: string): string {
  // The lazy group stops at the first double underscore after the prefix: "mcp__mail__send" gives
  // "mail", and "mcp__my_mail__send" gives "my_mail". Any other name has no match and adds nothing
  // to the error text.
  const connection = /^mcp__(.+?)__/.exec(toolName)?.[1];
  if (!connection) return "";
  return `: the connection "${connection}" is not there on this device just now. The user can add it under Connections.`;
}

/**
 * Requests with any method but GET are noted as actions before they are sent, so one that fails on
 * the way has been noted too.
 */
const fetchOnce: SandboxFetch = (request) => {
  if (request.method !== "GET") noteHookAction();
  return nodeFetch(request);
};

export interface ExtensionsOptions {
  documents: DocumentStore;
  registry: ToolRegistry;
  search: Pick<SearchService, "defineScope" | "listScopes" | "removeScope">;
  dataDir: string;
  account: Pick<
    BackendAccount,
    "currentAccountId" | "devices" | "readOpenWorkspace" | "remoteWrites"
  >;
  isShared: () => boolean;
  confirmGrant: AskUser;
  docsChanged: () => void;
}

/**
 * Document changes and trust answers only mark the state as outdated. The next updateIfOutdated()
 * then rebuilds trust, tools and search scopes together, so a burst of changes costs one rebuild.
 * Call start() once the application's own tools are registered, and close() at the end, after
 * which no rebuild takes place.
 */
export class Extensions {
  readonly #options: ExtensionsOptions;
  readonly #engine = new QuickJsSandbox();
  readonly #checker = new ScriptChecker();
  readonly #trust: ExtensionTrust;
  readonly #runs: RunLog;
  readonly #codeContext: CodeContext;
  /**
   * Empty until start(). The validators made in plugins() read this field through closures, so
   * they see the real values even if they were created earlier.
   */
  #builtIn: Pick<ToolSet, "docTypes" | "uiViews"> = { docTypes: [], uiViews: [] };
  /**
   * Holds just the definitions that this class registered itself. They are compared by identity,
   * both to withdraw them and to tell a plugin's own tool from somebody else's.
   */
  #tools: ToolDefinition[] = [];
  #scopes = new Set<string>();
  /**
   * Undefined means that it must be built again. #outdate() clears it at once, without waiting for
   * the next rebuild.
   */
  #changeHooks: ReturnType<typeof dataPluginChangeHooks> | undefined;
  #isOutdated = false;
  /** Some timers need a new device, but first the latest changes have to arrive. */
  #mustCatchUp = false;
  /**
   * Does nothing until start() replaces it, so close() also works on an instance that was never
   * started.
   */
  #unsubscribe = () => {};
  #closed = false;

  /** Resolves when this device knows which timers it has to run. */
  readonly catchUp = singleFlight(async () => {
    const { account } = this.#options;
    // Each failed read waits for the end of one round of remote writes and then tries again. The
    // listener removes itself when it fires, so waiting through many rounds doesn't pile up
    // listeners.
    while (!this.#closed && !(await account.readOpenWorkspace())) {
      await new Promise<void>((resolve) => {
        const stop = account.remoteWrites.onRoundEnd(() => {
          stop();
          resolve();
        });
      });
    }
    this.updateIfOutdated();
  });

  constructor(options: ExtensionsOptions) {
    const { documents: store, registry, dataDir, isShared, confirmGrant, docsChanged } = options;
    this.#options = options;
    this.#trust = new ExtensionTrust({
      file: join(dataDir, "allowed-extensions.json"),
      isShared,
      confirm: confirmGrant,
      // An answer changes what may run although no document has changed. The state is marked
      // first, so that whoever reacts to docsChanged by calling updateIfOutdated() finds work to
      // do.
      onAnswered: () => {
        this.#outdate();
        docsChanged();
      },
    });
    const runner = new ScriptRunner({
      engine: this.#engine,
      store,
      // The tool is looked up at the time of the call. A grant can outlive its tool, for example
      // when a connection is gone, and the script then gets a permanent error.
      async executeTool(name, input, { id, inChat }) {
        const tool = registry.get(name);
        if (!tool)
          throw new PermanentError(`granted tool "${name}" is not available${whyNot(name)}`);
        // The text of a note is looked at when it is written.
        if (inChat && name !== "note_update") {
          // Possible losses are worked out from a call in the form that a chat model sends, with
          // its arguments as JSON text. A null or undefined input becomes "{}".
          const call = { id, function: { name, arguments: JSON.stringify(input ?? {}) } };
          // The question is thrown before the tool executes, so nothing has happened yet when the
          // user reads it. The first loss leads and the others go along with it.
          const [loss, ...more] = registry.lossesOf(call, id, inChat) ?? [];
          if (loss) throw new LossQuestion(loss, ...more);
        }
        // This comes after the loss question, so a call that was stopped to ask the user isn't
        // noted as an action.
        if (tool.runsOnce) noteHookAction();
        // Each run is a task of its own, and doesn't know what an earlier one has read.
        return tool.execute(input, { taskId: id, callId: `script-${name}` });
      },
      fetchImpl: rateLimitedFetch(fetchOnce, { perMinute: SANDBOX_FETCH_PER_MINUTE }),
    });
    this.#runs = new RunLog({ store });
    this.#codeContext = { store, runner, isTrusted: this.#trust.isTrusted, runs: this.#runs };
  }

  plugins(): PluginDefinition[] {
    const { registry, confirmGrant } = this.#options;
    const validateScript = createScriptValidator({
      engine: this.#engine,
      check: this.#checker.check,
      lookupTool: (name) => registry.get(name),
    });
    const shared = {
      confirmGrant,
      isTrusted: this.#trust.isTrusted,
      isOwnVersion: this.#trust.isOwnVersion,
      onSaved: this.#trust.allow.bind(this.#trust),
    };
    return [
      scriptsPlugin({
        ...shared,
        runner: this.#codeContext.runner,
        runs: this.#runs,
        validate: validateScript,
      }),
      pluginsPlugin({
        ...shared,
        here: () => this.#here(),
        validate: createDataPluginValidator({
          validateScript,
          isToolNameTaken: (name, pluginId) => this.#isTaken(name, pluginId),
          reservedDocTypes: () => this.#builtIn.docTypes,
          // The plugin's own views are left out, so that a new version may keep its ids. If plugin
          // "a" has the view "board", "a" can be saved with "board" again, while for plugin "b"
          // that id is reserved.
          reservedViewIds: (pluginId) => {
            const plugins = installedPlugins(this.#options.documents);
            const others = plugins.filter(({ data }) => data.manifest.id !== pluginId);
            const views = others.flatMap(({ data }) => data.manifest.ui?.views ?? []);
            return [...SCREEN_IDS, ...[...this.#builtIn.uiViews, ...views].map(({ id }) => id)];
          },
        }),
      }),
    ];
  }

  /** Call this after registering the application's own tools, so that none of them is replaced. */
  start(builtIn: Pick<ToolSet, "docTypes" | "uiViews">): void {
    this.#builtIn = builtIn;
    const { documents, account } = this.#options;
    const stops = [
      documents.onChange(({ docType }) => {
        // Only marks. The rebuild waits for the next updateIfOutdated(), which somebody else has
        // to call.
        if (docType === SCRIPT_TYPE || docType === PLUGIN_TYPE) this.#outdate();
      }),
      account.devices.onChange(() => void this.#followDevices()),
      account.remoteWrites.onRoundEnd(() => {
        if (this.#mustCatchUp) void this.#followDevices();
      }),
    ];
    this.#unsubscribe = () => stops.forEach((stop) => stop());
    // Nothing has been built yet, and updateIfOutdated() returns at once unless the state is
    // marked.
    this.#outdate();
    this.updateIfOutdated();
  }

  updateIfOutdated(): void {
    if (!this.#isOutdated || this.#closed) return;
    // Cleared before the work and not after it, so a change that is noted during the rebuild marks
    // the state again and isn't lost.
    this.#isOutdated = false;
    const { documents } = this.#options;
    // Namesakes are joined first, because the steps below read the saved scripts and plugins again
    // and should find the joined result.
    joinNamesakes(documents, savedScripts(documents));
    joinNamesakes(documents, installedPlugins(documents));
    // Trust comes before the tools, whose code context asks isTrusted.
    this.#allowExtensions();
    this.#replaceTools([
      ...savedScriptTools(this.#codeContext),
      ...dataPluginTools(this.#codeContext),
    ]);
    this.#replaceScopes();
    // Not awaited, so callers get the new tools without waiting for timers. It handles its own
    // errors.
    void this.#followDevices();
  }

  uiViews(): HostedUiView[] {
    return [...this.#builtIn.uiViews, ...dataPluginViews(this.#codeContext)];
  }

  /** Kept, because this is called for every change of a document. */
  changeHooks() {
    this.#changeHooks ??= dataPluginChangeHooks(this.#codeContext);
    return this.#changeHooks;
  }

  runHook(pluginId: string, hook: string, params: unknown): Promise<unknown> {
    return runDataPluginHook(this.#codeContext, pluginId, hook, params);
  }

  /**
   * readyHook() reports a hook that can't run by throwing. Here the reason is dropped and only yes
   * or no remains.
   */
  hookReady(pluginId: string, hook: string): boolean {
    try {
      readyHook(this.#codeContext, pluginId, hook);
      return true;
    } catch {
      return false;
    }
  }

  pluginsList(): PluginRow[] {
    return installedPlugins(this.#options.documents).map((plugin) =>
      pluginRow(plugin, this.#trust.isTrusted, (on) => this.#otherDeviceName(on)),
    );
  }

  async pluginSetEnabled(id: string, enabled: boolean): Promise<PluginRow[]> {
    // Somebody who switches on what they once declined wants to be asked again.
    if (enabled) this.#trust.forget(requirePlugin(this.#options.documents, id));
    await this.#runPluginTool("plugin_set_enabled", { id, enabled });
    return this.pluginsList();
  }

  /**
   * This writes to the documents directly and not through a registered tool, so it has to report
   * the change itself. The other panel actions leave that to #runPluginTool().
   */
  pluginSetCapability({ id, ...capability }: CapabilityToggle): PluginRow[] {
    setPluginCapabilityDisabled(this.#options.documents, id, capability);
    this.#options.docsChanged();
    return this.pluginsList();
  }

  async pluginRollback(id: string, version: number): Promise<PluginRow[]> {
    const result = await this.#runPluginTool("plugin_rollback", { id, version });
    const { installed, problems = [] } = result as { installed?: boolean; problems?: string[] };
    // A version that fails validation comes back as a result and not as an exception. Only an
    // explicit false counts as failure: the problems "a" and "b" give "rollback failed validation:
    // a; b".
    if (installed === false) throw new Error(`rollback failed validation: ${problems.join("; ")}`);
    return this.pluginsList();
  }

  async pluginUninstall(id: string): Promise<PluginRow[]> {
    await this.#runPluginTool("plugin_uninstall", { id });
    return this.pluginsList();
  }

  /** Call this before withdrawing questions, or the user would seem to have refused. */
  stopAsking(): void {
    // Set before the trust is closed, so that updateIfOutdated() does nothing from here on and
    // can't ask new questions.
    this.#closed = true;
    this.#trust.close();
  }

  async close(): Promise<void> {
    this.stopAsking();
    this.#unsubscribe();
    await Promise.all([this.#engine.close(), this.#checker.close()]);
    // Written last, when the engine and the checker have closed, so that runs logged up to then
    // are included.
    this.#runs.write();
  }

  /**
   * Read anew each time, since the account can change while the workspace is open. A missing
   * device or account becomes an empty string.
   */
  #here(): TimersOn {
    const { account } = this.#options;
    return { device: account.devices.own ?? "", account: account.currentAccountId() ?? "" };
  }

  /**
   * Null stands for this device. The device is compared before the account, so timers set here
   * under another account still count as local. A device of another account isn't looked up by
   * name.
   */
  #otherDeviceName(on: TimersOn): string | null {
    const { account, device } = this.#here();
    if (on.device === device) return null;
    if (on.account !== account) return "somebody else's computer";
    return this.#options.account.devices.nameOf(on.device) ?? "another computer";
  }

  /** Takes over timers of devices that have left. Never rejects: the next change tries again. */
  async #followDevices(): Promise<void> {
    const { documents, account, isShared } = this.#options;
    try {
      matchTimerJobs(documents, this.#here(), Date.now());
      await takeOverTimers(documents, {
        here: this.#here(),
        // A sign-in with a locked keychain lists this device twice. The earlier entry runs nothing.
        gone: (devices) => account.devices.gone(devices, { withEarlierSelf: true }),
        catchUp: async () => {
          // If the read fails, this stays true and the takeover is told that it isn't caught up.
          // The listener from start() then calls #followDevices() after each round of remote
          // writes until a read succeeds.
          this.#mustCatchUp = !(await account.readOpenWorkspace());
          return !this.#mustCatchUp;
        },
        now: Date.now,
        // Both are needed: everything that the plugin uses is approved, and this device trusts the
        // plugin.
        mayRun: (plugin) => unapproved(plugin.data).length === 0 && this.#trust.isTrusted(plugin),
        isShared,
      });
    } catch (error) {
      // Errors after closing are expected, as the workspace is going away under the running work.
      if (!this.#closed) console.error(`[backend] timers of plugins: ${errorText(error)}`);
    }
  }

  async #runPluginTool(name: string, input: unknown): Promise<unknown> {
    const tool = this.#options.registry.get(name);
    if (!tool) throw new Error(`tool ${name} is not available`);
    const result = await tool.execute(input, { taskId: "plugin-panel", callId: name });
    // Reached only if the tool succeeded. An exception goes to the caller without a report of
    // changes.
    this.#options.docsChanged();
    return result;
  }

  #outdate(): void {
    this.#isOutdated = true;
    this.#changeHooks = undefined;
  }

  #isTaken(name: string, pluginId: string): boolean {
    const holder = this.#options.registry.get(name);
    if (TOOLS_OF_A_RUN.includes(name)) return true;
    // A name is free if nobody holds it, or if its holder was registered here for the same plugin.
    // So a plugin can be saved again with its own tools, but can't take a name from the
    // application, a script or another plugin.
    return holder !== undefined && !(this.#tools.includes(holder) && holder.pluginId === pluginId);
  }

  /** Approved scripts and plugins may run. The user is asked about some that weren't saved here. */
  #allowExtensions(): void {
    const { documents } = this.#options;
    const scripts = savedScripts(documents);
    const plugins = installedPlugins(documents);
    // Even in a private workspace, a script must not use more than was approved.
    const isApproved = ({ data }: ScriptDocument | PluginDocument) => unapproved(data).length === 0;
    const all = [...scripts, ...plugins];
    this.#trust.keepOnly(all);
    // Approved extensions fall into two groups: those that need no word from the user are allowed
    // here, and the others are asked about below. Unapproved ones get neither.
    this.#trust.allow(...all.filter((one) => isApproved(one) && !this.#trust.needsWord(one)));

    // Questions aren't awaited, so the rebuild goes on while they are open. An answer arrives
    // through onAnswered, which marks the state for another rebuild.
    const ask = (asked: Promise<void>) =>
      void asked.catch((error: unknown) => {
        console.error(`[backend] asking about an extension failed: ${errorText(error)}`);
      });
    const mustAsk = (one: ScriptDocument | PluginDocument) =>
      isApproved(one) && this.#trust.needsWord(one);
    for (const script of scripts.filter(mustAsk)) {
      const { description, grant } = script.data;
      ask(this.#trust.ask(script, { scriptName: script.title, description, grant }));
    }
    for (const plugin of plugins) {
      const { manifest, hooks, learned, grant, enabled } = plugin.data;
      // A plugin that is switched off raises no question. Switching it on changes its document,
      // and the next rebuild comes past here again.
      if (!enabled || !mustAsk(plugin)) continue;
      const review = reviewOf(manifest, hooks, learned);
      const description = manifest.description ?? "";
      ask(this.#trust.ask(plugin, { scriptName: manifest.id, description, grant, review }));
    }
  }

  #replaceTools(tools: ToolDefinition[]): void {
    const { registry } = this.#options;
    // Another tool may have the same name by now, so the definitions are compared.
    for (const tool of this.#tools) {
      if (registry.get(tool.name) === tool) registry.unregister(tool.name);
    }
    this.#tools = [];
    for (const tool of tools) {
      // Whoever holds the name first keeps it, and the later tool is skipped without an error.
      // Scripts are listed before plugins, so if both offer "report", the script's tool is
      // registered.
      if (registry.has(tool.name) || TOOLS_OF_A_RUN.includes(tool.name)) continue;
      registry.register(tool);
      this.#tools.push(tool);
    }
  }

  #replaceScopes(): void {
    const { search } = this.#options;
    for (const name of this.#scopes) search.removeScope(name);
    this.#scopes.clear();
    for (const { pluginId, types } of dataPluginSearchScopes(this.#codeContext)) {
      // A scope that exists already is kept and isn't recorded here, so the next rebuild won't
      // remove what this class didn't define.
      if (search.listScopes().includes(pluginId)) continue;
      search.defineScope(pluginId, { types, sources: ["docs"] });
      this.#scopes.add(pluginId);
    }
  }
}
