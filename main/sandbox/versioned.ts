// What saved scripts and installed plugins have in common: code that may have been compiled,
// a grant that the user confirms, and a short history.

import type { Document, DocumentData } from "../../shared/documents.ts";
import type { CapabilityGrant, GrantRequest } from "../../shared/grants.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { SerialQueue } from "../lib/async.ts";
import { PluginError } from "../lib/errors.ts";
import { isGiven } from "../tools/arguments.ts";
import { type ConfirmGrant, EMPTY_GRANT, grantExpansions, RUN_HERE, unapproved } from "./grants.ts";
import type { SandboxError } from "./types.ts";

const KEPT_VERSIONS = 20;

export type Code = {
  /** As it was written, with types. */
  source: string;
  compiledSource?: string;
  /** The source it was compiled from. */
  compiledFrom?: string;
};

export function codeOf(source: string, compiledSource: string | undefined): Code {
  return { source, ...(compiledSource !== undefined && { compiledSource, compiledFrom: source }) };
}

/** A source that was changed without a save, on another device say, runs as it stands. */
export function runnableText({ source, compiledSource, compiledFrom }: Code): string {
  return compiledSource !== undefined && compiledFrom === source ? compiledSource : source;
}

export interface Version {
  version: number;
  savedAt: string;
  note?: string;
}

/** Documents come from other devices too, and anything may be written into them. */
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
 * Two devices that save one name without knowing of each other make a document each. The one
 * made last stays, and the others go into its history. Nothing that decides this ever changes,
 * so all devices do the same.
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
  return (versions ?? []).map(({ version, savedAt, note }) => ({
    version,
    savedAt,
    ...(note !== undefined && { note }),
  }));
}

/** Asks the user about whatever the grant adds to the approved one; throws when they decline. */
export async function confirmExpansion(
  confirm: ConfirmGrant,
  approved: CapabilityGrant,
  request: Omit<GrantRequest, "expansions">,
  { isOthersCode = false } = {},
): Promise<void> {
  const expansions = isOthersCode
    ? [RUN_HERE, ...grantExpansions(EMPTY_GRANT, request.grant)]
    : grantExpansions(approved, request.grant);
  if (expansions.length === 0 || (await confirm({ ...request, expansions }))) return;
  const what = request.review ? "plugin " : "";
  throw new PluginError(
    `user declined the capability grant for ${what}"${request.scriptName}" (${expansions.join("; ")})`,
  );
}

/** A failed run as the error of a tool, which is tried again only when that can help. */
export class FailedRun extends Error {
  readonly permanent: boolean;

  constructor(name: string, { kind, message, permanent }: SandboxError) {
    super(`${name} failed (${kind}): ${message}`);
    this.permanent = permanent;
  }
}

/** Saves of one name wait for each other, however long the user thinks about the first. */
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

/** Whether code of this document may run here; some came from other people. */
export type IsTrusted = (document: Document) => boolean;

/** Whether bringing back that version of the document brings no code of others. */
export type IsOwnVersion = (document: Document, version: DocumentData) => boolean;

/**
 * What this user has allowed so far: the grant that they saw with the code. Others can write
 * any `approvedGrant` into a shared document.
 */
export function approvedBefore(
  existing: Document<{ grant: CapabilityGrant; approvedGrant: CapabilityGrant }> | undefined,
  isTrusted: IsTrusted,
): CapabilityGrant {
  const isAgreed = existing && isTrusted(existing) && unapproved(existing.data).length === 0;
  return isAgreed ? existing.data.grant : EMPTY_GRANT;
}

export function assertTrusted(isTrusted: IsTrusted, document: Document, what: string): void {
  if (isTrusted(document)) return;
  throw new PluginError(
    `${what} came with this shared workspace, and the user has not allowed it on this device`,
  );
}
