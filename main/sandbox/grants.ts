// What a script may use, and what of that the user hasn't allowed yet.

import { isIP } from "node:net";
import { rulesOf } from "../../shared/document-types.ts";
import type { CapabilityGrant, GrantRequest } from "../../shared/grants.ts";
import { PluginError } from "../lib/errors.ts";
import { isLocalName } from "../lib/public-fetch.ts";
import { textsOf } from "../tools/arguments.ts";

export const SCRIPT_TYPE = "script";
export const PLUGIN_TYPE = "plugin";
export const SCRIPT_TOOL_PREFIX = "script__";

export const EFFECT_KINDS = ["sound", "system-notification"] as const;
type EffectKind = (typeof EFFECT_KINDS)[number];

/** The approved grant of something that was never saved before. */
export const EMPTY_GRANT: CapabilityGrant = { tools: [], docTypes: [], network: [] };

/** An extra line in the question about code that others wrote. */
export const RUN_HERE = "run on this device";

/** What the question says about new code that may do nothing else. */
export const BE_OFFERED = "being offered to the assistant on all your computers";

/** An extra line in the question about code that a job or an event starts. */
export const RUN_ALONE = "running by itself, whatever it changes or deletes";

export type ConfirmGrant = (request: GrantRequest) => Promise<boolean>;

/** Converts a grant as the model writes it. */
export function toGrant(input: unknown): CapabilityGrant {
  const given = (input ?? {}) as Record<string, unknown>;
  const effects = (textsOf(given.effects) ?? []).map((text): EffectKind => {
    const effect = EFFECT_KINDS.find((known) => known === text);
    if (!effect) throw new PluginError(`unknown effect "${text}", only ${EFFECT_KINDS.join(", ")}`);
    return effect;
  });
  const spaces = textsOf(given.spaces);
  return {
    tools: textsOf(given.tools) ?? [],
    docTypes: textsOf(given.doc_types) ?? [],
    // With an empty list no space is allowed; without a list every space is.
    spaces,
    network: (textsOf(given.network) ?? []).map(hostOf),
    ...(effects.length > 0 && { effects }),
  };
}

/** The host as it is in requests. Models write a whole address, or "müller.example". */
function hostOf(text: string): string {
  return URL.parse(/^https?:\/\//i.test(text) ? text : `http://${text}`)?.hostname || text;
}

/** A stored grant as input, to save an earlier version again. */
export function grantInputOf({ docTypes, ...grant }: CapabilityGrant) {
  return { ...grant, doc_types: docTypes };
}

/**
 * With these a script could change its own grant, or start the assistant or other scripts. It could also
 * share another workspace than its own, or choose who answers the chat.
 */
export function forbiddenIn({ tools, docTypes }: CapabilityGrant) {
  return {
    docTypes: docTypes.filter((type) => rulesOf(type).runs),
    tools: tools.filter((name) =>
      /^(script_|plugin_|workspace_|settings_|job_schedule$)/.test(name),
    ),
  };
}

export function assertGrantAllowed(grant: CapabilityGrant): void {
  const { docTypes, tools } = forbiddenIn(grant);
  if (docTypes.length) {
    throw new PluginError(
      `grants may not include docTypes: ${docTypes.join(", ")} — a script may not start or change what runs by itself; call job_schedule, script_save or plugin_install yourself instead`,
    );
  }
  if (tools.length) {
    throw new PluginError(
      `grants may not include script/plugin tools: ${tools.join(", ")} — call them yourself, and hand the script what they gave as params`,
    );
  }
}

/** Everything that `next` allows and `previous` doesn't, in words for the user. */
export function grantExpansions(previous: CapabilityGrant, next: CapabilityGrant): string[] {
  const added = (before: readonly string[] = [], now: readonly string[] = []) =>
    now.filter((entry) => !before.includes(entry));
  const spaces = !previous.spaces
    ? []
    : next.spaces
      ? added(previous.spaces, next.spaces).map((name) => `space ${name}`)
      : ["all spaces"];
  return [
    ...(canSend(next) && !canSend(previous) ? ["sending what it reads to the internet"] : []),
    ...added(previous.tools, next.tools).map((name) => `tool ${name}`),
    ...added(previous.docTypes, next.docTypes).map(
      (type) => `reading, changing and deleting documents of type ${type}`,
    ),
    ...spaces,
    ...added(previous.network, next.network).map((host) =>
      isLocalName(host)
        ? `network access to programs on this computer or in your home network (${host})`
        : `network access to ${host}`,
    ),
    ...added(previous.effects, next.effects).map((effect) => `effect ${effect}`),
  ];
}

/**
 * These reach nothing but the workspace's own documents. Any other tool may pass on what it is given, such as
 * that of a connected service, or of another plugin, which can't have one of these names.
 */
const STAYING_TOOLS = [
  /^note_(create|get|list|update|move|delete)$/,
  /^folder_(create|list|rename|move|delete)$/,
  /^todo_(add|list|update|complete|delete)$/,
  /^list_(create|list|show|add|check|remove)$/,
  /^alarm_(create|list|update|toggle|dismiss|delete)$/,
  /^timer_(start|list|pause|resume|stop)$/,
  /^memory_(save|search|get|list|update|forget)$/,
  /^spotlight_(suggest|list|dismiss)$/,
  /^(search|event_list|job_list|job_cancel|location_current)$/,
];

const waysOut = ({ tools, network }: CapabilityGrant): string[] => [
  ...network,
  ...tools.filter((name) => !STAYING_TOOLS.some((tool) => tool.test(name))),
];

/** Whether it can reach anything but the workspace. */
export const reachesOut = (grant: CapabilityGrant): boolean => waysOut(grant).length > 0;

/** Few people see that a script with a note and a tool like `webfetch` can give the note away. */
function canSend(grant: CapabilityGrant): boolean {
  const { tools, docTypes, network } = grant;
  return reachesOut(grant) && [...tools, ...docTypes, ...network].length > waysOut(grant).length;
}

export function unapproved(data: { grant: CapabilityGrant; approvedGrant: CapabilityGrant }) {
  return grantExpansions(data.approvedGrant, data.grant);
}

export function hostAllowed(url: URL, allowlist: readonly string[]): boolean {
  const host = url.hostname.toLowerCase();
  return allowlist.some((entry) => {
    const pattern = entry.toLowerCase();
    if (!pattern.startsWith("*.")) return host === pattern;
    const suffix = pattern.slice(1);
    // "*.0.0.1" would include this computer, and "*." every host.
    if (suffix === "." || isIP(host.replace(/^\[|\]$/g, ""))) return false;
    return host.length > suffix.length && host.endsWith(suffix);
  });
}
