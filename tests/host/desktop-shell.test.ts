// The host's tests use a shell in memory. It has to behave like a real window.

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { BackendEvent } from "../../bridge/events.ts";
import { BrowserShell } from "../../main/shell/browser/browser-shell.ts";
import type { BrowserWindow } from "../../main/shell/browser/browser-window.ts";
import { findBrowser } from "../../main/shell/browser/find-browser.ts";
import { MemoryShell, MemoryUpdateEngine, type MemoryWindow } from "../stand-ins/memory-shell.ts";
import { createSecretBox } from "../../main/shell/secret-box.ts";
import type { DesktopShell, ShellWindow, WindowOptions } from "../../main/shell/types.ts";
import { buildPageScript } from "../../scripts/build.ts";
import { openDisplay, type Display } from "../stand-ins/display.ts";

/** A shell with a simulated user: what the page does and what the user does. */
interface Desk {
  shell: DesktopShell;
  /**
   * Calls a method of the page's `assistant` object by name. When the host's handler throws, the
   * promise rejects with its message, so a test can check both outcomes on either desk.
   */
  call(window: ShellWindow, method: string, ...args: unknown[]): Promise<unknown>;
  received(window: ShellWindow): Promise<BackendEvent[]>;
  followLink(window: ShellWindow, url: string, newWindow?: boolean): Promise<void>;
  reload(window: ShellWindow): Promise<void>;
  /**
   * Prepares the answer, so it has to be called before the dialog opens: one desk stores the path,
   * the other begins to listen for a file chooser.
   */
  chooseFile(path: string): Promise<void>;
  /** Returns the bytes of the saved file. */
  chooseSaved(window: ShellWindow, name: string, bytes: Uint8Array): Promise<Uint8Array>;
  /**
   * Also arranged in advance. Buttons are counted from 0, so press(1) picks "Later" out of Allow,
   * Later and Cancel, and `ask` then resolves to 1.
   */
  press(button: number): Promise<void>;
  openedLinks(): string[];
  stop(): Promise<void>;
}

const windowOptions: WindowOptions = {
  width: 900,
  height: 600,
  backgroundColor: "#16181d",
  // Links out of the page are turned down unless a test passes its own `onNavigate`, so the page
  // under test stays where it is.
  onNavigate: () => "refuse",
};

let display: Display;
/**
 * Holds the page, the browser profiles, and the chosen and downloaded files, so that removing one
 * folder clears them all away.
 */
const folder = mkdtempSync(join(tmpdir(), "velmora-shell-"));

beforeAll(async () => {
  // Both have to be ready before `browserDesk` runs: the browser finds its display through
  // DISPLAY, and the shell is given the path of the built page script.
  [display] = await Promise.all([openDisplay(), buildPageScript()]);
  process.env.DISPLAY = display.name;
  mkdirSync(join(folder, "page"));
  writeFileSync(
    join(folder, "page/index.html"),
    '<!doctype html><title>Desk</title><body><script type="module" src="/page.js"></script>',
  );
  // The page gathers its events in a global list, which `received` reads later. A reload runs this
  // again, so the list begins empty and an event found afterwards must have come to the new page.
  writeFileSync(
    join(folder, "page/page.js"),
    "globalThis.received = []; assistant.onEvent((event) => received.push(event));",
  );
  writeFileSync(
    join(folder, "page/frame.html"),
    '<!doctype html><script src="/frame.js"></script>',
  );
  // The frame looks for `assistant` in its own globals and in its parent's. Where the parent has
  // another origin, the look itself throws, and the catch leaves `found` as it was. Globals that
  // begin with an underscore are reported too, so a channel to the host under such a name would
  // show up.
  writeFileSync(
    join(folder, "page/frame.js"),
    `let found = "assistant" in globalThis;
    try { found ||= "assistant" in parent; } catch {}
    const names = Object.getOwnPropertyNames(globalThis).filter((name) => name.startsWith("_"));
    parent.postMessage({ found, names }, "*");`,
  );
});

afterAll(() => {
  display.stop();
  // Files of a browser that is just ending can still be busy, hence the retries; `force` accepts
  // that the folder may be gone.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function memoryDesk(): Promise<Desk> {
  const shell = new MemoryShell();
  return {
    shell,
    // Here the method is looked up on the window's `assistant` and gets the arguments themselves.
    // Whatever a real page can't receive, such as a BigInt, has to be refused by the memory shell.
    call: (window, method, ...args) =>
      (
        (window as MemoryWindow).assistant as unknown as Record<
          string,
          (...args: unknown[]) => Promise<unknown>
        >
      )[method]!(...args),
    received: async (window) => (window as MemoryWindow).received,
    followLink: async (window, url, newWindow) =>
      void (window as MemoryWindow).navigate(url, newWindow),
    reload: async (window) => (window as MemoryWindow).reload(),
    chooseFile: async (path) => void (shell.answers.open = path),
    async chooseSaved(window, name, bytes) {
      // The answer has to be set before the dialog is called, as nobody is there to give it later.
      // The bytes come from the first entry of `saved`, which fits a shell that has saved once.
      shell.answers.save = `/home/${name}`;
      await shell.dialogs.save(window, { title: "", defaultName: name, filters: [], bytes });
      return shell.saved[0]!.bytes;
    },
    press: async (button) => void (shell.answers.button = button),
    openedLinks: () => shell.openedLinks,
    stop: () => shell.quit(),
  };
}

/**
 * Starts a real browser and plays its user over the connection that `start()` returns. Each call
 * has its own shell and a fresh profile, so a test may crash or kill its browser without touching
 * another desk.
 */
async function browserDesk(): Promise<Desk & { shell: BrowserShell }> {
  const opened: string[] = [];
  const shell = new BrowserShell({
    app: { version: "1", packaged: false, folder, resources: folder },
    browser: findBrowser() as string,
    profile: mkdtempSync(join(folder, "profile-")),
    pageFolder: join(folder, "page"),
    pageScript: join(import.meta.dirname, "../../build/page-script.js"),
    secrets: createSecretBox({ read: () => null, write: () => {} }),
    updates: Object.assign(new MemoryUpdateEngine(), {
      onQuitRequest: () => {},
      installWaiting: async () => {},
    }),
    launchCommand: { program: "true", args: [] },
    // Links for the outside are noted instead of opened, so the tests start no other program for
    // them.
    openLink: (url) => opened.push(url),
  });
  const devTools = await shell.start();
  return {
    shell,
    call: async (window, method, ...args) => {
      // JSON has no text for undefined, so JSON.stringify returns undefined itself and the word is
      // put in its place. `[undefined]` becomes `assistant.docsCreate(undefined)` and `[null]`
      // becomes `assistant.docsCreate(null)`, which the first test tells apart.
      const literal = args.map((arg) => JSON.stringify(arg) ?? "undefined");
      // Both outcomes are wrapped in an object, so a rejected call still counts as a page script
      // that worked. The message alone crosses over, and a new Error is made from it here.
      const outcome = await window.run<{ value?: unknown; error?: string }>(
        `assistant.${method}(${literal.join(",")}).then(
          (value) => ({ value }),
          (error) => ({ error: error.message }))`,
      );
      if (outcome.error !== undefined) throw new Error(outcome.error);
      return outcome.value;
    },
    received: (window) => window.run("received"),
    async followLink(window, url, newWindow) {
      // Clicking an anchor sends the browser the way that a user's link does. The braces keep
      // `link` local to one call, so several links can be followed in the same page.
      await window.run(`{
        const link = document.body.appendChild(document.createElement("a"));
        link.href = ${JSON.stringify(url)};
        link.target = ${newWindow ? '"_blank"' : '""'};
        link.click();
      }`);
    },
    async reload(window) {
      // Listening begins before the reload is sent, because a load event that came earlier would
      // be missed and the wait would not end.
      const loaded = new Promise<void>((resolve) => window.on("load", resolve));
      await devTools.send("Page.reload", {}, (window as BrowserWindow).sessionId);
      await loaded;
    },
    async chooseFile(path) {
      const { sessionId } = shell.windows()[0] as BrowserWindow;
      // Interception keeps the browser's own chooser closed. The event names the input element
      // instead, and the path is put straight into it.
      await devTools.send("Page.setInterceptFileChooserDialog", { enabled: true }, sessionId);
      const stop = devTools.listen((method, params) => {
        if (method !== "Page.fileChooserOpened") return;
        stop();
        const { backendNodeId } = params;
        devTools.trySend("DOM.setFileInputFiles", { files: [path], backendNodeId }, sessionId);
      });
    },
    async chooseSaved(window, name, bytes) {
      // With a download folder set, the browser saves without asking for a place. The bytes are
      // then read back from the path that the dialog returns, so the comparison covers what
      // reached the disk.
      await devTools.send("Browser.setDownloadBehavior", {
        behavior: "allow",
        downloadPath: folder,
        eventsEnabled: true,
      });
      const path = await shell.dialogs.save(window, {
        title: "Save",
        defaultName: name,
        filters: [],
        bytes,
      });
      return readFileSync(path as string);
    },
    async press(button) {
      // The question appears as a page that loads. The listener waits for the next load event,
      // whichever session it comes from, removes itself, and later clicks in that same session.
      const stop = devTools.listen((method, params, sessionId) => {
        if (method !== "Page.loadEventFired") return;
        stop();
        setTimeout(() => {
          const expression = `document.querySelectorAll("button")[${button}].click()`;
          devTools.trySend("Runtime.evaluate", { expression }, sessionId);
        }, 1200);
      });
    },
    openedLinks: () => opened,
    stop: () => shell.quit(),
  };
}

// The same tests run on both desks, which holds the memory shell to what the real one does. Within
// a run they share one desk and one window and depend on their order, since the last test closes
// the window and quits.
describe.each([
  { name: "in memory", open: memoryDesk },
  { name: "in a real window", open: browserDesk },
])("the desktop shell $name", ({ open }) => {
  let desk: Desk;
  let window: ShellWindow;
  const asked: string[] = [];

  beforeAll(async () => {
    desk = await open();
    // The handlers cover an undefined answer, an echo, an error and a value that JSON can't hold.
    // "docs:list" has none, and the first test relies on that for its "Nothing serves" message.
    desk.shell.handle("docs:get", () => undefined);
    desk.shell.handle("docs:create", ([, input]) => input);
    desk.shell.handle("docs:delete", () => {
      throw Object.assign(new Error("It is gone."), { code: 7 });
    });
    desk.shell.handle("docs:update", () => 10n);
    window = await desk.shell.openWindow({
      ...windowOptions,
      onNavigate(url, newWindow) {
        asked.push(`${newWindow ? "open" : "go"} ${url}`);
        return "refuse";
      },
    });
    await new Promise<void>((resolve) => window.on("load", resolve));
  });
  afterAll(() => desk.stop());

  test("the page reaches the host's handlers, and only their messages come back", async () => {
    expect(await desk.call(window, "docsCreate", { title: "ü" })).toEqual({ title: "ü" });
    expect(await desk.call(window, "docsCreate", undefined)).toBeUndefined();
    expect(await desk.call(window, "docsCreate", null)).toBeNull();
    // The anchors in the pattern demand the handler's message alone, with nothing put before or
    // after it on the way.
    await expect(desk.call(window, "docsDelete", "a")).rejects.toThrow(/^It is gone\.$/);
    await expect(desk.call(window, "docsList")).rejects.toThrow('Nothing serves "docs:list".');
    await expect(desk.call(window, "docsUpdate")).rejects.toThrow("BigInt");
  });

  test("events reach the page, also after it was loaded again", async () => {
    window.send({ type: "docs-changed" });
    await expect.poll(() => desk.received(window)).toContainEqual({ type: "docs-changed" });
    await desk.reload(window);
    window.send({ type: "pair-link", url: "velmora://pair#x" });
    await expect
      .poll(() => desk.received(window))
      .toContainEqual({ type: "pair-link", url: "velmora://pair#x" });
  });

  test("every way out of the page is asked for", async () => {
    await desk.followLink(window, "https://example.org/a");
    await desk.followLink(window, "mailto:a@example.org");
    await desk.followLink(window, "https://example.org/b", true);
    // The requests may arrive in another order than the clicks, so they are compared sorted.
    // Sorting works on a copy, because `sort` would rearrange `asked` itself.
    await expect
      .poll(() => [...asked].sort())
      .toEqual([
        "go https://example.org/a",
        "go mailto:a@example.org",
        "open https://example.org/b",
      ]);
    expect(desk.shell.windows()).toEqual([window]);
    expect(window.alive).toBe(true);
  });

  test("dialogs answer what the user chose", async () => {
    const file = join(folder, "chosen.asnap");
    writeFileSync(file, "x");
    await desk.chooseFile(file);
    expect(await desk.shell.dialogs.open(window, { title: "Open", filters: [] })).toBe(file);

    const bytes = Uint8Array.of(1, 2, 3);
    // A Buffer from `readFileSync` is brought to the type of the expected array, so just the bytes
    // are compared.
    expect(new Uint8Array(await desk.chooseSaved(window, "copy.asnap", bytes))).toEqual(bytes);

    await desk.press(1);
    const question = { message: "Allow?", detail: "<b>", buttons: ["Allow", "Later", "Cancel"] };
    expect(await desk.shell.dialogs.ask(question)).toBe(1);
    // A question must neither stay open after its answer nor be listed as a window of the
    // application.
    expect(desk.shell.windows()).toEqual([window]);
  });

  test("only web and mail addresses open outside", () => {
    // The scheme counts whatever its case, so "MAILTO:" passes. The file and ssh addresses have to
    // be dropped without an error, or the loop would end early.
    for (const url of ["https://a.example/", "MAILTO:a@b.c", "file:///etc/passwd", "ssh://a"]) {
      desk.shell.openExternal(url);
    }
    expect(desk.openedLinks()).toEqual(["https://a.example/", "MAILTO:a@b.c"]);
  });

  test("it tells of the last window's end, and waits for the work before a quit", async () => {
    const heard: string[] = [];
    window.on("closed", () => void heard.push("closed"));
    desk.shell.on("all-closed", () => void heard.push("all closed"));
    desk.shell.on("before-quit", async () => {
      // The delay shows whether the shell waits. If `ended` settled before this promise did,
      // "saved" would be missing from `heard`.
      await new Promise((resolve) => setTimeout(resolve, 30));
      heard.push("saved");
    });
    window.close();
    await expect.poll(() => heard).toEqual(["closed", "all closed"]);
    expect(window.alive).toBe(false);
    // A message to a closed window has to be ignored without throwing, since events may still come
    // after the user has closed it.
    window.send({ type: "docs-changed" });

    void desk.shell.quit();
    await desk.shell.ended;
    expect(heard).toEqual(["closed", "all closed", "saved"]);
  });
});

describe("a real window", () => {
  test("gives a frame no road to the host, and comes back after a crash", async () => {
    const desk = await browserDesk();
    const devTools = await desk.shell.start();
    const window = (await desk.shell.openWindow(windowOptions)) as BrowserWindow;
    await new Promise<void>((resolve) => window.on("load", resolve));
    try {
      // The listener is added before the frame, so its message can't be missed. "allow-scripts"
      // alone lets the frame run code but gives it an origin of its own, apart from the page's.
      const found = await window.run(`new Promise((resolve) => {
        addEventListener("message", (event) => resolve(event.data), { once: true });
        const frame = document.createElement("iframe");
        frame.sandbox = "allow-scripts";
        frame.src = "/frame.html";
        document.body.append(frame);
      })`);
      expect(found).toEqual({ found: false, names: [] });

      // The test asks for no reload, so a second load event means that the shell has brought the
      // page back by itself.
      const loaded = new Promise<void>((resolve) => window.on("load", resolve));
      devTools.trySend("Page.crash", {}, window.sessionId);
      await loaded;
      expect(await window.run("typeof assistant.docsList")).toBe("function");
    } finally {
      await desk.shell.quit();
    }
  });

  test("stays open after a link to itself and an answer too large for the browser", async () => {
    const desk = await browserDesk();
    // 101 * 1024 * 1024 makes 105,906,176 letters. The call has to reject with "too much" while
    // the window lives on.
    desk.shell.handle("docs:list", () => "x".repeat(101 * 1024 * 1024));
    const window = await desk.shell.openWindow(windowOptions);
    await new Promise<void>((resolve) => window.on("load", resolve));
    try {
      // A mark in the page's globals would vanish with a reload. If it is still there at the end,
      // neither the link to "/" nor the large answer has replaced the page.
      await window.run("globalThis.stayed = true");
      await desk.followLink(window, "/");
      await expect(desk.call(window, "docsList")).rejects.toThrow("too much");
      expect(await window.run("stayed")).toBe(true);
    } finally {
      await desk.shell.quit();
    }
  });

  test("long answers arrive whole, and nothing sent later overtakes them", async () => {
    const desk = await browserDesk();
    // One round is four UTF-16 units, as the emoji takes two, so the length is 2,000,000. The
    // characters differ in their size in bytes, and JSON has to escape the NUL, so a careless cut
    // between pieces would show in the length.
    const long = "é\u0000😀".repeat(500_000);
    // Plain JSON turns undefined inside an array into null. The page checks that it is still
    // undefined.
    desk.shell.handle("docs:list", () => [long, undefined]);
    desk.shell.handle("docs:delete", () => true);
    const window = await desk.shell.openWindow(windowOptions);
    await new Promise<void>((resolve) => window.on("load", resolve));
    try {
      // The three calls start together. The short answer has to wait behind the first long one,
      // although it is tiny, and the second long one comes after it.
      const order = await window.run(`(async () => {
        const order = [];
        await Promise.all([
          assistant.docsList({}).then(([text, nothing]) => order.push(text.length, nothing === undefined)),
          assistant.docsDelete("x").then(() => order.push("short")),
          assistant.docsList({}).then(() => order.push("long")),
        ]);
        return order;
      })()`);
      expect(order).toEqual([long.length, true, "short", "long"]);
    } finally {
      await desk.shell.quit();
    }
  });

  test("a picture crosses once each way, however often its note does, and again for a new page", async () => {
    const desk = await browserDesk();
    const letters = (letter: string) => letter.repeat(1_000_000);
    const here = `Here: ![](data:image/png;base64,${letters("A")}) é`;
    const there = `There: ![](data:image/png;base64,${letters("B")})`;
    const heard: unknown[] = [];
    desk.shell.handle("docs:list", () => [there]);
    // `push` returns the new length, so the comparison yields true: one expression notes the text
    // and answers the page.
    desk.shell.handle("docs:delete", ([, text]) => heard.push(text) > 0);
    const window = await desk.shell.openWindow(windowOptions);
    await new Promise<void>((resolve) => window.on("load", resolve));
    let crossed = 0;
    (await desk.shell.start()).listen((method, params) => {
      // This event reports the page's calls to the host, so `crossed` counts characters in that
      // direction alone.
      if (method === "Runtime.bindingCalled") crossed += (params.payload as string).length;
    });
    const order = () =>
      window.run(`(async () => {
        const order = [];
        await Promise.all([
          assistant.docsList({}).then(([text]) => { globalThis.there = text; order.push("long"); }),
          assistant.docsDelete("x").then(() => order.push("short")),
        ]);
        return order;
      })()`);
    try {
      expect(await order()).toEqual(["long", "short"]);
      expect(await window.run("there")).toBe(there);
      crossed = 0;
      // What came from the host under a name is also sent back under this name.
      await desk.call(window, "docsDelete", here);
      await window.run("assistant.docsDelete(there + 1)");
      expect(crossed).toBeLessThan(1_010_000);
      crossed = 0;
      // The host knows the picture by now, so two more notes with it stay below 1000 characters
      // together, while `heard` must still show the handler the complete texts.
      for (const word of ["one", "two"]) await desk.call(window, "docsDelete", here + word);
      expect(crossed).toBeLessThan(1000);
      expect(heard).toEqual(["x", here, `${there}1`, `${here}one`, `${here}two`]);

      // A new page holds none of the earlier pictures. `there` has to be sent to it in full again,
      // and `here` has to reach the handler whole from a page that starts afresh.
      await desk.reload(window);
      await order();
      expect(await window.run("there")).toBe(there);
      await desk.call(window, "docsDelete", here);
      expect(heard.at(-1)).toBe(here);
    } finally {
      await desk.shell.quit();
    }
  });

  test("a picture on its way holds nothing else up, and arrives first when the page goes", async () => {
    const desk = await browserDesk();
    const heard: string[] = [];
    // Six characters tell the two texts apart: the line break with "saved" makes six, and so does
    // "beside".
    desk.shell.handle("docs:delete", ([, text]) => heard.push((text as string).slice(-6)) > 0);
    const window = await desk.shell.openWindow(windowOptions);
    await new Promise<void>((resolve) => window.on("load", resolve));
    const send = (letter: string) => `Promise.all([
      assistant.docsDelete("data:image/png;base64," + "${letter}".repeat(3_000_000) + "\\nsaved"),
      assistant.docsDelete("beside"),
    ])`;
    try {
      // The large text is sent first but arrives second, because "beside" may pass it while it is
      // on its way. `splice` empties the list for the next round.
      await window.run(send("A"));
      expect(heard.splice(0)).toEqual(["beside", "\nsaved"]);
      // Once the page is going, the order turns round: the picture must arrive before what was
      // sent after it. Another letter is used because a picture that has crossed already would
      // travel as a name.
      await window.run(`new Promise((resolve) => {
        addEventListener("pagehide", () => resolve(${send("B")}), { once: true });
        dispatchEvent(new Event("pagehide"));
      })`);
      expect(heard).toEqual(["\nsaved", "beside"]);
    } finally {
      await desk.shell.quit();
    }
  });

  test("ends the shell in order when its browser is killed", async () => {
    const desk = await browserDesk();
    await desk.shell.openWindow(windowOptions);
    let saved = false;
    desk.shell.on("before-quit", () => void (saved = true));
    // Nobody calls `quit` here. The end of the browser alone has to run the "before-quit" work and
    // then settle `ended`.
    (await desk.shell.start()).kill();
    await desk.shell.ended;
    expect(saved).toBe(true);
  });
});
