// A long day in a household: Ada has a laptop and a desktop, and Ben has a computer. They share one
// workspace, and Ada has another one with a password. They also use a calendar, a tool server and a
// model. Computers are killed, sleep and lose their connection. In the evening everything has to be
// in its place exactly once.

import { globSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { localDateKey } from "../../shared/time.ts";
import { startTimer } from "../../shared/timers.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { connectGoogle, startGoogleCalendar } from "../stand-ins/google-calendar.ts";
import { startModelServer } from "../stand-ins/model-server.ts";
import {
  handKeyOver,
  newProfile,
  openApplication,
  say,
  waitFor,
  type OpenApplication,
} from "./application.ts";

declare const assistant: AssistantBridge;

const EVERYTHING = join(
  import.meta.dirname,
  "../../node_modules/@modelcontextprotocol/server-everything/dist/index.js",
);
const DAY_MS = 86_400_000;
/**
 * Computed once on loading, so the event that the model creates and the later search in the
 * calendar use the same date, even if midnight passes during the run.
 */
const tomorrow = localDateKey(new Date(Date.now() + DAY_MS));

const PLAN_DINNER = [
  {
    when: "Plan the dinner",
    calls: [
      { name: "load_tools", arguments: { names: ["mcp__local__echo"] } },
      {
        name: "script_save",
        arguments: {
          name: "shopping",
          description: "Writes down what to buy",
          source: `for (const title of params.things) {
  await tools.store_create({ type: "todo", title, data: { status: "open" } });
}`,
          params_schema: {
            type: "object",
            properties: { things: { type: "array", items: { type: "string" } } },
            required: ["things"],
          },
          grant: { doc_types: ["todo"] },
        },
      },
    ],
  },
  // From the next message on, the script is offered as a tool.
  { text: "I know how to shop now." },
  {
    when: "Go on",
    calls: [
      { name: "script__shopping", arguments: { things: ["Bread", "Plums"] } },
      { name: "mcp__local__echo", arguments: { message: "six guests" } },
      {
        name: "event_create",
        arguments: {
          title: "Dinner",
          start: `${tomorrow}T18:00:00Z`,
          end: `${tomorrow}T20:00:00Z`,
          calendar: { serverId: "google-calendar", calendarId: "team@group.calendar" },
        },
      },
      { name: "note_create", arguments: { title: "Menu", body: "soup\n\nplum cake" } },
      { name: "timer_start", arguments: { seconds: 8, label: "Oven" } },
      { name: "alarm_create", arguments: { title: "Get up", hour: 6, days: [1, 2, 3, 4, 5] } },
    ],
  },
  { text: "Dinner is planned." },
];

test("after a long day everything is where it belongs", async () => {
  // Morning: three computers and two workspaces.
  await using google = await startGoogleCalendar();
  const model = await startModelServer({ replies: PLAN_DINNER });
  // Kept in a variable because the server's own files are searched at the end too.
  const dataDir = newProfile();
  const server = await startTestServer({ dataDir, modelUrl: model.url, model: "stand-in" });
  const environment = {
    ...server.settings,
    GOOGLE_CALENDAR_OAUTH_CLIENT_ID: "app",
    GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: "app-secret",
    GOOGLE_STAND_IN_URL: google.url,
  };
  const open = (profile?: string) => openApplication({ environment, profile });
  // Reassigned whenever the laptop is opened again, which an `await using` binding does not
  // permit. It is therefore closed by hand.
  let laptop = await open();
  await using desktop = await open();
  await using ben = await open();
  await Promise.all([laptop.signIn("ada@home.example"), ben.signIn("ben@home.example")]);
  await Promise.all([desktop.signIn("ada@home.example"), handKeyOver(laptop, desktop)]);

  const [diary, home] = await laptop.page.evaluate(async () => {
    const create = async (name: string, more: object) => {
      await assistant.workspaceCreate({ name, ...more });
      return (await assistant.workspaceState()).activeId!;
    };
    // `create` returns the workspace that is active after the creation. The note has to be written
    // before Home is created, or it would land in the shared workspace instead of the diary.
    const diary = await create("Diary", { password: "plum" });
    await assistant.docsCreate({ type: "note", title: "Surprise party", body: "Friday, for Ben" });
    const home = await create("Home", { shared: true });
    await assistant.sharedWorkspaceInvite(home, "ben@home.example");
    return [diary, home];
  });
  // The calendar connection is put into the profile folder while no application is running on it,
  // and the next start finds it there.
  await laptop.close();
  connectGoogle(laptop.profile, home);
  laptop = await open(laptop.profile);
  await enter(desktop, "Home");
  await waitFor(() =>
    ben.page.evaluate(async () => {
      const [invite] = await assistant.sharedWorkspaceInvites();
      if (invite) await assistant.sharedWorkspaceAccept(invite.id);
      // Gives undefined as long as there is no invitation, so that `waitFor` tries again, and true
      // once it has been accepted.
      return invite && true;
    }),
  );
  await enter(ben, "Home");
  // A function and not a list, because `laptop` stands for another application after each
  // reopening.
  const everybody = () => [laptop, desktop, ben];
  for (const one of everybody()) await listen(one);

  // Noon: one chat uses everything.
  await laptop.page.evaluate(
    ([command, script]) =>
      assistant.mcpAdd({
        config: {
          id: "local",
          label: "Local",
          transport: { type: "stdio", command: command!, args: [script!, "stdio"] },
          auth: { kind: "none" },
        },
      }),
    [process.execPath, EVERYTHING],
  );
  const rail = laptop.page.getByRole("complementary", { name: "Assistant" });
  await say(laptop, "Plan the dinner");
  await laptop.page.getByRole("dialog").getByRole("button", { name: "Allow" }).click();
  await rail.getByText("I know how to shop now.").waitFor();
  await say(laptop, "Go on");
  // Others see the calendar that the model has chosen.
  await laptop.page.getByRole("dialog").getByRole("button", { name: "Allow" }).click();
  await rail.getByText("Dinner is planned.").waitFor();
  // The echo server puts "Echo: " before the message, so this shows that the tool's result has
  // travelled back to the model.
  expect(JSON.stringify(model.requests.at(-1))).toContain("Echo: six guests");

  // The timer rings on both of Ada's computers, and Ben gets a notice.
  for (const one of everybody()) await expect.poll(() => heard(one)).toEqual(["Oven"]);
  await laptop.screenshot("long-day");
  await dismiss(laptop);

  // Afternoon: the desktop sleeps, Ben is on a train, and the laptop's battery is failing.
  const benDevice = await ben.page.evaluate(async () => (await assistant.accountStatus()).deviceId);
  // The process is frozen, not ended: it keeps its memory and its open files, and goes on from the
  // same point at SIGCONT.
  desktop.process.kill("SIGSTOP");
  // Only requests from Ben's device fail. The huge count keeps the failure going until
  // `backOnline` is called.
  const backOnline = server.fail(/\/v1\//, { status: 503 }, { times: 1e9, device: benDevice! });
  const edit = ({ page }: OpenApplication, from: string, to: string) =>
    page.evaluate(
      async ([from, to]) => {
        const [menu] = await assistant.docsList({ type: "note" });
        await assistant.docsUpdate(menu!.id, { body: menu!.body.replace(from!, to!) });
      },
      [from, to],
    );
  // Ben and the laptop both start from "soup, plum cake" and don't see each other's change: Ben
  // adds wine at the end, and the laptop turns the first line into onion soup. The merged note
  // must hold both.
  await edit(ben, "plum cake", "plum cake\n\nwine");
  await ben.page.evaluate(async () => {
    const bread = (await assistant.docsList({ type: "todo" })).find((one) => one.title === "Bread");
    await assistant.docsUpdate(bread!.id, { data: { ...bread!.data, status: "done" } });
    await assistant.docsCreate({ type: "todo", title: "Wine", data: { status: "open" } });
  });
  const tea = startTimer(1000, Date.now());
  await laptop.page.evaluate(
    (data) => assistant.docsCreate({ type: "timer", title: "Tea", data }),
    { ...tea },
  );
  // The desktop is frozen and Ben is offline, so only the laptop is asked about the second timer
  // here.
  await expect.poll(() => heard(laptop)).toEqual(["Oven", "Tea"]);
  await dismiss(laptop);
  await edit(laptop, "soup", "onion soup");
  await laptop.page.evaluate(() =>
    assistant.docsCreate({ type: "todo", title: "Candles", data: { status: "open" } }),
  );
  laptop.process.kill("SIGKILL");
  // The old process has to be gone before another one opens the same profile.
  await laptop.exited;
  backOnline();
  desktop.process.kill("SIGCONT");
  laptop = await open(laptop.profile);

  // Evening.
  const expected = [
    "alarm Get up",
    "calendar-event Dinner",
    "note Menu",
    "script shopping",
    "timer Oven",
    "timer Tea",
    "todo Bread",
    "todo Candles",
    "todo Plums",
    "todo Wine",
  ];
  const all = async () => Promise.all(everybody().map(contents));
  await expect.poll(async () => (await all()).map(titles)).toEqual(everybody().map(() => expected));
  // Equal titles could still hide different bodies, data or ids, so the whole documents are
  // compared as well.
  await expect
    .poll(async () => {
      const [first, ...others] = await all();
      return others.every((one) => JSON.stringify(one) === JSON.stringify(first));
    })
    .toBe(true);
  const [held] = await all();
  const find = (title: string) => held!.find((one) => one.title === title);
  expect(find("Menu")!.body).toBe("onion soup\n\nplum cake\n\nwine");
  expect(find("Bread")!.data.status).toBe("done");
  for (const timer of ["Oven", "Tea"]) expect(find(timer)!.data.status).toBe("done");
  // The window includes the dinner from 18:00 to 20:00. A second copy, for example one sent again
  // after the restart, would make the length 2.
  expect(
    google.shown(`${tomorrow}T00:00:00Z`, `${tomorrow}T23:00:00Z`, "team@group.calendar"),
  ).toHaveLength(1);
  // A repeated alert shortens the set: Oven, Tea, Oven becomes Oven, Tea, and the comparison
  // fails. The laptop is left out because `listen` has not run in its reopened page.
  for (const one of [desktop, ben]) {
    const alerts = await heard(one);
    expect(alerts).toEqual([...new Set(alerts)]);
  }

  // The diary is on Ada's other computer, behind its password, and on nobody else's.
  await desktop.page.evaluate(
    async (id) => assistant.workspaceUnlock({ id, password: "plum" }),
    diary,
  );
  await desktop.page.getByText("Surprise party").first().waitFor();
  const names = ({ page }: OpenApplication) =>
    page.evaluate(async () => (await assistant.workspacesList()).map(({ name }) => name).sort());
  expect(await names(ben)).toEqual(["Family", "Home"]);
  expect(await names(desktop)).toEqual(["Diary", "Family", "Home"]);
  // Closed first, so that nothing is still being written while the folders are searched.
  await Promise.all(everybody().map((one) => one.close()));
  for (const folder of [...everybody().map(({ profile }) => profile), dataDir]) {
    expect(filesWith(folder, "Surprise party"), folder).toEqual([]);
  }
  await server.close();
  await model.close();
});

async function enter({ page }: OpenApplication, name: string): Promise<void> {
  await waitFor(() =>
    page.evaluate(async (name) => {
      const found = (await assistant.workspacesList()).find((one) => one.name === name);
      // Only a shared workspace with an active membership gets past this line. For a private one
      // such as Diary, the wait would never succeed.
      if (found?.shared?.status !== "active") return undefined;
      await assistant.workspaceSwitch(found.id);
      return true;
    }, name),
  );
}

/** Records the notifications from now on. */
async function listen({ page }: OpenApplication): Promise<void> {
  await page.evaluate(() => {
    const heard: string[] = [];
    // An ordinary function, because an arrow function cannot be called with `new`. Only the body
    // is kept, which is where the timer's label appears.
    const Notification = function (_title: string, { body }: { body: string }) {
      heard.push(body);
    };
    // Both live in the page's globals and are lost when the application is opened again.
    Object.assign(globalThis, { heard, Notification });
  });
}

function heard({ page }: OpenApplication): Promise<string[]> {
  return page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard);
}

async function dismiss({ page }: OpenApplication): Promise<void> {
  await page.getByRole("alert").getByRole("button", { name: "Dismiss", exact: true }).click();
  // Without this wait, the next check or click could still meet the old alert.
  await page.getByRole("alert").waitFor({ state: "detached" });
}

interface Held {
  type: string;
  title: string;
  body: string;
  data: Record<string, unknown>;
}

/** Everything that the user has in the open workspace, in a fixed order. */
function contents({ page }: OpenApplication): Promise<Held[]> {
  return page.evaluate(async () => {
    // Sorts the keys at every depth but leaves lists in their order, so `{b: 1, a: 2}` and `{a: 2,
    // b: 1}` give the same JSON.
    const inOrder = (value: unknown): unknown => {
      if (value === null || typeof value !== "object") return value;
      if (Array.isArray(value)) return value.map(inOrder);
      const entries = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
      return Object.fromEntries(entries.map(([key, inner]) => [key, inOrder(inner)]));
    };
    // Both event types are read, so a plain event left beside the calendar's own would show up as
    // an extra title.
    const types = ["note", "todo", "event", "calendar-event", "timer", "alarm", "script"];
    const lists = await Promise.all(types.map((type) => assistant.docsList({ type })));
    return lists
      .flat()
      .sort((a, b) => (`${a.type} ${a.title} ${a.id}` < `${b.type} ${b.title} ${b.id}` ? -1 : 1))
      .map(({ id, type, title, body, data }) => inOrder({ id, type, title, body, data }) as Held);
  });
}

function titles(documents: Held[]): string[] {
  return documents.map(({ type, title }) => `${type} ${title}`);
}

function filesWith(folder: string, text: string): string[] {
  return globSync("**/*", { cwd: folder }).filter((name) => {
    const file = join(folder, name);
    // Directories are skipped because reading one throws. The content is searched as raw bytes, so
    // the text is also found inside binary files, but not if it is stored encrypted or compressed.
    return statSync(file).isFile() && readFileSync(file).includes(text);
  });
}
