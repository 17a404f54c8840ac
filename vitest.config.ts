import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";

const shared = {
  // Tests of several computers often wait for each other, so more of them run than there are cores.
  maxWorkers: availableParallelism() + 2,
  // A busy machine is slow, and a test that passes waits for none of these.
  testTimeout: 240_000,
  hookTimeout: 240_000,
  expect: { poll: { timeout: 90_000 } },
};

/** The tests end before it pays to optimize WebAssembly. */
const SHORT_LIVED = ["--liftoff-only"];

/** The files of these tests share a few processes, so that each doesn't load everything again. */
const small = { ...shared, isolate: false, setupFiles: "tests/clean-up.ts" };

const LONGEST = /\/(fresh-starts|key-events|sharing-kills)\.test\.ts$/;
const LONG =
  /\/tests\/(host|e2e)\/|\/(backend|connections|extensions|histories|lifecycle|quickjs-sandbox|sync-engine)\.test\.ts$/;

/** Begun last, a long file would keep a single core at work. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    const isLong = ({ moduleId }: TestSpecification) => LONG.test(moduleId);
    const projects = Map.groupBy(sorted.filter(isLong), ({ project }) => project).values();
    // They take turns, because the windows of many applications at once would be drawn late.
    const turns = [...projects].flatMap((long) =>
      long.map((file, at) => ({ file, turn: LONGEST.test(file.moduleId) ? 0 : at })),
    );
    turns.sort((one, other) => one.turn - other.turn);
    return [...turns.map(({ file }) => file), ...sorted.filter((file) => !isLong(file))];
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: "units",
          environment: "node",
          include: ["{shared,bridge,main,account-server,scripts}/**/*.test.ts"],
          execArgv: SHORT_LIVED,
          globalSetup: "tests/temporary-files.ts",
          ...small,
        },
      },
      {
        test: {
          name: "interface",
          environment: "jsdom",
          include: ["{renderer,tour}/**/*.test.{ts,tsx}"],
          ...small,
        },
      },
      {
        test: {
          name: "host",
          environment: "node",
          include: ["tests/host/**/*.test.ts"],
          execArgv: SHORT_LIVED,
          globalSetup: "tests/temporary-files.ts",
          ...shared,
        },
      },
      {
        test: {
          name: "e2e",
          environment: "node",
          include: ["tests/e2e/**/*.test.ts"],
          globalSetup: ["tests/temporary-files.ts", "tests/e2e/setup.ts"],
          ...shared,
        },
      },
    ],
  },
});
