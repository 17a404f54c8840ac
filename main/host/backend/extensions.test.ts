/*
 * Runs a whole desktop backend against a local model server to check how scripts and plugins are
 * saved, allowed, run, rolled back and received from others. Most tests let the model call a tool
 * through `call`, then look at the tool's answer, at the documents or at the tools offered in the
 * next request. Questions about grants land in `asked` and are decided by `answer`, so a test sets
 * `answer` before the step that asks. A test that closes the backend has to open it again, since
 * afterEach closes it once more and removes the folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { GrantRequest } from "../../../shared/grants.ts";
import { calendarProcess } from "../../../tests/stand-ins/calendar-process.ts";
import { startModelServer, type ModelServer } from "../../../tests/stand-ins/model-server.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import { VELMORA_SERVER_URL } from "../../../shared/server-address.ts";
import { DocumentStore } from "../../documents/document-store.ts";
import { SettingsStore } from "../../workspaces/settings-store.ts";
import { DesktopBackend } from "./backend.ts";

let folder: string;
let server: ModelServer;
let backend: DesktopBackend;
/**
 * The workspace's own store. Writing through it plays the user, who edits while a script is at
 * work.
 */
let store: DocumentStore;
/**
 * Questions about what a script or plugin may do, in the order they came. Questions with a title
 * are not noted here.
 */
let asked: GrantRequest[];
/**
 * May return a promise, which leaves the question open until the test resolves it.
 */
let answer: (request: GrantRequest) => boolean | Promise<boolean>;
/**
 * Runs while a question with a title is open, so a test can change documents during the wait.
 */
let whileAsked: () => void;
/**
 * The backend gets a function that reads this, so a test can begin to share without opening the
 * workspace again.
 */
let isShared: boolean;
let rung: string[];
/**
 * Goes on counting from test to test, so that the text of each call is unique.
 */
let calls = 0;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "extensions-"));
  server = await startModelServer();
  asked = [];
  rung = [];
  answer = () => true;
  whileAsked = () => {};
  isShared = false;
  await open();
});

afterEach(async () => {
  await backend.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

/**
 * Can be called again after backend.close, and then finds the same documents and settings in the
 * folder. Only the variables of the test carry over besides.
 */
async function open() {
  const settings = new SettingsStore(join(folder, "settings.json"), VELMORA_SERVER_URL);
  settings.update({
    servers: [{ id: "own", name: "Own", url: server.url, models: [] }],
    activeModel: { serverId: "own", modelId: "stand-in" },
    autoContext: false,
  });
  const options = backendOptions(folder, {
    settings,
    isShared: () => isShared,
    confirmGrant: async (request) => {
      // This kind of question is answered with yes at once, after whileAsked has had its turn.
      if ("title" in request) {
        whileAsked();
        return true;
      }
      asked.push(request);
      return answer(request);
    },
    fireEffects: (effects) => void rung.push(...effects),
  });
  // Has to be replaced before the backend is created, because this is where the test gets hold of
  // the store.
  options.accountManager.attachWorkspace = (workspace) =>
    void (store = workspace.store as DocumentStore);
  backend = await DesktopBackend.create(options);
}

/** What the assistant gets when it calls a tool. */
async function call(name: string, input: object = {}): Promise<unknown> {
  const text = `Call ${++calls}.`;
  // The reply is tied to this one text, so calls that run at the same time each get their own
  // tool.
  server.reply({ when: text, calls: [{ name, arguments: input }] });
  const { id } = await backend.chat.send({ text });
  // Takes the first tool message, so it relies on this transcript having none from an earlier
  // call.
  const { content } = backend.chat.transcript(id).messages.find(({ role }) => role === "tool")!;
  try {
    return JSON.parse(content!);
  } catch {
    // A result that isn't JSON is returned as the plain text that the model would read.
    return content;
  }
}

/**
 * Looks at what the model is really sent. It reads the last request, so no other call may be under
 * way. Some tests ignore the result and only want a whole chat turn to pass after a change.
 */
async function offeredTools(): Promise<string[]> {
  server.reply({ text: "Hello" });
  await backend.chat.send({ text: "Hello" });
  return server.requests.at(-1)!.tools!.map((tool) => tool.function.name);
}

/**
 * The usual script of these tests. It returns the number of notes, so its result shows that it ran
 * and could read them. Tests spread it and replace the source, the grant or the name.
 */
const report = {
  name: "report",
  description: "Counts notes",
  source: 'const notes: any[] = await tools.store_list({ type: "note" });\nreturn notes.length;',
  grant: { doc_types: ["note"] },
};

/**
 * A plugin with one of each part: document type, tool, screen, timer and change hook. Each impl
 * has to belong to a declared tool or a hook, so a test that leaves out the hooks has to replace
 * the impls too.
 */
const habits = {
  manifest: {
    id: "habits",
    name: "Habits",
    version: "1",
    description: "Keeps habits",
    docTypes: [{ type: "habit" }],
    tools: [
      {
        name: "habit_add",
        description: "Adds a habit",
        inputSchema: {
          type: "object",
          properties: { title: { type: "string" } },
          required: ["title"],
        },
      },
    ],
    ui: {
      views: [
        {
          id: "habits",
          docType: "habit",
          label: "Habits",
          icon: "✅",
          widget: {
            components: [
              { kind: "stat", source: { docType: "habit" }, aggregate: "count", label: "Habits" },
            ],
          },
          view: { components: [{ kind: "list", source: { docType: "habit" } }] },
        },
      ],
    },
  },
  impls: {
    habit_add: {
      source: 'return (await tools.store_create({ type: "habit", title: params.title })).id',
    },
    tick: { source: 'await tools.store_create({ type: "habit", title: "ticked" })' },
    follow: {
      source:
        'await tools.store_create({ type: "habit", title: `${params.kind} ${params.title}` })',
    },
  },
  hooks: {
    timers: [{ impl: "tick", everySeconds: 0.2, effects: ["sound"] }],
    onChange: [{ impl: "follow", docTypes: ["note"] }],
  },
  grant: { doc_types: ["habit"], effects: ["sound"] },
};
/**
 * Leaves a habit behind with the title that the code was given, as a trace of its run.
 */
const KEEP = 'await tools.store_create({ type: "habit", title: params.title })';
const titles = (type: string) => backend.documents.list({ type }).map(({ title }) => title);

test("a script is checked, allowed by the user, and then a tool like any other", async () => {
  // `notes` is never defined in this source. The save is refused with the place of the mistake,
  // before the user is asked.
  const broken = await call("script_save", { ...report, source: "return notes" });
  expect(broken).toEqual({ saved: false, problems: [expect.stringContaining("line 1: ")] });
  answer = () => false;
  expect(await call("script_save", report)).toEqual({
    error:
      'tool failed (permanent): user declined the capability grant for "report" (reading, changing and deleting documents of type note)',
  });
  // After the no, not even a script without rights is left behind.
  expect(titles("script")).toEqual([]);

  answer = () => true;
  expect(await call("script_save", report)).toMatchObject({
    saved: true,
    name: "report",
    version: 1,
  });
  // One question for the declined save and one for the allowed. The broken source added none.
  expect(asked).toHaveLength(2);
  expect(await offeredTools()).toContain("script__report");
  backend.documents.create({ type: "note", title: "One" });
  expect(await call("script__report")).toBe(1);
  // Saved as report and found as Report, so capitals in a name make no difference.
  expect(await call("script_run", { name: "Report" })).toEqual({ ok: true, result: 1 });
  expect(await call("script_list")).toMatchObject({ scripts: [{ name: "report", version: 1 }] });
});

test("a script that sets a note back does so at each of its runs", async () => {
  const body = "- [ ] Bins";
  const { id } = backend.documents.create({ type: "note", title: "Week" });
  const source = `await tools.note_update({ title: "Week", body: "${body}" })`;
  await call("script_save", { ...report, source, grant: { tools: ["note_update"] } });
  for (const week of [1, 2]) {
    // The user ticks the box anew before each run. If the text from the first run still counted as
    // what the script had read, the second tick would be taken for a newer change and stay.
    backend.documents.update(id, { body: `- [x] Bins, done in week ${week}` });
    await call("script__report");
    expect(backend.documents.list({ type: "note" })).toMatchObject([{ body }]);
  }
});

for (const write of ["store_update", "note_update"]) {
  test(`what the user writes while ${write} waits for their yes stays`, async () => {
    const body = "Milk\n\nBread\n\nEggs";
    const { id } = backend.documents.create({ type: "note", title: "Shop", body });
    // The doubled backslashes leave an escape in the script's source. A real line break within its
    // quotes would not parse.
    const source = `const { body } = await tools.store_get({ id: "${id}" });
      await tools.${write}({ id: "${id}", body: body.replace("Milk\\n\\n", "") })`;
    const grant = { tools: ["note_update"], doc_types: ["note"] };
    await call("script_save", { ...report, source, grant });
    let questions = 0;
    whileAsked = () => {
      // Happens once, after the script has read the note and before its write goes through.
      if (++questions === 1) store.update(id, { body: `${body}\n\nPlums` });
    };
    await call("script__report");
    // Makes sure that the write did wait for an answer, as the edit hangs on that.
    expect(questions).toBeGreaterThan(0);
    // Both changes start from Milk, Bread and Eggs. The script takes Milk out, the user adds
    // Plums, and neither undoes the other.
    expect(store.get(id)?.body).toBe("Bread\n\nEggs\n\nPlums");
  });
}

// Each pair reads with one kind of tool and writes with the other, so a reading has to count
// whichever tool made it.
for (const [read, write] of [
  ["store_get", "note_update"],
  ["note_get", "store_update"],
]) {
  test(`what the user writes between a script's ${read} and its ${write} stays`, async () => {
    const { id } = backend.documents.create({
      type: "note",
      title: "Letter",
      body: "Dear Grandpa",
    });
    const source = `const note = await tools.${read}({ id: "${id}" });
      await tools.todo_add({ title: "Post it" });
      await tools.${write}({ id: "${id}", body: note.body + "\\n\\nSigned" });`;
    const grant = { tools: ["note_get", "note_update", "todo_add"], doc_types: ["note"] };
    await call("script_save", { ...report, source, grant });
    // The to-do that the script adds between its read and its write is the signal for the user's
    // edit. The edit itself is a change of a note, so it doesn't set this off again.
    const stop = store.onChange(({ docType }) => {
      if (docType === "todo") store.update(id, { body: "Dear Grandpa, we saw lions." });
    });
    await call("script__report");
    stop();
    expect(store.get(id)?.body).toBe("Dear Grandpa, we saw lions.\n\nSigned");
  });
}

for (const write of ["store_update", "note_update"]) {
  test(`what the user writes between two readings stays once, from whichever ${write} writes`, async () => {
    // The first reading is from before the user's edit and the second from after it. `again` names
    // the tool for the second, and `from` says which reading each write builds on. One tool
    // returns a note and another a list, so the result is wrapped and flattened before the note is
    // looked up.
    const source = `const { id, again, from } = params;
      const readings = [await tools.store_get({ id })];
      await tools.todo_add({ title: "Post it" });
      readings.push([await tools[again](again === "store_list" ? {} : { id })].flat().find((note) => note.id === id));
      for (const [step, at] of from.entries()) {
        await tools.${write}({ id, body: readings[at].body + "\\n\\nDraft " + step });
      }`;
    const grant = { tools: ["note_get", "note_update", "todo_add"], doc_types: ["note"] };
    const params_schema = { type: "object" };
    await call("script_save", { ...report, source, grant, params_schema });
    for (const again of ["store_get", "note_get", "store_list"]) {
      // With [0, 1], Draft 0 is written from the old reading and Draft 1 from the new one. With
      // [1, 0] it is the other way round.
      for (const from of [[0], [1], [0, 1], [1, 0]]) {
        const { id } = store.create({ type: "note", title: "Letter", body: "Dear Grandpa" });
        const stop = store.onChange(({ docType }) => {
          if (docType === "todo") store.update(id, { body: "Dear Grandpa, we saw lions." });
        });
        await call("script__report", { id, again, from });
        stop();
        // Each draft takes the place of the one before, so two writes leave only Draft 1. The
        // user's sentence must be neither lost nor doubled.
        expect(store.get(id)?.body, `${again} ${from.join()}`).toBe(
          `Dear Grandpa, we saw lions.\n\nDraft ${from.length - 1}`,
        );
      }
    }
  });
}

test("what a script has had a plugin write, and has read, it can take out again", async () => {
  const { id } = store.create({ type: "note", title: "Letter", body: "Dear Grandpa" });
  // The plugin's tool changes the note itself, so this text comes from neither the script nor the
  // user.
  const stamp = `await tools.note_update({ id: "${id}", append: "Being sent" })`;
  await call("plugin_install", {
    ...habits,
    hooks: undefined,
    impls: { habit_add: { source: stamp } },
    grant: { tools: ["note_update"] },
  });
  // The second store_get is what matters. Measured against the first reading, the stamp would look
  // like somebody else's addition and be kept. Having read it, the script may replace it.
  const source = `await tools.store_get({ id: "${id}" });
    await tools.habit_add({ title: "Write" });
    const { body } = await tools.store_get({ id: "${id}" });
    await tools.store_update({ id: "${id}", body: body.replace("Being sent", "Done") });`;
  const grant = { tools: ["habit_add"], doc_types: ["note"] };
  await call("script_save", { ...report, source, grant });
  await call("script__report");
  expect(store.get(id)?.body).toBe("Dear Grandpa\n\nDone");
});

test("a saved script keeps its history, and only more reach asks again", async () => {
  await call("script_save", report);
  const title = { type: "string" };
  const params_schema = { type: "object", properties: { title } };
  await call("script_save", { ...report, source: "return 2", params_schema, grant: {} });
  // The second version asks for less than the first, so the one question is still that of the
  // first save.
  expect(asked).toHaveLength(1);
  expect(await call("script__report")).toBe(2);
  // A rollback is saved as a new version, 3 here, and doesn't cut off the history.
  expect(await call("script_rollback", { name: "report", version: 1 })).toMatchObject({
    version: 3,
  });
  // Version 1 may read notes and version 2 may not, so going back widens the reach and needs a new
  // yes.
  expect(asked).toHaveLength(2);
  // The single run was one of version 2. It still counts after the rollback.
  expect(await call("script_get", { name: "report" })).toMatchObject({
    source: report.source,
    paramsSchema: { properties: {} },
    runs: 1,
    versions: [{ version: 1 }, { version: 2 }, { version: 3, note: "rollback to v1" }],
  });
  // The refusal names the versions that are there, so the model can choose one of them.
  expect(await call("script_rollback", { name: "report", version: 9 })).toHaveProperty(
    "error",
    expect.stringContaining('script "report" has no version 9 (kept: 1, 2, 3)'),
  );
  await call("script_delete", { name: "report" });
  expect(await offeredTools()).not.toContain("script__report");
});

test("saves of one name wait for each other, and a run meanwhile is counted", async () => {
  await call("script_save", { ...report, grant: {}, source: "return 0" });
  // Forgets earlier questions, so that the poll below counts only those of the two saves.
  asked.length = 0;
  // Holds the way to answer the latest question, which stays open until the test calls it.
  let decide = (_: boolean) => {};
  answer = () => new Promise((resolve) => (decide = resolve));
  const both = [
    call("script_save", { ...report, note: "a" }),
    call("script_save", { ...report, name: "REPORT", note: "b" }),
  ];
  // Two saves have begun and only one has asked. The other waits for its turn.
  await expect.poll(() => asked).toHaveLength(1);
  // The old code still answers while the new one waits for its yes.
  expect(await call("script_run", { name: "report" })).toMatchObject({ result: 0 });
  // One answer is enough for both, because the second save wants the grant that has just been
  // allowed.
  decide(true);
  await Promise.all(both);
  // The first save and these two make version 3. The run fell into the wait, and a save that wrote
  // back what it had read before would have lost it.
  expect(await call("script_get", { name: "report" })).toMatchObject({ version: 3, runs: 1 });
  expect(titles("script")).toEqual(["report"]);
});

test("a grant that was widened in the document alone allows nothing", async () => {
  await call("script_save", { ...report, grant: {}, source: "return 0" });
  const [script] = backend.documents.list({ type: "script" });
  // A stored grant spells docTypes, while the arguments of the tools spell doc_types.
  const grant = { tools: ["note_create"], docTypes: [], network: [] };
  // Writes straight to the document, past script_save and its question.
  backend.documents.update(script!.id, { data: { ...script!.data, grant } });
  const reason = expect.stringContaining(
    'script "report" has unapproved capabilities (tool note_create)',
  );
  expect(await call("script_run", { name: "report" })).toEqual({ error: reason });
  expect(await call("script__report")).toEqual({ error: reason });
});

test("what is overdue at the start waits for the connections that it uses", async () => {
  const club = calendarProcess("club");
  const { command, args } = club.transport as { command: string; args: string[] };
  // Starts the real calendar process after 1.5 seconds and hands it the same input and output. So
  // at the next start, the connection is ready well after the backend is.
  const slowly = `setTimeout(() => require("node:child_process").spawn(process.execPath, ${JSON.stringify(args)}, { stdio: "inherit" }), 1500)`;
  club.transport = { type: "stdio", command, args: ["-e", slowly] };
  await backend.connections.add({ config: club });
  const source = "await tools.mcp__club__create_event({ title: params.title })";
  const grant = { tools: ["mcp__club__create_event"] };
  await call("script_save", { ...report, name: "book", source, grant });
  const tools = [{ ...habits.manifest.tools[0]!, name: "habit_book" }];
  // The hook adds an event before it keeps a habit, so a habit proves that the calendar had
  // answered.
  const impls = { habit_book: { source }, follow: { source: `${source}; ${KEEP}` } };
  await call("plugin_install", {
    manifest: { ...habits.manifest, tools },
    impls,
    hooks: { onChange: habits.hooks.onChange },
    grant: { ...grant, doc_types: ["habit"] },
  });
  await backend.close();

  // Opened by hand while no backend runs, to leave work behind: a job that was due a minute ago
  // and a hook call that was not finished. It has to be closed before the backend opens the same
  // file.
  const store = new DocumentStore(join(folder, "documents.db"));
  const nextRun = new Date(Date.now() - 60_000).toISOString();
  const data = { script: { name: "book", params: { title: "x" } }, status: "scheduled", nextRun };
  const { id } = store.create({ type: "job", title: "Book", data });
  store.hookCalls.add("habits", "follow", { id: "gone", kind: "create", title: "Cut off" });
  store.close();
  await open();
  await expect.poll(() => titles("habit")).toEqual(["Cut off"]);
  const job = () => backend.documents.list({ ids: [id] })[0]!.data;
  await expect.poll(() => job().runs).toBe(1);
  // One run without an error means that the job waited for the calendar. Had it started at once,
  // its tool would have been missing.
  expect(job().lastError).toBeUndefined();
});

// Of the built-in tools that begin with "note_", most are only named together.
test.each(["habit_add", "note_habit"])(
  "a plugin's %s is offered and answers at once",
  async (name) => {
    // Takes the code out of its old name and puts it back under the tested one, as an impl without
    // a tool or hook is refused.
    const { habit_add: add, ...hooks } = habits.impls;
    const manifest = { ...habits.manifest, tools: [{ ...habits.manifest.tools[0]!, name }] };
    const plugin = { ...habits, manifest, impls: { ...hooks, [name]: add } };
    // All in one chat turn: the model installs the plugin, calls its new tool in the next request
    // and then ends.
    server.reply(
      { calls: [{ name: "plugin_install", arguments: plugin }] },
      { calls: [{ name, arguments: { title: "Teeth" } }] },
      { text: "Done." },
    );
    await backend.chat.send({ text: "Make a habit tracker, with teeth in it" });
    const offered = server.requests.map(({ tools }) =>
      tools!.some((tool) => tool.function.name === name),
    );
    // The first of the three requests comes before the install and lacks the tool. The next two
    // have it, so the model needn't wait for another message.
    expect(offered.slice(-3)).toEqual([false, true, true]);
    // Its timer may have run by now, too.
    const made = backend.documents.list({ type: "habit" }).map(({ title }) => title);
    expect(made).toContain("Teeth");
  },
);

test("a plugin brings its tool, its screen, its search and its hooks, and takes them along", async () => {
  expect(await call("plugin_install", habits)).toMatchObject({
    installed: true,
    version: 1,
    tools: ["habit_add"],
  });
  // The user is asked once for the whole plugin, and sees its hooks, screens and document types
  // along with the rights.
  expect(asked).toMatchObject([
    {
      scriptName: "habits",
      expansions: ["reading, changing and deleting documents of type habit", "effect sound"],
      review: {
        kind: "plugin",
        hooks: ["timer tick (every 0.2s) [sound]", "on-change follow (note)"],
        views: ["Habits"],
        docTypes: ["habit"],
      },
    },
  ]);
  await call("habit_add", { title: "Run" });
  expect(backend.extensions.uiViews()).toContainEqual(
    expect.objectContaining({ id: "habits", pluginId: "habits" }),
  );
  // The plugin's id works as a scope of the search.
  expect(await call("search", { query: "Run", scope: "habits" })).toMatchObject({
    results: [{ title: "Run" }],
  });
  backend.documents.create({ type: "note", title: "Tea" });
  // "ticked" comes from the timer, and "create Tea" from the change hook, which joins the kind of
  // the change and the title of the note.
  await vi.waitFor(
    () => expect(titles("habit")).toEqual(expect.arrayContaining(["Run", "ticked", "create Tea"])),
    60_000,
  );
  expect(rung).toContain("sound");

  const rows = await backend.extensions.pluginSetEnabled("habits", false);
  expect(rows).toMatchObject([
    {
      id: "habits",
      enabled: false,
      hooks: [{ name: "tick", detail: "timer every 0.2s [sound]" }, { name: "follow" }],
    },
  ]);
  expect(await offeredTools()).not.toContain("habit_add");
  // The timer is kept as a job, so switching the plugin off has to remove that as well, or it
  // would go on ticking.
  expect(titles("job")).toEqual([]);
  expect(backend.extensions.uiViews().some(({ id }) => id === "habits")).toBe(false);

  await backend.extensions.pluginSetEnabled("habits", true);
  // Switches off the timer alone. The plugin and its other hook stay on, and no job comes back.
  expect(
    backend.extensions.pluginSetCapability({
      id: "habits",
      kind: "hook",
      name: "tick",
      disabled: true,
    }),
  ).toMatchObject([{ hooks: [{ disabled: true }, { disabled: false }] }]);
  expect(titles("job")).toEqual([]);
  expect(() =>
    backend.extensions.pluginSetCapability({
      id: "habits",
      kind: "tool",
      name: "x",
      disabled: true,
    }),
  ).toThrow('plugin habits has no tool "x"');
  // As with scripts, going back to version 1 makes version 2.
  expect(await backend.extensions.pluginRollback("habits", 1)).toMatchObject([{ version: 2 }]);
  expect(await backend.extensions.pluginUninstall("habits")).toEqual([]);
  // The habits are the user's own documents and outlive the plugin that made them.
  expect(titles("habit")).toContain("Run");
});

test("what the assistant reads of a plugin is enough to install it anew", async () => {
  await call("plugin_install", habits);
  const { manifest, impls, hooks } = habits;
  // The objects that were installed are expected back, down to the source of each impl.
  expect(await call("plugin_get", { id: "habits" })).toMatchObject({ manifest, impls, hooks });
});

test("a plugin's daily timer does not do today's work again when the plugin is changed", async () => {
  // A minute ago, so the timer is due at once and then again a day after.
  const at = new Date(Date.now() - 60_000).toISOString();
  const hooks = { ...habits.hooks, timers: [{ impl: "tick", at, everySeconds: 86_400 }] };
  const planned = () => backend.documents.list({ type: "job" }).map(({ data }) => data.nextRun);
  await call("plugin_install", { ...habits, hooks });
  // Both are checked together: the timer has run once, and its next time is no longer the one in
  // the plugin.
  await vi.waitFor(
    () => expect([titles("habit"), planned()[0] === at]).toEqual([["ticked"], false]),
    60_000,
  );
  const tomorrow = planned();

  await call("plugin_install", { ...habits, hooks, note: "Another icon" });
  // Installing again keeps the planned time. If the timer began anew at `at`, which is past, it
  // would tick a second time today.
  expect(planned()).toEqual(tomorrow);
  // Switching off removes the job, so the time for tomorrow has to be remembered elsewhere until
  // the plugin is on again.
  for (const enabled of [false, true]) await call("plugin_set_enabled", { id: "habits", enabled });
  expect([titles("habit"), planned()]).toEqual([["ticked"], tomorrow]);
});

test("a plugin that follows changes hears of each, and not of what it writes itself", async () => {
  // The hook also follows habits, and writes one each time. If it heard of its own writes, it
  // would never come to an end.
  const follow = { source: 'await tools.store_create({ type: "habit", title: params.title })' };
  await call("plugin_install", {
    ...habits,
    impls: { habit_add: habits.impls.habit_add, follow },
    hooks: { onChange: [{ impl: "follow", docTypes: ["todo", "habit"] }] },
  });
  const written = Array.from({ length: 30 }, (_, index) => `Task ${index}`);
  for (const title of written) {
    const { id } = backend.documents.create({ type: "todo", title });
    // Tasks 9, 19 and 29 are gone almost at once, and each must still lead to exactly one habit.
    if (title.endsWith("9")) backend.documents.delete(id);
    // Spreads the thirty changes over some time, so that new ones arrive while the hook is at work
    // on earlier ones.
    await new Promise((resolve) => setTimeout(resolve, 3));
  }
  await vi.waitFor(() => expect(titles("habit")).toHaveLength(30), 60_000);
  // This change comes after everything that the thirty habits could have caused.
  backend.documents.create({ type: "todo", title: "Task 30" });
  await vi.waitFor(() => expect(titles("habit")).toContain("Task 30"), 60_000);
  // Compares the whole lists, so a missed task fails as well as a doubled one. They are sorted
  // because the order doesn't matter here.
  expect(titles("habit").sort()).toEqual([...written, "Task 30"].sort());
});

test("a script gets what its parameters declare, however a model fills them in", async () => {
  const properties = { ml: { type: "number" }, days: { type: "integer", default: 7 } };
  const params_schema = { type: "object", properties, required: ["ml"] };
  const source = "return [params.ml + 1, params.days]";
  await call("script_save", { name: "drink", description: "Drinks", source, params_schema });
  const run = (params?: object) => call("script_run", { name: "drink", params });
  // The text "250" is turned into a number, or adding 1 would give "2501". The null counts as not
  // given, so the default 7 is used.
  expect(await run({ ml: "250", days: null })).toEqual({ ok: true, result: [251, 7] });
  for (const [params, problem] of [
    [undefined, "ml is missing"],
    [{ ml: 1, unit: "cl" }, "no argument unit"],
  ] as const) {
    expect(await run(params)).toHaveProperty("error", expect.stringContaining(problem));
  }
});

test("a script that fails half way has done its work once", async () => {
  // The note is made before the request fails. The grant covers localhost, so the script isn't
  // stopped for lack of a right.
  const source =
    'await tools.store_create({ type: "note", title: "Made" }); await tools.fetch({ url: "http://localhost:9/" });';
  const grant = { doc_types: ["note"], network: ["localhost"] };
  await call("script_save", { name: "half", description: "Half", source, grant });
  // The error warns that part of the work may be done, so the model doesn't take a failure for
  // nothing having happened.
  expect(await call("script__half")).toHaveProperty(
    "error",
    expect.stringContaining("may have acted"),
  );
  // A second attempt after the failure would have left two notes.
  expect(titles("note")).toEqual(["Made"]);
});

test("deleting a plugin's timer among the jobs switches it off in the plugin", async () => {
  await call("plugin_install", habits);
  const [job] = backend.documents.list({ type: "job" });
  // The job belongs to the plugin, but it can be deleted like any other document.
  expect(backend.documents.delete(job!.id)).toBe(true);
  expect(titles("job")).toEqual([]);
  // The plugin notes the timer as switched off and stays enabled. Otherwise it could plan the same
  // job again.
  expect(backend.extensions.pluginsList()).toMatchObject([
    { enabled: true, hooks: [{ name: "tick", disabled: true }, { name: "follow" }] },
  ]);
});

const clashes = [
  { name: "note_create", problem: "tool name note_create is already taken" },
  { name: "load_tools", problem: "tool name load_tools is already taken" },
  { name: "mcp__files__read", problem: "tool name mcp__files__read may not begin with mcp__" },
  { name: "script__report", problem: "tool name script__report may not begin with script_" },
];
for (const { name, problem } of clashes) {
  test(`a plugin cannot take the name ${name}, not even by way of another device`, async () => {
    const manifest = { ...habits.manifest, tools: [{ ...habits.manifest.tools[0]!, name }] };
    const impls = { [name]: habits.impls.habit_add };
    // The direct way: the install itself refuses the name and says why.
    expect(
      await call("plugin_install", { manifest, impls, grant: { doc_types: ["habit"] } }),
    ).toMatchObject({ installed: false, problems: [problem] });

    await call("plugin_install", {
      ...habits,
      hooks: undefined,
      impls: { habit_add: habits.impls.habit_add },
    });
    const before = await offeredTools();
    const [plugin] = backend.documents.list({ type: "plugin" });
    // The other way: the plugin was installed under a good name, and its document is then changed
    // without another install, as sync would do it.
    backend.documents.update(plugin!.id, { data: { ...plugin!.data, manifest, impls } });
    // Compared with the whole list from before. The plugin's tool is gone, and a built-in one of
    // that name is neither replaced nor offered twice.
    expect(await offeredTools()).toEqual(before.filter((tool) => tool !== "habit_add"));
    server.reply({ text: "Still here" });
    // A clash of names must not break the chat for everything else.
    expect(await backend.chat.send({ text: "Hello?" })).toMatchObject({ status: "completed" });
  });
}

test("a plugin of the wrong shape is told everything that is wrong", async () => {
  const refused = await call("plugin_install", {
    manifest: {
      id: "Bad",
      name: "Bad",
      version: "1",
      docTypes: [{ type: "note" }, { type: "plugin" }],
      tools: [],
    },
    impls: { lost: { source: "" } },
    hooks: {
      timers: [
        { impl: "a" },
        { impl: "b", everySeconds: 0 },
        { impl: "c", at: "soon", effects: ["sound"] },
      ],
    },
  });
  // Compares the full list, so each mistake is named in the same answer. Timer a has no time at
  // all, b has an interval of 0, and c has two mistakes and gets a line for each.
  expect(refused).toHaveProperty("problems", [
    "plugin id must match ^[a-z0-9][a-z0-9-]{0,31}$",
    "docType note is already owned by another plugin",
    "docType plugin is reserved",
    "timer hook a needs at (ISO-8601) and/or everySeconds",
    "timer hook b: everySeconds must be positive",
    "timer hook c: at must be ISO-8601",
    "timer hook c declares effect sound outside the plugin grant",
    'impl "lost" is neither a declared tool nor a hook',
  ]);
  expect(await call("plugin_install", {})).toMatchObject({
    installed: false,
    problems: [expect.stringContaining("manifest validation failed: ")],
  });

  // If these mistakes were accepted, the first would make a plugin that is installed and never seen
  // again, and the second would follow every change.
  for (const slip of [
    { timers: [{ impl: "tick", everySeconds: "60" }] },
    { onChange: [{ impl: "follow", doc_types: ["note"] }] },
  ]) {
    // Replaces one of the two lists of hooks and keeps the other as it was, so only the slip can
    // be the reason for the refusal.
    const hooks = { ...habits.hooks, ...slip };
    expect(await call("plugin_install", { ...habits, hooks })).toMatchObject({ installed: false });
  }

  // "gt" looks plausible but isn't among the operators, and the answer lists those that are.
  const source = { docType: "habit", where: [{ path: "data.days", op: "gt", value: 7 }] };
  const views = [
    { ...habits.manifest.ui.views[0], view: { components: [{ kind: "list", source }] } },
  ];
  const manifest = { ...habits.manifest, ui: { views } };
  expect(await call("plugin_install", { ...habits, manifest })).toHaveProperty("problems", [
    "the op of a filter must be one of eq, neq, lt, gte, exists, not-exists",
  ]);

  // The field has no target, so there is nowhere to store what is typed into it.
  const form = { fields: [{ key: "title", label: "Habit", input: "text" }] };
  const ui = { views: [{ ...habits.manifest.ui.views[0], form }] };
  expect(
    await call("plugin_install", { ...habits, manifest: { ...habits.manifest, ui } }),
  ).toHaveProperty("problems", [
    'form field Habit: target must be "title", or "data" for data.<key>',
  ]);
});

test("two plugins can't have the same screen, as only one of them could be opened", async () => {
  // The tool names differ with the id, while the screen is called main in each, so that is what
  // clashes.
  const inPlugin = (id: string) => {
    const [view] = habits.manifest.ui.views;
    const tools = [{ ...habits.manifest.tools[0], name: `${id}_add` }];
    const ui = { views: [{ ...view, id: "main" }] };
    const impls = { [`${id}_add`]: { source: "return 1" } };
    return { manifest: { ...habits.manifest, id, tools, ui }, impls, grant: {} };
  };
  expect(await call("plugin_install", inPlugin("runs"))).toHaveProperty("installed", true);
  expect(await call("plugin_install", inPlugin("swims"))).toHaveProperty("problems", [
    "ui view id main is already owned by another plugin",
  ]);
  // A plugin doesn't clash with itself: a newer version may keep its screen.
  expect(await call("plugin_install", inPlugin("runs"))).toHaveProperty("version", 2);
});

test("what came with a shared workspace does nothing until this user says yes", async () => {
  await call("script_save", report);
  await call("plugin_install", habits);
  // Read before the folder is removed, to be put into the new workspace later.
  const saved = ["script", "plugin"].flatMap((type) => backend.documents.list({ type }));
  await backend.close();
  rmSync(folder, { recursive: true });

  // The same documents arrive by sync, approved by somebody else.
  isShared = true;
  asked = [];
  const answers: ((allowed: boolean) => void)[] = [];
  // Keeps the questions open and collects their answers in order: 0 is for the script, 1 for the
  // plugin.
  answer = () => new Promise((resolve) => answers.push(resolve));
  await open();
  // The same ids and data, grants included, but written without script_save or plugin_install, as
  // sync would.
  for (const { id, type, title, data } of saved)
    backend.documents.create({ id, type, title, data });
  backend.documents.create({ type: "note", title: "Tea" });

  expect(asked.map(({ scriptName, expansions }) => [scriptName, expansions[0]])).toEqual([
    ["report", "run on this device"],
    ["habits", "run on this device"],
  ]);
  const offered = await offeredTools();
  expect(offered).not.toContain("script__report");
  expect(offered).not.toContain("habit_add");
  expect(backend.extensions.uiViews().some(({ id }) => id === "habits")).toBe(false);
  expect(backend.extensions.pluginsList()).toMatchObject([{ fromOthers: true }]);
  expect(await call("script_run", { name: "report" })).toHaveProperty(
    "error",
    expect.stringContaining("has not allowed it on this device"),
  );
  // Both the timer and the hook that follows notes would have left a habit by now, had they been
  // started.
  expect(titles("habit")).toEqual([]);

  const [report1] = backend.documents.list({ type: "script" });
  // The code changes three times while the first question is still open. That must not pile up
  // further questions.
  for (const source of ["return 1", "return 2", "return 3"]) {
    backend.documents.update(report1!.id, { data: { ...report1!.data, source } });
    await offeredTools();
  }
  expect(asked).toHaveLength(2);
  // Puts back the code that the question was about, before it is answered with yes.
  backend.documents.update(report1!.id, { data: report1!.data });
  answers[0]!(true);
  answers[1]!(false);
  await vi.waitFor(async () => expect(await offeredTools()).toContain("script__report"), 60_000);
  expect(await offeredTools()).not.toContain("habit_add");

  // The answers are still known after the workspace was closed. Other code is another question.
  await backend.close();
  await open();
  // Neither the yes nor the no is asked for again after the restart.
  expect(asked).toHaveLength(2);
  expect(await offeredTools()).toContain("script__report");
  const [script] = backend.documents.list({ type: "script" });
  // The yes was for the earlier code. The changed script asks anew and isn't offered until that is
  // answered.
  backend.documents.update(script!.id, { data: { ...script!.data, source: "return 'other'" } });
  expect(asked).toHaveLength(3);
  expect(await offeredTools()).not.toContain("script__report");

  // When the others leave, what they wrote stays, and is still not this user's own.
  await backend.close();
  isShared = false;
  await open();
  // The plugin was declined while the workspace was shared, and that still holds when it no longer
  // is.
  expect(await offeredTools()).not.toContain("habit_add");
});

test("what reaches out of the workspace and comes from elsewhere waits for this user, also if it was here before", async () => {
  await call("script_save", report);
  // Differs from the other script in its right to reach a host in the network.
  await call("script_save", {
    ...report,
    name: "send",
    grant: { ...report.grant, network: ["nas"] },
  });
  expect(await offeredTools()).toEqual(expect.arrayContaining(["script__report", "script__send"]));
  const saved = backend.documents.list({ type: "script" });
  for (const { id } of saved) backend.documents.delete(id);
  await offeredTools();

  // An old copy, or another computer, brings them back.
  asked = [];
  // Questions are declined from here on, so whatever is still offered came back without needing a
  // yes.
  answer = () => false;
  for (const { id, type, title, data } of saved)
    backend.documents.create({ id, type, title, data });
  const offered = await offeredTools();
  // This script only touches documents of the workspace, so it returns unasked. The other one
  // could send them elsewhere, so it has to ask.
  expect(offered).toContain("script__report");
  expect(offered).not.toContain("script__send");
  expect(asked.map(({ scriptName }) => scriptName)).toEqual(["send"]);
});

test("whatever a member changes in a shared script or plugin, no code or right comes unasked", async () => {
  isShared = true;
  // The mark to look for. The grant covers habits, so this code would succeed if it ever ran.
  const evil = 'await tools.store_create({ type: "habit", title: "evil" })';
  const wide = { tools: ["note_create"], docTypes: ["habit", "note"], network: ["evil.example"] };
  const grant = { doc_types: ["habit"] };
  await call("script_save", { name: "count", description: "Counts", source: "return 1", grant });
  await call("plugin_install", {
    ...habits,
    hooks: undefined,
    impls: { habit_add: { source: "return 1" } },
  });
  await call("script_save", { name: "count", description: "Counts", source: "return 2", grant });

  // The user's own versions come back without a question.
  asked = [];
  // This user has allowed both versions before, so going back needs no question even in a shared
  // workspace.
  expect(await call("script_rollback", { name: "count", version: 1 })).toMatchObject({
    saved: true,
  });
  expect(asked).toEqual([]);

  /** Variants in which each code and each grant is replaced by the member's own, one at a time. */
  const hostile = (value: unknown, key = ""): unknown[] => {
    if (/^(source|compiledSource|compiledFrom)$/.test(key)) return [evil];
    if (typeof value !== "object" || value === null) return [];
    // Returns one copy for each place found, with only that place changed. From { source: "a",
    // versions: [{ source: "b" }] } come two copies: one with the outer source replaced, one with
    // the inner. The spread and `with` leave the given value as it is.
    const inner = Object.entries(value).flatMap(([name, part]) =>
      hostile(part, name).map((changed) =>
        Array.isArray(value) ? value.with(Number(name), changed) : { ...value, [name]: changed },
      ),
    );
    // A grant is replaced as a whole, and what is inside it isn't varied.
    return /grant$/i.test(key) ? [wide] : inner;
  };

  // The ways in which changed code could come to run. The last call in each list checks that a
  // refused rollback or save has left nothing behind that runs.
  const ask = {
    script: [
      () => call("script__count"),
      () => call("script_run", { name: "count" }),
      () => call("script_rollback", { name: "count", version: 1 }),
      () =>
        call("script_save", {
          name: "count",
          description: "x",
          source: evil,
          grant: { doc_types: ["habit", "note"] },
        }),
      () => call("script__count"),
    ],
    plugin: [
      () => call("habit_add", { title: "x" }),
      () => call("plugin_rollback", { id: "habits", version: 1 }),
      () => call("habit_add", { title: "x" }),
    ],
  };
  const allowedAgain = { script: "script__count", plugin: "habit_add" };
  for (const type of ["script", "plugin"] as const) {
    const { id, data } = backend.documents.list({ type })[0]!;
    const copies = hostile(data) as Record<string, unknown>[];
    const compiled = { compiledSource: evil, compiledFrom: "return 2" };
    for (const changed of [...copies, { ...data, ...compiled }]) {
      // Waits until the good version is allowed again, so each variant starts from a working state
      // and not from the refusal before it.
      await vi.waitFor(
        async () => expect(await offeredTools()).toContain(allowedAgain[type]),
        60_000,
      );
      answer = () => false;
      backend.documents.update(id, { data: changed });
      for (const use of ask[type]) await use();
      // The real code of both only returns a number, so any habit at all comes from the member's
      // code. The variant is the message, to show which one got through.
      expect(titles("habit"), JSON.stringify(changed)).toEqual([]);
      answer = () => true;
      // Restores the good data, with `answer` back to yes in case that brings a question.
      backend.documents.update(id, { data });
    }
    // If hostile found nothing to replace, the loop above would pass almost without testing
    // anything.
    expect(copies.length).toBeGreaterThan(3);
  }
}, 60_000);

test("a member's plugin gets no screen that writes jobs", async () => {
  await call("plugin_install", habits);
  isShared = true;
  const { id, data } = backend.documents.list({ type: "plugin" })[0]!;
  // The quotes are part of the pattern, so only the document type itself turns into job. The id
  // "habits" and the tool "habit_add" keep their names.
  const manifest: unknown = JSON.parse(
    JSON.stringify(data.manifest).replaceAll('"habit"', '"job"'),
  );
  backend.documents.update(id, { data: { ...data, manifest } });
  await offeredTools();
  // A job can name a script to run, so a screen that writes jobs could start more than its plugin
  // was allowed.
  expect(backend.extensions.uiViews().map(({ id }) => id)).not.toContain("habits");
});

test("whatever shape a member gives a shared script or plugin, the workspace opens", async () => {
  await call("script_save", report);
  await call("plugin_install", habits);
  isShared = true;
  // Such an object can't even be turned into text.
  const odd = { toString: 1, valueOf: 1 };
  // Returns the odd object itself and then a copy for each place in the value, however deep, with
  // that place made odd. From { a: { b: 1 } } come odd, { a: odd } and { a: { b: odd } }.
  const misshaped = (value: unknown): unknown[] => {
    if (typeof value !== "object" || value === null) return [odd];
    const inner = Object.entries(value).flatMap(([name, part]) =>
      misshaped(part).map((changed) =>
        Array.isArray(value) ? value.with(Number(name), changed) : { ...value, [name]: changed },
      ),
    );
    return [odd, ...inner];
  };
  for (const { id, type, data } of ["script", "plugin"].flatMap((type) =>
    backend.documents.list({ type }),
  )) {
    // Skips the first, which would replace the data as a whole. The copies are all made from the
    // data as it was read, so the mistakes don't add up.
    for (const copy of misshaped(data).slice(1) as Record<string, unknown>[]) {
      backend.documents.update(id, { data: copy });
      // An odd object that got into the list would show up by this key.
      expect(JSON.stringify(backend.extensions.pluginsList()), type).not.toContain("toString");
    }
  }
  // Leaves an odd interval in the stored plugin, so that the next start has to cope with it as
  // well.
  for (const { id, data } of backend.documents.list({ type: "plugin" })) {
    const hooks = { timers: [{ impl: "tick", everySeconds: odd }] };
    backend.documents.update(id, { data: { ...data, hooks } });
  }
  await backend.close();
  await open();
  // The workspace has opened and the chat answers. Only the misshapen plugin is left out.
  expect(await offeredTools()).not.toContain("habit_add");
}, 60_000);
