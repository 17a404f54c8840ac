// What saved scripts and installed plugins have in common: code, a grant and a short history.

import type { Document, DocumentData } from "../../shared/documents.ts";
import type { CapabilityGrant, GrantRequest } from "../../shared/grants.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { SerialQueue } from "../lib/async.ts";
import { PluginError } from "../lib/errors.ts";
import { isGiven } from "../tools/arguments.ts";
import {
  BE_OFFERED,
  type ConfirmGrant,
  EMPTY_GRANT,
  grantExpansions,
  RUN_ALONE,
  RUN_HERE,
  unapproved,
} from "./grants.ts";
import type { SandboxError } from "./types.ts";

const KEPT_VERSIONS = 20;

export type Code = {
  /** The code as it was written, with types. */
  source: string;
  compiledSource?: string;
  /** The source from which `compiledSource` was made. */
  compiledFrom?: string;
};

export function codeOf(source: string, compiledSource: string | undefined): Code {
  return { source, ...(compiledSource !== undefined && { compiledSource, compiledFrom: source }) };
}

/** If somebody has changed the source in the document itself, it runs as it is. */
export function runnableText({ source, compiledSource, compiledFrom }: Code): string {
  return compiledSource !== undefined && compiledFrom === source ? compiledSource : source;
}

export interface Version {
  version: number;
  savedAt: string;
  note?: string;
}

/** Whether the versions have the right form. Other devices may have written anything. */
export function isHistory({ version, versions }: DocumentData): boolean {
  if (typeof version !== "number") return false;
  if (!isGiven(versions)) return true;
  return (
    Array.isArray(versions) &&
    versions.every(
      (entry: Partial<Version> | null) =>
        typeof entry?.version === "number" &&
        typeof entry.savedAt === "string" &&
        isAbsentOr("string", entry.note),
    )
  );
}

export function isAbsentOr(kind: "string" | "number", value: unknown): boolean {
  return !isGiven(value) || typeof value === kind;
}

export function isTextList(value: unknown): boolean {
  if (!isGiven(value)) return true;
  return Array.isArray(value) && value.every((entry) => typeof entry === "string");
}

export function withVersion<Entry extends Version>(
  earlier: readonly Entry[] | undefined,
  entry: Entry,
): Entry[] {
  return [...(earlier ?? []), entry].slice(-KEPT_VERSIONS);
}

/**
 * If two devices save the same name while offline, the newer document stays and the other becomes
 * part of its history. Only what never changes decides this, so that all devices do the same.
 */
export function joinNamesakes(
  store: DocumentStore,
  documents: readonly Document<{ version: number; versions: Version[] }>[],
): void {
  for (const [, namesakes] of Map.groupBy(documents, ({ title }) => title)) {
    if (namesakes.length === 1) continue;
    const age = ({ createdAt, id }: Document) => createdAt + id;
    const [kept, ...others] = namesakes.sort((a, b) => (age(a) < age(b) ? 1 : -1));
    const own = kept!.data.versions ?? [];
    const earlier = others
      .flatMap(({ data }) => data.versions ?? [])
      .filter(({ savedAt }) => !own.some((version) => version.savedAt === savedAt));
    const versions = [...earlier, ...own].map((entry, at) => ({ ...entry, version: at + 1 }));
    store.transaction(() => {
      store.update(kept!.id, {
        data: {
          ...kept!.data,
          version: versions.length,
          versions: versions.slice(-KEPT_VERSIONS),
        },
      });
      for (const { id } of others) store.delete(id);
    });
  }
}

export function keptVersion<Entry extends Version>(
  versions: readonly Entry[] | undefined,
  wanted: unknown,
  what: string,
): Entry {
  const found = versions?.find(({ version }) => version === Number(wanted));
  if (found) return found;
  const kept = (versions ?? []).map(({ version }) => version).join(", ");
  throw new PluginError(`${what} has no version ${String(wanted)} (kept: ${kept})`);
}

export function versionList(versions: readonly Version[] | undefined): Version[] {
  return (versions ?? []).map(({ version, savedAt, note }) => ({ version, savedAt, note }));
}

/**
 * Throws if the user declines. New code is always asked about: even without any rights, it tells the
 * assistant on all computers when to use it. Code that runs by itself can't ask them before it deletes something,
 * so they are asked about each change of such code, unless it only reaches documents of its plugin.
 */
export async function confirmExpansion(
  confirm: ConfirmGrant,
  approved: CapabilityGrant | undefined,
  request: Omit<GrantRequest, "expansions">,
  { isOthersCode = false, runsAlone = false } = {},
): Promise<void> {
  const { grant, review } = request;
  const own = review?.docTypes ?? [];
  const canHarm = grant.tools.length > 0 || grant.docTypes.some((type) => !own.includes(type));
  const warnings = [
    ...(isOthersCode ? [RUN_HERE] : []),
    ...(runsAlone && canHarm ? [RUN_ALONE] : []),
  ];
  const added = grantExpansions((!warnings.length && approved) || EMPTY_GRANT, grant);
  const asked = [...warnings, ...added];
  const expansions = asked.length || approved ? asked : [BE_OFFERED];
  if (expansions.length === 0 || (await confirm({ ...request, expansions }))) return;
  const what = request.review ? "plugin " : "";
  throw new PluginError(
    `user declined the capability grant for ${what}"${request.scriptName}" (${expansions.join("; ")})`,
  );
}

/** A failed run as the error of a tool. It is tried again only if that can help. */
export class FailedRun extends Error {
  readonly permanent: boolean;

  constructor(name: string, { kind, message, permanent }: SandboxError) {
    super(`${name} failed (${kind}): ${message}`);
    this.permanent = permanent;
  }
}

/** Saves of the same name wait for each other, even while the user thinks about the first. */
export class SavesByName {
  readonly #queues = new Map<string, SerialQueue>();

  async run<T>(name: string, save: () => Promise<T>): Promise<T> {
    const key = name.toLowerCase();
    const queue = this.#queues.get(key) ?? new SerialQueue();
    this.#queues.set(key, queue);
    try {
      return await queue.run(save);
    } finally {
      if (!queue.busy) this.#queues.delete(key);
    }
  }
}

/** Whether the code in this document may run here. It may come from other people. */
export type IsTrusted = (document: Document) => boolean;

/** Whether that version has no code of other people. */
export type IsOwnVersion = (document: Document, version: DocumentData) => boolean;

/**
 * The grant that this user has already allowed. Others can write any `approvedGrant` into a shared
 * document, so it only counts if this user trusts the document.
 */
export function approvedBefore(
  existing: Document<{ grant: CapabilityGrant; approvedGrant: CapabilityGrant }> | undefined,
  isTrusted: IsTrusted,
): CapabilityGrant | undefined {
  const isAgreed = existing && isTrusted(existing) && unapproved(existing.data).length === 0;
  return isAgreed ? existing.data.grant : undefined;
}

export function assertTrusted(isTrusted: IsTrusted, document: Document, what: string): void {
  if (isTrusted(document)) return;
  throw new PluginError(
    `${what} came from elsewhere, and the user has not allowed it on this device`,
  );
}
