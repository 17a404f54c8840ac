/*
 * Checks when setApart gives the workspaces of an earlier key new ids, with a real store on disk
 * and the rest of the account reduced to what the function touches.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { EngineStore } from "../sync/engine/engine-store.ts";
import type { AccountContext } from "./context.ts";
import { setApart } from "./other-keys.ts";
import type { AccountScope } from "./types.ts";

const folder = mkdtempSync(join(tmpdir(), "other-keys-"));
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  { name: "a key that was made here sets no workspace apart", isKeyNew: true, count: 0 },
  {
    name: "the key of another computer sets those of the earlier one apart",
    isKeyNew: undefined,
    count: 1,
  },
] as const)("$name, also after a sudden end", async ({ isKeyNew, count }) => {
  const list = join(folder, `${count}.db`);
  const store = new EngineStore(list);
  // The list is stamped with a key other than the session's, as if the program had ended before
  // the workspaces were set apart.
  store.enforceKeyStamp(new Uint8Array(32));
  store.close();
  const workspaceRegistry = { setApart: vi.fn() };
  // Without isFromElsewhere in the session, only isKeyNew and the stamp decide.
  const session = { vaultKeyHex: "01".repeat(32), isKeyNew };
  const account = { session, persistSession: () => Promise.resolve() };
  const scope = { registrySyncDb: () => list, workspaceRegistry };
  await setApart(account as unknown as AccountContext, scope as unknown as AccountScope);
  expect(workspaceRegistry.setApart).toHaveBeenCalledTimes(count);
});
