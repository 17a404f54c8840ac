/*
 * Runs a real backend on a temporary folder against a local model server with scripted replies. A
 * test queues replies, sends a message or creates a job, and then looks at the transcript, the
 * documents, the events or the files. The helper `open()` builds the backend and can be called
 * again on the same folder, which is how restarts are played through. Events, notifications and
 * questions are collected in variables that the tests share and that each opening resets. Work
 * that goes on in the background is waited for by polling.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BackendEvent } from "../../../bridge/events.ts";
import type { Document } from "../../../shared/documents.ts";
import type { UserQuestion } from "../../../shared/grants.ts";
import { VELMORA_SERVER_URL } from "../../../shared/server-address.ts";
import { startModelServer, type ModelServer } from "../../../tests/stand-ins/model-server.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import type { WorkspaceBinding } from "../../account/types.ts";
import { DocumentStore } from "../../documents/document-store.ts";
import { SqliteTaskStore } from "../../agent/task-store.ts";
import { SettingsStore } from "../../workspaces/settings-store.ts";
import { DesktopBackend } from "./backend.ts";

let folder: string;
let server: ModelServer;
let backend: DesktopBackend;
let events: BackendEvent[];

/** The documents that a notification or sound was for. */
let notified: Document[];

/** What the assistant has asked the user, who agrees or doesn't. */
let asked: UserQuestion[];
let isAllowed: boolean;

beforeEach(async () => {
  // The server comes before `open()`, which writes the server's address into the settings.
  folder = mkdtempSync(join(tmpdir(), "backend-"));
  server = await startModelServer({ models: [{ id: "auto", owned_by: "route" }] });
  await open();
});

afterEach(async () => {
  // Some tests have already closed the backend, so closing twice must do no harm. The folder goes
  // last, when nothing has its databases open.
  await backend.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

/**
 * Without a key the workspace is not encrypted. If creating fails, `backend` still holds the
 * earlier, closed one.
 */
async function open(key?: Uint8Array) {
  const settings = new SettingsStore(join(folder, "settings.json"), VELMORA_SERVER_URL);
  settings.update({
    servers: [{ id: "own", name: "Own", url: server.url, models: [] }],
    activeModel: { serverId: "own", modelId: "" },
    autoContext: false,
  });
  backend = await DesktopBackend.create(
    backendOptions(folder, {
      settings,
      // `isAllowed` is read when the question comes, so a test can change it after opening.
      confirmGrant: async (question) => {
        asked.push(question);
        return isAllowed;
      },
      fireEffects: (_, document) => notified.push(document),
      ...(key && { encryption: { key } }),
    }),
  );
  // Reset on each opening, so after a restart a test doesn't see what was collected before it.
  events = [];
  notified = [];
  asked = [];
  isAllowed = true;
  backend.onEvent((event) => events.push(event));
}

test("a message runs through its tools to the answer, and the screens hear of it", async () => {
  // One reply for each request: the first calls the tool, and the second answers once the tool's
  // result has been sent back.
  server.reply(
    { calls: [{ name: "note_create", arguments: { title: "Tea", body: "Green" } }] },
    { text: "Done, it is in your notes." },
  );
  const conversation = await backend.chat.send({ text: "Note: green tea" });

  expect(conversation).toMatchObject({ status: "completed", title: "Note: green tea" });
  expect(backend.documents.list({ type: "note" })).toMatchObject([{ title: "Tea", body: "Green" }]);
  // The tool call and the final answer are separate messages of the assistant, with the tool's
  // result between them.
  expect(backend.chat.transcript(conversation.id).messages.map((message) => message.role)).toEqual([
    "system",
    "user",
    "assistant",
    "tool",
    "assistant",
  ]);
  const streamed = events.filter((event) => event.type === "chat-delta");
  expect(streamed.map((event) => event.delta).join("")).toBe("Done, it is in your notes.");
  const [{ id }] = backend.documents.list({ type: "note" }) as [Document];
  // The list is compared whole, so a second event for the same note would fail here.
  expect(events.filter((event) => event.type === "docs-changed")).toEqual([
    { type: "docs-changed", changed: { types: ["note"], ids: [id] } },
  ]);
  expect(backend.taskEvents(conversation.id).some((event) => event.type === "harness")).toBe(true);
  // The account's token is for its own server alone.
  expect(new Set(server.tokens)).toEqual(new Set([undefined]));
});

test("what is sent before the first word leaves a small model its room", async () => {
  await backend.chat.send({ text: "Hello" });
  // The tools are counted with the messages, as both go out with the request.
  const { tools, messages } = server.requests.at(-1)!;
  // This is about 4,000 tokens. Every request pays for what a new tool or sentence adds here.
  expect(JSON.stringify([tools, messages]).length).toBeLessThan(16_800);
});

test("a question finds nothing by its small words alone", async () => {
  // “la” is in three of the titles, and “Pan” and “Sal” share no word with the question.
  const titles = ["Pagar la factura", "Regar la planta", "Ir a la abuela", "Nieve", "Pan", "Sal"];
  for (const title of titles) backend.documents.create({ type: "note", title });
  const search = (query: string) => ({ calls: [{ name: "search", arguments: { query } }] });
  server.reply(search("viaje a la nieve"), { text: "There." });
  const { id } = await backend.chat.send({ text: "?" });
  const result = backend.chat.transcript(id).messages.find((message) => message.role === "tool");
  const { results } = JSON.parse(result!.content!) as { results: { title: string }[] };
  // “Nieve” has the word that matters and comes first. “Ir a la abuela” shares both “a” and “la”
  // with the question and still counts; the two titles that share just “la” are left out.
  expect(results.map(({ title }) => title)).toEqual(["Nieve", "Ir a la abuela"]);
});

test("rare tools cost one line until the model loads them", async () => {
  // The first two replies belong to the first message, the third to the second one.
  server.reply(
    {
      calls: [{ name: "load_tools", arguments: { names: ["timer", "list_delete", "nothing"] } }],
    },
    { text: "Loaded." },
    { text: "Hidden again." },
  );
  const { id } = await backend.chat.send({ text: "Pause the timer" });
  await backend.chat.send({ conversationId: id, text: "Thanks" });

  const offered = server.requests.map((request) =>
    request.tools!.map((tool) => tool.function.name),
  );
  // The tool is missing at first, offered in the request after loading, and gone again with the
  // next message: loading lasts for one run.
  expect(offered.map((names) => names.includes("timer_pause"))).toEqual([false, true, false]);
  const result = backend.chat.transcript(id).messages.find((message) => message.role === "tool");
  // One name can load several tools: “timer” brings both. Names that can't be loaded are reported
  // back without failing the call.
  expect(JSON.parse(result!.content!)).toEqual({
    loaded: ["timer_pause", "timer_resume"],
    unknown: ["list_delete", "nothing"],
    note: "Now callable — invoke them on your next step.",
  });
});

test("a conversation answers one message at a time; stopping ends only the one under way", async () => {
  // The pauses between the pieces leave time to stop the answer halfway.
  server.reply({ text: "one ".repeat(50), pieceDelayMs: 20 }, { text: "two" }, { text: "three" });
  const first = backend.chat.send({ text: "First" });
  // Stopping has to wait for the first piece, as the test expects part of the answer to be kept.
  await vi.waitFor(
    () => expect(events.some((event) => event.type === "chat-delta")).toBe(true),
    60_000,
  );
  const id = backend.chat.conversations()[0]!.id;
  // Not awaited: it has to queue behind the first message.
  const second = backend.chat.send({ conversationId: id, text: "Second" });

  expect(() => backend.chat.delete(id)).toThrow("can't delete a conversation while it's running");
  expect(backend.chat.cancel(id)).toBe(true);
  // The second message is still to come, but a repeated stop must not take it along.
  expect(backend.chat.cancel(id)).toBe(false);
  // An answer that the user stops counts as completed, not failed.
  expect(await first).toMatchObject({ status: "completed", error: null });
  expect(await second).toMatchObject({ status: "completed", error: null });

  // Skips the system's and the user's message to get at the answer that was cut.
  const [, , stopped] = backend.chat.transcript(id).messages;
  expect(stopped).toMatchObject({ ending: "stopped", content: expect.stringMatching(/^one/) });

  expect(backend.taskEvents(id)).not.toEqual([]);
  backend.chat.delete(id);
  // Deleting takes the events from view at once, while the messages can still be brought back, as
  // the next lines show.
  expect(backend.taskEvents(id)).toEqual([]);
  expect(() => backend.chat.delete(id)).toThrow(`conversation not found: ${id}`);
  expect(backend.chat.restore(id).id).toBe(id);
  expect(backend.chat.transcript(id).messages.filter((m) => m.role === "user")).toHaveLength(2);
});

test.each([
  { that: "asks to be left alone", busy: { status: 429, retryAfter: 0.2 } },
  { that: "still loads its model", busy: { status: 503 } },
])("a scheduled run waits for a server that $that", async ({ busy }) => {
  // This is more often than a single answer tries again by itself.
  server.reply(busy, busy, busy, busy, { text: "Water the plants." });
  // The job has no time of its own; the run is started by hand in the next line.
  const job = backend.documents.create({ type: "job", title: "Plants" });
  const { id, status } = await backend.chat.startOrResume("job:plants", "Remind the user", job);
  expect(status).toBe("completed");
  expect(backend.chat.transcript(id).messages.at(-1)?.content).toBe("Water the plants.");
});

test.each([
  { by: "deleted", ending: "stopped" },
  { by: "cancelled", ending: "stopped" },
  { by: "cancelled by its own run", ending: undefined },
])("a job that waits for the model and is $by ends as $ending", async ({ by, ending }) => {
  // A time this far away keeps the schedule from starting the job, so the run below is the only
  // one.
  const data = { status: "scheduled", nextRun: "2999-01-01T00:00:00.000Z" };
  const job = backend.documents.create({ type: "job", title: "Plants", data });
  // Here the run cancels its own job first and then meets the busy server. It must go on to its
  // answer, as nobody else has ended it.
  if (!ending) server.reply({ calls: [{ name: "job_cancel", arguments: { id: job.id } }] });
  const busy = { status: 503 };
  server.reply(busy, busy, busy, busy, { text: "Water the plants." });

  // Not awaited, so that the job can be deleted or cancelled while its run is under way.
  const run = backend.chat.startOrResume("job:plants", "Remind the user", job);
  if (by === "deleted") backend.documents.delete(job.id);
  if (by === "cancelled") backend.documents.update(job.id, { data: { ...data, status: by } });
  // If it had failed, the user would be asked to try it again.
  expect((await run).status).toBe("completed");
  const last = backend.chat.transcript("job:plants").messages.at(-1)!;
  // A stopped run ends without content, since no word of the answer had come. The run that
  // cancelled its own job has no special ending.
  expect([last.ending, last.content]).toEqual([ending, ending ? null : "Water the plants."]);
});

test("a reminder that repeats doesn't wait for the model past its next time", async () => {
  // The server asks for 7200 seconds, which is two hours, but the reminder is due again after 60
  // minutes. The run fails instead of waiting.
  server.reply({ status: 429, retryAfter: 7200 });
  const data = { everyMinutes: 60, nextRun: new Date().toISOString() };
  const job = backend.documents.create({ type: "job", title: "Drink", data });
  const { status } = await backend.chat.startOrResume("job:drink", "Remind the user", job);
  expect(status).toBe("failed");
});

test("work that was scheduled and could not be done is told of", async () => {
  server.reply({ status: 403 });
  // Due now, so creating the job is enough to start it.
  const data = { prompt: "Switch it on", status: "scheduled", nextRun: new Date().toISOString() };
  backend.documents.create({ type: "job", title: "School alarm on again", data });
  await vi.waitFor(() => expect(notified).toHaveLength(1), 60_000);
  // The notification carries the job's title, and its text points to “Retry”.
  expect(notified[0]).toMatchObject({
    title: "School alarm on again",
    body: expect.stringMatching(/could not be done.*“Retry”/),
  });
});

test("a reminder whose next one was scheduled before the failure is not said to have ended", async () => {
  const next = { title: "Rent", prompt: "Remind of the rent", at: "2999-01-01" };
  // The run schedules the next reminder before its second request is refused.
  server.reply({ calls: [{ name: "job_schedule", arguments: next }] }, { status: 400 });
  const data = { prompt: next.prompt, status: "scheduled", nextRun: new Date().toISOString() };
  backend.documents.create({ type: "job", title: "Rent", data });
  await expect.poll(() => notified).toHaveLength(1);
  // Compared whole, so added words about “Retry” or an end of the reminders would fail.
  expect(notified[0]!.body).toBe("This could not be done: scripted refusal");
});

test("closing stops a run, keeps what was read of it, and a retry after reopening goes on", async () => {
  server.reply({ text: "never ".repeat(500), pieceDelayMs: 20 });
  const cut = backend.chat.send({ text: "Remember me" });
  await vi.waitFor(
    () => expect(events.some((event) => event.type === "chat-delta")).toBe(true),
    60_000,
  );
  await backend.close();
  // The promise is fulfilled with a failed conversation; closing doesn't make it reject.
  const { id, ...told } = await cut;
  expect(told).toMatchObject({ status: "failed", error: expect.stringMatching(/was closed/) });

  await open();
  // “closed” tells this ending from “stopped”, which is the user's own doing. The words read so
  // far were saved.
  const read = { content: expect.stringMatching(/^never/), ending: "closed" };
  expect(backend.chat.transcript(id).messages.at(-1)).toMatchObject(read);
  server.reply({ text: "Here I am." });
  expect(await backend.chat.retry(id)).toMatchObject({ status: "completed" });
  // The retry answers in the same conversation, and its last message holds the new words alone.
  expect(backend.chat.transcript(id).messages.at(-1)!.content).toBe("Here I am.");
});

test("the user is shown what a note would lose whose end the model had no room for", async () => {
  // More than 500,000 characters, far more than the model is given to read.
  const lines = Array.from({ length: 20_000 }, (_, at) => `Day ${at}: sun, and teh sea.`);
  const { id, body } = backend.documents.create({
    type: "note",
    title: "Diary",
    body: lines.join("\n"),
  });
  // The first nine lines, mended, sent as if they were the whole note. Accepting them would lose
  // the other 19,991.
  const mended = lines.slice(0, 9).join("\n").replaceAll("teh", "the");
  const rewrite = { calls: [{ name: "note_update", arguments: { id, body: mended } }] };
  const read = { calls: [{ name: "note_get", arguments: { id } }] };
  isAllowed = false;
  // The rewrite is scripted twice, yet the check below expects a single question, as
  // `toMatchObject` also compares the length of arrays.
  server.reply(read, rewrite, rewrite, { text: "Well." });
  await backend.chat.send({ text: "Mend the typos" });
  // `lines[9]` is the tenth line, the first that the rewrite would drop. The user has to see it
  // among what is lost.
  const before = expect.stringContaining(lines[9]!);
  expect(asked).toMatchObject([{ deeds: [{ changes: [{ before, after: mended }] }] }]);
  // The refusal leaves the whole note in place.
  expect(backend.documents.list({ type: "note" })).toMatchObject([{ body }]);
});

test("the texts a deleted conversation has read go with it, once it cannot be restored", async () => {
  const write = (title: string) => ({ calls: [{ name: "note_create", arguments: { title } }] });
  server.reply(write("Tea"), { text: "Done." }, write("Milk"), { text: "Done." });
  const kept = await backend.chat.send({ text: "First" });
  const deleted = await backend.chat.send({ text: "Second" });
  backend.chat.delete(deleted.id);
  await backend.close();
  await open();
  await backend.close();

  // The backend is closed by now, so its database can be opened directly to look up what each
  // conversation has read.
  const store = new DocumentStore(join(folder, "documents.db"));
  const notes = store.list({ type: "note" }).map(({ id }) => id);
  // Both notes still exist; what differs is the text stored for each conversation.
  const readBy = (task: string) => notes.some((id) => store.readBody(task, id) !== undefined);
  expect([readBy(kept.id), readBy(deleted.id)]).toEqual([true, false]);
  store.close();
});

test("a job cut off by closing goes on in its own conversation", async () => {
  // The tool call finishes before the closing, and the slow answer after it is cut off.
  server.reply({ calls: [{ name: "note_create", arguments: { title: "Report" } }] });
  server.reply({ text: "never ".repeat(500), pieceDelayMs: 20 });
  const nextRun = new Date().toISOString();
  const data = { prompt: "Write the report", status: "scheduled", nextRun };
  const job = backend.documents.create({ type: "job", title: "Report", data });
  await vi.waitFor(
    () => expect(events.some((event) => event.type === "chat-delta")).toBe(true),
    60_000,
  );
  await backend.close();

  // Queued before opening, since the job goes on without being asked.
  server.reply({ text: "Written." });
  await open();
  await vi.waitFor(() => {
    const [stored] = backend.documents.list({ type: "job" });
    // A job that runs once ends as “cancelled”. The cut and the continued run count as one.
    expect(stored).toMatchObject({ id: job.id, data: { status: "cancelled", runs: 1 } });
  }, 60_000);
  expect(backend.chat.conversations()).toMatchObject([{ title: "Report", status: "completed" }]);
  // A second note would mean that the finished tool call was carried out again.
  expect(backend.documents.list({ type: "note" })).toHaveLength(1);
});

test("a job that falls due without a network runs once there is one", async () => {
  // With the server gone, the job's first attempt can't connect.
  await server.close();
  const nextRun = new Date().toISOString();
  const data = { prompt: "Write the report", status: "scheduled", nextRun };
  backend.documents.create({ type: "job", title: "Report", data });
  await vi.waitFor(
    () => expect(backend.chat.conversations()).toMatchObject([{ status: "failed" }]),
    60_000,
  );
  // The settings hold the old address, so the new server has to listen on the same port.
  const port = Number(new URL(server.url).port);
  server = await startModelServer({ port, replies: [{ text: "Written." }] });
  await vi.waitFor(() => {
    expect(backend.chat.conversations()).toMatchObject([{ status: "completed" }]);
    // The failed attempt isn't counted as a run.
    expect(backend.documents.list({ type: "job" })).toMatchObject([{ data: { runs: 1 } }]);
  }, 60_000);
});

test("a run that died with the application can be retried", async () => {
  server.reply({ text: "Half" });
  const { id } = await backend.chat.send({ text: "Hello" });
  await backend.close();
  const tasks = new SqliteTaskStore(join(folder, "tasks.db"));
  // Closing in order would not leave this status, so it is written into the database by hand, as a
  // crash would leave it.
  tasks.updateTask(id, { status: "running" });
  tasks.close();

  await open();
  // Opening finds a run that nothing is working on and marks it as failed, the state from which a
  // retry starts.
  expect(backend.chat.transcript(id).task).toMatchObject({
    status: "failed",
    error: "The workspace was closed before this answer was complete.",
  });
});

test("a wrong key opens nothing and leaves nothing open", async () => {
  await backend.close();
  // The first opening had no key, so its files are removed and the workspace starts again as an
  // encrypted one.
  rmSync(folder, { recursive: true });
  await open(new Uint8Array(32).fill(1));
  backend.documents.create({ type: "note", title: "Secret" });
  await backend.close();

  await expect(open(new Uint8Array(32).fill(2))).rejects.toThrow();
  // Opens right after the failure, which shows that the failed attempt has not kept hold of the
  // files and has not changed them.
  await open(new Uint8Array(32).fill(1));
  expect(backend.documents.list({ type: "note" })).toHaveLength(1);
});

test("a picture that is being stored when the application closes is stored", async () => {
  // Eight million characters of base64, about 6 MB as a picture, so that storing it is still under
  // way when the closing starts.
  const body = `![a](data:image/png;base64,${"abcd".repeat(2_000_000)})`;
  const written = backend.documents.withPictures(body, (documents) =>
    documents.create({ type: "note", title: "Last picture", body }),
  );
  // Closing begins before the write is done and has to wait for it, or the note would be lost.
  await Promise.all([backend.close(), written]);
  await open();
  expect(backend.documents.list({ type: "note" })[0]?.body.length).toBe(body.length);
});

test("documents that are gone, and conversations that cannot be read, are told of", async () => {
  backend.documents.create({ type: "note", title: "Precious" });
  expect(backend.warning).toBe("");
  await backend.close();
  rmSync(join(folder, "documents.db"));
  // Two different losses at once: the documents are missing, and the conversations are there but
  // unreadable.
  writeFileSync(join(folder, "tasks.db"), "no database");
  await open();
  expect(backend.warning).toMatch(/opened empty.*conversations.*set aside/);
  expect(backend.chat.conversations()).toEqual([]);
  expect(readdirSync(folder).join()).toContain("tasks.db.unreadable-");
  await backend.close();
  // The warning belongs to the opening that found the damage; the next one is quiet.
  await open();
  expect(backend.warning).toBe("");

  await backend.close();
  // Damaged documents stop the opening, while damaged conversations were set aside. Nothing is
  // opened empty in place of a file that may still hold the user's notes.
  writeFileSync(join(folder, "documents.db"), "no database");
  await expect(open()).rejects.toThrow(/documents\.db is damaged/);
  rmSync(join(folder, "documents.db"));
  await open();
});

test("damaged settings are told of, and kept", async () => {
  await backend.close();
  const file = join(folder, "settings.json");
  writeFileSync(file, '{"maxSteps":');
  // Built here and not through `open()`, which would write to the settings straight away.
  const settings = new SettingsStore(file, VELMORA_SERVER_URL);
  backend = await DesktopBackend.create(backendOptions(folder, { settings }));
  expect(backend.warning).toMatch(/settings.*could not be read/);
  expect(readdirSync(folder).join()).toContain("settings.json.unreadable-");
});

test("the account has the workspace exactly as long as its documents can be written", async () => {
  // A folder inside the shared one, so it is removed along with it.
  const options = backendOptions(mkdtempSync(join(folder, "bound-")));
  let binding: WorkspaceBinding | undefined;
  let listeners = 0;
  const accountManager = {
    ...options.accountManager,
    attachWorkspace: (attached: WorkspaceBinding) => void (binding = attached),
    // Writes while the backend is closing: detaching has to come before the store is closed, or
    // this throws.
    detachWorkspace: () => void binding!.store.create({ type: "note", title: "Last words" }),
    remoteWrites: {
      dataOfDeleted: () => undefined,
      collectionsOf: () => [],
      isFromOthers: () => false,
      // Adds one on subscribing and returns the function that takes it off again, so the count
      // shows whether a listener was left behind.
      onRoundEnd: () => (listeners++, () => listeners--),
    },
  };
  const bound = await DesktopBackend.create({ ...options, accountManager });
  binding!.store.create({ type: "note", title: "From afar" });
  expect(bound.documents.list({ type: "note" })).toHaveLength(1);
  await bound.close();
  // After closing, the binding that the account still holds must not reach the documents.
  expect(() => binding!.store.list()).toThrow();
  expect(listeners).toBe(0);

  const store = new DocumentStore(join(options.dataDir, "documents.db"));
  // The note from afar and the one written while detaching.
  expect(store.list({ type: "note" })).toHaveLength(2);
  store.close();
});

test("questions to the user are told apart, and closing refuses what waits", async () => {
  const request = { scriptName: "s", description: "", grant: {}, expansions: [] } as never;
  const one = backend.grants.ask(request);
  const two = backend.grants.ask(request);
  // In the order of asking, so `ids[1]` belongs to `two`.
  const ids = events.flatMap((event) => (event.type === "grant-request" ? [event.id] : []));
  backend.grants.respond(ids[1]!, true);
  // The first answer to a question counts; a later one changes nothing.
  backend.grants.respond(ids[1]!, false);
  expect(await two).toBe(true);
  await backend.close();
  // Closing settles the open question as refused, so the caller isn't left waiting.
  expect(await one).toBe(false);
});
