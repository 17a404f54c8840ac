import { defineConfig } from "vitest/config";

// A busy machine is slow, and a test that passes waits for none of these.
const patient = {
  testTimeout: 240_000,
  hookTimeout: 240_000,
  expect: { poll: { timeout: 90_000 } },
};

export default defineConfig({
  test: {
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
          maxWorkers: 3,
        },
      },
    ],
  },
});
