/*
 * Runs the update engine against a real HTTP server on this machine, with real tar archives and
 * folders and a signing key made for the run. `publish` fills the map from which the server
 * answers, and `anEngine` builds an engine that reads this feed and notes its events as short
 * texts. The tests share one server, one archive and one temporary folder, so the hook before each
 * test empties the map and puts back an installed version 1.9.0.
 */
import { execFileSync } from "node:child_process";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { FeedUpdateEngine, signedText } from "./update-engine.ts";

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const folder = mkdtempSync(join(tmpdir(), "velmora-update-"));
/**
 * Maps a request path to the body of its answer. A path that isn't in it gets a 404.
 */
const answers = new Map<string, string | Buffer>();
let server: Server;
let feed: string;
let archive: Buffer;

beforeAll(async () => {
  const release = join(folder, "release");
  mkdirSync(release);
  writeFileSync(join(release, "version.txt"), "2.0.0");
  // Packs the contents of the folder, not the folder itself, so version.txt ends up directly in
  // the installed folder.
  archive = execFileSync("tar", ["-czf", "-", "-C", release, "."]);
  server = createServer((request, response) => {
    const answer = answers.get(request.url ?? "");
    response.writeHead(answer ? 200 : 404).end(answer);
  });
  // Port 0 lets the system choose a free port, so the feed's address is known only after this.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  feed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed`;
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

beforeEach(() => {
  answers.clear();
  // An installation leaves a link "app" and a folder such as "app.x1Y2z3", so the pattern goes by
  // the beginning of the name.
  for (const name of readdirSync(folder).filter((name) => /^(app|cache)/.test(name))) {
    rmSync(join(folder, name), { recursive: true, force: true });
  }
  mkdirSync(join(folder, "app"));
  writeFileSync(join(folder, "app/version.txt"), "1.9.0");
});

interface Published {
  version?: string;
  /**
   * The version in the signature, if it should differ from the announced one.
   */
  signedVersion?: string;
  file?: Buffer;
}

function publish({ version = "2.0.0", signedVersion, file = archive }: Published = {}) {
  // The hash is that of the real archive even if `file` is something else. The signature then
  // still fits, and only the downloaded bytes give the swap away.
  const sha512 = createHash("sha512").update(archive).digest("base64");
  const signature = sign(
    null,
    Buffer.from(signedText(signedVersion ?? version, sha512)),
    privateKey,
  );
  answers.set("/feed/update.tar.gz", file);
  answers.set(
    `/feed/latest-${process.platform}-${process.arch}.json`,
    JSON.stringify({
      version,
      releaseNotes: "Better",
      url: "update.tar.gz",
      sha512,
      signature: signature.toString("base64"),
    }),
  );
}

interface EngineOptions {
  key?: string | undefined;
  secure?: boolean;
  installFolder?: string;
}

function anEngine(options: EngineOptions = {}) {
  // The default replaces only undefined. An empty key reaches the engine as it is and counts as no
  // key.
  const { key = publicKey.export({ type: "spki", format: "pem" }).toString() } = options;
  const relaunched: string[] = [];
  const engine = new FeedUpdateEngine({
    currentVersion: "1.9.0",
    publicKey: key,
    cacheFolder: join(folder, "cache"),
    installFolder: options.installFolder ?? join(folder, "app"),
    relaunch: () => relaunched.push("again"),
  });
  const heard: string[] = [];
  engine.on("update-available", ({ version }) => heard.push(`available ${version}`));
  engine.on("update-not-available", ({ version }) => heard.push(`none after ${version}`));
  engine.on("update-downloaded", ({ version }) => heard.push(`downloaded ${version}`));
  engine.on("error", ({ message }) => heard.push(message));
  // The file doesn't exist, so this call only turns on development mode, without which the engine
  // refuses the server's http address.
  if (!options.secure) engine.useDevelopmentConfig(join(folder, "none.yml"));
  engine.setFeed(feed);
  const installed = () => readFileSync(join(folder, "app/version.txt"), "utf8");
  return { engine, heard, relaunched, installed };
}

test("a newer version downloads by itself and is there after the application quits", async () => {
  publish();
  const { engine, heard, relaunched, installed } = anEngine();
  engine.autoDownload = true;
  engine.autoInstallOnAppQuit = true;
  await engine.checkForUpdates();
  // The check doesn't wait for the download that it starts, hence the polling.
  await expect.poll(() => heard).toEqual(["available 2.0.0", "downloaded 2.0.0"]);
  expect(installed()).toBe("1.9.0");
  await engine.installWaiting();
  expect(installed()).toBe("2.0.0");
  expect(relaunched).toEqual([]);
  expect(existsSync(join(folder, "app.old"))).toBe(false);
});

test("installing on request quits the application and starts it again", async () => {
  publish();
  const { engine, relaunched, installed } = anEngine();
  // Automatic installation is off here, so only the request made by `quitAndInstall` lets
  // `installWaiting` go on.
  engine.onQuitRequest(() => void engine.installWaiting());
  await engine.checkForUpdates();
  await engine.downloadUpdate();
  engine.quitAndInstall({ relaunch: true });
  await expect.poll(() => relaunched).toEqual(["again"]);
  expect(installed()).toBe("2.0.0");
});

test("the next update changes only where the link leads, and leaves nothing behind", async () => {
  publish();
  const { engine, installed } = anEngine();
  engine.autoInstallOnAppQuit = true;
  // The engine still takes 1.9.0 for the current version, so 2.0.0 is newer in both rounds. The
  // first round turns the folder into a link, the second replaces that link.
  for (let update = 0; update < 2; update++) {
    await engine.checkForUpdates();
    await engine.downloadUpdate();
    await engine.installWaiting();
    expect(installed()).toBe("2.0.0");
  }
  expect(lstatSync(join(folder, "app")).isSymbolicLink()).toBe(true);
  // The link and the one folder it leads to; the folder of the first round must be gone.
  expect(readdirSync(folder).filter((name) => name.startsWith("app"))).toHaveLength(2);
});

test("where nothing can be installed, nothing is downloaded, and the user is told", async () => {
  publish();
  const { engine, heard } = anEngine({ installFolder: join(folder, "missing/app") });
  await engine.checkForUpdates();
  await expect(engine.downloadUpdate()).rejects.toThrow(/download page/);
  expect(heard.at(-1)).toContain("Version 2.0.0 is out");
});

test("what was downloaded before is used again", async () => {
  publish();
  const first = anEngine().engine;
  await first.checkForUpdates();
  await first.downloadUpdate();
  // The feed still announces 2.0.0, but its archive now gets a 404, so the second engine can only
  // succeed with the cached file.
  answers.delete("/feed/update.tar.gz");
  const { engine, installed } = anEngine();
  engine.autoInstallOnAppQuit = true;
  await engine.checkForUpdates();
  await engine.downloadUpdate();
  await engine.installWaiting();
  expect(installed()).toBe("2.0.0");
});

test("the version that runs already is no update", async () => {
  publish({ version: "1.9.0" });
  const { engine, heard } = anEngine();
  await engine.checkForUpdates();
  expect(heard).toEqual(["none after 1.9.0"]);
});

const refused = [
  {
    name: "an archive that is not the signed one",
    release: { file: Buffer.from("something else") },
    error: "The downloaded update is damaged.",
  },
  {
    name: "an old archive offered as a new version",
    release: { signedVersion: "1.0.0" },
    error: "The update is not signed by the maker of this application.",
  },
  {
    name: "anything, when the build has no key",
    release: {},
    key: "",
    error: "This build has no key to check updates with.",
  },
];
for (const { name, release, key, error } of refused) {
  test(`it refuses ${name}`, async () => {
    publish(release);
    const { engine, heard, installed } = anEngine({ key });
    // The check passes even for these releases, because key, signature and hash are examined only
    // by the download.
    await engine.checkForUpdates();
    await expect(engine.downloadUpdate()).rejects.toThrow(error);
    expect(heard).toEqual(["available 2.0.0", error]);
    engine.autoInstallOnAppQuit = true;
    // The failed download left no archive to install, so this returns early although automatic
    // installation is on.
    await engine.installWaiting();
    expect(installed()).toBe("1.9.0");
  });
}

test("a release reads no feed over plain http", async () => {
  publish();
  const { engine } = anEngine({ secure: true });
  await expect(engine.checkForUpdates()).rejects.toThrow("must be an https address");
});
