/*
 * Starts the whole host on a MemoryShell and uses it through the calls a page would make. Each
 * test gets a new profile folder and shell, and starts the host itself, so it can first put a
 * session or a broken folder into the profile. The tests follow the host from its start through
 * workspaces and pair links to quitting, and check that nothing stays open afterwards.
 */
import { mkdirSync, mkdtempSync, readdirSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { KeychainCredentialStore } from "../connections/credential-store.ts";
import { MemoryShell } from "../shell/memory-shell.ts";

// Nothing listens there. Read while the host loads, so it has to be set before.
vi.hoisted(() => (process.env.ASSISTANT_SERVER_URL = "http://127.0.0.1:9"));
const { startHost } = await import("./start.ts");

/**
 * Holds the profiles of all tests and is deleted once, after the last of them.
 */
const scratch = mkdtempSync(join(tmpdir(), "host-"));
afterAll(() => rmSync(scratch, { recursive: true }));

let profile: string;
let shell: MemoryShell;
beforeEach(() => {
  profile = mkdtempSync(join(scratch, "profile-"));
  shell = new MemoryShell();
});

/**
 * The empty `argv` and `environment` keep the test runner's own arguments and variables out of the
 * host. The fixed platform gives the same behaviour on every computer.
 */
const start = (argv: string[] = []) =>
  startHost({ shell, profile, argv, environment: {}, platform: "linux" });
/**
 * Looks the window up on each call, since there is none until the host has started.
 */
const page = () => shell.windows()[0]!.assistant;

/** A session as an earlier run left it. */
async function signIn() {
  const tokens = { accessToken: "a", refreshToken: "r" };
  // Far enough ahead that the tokens don't run out during a test.
  const expires = "2999-01-01T00:00:00.000Z";
  const session = {
    accountId: "ann",
    deviceId: "6f1f1cfe-7f3c-4a0e-9f52-0c1f4ad0f0a1",
    phone: null,
    email: "ann@example.com",
    tokens: { ...tokens, accessExpiresAt: expires, refreshExpiresAt: expires },
    devicePrivateKeyPem: "",
  };
  // Has to be the file, the secrets and the entry name that the host itself uses, or it would
  // start signed out.
  const store = new KeychainCredentialStore(join(profile, "device-install.json"), shell.secrets);
  await store.set("account.session", JSON.stringify(session));
}

/** Timers, sockets and processes; the test runner has some of its own. */
async function countResources() {
  // Gives handles that are just closing a moment to disappear before they are counted.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const passing = ["Immediate", "FSReqCallback"];
  return process.getActiveResourcesInfo().filter((name) => !passing.includes(name)).length;
}

test("signed out, the window asks and is answered, and the device keeps its settings", async () => {
  await start();
  expect(await page().workspacesList()).toEqual([]);
  expect(await page().workspaceState()).toEqual({ activeId: null, locked: false, lockedId: null });
  // Works without an account because the host falls back to the settings of the device. Documents
  // and workspaces have no such fallback, so the next two calls are rejected.
  expect((await page().settingsUpdate({ maxSteps: 5 })).maxSteps).toBe(5);
  await expect(page().docsList({ type: "note" })).rejects.toThrow("No workspace is open.");
  await expect(page().workspaceRename("default", "x")).rejects.toThrow("Sign in first.");
  await shell.quit();
});

test("opening, using and quitting leaves no timer, file or connection open", async () => {
  await signIn();
  // Counted after signIn, so that only what the host leaves behind can raise the number.
  const before = await countResources();
  await start();
  expect((await page().workspaceState()).activeId).toBe("default");
  await page().docsCreate({ type: "note", title: "Hello" });
  await page().workspaceCreate({ name: "Diary", password: "one" });
  // Creating a workspace also opens it: the new one is empty, and the note is there again after
  // switching back.
  expect(await page().docsList({ type: "note" })).toEqual([]);
  await page().workspaceSwitch("default");
  expect(await page().docsList({ type: "note" })).toMatchObject([{ title: "Hello" }]);
  await shell.quit();

  expect(await countResources()).toBeLessThanOrEqual(before);
  if (process.platform === "linux") {
    // Lists the open files of this process. The descriptor used for reading the folder is itself
    // listed but closed by the time its link is read, so that read can fail and counts as "".
    const open = readdirSync("/proc/self/fd").map((fd) => {
      try {
        return readlinkSync(`/proc/self/fd/${fd}`);
      } catch {
        return "";
      }
    });
    expect(open.filter((path) => path.startsWith(profile))).toEqual([]);
  }
});

test("a pair link among the arguments reaches the page, and is handed over once", async () => {
  // The spaces and capitals check that a link is trimmed and its scheme recognized in any case,
  // while its text stays as it was.
  await start(["--flag", " VELMORA://pair#abc "]);
  const window = shell.windows()[0]!;
  const events = () => window.received.filter((event) => event.type === "pair-link");
  await vi.waitFor(() =>
    expect(events()).toEqual([{ type: "pair-link", url: "VELMORA://pair#abc" }]),
  );
  // The event above only announces the link. This request takes it, so a second one gets null.
  expect(await page().pairingPendingLink()).toBe("VELMORA://pair#abc");
  expect(await page().pairingPendingLink()).toBeNull();

  shell.emit("open-url", "velmora://pairing");
  shell.emit("second-launch", ["corvanth://pair"]);
  expect(await page().pairingPendingLink()).toBe("corvanth://pair");
  await shell.quit();
});

test("a profile that cannot be brought over says so and quits", async () => {
  const workspaces = [{ id: "w", accountId: "ann" }];
  writeFileSync(join(profile, "workspaces.json"), JSON.stringify({ workspaces }));
  mkdirSync(join(profile, "workspaces/w"), { recursive: true });
  // A plain file at this path makes the migration fail when it needs a folder there.
  writeFileSync(join(profile, "accounts"), "a file where a folder has to be");
  await start();
  // The host quits by itself here, after the question and before any window is opened.
  await shell.ended;
  expect(shell.questions[0]?.message).toContain("could not bring your data over");
  expect(shell.windows()).toEqual([]);
});
