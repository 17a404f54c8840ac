// Compares a profile with many years of use with one of a few weeks: how long it takes to open the
// screens that list everything, and how long other requests wait while a document is written.
// npm run bench -- years-of-use

import { cpSync } from "node:fs";
import type { AssistantBridge } from "../bridge/api.ts";
import {
  newProfile,
  openApplication,
  startServer,
  waitFor,
  type OpenApplication,
  type OwnApplication,
} from "../tests/e2e/application.ts";
import {
  fillWorkspace,
  workspaceFolders,
  YEARS_OF_USE,
  type Amounts,
} from "../tests/stand-ins/full-workspace.ts";
import { median, timed, type Measured } from "./measure.ts";

declare const assistant: AssistantBridge;

const A_FEW_WEEKS: Amounts = { notes: 50, conversations: 50, todos: 50, events: 50 };
/** Opening a screen takes about one frame, so it has to be measured many times. */
const ROUNDS = 25;
const MORE_WAIT_MS = 50;

/** The name of each screen, and an element that is there once it can be used. */
const SCREENS = [
  { name: "Notes", ready: ".notes:has(.notebook-row):has(.ProseMirror)" },
  { name: "Chat", ready: ".chat-row" },
  { name: "To-dos", ready: ".todo-line" },
  { name: "Calendar", ready: ".span-bar" },
  { name: "Home", ready: ".home-row" },
];

/** The screen from which the others are opened. */
const ELSEWHERE = { name: "Connections", ready: ".connections" };

export default async function measureYearsOfUse(): Promise<Measured[]> {
  await using server = await startServer();
  const first = await openApplication({ environment: server.settings });
  await first.signIn();
  await first.close();

  const open = async (amounts: Amounts) => {
    const profile = newProfile();
    cpSync(first.profile, profile, { recursive: true });
    for (const folder of workspaceFolders(profile)) fillWorkspace(folder, amounts);
    const start = async () => {
      const app = await openApplication({ profile, environment: server.settings });
      await waitFor(() =>
        app.page
          .evaluate(() => assistant.docsList({ type: "note", limit: 1 }))
          .catch(() => undefined),
      );
      return app;
    };
    // The first start creates the search index, which no later one has to do.
    let built!: OwnApplication;
    firstStarts.push(await timed(async () => (built = await start())));
    await built.close();
    return start();
  };
  const firstStarts: number[] = [];
  await using few = await open(A_FEW_WEEKS);
  await using many = await open(YEARS_OF_USE);
  const [floorMs, ms] = firstStarts as [number, number];
  const rows: Measured[] = [{ name: "first start with years of documents", floorMs, ms, aim: 1.5 }];
  for (const screen of SCREENS) {
    const { floorMs, ms } = await openScreen(screen, few, many);
    rows.push({ name: `opening ${screen.name} after years of use`, floorMs, ms, aim: 2 });
  }
  const wait = {
    name: "waiting for another's write, of 50 ms more",
    floorMs: (await longestWait(few)) + MORE_WAIT_MS,
    ms: await longestWait(many),
    aim: 1,
  };
  return [...rows, wait];
}

const OPEN_SCREEN = `
  globalThis.openScreen = async ({ name, ready }) => {
    const from = performance.now();
    document.querySelector('nav [aria-label="' + name + '"]').click();
    while (!document.querySelector(ready)) await new Promise((resolve) => setTimeout(resolve, 2));
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - from;
  };
`;

/**
 * The time from the click until the screen is complete and the page is free again. The two profiles
 * are measured alternately, so that other work on the machine affects both.
 */
async function openScreen(
  screen: (typeof SCREENS)[number],
  few: OpenApplication,
  many: OpenApplication,
): Promise<{ floorMs: number; ms: number }> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    for (const [index, { page }] of [few, many].entries()) {
      await page.evaluate(OPEN_SCREEN);
      await page.evaluate(`openScreen(${JSON.stringify(ELSEWHERE)})`);
      await page.waitForTimeout(200);
      times[index]!.push(await page.evaluate<number>(`openScreen(${JSON.stringify(screen)})`));
    }
  }
  return { floorMs: median(times[0]), ms: median(times[1]) };
}

/** Sends requests all the time while a note is written, with the notebook open. */
async function longestWait({ page }: OpenApplication): Promise<number> {
  await page.evaluate(`openScreen(${JSON.stringify(SCREENS[0])})`);
  await page.waitForTimeout(1000);
  return page.evaluate(async () => {
    const [note] = await assistant.docsList({ type: "note", limit: 1 });
    const longest: number[] = [];
    for (let round = 0; round < 7; round++) {
      let waited = 0;
      const until = performance.now() + 600;
      void assistant.docsUpdate(note!.id, { body: `${note!.body} ${round}` });
      while (performance.now() < until) {
        const from = performance.now();
        await assistant.workspaceState();
        waited = Math.max(waited, performance.now() - from);
      }
      longest.push(waited);
    }
    return longest.sort((a, b) => a - b)[3]!;
  });
}
