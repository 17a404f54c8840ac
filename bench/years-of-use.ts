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
import { compare, median, startAsking, timed, type Measured } from "./measure.ts";

declare const assistant: AssistantBridge;

const A_FEW_WEEKS: Amounts = { notes: 50, conversations: 50, todos: 50, events: 50 };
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
    // Opening a screen takes about one frame, so it has to be measured many times.
    const options = { name: `opening ${screen.name} after years of use`, rounds: 25, aim: 2 };
    const open = (app: OpenApplication) => () => openScreen(screen, app);
    rows.push(await compare(options, open(few), open(many)));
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

/** The time from the click until the screen is complete and the page is free again. */
async function openScreen(
  screen: (typeof SCREENS)[number],
  { page }: OpenApplication,
): Promise<number> {
  await page.evaluate(OPEN_SCREEN);
  await page.evaluate(`openScreen(${JSON.stringify(ELSEWHERE)})`);
  await page.waitForTimeout(200);
  return page.evaluate<number>(`openScreen(${JSON.stringify(screen)})`);
}

/** Sends requests all the time while a note is written, with the notebook open. */
async function longestWait({ page }: OpenApplication): Promise<number> {
  await page.evaluate(`openScreen(${JSON.stringify(SCREENS[0])})`);
  await page.waitForTimeout(1000);
  const longest: number[] = [];
  for (let round = 0; round < 7; round++) {
    const stop = await page.evaluateHandle(startAsking);
    await page.evaluate(async (round) => {
      const [note] = await assistant.docsList({ type: "note", limit: 1 });
      await assistant.docsUpdate(note!.id, { body: `${note!.body} ${round}` });
    }, round);
    await page.waitForTimeout(600);
    longest.push(await stop.evaluate((stop) => stop()));
  }
  return median(longest);
}
