// Each file in this folder measures a few things with its default export. Each is compared with the
// least time that the same work can take, measured in the same run.
// export default async function measure(): Promise<Measured[]> { … }
// `npm run bench` prints everything, and `npm run bench -- start` only what is in bench/start.ts.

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

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? NaN;
}
