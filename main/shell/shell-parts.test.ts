import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { notifyCommand, registerSchemes } from "./platform.ts";
import { createSecretBox } from "./secret-box.ts";
import { claimInstance } from "./single-instance.ts";

test("the second launch hands its arguments to the first, and a free profile is taken again", async () => {
  const profile = mkdtempSync(join(tmpdir(), "velmora-one-"));
  const heard: string[][] = [];
  const first = await claimInstance(profile, [], (argv) => heard.push(argv));
  expect(first).toBeDefined();
  const link = 'velmora://pair#"ü';
  expect(await claimInstance(profile, [link], () => {})).toBeUndefined();
  expect(heard).toEqual([[link]]);

  first?.release();
  const next = await claimInstance(profile, [], () => {});
  expect(next).toBeDefined();
  next?.release();
  rmSync(profile, { recursive: true });
});

test("what is sealed opens with the same keychain only", () => {
  const keychain = () => {
    let secret: string | null = null;
    return { read: () => secret, write: (text: string) => void (secret = text) };
  };
  const mine = keychain();
  const sealed = createSecretBox("memory", mine).seal("tøken");
  expect(Buffer.from(sealed).toString("latin1")).not.toContain("ken");
  // The next run reads the key that the first one left.
  expect(createSecretBox("memory", mine).unseal(sealed)).toBe("tøken");
  expect(() => createSecretBox("memory", keychain()).unseal(sealed)).toThrow();
});

test("a machine without a keychain, or with one that forgets, says so", () => {
  const broken = () => {
    throw new Error("no service");
  };
  for (const write of [broken, () => {}]) {
    const box = createSecretBox("secret-service", { read: () => null, write });
    expect([box.available(), box.backend()]).toEqual([false, "none"]);
    expect(() => box.seal("x")).toThrow("No keychain is available.");
  }
});

test("texts from outside stay data in the platform's commands", () => {
  const evil = `'; & "$(calc)`;
  for (const platform of ["darwin", "win32", "linux"] as const) {
    const { args } = notifyCommand(evil, evil, platform);
    const code = platform === "linux" ? [] : args.slice(0, platform === "darwin" ? 2 : 4);
    expect(code.join(" ")).not.toContain("calc");
  }
});

test.runIf(process.platform === "linux")("links open the application, wherever it lies", () => {
  const home = mkdtempSync(join(tmpdir(), "velmora-schemes-"));
  const before = process.env.XDG_DATA_HOME;
  process.env.XDG_DATA_HOME = home;
  try {
    const ran: string[] = [];
    registerSchemes(
      ["velmora"],
      { program: "/opt/my apps/node", args: ['/a"b/100%.ts'] },
      ({ args }) => ran.push(args.join(" ")),
    );
    expect(ran).toEqual(["default velmora-links.desktop x-scheme-handler/velmora"]);
    const entry = readFileSync(join(home, "applications/velmora-links.desktop"), "utf8");
    expect(entry).toContain('Exec="/opt/my apps/node" "/a\\\\"b/100%%.ts" %u\n');
    expect(entry).toContain("MimeType=x-scheme-handler/velmora;");
  } finally {
    if (before === undefined) delete process.env.XDG_DATA_HOME;
    else process.env.XDG_DATA_HOME = before;
    rmSync(home, { recursive: true });
  }
});
