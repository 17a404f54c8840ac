// Measures a request from the page, compared with a plain call of the browser's binding in the same
// window.

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { BrowserShell } from "../main/shell/browser/browser-shell.ts";
import type { BrowserWindow } from "../main/shell/browser/browser-window.ts";
import { findBrowser } from "../main/shell/browser/find-browser.ts";
import { MemoryShell, MemoryUpdateEngine } from "../tests/stand-ins/memory-shell.ts";
import { compare, type Measured } from "./measure.ts";

/**
 * Opens a browser window on an empty page and times a text's way to the host and back, once
 * through the shell's bridge as assistant.docsCreate and once through a bare binding that
 * addBareCall installs in the same session. The loops run inside the page, so starting them from
 * here isn't part of the time. The page has to be loaded before bareCall is defined, because a
 * navigation would discard the page's globals. The shell quits after the measurements even if one
 * of them fails.
 */
export default async function measureBridge(folder: string): Promise<Measured[]> {
  mkdirSync(join(folder, "page"));
  writeFileSync(join(folder, "page/index.html"), "<!doctype html><title>Bench</title>");
  const { app, secrets } = new MemoryShell();
  const shell = new BrowserShell({
    app,
    secrets,
    browser: findBrowser() as string,
    profile: folder,
    pageFolder: join(folder, "page"),
    pageScript: join(import.meta.dirname, "../build/page-script.js"),
    updates: Object.assign(new MemoryUpdateEngine(), {
      onQuitRequest: () => {},
      installWaiting: async () => {},
    }),
    launchCommand: { program: "true", args: [] },
  });
  // Returns its input unchanged, so the bridge carries the text both ways, just as the bare call
  // does.
  shell.handle("docs:create", ([input]) => input);
  const window = (await shell.openWindow({
    width: 800,
    height: 600,
    backgroundColor: "#16181d",
    onNavigate: () => "refuse",
  })) as BrowserWindow;
  await new Promise<void>((resolve) => window.on("load", resolve));
  await addBareCall(shell, window);

  // Gives the mean time of one call in milliseconds. The text is built before the clock starts,
  // and each call is awaited before the next.
  const measure = (call: string, times: number, characters: number) =>
    window.run<number>(`(async () => {
      const text = "x".repeat(${characters});
      const start = performance.now();
      for (let at = 0; at < ${times}; at++) await ${call}(text);
      return (performance.now() - start) / ${times};
    })()`);
  const compareCalls = (name: string, times: number, characters: number) =>
    compare(
      { name, rounds: 7, aim: 1.3 },
      () => measure("bareCall", times, characters),
      () => measure("assistant.docsCreate", times, characters),
    );
  try {
    return [
      await compareCalls("bridge call", 1000, 10),
      await compareCalls("5 MB to the host and back", 1, 5_000_000),
    ];
  } finally {
    await shell.quit();
  }
}

/**
 * A DevTools binding only carries a string to the host and returns nothing, so the host answers by
 * calling bareAnswer in the context that the call came from. Every bareCall replaces bareAnswer,
 * so only one may be pending at a time; the loop in measure keeps to that.
 */
async function addBareCall(shell: BrowserShell, { sessionId }: BrowserWindow): Promise<void> {
  const devTools = await shell.start();
  devTools.listen((method, params) => {
    if (method !== "Runtime.bindingCalled" || params.name !== "bareSend") return;
    devTools.trySend(
      "Runtime.callFunctionOn",
      {
        functionDeclaration: "function(text){bareAnswer(text)}",
        executionContextId: params.executionContextId,
        arguments: [{ value: params.payload }],
        silent: true,
        returnByValue: true,
      },
      sessionId,
    );
  });
  // Added after the listener is in place, so no call can go unheard.
  await devTools.send("Runtime.addBinding", { name: "bareSend" }, sessionId);
  const expression = `globalThis.bareCall = (text) => new Promise((resolve) => {
    globalThis.bareAnswer = resolve;
    bareSend(text);
  })`;
  await devTools.send("Runtime.evaluate", { expression }, sessionId);
}
