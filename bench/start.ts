// Measures the time from the start of the process until the first screen can be used, compared with
// the same browser opening a window with one line of text.

import { DevTools } from "../main/shell/browser/devtools.ts";
import { findBrowser } from "../main/shell/browser/find-browser.ts";
import { browserFlags, prepareBrowserProfile } from "../main/shell/browser/profile.ts";
import { openApplication, startServer, waitFor } from "../tests/e2e/application.ts";
import { compare, type Measured } from "./measure.ts";

/** When the page last drew something larger, which means that its first screen is complete. */
const PAINTED_AT = `new Promise((resolve) => {
  new PerformanceObserver((list) =>
    resolve(performance.timeOrigin + list.getEntries().at(-1).startTime),
  ).observe({ type: "largest-contentful-paint", buffered: true });
})`;

export default async function measureStart(folder: string): Promise<Measured[]> {
  await using server = await startServer();
  const first = await openApplication({ environment: server.settings });
  await first.signIn();
  await first.close();

  prepareBrowserProfile(folder, "system");
  const firstScreen = async () => {
    const started = Date.now();
    await using app = await openApplication({
      profile: first.profile,
      environment: server.settings,
      lookAfterMs: 2000,
    });
    await app.page.getByText("Recent notes").waitFor();
    return (await app.page.evaluate<number>(PAINTED_AT)) - started;
  };
  const options = { name: "start to first screen", rounds: 9, aim: 1.5 };
  return [await compare(options, () => blankWindow(folder), firstScreen)];
}

async function blankWindow(userData: string): Promise<number> {
  const started = Date.now();
  const page = "data:text/html,<title>Blank</title>Nothing here";
  const devTools = new DevTools(findBrowser() as string, [
    ...browserFlags(userData),
    `--app=${page}`,
  ]);
  const session = new Promise<string>((resolve) => {
    devTools.listen((method, params) => {
      const { type } = (params.targetInfo ?? {}) as { type?: string };
      if (method === "Target.attachedToTarget" && type === "page") {
        resolve(params.sessionId as string);
      }
    });
  });
  await devTools.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  const sessionId = await session;
  const paintedAt = await waitFor(async () => {
    const reply = await devTools
      .send(
        "Runtime.evaluate",
        {
          expression: `document.title === "Blank" ? ${PAINTED_AT} : undefined`,
          awaitPromise: true,
          returnByValue: true,
        },
        sessionId,
      )
      // The window first has an empty page, which disappears when the real one arrives.
      .catch(() => undefined);
    return (reply?.result as { value?: number } | undefined)?.value;
  });
  devTools.trySend("Browser.close");
  await devTools.ended;
  return paintedAt - started;
}
