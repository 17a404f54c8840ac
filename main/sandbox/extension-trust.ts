// Which scripts and plugins may run on this device. In a shared workspace others can write them,
// and also write that they were approved. One that can send what it reads could also come from a computer
// that was lost, or out of an old copy after it was uninstalled. So this device has a list of its own
// that doesn't sync, with a hash of every version that this user has saved or allowed.

import { createHash } from "node:crypto";
import { PROGRAM_FIELDS } from "../../shared/document-types.ts";
import type { Document, DocumentData } from "../../shared/documents.ts";
import type { CapabilityGrant, GrantRequest } from "../../shared/grants.ts";
import { errorText } from "../lib/errors.ts";
import { readJson, writeJson } from "../lib/files.ts";
import { type ConfirmGrant, EMPTY_GRANT, grantExpansions, reachesOut, RUN_HERE } from "./grants.ts";
import type { IsOwnVersion } from "./versioned.ts";

const KEPT_MARKS = 100;

interface ExtensionTrustOptions {
  /** The file with the user's answers. */
  file: string;
  isShared: () => boolean;
  confirm: ConfirmGrant;
  onAnswered: () => void;
}

interface Answer {
  content: string;
  allowed: boolean;
  /** Hashes of the versions that were saved or allowed here, the newest last. */
  versions?: string[];
}

interface Kept {
  /** Whether other people have written into this workspace at any time. */
  wasShared?: boolean;
  /** The answers by document id. */
  answers?: Record<string, Answer>;
}

export class ExtensionTrust {
  readonly #options: ExtensionTrustOptions;
  readonly #answers: Map<string, Answer>;
  #wasShared: boolean;
  readonly #asking = new Set<string>();
  #closed = false;

  constructor(options: ExtensionTrustOptions) {
    this.#options = options;
    const { wasShared = false, answers = {} } = (readJson(options.file) ?? {}) as Kept;
    this.#wasShared = wasShared;
    this.#answers = new Map(Object.entries(answers));
  }

  /** Whether it may run here only after the user has saved or allowed it here. */
  readonly needsWord = ({ data }: Document): boolean =>
    this.hasOthers() || reachesOut(data.grant as CapabilityGrant);

  readonly isTrusted = (document: Document): boolean =>
    !this.needsWord(document) || this.#answerFor(document)?.allowed === true;

  /** Whether that version can be restored without asking the user. */
  readonly isOwnVersion: IsOwnVersion = (document, version) =>
    !this.hasOthers() ||
    (this.isTrusted(document) &&
      this.#answers.get(document.id)?.versions?.includes(versionMark(version)) === true);

  /** Whether others may have written something here, even if they have left. */
  hasOthers(): boolean {
    if (!this.#wasShared && this.#options.isShared()) {
      this.#wasShared = true;
      this.#save();
    }
    return this.#wasShared;
  }

  /** For documents that this user saved here, or that are older than the sharing. */
  allow(...documents: Document[]): void {
    this.#note(documents, true);
  }

  /** After a "no", this makes the question come again. */
  forget(document: Document): void {
    if (this.#answerFor(document)?.allowed === false) this.#answers.delete(document.id);
  }

  /** Forgets those that have gone, so that the question comes again if one of them does. */
  keepOnly(documents: Document[]): void {
    const ids = new Set(documents.map(({ id }) => id));
    const gone = this.#answers
      .keys()
      .filter((id) => !ids.has(id))
      .toArray();
    for (const id of gone) this.#answers.delete(id);
    if (gone.length > 0) this.#save();
  }

  /** Asks the user once, and again if the content changes. */
  async ask(document: Document, request: Omit<GrantRequest, "expansions">): Promise<void> {
    const { confirm, onAnswered } = this.#options;
    // Even if others keep changing it, the user sees only one question at a time.
    if (this.#answerFor(document) || this.#asking.has(document.id)) return;
    this.#asking.add(document.id);
    const expansions = grantExpansions(EMPTY_GRANT, request.grant);
    try {
      const allowed = await confirm({
        ...request,
        isFromOthers: true,
        expansions: [RUN_HERE, ...expansions],
      });
      if (this.#closed) return;
      this.#note([document], allowed);
    } finally {
      this.#asking.delete(document.id);
    }
    onAnswered();
  }

  /** After this, answers to open questions are ignored, and the questions come again. */
  close(): void {
    this.#closed = true;
  }

  #answerFor(document: Document): Answer | undefined {
    const answer = this.#answers.get(document.id);
    return answer?.content === contentOf(document) ? answer : undefined;
  }

  #note(documents: Document[], allowed: boolean): void {
    const added = documents.filter((document) => {
      const answer = this.#answerFor(document);
      return answer?.allowed !== allowed || !answer.versions;
    });
    if (added.length === 0) return;
    for (const document of added) {
      const { id, data } = document;
      const known = this.#answers.get(id)?.versions ?? [];
      // As long as nobody else writes here, the whole history comes from this user.
      const history = this.hasOthers() ? [] : ((data.versions ?? []) as DocumentData[]);
      const seen = allowed ? [...history, data].map(versionMark) : [];
      const versions = [...new Set([...known, ...seen])].slice(-KEPT_MARKS);
      this.#answers.set(id, { content: contentOf(document), allowed, versions });
    }
    this.#save();
  }

  #save(): void {
    const answers = Object.fromEntries(this.#answers);
    const kept: Kept = { ...(this.#wasShared && { wasShared: true }), answers };
    try {
      writeJson(this.#options.file, kept);
    } catch (error) {
      // In the worst case the user is asked again after the next start.
      console.error(`[sandbox] the answers were not kept: ${errorText(error)}`);
    }
  }
}

/** The hash is the same for a version in the history and for a document made from it. */
function versionMark(data: DocumentData): string {
  const { description, paramsSchema, source, manifest, impls, hooks, grant } = data;
  const sources = Object.entries((impls ?? {}) as Record<string, { source?: unknown } | null>).map(
    ([name, code]) => [name, code?.source],
  );
  const code: unknown = Object.fromEntries(sources);
  return markOf([description, paramsSchema, source, manifest, code, hooks, grant]);
}

function contentOf({ type, title, data }: Document): string {
  return markOf([type, title, ...PROGRAM_FIELDS.map((key) => data[key])]);
}

function markOf(parts: unknown[]): string {
  return createHash("sha256")
    .update(inOneOrder(parts.map((part) => part ?? null)))
    .digest("hex");
}

/** Sorts the fields, because sync may change their order. */
function inOneOrder(value: unknown): string {
  return JSON.stringify(value, (_, part: unknown) =>
    typeof part === "object" && part !== null && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
}
