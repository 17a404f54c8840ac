import { expect, test } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { MemoryShell } from "../../tests/stand-ins/memory-shell.ts";
import type { MenuItem } from "../shell/types.ts";
import {
  BackgroundResetPolicy,
  createWindow,
  installAppMenu,
  linkRules,
  type RefreshedBackend,
} from "./window.ts";

const development = "http://127.0.0.1:5173/";
const links = [
  { url: "https://a.example/", newWindow: true, opens: true },
  { url: "HTTPS://a.example/", opens: true },
  { url: "mailto:a@b.c", opens: true },
  { url: "file:///etc/passwd" },
  { url: "data:text/html,x", newWindow: true },
  { url: `${development}other`, pageUrl: development, stays: true },
  { url: `${development}other`, pageUrl: development, newWindow: true, opens: true },
  // This begins like the development address, but is another server.
  { url: "http://127.0.0.1:51730/", pageUrl: development, opens: true },
  { url: "http://127.0.0.1:5173@evil.example/", pageUrl: development, opens: true },
];
for (const { url, newWindow = false, opens = false, stays = false, pageUrl } of links) {
  test(`${newWindow ? "a new window for" : "going to"} ${url} ${stays ? "is allowed" : opens ? "opens the browser" : "does nothing"}`, () => {
    const shell = new MemoryShell();
    expect(linkRules(shell, pageUrl)(url, newWindow)).toBe(stays ? "allow" : "refuse");
    expect(shell.openedLinks).toEqual(opens ? [url] : []);
  });
}

test("coming back refreshes the workspace, and after five minutes suggests a new chat", async () => {
  const shell = new MemoryShell();
  const clock = controlledClock();
  const refreshed: string[] = [];
  const open: { workspace?: RefreshedBackend } = {};
  const window = await createWindow({
    shell,
    backend: () => open.workspace,
    pendingPairLink: () => "velmora://pair#1",
    forwardEvent: (event) => shell.windows().forEach((open) => open.send(event)),
    backgroundReset: new BackgroundResetPolicy({ now: clock.now }),
  });
  await expect
    .poll(() => shell.windows()[0]?.received)
    .toEqual([{ type: "pair-link", url: "velmora://pair#1" }]);
  const [page] = shell.windows();
  const events = () => page!.received.slice(1).map((event) => event.type);

  window.focus();
  page!.blur();
  await clock.advance(299_999);
  window.focus();
  expect(events()).toEqual([]);

  open.workspace = {
    sweepExpiredCards: () => refreshed.push("cards"),
    refreshCalendars: async () => void refreshed.push("calendars"),
  };
  page!.blur();
  await clock.advance(300_000);
  window.focus();
  expect(events()).toEqual(["new-chat-suggested"]);
  expect(refreshed).toEqual(["cards", "calendars"]);
});

test("the first of several background notices counts, and only one return", () => {
  let now = 0;
  const policy = new BackgroundResetPolicy({ thresholdMs: 10, now: () => now });
  policy.enterBackground();
  now = 6;
  policy.enterBackground();
  now = 10;
  expect([policy.enterForeground(), policy.enterForeground()]).toEqual([true, false]);
});

test("the menu's text sizes reach the focused window only, and exist on macOS only", async () => {
  const shell = new MemoryShell();
  const options = { width: 1, height: 1, backgroundColor: "#000000", onNavigate: () => "refuse" };
  const first = await shell.openWindow(options as Parameters<typeof shell.openWindow>[0]);
  const second = await shell.openWindow(options as Parameters<typeof shell.openWindow>[0]);
  second.focus();
  installAppMenu(shell, "linux");
  expect(shell.menu).toEqual([]);

  installAppMenu(shell, "darwin");
  const items = (menu: MenuItem[]): MenuItem[] =>
    menu.flatMap((item) => [item, ...items(item.submenu ?? [])]);
  for (const item of items(shell.menu)) if (item.accelerator) item.click?.();
  expect(second.received.map((event) => "delta" in event && event.delta)).toEqual([0, 1, 1, -1]);
  expect(first.received).toEqual([]);
});
