/*
 * Checks the order in which the sources of the name are tried, with fixed answers in place of the
 * real system, so it runs on any platform.
 */
import { expect, test } from "vitest";
import { computerName } from "./computer-name.ts";

test("the computer is named as its user named it, else by its host name", async () => {
  const mac = (systemName: string, hostName: string) =>
    computerName({
      platform: "darwin",
      systemName: async () => systemName,
      hostName: () => hostName,
    });
  expect(await mac("Ada's Mac\n", "adas.local")).toBe("Ada's Mac");
  // The ending is removed whatever its case.
  expect(await mac("", "STUDIO.LOCAL")).toBe("STUDIO");
  expect(await mac(" ", "")).toBe("Desktop");
});
