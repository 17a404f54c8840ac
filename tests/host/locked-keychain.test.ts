// If somebody signs in while the keychain is locked, their computer is listed twice among the
// account's devices. Work that was left to the first entry must not wait for it.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually } from "../stand-ins/device.ts";
import { HostProcess, lockKeychain, unlockKeychain } from "../stand-ins/host-processes.ts";
import { teaPlugin } from "../stand-ins/tea-plugin.ts";

const server = await startTestServer();
const profile = mkdtempSync(join(tmpdir(), "locked-keychain-"));
const start = () =>
  HostProcess.start({ profile, email: "ada@home.example", environment: server.settings });
let host: HostProcess | undefined;
afterAll(async () => {
  await host?.quit();
  rmSync(profile, { recursive: true, force: true });
  await server.close();
});

test("a plugin's timer goes on after a sign-in under a locked keychain", async () => {
  host = await start();
  await host.page.accountSignInWithGoogle({ deviceName: "laptop" });
  await host.page.accountSetupVault();
  await eventually(() => host!.page.docsList({ type: "plugin" }));
  await host.page.docsCreate({
    type: "plugin",
    title: "tea",
    data: teaPlugin({ everySeconds: 1 }),
  });
  await host.page.pluginSetEnabled("tea", true);
  await host.page.syncNow();
  await host.quit();

  lockKeychain(profile);
  host = await start();
  await host.page.accountSignInWithGoogle({ deviceName: "laptop" });
  await host.quit();

  unlockKeychain(profile);
  host = await start();
  const { page } = host;
  await page.accountAdoptKeptKey();
  const { length } = await eventually(() => page.docsList({ type: "cup" }));
  await eventually(async () =>
    expect((await page.docsList({ type: "cup" })).length).toBeGreaterThan(length),
  );
});
