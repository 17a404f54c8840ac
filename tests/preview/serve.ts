// Serves the pages of this folder for tests and measurements that need a real browser.

import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { build, preview } from "vite";
import { findBrowser } from "../../main/shell/browser/find-browser.ts";

/**
 * Hold it with `await using`, or call its dispose method: the browser and the server stay open
 * until then.
 */
export interface OpenPreview extends AsyncDisposable {
  page: Page;
}

/**
 * `file` is relative to this folder and serves twice, as the input of the build and as the path of
 * the page. The output folder is shared between calls and emptied by each build, so a second call
 * takes away the files that an earlier preview still serves.
 */
export async function openPreview(file: string): Promise<OpenPreview> {
  const outDir = join(import.meta.dirname, "../../.cache/preview");
  const configFile = join(import.meta.dirname, "vite.config.ts");
  await build({
    configFile,
    logLevel: "error",
    build: {
      outDir,
      emptyOutDir: true,
      rolldownOptions: { input: join(import.meta.dirname, file) },
    },
  });
  // Port 0 lets the system pick a free port, which is why the address below comes from
  // `resolvedUrls`.
  const server = await preview({
    configFile,
    logLevel: "error",
    build: { outDir },
    preview: { host: "127.0.0.1", port: 0 },
  });
  const browser = await chromium.launch({
    executablePath: findBrowser() as string,
    args: ["--no-sandbox"],
  });
  const context = await browser.newContext({ permissions: ["clipboard-read", "clipboard-write"] });
  const page = await context.newPage();
  await page.goto(new URL(file, server.resolvedUrls!.local[0]).href);
  return {
    page,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await server.close();
    },
  };
}
