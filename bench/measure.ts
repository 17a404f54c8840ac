// Each file in this folder measures a few things with its default export. Each is compared with the
// least time that the same work can take, measured in the same run.
// export default async function measure(folder: string): Promise<Measured[]> { … }
// The folder is empty, and deleted afterwards.
// `npm run bench` prints everything, and `npm run bench -- start` only what is in bench/start.ts.

import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import type { AssistantBridge } from "../bridge/api.ts";
import type { DocumentStore } from "../main/documents/document-store.ts";

declare const assistant: AssistantBridge;

export interface Measured {
  name: string;
  floorMs: number;
  ms: number;
  /** How long `ms` should be at most, as a multiple of the floor. */
  aim: number;
  /** The unit, if it isn't a time. */
  unit?: string;
}

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Measures both alternately, so that other work on the machine affects both. */
export async function compare(
  { name, aim, rounds }: Pick<Measured, "name" | "aim"> & { rounds: number },
  floorMs: (round: number) => Promise<number>,
  ms: (round: number) => Promise<number>,
): Promise<Measured> {
  const [floors, times]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    floors.push(await floorMs(round));
    times.push(await ms(round));
  }
  return { name, aim, floorMs: median(floors), ms: median(times) };
}

/** Nothing should have to wait for more than 50 ms. */
export function wait(name: string, ms: number): Measured {
  return { name: `longest wait ${name}, of 50 ms`, floorMs: 50, ms, aim: 1 };
}

/** The longest time for which the work blocks anything else in this process. */
export async function longestWait(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  // A wait is the time between two looks at the clock, so one look is needed on each side.
  await pause(5);
  await work();
  await pause(5);
  delay.disable();
  return delay.max / 1e6;
}

/**
 * Runs in the page and sends requests without a pause. The returned function ends this and returns
 * the longest wait.
 */
export function startAsking(): () => Promise<number> {
  let isOver = false;
  const asked = (async () => {
    let waitedMs = 0;
    while (!isOver) {
      const from = performance.now();
      await assistant.workspaceState();
      waitedMs = Math.max(waitedMs, performance.now() - from);
    }
    return waitedMs;
  })();
  return () => {
    isOver = true;
    return asked;
  };
}

const WORDS =
  "garden basil water morning letter train ticket window kitchen bread coffee meeting report friday river summer paper music winter market".split(
    " ",
  );

export function aWord(number: number): string {
  return WORDS[number % WORDS.length] ?? "";
}

export function aText(number: number): string {
  const words = Array.from({ length: 80 }, (_, at) => aWord(number * 13 + at * at));
  return `${words.join(" ")} number${number}`;
}

export function fill(store: DocumentStore, documents: number): void {
  store.transaction(() => {
    for (let number = 0; number < documents; number++) {
      store.create({
        type: number % 3 ? "note" : "todo",
        title: `Document ${number}`,
        body: `Line ${number} about the garden and the kitchen.\n\n`.repeat(10),
        data:
          number % 3 ? { parentId: `folder-${number % 50}`, sortKey: "a0" } : { status: "open" },
        tags: ["home"],
      });
    }
  });
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? NaN;
}
