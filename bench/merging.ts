// Two people write in one long note without hearing of each other. This measures how long it takes
// to merge the other's changes, compared with the merge of the CRDT library alone. Then the same is
// done with two complete devices, measuring the longest time that anything else has to wait.

import * as Automerge from "@automerge/automerge";
import {
  changesSince,
  forkAt,
  headsOf,
  applySnapshot,
  initCrdtDoc,
  saveCrdtDoc,
} from "../main/sync/merging/crdt-document.ts";
import { mergeChanges } from "../main/sync/merging/crdt-merge.ts";
import { cpuTimeMs } from "../tests/stand-ins/cpu-time.ts";
import { LogServer, TestDevice } from "../tests/stand-ins/sync-devices.ts";
import { compare, median, timed, wait, type Measured } from "./measure.ts";

const WORDS = 2_000;
const SAVES = 3_000;

export default async function measureMerging(): Promise<Measured[]> {
  const merge = longMerge();
  return [
    await compare(
      { name: "two versions of one long note merged", rounds: 9, aim: 2 },
      () => timed(() => mergePlainly(merge)),
      () => timed(() => mergeChanges(merge, fail)),
    ),
    wait("while two type into it", await longestWaitOfTwo()),
  ];
}

const fail = (error: unknown) => {
  throw error;
};

const textOf = (words: string[]) =>
  words.map((word, at) => word + (at % 12 === 11 ? "\n\n" : " ")).join("");

/** A note with years of saved versions, and a few more on each side. */
function longMerge() {
  const words = Array.from({ length: WORDS }, (_, at) => `word${at}`);
  const snapshot = () => ({
    ...{ space: "personal", type: "note", title: "Diary", body: textOf(words), data: {}, tags: [] },
    createdAt: "2026-01-01T00:00:00.000Z",
  });
  let state = initCrdtDoc(snapshot(), "aa");
  const writeOn = (from: typeof state, place: number, times: number) => {
    let written = from;
    for (let save = 0; save < times; save++) {
      words[(place + save * 7) % words.length] += "s";
      written = applySnapshot(written, snapshot());
    }
    return written;
  };
  state = writeOn(state, 0, SAVES);
  const heads = headsOf(state);
  const before = [...words];
  const theirs = writeOn(forkAt(state, heads, "cc"), 900, 3);
  words.splice(0, words.length, ...before);
  const mine = writeOn(state, 100, 3);
  return { saved: saveCrdtDoc(mine), changes: changesSince(theirs, heads), actorId: "aa" };
}

function mergePlainly({ saved, changes }: ReturnType<typeof longMerge>): void {
  const document = Automerge.getBackend(Automerge.init());
  document.loadIncremental(saved);
  document.applyChanges(changes);
  document.materialize("/");
  document.save();
  document.free();
}

async function longestWaitOfTwo(): Promise<number> {
  const server = new LogServer();
  const devices = ["a", "b"].map((name) => new TestDevice(name, server)) as [
    TestDevice,
    TestDevice,
  ];
  for (const device of devices) device.start();
  const words = Array.from({ length: 10 * WORDS }, (_, at) => `word${at}`);
  const { id } = devices[0].store.create({ type: "note", title: "Diary", body: textOf(words) });
  const sync = async () => {
    for (const { engine } of [...devices, ...devices]) await engine!.syncNow();
  };
  await sync();

  const longest: number[] = [];
  for (let round = 0; round < 10; round++) {
    const stopWatching = watchTurns();
    for (const [at, { store }] of devices.entries()) {
      // In reality each device is a computer of its own.
      await new Promise((resolve) => setTimeout(resolve, 5));
      const place = `word${5000 * (at + 1) + round}`;
      const body = store.get(id)!.body.replace(place, `${place} and${at}x${round}`);
      store.update(id, { body });
    }
    await sync();
    longest.push(stopWatching());
  }
  const [one, other] = devices.map(({ store }) => store.get(id)!.body);
  if (one !== other || one!.match(/and\dx\d/g)?.length !== 20) throw new Error("words are missing");
  for (const { engine } of devices) engine!.close();
  return median(longest);
}

/**
 * Measures the longest time that other work has to wait on an otherwise idle machine. The returned
 * function ends this and returns the result.
 */
function watchTurns(): () => number {
  let longestMs = 0;
  let last = cpuTimeMs();
  const look = () => {
    const now = cpuTimeMs();
    longestMs = Math.max(longestMs, now - last);
    last = now;
  };
  const timer = setInterval(look, 1);
  return () => {
    clearInterval(timer);
    return longestMs;
  };
}
