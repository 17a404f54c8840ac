// File dialogs and question boxes, made from what the browser offers. The save dialog is a download
// that asks where to save. These dialogs can't have a title or names for their filters.

import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { escapeHtml } from "../../lib/card-page.ts";
import type { OpenDialogOptions, QuestionOptions, SaveDialogOptions } from "../types.ts";
import type { BrowserWindow } from "./browser-window.ts";
import type { DevTools } from "./devtools.ts";
import type { PageFile } from "./page-files.ts";
import { PAGE_ORIGIN } from "./profile.ts";

/** Pages and files that were made for one dialog, by their path. */
export type MadeFiles = Map<string, PageFile>;

export async function openFileDialog(
  devTools: DevTools,
  window: BrowserWindow,
  options: OpenDialogOptions,
): Promise<string | null> {
  const extensions = options.filters.flatMap((filter) => filter.extensions);
  const accept = extensions.filter((extension) => extension !== "*").map((name) => `.${name}`);
  const reply = await devTools.send(
    "Runtime.evaluate",
    {
      userGesture: true,
      awaitPromise: true,
      expression: `new Promise((resolve) => {
        const input = document.createElement("input");
        input.type = "file";
        input.accept = ${JSON.stringify(accept.join(","))};
        input.onchange = () => resolve(input.files[0] ?? null);
        input.oncancel = () => resolve(null);
        input.click();
      })`,
    },
    window.sessionId,
  );
  const { objectId } = reply.result as { objectId?: string };
  if (!objectId) return null;
  const { path } = await devTools.send("DOM.getFileInfo", { objectId }, window.sessionId);
  devTools.trySend("Runtime.releaseObject", { objectId }, window.sessionId);
  return path as string;
}

export async function saveFileDialog(
  devTools: DevTools,
  window: BrowserWindow,
  files: MadeFiles,
  options: SaveDialogOptions,
): Promise<string | null> {
  const path = `/.save/${randomUUID()}`;
  // The browser only saves an empty file, and the host writes the content. A large one wouldn't fit
  // through the pipe.
  files.set(path, {
    status: 200,
    headers: { "content-type": "application/octet-stream" },
    body: Buffer.of(),
  });
  let stopListening = () => {};
  let stopWatching = () => {};
  const saved = new Promise<string | null>((resolve) => {
    let download: unknown;
    stopListening = devTools.listen((method, params) => {
      if (method === "Browser.downloadWillBegin" && params.url === PAGE_ORIGIN + path) {
        download = params.guid;
      }
      if (method !== "Browser.downloadProgress" || params.guid !== download) return;
      if (params.state === "completed") resolve((params.filePath as string | undefined) ?? null);
      if (params.state === "canceled") resolve(null);
    });
    stopWatching = window.on("closed", () => resolve(null));
  });
  try {
    await window.run(`{
      const link = document.createElement("a");
      link.href = ${JSON.stringify(PAGE_ORIGIN + path)};
      link.download = ${JSON.stringify(options.defaultName)};
      link.click();
    }`);
    const place = await saved;
    if (place !== null) await writeFile(place, options.bytes);
    return place;
  } finally {
    stopListening();
    stopWatching();
    files.delete(path);
  }
}

/**
 * The browser's own question box has only OK and Cancel. The last button has the focus, since the
 * user may be typing elsewhere when the box appears.
 */
export function questionPage(options: QuestionOptions): PageFile {
  const last = options.buttons.length - 1;
  const buttons = options.buttons.map((label, at) => {
    return `<button value="${at}"${at === last ? " autofocus" : ""}>${escapeHtml(label)}</button>`;
  });
  const html = `<!doctype html><meta charset="utf-8"><title>Velmora</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; }
  body { margin: 0; padding: 24px; box-sizing: border-box; height: 100vh; display: flex;
    flex-direction: column; gap: 12px; background: light-dark(#f7f8f8, #16181d); }
  h1 { font-size: 17px; margin: 0; overflow-wrap: anywhere; }
  p { margin: 0; flex: 1; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; }
  div { display: flex; gap: 8px; justify-content: flex-end; }
  button { font: inherit; padding: 6px 16px; }
</style>
<h1>${escapeHtml(options.message)}</h1><p>${escapeHtml(options.detail ?? "")}</p>
<div>${buttons.join("")}</div>`;
  return {
    status: 200,
    headers: {
      "content-type": "text/html; charset=utf-8",
      "content-security-policy": "default-src 'none'; style-src 'unsafe-inline'",
    },
    body: Buffer.from(html),
  };
}

/**
 * Returns the index of the button that was pressed, or -1 if the box was closed. In the first second
 * in front, a click may have been meant for what was there before, so it doesn't agree to anything.
 * Nor does a key right after others: somebody may go on typing with their eyes elsewhere.
 */
export const QUESTION_SCRIPT = `new Promise((resolve) => {
  let since = 0;
  const beginAnew = () => (since = performance.now());
  addEventListener("focus", beginAnew);
  for (const button of document.querySelectorAll("button")) {
    button.onclick = () => {
      if (button.autofocus || performance.now() > since + 1000) resolve(Number(button.value));
    };
  }
  addEventListener("keydown", ({ key }) => {
    if (key === "Escape") resolve(-1);
    if (key !== " " && key !== "Enter") beginAnew();
  });
})`;
