/*
 * Checks how launches share one profile, how texts are sealed, and how texts and paths get into
 * system commands. The claims work on real temporary folders, mostly within this one process; only
 * the race starts separate ones, because it has to kill them. Keychains are small objects in
 * memory, so the system's own is never touched. Tests that use the disk remove their folder at the
 * end, after releasing or killing whoever holds the profile.
 */
import { spawn } from "node:child_process";
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test, vi } from "vitest";
import { notifyCommand, registerSchemes } from "./platform.ts";
import { createSecretBox } from "./secret-box.ts";
import { claimInstance } from "./single-instance.ts";

test("the second launch hands its arguments to the first, and a free profile is taken again", async () => {
  const profile = mkdtempSync(join(tmpdir(), "velmora-one-"));
  const heard: string[][] = [];
  const first = await claimInstance(profile, []);
  expect(first).toBeDefined();
  // The quote, the # and the ü would show if the handover split, escaped or encoded the arguments
  // wrongly.
  const link = 'velmora://pair#"ü';
  expect(await claimInstance(profile, [link])).toBeUndefined();
  // Registered only after the second launch has come and gone. The check follows without an await,
  // so a launch that came early must be kept and delivered during this very call.
  first?.onLaunch((argv) => heard.push(argv));
  expect(heard).toEqual([[link]]);

  first?.release();
  const next = await claimInstance(profile, []);
  expect(next).toBeDefined();
  next?.release();
  rmSync(profile, { recursive: true });
});

test("a copied profile is one of its own: neither takes the other's launches", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-copies-"));
  const [original, copy] = [join(folder, "original"), join(folder, "copy")];
  mkdirSync(original);
  const heard: string[][] = [];
  const first = await claimInstance(original, []);
  first!.onLaunch((argv) => heard.push(["original", ...argv]));
  // After it has received a launch, its address is surely in its folder.
  await claimInstance(original, ["1"]);
  // The holder is still running, so the copy also receives whatever it keeps in its folder,
  // including its address.
  cpSync(original, copy, { recursive: true });
  // Must not be undefined: the copied files point to a living holder, but it holds another folder.
  const second = await claimInstance(copy, []);
  second!.onLaunch((argv) => heard.push(["copy", ...argv]));
  await claimInstance(copy, ["2"]);
  // The original must still be reachable after the copy has its own holder.
  await claimInstance(original, ["3"]);
  expect(heard).toEqual([
    ["original", "1"],
    ["copy", "2"],
    ["original", "3"],
  ]);
  first!.release();
  second!.release();
  rmSync(folder, { recursive: true });
});

test("a damaged lock keeps nobody out", async () => {
  const profile = mkdtempSync(join(tmpdir(), "velmora-one-"));
  // 30 characters, 50 times: 1500 characters that no launch has written as a lock.
  writeFileSync(join(profile, "instance.lock"), "what a broken disk left behind".repeat(50));
  const claim = await claimInstance(profile, []);
  expect(claim).toBeDefined();
  claim?.release();
  rmSync(profile, { recursive: true });
});

test("of many launches at one moment one holds the profile, also after a crash and by other roads", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-race-"));
  const profile = join(folder, "profile");
  mkdirSync(profile);
  // The same folder under a second path. Launches by this road also get another XDG_RUNTIME_DIR
  // below, so neither the path nor that variable can be what identifies the profile.
  symlinkSync(profile, join(folder, "link"));
  const program = fileURLToPath(new URL("../../tests/stand-ins/claim-process.ts", import.meta.url));
  const launch = (road: string) => {
    const child = spawn(process.execPath, ["--no-warnings", program, join(folder, road)], {
      env: { ...process.env, ...(road === "link" && { XDG_RUNTIME_DIR: folder }) },
      stdio: ["ignore", "pipe", "inherit"],
    });
    // The first output settles it, and the later exit then changes nothing. A child that ends
    // silently gives "nothing", so the counts below fail instead of the test hanging.
    const said = new Promise<string>((resolve) => {
      child.stdout.once("data", (bytes: Buffer) => resolve(bytes.toString()));
      child.once("exit", () => resolve("nothing"));
    });
    return { child, said };
  };

  // Each round starts four processes: one must hold the profile, three must hand over. Rounds two
  // and three begin with what a killed holder left behind.
  for (let crash = 0; crash < 3; crash++) {
    const launches = ["profile", "link", "profile", "link"].map(launch);
    const said = await Promise.all(launches.map((each) => each.said));
    // Compared exactly, so the program has to print the word without a line break.
    const holders = launches.filter((_, at) => said[at] === "held");
    expect(holders).toHaveLength(1);
    expect(said.filter((word) => word === "handed over")).toHaveLength(3);
    // SIGKILL can't be caught, so the holder has no chance to release anything.
    holders[0]!.child.kill("SIGKILL");
  }
  rmSync(folder, { recursive: true });
});

test("a launch while the holder quits gets the profile after it", async () => {
  const profile = mkdtempSync(join(tmpdir(), "velmora-quit-"));
  const heard: string[][] = [];
  const first = await claimInstance(profile, []);
  first!.onLaunch((argv) => heard.push(argv));
  // This entry may appear only after the claim has resolved. The test needs a holder that can
  // already be found, or the late launch would have nobody to meet.
  await vi.waitFor(() => expect(readdirSync(profile)).toContain("instance"), 60_000);
  first!.retire();
  // Not awaited yet, so that the holder is released while this claim is still under way.
  const next = claimInstance(profile, ["late"]);
  first!.release();
  expect(await next).toBeDefined();
  // The retired holder must not get "late", since it would quit without acting on it.
  expect(heard).toEqual([]);
  (await next)?.release();
  rmSync(profile, { recursive: true });
});

test("what is sealed opens with the same keychain only", () => {
  // Each call has its own variable, which is null until a box stores its first key there.
  const keychain = () => {
    let secret: string | null = null;
    return { read: () => secret, write: (text: string) => void (secret = text) };
  };
  const mine = keychain();
  const sealed = createSecretBox(mine).seal("tøken");
  // Only the plain ASCII end is searched. In UTF-8 the ø takes two bytes, so the whole word would
  // be missing from the latin1 text even if nothing were encrypted.
  expect(Buffer.from(sealed).toString("latin1")).not.toContain("ken");
  // The next run finds the key that the first one stored.
  expect(createSecretBox(mine).unseal(sealed)).toBe("tøken");
  // The empty keychain gets a fresh key, and with that the authentication tag doesn't match.
  expect(() => createSecretBox(keychain()).unseal(sealed)).toThrow();
});

test("a machine without a keychain, or with one that forgets, says so", () => {
  const broken = () => {
    throw new Error("no service");
  };
  // One keychain throws when written to. The other accepts the key, but reading it back still
  // gives null.
  for (const write of [broken, () => {}]) {
    const box = createSecretBox({ read: () => null, write });
    expect(box.available()).toBe(false);
    // available() has already failed once, so seal() throws the error remembered from then.
    expect(() => box.seal("x")).toThrow("No keychain is available.");
  }
});

test("texts from outside stay data in the platform's commands", () => {
  const evil = `'; & "$(calc)`;
  for (const platform of ["darwin", "win32", "linux"] as const) {
    const { args } = notifyCommand(evil, evil, platform);
    // Keeps only the arguments that are run as code: "-e" and the script on macOS, all of them on
    // Windows. On Linux none is code, so there is nothing to search.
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
    // The last argument replaces `launch`, so the machine's real link settings stay as they are.
    registerSchemes(
      ["velmora"],
      { program: "/opt/my apps/node", args: ['/a"b/100%.ts'] },
      ({ args }) => ran.push(args.join(" ")),
    );
    expect(ran).toEqual(["default velmora-links.desktop x-scheme-handler/velmora"]);
    const entry = readFileSync(join(home, "applications/velmora-links.desktop"), "utf8");
    // The literal doubles each backslash, so the file has two before the quote. The space needs no
    // escape within the quotes.
    expect(entry).toContain('Exec="/opt/my apps/node" "/a\\\\"b/100%%.ts" %u\n');
    expect(entry).toContain("MimeType=x-scheme-handler/velmora;");
  } finally {
    // Assigning undefined to a variable of process.env would store the text "undefined", so it has
    // to be deleted.
    if (before === undefined) delete process.env.XDG_DATA_HOME;
    else process.env.XDG_DATA_HOME = before;
    rmSync(home, { recursive: true });
  }
});
