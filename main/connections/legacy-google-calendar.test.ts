/*
 * Lays out a calendar folder of the old form on disk, then checks that it is found, that its
 * refresh tokens move into the store, and that the folder is gone afterwards.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { FileCredentialStore } from "./credential-store.ts";
import {
  adoptLegacyGoogleCalendarFiles,
  findLegacyGoogleCalendarDirs,
} from "./legacy-google-calendar.ts";

let folder: string;
let store: FileCredentialStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "google-"));
  store = new FileCredentialStore(join(folder, "credentials.json"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test("sign-ins of an earlier version move into the store, and never over a newer one", async () => {
  const workspace = join(folder, "accounts/ann/workspaces/default");
  const legacy = join(workspace, "google-calendar");
  mkdirSync(legacy, { recursive: true });
  const write = (name: string, value: unknown) =>
    writeFileSync(join(legacy, name), JSON.stringify(value));
  // This file has two refresh tokens, and the one under `normal` must win.
  write("google-calendar-tokens.json", { refresh_token: "top", normal: { refresh_token: "old" } });
  write("google-calendar-oauth.keys.json", {});
  write("work-tokens.json", { refresh_token: "older" });
  // A file that can't be parsed must neither stop the move nor keep the folder alive.
  writeFileSync(join(legacy, "broken-tokens.json"), "{");
  await store.set("work.refresh", "newer");

  // A file store that claims to encrypt. `get` and `set` are bound to the real store because its
  // private fields don't exist on an object that merely inherits from it.
  const encrypting = Object.assign(Object.create(store) as FileCredentialStore, {
    get: store.get.bind(store),
    set: store.set.bind(store),
    encryptsAtRest: () => true,
  });
  expect(findLegacyGoogleCalendarDirs(folder)).toEqual([workspace]);
  // "work" is missing here because the store already had a token for it.
  expect(await adoptLegacyGoogleCalendarFiles(workspace, encrypting)).toEqual(["google-calendar"]);
  expect(await store.get("google-calendar.refresh")).toBe("old");
  expect(await store.get("work.refresh")).toBe("newer");
  expect(existsSync(legacy)).toBe(false);
  expect(readdirSync(workspace)).toEqual([]);
});
