// However the application starts or ends, the user gets a window, a message or a proper end, and
// keeps what was written.

import { spawn } from "node:child_process";
import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { BackendEvent } from "../../bridge/events.ts";
import { findBrowser } from "../../main/shell/browser/find-browser.ts";
import { rootFlags } from "../../main/shell/browser/profile.ts";
import {
  newProfile,
  openApplication,
  startApplication,
  startServer,
  type OwnApplication,
} from "./application.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;
/**
 * This array exists only in the page, where the test of the second launch creates it. The
 * declaration is needed for the functions that are evaluated there.
 */
declare const heard: BackendEvent[];

// These start before the tests, because one of them only gives up after half a minute.
const failures = [
  {
    name: "without a browser",
    app: startApplication({ environment: { ASSISTANT_BROWSER: "/no/such/browser" } }),
    message: 'ASSISTANT_BROWSER names "/no/such/browser", and no program is there.',
  },
  {
    name: "with a browser that does not answer",
    app: startApplication({ environment: { ASSISTANT_BROWSER: script("exec sleep 100") } }),
    message: "does not answer",
  },
  {
    name: "with a browser that ends at once",
    app: startApplication({ environment: { ASSISTANT_BROWSER: script("exit 1") } }),
    message: "ended as soon as it was started",
  },
  {
    name: "in a folder that cannot be written",
    app: startApplication({ environment: { ASSISTANT_DATA_DIR: "/proc/velmora" } }),
    message: "cannot write to its folder /proc/velmora",
  },
];

test("a note written after signing in is there after the host was killed", async () => {
  await using server = await startServer();
  const app = await openApplication({ environment: server.settings });
  await app.screenshot("signed-out");
  await app.signIn();
  await app.page.evaluate(() =>
    assistant.notesCreate({ type: "note", title: "Kept", body: "" }, null),
  );
  await app.page.getByText("Kept").first().waitFor();
  await app.screenshot("home");
  // Its browser runs a moment longer.
  app.process.kill("SIGKILL");
  // The old process has to be gone before the profile is opened again. As long as a copy has the
  // profile, another one ends without opening a window.
  await app.exited;

  await using again = await openApplication({
    profile: app.profile,
    environment: server.settings,
  });
  await again.page.getByText("Kept").first().waitFor();
});

test("a browser that outlives its killed application makes way for the next one", async () => {
  const profile = newProfile();
  const folder = join(profile, "browser");
  // This browser has no host, so nothing tells it to end.
  const flags = [...rootFlags(), "--headless=new", `--user-data-dir=${folder}`, "about:blank"];
  const left = spawn(findBrowser()!, flags, { stdio: "ignore" });
  // If the test fails before the application has removed this browser, it would otherwise go on
  // running.
  onTestFinished(() => void left.kill("SIGKILL"));
  // The lock shows that the browser has taken the folder. Until the folder exists, the check gives
  // false instead of letting readdirSync throw.
  await expect.poll(() => existsSync(folder) && readdirSync(folder)).toContain("SingletonLock");

  await using app = await openApplication({ profile });
  await app.page.getByText("Sign in").first().waitFor();
  // The signal is null while the process runs, and also if it ended by itself. The kill registered
  // above comes only after the test, so here it must have been the application.
  expect(left.signalCode).toBe("SIGKILL");
});

test("a browser that ends as it starts gets a second chance", async () => {
  // The first run finds no ".tried" file next to the script, creates it and ends. The second run
  // finds it and becomes the real browser, with the same arguments. With exec the process keeps
  // its number, so whoever started the script can still watch and end the browser.
  const browser = script(`[ -e "$0.tried" ] && exec "${findBrowser()}" "$@"; touch "$0.tried"`);
  await using app = await openApplication({ environment: { ASSISTANT_BROWSER: browser } });
  await app.page.getByText("Sign in").first().waitFor();
});

describe("with somebody signed in", () => {
  const shared = oneApplication();

  test("a message half written is there after the browser was killed", async () => {
    const { app } = shared;
    // The page is an argument because reopening gives a new one, and the same field is looked up
    // in both.
    const message = (page: Page) => page.getByRole("textbox", { name: "Message the assistant" });
    await message(app.page).fill("Precious words");
    const kept = () => app.page.evaluate(() => assistant.formDraftsGet());
    // The crash may only come once the draft is stored, or the test would depend on which of the
    // two is faster.
    await expect.poll(kept).toMatchObject({ "chat rail": "Precious words" });
    const session = await app.browser.newBrowserCDPSession();
    // The browser dies while it handles this command, so an answer may never come. The call isn't
    // awaited, and its failure is swallowed because an unhandled rejection would fail the run.
    session.send("Browser.crash").catch(() => {});

    const again = await shared.reopen();
    await expect.poll(() => message(again.page).inputValue()).toBe("Precious words");
  });
});

test("a second launch hands its link to the first and ends", async () => {
  await using app = await openApplication({ single: true });
  await app.page.evaluate(() => {
    // The listener must be in place before the second launch, because the link may arrive before
    // that process has ended.
    Object.assign(globalThis, { heard: [] });
    assistant.onEvent((event) => heard.push(event));
  });
  const second = startApplication({
    single: true,
    profile: app.profile,
    argv: ["velmora://pair#abc"],
  });
  expect(await second.exited).toBe(0);
  await expect
    .poll(() => app.page.evaluate(() => heard))
    .toContainEqual({ type: "pair-link", url: "velmora://pair#abc" });
});

// Each of these tests goes on with the application of those before it.
describe("one after the other", () => {
  // What is put on this stack is closed after the last test, also if one of them failed, and in
  // reverse order: the copy before the original.
  const opened = new AsyncDisposableStack();
  let app: OwnApplication;
  let copy: OwnApplication;
  beforeAll(async () => void (app = opened.use(await openApplication())));
  afterAll(() => opened.disposeAsync());

  test("a web link in the page opens the user's browser, and the page stays", async () => {
    await app.page.evaluate('location.href = "https://example.org/"');
    await expect.poll(() => app.openedLinks()).toEqual(["https://example.org/"]);
    // The address is unchanged, so the link went to the user's browser instead of replacing the
    // application's page.
    expect(app.page.url()).toBe("https://velmora/");
  });

  test("a profile in use is left to the copy that has it", async () => {
    const second = startApplication({ profile: app.profile });
    expect(await second.exited).toBe(0);
    expect(second.output()).toBe("");
    // An answer through the bridge shows that the first copy is still working and wasn't disturbed
    // by the second.
    expect(await app.page.evaluate(() => assistant.appearanceGet())).toBe("system");
  });

  test("a copied profile opens, also while the original is open", async () => {
    // If cpSync throws, the whole copy is made again into the same folder, for up to a minute.
    // With verbatimSymlinks the targets of links stay as they were written, and relative ones
    // aren't resolved.
    const profile = newProfile();
    // The browser may delete a file that is just being copied.
    await vi.waitFor(
      () => cpSync(app.profile, profile, { recursive: true, verbatimSymlinks: true }),
      60_000,
    );
    copy = opened.use(await openApplication({ profile }));
    // The original is checked as well, since opening the copy must not end it or take its window.
    for (const { page } of [app, copy]) await page.getByText("Sign in").first().waitFor();
  });

  test("closing the window ends everything", async () => {
    await app.page.close();
    expect(await app.exited).toBe(0);
    expect(app.output()).toBe("");
  });

  test("a killed browser ends the application in order", async () => {
    // The copy is used here because the original has already ended in the test before.
    const session = await copy.browser.newBrowserCDPSession();
    session.send("Browser.crash").catch(() => {});
    expect(await copy.exited).toBe(0);
    expect(copy.output()).toContain("the browser has ended");
  });
});

// The applications were started when this module was loaded, so these tests only wait for their
// ends.
for (const { name, app, message } of failures) {
  test(`${name} it says so and ends`, async () => {
    expect(await app.exited).toBe(1);
    expect(app.output()).toContain(message);
    // One line means that the user reads a message and no stack trace.
    expect(app.output().trim().split("\n")).toHaveLength(1);
    if (process.platform !== "linux") return;
    // A user who has clicked an icon doesn't see what the process prints.
    const notified = () => readFileSync(join(app.profile, "notified"), "utf8");
    // Reading throws until the file exists, and the poll then simply tries again.
    await expect.poll(notified).toContain(message);
  });
}

/**
 * This is called while the list of failures is built further up, which works because function
 * declarations are hoisted. Each script gets a folder of its own, so a file it leaves beside
 * itself can't affect another one. The mode makes it executable.
 */
function script(line: string): string {
  const path = join(newProfile(), "browser");
  writeFileSync(path, `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  return path;
}
