/*
 * Drives PlatformBackup against a test account server, with maps and variables standing for the
 * platform's stores. The entries, the cloud copy and the availability of the key store are shared
 * by the phones of a test, while each phone has credentials of its own, so a second phone acts as
 * another device of the same user. They are set anew before each test, together with the server
 * and the clock, which moves only when a test changes it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { HOUR_MS } from "../../../shared/time.ts";
import {
  startTestServer,
  type TestDevice,
  type TestServer,
} from "../../../tests/stand-ins/account-server.ts";
import { BackupForgetError, PlatformBackup, type SnapshotPlan } from "./platform-backup.ts";

let nowMs: number;
let server: TestServer;
let ada: TestDevice;
/** The user's key store and cloud, which follow them to every phone. */
let entries: Map<string, string>;
let cloud: Uint8Array | undefined;
let keyStore: string;

beforeEach(async () => {
  nowMs = Date.parse("2025-01-01T12:00:00Z");
  server = await startTestServer();
  ada = await server.signIn("ada@home.example");
  [entries, cloud, keyStore] = [new Map(), undefined, "local"];
});
afterEach(() => server.close());

/**
 * Each call starts with empty credentials, even for an id that was used before. A test that wants
 * the same installation after a restart has to copy the credentials over.
 */
function aPhone(installId: string) {
  const credentials = new Map<string, string>();
  const [onError, write] = [vi.fn(), vi.fn()];
  const backup = new PlatformBackup({
    installId: () => installId,
    now: () => nowMs,
    onError,
    credentials: {
      get: (key) => Promise.resolve(credentials.get(key)),
      set: (key, value) => Promise.resolve(void credentials.set(key, value)),
      delete: (key) => Promise.resolve(credentials.delete(key)),
    },
    keys: {
      availability: () => Promise.resolve(keyStore),
      slotFor: (accountId, install) => `${accountId} ${install}`,
      list: () => Promise.resolve([...entries].map(([slot, data]) => ({ slot, data }))),
      write: (slot, data) => {
        // Counted apart from the map, because writing the same slot again would not change the
        // number of entries.
        write();
        return Promise.resolve(void entries.set(slot, data));
      },
      remove: (slot) => Promise.resolve(void entries.delete(slot)),
    },
    snapshots: {
      availability: () => Promise.resolve("ready"),
      cloudAccount: () => Promise.resolve("ada's cloud"),
      upload: (_account, bytes) => Promise.resolve(void (cloud = bytes)),
      download: () => Promise.resolve(cloud),
      remove: () => Promise.resolve(void (cloud = undefined)),
    },
  });
  return { backup, credentials, onError, write };
}

const account = () => ada.session.accountId;
const vaultKeys = ["aa".repeat(32), "bb".repeat(32)];

test("a new phone of the signed-in user finds the keys, a stranger with the entries does not", async () => {
  const old = aPhone("old");
  await old.backup.backUpKeys(ada.transport, account(), { keys: vaultKeys });
  expect(await old.backup.status(account())).toMatchObject({ keySaved: true, keyError: null });

  const next = aPhone("next");
  const found = { lists: [{ keys: vaultKeys }], cloud: "ada's cloud" };
  // This phone has no share of its own, so it takes the share's id from the entry and asks the
  // server for the key.
  expect(await next.backup.restoreKeys(ada.transport, account())).toMatchObject(found);
  const eve = await server.signIn("eve@home.example");
  // Eve names Ada's account, so the entry parses, but her session gets no share that opens it.
  expect((await next.backup.restoreKeys(eve.transport, account())).lists).toEqual([]);
  expect([...entries.values()].join()).not.toContain(vaultKeys[0]);

  // One damaged entry doesn't hide the others.
  const [[slot, data]] = [...entries] as [[string, string]];
  // The first entry parses but fails to open, which is reported. The second is no JSON and is
  // skipped. The good one comes last, so the loop has to get past both.
  entries = new Map([
    ["x", data.replace(/"sealed":"..../, '"sealed":"AAAA')],
    ["y", "{"],
    [slot, data],
  ]);
  expect(await next.backup.restoreKeys(ada.transport, account())).toMatchObject(found);
  expect(next.onError).toHaveBeenCalledWith("platform backup: open entry", expect.anything());
});

test("an entry is written only when it would say something else", async () => {
  const phone = aPhone("phone");
  const backUp = (keys = vaultKeys) => phone.backup.backUpKeys(ada.transport, account(), { keys });
  // The second call waits in the queue, then finds the entry that the first one wrote and leaves
  // it.
  await Promise.all([backUp(), backUp()]);
  expect(phone.write).toHaveBeenCalledTimes(1);
  await backUp([...vaultKeys].reverse());
  expect(phone.write).toHaveBeenCalledTimes(2);

  // The entry was written as "local", so it doesn't count as saved once the store says "cloud".
  // The same keys are then written a third time.
  keyStore = "cloud";
  expect(await phone.backup.keySaved(account())).toBe(false);
  await backUp([...vaultKeys].reverse());
  expect([phone.write.mock.calls.length, await phone.backup.keySaved(account())]).toEqual([
    3,
    true,
  ]);
});

test("forgetting makes every entry useless, or says that it could not", async () => {
  const [one, two] = [aPhone("one"), aPhone("two")];
  await one.backup.backUpKeys(ada.transport, account(), { keys: vaultKeys });
  // Here the second phone learns the first one's share, which lets it delete that share later.
  await two.backup.restoreKeys(ada.transport, account());
  await two.backup.backUpKeys(ada.transport, account(), { keys: vaultKeys });
  const stolen = new Map(entries);

  const before = new Map(two.credentials);
  server.fail(/^DELETE .*shares/, { status: 503 });
  const refused = two.backup.forget(ada.transport, account());
  await expect(refused).rejects.toBeInstanceOf(BackupForgetError);
  expect([entries, two.credentials]).toEqual([stolen, before]);

  await two.backup.forget(ada.transport, account());
  expect([entries.size, two.credentials.size]).toEqual([0, 0]);
  // The entries are back, but the shares that open them are gone from the server.
  entries = stolen;
  expect((await aPhone("thief").backup.restoreKeys(ada.transport, account())).lists).toEqual([]);

  // A phone that still uses the account puts its share back at its next start.
  const { credentials } = one;
  // The copied share still says that it is stored. Only the question to the server at the first
  // write of a run shows that it is gone.
  const again = aPhone("one");
  credentials.forEach((value, key) => again.credentials.set(key, value));
  await again.backup.backUpKeys(ada.transport, account(), { keys: vaultKeys });
  expect((await aPhone("new").backup.restoreKeys(ada.transport, account())).lists).toMatchObject([
    { keys: vaultKeys },
  ]);
});

test("the cloud's copy is renewed when something moved, hours passed or a workspace went", async () => {
  const { backup } = aPhone("phone");
  const marks = [{ workspace: "default", upToSeq: 2 }];
  const plan = (covers: string, workspaces = ["default", "w"]): SnapshotPlan => ({
    covers,
    workspaces,
    marks,
    build: () =>
      Promise.resolve({ bytes: new TextEncoder().encode(covers), marks, missing: ["x"] }),
  });
  const backUp = (...given: Parameters<typeof plan>) =>
    backup.backUpSnapshot(ada.transport, account(), plan(...given));

  // One failure hits the request before the upload, the other the confirmation after it, so the
  // first copy is recorded as unconfirmed.
  server.fail("POST /v1/backup/confirmed", { status: 503 }, { times: 2 });
  expect(await Promise.all([backUp("1"), backUp("2")])).toEqual([true, true]);
  expect(new TextDecoder().decode(cloud)).toBe("1");
  // "1" is already covered and only gets confirmed. "2" would be new, but the last copy is too
  // recent.
  expect([await backUp("1"), await backUp("2")]).toEqual([false, false]);
  expect(await backUp("2", ["default"])).toBe(true);
  nowMs += 6 * HOUR_MS;
  // Exactly six hours no longer count as recent, so "3" is uploaded. "2" is still covered,
  // whatever its age.
  expect([await backUp("2", ["default"]), await backUp("3")]).toEqual([false, true]);
  expect(await backup.status(account())).toMatchObject({ lastError: null, notInBackup: ["x"] });

  // The server keeps what a restored phone will still have to read.
  await ada.transport.pushChanges([1, 2, 3].map((byte) => new Uint8Array([byte])));
  // The log may go up to 3, but the confirmed mark holds it at 2.
  server.pruneLog(account(), "default", 3);
  expect((await ada.transport.listChanges(0, false)).floor).toBe(2);
});
