// Measures how much memory stays in use after two hours of mixed use, simulated in minutes. The
// second hour should add almost nothing. Each round opens every screen and leaves the documents as
// they were.
// npm run bench -- memory ROUNDS=200 simulates more than the usual hour

import type { CDPSession, Page } from "playwright-core";
import { WebSocket } from "ws";
import type { AssistantBridge } from "../bridge/api.ts";
import { openApplication, startServer } from "../tests/e2e/application.ts";
import { startModelServer } from "../tests/stand-ins/model-server.ts";
import type { Measured } from "./measure.ts";

/**
 * Starts a model server, an account server and the application, then drives the screens with
 * Playwright as a user would. The host's memory is read through its Node debugger, the page's
 * through a DevTools session. Three runs follow each other on the same application: a warm-up
 * whose sizes are dropped, a first hour that serves as the floor, and a second hour that is
 * compared with it.
 */
declare const assistant: AssistantBridge;

/**
 * Rounds in each of the two simulated hours. By default 10 + 60 + 60 rounds run; ROUNDS=200 makes
 * it 10 + 200 + 200.
 */
const ROUNDS_OF_AN_HOUR = Number(process.env.ROUNDS ?? 60);
/** After these rounds, all screens have been loaded and the caches are full. */
const FIRST_ROUNDS = 10;
/**
 * The second hour may end at most a tenth higher: 220 MB after a first hour that ended at 200 MB.
 */
const AIM = 1.1;

export default async function measureMemory(): Promise<Measured[]> {
  const model = await startModelServer();
  // `await using` disposes in reverse order, so the application ends before the server that it
  // talks to.
  await using server = await startServer({
    ACCOUNT_SERVER_MODEL_URL: model.url,
    ACCOUNT_SERVER_MODEL: "stand-in",
  });
  // Port 0 lets the system choose a free port. Node then prints the debugger's address, which is
  // read from the application's output below.
  await using app = await openApplication({
    environment: { ...server.settings, NODE_OPTIONS: "--inspect=127.0.0.1:0" },
  });
  await app.signIn();
  const { page } = app;
  await page.evaluate(async () => {
    const line = "We met by the river and talked about the garden.\n\n";
    for (const title of ["Long", "Short"]) {
      // The line has 50 characters, so the notes have 30,000 and 150. useEverything finds them by
      // these titles, and it also needs the list.
      const body = line.repeat(title === "Long" ? 600 : 3);
      await assistant.docsCreate({ type: "note", title, body });
    }
    await assistant.docsCreate({ type: "list", title: "Shopping", data: { items: [] } });
  });
  const host = await inspect(/ws:\/\/\S+/.exec(app.output())![0]);
  const session = await page.context().newCDPSession(page);

  const use = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) await useEverything(page);
    // Both hours are measured on the same screen; otherwise its own elements and listeners would
    // change the result.
    await page.locator("nav").first().getByRole("button", { name: "Home" }).click();
    // By then, saving, syncing and indexing have finished.
    await page.waitForTimeout(5000);
    const sizes = { host: await host.usedMb(), ...(await sizesOf(session)) };
    if (process.env.ROUNDS) console.log(sizes);
    return sizes;
  };
  await use(FIRST_ROUNDS);
  const first = await use(ROUNDS_OF_AN_HOUR);
  const second = await use(ROUNDS_OF_AN_HOUR);
  host.close();
  await model.close();
  // The fields named after milliseconds hold megabytes or a count here, which is what the unit is
  // for.
  const row = (name: string, unit: string, key: keyof typeof first): Measured => ({
    name: `${name} after two hours`,
    floorMs: first[key],
    ms: second[key],
    aim: AIM,
    unit,
  });
  return [
    row("memory of the host", "MB", "host"),
    row("memory of the page", "MB", "page"),
    row("listeners held by the page", "", "listeners"),
  ];
}

/**
 * One round of use. It expects the notes "Long" and "Short" and one list, and has to remove
 * whatever it adds: leftovers would grow with the rounds and look like a leak.
 */
async function useEverything(page: Page): Promise<void> {
  const open = (name: string) =>
    page.locator("nav").first().getByRole("button", { name, exact: true }).click();
  const main = page.getByRole("main").first();
  const press = (name: string) => main.getByRole("button", { name, exact: true }).first().click();
  const { keyboard } = page;

  await open("Notes");
  for (const title of ["Long", "Short"]) {
    await main.getByRole("treeitem").filter({ hasText: title }).click();
    await main.getByRole("textbox", { name: "Note text" }).click({ position: { x: 60, y: 30 } });
    await keyboard.type("some words ");
    // Without the undo, each round would leave 11 more characters in both notes.
    await keyboard.press("Control+z");
  }
  await open("To-dos");
  await press("+ New to-do");
  await keyboard.type("Milk");
  await keyboard.press("Enter");
  await main.getByLabel("Milk: mark done").click();
  await open("Lists");
  await main.getByLabel("Add item").fill("Bread");
  await keyboard.press("Enter");
  await open("Calendar");
  for (const mode of ["Week", "Agenda", "Month"]) {
    await main.getByRole("radio", { name: mode }).click();
  }
  await press("+ New event");
  await keyboard.type("Dentist");
  await keyboard.press("Enter");
  // The next click has to wait until the dialog is gone.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await open("Alarm / Timer");
  await press("5 min");
  await press("Start timer");
  await press("Stop");
  for (const screen of ["Chat", "Connections", "Settings", "Account", "Home"]) await open(screen);

  const chat = page.getByRole("complementary", { name: "Assistant" });
  await chat.getByRole("button", { name: "+ New" }).click();
  await chat.getByRole("textbox", { name: "Message the assistant" }).fill("Hello");
  await keyboard.press("Enter");
  // Both the answer and the Send button have to be there before the chat is deleted.
  await chat.getByText("You said: Hello").waitFor();
  await chat.getByRole("button", { name: "Send" }).waitFor();
  await open("Chat");
  await main.getByLabel("Delete chat").first().click();
  // The locator stands for every remaining chat, so this passes only once none is left.
  await main.getByLabel("Delete chat").waitFor({ state: "detached" });
  // Clears up through the bridge rather than the screens. The list is emptied, not deleted,
  // because the next round adds "Bread" to it again; its other data is kept.
  await page.evaluate(async () => {
    for (const type of ["todo", "event", "timer"]) {
      for (const { id } of await assistant.docsList({ type })) await assistant.docsDelete(id);
    }
    const [list] = await assistant.docsList({ type: "list" });
    await assistant.docsUpdate(list!.id, { data: { ...list!.data, items: [] } });
  });
}

/** The memory in use, after garbage collection. */
async function sizesOf(session: CDPSession) {
  await session.send("Performance.enable");
  // Repeated, since one collection can release objects that only the next one is able to free.
  for (let times = 0; times < 3; times++) await session.send("HeapProfiler.collectGarbage");
  const { metrics } = await session.send("Performance.getMetrics");
  // A missing metric gives NaN, which can't be mistaken for a small size.
  const valueOf = (name: string) => metrics.find((metric) => metric.name === name)?.value ?? NaN;
  return {
    page: valueOf("JSHeapUsedSize") / 2 ** 20,
    listeners: valueOf("JSEventListeners"),
  };
}

/** Reads the host's memory through its debugger, which can first collect the garbage. */
async function inspect(address: string) {
  const socket = new WebSocket(address);
  // The ws library throws if something is sent before the connection is open.
  await new Promise((resolve) => socket.once("open", resolve));
  const answers = new Map<number, (result: unknown) => void>();
  socket.on("message", (text: Buffer) => {
    const { id, result } = JSON.parse(text.toString()) as { id: number; result: unknown };
    // Answers are matched to requests by id. Events of the debugger have no id, find no entry and
    // are ignored.
    answers.get(id)?.(result);
  });
  let last = 0;
  const send = (method: string, params = {}) =>
    new Promise<unknown>((resolve) => {
      // The executor runs at once, so `last` is still this request's id in the line below. The
      // first request gets 1.
      answers.set(++last, resolve);
      socket.send(JSON.stringify({ id: last, method, params }));
    });
  return {
    async usedMb() {
      for (let times = 0; times < 3; times++) await send("HeapProfiler.collectGarbage");
      // The resident size covers the whole process, including buffers and native memory, whereas
      // the page's figure is its JavaScript heap alone.
      const expression = "process.memoryUsage().rss";
      const answer = (await send("Runtime.evaluate", { expression })) as {
        result: { value: number };
      };
      return answer.result.value / 2 ** 20;
    },
    close: () => socket.close(),
  };
}
