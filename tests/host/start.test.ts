import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { clientSettings } from "../../account-server/client-settings.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { shortPauses } from "../stand-ins/clock.ts";
import { eventually, sendKey, titlesByWorkspace } from "../stand-ins/device.ts";
import { MemoryShell } from "../stand-ins/memory-shell.ts";

// The host reads its server's address while it loads.
const server = await startTestServer({ autoSignInAs: "ann@home.example" });
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

const scratch = mkdtempSync(join(tmpdir(), "host-"));
afterAll(() => rmSync(scratch, { recursive: true }));

let profile: string;
let shell: MemoryShell;
beforeEach(() => {
  profile = mkdtempSync(join(scratch, "profile-"));
  // Without a keychain, the session is an unencrypted file that the next shell can read.
  shell = new MemoryShell({ keychain: false });
});

const start = (argv: string[] = [], platform: NodeJS.Platform = "linux") =>
  startHost({
    shell,
    profile,
    argv,
    environment: clientSettings(server.url),
    platform,
    timers: shortPauses,
  });
const page = () => shell.windows()[0]!.assistant;

const signIn = () => page().accountSignInWithGoogle({ deviceName: "Test" });

async function signUp() {
  await signIn();
  await page().accountSetupVault();
  expect((await page().workspaceState()).activeId).toBe("default");
}

/** Counts timers, processes and similar things. The test runner has some of its own. */
async function countResources() {
  await new Promise((resolve) => setTimeout(resolve, 50));
  // The server is in this process too, so its side of every connection would also be counted.
  const passing = ["Immediate", "FSReqCallback", "TCPSocketWrap"];
  return process.getActiveResourcesInfo().filter((name) => !passing.includes(name)).length;
}

/** The open files in the profile. */
function openFiles(): string[] {
  if (process.platform !== "linux") return [];
  const open = readdirSync("/proc/self/fd").map((fd) => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`);
    } catch {
      return "";
    }
  });
  return open.filter((path) => path.startsWith(profile));
}

test("signed out, the window asks and is answered, and the device keeps its settings", async () => {
  await start();
  expect(await page().workspacesList()).toEqual([]);
  expect(await page().workspaceState()).toEqual({ activeId: null, locked: false, lockedId: null });
  expect((await page().settingsUpdate({ maxSteps: 5 })).maxSteps).toBe(5);
  await expect(page().docsList({ type: "note" })).rejects.toThrow("No workspace is open.");
  await expect(page().workspaceRename("default", "x")).rejects.toThrow("Sign in first.");
  await shell.quit();
});

test("after signing in the first workspace is open, and again after a restart", async () => {
  await start();
  await signUp();
  await page().docsCreate({ type: "note", title: "Hello" });
  await shell.quit();

  shell = new MemoryShell({ keychain: false });
  await start();
  expect(await page().docsList({ type: "note" })).toMatchObject([{ title: "Hello" }]);
  expect(await page().accountSignOut()).toEqual({ ok: true });
  await eventually(async () => expect(await page().workspacesList()).toEqual([]));
  await shell.quit();
});

test("a window that still shows another workspace changes nothing in the open one", async () => {
  await start();
  await signUp();
  const { place } = await page().workspaceState();
  page().setPlace(place);
  await page().docsCreate({ type: "note", title: "Diary" });
  await page().workspaceCreate({ name: "House" });
  const late = page().docsCreate({ type: "note", title: "Secret" });
  await expect(late).rejects.toThrow("isn’t open any more");
  page().setPlace((await page().workspaceState()).place);
  expect(await page().docsList({ type: "note" })).toEqual([]);
  await shell.quit();
});

test("after their account was erased, people who sign in again find all they wrote on both computers", async () => {
  const erased = () =>
    eventually(async () => {
      await page().syncNow();
      expect(await page().accountStatus()).toMatchObject({ sessionEnded: true });
    });
  const again = async () => {
    await erased();
    await page().accountSignOut({ force: true });
    shell.openedLinks.length = 0;
    await signIn();
  };
  const addToShared = async (line: string) => {
    const [shared] = await page().docsList({ type: "note" });
    await page().docsUpdate(shared!.id, { body: `${line}\n${shared!.body}` });
  };
  const titles = async () => (await page().docsList({ type: "note" })).map(({ title }) => title);

  await start();
  await signUp();
  await page().workspaceCreate({ name: "Work" });
  await page().docsCreate({ type: "note", title: "Plan" });
  await page().workspaceSwitch("default");
  await page().docsCreate({ type: "note", title: "Shared", body: "Milk" });
  await page().syncNow();
  const laptop = shell;

  profile = mkdtempSync(join(scratch, "profile-"));
  const desktop = (shell = new MemoryShell({ keychain: false }));
  await start();
  await signIn();
  await letIn(laptop, desktop);
  await eventually(async () => expect(await titles()).toEqual(["Shared"]));

  await deleteAccount();
  await addToShared("Bread");
  await page().docsCreate({ type: "note", title: "Desktop's" });
  shell = laptop;
  await addToShared("Tea");
  await page().docsCreate({ type: "note", title: "Laptop's" });
  await again();
  await page().accountSetupVault();
  expect(await titles()).toEqual(expect.arrayContaining(["Shared", "Laptop's"]));
  shell = desktop;
  await again();
  await letIn(laptop, desktop);
  for (shell of [laptop, desktop]) {
    await eventually(async () => {
      expect(await titlesByWorkspace({ page: page() })).toEqual({
        Family: ["Laptop's", "Shared"],
        Work: ["Plan"],
        "Family (before)": ["Desktop's", "Shared"],
        "Work (before)": ["Plan"],
      });
    });
    await shell.quit();
  }
});

test("whoever leaves a computer to others leaves them no key of an erased account", async () => {
  await start();
  await signUp();
  await page().accountSignOut({ force: true });
  shell.openedLinks.length = 0;
  await signIn();
  await page().accountAdoptKeptKey();
  await deleteAccount();
  await page().accountSignOut({ force: true });
  shell.openedLinks.length = 0;
  await signUp();
  mkdirSync(join(profile, "accounts", "bens"));
  const ask = shell.dialogs.ask.bind(shell.dialogs);
  shell.dialogs.ask = async (question) =>
    /still on this computer/.test(question.message) ? 1 : ask(question);
  await page().accountSignOut({ force: true, forgetKey: true });
  await shell.quit();
  expect(readdirSync(join(profile, "accounts"))).toEqual(["bens"]);
  const secrets = readFileSync(join(profile, "device-install.json"), "utf8");
  expect(Object.keys(JSON.parse(secrets) as object)).toEqual(["device.install"]);
});

test("whoever closes the window while it signs out is signed out, also if the program goes on", async () => {
  await start([], "darwin");
  await signUp();
  const refuses = server.fail(/\/v1\/sync\//, { status: 503 }, { times: 1000 });
  page()
    .accountSignOut({ forgetKey: true })
    .catch(() => {});
  shell.windows()[0]!.close();
  shell.emit("activate", undefined);
  await eventually(async () =>
    expect(await page().accountStatus()).toMatchObject({ signedIn: false }),
  );
  refuses();
  await shell.quit();
});

/** Deletes the account, as its owner does on the web page. */
async function deleteAccount() {
  const address = await page()
    .accountStatus()
    .then(({ accountUrl }) => accountUrl);
  const form = /name="page" value="([^"]+)"/.exec(await (await fetch(address)).text())![1]!;
  const body = new URLSearchParams({ page: form, confirm: "ann@home.example" });
  expect(await (await fetch(address, { method: "POST", body })).text()).toContain("is gone");
}

/** A device of the account sends its key to another one. */
async function letIn(holder: MemoryShell, asking: MemoryShell) {
  const [from, to] = [holder, asking].map((shell) => shell.windows()[0]!.assistant);
  await sendKey({ page: from! }, { page: to! });
}

test("opening, using and quitting leaves no timer, file or connection open", async () => {
  await start();
  await signUp();
  await shell.quit();
  const before = await countResources();

  shell = new MemoryShell({ keychain: false });
  await start();
  await page().workspaceCreate({ name: "Diary", password: "one" });
  await page().docsCreate({ type: "note", title: "Hello" });
  await page().workspaceSwitch("default");
  expect(await page().docsList({ type: "note" })).toEqual([]);
  await shell.quit();

  await eventually(async () => expect(await countResources()).toBeLessThanOrEqual(before));
  expect(openFiles()).toEqual([]);
});

test("the profile is its user's alone, and no file in it can bring another page into the window", async () => {
  chmodSync(profile, 0o755);
  const settings = "ASSISTANT_PAGE_URL=http://127.0.0.1:9/\nASSISTANT_SYNC_INTERVAL_MS=60000";
  writeFileSync(join(profile, "assistant.env"), settings);
  const environment: NodeJS.ProcessEnv = {};
  await startHost({ shell, profile, argv: [], environment, platform: "linux" });
  expect(environment.ASSISTANT_SYNC_INTERVAL_MS).toBe("60000");
  expect(shell.windows()[0]!.options.pageUrl).toBeUndefined();
  if (process.platform !== "win32") expect(statSync(profile).mode & 0o777).toBe(0o700);
  await shell.quit();
});

test("going from one workspace to another and back leaves nothing of it running", async () => {
  await start();
  await signUp();
  const { id } = (await page().workspacesList())[0]!;
  await page().workspaceCreate({ name: "Other" });
  const { activeId } = await page().workspaceState();
  const thereAndBack = async () => {
    await page().workspaceSwitch(id);
    await page().docsCreate({ type: "note", title: "Hello" });
    await page().workspaceSwitch(activeId!);
  };
  await thereAndBack();
  const before = [await countResources(), openFiles().length];
  // Connections to the server come and go, so something that is left behind each time must add up
  // to more.
  for (let times = 0; times < 12; times++) await thereAndBack();
  await eventually(async () => expect(await countResources()).toBeLessThanOrEqual(before[0]!));
  expect(openFiles()).toHaveLength(before[1]!);
  await shell.quit();
});

test("scripts that came from others are asked about in the window, once their workspace shows", async () => {
  await start();
  await signUp();
  const grant = { tools: [], docTypes: [], network: [] };
  const data = {
    description: "",
    paramsSchema: {},
    source: "return 1",
    version: 1,
    grant,
    approvedGrant: grant,
  };
  await page().docsCreate({ type: "script", title: "tidy", data });
  await page().workspaceCreate({ name: "Other" });
  const folder = `accounts/${readdirSync(join(profile, "accounts"))[0]}/workspaces/default`;
  writeFileSync(join(profile, folder, "allowed-extensions.json"), '{ "wasShared": true }');

  const { received } = shell.windows()[0]!;
  received.length = 0;
  shell.questions.length = 0;
  await page().workspaceSwitch("default");
  const told = ["workspace-switched", "grant-request"];
  const last = () => received.map(({ type }) => type).filter((type) => told.includes(type));
  await eventually(() => expect(last().slice(-2)).toEqual(told));
  expect(shell.questions).toHaveLength(1);
  await shell.quit();
});

test("a pair link among the arguments reaches the page, and is handed over once", async () => {
  await start(["--flag", " VELMORA://pair#abc "]);
  const window = shell.windows()[0]!;
  const events = () => window.received.filter((event) => event.type === "pair-link");
  await eventually(() =>
    expect(events()).toEqual([{ type: "pair-link", url: "VELMORA://pair#abc" }]),
  );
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
  writeFileSync(join(profile, "accounts"), "a file where a folder has to be");
  await start();
  await shell.ended;
  expect(shell.questions[0]?.message).toContain("could not bring your data over");
  expect(shell.windows()).toEqual([]);
});
