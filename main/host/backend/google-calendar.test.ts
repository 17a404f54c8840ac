// The whole road of the built-in calendar: consent in the browser, the assistant's use of
// it, restarts, and a sign-in that Google has ended.

import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startGoogleCalendar } from "../../../tests/stand-ins/google-calendar.ts";
import { MemoryShell } from "../../shell/memory-shell.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import { KeychainCredentialStore } from "../../connections/credential-store.ts";
import { configureGoogleCalendar } from "../google-clients.ts";
import { DesktopBackend } from "./backend.ts";

let folder: string;
let google: Awaited<ReturnType<typeof startGoogleCalendar>>;
let shell: MemoryShell;
let backend: DesktopBackend;
let browses: boolean;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "google-"));
  google = await startGoogleCalendar();
  shell = new MemoryShell();
  browses = true;
  const open = shell.openExternal.bind(shell);
  shell.openExternal = (url) => {
    open(url);
    if (browses) void fetch(url);
  };
  await openWorkspace();
});

afterEach(async () => {
  await backend.close();
  await google[Symbol.asyncDispose]();
  rmSync(folder, { recursive: true });
});

async function openWorkspace() {
  const googleCalendarOAuth = configureGoogleCalendar(shell, {
    GOOGLE_CALENDAR_OAUTH_CLIENT_ID: "app",
    GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: "app-secret",
    GOOGLE_STAND_IN_URL: google.url,
  });
  const credentials = new KeychainCredentialStore(
    join(folder, "mcp-credentials.json"),
    shell.secrets,
  );
  backend = await DesktopBackend.create(
    backendOptions(folder, { credentials, googleCalendarOAuth }),
  );
}

const rows = () => backend.connections.list();

test("connects by a consent, comes back without one, and asks again when the sign-in is dead", async () => {
  const [row] = await backend.connections.connectFromCatalogue("google-calendar");
  expect(row).toMatchObject({ id: "google-calendar", status: "connected", hasSecret: false });
  expect(row!.tools).toHaveLength(12);
  expect(shell.openedLinks).toHaveLength(1);
  for (const file of ["mcp.json", "mcp-credentials.json"]) {
    expect(readFileSync(join(folder, file), "utf8")).not.toContain("refresh-1");
  }

  await backend.close();
  await openWorkspace();
  await vi.waitFor(async () => expect(await rows()).toMatchObject([{ status: "connected" }]));

  google.state.refreshToken = "refresh-2";
  await backend.close();
  await openWorkspace();
  await vi.waitFor(async () => expect(await rows()).toMatchObject([{ status: "error" }]));
  expect((await rows())[0]!.error).toContain("needs to be connected again");
  expect(shell.openedLinks).toHaveLength(1);

  expect(await backend.connections.connect("google-calendar")).toMatchObject([
    { status: "connected" },
  ]);
  expect(shell.openedLinks).toHaveLength(2);

  expect(await backend.connections.remove("google-calendar")).toEqual([]);
  expect(readFileSync(join(folder, "mcp-credentials.json"), "utf8").trim()).toBe("{}");
});

test("a declined consent, or a computer without a keyring, saves nothing", async () => {
  google.state.user = "declines";
  const connect = () => backend.connections.connectFromCatalogue("google-calendar");
  await expect(connect()).rejects.toThrow("Google sign-in was cancelled.");
  expect(await rows()).toEqual([]);

  shell.secrets.available = () => false;
  await expect(connect()).rejects.toThrow("no keyring");
  expect(shell.openedLinks).toHaveLength(1);
  await expect(backend.connections.connectFromCatalogue("apple-calendar")).rejects.toThrow(
    'catalog entry "apple-calendar" has no in-app sign-in flow',
  );
});
