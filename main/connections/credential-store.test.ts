/*
 * Runs the credential stores against real files in a temporary folder. The shared suite runs three
 * times: with a keychain, with one that reports itself unavailable, and with the plain file store.
 * It opens a new store for every operation, so a value can only come back through the file. The
 * tests after it move one file between keychains, and kill a process in the middle of its writes.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { SecretBox } from "../shell/types.ts";
import { FileCredentialStore, KeychainCredentialStore } from "./credential-store.ts";

/** A keychain that encrypts by reversing the bytes. It can't open texts from another machine. */
function keychain(machine: string, available = true): SecretBox {
  // The machine's name goes in front of each text before it is sealed. So `keychain("a")` finds
  // "b:" in a text from machine b and throws, which the store reports as a secret that can't be
  // opened.
  const mark = `${machine}:`;
  return {
    available: () => available,
    // Bytes are reversed, not characters. `unseal` reverses them again before decoding, so a
    // letter of two bytes such as "ü" survives.
    seal: (text) => Buffer.from(mark + text).reverse(),
    unseal(sealed) {
      const text = Buffer.from(sealed).reverse().toString();
      if (!text.startsWith(mark)) throw new Error("not sealed here");
      return text.slice(mark.length);
    },
  };
}

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "credentials-"));
  // The "profile" folder doesn't exist yet, so the first write has to create it.
  file = join(folder, "profile", "device-install.json");
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * These are functions because `file` gets its value in `beforeEach`, long after `describe.each`
 * has read this table.
 */
const stores = {
  keychain: () => new KeychainCredentialStore(file, keychain("a")),
  "no keychain": () => new KeychainCredentialStore(file, keychain("a", false)),
  "plain file": () => new FileCredentialStore(file),
};

describe.each(Object.entries(stores))("%s", (name, open) => {
  test("keeps secrets in a file of the user's own", async () => {
    expect(await open().get("key")).toBeUndefined();
    // Reading must leave nothing behind, not even the "profile" folder.
    expect(readdirSync(folder)).toEqual([]);

    await open().set("key", "geheim ü");
    await open().set("empty", "");
    expect(await open().get("key")).toBe("geheim ü");
    expect(await open().get("empty")).toBe("");
    expect(open().encryptsAtRest?.()).toBe(name === "keychain");
    // Without a keychain the entry is only base64. The word can't be seen in the file then, yet
    // `encryptsAtRest` has to be false.
    expect(readFileSync(file, "utf8").includes("geheim")).toBe(name === "plain file");
    expect(statSync(file).mode & 0o777).toBe(0o600);

    await open().delete("key");
    await open().delete("never there");
    expect(await open().get("key")).toBeUndefined();
    expect(await open().get("empty")).toBe("");
  });

  test("a damaged file is put aside, not written over", async () => {
    await open().set("key", "one");
    // JSON that breaks off in the middle. The next `set` has to start afresh and keep these exact
    // bytes in a file beside it.
    writeFileSync(file, '{"key": "hal');
    await open().set("key", "two");
    expect(await open().get("key")).toBe("two");
    const kept = readdirSync(join(folder, "profile")).find((entry) => entry.includes("unreadable"));
    expect(readFileSync(join(folder, "profile", kept!), "utf8")).toBe('{"key": "hal');
  });
});

test("what a locked keychain hides is kept when a new secret takes its name", async () => {
  const elsewhere = new KeychainCredentialStore(file, keychain("b"));
  await elsewhere.set("key", "old");
  const here = new KeychainCredentialStore(file, keychain("a"));
  expect(await here.get("key")).toBeUndefined();

  await here.set("key", "new");
  expect(await here.get("key")).toBe("new");
  // `set` has moved the old entry to an id that begins with "key.unreadable-". Its sealed bytes
  // are unchanged, so the other machine's keychain can still open it.
  const aside = Object.keys(JSON.parse(readFileSync(file, "utf8"))).find((id) => id !== "key");
  expect(await elsewhere.get(aside!)).toBe("old");
});

test("a secret stored without a keychain still opens once there is one", async () => {
  // The entry is saved with `enc` false, and `open` goes by that flag, not by whether a keychain
  // is available now.
  await new KeychainCredentialStore(file, keychain("a", false)).set("key", "plain");
  expect(await new KeychainCredentialStore(file, keychain("a")).get("key")).toBe("plain");
});

test("a process killed while it writes leaves the old secrets or the new ones", async () => {
  const program = `
    import { FileCredentialStore } from ${JSON.stringify(new URL("./credential-store.ts", import.meta.url).href)};
    const store = new FileCredentialStore(${JSON.stringify(file)});
    await store.set("vault", "the only key");
    console.log("writing");
    for (let round = 0; ; round++) await store.set("session", String(round).padEnd(200_000, "x"));
  `;
  // The delays differ so that the kills come at different points of the endless write loop. Each
  // round goes on with the file that the last kill left.
  for (const delayMs of [3, 11, 17, 26]) {
    const writer = spawn(process.execPath, ["--input-type=module", "-e", program]);
    // The program prints only after "vault" is saved, so from here on that secret must survive.
    await new Promise((resolve) => writer.stdout.once("data", resolve));
    await wait(delayMs);
    writer.kill("SIGKILL");
    await new Promise((resolve) => writer.once("exit", resolve));

    const store = new FileCredentialStore(file);
    expect(await store.get("vault")).toBe("the only key");
    const session = await store.get("session");
    // The kill may come before the first session is saved. If there is one, a shorter text would
    // mean a half-written file.
    if (session !== undefined) expect(session).toHaveLength(200_000);
  }
});
