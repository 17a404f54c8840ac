/*
 * Checks which server a profile ends up with, on real files in a temporary folder that each test
 * gets anew. Calls within a test build on each other, because serverOf stores or deletes the
 * chosen address in the profile, so their order matters.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { serverOf } from "./server-of-profile.ts";

/**
 * The port must equal the one written for the profile's own server below, or the two addresses
 * wouldn't match.
 */
const HOME = "http://127.0.0.1:39085";
let profile: string;

beforeEach(() => (profile = mkdtempSync(join(tmpdir(), "velmora-"))));
afterEach(() => rmSync(profile, { recursive: true, force: true }));

/**
 * The folder's existence alone counts as an account, even when it is empty.
 */
const signIn = () => mkdirSync(join(profile, "accounts"));

test("a profile with an account stays at its server, and goes to no other", () => {
  expect(serverOf(profile, "localhost:39085")).toBe("http://localhost:39085");
  // Without an account, the address stored by the call before is simply replaced.
  expect(serverOf(profile, `${HOME}/`)).toBe(HOME);
  signIn();
  expect(serverOf(profile)).toBe(HOME);
  expect(serverOf(profile, HOME)).toBe(HOME);
  expect(() => serverOf(profile, "http://127.0.0.1:1")).toThrow(`is at ${HOME}`);
});

test("a profile without an account takes the server that is named, if any", () => {
  expect(serverOf(profile, HOME)).toBe(HOME);
  // This call also deletes the stored address, so the account created next finds none.
  expect(serverOf(profile)).toBeUndefined();
  signIn();
  expect(serverOf(profile)).toBeUndefined();
});

test("a profile on its own server starts that one, also when it is named", () => {
  mkdirSync(join(profile, "account-server"));
  writeFileSync(join(profile, "account-server", "port"), "39085");
  signIn();
  expect(serverOf(profile)).toBeUndefined();
  expect(serverOf(profile, HOME)).toBeUndefined();
  // Naming the own server stored nothing, so the answer stays undefined.
  expect(serverOf(profile)).toBeUndefined();
  expect(() => serverOf(profile, "http://127.0.0.1:1")).toThrow(`is at ${HOME}`);
});
