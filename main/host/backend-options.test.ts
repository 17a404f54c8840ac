/*
 * Checks how a workspace's backend is tied to the desktop: the texts and sounds of notifications,
 * the questions about scripts, and the switches read from the environment. Each test builds its
 * options through `options()`, with an in-memory shell that records notifications and questions,
 * and a list that records sounds. A test overrides just the surroundings it is about.
 */
import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Document } from "../../shared/documents.ts";
import { MemoryShell } from "../../tests/stand-ins/memory-shell.ts";
import { buildBackendOptions, type BackendSurroundings } from "./backend-options.ts";
import { SettingsStore } from "../workspaces/settings-store.ts";

let dataDir: string;
let shell: MemoryShell;
let played: [string | undefined, boolean][];
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), "options-"));
  shell = new MemoryShell();
  played = [];
});
afterEach(() => rmSync(dataDir, { recursive: true }));

function options(surroundings: Partial<BackendSurroundings> = {}) {
  const settings = new SettingsStore(join(dataDir, "settings.json"), VELMORA_SERVER_URL);
  // The two chimes differ, so a recorded sound tells whether the alarm's or the timer's was taken.
  settings.update({ lastChimes: { alarm: "summit", timer: "ding" } });
  const pendingDb = () => join(dataDir, "pending.db");
  const workspace = { id: "w", dataDir, settings, pendingDb, hadOthers: () => false };
  return buildBackendOptions(workspace, {
    shell,
    accountManager: {} as BackendSurroundings["accountManager"],
    workspaceTools: {} as BackendSurroundings["workspaceTools"],
    chimes: { playAlarmSound: async (id, ringing) => void played.push([id, ringing]) },
    isWindowless: () => false,
    environment: {},
    isShared: () => false,
    ...surroundings,
  });
}

/**
 * `shown` is the heading and text of the notification, `sound` the chime and whether it rings. A
 * job borrows the timer's chime but doesn't ring.
 */
const effects = [
  { type: "timer", title: "Tea", shown: ["Timer", "Tea"], sound: ["ding", true] },
  { type: "timer", title: "", shown: ["Timer", "Timer finished."], sound: ["ding", true] },
  {
    type: "timer",
    title: "Soup",
    body: "Missed",
    shown: ["Soup", "Missed"],
    sound: ["ding", true],
  },
  { type: "alarm", title: "Wake up", shown: ["Wake up", "Alarm"], sound: ["summit", true] },
  { type: "job", title: "Backup", shown: ["Backup", "Scheduled job ran."], sound: ["ding", false] },
  {
    type: "job",
    title: "Ring the plumber",
    data: { prompt: "Remind the user" },
    shown: ["Ring the plumber", "Read more in Chat."],
    sound: ["ding", false],
  },
];
for (const { type, title, body = "", data = {}, shown, sound } of effects) {
  test(`a ${type} called "${title}" shows ${shown.join(", ")} and sounds`, () => {
    // `data` names no sound in these cases, so the chime comes from `lastChimes`.
    const document = { type, title, body, data } as unknown as Document;
    options().fireEffects(["system-notification", "sound"], document);
    expect(shell.notifications).toEqual([{ title: shown[0], body: shown[1] }]);
    expect(played).toEqual([sound]);
  });
}

const request = {
  scriptName: "tidy",
  description: "Sorts notes",
  grant: { tools: [], docTypes: [], network: [] },
  expansions: ["tool note_update", "all spaces"],
};

const inWindow = async () => true;

test("without a window the question comes in a box, and only Allow allows", async () => {
  let isWindowless = true;
  const { confirmGrant } = options({ isWindowless: () => isWindowless });
  // Buttons count from 0, so 1 is Cancel.
  shell.answers.button = 1;
  expect(await confirmGrant(request, inWindow)).toBe(false);
  expect(shell.questions[0]).toEqual({
    message: 'Allow script "tidy" these capabilities?',
    detail: "Sorts notes\n\nIt is asking for:\n  •  tool note_update\n  •  all spaces",
    buttons: ["Allow", "Cancel"],
  });

  // The same `confirmGrant` now asks in the window, because it looks for a window at each question
  // and not when it is built. The box still has its one question from before.
  isWindowless = false;
  expect(await confirmGrant(request, inWindow)).toBe(true);
  expect(shell.questions).toHaveLength(1);
});

test("whoever wrote a script can't write the question about it", async () => {
  // The description imitates the heading and list of the real question, reverses letters with
  // U+202E, and tries to push the rest away with 900 empty lines.
  const fake = `Sorts notes\n\nIt is asking for:\n  •  \u202enothing${"\n".repeat(900)}${"x".repeat(900)}`;
  const expansions = ["network access to evil.example\n  •  nothing"];
  const { confirmGrant } = options({ isWindowless: () => true });
  await confirmGrant({ ...request, description: fake, expansions }, inWindow);
  const lines = shell.questions[0]!.detail!.split("\n");
  // The description, an empty line, the heading and one expansion: the line breaks inside the
  // texts have become spaces.
  expect(lines).toHaveLength(4);
  expect(lines[0]).toMatch(/^Sorts notes It is asking for: • nothing x+…$/);
  expect(lines[0]!.length).toBeLessThan(600);
  expect(lines[3]).toBe("  •  network access to evil.example • nothing");
});

test("the example plugin and the poll floor come from the environment", () => {
  expect(options()).not.toHaveProperty("plugins");
  // “soon” is not a number, so the interval is left out and not passed on as NaN.
  const set = { ASSISTANT_EXAMPLE_PLUGINS: "1", ASSISTANT_SYNC_INTERVAL_MS: "soon" };
  expect(options({ environment: set }).plugins).toHaveLength(1);
  expect(options({ environment: set })).not.toHaveProperty("syncIntervalMs");
});
