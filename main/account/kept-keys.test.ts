import { expect, test } from "vitest";
import type { Account } from "./account.ts";
import { earlierAccounts } from "./devices.ts";

test("an account without an address takes nobody's workspaces over", async () => {
  const kept = {
    nameless: { keys: ["a"], label: null },
    erased: { keys: ["b"], label: "ada@home.example" },
    elsewhere: { keys: ["c"], label: "ada@home.example", server: "http://other.example" },
  };
  const credentials = { get: async () => JSON.stringify(kept) };
  const takenOverBy = (email: string | null) =>
    earlierAccounts({
      session: { accountId: "new", email },
      transport: { me: async () => ({ email }) },
      options: { credentials },
      serverUrl: () => "http://home.example",
    } as unknown as Account);
  expect(await takenOverBy(null)).toEqual([]);
  expect(await takenOverBy("ada@home.example")).toEqual(["erased"]);
});
