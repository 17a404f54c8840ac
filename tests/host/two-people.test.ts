// Random days of two people who share a computer. Sometimes it starts with a locked keychain, and the
// server calls anybody's account by any id, as only the server knows whose an id is. Whatever it says,
// neither of them may get the other one's notes or key.
//
// To simulate more lives, beginning with a certain seed:
// PEOPLE_SEED=12 PEOPLE_LIVES=200 npx vitest run tests/host/two-people.test.ts

import { afterAll, afterEach, expect, onTestFailed, test, vi } from "vitest";
import { AccountClient } from "../../main/sync/client/account-client.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, peopleOf, sendKey } from "../stand-ins/device.ts";
import { randomFrom } from "../stand-ins/random.ts";

const VISITS = 20;

/** In each of these lives, somebody could once read the other one's notes. */
const KNOWN_SEEDS = [118, 126, 137];

const { PEOPLE_SEED, PEOPLE_LIVES = 1 } = process.env;
const seeds = PEOPLE_SEED
  ? Array.from({ length: Number(PEOPLE_LIVES) }, (_, at) => Number(PEOPLE_SEED) + at)
  : KNOWN_SEEDS;

const server = await startTestServer();
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
const { person, close } = peopleOf(server, startHost);
afterEach(async () => {
  vi.restoreAllMocks();
  await close();
});
afterAll(() => server.close());

test.each(seeds)("two people at one computer get nothing of each other, life %i", async (seed) => {
  const random = randomFrom(seed);
  const chance = (likelihood: number) => random() < likelihood;
  const pick = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)]!;
  const log: string[] = [];
  onTestFailed(() => console.error(log.join("\n")));

  // Both also have a computer of their own, which can send them their key.
  const people = [await person("ada"), await person("ben")] as const;
  let [user] = people;
  const desk = await user.home.device("desk", { signedIn: false, environment: server.settings });

  const { signInWithGoogle } = AccountClient.prototype;
  vi.spyOn(AccountClient.prototype, "signInWithGoogle").mockImplementation(async function (
    this: AccountClient,
    device,
  ) {
    const accountId = pick(["a1", "a2", "a3"]);
    log.push(`  the server calls the account ${accountId}`);
    return { ...(await signInWithGoogle.call(this, device)), accountId };
  });

  let isLocked = false;
  const { secrets } = desk.shell;
  const { unseal } = secrets;
  vi.spyOn(secrets, "available").mockImplementation(() => !isLocked);
  vi.spyOn(secrets, "unseal").mockImplementation((sealed) => {
    if (isLocked) throw new Error("The keychain is locked.");
    return unseal(sealed);
  });

  const restart = async () => {
    log.push(`the computer starts, and its keychain is ${isLocked ? "locked" : "open"}`);
    await desk.quit();
    await desk.start();
    vi.spyOn(desk.shell.dialogs, "ask").mockImplementation(async ({ message, detail = "" }) => {
      // Both are honest: they never say that the other one's notes are theirs.
      const [, writer = user.email] = /written by (.*?)\. /.exec(detail) ?? [];
      log.push(`  ${message} ${writer === user.email ? "Yes" : "No"}`);
      return writer === user.email ? 0 : 1;
    });
  };

  const signIn = async (): Promise<void> => {
    const { page } = desk;
    const { signedIn, vaultReady } = await page.accountStatus();
    if (!signedIn) await page.accountSignInWithGoogle({ deviceName: "desk", email: user.email });
    if (vaultReady || (await page.accountAdoptKeptKey())) return;
    if (isLocked && chance(0.8)) {
      isLocked = false;
      await restart();
      // Without a key, they may have been signed out when the application closed.
      return signIn();
    }
    const hasCode = chance(0.5);
    log.push(hasCode ? "  types a code" : "  starts fresh");
    await (hasCode ? sendKey(user, desk) : page.accountSetupVault());
  };

  const keyOwners = new Map<string, string>();
  await restart();
  for (let visit = 0; visit < VISITS; visit++) {
    if (chance(0.4)) {
      isLocked = chance(0.7);
      await restart();
    }
    user = pick(people);
    log.push(`${user.email} comes`);
    const { email } = await desk.page.accountStatus();
    if (email && email !== user.email) await desk.page.accountSignOut({ force: true });
    try {
      await signIn();
    } catch (error) {
      // They have said that a key which was left here may not be theirs.
      expect(String(error)).toContain("Nothing was changed");
      continue;
    }

    const { keyName } = await desk.page.accountStatus();
    if (!keyOwners.has(keyName!)) keyOwners.set(keyName!, user.email);
    expect(keyOwners.get(keyName!), "whose key this is").toBe(user.email);
    const title = `Note ${visit} of ${user.email}`;
    // The workspace may still be opening.
    await eventually(() => desk.page.docsCreate({ type: "note", title }));
    for (const found of await desk.titles()) expect(found).toContain(user.email);

    if (chance(0.4)) continue;
    const forgetKey = chance(0.25);
    log.push(`  signs out${forgetKey ? " and forgets the key" : ""}`);
    await desk.page.accountSignOut({ force: true, forgetKey });
  }
});
