// How long other requests of the window wait while words are written beside a large picture,
// against the same words in a note without one.

import type { AssistantBridge } from "../bridge/api.ts";
import { openApplication, startServer } from "../tests/e2e/application.ts";
import { median, type Measured } from "./measure.ts";

declare const assistant: AssistantBridge;

const PICTURE_LETTERS = 5_000_000;
const ROUNDS = 15;
const MORE_WAIT_MS = 50;

export default async function measurePictures(): Promise<Measured[]> {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  await app.page.evaluate(makeNotes, PICTURE_LETTERS);
  const [floors, times]: [number[], number[]] = [[], []];
  // In turn, so that whatever else the machine does falls on both.
  for (let round = 0; round < ROUNDS; round++) {
    floors.push(await app.page.evaluate(waitBeside, "plain"));
    times.push(await app.page.evaluate(waitBeside, "picture"));
  }
  return [
    {
      name: "waiting for words beside a picture, of 50 ms more",
      floorMs: median(floors) + MORE_WAIT_MS,
      ms: median(times),
      aim: 1,
    },
  ];
}

async function makeNotes(letters: number): Promise<void> {
  const picture = `![](data:image/png;base64,${"iVBORw0K".repeat(letters / 8)})`;
  for (const [id, body] of Object.entries({ plain: "", picture })) {
    await assistant.docsCreate({ id, type: "note", title: id, body });
  }
}

/** The longest that another request takes from a save until the screen has read the note again. */
async function waitBeside(id: string): Promise<number> {
  const [note] = await assistant.docsList({ ids: [id] });
  const baseBody = note!.body;
  let waitedMs = 0;
  let isSaved = false;
  const saved = assistant
    .docsUpdate(id, { body: `${baseBody} word`, baseBody })
    .then(() => assistant.docsList({ ids: [id] }))
    .finally(() => (isSaved = true));
  while (!isSaved) {
    const from = performance.now();
    await assistant.workspaceState();
    waitedMs = Math.max(waitedMs, performance.now() - from);
  }
  await saved;
  return waitedMs;
}
