import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { EngineStore } from "../sync/engine/engine-store.ts";
import type { AccountContext } from "./context.ts";
import { setApart } from "./other-keys.ts";
import type { AccountScope } from "./types.ts";

const folder = mkdtempSync(join(tmpdir(), "other-keys-"));
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  { name: "a key that was made here sets no workspace apart", isKeyNew: true, moved: [] },
  {
    name: "the key of another computer sets those of the earlier one apart",
    isKeyNew: undefined,
    moved: ["default"],
  },
] as const)("$name, also after a sudden end", async ({ isKeyNew, moved }) => {
  const list = join(folder, `${moved.length}.db`);
  const store = new EngineStore(list);
  store.enforceKeyStamp(new Uint8Array(32));
  store.close();
  const found: string[] = [];
  const workspaceRegistry = {
    withFiles: () => [{ id: "default" }],
    setApart: (id: string) => found.push(id),
    forgetRemovals: () => {},
  };
  const session = { vaultKeyHex: "01".repeat(32), isKeyNew };
  const account = { session, persistSession: () => Promise.resolve() };
  const scope = { registrySyncDb: () => list, workspaceRegistry };
  await setApart(account as unknown as AccountContext, scope as unknown as AccountScope);
  expect(found).toEqual(moved);
});
