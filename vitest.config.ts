import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";

// A busy machine is slow, and a test that passes waits for none of these.
const patient = {
  testTimeout: 240_000,
  hookTimeout: 240_000,
  expect: { poll: { timeout: 90_000 } },
};

/** Tests of whole hosts take longest. Begun last, one of them would keep a single core at work. */
class HostsFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    const isHost = ({ moduleId }: TestSpecification) => moduleId.includes("/tests/host/");
    return [...sorted.filter(isHost), ...sorted.filter((file) => !isHost(file))];
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: HostsFirst },
    projects: [
      {
        test: {
          name: "host",
          environment: "node",
          include: [
            "{shared,bridge,main,account-server,scripts}/**/*.test.ts",
            "tests/host/**/*.test.ts",
          ],
          globalSetup: "tests/temporary-files.ts",
          ...patient,
        },
      },
      {
        test: {
          name: "interface",
          environment: "jsdom",
          include: ["{renderer,tour}/**/*.test.{ts,tsx}"],
          ...patient,
        },
      },
      {
        test: {
          name: "e2e",
          environment: "node",
          include: ["tests/e2e/**/*.test.ts"],
          globalSetup: "tests/e2e/setup.ts",
          ...patient,
          // With six, three of a hundred tests fail: their windows are drawn too late.
          maxWorkers: 3,
        },
      },
    ],
  },
});
