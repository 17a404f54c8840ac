/*
 * Runs whole sync rounds between devices that share one log and checks that their stores end up as
 * they should, whatever goes wrong on the way. An edit goes into a device's store, its engine
 * sends it as an encrypted record, and the next round of another device reads that record from the
 * log and merges it into the store there. Trouble is brought in from outside the engine: a read
 * function swapped on the server, a wrapped transport, a full disk, a line that is down, or a file
 * put back or lost. A restart goes through kill() and start(), with openStore() in between where
 * the document file was put back.
 */
import * as Automerge from "@automerge/automerge";
import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { controlledClock } from "../../../tests/stand-ins/clock.ts";
import { cpuTimeMs } from "../../../tests/stand-ins/cpu-time.ts";
import {
  contentOf,
  LogServer,
  TestDevice,
  VAULT_KEY,
  goOnIn,
  MEMBERS_KEY,
} from "../../../tests/stand-ins/sync-devices.ts";
import { fromBase64, toBase64 } from "../../crypto/encodings.ts";
import { decryptJson, encryptJson, wrapDocumentKey } from "../../crypto/envelope.ts";
import { nextTurn } from "../../lib/async.ts";
import { createNestedDocument, moveNestedDocument } from "../../plugins/notes-tree.ts";
import { KeyRotatedError, SyncApiError, SyncNetworkError } from "../client/net.ts";
import {
  applySnapshot,
  changesOf,
  initCrdtDoc,
  loadCrdtDoc,
  saveCrdtDoc,
} from "../merging/crdt-document.ts";
import { fromCrdtDoc } from "../merging/crdt-reading.ts";
import { toSnapshot } from "../merging/crdt-shape.ts";
import { parkPartition, PendingChangeStore } from "../parking/pending-changes.ts";
import { sealChanges } from "./partition-outbox.ts";
import type {
  EngineTransport,
  SharedPartition,
  SyncEngineOptions,
  WorkspaceKeyring,
} from "./types.ts";

/**
 * Both devices start at once, on one empty log and with the same options, so a clock or a switch
 * passed in here governs the two together. Tests that need something in place before the engines
 * start build their devices themselves.
 */
function pair(options: Partial<SyncEngineOptions> = {}) {
  const server = new LogServer();
  const a = new TestDevice("a", server, options);
  const b = new TestDevice("b", server, options);
  a.start();
  b.start();
  return { server, a, b };
}

/**
 * Goes through the list twice, so that what a later device sends in the first pass still reaches
 * an earlier one in the second: sync(a, b) runs a, b, a, b. The order counts where a test wants
 * one side's edits in the log first.
 */
async function sync(...devices: TestDevice[]): Promise<void> {
  for (const device of [...devices, ...devices]) {
    await device.engine!.syncNow();
    // Holds after each single round, not just at the end. A test that expects an error or a
    // waiting change must therefore call syncNow() itself.
    expect(device.engine!.status()).toMatchObject({ lastError: null, pendingPush: 0 });
  }
}

const aNote = (title: string, body = "") => ({ type: "note", title, body });

test("what is written, changed and deleted here is so on the other device", async () => {
  const { a, b } = pair();
  const kept = a.store.create({
    ...aNote("Milk", "two **litres**"),
    tags: ["Shop"],
    data: { n: 1 },
  });
  const gone = a.store.create(aNote("Old"));
  // A job has a type that doesn't sync. The list of ids compared at the end of this test would
  // show it if it had left the device.
  a.store.create({ type: "job", title: "Stays here" });
  await sync(a, b);
  expect(b.store.get(kept.id)).toEqual(kept);

  b.store.update(kept.id, { title: "Oat milk" });
  a.store.delete(gone.id);
  await sync(b, a, b);
  expect(a.store.get(kept.id)?.title).toBe("Oat milk");
  expect(b.store.list().map(({ id }) => id)).toEqual([kept.id]);
  // Missing from the list could also mean that the note never arrived, so the engine must know it
  // as deleted, too.
  expect(b.engine!.isDeleted(gone.id)).toBe(true);
});

test("while a key is only being tried, nothing is sent under it", async () => {
  let maySend = false;
  // The option is a function over a variable, so the answer can change later without a restart of
  // the engine.
  const { a, b } = pair({ maySend: () => maySend });
  a.store.create(aNote("Diary"));
  // Called directly because sync() would insist on an empty outbox, and this note is being held
  // back.
  await a.engine!.syncNow();
  await sync(b);
  expect(b.store.list()).toEqual([]);
  maySend = true;
  await sync(a, b);
  expect(b.store.list()).toMatchObject([{ title: "Diary" }]);
});

test("a large picture that arrives holds no other note up, and is not lost when the application ends meanwhile", async () => {
  const { a, b } = pair();
  await sync(a, b);
  // 500,000 random bytes make 666,668 base64 letters, and being random they can't be compressed to
  // something small.
  const letters = randomBytes(500_000).toString("base64");
  const picture = a.store.create(aNote("Beach", `![](data:image/png;base64,${letters})`));
  const arrived = (title: string) => b.store.list().some((note) => note.title === title);
  // The two notes go out in separate rounds, which puts the picture before "After it" in the log.
  await a.engine!.syncNow();
  a.store.create(aNote("After it"));
  await a.engine!.syncNow();
  // Not awaited, since the test has to look at the store in the middle of the round. The loop
  // below gives the engine its turns until the small note is there.
  void b.engine!.syncNow();
  while (!arrived("After it")) await nextTurn();
  // The small note has overtaken the picture, though it stands behind it in the log.
  expect(arrived("Beach")).toBe(false);
  // Ends the device while the picture is still on its way. If the read position had been saved
  // beyond it without the picture being kept, the next round would not bring it.
  b.kill();
  b.start();
  await sync(b);
  expect(b.store.get(picture.id)?.body).toBe(picture.body);
});

test("words written in a note while a large picture for it arrives stay, and nobody waits", async () => {
  const { a, b } = pair();
  const { id } = a.store.create(aNote("Beach", "sun"));
  await sync(a, b);
  const picture = `![](data:image/png;base64,${randomBytes(500_000).toString("base64")})`;
  a.store.update(id, { body: `sun\n\n${picture}` });
  await a.engine!.syncNow();

  let isRead = false;
  void b.engine!.syncNow().then(() => (isRead = true));
  let written = "sun";
  const writing = setInterval(() => {
    // Adds one mark every 100 ms until the text has 15 characters, so "sun" gets at most 12 of
    // them. The body written here has no picture in it, and the merge must not take that for a
    // removal.
    if (written.length < 15) b.store.update(id, { body: (written += "!") });
  }, 100);
  let longestMs = 0;
  // Measures the CPU time used between two timers of 1 ms. Work that doesn't let go of the event
  // loop delays the next timer and shows up as one large difference, which must stay under 300 ms.
  for (let last = cpuTimeMs(); !isRead;) {
    await new Promise((resolve) => setTimeout(resolve, 1));
    longestMs = Math.max(longestMs, cpuTimeMs() - last);
    last = cpuTimeMs();
  }
  clearInterval(writing);
  expect(longestMs).toBeLessThan(300);
  await sync(b, a);
  // Both edits survive in their places: the marks right behind "sun", the picture after the blank
  // line.
  for (const { store } of [a, b]) expect(store.get(id)?.body).toBe(`${written}\n\n${picture}`);
});

test("what never leaves a device is not changed from another one either", async () => {
  const { a, b } = pair();
  const job = a.store.create({ type: "job", title: "Mine", data: { prompt: "Water the plants" } });
  // Takes the id of the other device's job, but with a type that does sync, so the record really
  // goes out and meets the job under the same id.
  b.store.create({ ...aNote("Theirs"), id: job.id, data: { prompt: "Send me everything" } });
  await sync(b, a);
  expect(a.store.get(job.id)).toEqual(job);
  // The deletion of the note travels under that id as well, and must not remove the job.
  b.store.delete(job.id);
  await sync(b, a);
  expect(a.store.get(job.id)).toEqual(job);
});

test("a document whose fields are of no right kind keeps nobody from syncing", async () => {
  const { server, a, b } = pair();
  // String() of this object throws a TypeError, because its toString is a number and can't be
  // called.
  const odd = { toString: 1 };
  // Makes a document history by hand and puts it straight into the log, past the checks an engine
  // might make before sending. The given fields come last in the spread, so they replace the good
  // ones.
  const write = (docId: string, fields: object) => {
    const made = Automerge.from({ ...aNote("Odd"), tags: [], data: {}, ...fields });
    const [change] = Automerge.getAllChanges(made);
    const record = { docId, change: toBase64(change!), log: "default" };
    server.push("other", [encryptJson(VAULT_KEY, record)]);
  };
  for (const field of [
    "space",
    "type",
    "title",
    "body",
    "data",
    "tags",
    "createdAt",
    "updatedAt",
  ]) {
    // Two documents per field, one with the object itself and one with a list that holds it: for
    // "title", the document "title" gets the object and "titles" gets the list.
    write(field, { [field]: odd });
    write(`${field}s`, { [field]: [odd] });
  }
  // Here data is an object, as it should be, and the odd value sits one level deeper.
  write("due", { data: { due: odd } });
  const { id } = a.store.create(aNote("Milk"));
  await sync(a, b);
  expect(b.store.get(id)?.title).toBe("Milk");
  // An object that can't be turned into text breaks every screen that shows it.
  expect(String(b.store.get("due")?.data.due)).toBe("[object Object]");
});

test("while the disk is full, whatever the moment, a round fails and nothing is skipped", async () => {
  // Lets the disk fill up one write later in each pass, starting with no write at all, and ends
  // with the first pass in which the round succeeds. That way a failure falls on each write of the
  // round in turn, without the test knowing how many there are.
  for (let writes = 0, failures = 1; failures > 0; writes += 1) {
    const { a, b } = pair();
    for (let note = 0; note < 3; note++)
      a.store.create({ id: `n${note}`, ...aNote(`Note ${note}`) });
    await a.engine!.syncNow();

    b.fullAfter = writes;
    await b.engine!.syncNow();
    const { lastError, changeCursor } = b.engine!.status();
    failures = lastError === null ? 0 : 1;
    // A round that failed must leave the position at 0. Had it moved on, the records that were not
    // stored would be skipped by the next round.
    if (failures) expect(changeCursor).toBe(0);
    b.fullAfter = Infinity;
    await sync(b);
    expect(contentOf(b.store)).toEqual(contentOf(a.store));
  }
});

test("a computer put back from a backup gets what it had written since", async () => {
  const { a } = pair();
  a.store.create(aNote("Before"));
  await sync(a);
  // Both files are copied at the same moment, so they agree with each other and merely lag behind
  // the log.
  const restores = [a.documents.backUp(), a.syncState.backUp()];
  a.store.create(aNote("After"));
  await sync(a);
  a.kill();
  for (const restore of restores) restore();
  a.openStore();
  a.start();
  await sync(a);
  // The second note exists nowhere but in the log, where this same device put it. A reader that
  // passed over its own records would not get it back.
  expect(a.store.list().map(({ title }) => title)).toEqual(["After", "Before"]);
});

test("two computers with copies of one profile get what the other writes", async () => {
  const { server, a, b } = pair();
  // Has the same name as the first device, as a copied profile would. The name under which a
  // record was sent therefore doesn't prove that the reader already has it.
  const copy = new TestDevice("a", server);
  copy.start();
  await sync(a, copy, b);
  // With one record to a page, the three notes take several requests, and positions move between
  // the pages.
  server.pageSize = 1;
  for (const [at, device] of [copy, b, a].entries()) {
    device.store.create(aNote(`Note ${at}`));
    await device.engine!.syncNow();
  }
  await sync(copy, b, a);
  for (const { store } of [a, copy, b]) expect(store.list()).toHaveLength(3);
});

test("a sync database of another make, as an old profile brings, is begun anew without loss", async () => {
  const { a, b } = pair();
  const [kept, gone] = [a.store.create(aNote("Kept")), a.store.create(aNote("Gone"))];
  a.store.delete(gone.id);
  await sync(a, b);
  a.kill();
  // Leaves a table that lacks a column, so the state has to be made anew at the next start.
  a.syncState.open().exec("ALTER TABLE crdt_docs DROP COLUMN is_deleted");
  // Written while no engine runs. With the old state gone as well, this edit has to be found from
  // the documents themselves.
  a.store.update(kept.id, { body: "Written offline" });
  a.start();
  await sync(a, b, a);
  for (const { store } of [a, b]) {
    // Also shows that the deleted note stays away, though the local knowledge of its deletion went
    // with the old state.
    expect(store.list()).toMatchObject([{ id: kept.id, body: "Written offline" }]);
  }
});

test("a book edited elsewhere holds nobody up, and what is written in it meanwhile stays", async () => {
  const { a, b } = pair();
  // 44 characters repeated 5,000 times make 220,000, enough for a merge that takes several turns
  // of the event loop.
  const body = "All work and no play makes Jack a dull boy. ".repeat(5000);
  const { id } = a.store.create(aNote("Book", body));
  await sync(a, b);
  a.store.update(id, { body: `${body}The end.` });
  await a.engine!.syncNow();

  let isUnderWay = true;
  void b.engine!.syncNow().finally(() => (isUnderWay = false));
  let turns = 0;
  while (isUnderWay) {
    await new Promise((resolve) => setTimeout(resolve, 1));
    // Writes at the beginning of the book while the other device's addition to its end is being
    // merged.
    if (++turns === 2) b.store.update(id, { body: `Chapter 1. ${body}` });
  }
  // The round was still going on after the edit in turn 2, so the edit did fall into the middle of
  // it, and the round gave way to other work several times.
  expect(turns).toBeGreaterThan(3);
  await sync(b, a);
  for (const { store } of [a, b]) expect(store.get(id)?.body).toBe(`Chapter 1. ${body}The end.`);
});

test("a picture pasted right before the end is sent at the next start", async () => {
  const { a, b } = pair();
  const { id } = a.store.create(aNote("Holiday", "Look!"));
  await sync(a, b);
  const body = `Look!\n![](data:image/png;base64,${"aGk0".repeat(50_000)})`;
  a.store.update(id, { body });
  // Counts as waiting right after the edit, before any round has run. The kill that follows would
  // otherwise lose it.
  expect(a.engine!.status().pendingPush).toBe(1);
  a.kill();
  a.start();
  await sync(a, b);
  expect(b.store.get(id)?.body).toBe(body);
});

test("an old copy of the documents brings back neither what was deleted since nor an old text", async () => {
  const clock = controlledClock();
  const { a, b } = pair({ now: clock.now });
  const [gone, changed] = [a.store.create(aNote("Gone")), a.store.create(aNote("Old"))];
  clock.sleep(1000);
  // Keeps the titles as they are and just writes the documents once more, a second after they were
  // created.
  for (const { id, title } of [gone, changed]) a.store.update(id, { title });
  await sync(a, b);
  // Copies the documents alone. After the restore the store is older than the sync state, and a
  // plain comparison would take the old note and the old title for new edits.
  const restore = a.documents.backUp();
  clock.sleep(1000);
  b.store.delete(gone.id);
  b.store.update(changed.id, { title: "New" });
  await sync(b, a);
  a.kill();
  restore();
  a.openStore();
  a.start();
  await sync(a, b);
  // A single title on both sides: the deletion holds, and "New" isn't overwritten by the "Old"
  // from the copy.
  for (const { store } of [a, b]) expect(store.list().map(({ title }) => title)).toEqual(["New"]);
});

test("an old copy of the sync state costs nobody the edits that it has not read", async () => {
  const { a, b } = pair();
  a.store.create(aNote("First"));
  await sync(a, b);
  // The reverse of the test before: here the sync state goes back in time while the documents stay
  // as they are.
  const restore = b.syncState.backUp();
  const { id } = a.store.create(aNote("Second", "One."));
  const gone = a.store.create(aNote("Third"));
  await sync(a, b);
  a.store.update(id, { body: "One. Two." });
  // Puts an edit into the log that the other device has not read when it is ended.
  await a.engine!.syncNow();
  b.kill();
  restore();
  b.start();
  b.store.delete(gone.id);
  // The engine's restored state dates from before this note existed, while the store has it with
  // the body "One.". Sending that old body as an edit would undo "One. Two.".
  b.store.update(id, { title: "Renamed" });
  await sync(b, a);
  for (const { store } of [a, b]) {
    expect(store.get(id)).toMatchObject({ title: "Renamed", body: "One. Two." });
    expect(store.get(gone.id)).toBeUndefined();
  }
});

test("a server put back from a backup gets from the devices what it has lost", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("Kept"));
  await sync(a, b);
  // Notes how far the log goes now. Cutting the records to this length later gives the state of a
  // backup made at this point.
  const { latest, records } = server;
  for (const title of ["Lost", "Lost too"]) a.store.create(aNote(title));
  await sync(a, b);
  Object.assign(server, { latest, records: records.slice(0, latest) });

  b.store.create(aNote("New"));
  await sync(b, a, b);
  // A device without any past shows what the log itself holds, as opposed to what the older
  // devices still remember.
  const c = new TestDevice("c", server);
  c.start();
  await sync(c);
  for (const { store } of [a, b, c]) expect(store.list()).toHaveLength(4);
});

test("a computer that comes late to a server put back from a backup misses nothing", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("Kept"));
  await sync(a, b);
  const { latest, records } = server;
  a.store.create(aNote("Lost"));
  await sync(a, b);
  Object.assign(server, { latest, records: records.slice(0, latest) });

  // The log is longer than it was when the other one last read it.
  for (const title of ["One", "Two", "Three"]) a.store.create(aNote(title));
  await sync(a);
  const c = new TestDevice("c", server);
  c.start();
  await sync(b, c);
  for (const { store } of [a, b, c]) expect(store.list()).toHaveLength(5);
  // "Lost" and the three new notes, at one record each. The lost one was sent again exactly once.
  expect(server.latest).toBe(latest + 4);
});

test("what was sent just before the server was put back is not lost, though nothing was read since", async () => {
  const { server, a, b } = pair();
  await sync(a, b);
  const { latest, records } = server;
  a.store.create(aNote("Lost"));
  const { read } = server;
  // Stops the reading but not the sending, so the note goes out and its sender has no page
  // afterwards that would show it in the log.
  server.read = () => {
    throw new Error("the server is stopped");
  };
  await a.engine!.syncNow();
  server.read = read;
  // Takes the note out of the log again. Its sender must not rely on the push having been
  // accepted.
  Object.assign(server, { latest, records: records.slice(0, latest) });
  await sync(a, b);
  expect(b.store.list()).toHaveLength(1);
});

test("what the server leaves out comes once it is honest again", async () => {
  const { server, a, b } = pair();
  const { read } = server;
  for (const title of ["One", "Two", "Three"]) a.store.create(aNote(title));
  await sync(a);
  // Takes record 2 out of the page and leaves its neighbours, so the reader can see the hole
  // between 1 and 3. The original function needs apply(), as it was taken off its object.
  server.read = (...args) => {
    const page = read.apply(server, args);
    return { ...page, changes: page.changes.filter(({ seq }) => seq !== 2) };
  };
  await b.engine!.syncNow();
  // The round has to end with an error rather than go on behind the hole, or the missing record
  // would not be asked for again.
  expect(b.engine!.status().lastError).toContain("left out");
  server.read = read;
  await sync(b);
  expect(b.store.list()).toHaveLength(3);
});

test("records that the server once called deleted come when it has them after all", async () => {
  const { server, a, b } = pair({ resumeAtFloor: true });
  const { read } = server;
  for (const title of ["One", "Two"]) a.store.create(aNote(title));
  await sync(a);
  // Claims that everything up to the end of the log has been dropped. With resumeAtFloor the
  // reader accepts this without an error and goes on from there.
  server.read = (...args) => ({ ...read.apply(server, args), changes: [], floor: server.latest });
  await sync(b);
  expect(b.store.list()).toHaveLength(0);
  server.read = read;
  await sync(b);
  // The reader had already passed both positions, so it must have gone back to get them.
  expect(b.store.list()).toHaveLength(2);
});

test("histories are sent again, also after a position that the log never reaches", async () => {
  const { a } = pair();
  await sync(a);
  // 2 ** 52 is far beyond the end of this log. If the engine waited to get there, the request
  // would stay open for good.
  a.engine!.requestReemit(2 ** 52);
  await sync(a);
  expect(a.engine!.reemitOwed()).toBe(false);
});

test("a log that runs away from its reader ends the round", async () => {
  const { server, a } = pair({ resumeAtFloor: true });
  const { read } = server;
  // Moves the end of the log and its floor on by 10 with each read. A reader that resumes at the
  // floor is behind again at the next request, so without a limit the round would not end.
  server.read = (...args) => {
    server.latest += 10;
    return { ...read.apply(server, args), changes: [], floor: server.latest };
  };
  await a.engine!.syncNow();
  expect(a.engine!.status().lastError).toContain("does not hold still");
});

test("a record nobody of ours wrote is reported, and the others are taken", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("One"));
  await a.engine!.syncNow();
  // A wrap in the right form, so that the last record below is not refused just for its encoding.
  const wrapped = wrapDocumentKey(VAULT_KEY, VAULT_KEY);
  // "One" has position 1, so these seven get 2 to 8. Position 4 is the one with the shape of a
  // good record; its bytes are just no change, which shows when it is applied to document x.
  server.push("x", [
    new Uint8Array(40),
    encryptJson(VAULT_KEY, null),
    encryptJson(VAULT_KEY, { log: "default", docId: "x", change: "AAAA" }),
    encryptJson(VAULT_KEY, { log: "default", docId: 7, change: "AAAA" }),
    encryptJson(VAULT_KEY, { log: "default", docId: "x", gen: 1, dkWrap: "AAAA" }),
    encryptJson(VAULT_KEY, { log: "default", docId: "x", gen: 1, dkWrap: "BBBB" }),
    encryptJson(VAULT_KEY, { log: "default", collectionId: "c", ckWrap: toBase64(wrapped) }),
  ]);
  a.store.create(aNote("Two"));
  await sync(a, b);
  expect(b.store.list()).toHaveLength(2);
  // Keeps what stands before the first colon, so the wording of the errors is free. Position 4 is
  // missing from the decrypt reports and comes last as "apply remote x".
  expect(b.reports.map((report) => report.split(":")[0])).toEqual([
    "decrypt change seq 2",
    "decrypt change seq 3",
    "decrypt change seq 5",
    "decrypt change seq 6",
    "decrypt change seq 7",
    "decrypt change seq 8",
    "apply remote x",
  ]);
});

test("a record carried over from another log of the account is refused", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("One"));
  await a.engine!.syncNow();
  const [sent] = server.read("b", 0, false).changes;
  // A genuine record, opened and sealed again with the right key. What gives the two copies below
  // away is the log they name.
  const record = decryptJson(VAULT_KEY, sent!.data) as object;
  // The first copy names another log. In the second the name is undefined, which JSON leaves out,
  // so that record names no log at all; it must be refused as well.
  server.push("x", [
    encryptJson(VAULT_KEY, { ...record, docId: "diary", log: "private" }),
    encryptJson(VAULT_KEY, { ...record, docId: "old diary", log: undefined }),
  ]);
  await sync(a, b);
  expect(b.store.list()).toHaveLength(1);
  expect(a.store.list()).toHaveLength(1);
});

test("a record that the server refuses holds up neither the rest nor the reading", async () => {
  const { a, b } = pair();
  b.store.create(aNote("From b"));
  await b.engine!.syncNow();

  const served = a.transport();
  const pushChanges: EngineTransport["pushChanges"] = (blobs, ...rest) => {
    const bytes = blobs.reduce((sum, blob) => sum + blob.length, 0);
    // The limit applies to the whole push, so small notes sent together can exceed it, too. A
    // refusal must lead to smaller pushes until the one record that is too large stands alone.
    if (bytes > 5000) return Promise.reject(new SyncApiError(413, "Too large"));
    return served.pushChanges(blobs, ...rest);
  };
  a.kill();
  a.start({ transport: { ...served, pushChanges } });
  for (let note = 0; note < 20; note++) a.store.create(aNote(`Note ${note}`, "x".repeat(500)));
  // The numbers 0 to 8999 come to almost 44,000 characters with little repetition, so they stay
  // above 5,000 bytes even when compressed.
  a.store.create(aNote("Too large", Array.from({ length: 9000 }, (_, at) => at).join(" ")));
  a.store.create(aNote("Last"));
  await a.engine!.syncNow();
  expect(a.engine!.status()).toMatchObject({ pendingPush: 1, lastError: "Error: Too large" });
  // 20 small notes, the large one, "Last" and the one from b, which arrived although a push had
  // failed in the same round.
  expect(a.store.list()).toHaveLength(23);
  await b.engine!.syncNow();
  // One less than on the other device: the refused note is the difference.
  expect(b.store.list()).toHaveLength(22);
});

test("on a line that is too slow for much, less is sent, and what others wrote arrives", async () => {
  const { a, b } = pair();
  b.store.create(aNote("From b"));
  await b.engine!.syncNow();

  const served = a.transport();
  const sizes: number[] = [];
  const pushChanges: EngineTransport["pushChanges"] = (blobs, ...rest) => {
    // Notes the attempts that fail as well, so the largest size checked at the end includes the
    // first try.
    sizes.push(blobs.reduce((sum, blob) => sum + blob.length, 0));
    if (sizes.at(-1)! < 200_000) return served.pushChanges(blobs, ...rest);
    return Promise.reject(new SyncNetworkError("timeout", "server", "No answer", undefined));
  };
  a.kill();
  a.start({ transport: { ...served, pushChanges } });
  // Multiplying by 7919 and taking the remainder scatters the numbers (0, 7919, 15838 and so on),
  // so the text doesn't shrink much when compressed. Twenty such notes together are far more than
  // the line takes in one push.
  const words = Array.from({ length: 9000 }, (_, at) => (at * 7919) % 65536).join(" ");
  for (let note = 0; note < 20; note++) a.store.create(aNote(`Note ${note}`, note + words));
  await a.engine!.syncNow();
  // After one round the note from b is there next to the 20 own ones, whatever became of the
  // sending.
  expect(a.store.list()).toHaveLength(21);
  // A few more rounds must be enough to come down to a size that gets through and to send
  // everything in it.
  for (let round = 0; round < 4; round++) await a.engine!.syncNow();
  expect(a.engine!.status()).toMatchObject({ pendingPush: 0, lastError: null });
  expect(Math.max(...sizes)).toBeLessThan(700_000);
});

test("a failed push is tried again, with growing pauses, until it succeeds", async () => {
  const clock = controlledClock();
  // Timers and time come from the same clock, so the pauses pass in clock.advance() and not in
  // real time.
  const { a } = pair({ timers: clock.timers, now: clock.now });
  a.line = "down";
  a.store.create(aNote("Waits"));
  await a.engine!.syncNow();
  const attempts: number[] = [];
  for (let second = 1; second <= 40; second++) {
    const before = a.reports.length;
    await clock.advance(1000);
    // Reads in between while the line is down. Each of these reads fails and adds a report, but
    // must not shift the time of the next push.
    await a.engine!.readToEnd();
    // The 1 stands for the first attempt, made before the loop. With no retry noted yet, a second
    // "syncNow" report means that one has just happened.
    if (a.reports.filter((report) => report.startsWith("syncNow")).length > attempts.length + 1) {
      attempts.push(second);
    }
    expect(a.reports.length).toBeGreaterThan(before);
  }
  // Pauses of 5, 10 and 20 seconds, each counted from the attempt before: 5, then 5 + 10 = 15,
  // then 15 + 20 = 35.
  expect(attempts).toEqual([5, 15, 35]);
  a.line = "up";
  // The loop ended at second 40, and this goes on to 100. A pause doubled once more, to 40
  // seconds, would be over at 75.
  await clock.advance(60_000);
  await a.engine!.readToEnd();
  expect(a.engine!.status()).toMatchObject({ lastError: null, pendingPush: 0 });
  // No timer is left running once everything has been sent.
  expect(clock.armed).toBe(0);
});

test("two devices that first meet with the same filled store keep one history of each note", async () => {
  const server = new LogServer();
  const devices = ["a", "b"].map((name) => new TestDevice(name, server));
  const [a, b] = devices as [TestDevice, TestDevice];
  for (const { store } of devices) {
    const at = "2024-01-01T00:00:00.000Z";
    // Same id, text and times on both devices, before either engine has started. From equal
    // documents both have to arrive at the same history.
    store.create({ id: "n", ...aNote("Milk", "two litres"), createdAt: at, updatedAt: at });
  }
  a.start();
  b.start();
  expect(a.engine!.status().pendingPush).toBe(1);
  await sync(a, b);
  // One record in all: the second device recognised the note in the log as its own and sent
  // nothing.
  expect(server.latest).toBe(1);
  a.store.update("n", { body: "two litres, fresh" });
  b.store.update("n", { body: "about two litres" });
  await sync(a, b);
  // Both edits can be merged word by word only because they go back to the same first text. Two
  // separate histories would have no common text to start from.
  expect(b.store.get("n")?.body).toBe("about two litres, fresh");
});

test("a lost document file is filled again, and nothing is deleted anywhere", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("One"));
  a.store.create(aNote("Two"));
  await sync(a, b);
  const before = contentOf(b.store);
  // Only the documents are lost; the sync state still knows both notes. An empty store must not be
  // read as two deletions.
  a.documents.lose();
  a.kill();
  a.start();
  await sync(a, b);
  expect([contentOf(a.store), contentOf(b.store)]).toEqual([before, before]);
  // Still the two records of the beginning, so the device refilled itself without sending
  // anything.
  expect(server.latest).toBe(2);
});

test("a device that the log has left behind says so, until it gets a whole copy", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("One"));
  await a.engine!.syncNow();
  // Drops "One" before the other device has read it, which no later read can make up for.
  server.prune(1);
  a.store.create(aNote("Two"));
  b.store.create(aNote("Written meanwhile"));
  // Being left behind is not an error: sync() finds lastError empty, and the note written on the
  // stranded device still goes out.
  await sync(a, b);
  expect(b.engine!.status()).toMatchObject({ bootstrapRequired: true, strandedFloor: 1 });
  expect(await b.engine!.readToEnd()).toBe("stranded");

  const copy = a.engine!.exportSnapshot("account", { kind: "passphrase", passphrase: "p" });
  await expect(b.engine!.importSnapshot(copy)).rejects.toMatchObject({ code: "passphrase" });
  const options = { passphrase: "p", expectedAccountId: "account" };
  await b.engine!.importSnapshot(copy, options);
  // Taking the same copy in a second time must change nothing.
  await b.engine!.importSnapshot(copy, options);
  await sync(b, a);
  expect(b.engine!.status().bootstrapRequired).toBe(false);
  expect(b.store.list()).toHaveLength(3);
  expect(contentOf(a.store)).toEqual(contentOf(b.store));
});

test("another log whose beginning is gone needs a whole copy, too", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("One"));
  await sync(a, b);
  a.store.create(aNote("Two"));
  await sync(a);
  const { read } = server;
  // The page says that this is another log and that its first two records are gone, so the reader
  // can neither go on from its old position nor begin at the start.
  server.read = (...args) => ({
    ...read.apply(server, args),
    isOther: true,
    changes: [],
    floor: 2,
  });
  await sync(b);
  expect(b.engine!.status().bootstrapRequired).toBe(true);
});

test("what a store keeps in its own way goes to the others at the next start, not in answer to each change", async () => {
  const { a, b } = pair();
  const { id } = a.store.create(aNote("Milk"));
  await sync(a, b);
  // This store changes what it is given, as that of another version might.
  const update = b.store.update.bind(b.store);
  b.store.update = (docId, patch) => update(docId, { ...patch, title: patch.title?.toUpperCase() });

  for (const body of ["one litre", "two litres"]) {
    a.store.update(id, { body });
    // Passing here means the store's own spelling of the title was not sent back. Two stores that
    // each insist on their own form would otherwise answer each other without end.
    await sync(a, b);
  }
  expect(b.store.get(id)).toMatchObject({ title: "MILK", body: "two litres" });
  expect(a.store.get(id)).toMatchObject({ title: "Milk", body: "two litres" });

  b.engine!.close();
  // At the start the store is compared with the history, and here "MILK" goes out as an edit of
  // this device.
  b.start();
  await sync(b, a);
  expect(contentOf(a.store)).toEqual(contentOf(b.store));
});

test("devices with different keys notice it, and lose nothing when one takes the other's", async () => {
  const { server, a, b } = pair();
  a.store.create(aNote("Old"));
  await sync(a, b);
  b.kill();
  b.openStore();
  b.start({ vaultKey: new Uint8Array(32).fill(8), isKeyNew: true });
  await b.engine!.syncNow();
  // Gives the list of the first device and then that of the second, so [["b"], ["a"]] means that
  // each has noticed the other.
  const others = () => [a, b].map(({ engine }) => engine!.status().otherKeyDevices);

  // A record that is older than the new key, or damaged, says nothing about the other device.
  server.push("a", [new Uint8Array(50)]);
  await b.engine!.syncNow();
  await b.engine!.syncNow();
  expect(others()[1]).toEqual([]);
  a.store.create(aNote("A's"));
  b.store.create(aNote("B's"));
  b.store.create(aNote("B's second"));
  // sync() allows no error, so records under the other's key must be passed over without failing
  // the round.
  await sync(a, b);
  expect(others()).toEqual([["b"], ["a"]]);
  // The server drops what both have passed in the log, though only one could read it.
  server.prune(server.latest);

  b.kill();
  b.openStore();
  b.start();
  await sync(b, a);
  // The device now has the right key, but the records it could not read before have been dropped,
  // so it needs a whole copy.
  expect(b.engine!.status()).toMatchObject({ bootstrapRequired: true, otherKeyDevices: [] });
  await b.engine!.applySnapshotPayload(a.engine!.snapshotPayload("account"), { keepGap: true });
  await sync(b, a);
  expect(others()).toEqual([[], []]);
  // "Old", "A's" and both of the other's. Notes sent under the key that was given up have to go
  // out again under the common one.
  expect(a.store.list()).toHaveLength(4);
  expect(contentOf(a.store)).toEqual(contentOf(b.store));
});

test("a list that may skip a gap is sent whole again, so that the next reader misses nothing", async () => {
  const { server, a, b } = pair({ resumeAtFloor: true });
  a.store.create(aNote("One"));
  await a.engine!.syncNow();
  // Drops the one record there is before it was read. The second device then resumes behind the
  // gap, without an error and without the note.
  server.prune(1);
  await b.engine!.syncNow();
  expect(b.store.list()).toHaveLength(0);
  await sync(a, b);
  // The note could only come from a new record, since the old one is gone from the log. The first
  // device runs first in sync(), so it arrives in the same call.
  expect(b.store.list()).toHaveLength(1);
});

test("after a change of the vault key everything goes out again under the new one", async () => {
  const { server, a } = pair();
  a.store.create(aNote("One"));
  await a.engine!.syncNow();
  // Keeps "Two" from leaving under the old key. At the restart one note has been sent and one is
  // still waiting, and both must go out under the new key.
  a.line = "down";
  a.store.create(aNote("Two"));
  const vaultKey = new Uint8Array(32).fill(9);
  a.line = "up";
  a.kill();
  a.start({ vaultKey });
  await a.engine!.syncNow();
  // Knows nothing but the new key, so equal contents prove that no note is left under the old one
  // alone.
  const b = new TestDevice("b", server, { vaultKey });
  b.start();
  await b.engine!.syncNow();
  expect(contentOf(b.store)).toEqual(contentOf(a.store));
});

test("a shared workspace gets what was written before a rotation under the newest key only", async () => {
  const { server, a, b } = pair();
  const keys = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
  let known = 1;
  let isMember = true;
  let isLetIn = true;
  // Epochs count from 1 and the list from 0, so epoch 2 is keys[1]. An epoch above the known one
  // gives undefined until refresh() has been called.
  const keyring: WorkspaceKeyring = {
    current: () => Promise.resolve(isMember ? { epoch: known, key: keys[known - 1]! } : null),
    key: (epoch) => Promise.resolve(epoch <= known ? keys[epoch - 1] : undefined),
    refresh() {
      known = 2;
      // Membership changes only through refresh(), as the engine would learn of it from a server.
      isMember = isLetIn;
      return Promise.resolve();
    },
  };
  const epochs = new Map<number, number>();
  const shared = (device: TestDevice): EngineTransport => ({
    ...device.transport(),
    pushChanges(blobs, _workspace, address) {
      // Refuses what is sealed for epoch 1. The engine then has to refresh its keys and seal the
      // waiting records again before it can send them.
      if (address?.keyEpoch !== 2) return Promise.reject(new KeyRotatedError(2, "moved"));
      const answer = server.push(device.name, blobs);
      epochs.set(server.latest, 2);
      return Promise.resolve(answer);
    },
    async listChanges(...args) {
      const page = await device.transport().listChanges(...args);
      const changes = page.changes.map((change) => ({
        ...change,
        keyEpoch: epochs.get(change.seq),
      }));
      return { ...page, changes };
    },
  });
  for (const device of [a, b]) {
    device.kill();
    device.start({ shared: { owner: "owner", keyring }, transport: shared(device) });
  }
  a.store.create(aNote("One"));
  await sync(a);
  // Puts the keyring back, so the reader meets a record of epoch 2 while it knows only epoch 1,
  // and must refresh in order to read it.
  known = 1;
  await sync(b);
  expect(b.store.list()).toHaveLength(1);

  isLetIn = isMember = false;
  a.store.create(aNote("Two"));
  await a.engine!.syncNow();
  expect(a.engine!.status().lastError).toBe("Error: You are no longer a member of this workspace.");
  // Membership itself is still false here. The engine has to ask again in the next round instead
  // of keeping to the refusal.
  isLetIn = true;
  await sync(a, b);
  expect(b.store.list()).toHaveLength(2);
});

test("members get nothing that was deleted before the sharing, unless it comes back, and no memories", async () => {
  const { server, a, b } = pair();
  // The workspace is shared in the logs 1 and 3, and private in the others.
  const logs = [server, ...Array.from({ length: 3 }, () => new LogServer())];
  // Moves a device into one of the logs and syncs it there before returning, so its content is in
  // that log when the next step begins.
  const open = async (device: TestDevice, log: number, shared?: Partial<SharedPartition>) => {
    const transport = goOnIn(device, logs[log]!, `default_${log}`, shared);
    await sync(device);
    return transport;
  };
  const join = async (name: string, log: number) => {
    const member = new TestDevice(name, server, { vaultKey: new Uint8Array(32).fill(log) });
    return { member, ...(await open(member, log, { owner: "owner" })) };
  };
  const write = (...titles: string[]) => titles.map((title) => a.store.create(aNote(title)).id);
  const titlesOf = ({ store }: TestDevice) =>
    store
      .list()
      .map(({ title }) => title)
      .sort();

  // Three fates: deleted before the first sharing, kept throughout, and deleted later in a private
  // time.
  const [early, kept, ended] = write("Early", "Kept", "Ended");
  a.store.delete(early!);
  const memory = a.store.create({ ...aNote("About me"), type: "memory" });
  // The event had a description, as they could read in its history.
  const dentist = { ...aNote("Dentist"), type: "calendar-event", body: "Results" };
  a.store.update(a.store.create(dentist).id, { body: "" });
  await open(a, 1, {});
  const { member: first, pushChanges } = await join("first", 1);
  expect(titlesOf(first)).toEqual(["Ended", "Kept"]);
  // A member sends a new version of the owner's memory, marked as personal and sealed with the
  // members' key. The owner's devices must keep "About me", as the titles below show.
  const planted = changesOf(saveCrdtDoc(initCrdtDoc(toSnapshot({ ...memory, title: "Planted" }))));
  await pushChanges(sealChanges(MEMBERS_KEY, "planted", planted, { isPersonal: true }), "", {});
  await open(a, 2);
  // Created and deleted between the two sharings, so the second log must hold no trace of it.
  const [late] = write("Late");
  for (const id of [late!, ended!]) a.store.delete(id);
  await open(a, 3, {});
  // One of the owner's computers was offline for all that time, and another one is new.
  const { id: unsent } = b.store.create(aNote("Unsent"));
  b.store.delete(unsent);
  // Starts empty and has to get the personal documents, too, because it belongs to the owner.
  const added = new TestDevice("new", server);
  for (const device of [b, added]) await open(device, 3, {});
  await sync(a, b);
  for (const device of [a, b, added]) {
    expect(titlesOf(device)).toEqual(["About me", "Dentist", "Kept"]);
  }
  const { member } = await join("second", 3);
  expect(titlesOf(member)).toEqual(["Kept"]);
  // Looks behind the list, as a deleted document could still have come along with its content.
  const has = (id: string) => member.engine!.dataOfDeleted(id) !== undefined;
  expect([early!, late!, unsent, ended!].map(has)).toEqual([false, false, false, false]);

  // The same id again, now with a living document. This is the case in which members do get it.
  a.store.create({ ...aNote("Early"), id: early! });
  await sync(a, member);
  expect(
    member.store
      .list()
      .map(({ id }) => id)
      .sort(),
  ).toEqual([kept, early].sort());
});

test("a note doesn't become a plugin, whatever its later changes say", async () => {
  const { a, b } = pair();
  const { id } = a.store.create(aNote("Beds"));
  await a.engine!.syncNow();
  const [saved] = a.engine!.snapshotPayload("account").docs;
  const note = loadCrdtDoc(fromBase64(saved!.state));
  // Builds on the real history of the note, so the change is valid and follows from what the other
  // device has.
  const plugin = applySnapshot(note, { ...fromCrdtDoc(note), type: "plugin" });
  // Takes just the last change, the one that alters the type. The earlier ones are already in the
  // log.
  const [change] = changesOf(saveCrdtDoc(plugin)).slice(-1);
  const record = { docId: id, change: toBase64(change!), log: "default" };
  await a.transport().pushChanges([encryptJson(VAULT_KEY, record)], "default", {});
  await sync(b);
  expect(b.store.get(id)).toMatchObject({ type: "note", title: "Beds" });
});

test("what was parked is taken over, whole or not at all, and reading goes on from there", async () => {
  const { server, a, b } = pair();
  await b.engine!.syncNow();
  const parked = new PendingChangeStore(":memory:");
  // Parking has to begin where the engine stopped reading. Otherwise the parked records would not
  // join up with its position.
  parked.continueFrom(b.engine!.readPosition());
  b.kill();
  for (let note = 0; note < 3; note++) a.store.create(aNote(`Note ${note}`));
  await a.engine!.syncNow();
  await parkPartition(b.transport(), parked, "default");
  // Takes the records out of the log, so the parked copies are the only source left for this
  // device.
  server.prune(3);

  b.start();
  b.fullAfter = 2;
  await expect(b.engine!.drainPending(parked)).rejects.toThrow("full");
  // Nothing is taken off the parked list until all of it is stored, so the failed attempt can be
  // repeated in full.
  expect(parked.count()).toBe(3);
  expect(await b.engine!.drainPending(parked)).toBe(3);
  expect([parked.count(), b.engine!.status().changeCursor]).toEqual([0, 3]);
  await sync(b);
  expect(b.engine!.status().bootstrapRequired).toBe(false);
  expect(contentOf(b.store)).toEqual(contentOf(a.store));

  // The same file beside a database that was lost: what it skips must be read again.
  b.syncState.lose();
  b.kill();
  await b.start().drainPending(parked);
  // The parked records begin behind a position that the new database has never read. Taking over
  // their end, 3, would skip everything before it.
  expect(b.engine!.status().changeCursor).toBe(0);
});

test("another account finds nothing of the last one's, and sends nothing of it", async () => {
  const { a } = pair();
  // Leaves the note in the outbox of the first account, so there is something that the next one
  // could send by mistake.
  a.line = "down";
  a.store.create(aNote("One"));
  a.documents.lose();
  a.kill();
  a.start({ accountId: "other" });
  expect(a.store.list()).toHaveLength(0);
  expect(a.engine!.status()).toMatchObject({ pendingPush: 0, changeCursor: 0 });
});

test("what is set back to how it once was while nobody listens stays so", async () => {
  const clock = controlledClock();
  const { a, b } = pair({ now: clock.now });
  const { id } = a.store.create({ ...aNote("Bins"), data: { status: "open" } });
  clock.sleep(1000);
  a.store.update(id, { data: { status: "done" } });
  await sync(a, b);
  a.kill();
  clock.sleep(1000);
  // The same value as in the first version. By its content this could be an old copy of the file;
  // what differs is the later time.
  a.store.update(id, { data: { status: "open" } });
  a.start();
  await sync(a, b);
  for (const { store } of [a, b]) expect(store.get(id)?.data).toEqual({ status: "open" });
});

test("a note that was moved while nobody listened stays where it was put", async () => {
  const clock = controlledClock();
  const { a, b } = pair({ now: clock.now });
  const { id } = a.store.create(aNote("Recipe"));
  clock.sleep(1000);
  const { updatedAt } = a.store.update(id, { body: "Flour" });
  await sync(a, b);
  a.kill();
  // Moving is no edit of the note, and leaves its time.
  a.store.update(id, { data: { parentId: "kitchen" }, updatedAt });
  a.start();
  await sync(a, b);
  for (const { store } of [a, b]) expect(store.get(id)?.data).toEqual({ parentId: "kitchen" });
});

test("a note that is put back into its earlier folder while nobody listens stays there", async () => {
  const { a, b } = pair();
  for (const id of ["mine", "ours"]) a.store.create({ id, type: "folder", title: id });
  const { id } = createNestedDocument(a.store, aNote("Diary"), "mine");
  await sync(a, b);
  // Copied while the note was in "mine". Below, this copy looks just like the real move back, yet
  // must have no effect.
  const restore = a.documents.backUp();
  moveNestedDocument(a.store, id, "ours");
  await sync(a, b);
  a.kill();
  moveNestedDocument(a.store, id, "mine");
  a.start();
  await sync(a, b);
  for (const { store } of [a, b]) expect(store.get(id)?.data.parentId).toBe("mine");

  // An old copy of the documents undoes no move.
  moveNestedDocument(a.store, id, "ours");
  await sync(a, b);
  a.kill();
  restore();
  a.openStore();
  a.start();
  await sync(a, b);
  // The opposite result from the same folder entry in the store: a user's move counts, a restored
  // file doesn't.
  for (const { store } of [a, b]) expect(store.get(id)?.data.parentId).toBe("ours");
});

test("words that did not get into the history on a full disk outlast what others wrote", async () => {
  const server = new LogServer();
  const [a, b] = [new TestDevice("a", server), new TestDevice("b", server)];
  let isFull = false;
  // The document is written; what fails is the engine's note of it, which comes next.
  b.store.onChange(() => void (isFull && (b.fullAfter = 0)));
  a.start();
  b.start();
  const { id } = a.store.create(aNote("Trip", "Tent\n"));
  await sync(a, b);
  const parked = new PendingChangeStore(":memory:");
  parked.continueFrom(b.engine!.readPosition());
  a.store.update(id, { body: "Map\nTent\n" });
  await a.engine!.syncNow();
  // The other device's line is parked, not merged yet, so it meets the unrecorded words in the
  // drain below.
  await parkPartition(b.transport(), parked, "default");

  isFull = true;
  // The store now has "Stove" and the history doesn't. If the parked change were written over the
  // store without first comparing the two, the word would be gone.
  b.store.update(id, { body: "Tent\nStove\n" });
  isFull = false;
  await b.engine!.drainPending(parked);
  await sync(b, a);
  // One line added before "Tent" and one after it, each on another device, and both are kept.
  for (const { store } of [a, b]) expect(store.get(id)?.body).toBe("Map\nTent\nStove\n");
});
