// A computer of an account: the real host with its own profile. It is signed in and already has the
// account's key, as if another device had sent it.

import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AssistantBridge } from "../../bridge/api.ts";
import { SESSION_CREDENTIAL } from "../../main/account/kept-keys.ts";
import type { AccountSession } from "../../main/account/types.ts";
import { KeychainCredentialStore } from "../../main/connections/credential-store.ts";
import { toHex } from "../../main/crypto/encodings.ts";
import { generateDeviceKeyPair, generateVaultKey } from "../../main/crypto/keys.ts";
import type { VaultKeyRequestRow } from "../../main/sync/client/transport.ts";
import { shortPauses } from "./clock.ts";
import { MemoryShell, type MemoryWindow } from "./memory-shell.ts";
import type { SecretBox } from "../../main/shell/types.ts";
import type { TestServer } from "./account-server.ts";

export interface Device {
  profile: string;
  deviceId: string;
  readonly page: AssistantBridge;
  readonly shell: MemoryShell;
  readonly window: MemoryWindow;
  /** Closes the application. `start` opens it again. */
  quit(): Promise<void>;
  start(): Promise<void>;
  /**
   * The server no longer knows this device, and the user presses "Sign in again". If the account has
   * another key by now, they start fresh.
   */
  signInAgain(): Promise<void>;
  /** The notifications that the user has received. */
  notifications(): string[];
  titles(type?: string): Promise<string[]>;
}

export interface DeviceOptions {
  withKey?: boolean;
  signedIn?: boolean;
  /** A copy of another device's disk to start from. */
  profile?: string;
  /** The host's environment. If it is given, the device has a keychain and follows links. */
  environment?: NodeJS.ProcessEnv;
}

export interface Household {
  /** The account's key, which new devices get. */
  readonly vaultKeyHex: string;
  /** Another device of the account, with the application running. */
  device(name: string, options?: DeviceOptions): Promise<Device>;
  /** Closes everything that is still running and deletes the profiles. */
  close(): Promise<void>;
}

/**
 * The host reads the server's address while it loads. So set ASSISTANT_SERVER_URL first, and then
 * pass the host on.
 */
export function household(
  server: Pick<TestServer, "signIn">,
  startHost: typeof import("../../main/host/start.ts").startHost,
  email = `${randomUUID()}@home.example`,
): Household {
  let vaultKeyHex = toHex(generateVaultKey());
  const devices: Device[] = [];

  const signIn = async (
    name: string,
    profile: string,
    withKey: boolean,
    secrets: SecretBox,
  ): Promise<string> => {
    const { session } = await server.signIn(email, { deviceName: name });
    const { accountId, deviceId, accessToken, accessExpiresAt, refreshToken, refreshExpiresAt } =
      session;
    const stored: AccountSession = {
      accountId,
      home: accountId,
      deviceId,
      phone: null,
      email,
      emailDoor: "google",
      tokens: { accessToken, accessExpiresAt, refreshToken, refreshExpiresAt },
      devicePrivateKeyPem: generateDeviceKeyPair().privateKeyPem,
      ...(withKey && { vaultKeyHex }),
    };
    await credentialsOf(profile, secrets).set(SESSION_CREDENTIAL, JSON.stringify(stored));
    return deviceId;
  };

  const device = async (
    name: string,
    { withKey = true, signedIn = true, profile: found, environment }: DeviceOptions = {},
  ): Promise<Device> => {
    const { secrets } = new MemoryShell({ keychain: environment !== undefined });
    // Without a keychain, the session is a file that the next start can read.
    const newShell = () => {
      const made = Object.assign(new MemoryShell(), { secrets });
      if (environment) made.openExternal = (url) => void fetch(url).catch(() => {});
      return made;
    };
    const profile = found ?? mkdtempSync(join(tmpdir(), `device-${name}-`));
    const deviceId = signedIn && !found ? await signIn(name, profile, withKey, secrets) : "";
    let shell = newShell();
    let isRunning = false;
    const opened: Device = {
      profile,
      deviceId,
      get shell() {
        return shell;
      },
      get window() {
        return shell.windows()[0]!;
      },
      get page() {
        return shell.windows()[0]!.assistant;
      },
      async start() {
        shell = newShell();
        isRunning = true;
        await startHost({
          shell,
          profile,
          argv: [],
          environment: environment ?? {},
          platform: "linux",
          timers: shortPauses,
        });
      },
      async quit() {
        if (isRunning) await shell.quit();
        isRunning = false;
      },
      async signInAgain() {
        const keyHere = async () => {
          const session = await credentialsOf(profile, secrets).get(SESSION_CREDENTIAL);
          return (JSON.parse(session!) as AccountSession).vaultKeyHex!;
        };
        // Another device has started fresh, and sends its key.
        const isSentKey = (await keyHere()) !== vaultKeyHex;
        await opened.page.accountSignOut({ force: true });
        await opened.quit();
        opened.deviceId = await signIn(name, profile, isSentKey, secrets);
        await opened.start();
        if (isSentKey || (await opened.page.accountAdoptKeptKey())) return;
        await opened.page.accountSetupVault();
        vaultKeyHex = await keyHere();
      },
      notifications: () => shell.notifications.map(({ body }) => body),
      async titles(type = "note") {
        const documents = await opened.page.docsList({ type });
        return documents.map(({ title }) => title).sort();
      },
    };
    devices.push(opened);
    await opened.start();
    return opened;
  };

  return {
    get vaultKeyHex() {
      return vaultKeyHex;
    },
    device,
    async close() {
      for (const { quit } of devices) await quit();
      for (const { profile } of devices) rmSync(profile, { recursive: true, force: true });
    },
  };
}

/** A computer of somebody with their own account. */
export interface Person extends Device {
  email: string;
  home: Household;
}

/** Makes people for a test; `close` ends all that they have. */
export function peopleOf(
  server: Pick<TestServer, "signIn">,
  startHost: typeof import("../../main/host/start.ts").startHost,
) {
  const homes: Household[] = [];
  return {
    async person(name: string): Promise<Person> {
      const email = `${name}-${randomUUID()}@home.example`;
      const home = household(server, startHost, email);
      homes.push(home);
      const device = await home.device(name);
      await eventually(async () => {
        if (!(await device.page.syncSocketConnected())) throw new Error("no line yet");
      });
      return Object.assign(device, { email, home });
    },
    async close() {
      for (const home of homes.splice(0)) await home.close();
    },
  };
}

function credentialsOf(profile: string, secrets: SecretBox): KeychainCredentialStore {
  return new KeychainCredentialStore(join(profile, "device-install.json"), secrets);
}

/** The person at both computers types the code that one of them shows on the other one. */
export async function sendKey(
  from: Pick<Device, "page">,
  to: Pick<Device, "page">,
  replace = false,
): Promise<void> {
  const { requestId, code } = await askForKey(to, from, replace);
  await from.page.vaultRequestApprove(requestId, code);
  await to.page.vaultRequestAwait();
}

/** One computer shows its code, and the other one has heard that it asks for the key. */
export async function askForKey(
  to: Pick<Device, "page">,
  from: Pick<Device, "page">,
  replace = false,
): Promise<{ requestId: string; code: string }> {
  const { deviceId } = await to.page.accountStatus();
  const waiting = async () => {
    const requests = (await from.page.vaultRequestsList()) as VaultKeyRequestRow[];
    return requests.find((request) => request.deviceId === deviceId)?.id;
  };
  const earlier = await waiting();
  const { code } = await to.page.vaultRequestAsk(replace);
  return eventually(async () => {
    const requestId = await waiting();
    if (!requestId || requestId === earlier) throw new Error("The request hasn't arrived yet.");
    return { requestId, code };
  });
}

/** Repeats a check until it no longer throws, so that a busy machine doesn't make a test fail. */
export async function eventually<T>(check: () => T | Promise<T>): Promise<T> {
  for (const limit = Date.now() + Number(process.env.EVENTUALLY_MS ?? 90_000); ;) {
    try {
      return await check();
    } catch (error) {
      if (Date.now() > limit) throw error;
      await new Promise((resolve) => setTimeout(resolve, 25));
    }
  }
}

/** The titles of the notes in each workspace, by its name. */
export async function titlesByWorkspace({
  page,
}: Pick<Device, "page">): Promise<Record<string, string[]>> {
  const found: [string, string[]][] = [];
  const { activeId } = await page.workspaceState();
  for (const { id, name } of await page.workspacesList()) {
    await page.workspaceSwitch(id);
    const notes = await page.docsList({ type: "note" });
    found.push([name, notes.map(({ title }) => title).sort()]);
  }
  if (activeId) await page.workspaceSwitch(activeId);
  return Object.fromEntries(found);
}
