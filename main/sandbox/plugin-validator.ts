// Checks a data plugin before it is installed. The scripts are only tried if all else is right.

import type { JsonSchema } from "../../shared/agent.ts";
import type { CapabilityGrant } from "../../shared/grants.ts";
import {
  type DocType,
  type ManifestTool,
  type PluginManifest,
  UI_FILTER_OPS,
  UI_INPUTS,
  type UiComponent,
  type UiFilter,
  type UiFormField,
  type UiView,
} from "../../shared/ui-views.ts";
import { timeMs } from "../../shared/time.ts";
import { errorText, PluginError } from "../lib/errors.ts";
import { validateManifest } from "../tools/manifest.ts";
import { choiceProp, textProp } from "../tools/value-schemas.ts";
import { forbiddenIn, PLUGIN_TYPE, SCRIPT_TYPE } from "./grants.ts";
import {
  allHooks,
  areHooks,
  otherFamily,
  type PluginCandidate,
  type PluginHooks,
} from "./installed-plugins.ts";
import type { ValidateScript } from "./script-validator.ts";
import { type Code, codeOf } from "./versioned.ts";

/**
 * One to 32 characters: a small letter or digit, then up to 31 more that may also be hyphens.
 * "my-habits" passes; "-habits" and "My" don't.
 */
const PLUGIN_ID_RE = /^[a-z0-9][a-z0-9-]{0,31}$/;

const time = textProp();
const TIMER_PARAMS_SCHEMA: JsonSchema = {
  type: "object",
  properties: { firedAt: time, scheduledFor: time },
  required: ["firedAt", "scheduledFor"],
};
/**
 * Only id and kind are certain to be there, so a change script has to cope without type and title.
 */
const CHANGE_PARAMS_SCHEMA: JsonSchema = {
  type: "object",
  properties: {
    id: textProp(),
    kind: choiceProp(["create", "update", "delete"]),
    type: textProp(),
    title: textProp(),
  },
  required: ["id", "kind"],
};

interface PluginValidation {
  /**
   * Callers must look here first, because impls may hold scripts even when there are problems.
   */
  problems: string[];
  warnings: string[];
  /**
   * Filled only by checkScripts, with the scripts that were handed to validateScript. It is empty
   * if the shape was already wrong.
   */
  impls: Record<string, Code>;
}

export type ValidatePlugin = (candidate: PluginCandidate) => Promise<PluginValidation>;

interface PluginValidatorOptions {
  validateScript: ValidateScript;
  /**
   * The plugin's id is passed along so that the answer can differ for the plugin that holds the
   * name itself, as when it is installed again.
   */
  isToolNameTaken: (name: string, pluginId: string) => boolean;
  reservedDocTypes: () => readonly string[];
  reservedViewIds: (pluginId: string) => readonly string[];
}

/**
 * Throws for the document types first, so a grant that breaks both rules reports only those. The
 * installer calls this directly, while shapeProblems turns the error into a problem.
 */
export function assertPluginGrantAllowed(grant: CapabilityGrant): void {
  const { docTypes, tools } = forbiddenIn(grant);
  if (docTypes.length) {
    throw new PluginError(`plugin grants may not include docTypes: ${docTypes.join(", ")}`);
  }
  if (tools.length) {
    throw new PluginError(`plugin grants may not include tools: ${tools.join(", ")}`);
  }
}

export function createDataPluginValidator(options: PluginValidatorOptions): ValidatePlugin {
  return async (candidate) => {
    // The order matters: checkScripts reads manifest.tools and the hooks without guards, and can
    // do so only because a candidate with a wrong shape has been returned by then.
    const problems = shapeProblems(candidate, options);
    if (problems.length) return { problems, warnings: [], impls: {} };
    return checkScripts(candidate, options);
  };
}

function shapeProblems(candidate: PluginCandidate, options: PluginValidatorOptions): string[] {
  const { manifest, impls, hooks, grant } = candidate;
  // Problems found here don't end the function, so that the author gets them all at once. The
  // lines below must therefore cope with a malformed manifest, which is why they use listOf and
  // optional chaining.
  const problems = manifestProblems(manifest);
  const docTypes = listOf<DocType>(manifest?.docTypes);
  const tools = listOf<ManifestTool>(manifest?.tools);
  const views = listOf<UiView>(manifest?.ui?.views);

  if (!PLUGIN_ID_RE.test(String(manifest?.id))) {
    problems.push(`plugin id must match ${PLUGIN_ID_RE.source}`);
  }
  try {
    assertPluginGrantAllowed(grant);
  } catch (error) {
    problems.push(errorText(error));
  }
  for (const type of docTypes.map((docType) => docType?.type)) {
    if (type === PLUGIN_TYPE || type === SCRIPT_TYPE) problems.push(`docType ${type} is reserved`);
    else if (options.reservedDocTypes().includes(type)) {
      problems.push(`docType ${type} is already owned by another plugin`);
    }
  }
  for (const id of views.map((view) => view?.id)) {
    if (options.reservedViewIds(manifest.id).includes(id)) {
      problems.push(`ui view id ${id} is already owned by another plugin`);
    }
  }
  const fields = views.flatMap((view) => listOf<UiFormField>(view?.form?.fields));
  for (const { label, input, target } of fields) {
    if (!UI_INPUTS.includes(input)) {
      problems.push(`form field ${label}: input must be one of ${UI_INPUTS.join(", ")}`);
    }
    // With another target, the screen would never show what the user types.
    if (target !== "title" && target !== "data") {
      problems.push(`form field ${label}: target must be "title", or "data" for data.<key>`);
    }
  }
  // Filters sit in the components of both panels of a view, the widget and the full view, so both
  // are gathered before the operators are checked.
  const filters = views
    .flatMap((view) => [view?.widget, view?.view])
    .flatMap((panel) => listOf<UiComponent>(panel?.components))
    .flatMap((component) => listOf<UiFilter>(component?.source?.where));
  // An unknown operator would match no document.
  if (filters.some((filter) => !UI_FILTER_OPS.includes(filter?.op))) {
    problems.push(`the op of a filter must be one of ${UI_FILTER_OPS.join(", ")}`);
  }
  for (const name of tools.map((tool) => String(tool?.name))) {
    const family = otherFamily(name);
    if (family) problems.push(`tool name ${name} may not begin with ${family}`);
  }
  problems.push(...hookProblems(hooks, grant));

  // A tool's script is stored under the tool's name and a hook's under its impl. With a tool "add"
  // and a hook "tick", an impl "old" is reported, which catches misspelt names. Hooks of the wrong
  // shape are left out here, as allHooks can't be relied on to read them; hookProblems has
  // reported them already.
  const named = [...tools, ...(areHooks(hooks) ? allHooks(hooks) : [])].map((entry) =>
    "impl" in entry ? entry.impl : entry.name,
  );
  for (const name of Object.keys(impls)) {
    if (!named.includes(name)) {
      problems.push(`impl "${name}" is neither a declared tool nor a hook`);
    }
  }
  return problems;
}

function manifestProblems(manifest: PluginManifest): string[] {
  // A manifest so malformed that the validation itself throws is reported like any other problem,
  // so the remaining checks still run.
  try {
    return validateManifest(manifest);
  } catch (error) {
    return [`manifest validation failed: ${errorText(error)}`];
  }
}

const HOOK_FIELDS: Record<string, string[]> = {
  timers: ["impl", "at", "everySeconds", "effects"],
  onChange: ["impl", "docTypes"],
};

/** A hook with a misspelt field, such as "doc_types", would run after every change. */
function hasUnknownField(hooks: PluginHooks = {}): boolean {
  return Object.entries(hooks).some(([kind, list]: [string, object[]]) => {
    // The own-key test keeps a kind such as "constructor" from finding an inherited member. An
    // unknown kind gets an empty list and is refused below, even if it holds no hooks.
    const known = Object.hasOwn(HOOK_FIELDS, kind) ? HOOK_FIELDS[kind]! : [];
    return !known.length || list.flatMap(Object.keys).some((field) => !known.includes(field));
  });
}

function hookProblems(hooks: PluginHooks | undefined, grant: CapabilityGrant): string[] {
  // areHooks has to come first, because hasUnknownField calls flatMap on each list. Missing hooks
  // have no entries and so no unknown fields.
  if (!areHooks(hooks) || hasUnknownField(hooks)) {
    return [
      "hooks must be {timers: [{impl, at?, everySeconds?: number, effects?: []}], onChange: [{impl, docTypes?: []}]}",
    ];
  }
  // Only timers need more checks; the change hooks are done once their shape is right.
  return (hooks?.timers ?? []).flatMap(({ impl, at, everySeconds, effects }) => {
    const problems: string[] = [];
    if (at === undefined && everySeconds === undefined) {
      problems.push(`timer hook ${impl} needs at (ISO-8601) and/or everySeconds`);
    }
    // Written as a negation so that NaN is refused too: NaN > 0 is false, but so is NaN <= 0.
    if (everySeconds !== undefined && !(everySeconds > 0)) {
      problems.push(`timer hook ${impl}: everySeconds must be positive`);
    }
    if (at !== undefined && Number.isNaN(timeMs(at))) {
      problems.push(`timer hook ${impl}: at must be ISO-8601`);
    }
    // A timer can't have more effects than its plugin. With ["sound"] granted, a timer with
    // ["sound", "x"] gets a problem for "x"; a grant without effects refuses each one.
    for (const effect of effects ?? []) {
      if (!grant.effects?.some((granted) => granted === effect)) {
        problems.push(`timer hook ${impl} declares effect ${effect} outside the plugin grant`);
      }
    }
    return problems;
  });
}

const withoutScript = (name: string) =>
  `has no implementation script; impls must have {"${name}": {"source": "…"}}`;

async function checkScripts(
  { manifest, impls, hooks, grant }: PluginCandidate,
  { validateScript, isToolNameTaken }: PluginValidatorOptions,
): Promise<PluginValidation> {
  // Filled step by step by check. One bad script doesn't stop the others from being tried, so a
  // single call reports the problems of them all.
  const found: PluginValidation = { problems: [], warnings: [], impls: {} };
  const check = async (name: string, description: string, paramsSchema: JsonSchema) => {
    // The assertion holds because check is called only after hasScript has said yes.
    const { source } = impls[name]!;
    const result = await validateScript({ name, description, paramsSchema, source, grant });
    found.problems.push(...result.problems.map((text) => `${name}: ${text}`));
    found.warnings.push(...result.warnings.map((text) => `${name}: ${text}`));
    // Stored even if the script had problems; it is the list of problems that keeps it from being
    // installed.
    found.impls[name] = codeOf(source, result.compiledSource);
  };
  // Without the own-key test, a tool named "constructor" would seem to have an entry, inherited
  // from Object.
  const hasScript = (name: string) =>
    Object.hasOwn(impls, name) && typeof impls[name]?.source === "string";

  // The set makes sure that a script shared by several hooks is tried once, not once per hook.
  for (const impl of new Set(allHooks(hooks).map((hook) => hook.impl))) {
    if (!hasScript(impl)) {
      found.problems.push(`hook ${impl} ${withoutScript(impl)}`);
      continue;
    }
    const isTimer = hooks?.timers?.some((hook) => hook.impl === impl);
    await check(impl, `hook ${impl}`, isTimer ? TIMER_PARAMS_SCHEMA : CHANGE_PARAMS_SCHEMA);
  }
  for (const { name, description, inputSchema } of manifest.tools) {
    // Asked before the script is looked at, so a tool whose name is taken costs no trial run.
    if (isToolNameTaken(name, manifest.id)) {
      found.problems.push(`tool name ${name} is already taken`);
    } else if (!hasScript(name)) {
      found.problems.push(`tool ${name} ${withoutScript(name)}`);
    } else {
      await check(name, description, inputSchema);
    }
  }
  return found;
}

/**
 * Anything but an array counts as empty. The entries themselves are not checked, despite the type,
 * so callers that run before validation has passed must expect null among them.
 */
function listOf<Entry>(value: unknown): Entry[] {
  return Array.isArray(value) ? (value as Entry[]) : [];
}
