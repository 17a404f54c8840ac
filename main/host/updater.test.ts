import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { UpdateStatus } from "../../shared/app.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { MemoryUpdateEngine } from "../../tests/stand-ins/memory-shell.ts";
import { createUpdater, type UpdaterOptions } from "./updater.ts";

const folder = mkdtempSync(join(tmpdir(), "velmora-updater-"));
afterAll(() => rmSync(folder, { recursive: true }));

function anUpdater(options: Partial<UpdaterOptions> & { packaged?: boolean } = {}) {
  const engine = new MemoryUpdateEngine();
  const clock = controlledClock("2024-01-01T12:00:00Z");
  const emitted: UpdateStatus[] = [];
  const opened: string[] = [];
  let loads = 0;
  const { packaged = true, ...rest } = options;
  const updater = createUpdater((status) => emitted.push(status), {
    app: { version: "1.0.0", packaged, folder, resources: folder },
    loadEngine: () => {
      loads++;
      return engine;
    },
    openExternal: (url) => opened.push(url),
    environment: {},
    now: clock.now,
    timers: clock.timers,
    ...rest,
  });
  return { updater, engine, clock, emitted, opened, loads: () => loads };
}

test("a run from the sources without a feed never touches the engine", async () => {
  const { updater, clock, loads } = anUpdater({
    packaged: false,
    environment: { ASSISTANT_APP_VERSION: "0.0.7" },
  });
  updater.start();
  await clock.advance(30_000);
  const status = await updater.download();
  expect(status).toMatchObject({ phase: "unsupported", currentVersion: "0.0.7" });
  expect([loads(), clock.armed]).toEqual([0, 0]);
});

test("a run from the sources with a feed uses it, without its last slashes", async () => {
  const { updater, engine } = anUpdater({
    packaged: false,
    environment: { ASSISTANT_UPDATE_FEED: "http://127.0.0.1:1/feed//" },
  });
  await updater.check();
  expect(engine.feed).toBe("http://127.0.0.1:1/feed");
  expect(readFileSync(join(folder, "dev-app-update.yml"), "utf8")).toBe(
    "provider: generic\nurl: http://127.0.0.1:1/feed\nupdaterCacheDirName: velmora-updater-dev\n",
  );
});

test("an update goes from the first check to its installation, every step told whole", async () => {
  const { updater, engine, clock, emitted } = anUpdater();
  engine.onCheck = () => {
    engine.emit("checking-for-update", undefined);
    engine.emit("update-available", {
      version: "2.0.0",
      releaseNotes: [{ note: "A" }, { version: "1.5" }, { note: "B" }],
    });
  };
  updater.start();
  updater.start();
  await clock.advance(15_000);
  expect(updater.status()).toEqual({
    phase: "available",
    currentVersion: "1.0.0",
    latestVersion: "2.0.0",
    notes: "A\n\nB",
    percent: null,
    error: null,
    readyToInstall: false,
    checkedAt: "2024-01-01T12:00:15.000Z",
  });
  expect(() => updater.installNow()).toThrow("No update has finished downloading yet.");

  engine.emit("download-progress", { percent: 99.7 });
  expect(updater.status()).toMatchObject({ phase: "downloading", percent: 99 });
  engine.emit("update-downloaded", {});
  expect(updater.status()).toMatchObject({
    phase: "downloaded",
    latestVersion: "2.0.0",
    notes: "A\n\nB",
    percent: 100,
    readyToInstall: true,
  });
  expect(emitted.at(-1)).toEqual(updater.status());

  // Nothing more is asked of the feed, not even by the next regular check.
  await clock.advance(21_600_000);
  await updater.download();
  updater.installNow();
  expect(engine.calls).toEqual(["check"]);
  await clock.advance(100);
  expect(engine.calls).toEqual(["check", "install and relaunch"]);
});

test("a download asked for first checks, and stops when there is nothing newer", async () => {
  const { updater, engine } = anUpdater();
  engine.onCheck = () => engine.emit("update-not-available", {});
  expect(await updater.download()).toMatchObject({ phase: "uptodate", latestVersion: "1.0.0" });
  expect(engine.calls).toEqual(["check"]);
});

test("a failure shows its message once, and the next check clears it", async () => {
  const { updater, engine, emitted } = anUpdater();
  engine.onCheck = () => {
    engine.emit("error", new Error("offline"));
    throw new Error("offline");
  };
  expect(await updater.check()).toMatchObject({ phase: "error", error: "offline", percent: null });
  expect(emitted).toHaveLength(1);
  expect(await updater.download()).toMatchObject({ phase: "error", error: "offline" });
  expect(engine.calls).not.toContain("download");
  engine.onCheck = () => engine.emit("update-not-available", { version: "1.0.0" });
  expect(await updater.check()).toMatchObject({ phase: "uptodate", error: null });
});
