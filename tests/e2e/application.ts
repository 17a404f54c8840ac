// Starts the application as a user does, on a profile of its own, and looks at it
// through Playwright.
//
//   const app = await openApplication();               // a new profile
//   await app.page.getByText("Sign in").click();       // a Playwright page
//   await app.page.evaluate(() => assistant.docsList({ type: "note" }));
//   await app.screenshot("sign-in");                   // tests/screenshots/sign-in.png
//   await app.close();                                 // or `await using app = …`
//
//   await using server = await startServer();          // an account server of its own
//   const app = await openApplication({ environment: server.settings });
//   await app.signIn();                                // as ada@example.org, with a new vault
//
//   const again = await openApplication({ profile: app.profile });  // the same user, later
//
// Most tests share a few applications, which takes much less time: one-application.ts.
// Without a display the window is headless; the page, the bridge and the host are the same.
// `startApplication` gives the bare process, for launches that are meant to fail.

import { spawn, type ChildProcess } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { chromium, type Browser, type Page } from "playwright-core";
import type { AssistantBridge } from "../../bridge/api.ts";
import { startLocalServer, type LocalServer } from "../../scripts/local-server.ts";

declare const assistant: AssistantBridge;

const ROOT = join(import.meta.dirname, "../..");
const LIMIT_MS = 90_000;

/** Without a display, the browser needs fewer processes. Each takes longer to start than many tests. */
const HEADLESS = [
  "--headless=new",
  "--in-process-gpu",
  "--disable-gpu",
  "--enable-features=NetworkServiceInProcess2",
];

export interface StartOptions {
  /**
   * A profile folder to open again. When absent, a new one is created and deleted after the test
   * run.
   */
  profile?: string;
  environment?: Record<string, string | undefined>;
  argv?: string[];
  /** Starts like a normal launch without a named profile, so that only one instance runs. */
  single?: boolean;
  /**
   * How long to wait before checking the page. Checking slows it down, so a measurement waits until
   * everything has happened.
   */
  lookAfterMs?: number;
}

export interface RunningApplication {
  readonly process: ChildProcess;
  readonly profile: string;
  /** Everything that the process has printed so far. */
  output(): string;
  /** The exit code, once the process has ended. */
  readonly exited: Promise<number | null>;
}

/** An application and its window. Another process may have started it. */
export interface OpenApplication extends AsyncDisposable {
  readonly process: Pick<ChildProcess, "kill">;
  readonly profile: string;
  readonly page: Page;
  readonly browser: Browser;
  screenshot(name: string): Promise<void>;
  /**
   * Signs in and waits for the first workspace. This needs a server from startServer. Without an
   * address, it is the one that the server was started with.
   */
  signIn(email?: string): Promise<void>;
  /**
   * Goes on in an empty workspace and with a fresh page. Tests of one file can share an application
   * in this way. To start one takes longer than most of them.
   */
  startAnew(): Promise<void>;
  /** Signs out and deletes everything on this computer, which is like a new one afterwards. */
  giveAway(): Promise<void>;
  /** Every address that was opened in the user's own browser. */
  openedLinks(): string[];
}

export interface OwnApplication extends OpenApplication, RunningApplication {
  readonly process: ChildProcess;
  readonly profile: string;
  /** Closes the application like a user, and waits until it has ended. */
  close(): Promise<void>;
}

const profiles: string[] = [];
process.on("exit", () => {
  for (const profile of profiles) rmSync(profile, { recursive: true, force: true });
});

export function newProfile(): string {
  const profile = mkdtempSync(join(tmpdir(), "velmora-"));
  profiles.push(profile);
  return profile;
}

export function startApplication(options: StartOptions = {}): RunningApplication {
  const { profile = newProfile(), environment = {}, argv = [], single = false } = options;
  const flags = ["--remote-debugging-port=0"];
  if (process.platform === "linux" && !process.env.DISPLAY && !environment.DISPLAY) {
    flags.push(...HEADLESS);
  }
  // An earlier run that was killed may have left this file.
  rmSync(portFile(profile, options), { force: true });
  const child = spawn(process.execPath, [join(ROOT, "main/run.js"), ...argv], {
    env: {
      ...process.env,
      ASSISTANT_DATA_DIR: single ? undefined : profile,
      // Nothing answers at this address. A test that needs a server has to name one.
      ASSISTANT_SERVER_URL: "http://127.0.0.1:9",
      ASSISTANT_BROWSER_FLAGS: flags.join(" "),
      PATH: fakeOpener(profile) + delimiter + process.env.PATH,
      // A test must not register itself for links on the machine where it runs.
      XDG_DATA_HOME: join(profile, "desktop"),
      XDG_CONFIG_HOME: profile,
      ...environment,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text: string) => (output += text));
  }
  const exited = new Promise<number | null>((resolve) => child.on("close", resolve));
  return { process: child, profile, output: () => output, exited };
}

export async function openApplication(options: StartOptions = {}): Promise<OwnApplication> {
  const running = startApplication(options);
  let ended = false;
  void running.exited.then(() => (ended = true));

  await new Promise((resolve) => setTimeout(resolve, options.lookAfterMs ?? 0));
  const open = await lookAt(running, {
    ...options,
    check() {
      if (ended) throw new Error(`The application ended:\n${running.output()}`);
    },
  });
  const close = async () => {
    if (!ended) running.process.kill("SIGTERM");
    await running.exited;
    await open.browser.close();
  };
  return { ...open, ...running, close, [Symbol.asyncDispose]: close };
}

const portFile = (profile: string, { single = false }: StartOptions) =>
  join(profile, single ? "velmora-development" : "", "browser/DevToolsActivePort");

/** Connects to the window of an application that is starting or runs already. */
export async function lookAt(
  running: Pick<OpenApplication, "profile" | "process">,
  options: StartOptions & { check?: () => void } = {},
): Promise<OpenApplication> {
  const file = portFile(running.profile, options);
  const browser = await waitFor(async () => {
    options.check?.();
    const port = existsSync(file) && readFileSync(file, "utf8").split("\n")[0];
    return port ? chromium.connectOverCDP(`http://127.0.0.1:${port}`) : undefined;
  });
  const page = await waitFor(async () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((open) => open.url().startsWith("https://velmora/")),
  );
  page.setDefaultTimeout(LIMIT_MS);
  await page.waitForLoadState();
  // They would cover what the test looks at.
  const leaveOutTips = () => page.evaluate(() => localStorage.setItem("assistant-tour-seen", "1"));
  await leaveOutTips();

  const openedLinks = () => {
    const file = join(running.profile, "opened-links");
    // The last line may not be complete yet.
    return existsSync(file) ? readFileSync(file, "utf8").split("\n").slice(0, -1) : [];
  };
  return {
    process: running.process,
    profile: running.profile,
    browser,
    page,
    async screenshot(name) {
      const folder = join(ROOT, "tests/screenshots");
      mkdirSync(folder, { recursive: true });
      await page.screenshot({ path: join(folder, `${name}.png`) });
    },
    async signIn(email) {
      const who = { deviceName: "Test desk", ...(email && { email }) };
      await page.evaluate((who) => assistant.accountSignInWithGoogle(who), who);
      // A computer that has kept its key doesn't ask.
      const begin = page.getByRole("button", { name: "Yes, begin here" });
      await waitFor(async () => {
        if (await begin.isVisible()) await begin.click();
        const { vaultReady } = await page.evaluate(() => assistant.accountStatus());
        const { activeId } = await page.evaluate(() => assistant.workspaceState());
        return (vaultReady && activeId) || undefined;
      });
    },
    async startAnew() {
      await page.evaluate(async () => {
        const earlier = await assistant.workspacesList();
        await assistant.workspaceCreate({ name: "Family" });
        for (const { id } of earlier) await assistant.workspaceDelete(id);
        localStorage.clear();
      });
      await leaveOutTips();
      await page.reload();
      await page.getByText("Recent notes").waitFor();
    },
    async giveAway() {
      await page.evaluate(async () => {
        await assistant.appearanceSet("system");
        localStorage.clear();
      });
      await leaveOutTips();
      // The page also reloads by itself, which can end both calls.
      const forgotten = page.evaluate(() =>
        assistant.accountSignOut({ force: true, forgetKey: true }),
      );
      await forgotten.catch(() => {});
      await waitFor(() => page.reload().catch(() => undefined));
      await page.getByRole("button", { name: /^Continue/ }).waitFor();
    },
    openedLinks,
    [Symbol.asyncDispose]: () => browser.close(),
  };
}

/** Signs in to one account. The second computer receives the key from the first. */
export async function signInBoth(laptop: OpenApplication, desktop: OpenApplication): Promise<void> {
  await laptop.signIn();
  await laptop.page.getByText("Recent notes").waitFor();
  await desktop.page.evaluate(() => assistant.accountSignInWithGoogle({ deviceName: "Desktop" }));
  await handKeyOver(laptop, desktop);
  await desktop.page.getByText("Recent notes").waitFor();
}

/** Signs in through the first screen. */
export async function continueAs(page: Page, email: string): Promise<void> {
  await page.getByLabel("Your own e-mail address").fill(email);
  await page.getByRole("button", { name: "Continue" }).click();
}

/** Sends the key to a computer that has signed in and asks for it. */
export async function handKeyOver(from: OpenApplication, to: OpenApplication): Promise<void> {
  await from.page.getByRole("button", { name: "Send the key" }).click();
  await typeCode(from.page, to.page);
}

/** Types the code that the other computer shows. */
export async function typeCode(page: Page, other: Page): Promise<void> {
  const code = await other.getByLabel("Confirmation code").textContent();
  await page.getByLabel("Six-digit code").fill(code!);
  await page.keyboard.press("Enter");
}

/**
 * An account server that signs in whoever names no address with this one. Further
 * variables are those of account-server/main.ts, such as ACCOUNT_SERVER_MODEL_URL.
 */
export async function startServer(
  environment: Record<string, string> = {},
): Promise<LocalServer & AsyncDisposable> {
  const profile = newProfile();
  // With the usual port, another test's server could take the place of one that has ended.
  writeFileSync(join(profile, "port"), "0");
  const server = await startLocalServer(profile, {
    ACCOUNT_SERVER_SIGN_IN_AS: "ada@example.org",
    ...environment,
  });
  return { ...server, [Symbol.asyncDispose]: server.close };
}

/** Deletes an account on the server's own web page, as users do. */
export async function eraseAccount(server: string, email: string): Promise<void> {
  const url = `${server}/account`;
  const entries = (await (await fetch(url)).text()).split("<section>");
  const page = /name="page" value="([^"]+)"/.exec(entries.find((one) => one.includes(email))!)![1]!;
  await fetch(url, { method: "POST", body: new URLSearchParams({ page, confirm: email }) });
}

export async function eraseAccounts(server: string): Promise<void> {
  const listed = await (await fetch(`${server}/account`)).text();
  for (const [, email] of listed.matchAll(/To delete (\S+) and everything/g)) {
    await eraseAccount(server, email!);
  }
}

/**
 * Replaces the user's browser: it notes each address and opens those on this machine. It also
 * writes down the desktop's notifications.
 */
function fakeOpener(profile: string): string {
  const folder = join(profile, "bin");
  mkdirSync(folder, { recursive: true });
  const script = `#!${process.execPath}
require("node:fs").appendFileSync(${JSON.stringify(join(profile, "opened-links"))}, process.argv[2] + "\\n");
if (process.argv[2].startsWith("http://127.0.0.1:")) fetch(process.argv[2]).catch(() => {});
`;
  writeFileSync(join(folder, "xdg-open"), script, { mode: 0o755 });
  const notified = `#!/bin/sh\necho "$@" >> '${join(profile, "notified")}'\n`;
  writeFileSync(join(folder, "notify-send"), notified, { mode: 0o755 });
  return folder;
}

/**
 * Goes on with the Tab key, like somebody without a mouse, until the focus is there. On a busy
 * machine, what is looked for may still have to come.
 */
export function pressTabUntil(page: Page, isThere: () => Promise<boolean>): Promise<true> {
  return waitFor(async () => (await isThere()) || void (await page.keyboard.press("Tab")));
}

/** In the open workspace, the assistant asks the model of this server from now on. */
export async function useModel({ page }: OpenApplication, { url }: { url: string }): Promise<void> {
  await page.evaluate(async (url) => {
    await assistant.settingsUpdate({
      servers: [{ id: "stand-in", name: "Stand-in", url, models: [] }],
      activeModel: { serverId: "stand-in", modelId: "" },
    });
    await assistant.serverModelsRefresh("stand-in");
  }, url);
}

/** Writes to the assistant. As long as it is busy with something else, it takes no message. */
export async function say({ page }: OpenApplication, text: string): Promise<void> {
  const composer = page.getByRole("textbox", { name: "Message the assistant" });
  await composer.fill(text);
  await waitFor(async () => {
    await composer.press("Enter");
    return (await composer.inputValue()) === "" || undefined;
  });
}

/** Asks again and again until there is an answer. */
export async function waitFor<T>(ask: () => Promise<T | undefined>): Promise<T> {
  const limit = Date.now() + LIMIT_MS;
  while (Date.now() < limit) {
    const answer = await ask();
    if (answer !== undefined) return answer;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  throw new Error("Nothing came of it in time.");
}
