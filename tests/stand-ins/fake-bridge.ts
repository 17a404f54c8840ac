// Simulates the page's object without a host: the test gives the answers, documents are kept in
// memory, and events are sent by hand. It is used to test screens, and to look at them in
// `tests/preview`.

import { createBridgeApi, type AssistantBridge } from "../../bridge/api.ts";
import { IPC_CHANNELS, type BridgeCalls, type BridgeKey } from "../../bridge/channels.ts";
import { decodeBridge, encodeBridge } from "../../bridge/codec.ts";
import { envelope } from "../../bridge/envelope.ts";
import type { BackendEvent } from "../../bridge/events.ts";
import type { Document, DocumentInput, DocumentPatch } from "../../shared/documents.ts";

/**
 * An answer may be a plain value or a promise, because `request` awaits both.
 */
type Answers = {
  [Key in BridgeKey]?: (
    ...args: Parameters<BridgeCalls[Key]>
  ) => ReturnType<BridgeCalls[Key]> | Promise<ReturnType<BridgeCalls[Key]>>;
};

export interface FakeBridge {
  api: AssistantBridge;
  /** Sets the answers to requests. A request without an answer fails and names itself. */
  answer: (answers: Answers) => void;
  push: (event: BackendEvent) => void;
  /** All requests so far. */
  calls: { key: BridgeKey; args: unknown[] }[];
  docs: Map<string, Document>;
  zoomFactor: () => number;
}

/**
 * The given fields come last and replace the defaults. Without a title, the document is called
 * like its ID.
 */
export function aDocument(fields: Partial<Document> & { type: string; id: string }): Document {
  const at = "2026-03-02T08:00:00.000Z";
  return {
    space: "personal",
    title: fields.id,
    body: "",
    data: {},
    tags: [],
    createdAt: at,
    updatedAt: at,
    ...fields,
  };
}

/** Over the real bridge, everything arrives as a copy without undefined fields. */
const copyOf = <Value>(value: Value) => decodeBridge(encodeBridge(value)) as Value;

/**
 * A call on `api` reaches `request` below, which finds the key for the channel, records the call
 * and runs the current answer. The default answers read and change `docs`, so a test can prepare
 * or check documents there directly.
 */
export function createFakeBridge(
  documents: readonly Document[] = [],
  given: Answers = {},
): FakeBridge {
  const docs = new Map(documents.map((doc) => [doc.id, doc]));
  const calls: FakeBridge["calls"] = [];
  // Requests arrive with the channel's name, while answers are stored by key, so this turns the
  // table around.
  const keys = new Map(Object.entries(IPC_CHANNELS).map(([key, name]) => [name, key as BridgeKey]));
  let deliver: (event: BackendEvent) => void = () => {};
  let zoom = 1;
  let made = 0;

  // The event waits until the running code has finished. `docsDelete` relies on this: it calls
  // `changed` before it deletes, and the listener still finds the document gone.
  const changed = () => queueMicrotask(() => deliver({ type: "docs-changed" }));
  const stamp = () => new Date().toISOString();
  const create = (input: DocumentInput) => {
    const at = stamp();
    const times = { createdAt: at, updatedAt: at };
    // The first ID is "made-1". The input comes last, so it can bring its own ID and times.
    const doc = aDocument({ id: `made-${++made}`, ...times, ...input });
    docs.set(doc.id, doc);
    changed();
    return doc;
  };
  const update = (id: string, patch: DocumentPatch) => {
    const known = docs.get(id);
    if (!known) throw new Error(`no document with id ${id}`);
    // The patch replaces whole fields, so a new `data` isn't merged with the old one. `updatedAt`
    // comes last and can't be set by the patch.
    const doc = { ...known, ...patch, updatedAt: stamp() };
    docs.set(id, doc);
    changed();
    return doc;
  };

  let answers: Answers = {
    // Documents come in the order in which they were added. An empty `ids` finds nothing, but an
    // empty `title` doesn't filter. Without a `limit`, `slice` keeps everything.
    docsList: ({ type, title, ids, limit, withoutBody }) =>
      [...docs.values()]
        .filter((doc) => !type || doc.type === type)
        .filter((doc) => !title || doc.title.toLowerCase() === title.toLowerCase())
        .filter((doc) => !ids || ids.includes(doc.id))
        .slice(0, limit)
        .map((doc) => (withoutBody ? { ...doc, body: "" } : doc)),
    docsCreate: create,
    docsUpdate: update,
    // Laying `before` over the document must change nothing. If the title is "A" and `before` says
    // "A", the update runs; if it is "B" by now, the answer is null, as it is for an unknown ID.
    // The update goes through `answers`, so a test's own `docsUpdate` is used here too.
    docsChange: (id, before, patch) => {
      const isAsRead =
        JSON.stringify({ ...docs.get(id), ...before }) === JSON.stringify(docs.get(id));
      return isAsRead ? answers.docsUpdate!(id, patch) : null;
    },
    docsDelete: (id) => {
      changed();
      return docs.delete(id);
    },
    accountStatus: () => ({
      signedIn: true,
      accountId: "account-1",
      deviceId: "device-1",
      phone: null,
      email: "mira@example.com",
      emailDoor: "google",
      accountUrl: "http://127.0.0.1:8787/account",
      encryptsAtRest: true,
      vaultReady: true,
      deletionScheduledAt: null,
      sync: null,
    }),
    workspaceState: () => ({ activeId: "home", locked: false, lockedId: null }),
    workspacesList: () => [
      {
        id: "home",
        name: "Personal",
        icon: "🌿",
        encrypted: false,
        createdAt: 0,
        rememberOnDevice: false,
        pendingSetup: false,
      },
    ],
    conversationsList: () => [],
    uiViews: () => [],
    calendarTargets: () => [],
    calendarNotes: (id) => docs.get(id)?.body ?? "",
    mcpList: () => [],
    localModelsList: () => [],
    accountGiveUp: () => {},
    ...given,
  };

  return {
    api: createBridgeApi({
      // The first argument is skipped and doesn't appear in `calls`. The request is recorded
      // before its answer is looked up, so one that fails is listed as well.
      request(channel, [, ...given]) {
        const key = keys.get(channel)!;
        const args = copyOf(given);
        calls.push({ key, args });
        return envelope(async () => {
          // Looked up for each request, so `answer` also affects an `api` that a screen already
          // holds.
          const handler = answers[key] as ((...args: unknown[]) => unknown) | undefined;
          if (!handler) throw new Error(`nobody answers ${channel}`);
          return copyOf(await handler(...args));
        });
      },
      // There is one listener at a time, and a new one takes its place. Events sent before the
      // first one are lost.
      onEvent: (listener) => (deliver = listener),
      setZoomFactor: (factor) => (zoom = factor),
    }),
    // Replaces the named answers and keeps the rest.
    answer: (more) => (answers = { ...answers, ...more }),
    push: (event) => deliver(event),
    calls,
    docs,
    // A function, because a plain field would keep the value from the start.
    zoomFactor: () => zoom,
  };
}
