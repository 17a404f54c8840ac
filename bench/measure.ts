// Each file of this folder measures a few rows: its default export answers them. A row
// compares the application with the least that the work costs, taken in the same run.
//
//   export default async function measure(): Promise<Measured[]> { … }
//
// `npm run bench` prints every row, `npm run bench -- start` those of bench/start.ts.

export interface Measured {
  name: string;
  floorMs: number;
  ms: number;
  /** The most that `ms` should be, as a multiple of the floor. */
  aim: number;
  /** What is measured, where it isn't time. */
  unit?: string;
}

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? NaN;
}
