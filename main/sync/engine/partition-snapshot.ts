// A copy of a whole partition, for another device, for a backup file, or for a device that has
// missed deleted changes. Installing it never removes anything.

import { fromBase64, toBase64 } from "../../crypto/encodings.ts";
import { SnapshotError } from "../copies/snapshot-file.ts";
import { applyRemote, beginAsShared } from "./apply.ts";
import { collectionRows, followNewKey, keyMadeAt } from "./collection-keys.ts";
import type { EngineContext } from "./context.ts";
import { changesOf, hashOf, initCrdtDoc, release, saveCrdtDoc } from "../merging/crdt-document.ts";
import { toSnapshot } from "../merging/crdt-shape.ts";
import { emitPersonal, isPast, movesOf, OUT_SINCE } from "./partition-outbox.ts";
import { followOrigin, isRefused, lookAtGrantsAgain } from "./received-collections.ts";
import { storeIds } from "./reconcile.ts";
import { noteMove, noteReceived, PARTITION, sharesSentTo, sharesStillWith } from "./routing.ts";
import type { ShareRule } from "../records/log-record.ts";
import { inSlices } from "./slices.ts";
import type { InstallOptions, SnapshotInstall, SnapshotPayload } from "./types.ts";

export function snapshotPayload(
  engine: EngineContext,
  accountId: string,
  readable: boolean,
): SnapshotPayload {
  const { database, store, now } = engine;
  const membersIn = (table: "doc_membership" | "doc_cols", more = "") =>
    database.all<{ docId: string; collectionId: string }>(
      `SELECT doc_id AS docId, collection_id AS collectionId${more} FROM ${table}`,
    );
  return {
    v: 1,
    accountId,
    log: engine.logName,
    upToSeq: database.getCursor("changeCursor"),
    createdAt: new Date(now()).toISOString(),
    docs: [...database.states(), ...uncapturedStates(engine)].flatMap(({ docId, state }) => {
      // Whoever gets a readable file could read what was deleted.
      if (readable && database.isDeleted(docId)) return [];
      const wasNeverShared = isPast(engine, docId);
      return { docId, state: toBase64(state), ...(wasNeverShared && { wasNeverShared }) };
    }),
    sharing: {
      registry: collectionRows(engine).map(
        ({ collection_id: collectionId, rule, own, role, ck }) => {
          const madeAt = keyMadeAt(engine, collectionId);
          return { collectionId, rule, own, role, ck: toBase64(ck), madeAt };
        },
      ),
      docKeys: database
        .all<{ docId: string; gen: number; dk: Uint8Array }>(
          "SELECT doc_id AS docId, gen, dk FROM doc_keys",
        )
        .map((key) => ({ ...key, dk: toBase64(key.dk), moves: movesOf(engine, key.docId) })),
      membership: membersIn("doc_membership", `, ${OUT_SINCE}`),
      docCols: membersIn("doc_cols"),
    },
    ...(readable && { documents: store.list() }),
  };
}

/** Documents that aren't captured while this device waits for a copy, but belong in a backup. */
function* uncapturedStates(engine: EngineContext): Generator<{ docId: string; state: Uint8Array }> {
  const { database, store, actor } = engine;
  if (database.getCursor("strandedFloor") <= database.getCursor("changeCursor")) return;
  for (const id of storeIds(engine)) {
    const document = store.get(id);
    if (!document || engine.isExcluded(document) || database.readState(id)) continue;
    const state = initCrdtDoc(toSnapshot(document), actor);
    yield { docId: id, state: saveCrdtDoc(state) };
    release(state);
  }
}

export async function applySnapshotPayload(
  engine: EngineContext,
  input: unknown,
  { keepGap = false, isFromThisPartition = true, isFile = false }: InstallOptions = {},
): Promise<SnapshotInstall> {
  const payload = input as SnapshotPayload | null;
  const isWhole =
    payload?.v === 1 && Array.isArray(payload.docs) && typeof payload.upToSeq === "number";
  if (!isWhole) throw new SnapshotError("format", "Malformed snapshot payload");

  const { database } = engine;
  const { sharing } = payload;
  // This comes before the documents, or an edit of a shared one would count as private.
  if (sharing) {
    // Somebody could have shared documents with the ids of the account's own before the copy came.
    const received = new Set(sharing.membership.map(({ docId }) => docId));
    for (const { docId } of payload.docs) if (!received.has(docId)) followOrigin(engine, { docId });
    const membership = sharing.membership.filter(
      (row) => !isRefused(engine, { ...row, broughtBy: row.collectionId }),
    );
    const taken = new Set(membership.map(({ docId }) => docId));
    payload.docs = payload.docs.filter(({ docId }) => !received.has(docId) || taken.has(docId));
    database.transaction(() => addSharing(engine, { ...sharing, membership }));
    // Other people may have ended their shares since the copy was made.
    lookAtGrantsAgain(engine);
  }
  const cursor = database.getCursor("changeCursor");
  const hasSynced = cursor > 0 || database.getCursor("strandedFloor") > 0;
  const held = hasSynced && payload.upToSeq > cursor ? database.stateIds() : [];
  // The workspace may have become shared or private since, and then it has another log.
  const isOfThisLog = isFromThisPartition && payload.log === engine.logName;
  if (engine.isShared) {
    type Copied = SnapshotPayload["docs"][number];
    const isKnown = ({ wasNeverShared }: Copied) => isOfThisLog && !wasNeverShared;
    for (const doc of payload.docs) if (isKnown(doc)) beginAsShared(engine, doc.docId);
    // A copy of an earlier log may be an old one, with words that were deleted before the sharing.
    const isOld = !isFile && isFromThisPartition && !isOfThisLog;
    const isHere = ({ docId }: Copied) => database.storedState(docId) !== undefined;
    // What comes from elsewhere, for example from a backup, is new to the members.
    const isWanted = (doc: Copied) =>
      isKnown(doc) ||
      database.noteNeverShared(doc.docId) ||
      !(doc.wasNeverShared || (isOld && isHere(doc)));
    database.transaction(() => (payload.docs = payload.docs.filter(isWanted)));
  }
  // One document at a time, because all of them together could fill the memory.
  const unpacked = payload.docs
    .values()
    .map(({ docId, state }): [string, Uint8Array[]] => [docId, changesOf(fromBase64(state))]);
  await applyRemote(engine, unpacked, undefined, payload.isReadable);
  if (isFromThisPartition) {
    if (isOfThisLog) await sendWhatItLacks(engine, payload, held);
    database.transaction(() => {
      const reached = Math.max(payload.upToSeq, database.getCursor("changeCursor"));
      if (isOfThisLog) database.setCursor("changeCursor", reached);
      if (!keepGap) database.setCursor("snapshotHydrated", 1);
    });
  }
  return { docs: payload.docs.length, upToSeq: payload.upToSeq };
}

/** The server may have deleted what the copy replaces, so what the copy lacks is sent again. */
async function sendWhatItLacks(
  engine: EngineContext,
  { docs }: SnapshotPayload,
  held: string[],
): Promise<void> {
  const copies = new Map(docs.map(({ docId, state }) => [docId, state]));
  await inSlices(engine, held, (docId) => {
    const saved = engine.database.readState(docId)?.state;
    // Documents that others share have a log of their own.
    if (!saved || sharesStillWith(engine, docId).length > 0) return;
    const copy = copies.get(docId);
    const known = new Set(copy === undefined ? [] : changesOf(fromBase64(copy)).map(hashOf));
    emitPersonal(engine, docId, changesOf(saved, known));
  });
  if (engine.isClosed) throw new Error("the sync engine was closed");
}

/** Adds the information about shares. The later one of two keys is used. */
function addSharing(
  engine: EngineContext,
  { registry, docKeys, membership, docCols }: NonNullable<SnapshotPayload["sharing"]>,
): void {
  const { database } = engine;
  for (const { collectionId, rule, own, role, ck, madeAt } of registry) {
    if (own === 1 && rule !== null) {
      const record = { collectionId, ckWrap: fromBase64(ck), rule: JSON.parse(rule) as ShareRule };
      followNewKey(engine, { ...record, madeAt });
      continue;
    }
    database.run`INSERT OR IGNORE INTO collections_registry (collection_id, rule, own, role, ck)
      VALUES (${collectionId}, ${rule}, ${own}, ${role}, ${fromBase64(ck)})`;
  }
  // This compares the keys that are here, so it comes before those of the copy.
  const isPrivate = new Set(docCols.flatMap((row) => (row.collectionId ? [] : row.docId)));
  for (const { docId, collectionId, outSince = 0 } of membership) {
    if (isPrivate.has(docId)) followOrigin(engine, { docId, broughtBy: collectionId, outSince });
    // What was written here while it was not shared stays private (`joinShare`), so that comes first.
    else if (!sharesSentTo(engine, docId).includes(PARTITION))
      noteReceived(engine, docId, collectionId, outSince);
  }
  for (const { docId, gen, dk, moves = [] } of docKeys) {
    for (const move of moves) noteMove(engine, docId, move);
    database.run`INSERT OR IGNORE INTO doc_keys (doc_id, gen, dk)
      VALUES (${docId}, ${gen}, ${fromBase64(dk)})`;
  }
  for (const { docId, collectionId } of docCols) {
    // The copy may be old, and a document that is known here may have left the collection since.
    if (database.storedState(docId) !== undefined) continue;
    database.run`INSERT OR IGNORE INTO doc_cols (doc_id, collection_id)
      VALUES (${docId}, ${collectionId})`;
  }
}
