// In a shared workspace scripts and plugins come from other people, together with a note
// that they were approved. Nobody here has approved anything then. So this device keeps a
// list of its own, outside the documents that sync: what this user saved or allowed, each
// with a mark of its content, since any change makes it something else. The history in a
// document can be rewritten like everything in it, so the versions seen here have marks too.

import { createHash } from "node:crypto";
import type { Document, DocumentData } from "../../shared/documents.ts";
import type { GrantRequest } from "../../shared/grants.ts";
import { errorText } from "../lib/errors.ts";
import { readJson, writeJson } from "../lib/files.ts";
import { type ConfirmGrant, EMPTY_GRANT, grantExpansions, RUN_HERE } from "./grants.ts";
import type { IsOwnVersion } from "./versioned.ts";

const KEPT_MARKS = 100;

export interface ExtensionTrustOptions {
  /** Where the answers are kept. */
  file: string;
  /** Whether other people write into this workspace. */
  isShared: () => boolean;
  confirm: ConfirmGrant;
  /** The user has decided on something. */
  onAnswered: () => void;
}

interface Answer {
  content: string;
  allowed: boolean;
  /** Marks of the versions saved or allowed here; the newest last. */
  versions?: string[];
}

interface Kept {
  /** Other people have written into this workspace at some time. */
  wasShared?: boolean;
  /** By document. */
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

  readonly isTrusted = (document: Document): boolean =>
    !this.hasOthers() || this.#answerFor(document)?.allowed === true;

  /** Whether this user has seen that version of it before, and may bring it back unasked. */
  readonly isOwnVersion: IsOwnVersion = (document, version) =>
    !this.hasOthers() ||
    (this.isTrusted(document) &&
      this.#answers.get(document.id)?.versions?.includes(versionMark(version)) === true);

  /** Whether others may have written here. What they left behind stays theirs when they go. */
  hasOthers(): boolean {
    if (!this.#wasShared && this.#options.isShared()) {
      this.#wasShared = true;
      this.#save();
    }
    return this.#wasShared;
  }

  /** Saved by this user here, or found while the workspace was theirs alone. */
  allow(...documents: Document[]): void {
    this.#note(documents, true);
  }

  /** The user wants to be asked again. */
  forget(document: Document): void {
    if (this.#answerFor(document)?.allowed === false) this.#answers.delete(document.id);
  }

  /** Puts the question once; another content is another question. */
  async ask(document: Document, request: Omit<GrantRequest, "expansions">): Promise<void> {
    const { confirm, onAnswered } = this.#options;
    // However often others change it meanwhile, the user has one question before them.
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

  /** Questions still open count as never asked. */
  close(): void {
    this.#closed = true;
  }

  #answerFor(document: Document): Answer | undefined {
    const answer = this.#answers.get(document.id);
    return answer?.content === contentOf(document) ? answer : undefined;
  }

  #note(documents: Document[], allowed: boolean): void {
    const news = documents.filter((document) => {
      const answer = this.#answerFor(document);
      return answer?.allowed !== allowed || !answer.versions;
    });
    if (news.length === 0) return;
    for (const document of news) {
      const { id, data } = document;
      const known = this.#answers.get(id)?.versions ?? [];
      // While nobody else wrote here, the whole history is this user's.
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
      // At worst the user is asked again after the next start.
      console.error(`[sandbox] the answers were not kept: ${errorText(error)}`);
    }
  }
}

/** The same for a version in the history and for a document that was made from it. */
function versionMark(data: DocumentData): string {
  const { description, paramsSchema, source, manifest, impls, hooks, grant } = data;
  const sources = Object.entries((impls ?? {}) as Record<string, { source?: unknown } | null>).map(
    ([name, code]) => [name, code?.source],
  );
  const code: unknown = Object.fromEntries(sources);
  return markOf([description, paramsSchema, source, manifest, code, hooks, grant]);
}

/** Switches, counters and the history change nothing of what it does. */
const OWN_CONTENT = [
  "description",
  "paramsSchema",
  "source",
  "compiledSource",
  "compiledFrom",
  "manifest",
  "impls",
  "hooks",
  "grant",
];

function contentOf({ type, title, data }: Document): string {
  return markOf([type, title, ...OWN_CONTENT.map((key) => data[key])]);
}

function markOf(parts: unknown[]): string {
  return createHash("sha256")
    .update(inOneOrder(parts.map((part) => part ?? null)))
    .digest("hex");
}

/** Sync keeps what a document says, not the order it says it in. */
function inOneOrder(value: unknown): string {
  return JSON.stringify(value, (_, part: unknown) =>
    typeof part === "object" && part !== null && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
}
