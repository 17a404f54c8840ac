/*
 * Drives the account manager against a test server that listens for real requests, with each
 * computer's credentials in a JSON file of a temporary folder. Server, folder and error list are
 * made anew before each test, and `computer` builds a manager on them and resumes whatever session
 * its file holds. Calling it again with the same name therefore plays a restart, and another name
 * plays a second device. The tests mostly judge by what was stored, which `vaultKeyOf` reads back
 * from the file, and by `status()`. The last group puts small HTTP servers in the account server's
 * place to see what bad, late or absent answers do.
 */
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmdirSync, rmSync } from "node:fs";
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setImmediate } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { startTestServer, type TestServer } from "../../tests/stand-ins/account-server.ts";
import { FileCredentialStore } from "../connections/credential-store.ts";
import { errorText } from "../lib/errors.ts";
import { AccountClient } from "../sync/client/account-client.ts";
import { AccountManager } from "./account-manager.ts";
import { publishedKeyOf } from "./vault.ts";

let server: TestServer;
let folder: string;
let errors: string[];
beforeEach(async () => {
  server = await startTestServer();
  folder = mkdtempSync(join(tmpdir(), "account-"));
  errors = [];
});
afterEach(async () => {
  // Closes whatever `server` holds by now: a test that needs other settings closes the first one
  // itself and assigns its own.
  await server.close();
  rmSync(folder, { recursive: true });
});

/** The account on one computer; the same name is the same computer, started again. */
async function computer(name = "laptop", serverUrl = server.url, syncIntervalMs?: null) {
  const credentials = new FileCredentialStore(join(folder, `${name}.json`));
  const onEvent = vi.fn();
  // Holds on to this test's array. `beforeEach` assigns a new one, so a manager that still reports
  // something after its test has ended cannot add to the errors of the next test.
  const reports = errors;
  const onError = (context: string, error: unknown) =>
    void reports.push(`${context}: ${errorText(error)}`);
  const options = {
    // The slash at the end is deliberate: `accountUrl` is expected as `${server.url}/account`, so
    // joining the address must not double it.
    serverUrl: () => `${serverUrl}/`,
    credentials,
    onEvent,
    onError,
    syncIntervalMs,
  };
  const account = new AccountManager(options);
  // Reads the stored session, so a restarted computer is signed in from here on. An unreadable
  // file doesn't reject here but arrives in `errors` with the context "resume".
  await account.resume();
  const signIn = async (email = "ada@home.example") =>
    account.signInWithGoogle({ idToken: await server.identityOf(email), deviceName: name });
  return { account, credentials, onEvent, signIn };
}

/**
 * Gives undefined when a session is stored without a key. With no session at all it throws,
 * because `JSON.parse` gets undefined, so tests check for a sign-out with `credentials.get`
 * instead.
 */
const vaultKeyOf = async (credentials: FileCredentialStore) =>
  (JSON.parse((await credentials.get("account.session"))!) as { vaultKeyHex?: string }).vaultKeyHex;

test("another key comes only after the host has closed everything", async () => {
  const { account, credentials, signIn, onEvent } = await computer();
  await signIn();
  await account.setupNewVault();
  const before = await vaultKeyOf(credentials);
  const whileClosing: unknown[] = [];
  onEvent.mockImplementation(async () => {
    // Other events arrive too. Those outside the closing phase are passed over, so that
    // `whileClosing` gets one entry for each event of that phase.
    if (!account.mustClose()) return;
    // Lets the event loop go on once before looking. A manager that didn't wait for this handler
    // would have the chance to store the new key, and the next line would find it.
    await setImmediate();
    whileClosing.push(await vaultKeyOf(credentials));
  });
  // 32 times two digits make 64, the length that a key made by `setupNewVault` also has.
  const vaultKeyHex = "ab".repeat(32);
  await account.unlockVault({ vaultKeyHex, keySince: Date.now() });
  // One entry means that the closing phase was announced once, and its value that the old key was
  // still stored then.
  expect(whileClosing).toEqual([before]);
  expect(await vaultKeyOf(credentials)).toBe(vaultKeyHex);
  expect(account.mustClose()).toBe(false);
});

test("a first sign-in gets a key, and a restart finds both", async () => {
  const { account, credentials, signIn, onEvent } = await computer();
  expect(account.status()).toMatchObject({ signedIn: false, vaultReady: false });

  const { accountId } = await signIn();
  expect(await account.adoptKeptVaultKey()).toBe(false);
  expect(await account.hasVaultElsewhere()).toBe(false);
  await account.setupNewVault();
  expect(onEvent).toHaveBeenCalled();
  const key = await vaultKeyOf(credentials);
  expect(key).toMatch(/^[0-9a-f]{64}$/);
  // The refusal alone isn't enough: a key made before the check would replace the first one, and
  // what it encrypted would be lost. So the stored key is compared again.
  await expect(account.setupNewVault()).rejects.toThrow("vault already set up on this device");
  expect(await vaultKeyOf(credentials)).toBe(key);

  const { account: again } = await computer();
  expect(again.status()).toMatchObject({
    signedIn: true,
    accountId,
    email: "ada@home.example",
    emailDoor: "google",
    vaultReady: true,
    accountUrl: `${server.url}/account`,
  });
  expect(errors).toEqual([]);
});

test("signing in again after a sign-out brings the same key back", async () => {
  const { account, credentials, signIn } = await computer();
  await signIn();
  await account.setupNewVault();
  const key = await vaultKeyOf(credentials);
  const installId = await account.installId();

  // Taken while signed in and asked after the sign-out: a source must not go on handing out tokens
  // of a session that has ended.
  const tokens = account.tokenSource();
  await account.signOut();
  expect(account.status().signedIn).toBe(false);
  expect(await credentials.get("account.session")).toBeUndefined();
  expect(await tokens.token()).toBeUndefined();
  expect(await tokens.refresh()).toBe(false);

  // Somebody else on the same computer finds the same file, with the first account's key in it.
  // Kept keys belong to an account, so none is adopted here.
  await signIn("ben@home.example");
  expect(await account.adoptKeptVaultKey()).toBe(false);
  expect(await account.forgetKeyPreview()).toMatchObject({ keyHolders: [] });
  await account.signOut();

  await signIn();
  // Two calls at once must both say true. Neither may take the other's work in progress for a
  // missing key.
  expect(await Promise.all([account.adoptKeptVaultKey(), account.adoptKeptVaultKey()])).toEqual([
    true,
    true,
  ]);
  expect(await vaultKeyOf(credentials)).toBe(key);
  expect(await account.installId()).toBe(installId);
  expect(errors).toEqual([]);
});

test("a Google page that is finished late adds its address to nobody else's account", async () => {
  const { account, signIn } = await computer();
  await signIn();
  const page = Promise.withResolvers<string>();
  // The expectation is attached before the page is finished, so the later rejection is already
  // handled when it comes. It is awaited below, once the other account is signed in.
  const linked = expect(account.linkGoogle(page.promise)).rejects.toThrow();
  await account.signOut({ force: true });
  await signIn("ben@home.example");
  page.resolve(await server.identityOf("ada.two@home.example"));
  await linked;
  expect(account.status().email).toBe("ben@home.example");
  // `status()` tells what this computer believes, `identities()` what the server has. The late
  // address may have reached neither.
  expect((await account.identities()).googleEmail).toBe("ben@home.example");
});

test("whoever has given up an attempt to sign in isn't signed in when its answer comes", async () => {
  const { account, signIn } = await computer();
  const { signInWithGoogle } = AccountClient.prototype;
  const answered = Promise.withResolvers<void>();
  const late = Promise.withResolvers<void>();
  // Holds back the first sign-in alone. Later calls fall through to the real method, so the second
  // attempt finishes while the first still waits.
  vi.spyOn(AccountClient.prototype, "signInWithGoogle").mockImplementationOnce(async function (
    this: AccountClient,
    ...params
  ) {
    const answer = await signInWithGoogle.apply(this, params);
    // By now the server has really accepted the first attempt. What has to be dropped is a valid
    // answer, not a failed request.
    answered.resolve();
    await late.promise;
    return answer;
  });
  const first = expect(signIn()).rejects.toThrow("This attempt to sign in is over.");
  await answered.promise;
  await signIn();
  // With the second session still open, `signedIn` would be true either way. After this sign-out,
  // it could become true only through the late answer.
  await account.signOut();
  late.resolve();
  await first;
  expect(account.status().signedIn).toBe(false);
});

test("a device that was refused the key is not named as one that could give it back", async () => {
  const laptop = await computer("laptop");
  await laptop.signIn();
  await laptop.account.setupNewVault();
  const desktop = await computer("desktop");
  await desktop.signIn();
  desktop.account.keyRequests.requestVaultKey();
  const request = await vi.waitFor(async () => {
    const [waiting] = await laptop.account.keyRequests.listVaultKeyRequests();
    // A failed expectation makes `waitFor` try again, so this waits until the request has reached
    // the laptop. The value returned after it becomes the result of `waitFor`.
    expect(waiting).toBeDefined();
    return waiting!;
  }, 60_000);
  await laptop.account.keyRequests.denyVaultKeyRequest(request.id);
  expect((await laptop.account.forgetKeyPreview()).keyHolders).toEqual([]);
});

test("a kept key that is no longer the account's stays out, and stays kept", async () => {
  const laptop = await computer("laptop");
  await laptop.signIn();
  await laptop.account.setupNewVault();
  const old = await vaultKeyOf(laptop.credentials);
  await laptop.account.signOut();

  const desktop = await computer("desktop");
  await desktop.signIn();
  expect(await desktop.account.hasVaultElsewhere()).toBe(true);
  await desktop.account.setupNewVault();
  // The desktop has replaced the account's key and now drops its own copy. The laptop's file still
  // has the older key, which no longer fits what the account publishes.
  await desktop.account.signOut({ forgetKey: true });

  await laptop.signIn();
  await vi.waitFor(
    async () => expect(await laptop.account.adoptKeptVaultKey()).toBe(false),
    60_000,
  );
  // The stored value is JSON text, so this looks for the key's digits anywhere in it. Refusing a
  // key must not delete it: it may count again later.
  expect(await laptop.credentials.get("account.keptVaultKeys")).toContain(old);
  expect(await desktop.credentials.get("account.keptVaultKeys")).toBeUndefined();
});

test("a key that was replaced here does not come back when somebody publishes it again", async () => {
  const lost = await computer("lost");
  await lost.signIn();
  await lost.account.setupNewVault();
  const stolen = (await vaultKeyOf(lost.credentials))!;

  const laptop = await computer("laptop");
  const { accountId } = await laptop.signIn();
  await laptop.account.setupNewVault();
  const own = await vaultKeyOf(laptop.credentials);
  await laptop.account.signOut();
  // Written by hand so that this computer knows both keys. In this record, just the place after
  // `own` tells that `stolen` is the older one.
  const kept = { [accountId]: { keys: [own, stolen], label: "ada@home.example" } };
  await laptop.credentials.set("account.keptVaultKeys", JSON.stringify(kept));

  const { transport } = await server.signIn("ada@home.example");
  // Now the published key does match a kept one. A check that merely looked for a match would
  // adopt it.
  await transport.publishSharingKey(publishedKeyOf(stolen));
  await laptop.signIn();
  expect(await laptop.account.adoptKeptVaultKey()).toBe(false);
  expect(await vaultKeyOf(laptop.credentials)).toBeUndefined();
});

test("a computer that missed the notice finds out with its next sync that its key counts again", async () => {
  const { account, credentials, signIn } = await computer("laptop", server.url, null);
  await signIn();
  await account.setupNewVault();
  const ours = publishedKeyOf((await vaultKeyOf(credentials))!);
  const { transport } = await server.signIn("ada@home.example");
  // Setting up a vault may return before its key is published. Without this wait, the computer's
  // own key could arrive after the foreign one below and undo it.
  await vi.waitFor(async () => {
    expect((await transport.getSharingKey()).publicKey).toBe(ours);
  }, 60_000);
  await transport.publishSharingKey("ab".repeat(32));
  await account.resume();
  await vi.waitFor(() => expect(account.status()).toMatchObject({ keyReplaced: true }), 60_000);
  await transport.publishSharingKey(ours);
  await account.syncNow();
  // The property has to be gone, not just false or undefined.
  expect(account.status()).not.toHaveProperty("keyReplaced");
});

test("a session that cannot be read leaves the computer signed out, and is not lost", async () => {
  const { credentials } = await computer();
  // JSON that breaks off in the middle, as after an interrupted write.
  await credentials.set("account.session", '{"vaultKeyHex": "half');
  const { account, signIn } = await computer();
  expect(account.status().signedIn).toBe(false);
  await signIn();
  expect(account.status().signedIn).toBe(true);
  const stored = readFileSync(join(folder, "laptop.json"), "utf8");
  // The new session takes the usual entry, so the damaged text has to turn up under some other
  // one. Which one is left open.
  expect(Object.values(JSON.parse(stored) as object)).toContain('{"vaultKeyHex": "half');
});

test("a credential file that cannot be opened at the start keeps its key for the next sign-in", async () => {
  const before = await computer();
  await before.signIn();
  await before.account.setupNewVault();
  const key = await vaultKeyOf(before.credentials);
  const file = join(folder, "laptop.json");
  renameSync(file, `${file}.held`);
  // A folder with the file's name makes reading fail with EISDIR, while the real contents wait
  // next to it, untouched.
  mkdirSync(file);
  const { account, signIn } = await computer();
  expect(account.status().signedIn).toBe(false);
  expect(errors).toEqual([expect.stringMatching(/^resume: EISDIR/)]);
  await expect(signIn()).rejects.toThrow("EISDIR");

  // `rmdirSync` removes only an empty folder, so it would also fail if something had been written
  // into it.
  rmdirSync(file);
  renameSync(`${file}.held`, file);
  await signIn();
  // No sign-out ever put this key aside; it was part of the stored session. The sign-in that
  // replaced this session must have kept it first.
  expect(await account.adoptKeptVaultKey()).toBe(true);
  expect(await vaultKeyOf(before.credentials)).toBe(key);
});

test("renewed tokens are stored before anything else can spend them", async () => {
  await server.close();
  let nowMs = Date.now();
  server = await startTestServer({ now: () => nowMs, accessTtlMs: 60_000 });
  const { account, credentials, signIn } = await computer();
  await signIn();
  const before = await credentials.get("account.session");
  for (let hour = 0; hour < 3; hour++) {
    // An hour is far more than the 60,000 ms that an access token lasts, so each round begins with
    // an expired one. The two calls then need a new token at the same moment.
    nowMs += 3_600_000;
    await Promise.all([account.hasVaultElsewhere(), account.hasVaultElsewhere()]);
  }
  expect(await credentials.get("account.session")).not.toBe(before);
  const { account: again } = await computer();
  nowMs += 3_600_000;
  // The restarted computer has nothing but the stored tokens. Had the last renewal not been
  // stored, this would reject; false just means that no vault was set up.
  expect(await again.hasVaultElsewhere()).toBe(false);
});

describe("a server that does not do its part", () => {
  const helpers: Server[] = [];
  afterEach(() => {
    // `splice(0)` also empties the list for the next test. Open connections are cut, because a
    // server that never answers would otherwise not finish closing.
    for (const helper of helpers.splice(0)) helper.close().closeAllConnections();
  });

  /** Answers in the account server's place. */
  async function impostor(listener: RequestListener): Promise<string> {
    const helper = createServer(listener);
    helpers.push(helper);
    await new Promise<void>((resolve) => helper.listen(0, "127.0.0.1", resolve));
    return `http://127.0.0.1:${(helper.address() as AddressInfo).port}`;
  }

  const cases: { name: string; listener: RequestListener; message: RegExp }[] = [
    {
      name: "refusing",
      // The body has a readable message, but the expected text is the bare status: words from a
      // refusing server are not passed on.
      listener: (_, response) =>
        response.writeHead(403).end('{"error":{"message":"This address is not welcome."}}'),
      message: /^HTTP 403$/,
    },
    {
      name: "failing without a word",
      listener: (_, response) => response.writeHead(500).end("<html>"),
      message: /^HTTP 500$/,
    },
    {
      name: "answering rubbish",
      listener: (_, response) => response.end("<html>Welcome to the hotel</html>"),
      message: /^The account server's answer made no sense\. Try again in a moment\.$/,
    },
    {
      name: "answering an empty object",
      listener: (_, response) => response.end("{}"),
      message: /^The account server's answer made no sense/,
    },
    {
      name: "hanging up",
      listener: (request) => request.socket.destroy(),
      message: /^Cannot reach 127\.0\.0\.1:\d+: /,
    },
    {
      name: "sending elsewhere",
      // Status 307 asks for the same method and body at the new address. If the client followed
      // it, the real server would get the request and no such error would appear.
      listener: (_, response) => response.writeHead(307, { location: server.url }).end(),
      message: /^A web page came in place/,
    },
  ];
  for (const { name, listener, message } of cases) {
    test(`${name}: says so, mints nothing, loses nothing`, async () => {
      const url = await impostor(listener);
      const fresh = await computer("fresh", url);
      const params = { idToken: "token", deviceName: "fresh" };
      await expect(fresh.account.signInWithGoogle(params)).rejects.toThrow(message);
      expect(fresh.account.status().signedIn).toBe(false);

      const known = await computer();
      await known.signIn();
      const session = await known.credentials.get("account.session");
      // The same file as `known`, so a valid session meets a server that misbehaves.
      const { account, credentials } = await computer("laptop", url);
      await expect(account.hasVaultElsewhere()).rejects.toThrow(message);
      expect(await account.adoptKeptVaultKey()).toBe(false);
      expect(await credentials.get("account.session")).toBe(session);

      // Leaving works without the server, and the way back is open.
      await account.signOut({ force: true });
      expect(account.status().signedIn).toBe(false);
    });
  }

  test("silent: it holds a sign-out up for seconds, and the key is kept", async () => {
    const known = await computer();
    await known.signIn();
    await known.account.setupNewVault();
    const key = await vaultKeyOf(known.credentials);
    const { account, credentials } = await computer("laptop", await impostor(() => {}));
    // Only these two are replaced. Reading files and the network go on as usual, and ten seconds
    // pass at once.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    try {
      // Not awaited yet: the sign-out ends only when the faked time moves on.
      const leaving = account.signOut();
      await vi.advanceTimersByTimeAsync(10_000);
      await leaving;
    } finally {
      vi.useRealTimers();
    }
    expect(account.status().signedIn).toBe(false);
    expect(await credentials.get("account.session")).toBeUndefined();
    expect(await credentials.get("account.keptVaultKeys")).toContain(key);
  });

  test("slow: a key found after its sign-in has ended does not land in the next one", async () => {
    const { promise: isAsked, resolve: asked } = Promise.withResolvers<void>();
    const { promise: answer, resolve: answerNow } = Promise.withResolvers<void>();
    const url = await impostor((request, response) => {
      void (async () => {
        const { method, headers } = request;
        // Passes requests on to the real server, so that the answers are genuine and just their
        // timing changes. `fetch` refuses a body with GET, hence the condition.
        const real = await fetch(server.url + request.url, {
          method,
          headers: {
            "content-type": "application/json",
            authorization: headers.authorization ?? "",
          },
          ...(method !== "GET" && { body: await text(request) }),
        });
        const body = await real.text();
        // The answer has been read already and is held until the other account is signed in. Once
        // `answer` is resolved it stays so, and later requests pass without a stop.
        if (method === "GET" && request.url === "/v1/sharing/key") {
          asked();
          await answer;
        }
        response.writeHead(real.status).end(body);
      })();
    });
    const before = await computer();
    await before.signIn();
    await before.account.setupNewVault();
    await before.account.signOut();

    const { account, credentials, signIn } = await computer("laptop", url);
    await signIn();
    const late = account.adoptKeptVaultKey();
    await isAsked;
    await account.signOut({ force: true });
    await signIn("ben@home.example");
    answerNow();
    expect(await late).toBe(false);
    expect(account.status()).toMatchObject({ email: "ben@home.example", vaultReady: false });
    expect(await vaultKeyOf(credentials)).toBeUndefined();
  });

  test("an expired session says so, and its renewal survives an answer that is none", async () => {
    const { signIn, credentials } = await computer();
    await signIn();
    const session = await credentials.get("account.session");
    const url = await impostor((request, response) => {
      // A 401 makes the client renew its tokens, and the renewal gets status 200 with nothing in
      // it. That is no refusal, so the session has to stay.
      if (request.url === "/v1/auth/refresh") response.end("{}");
      else response.writeHead(401).end();
    });
    const { account } = await computer("laptop", url);
    await expect(account.hasVaultElsewhere()).rejects.toThrow(
      "The server couldn't renew this session (HTTP 200). It will try again.",
    );
    expect(await credentials.get("account.session")).toBe(session);

    await (await computer()).account.signOut();
    // The sign-out ended this session on the server. Putting it back gives a computer that
    // believes in a session the server no longer accepts.
    await credentials.set("account.session", session!);
    const ended = await computer();
    expect(ended.account.status().sessionEnded).toBeUndefined();
    for (let attempt = 0; attempt < 3; attempt++) {
      await expect(ended.account.hasVaultElsewhere()).rejects.toThrow(
        "Session expired; sign in again",
      );
    }
    expect(ended.account.status()).toMatchObject({ signedIn: true, sessionEnded: true });
    expect(await ended.account.tokenSource().token()).toBeUndefined();
    // Three failed attempts, but one event: the end of a session is announced once.
    expect(ended.onEvent).toHaveBeenCalledTimes(1);
    const { account: restarted } = await computer();
    expect(restarted.devices.own, "it acts for nobody, also without a line").toBeUndefined();
    await ended.account.signOut({ force: true });
    await ended.signIn();
    expect(ended.account.status().sessionEnded).toBeUndefined();
  });
});
