/*
 * Runs SettingsStore against a real JSON file in a temporary folder that is new for each test. A
 * record gets into the file through store() or through an update, and a new SettingsStore usually
 * reads it back, so the result has been through the disk and sanitizeSettings. Bad patches,
 * damaged or unreadable files, older records and server addresses are covered this way. The test
 * of a refresh calls mergeServerModels directly and uses no file.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";
import { defaultSettings, mergeServerModels } from "../../shared/settings-rules.ts";
import { SettingsStore } from "./settings-store.ts";

const SERVER = "http://127.0.0.1:9";
let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "settings-"));
  file = join(folder, "settings.json");
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * A store reads its file once and then answers from memory. Only a new store for each call shows
 * what an earlier update really left on the disk.
 */
const open = () => new SettingsStore(file, SERVER);
const store = (record: unknown) => writeFileSync(file, JSON.stringify(record));

test("without a file the defaults hold, and the account server is known also after it has moved", () => {
  expect(open().get()).toEqual(defaultSettings(SERVER));
  open().update({ maxSteps: 2.5 });
  const MOVED = "https://moved.example";
  // text() wrote ACCOUNT_SERVER in place of the url, so a store that is given another address
  // finds its account server there.
  expect(new SettingsStore(file, MOVED).get()).toEqual({
    ...defaultSettings(MOVED),
    maxSteps: 2.5,
  });
});

const ignoredPatches = [
  { maxSteps: 0 },
  { maxSteps: "12" },
  { contextMode: "everything" },
  { servers: [] },
  { servers: [{ name: "no id" }] },
  { lastChimes: { alarm: "no such chime" } },
  { defaultCalendarHome: { kind: "mcp", serverId: "s1" } },
  "nonsense",
];
for (const patch of ignoredPatches) {
  test(`an update leaves the record alone for ${JSON.stringify(patch)}`, () => {
    // update merges only the top level. If the unknown alarm came through as an empty lastChimes,
    // it would wipe out the timer's "ding", so the whole field has to drop out.
    open().update({ maxSteps: 7, lastChimes: { timer: "ding" } });
    const before = open().get();
    expect(open().update(patch)).toEqual(before);
  });
}

test("a damaged file reads as the defaults and is kept beside the next write", () => {
  writeFileSync(file, '{"maxSteps": 12');
  // The parse error has no syscall, so #read sets the file aside and goes on with {}. The 12 in
  // the cut-off text is not salvaged; 30 is the default.
  expect(open().get().maxSteps).toBe(30);
  open().update({ autoContext: false });

  const kept = readdirSync(folder).find((name) => name.includes("unreadable"));
  expect(readFileSync(join(folder, kept!), "utf8")).toBe('{"maxSteps": 12');
  expect(open().get().autoContext).toBe(false);
});

test("settings that can't be read now are not replaced by the defaults", () => {
  // Reading a folder fails with EISDIR, which has a syscall, so #read throws it on and sets
  // nothing aside. update calls get first and fails before it writes.
  mkdirSync(file);
  expect(() => open().get()).toThrow("EISDIR");
  expect(() => open().update({ maxSteps: 7 })).toThrow("EISDIR");
  expect(readdirSync(folder)).toEqual(["settings.json"]);

  rmdirSync(file);
  // This store is kept in a variable because its update leaves the record in memory. The last get
  // answers from there, although the path is a folder again.
  const settings = open();
  settings.update({ maxSteps: 7 });
  rmSync(file);
  mkdirSync(file);
  expect(settings.get().maxSteps).toBe(7);
});

test("a server is repaired field by field, and the hosted one follows its new address", () => {
  store({
    servers: [
      { id: "corvanth", name: "Corvanth", url: "https://Server.Corvanth.example/" },
      {
        id: "mine",
        name: "",
        models: [{ id: "" }, { id: "m", pricing: { inputPerMTok: 1 } }],
        lastError: 5,
      },
      { name: "without an id" },
    ],
  });
  // Only entries without an id are lost, both servers and models. An empty name becomes the id, a
  // missing url becomes "", and a pricing with one price alone becomes null.
  expect(open().get().servers).toEqual([
    { id: "corvanth", name: "Velmora", url: VELMORA_SERVER_URL, models: [] },
    {
      id: "mine",
      name: "mine",
      url: "",
      models: [
        {
          id: "m",
          manual: false,
          contextWindow: null,
          maxOutputTokens: null,
          pricing: null,
          cacheTtlSeconds: null,
        },
      ],
    },
  ]);
});

test("a record of the old local server moves to the account server with its model", () => {
  store({ serverUrl: "http://localhost:8484", model: "big" });
  expect(open().get().activeModel).toEqual({ serverId: "default", modelId: "big" });
  expect(open().get().servers[0]?.url).toBe("http://localhost:8484");

  // The empty patch still writes the whole record, now with servers and activeModel instead of
  // serverUrl and model. Only the next read of that form moves it to the account server.
  open().update({});
  expect(open().get().servers).toEqual(defaultSettings(SERVER).servers);
  expect(open().get().activeModel).toEqual({ serverId: "corvanth", modelId: "big" });
});

test("an old local server that was touched stays", () => {
  const server = { id: "default", name: "Model server", url: "http://localhost:8484/", models: [] };
  store({ servers: [server] });
  expect(open().get().servers).toEqual([{ ...server, url: "http://localhost:8484" }]);
});

test("a refresh keeps a model added by hand until the server lists it", () => {
  const model = (id: string, manual: boolean) => ({
    id,
    manual,
    contextWindow: null,
    maxOutputTokens: null,
    pricing: null,
    cacheTtlSeconds: null,
  });
  const { manual: _, ...listed } = { ...model("c", false), ownedBy: "x" };
  const stored = [model("a", true), model("b", false)];
  const merged = (ids: string[]) =>
    mergeServerModels(
      stored,
      ids.map((id) => ({ ...listed, id })),
    ).map(({ id, manual }) => [id, manual]);

  // The server's list sets the order. It now names "a", which loses its manual mark, while "b" is
  // neither listed nor manual and disappears.
  expect(merged(["c", "a"])).toEqual([
    ["c", false],
    ["a", false],
  ]);
  expect(merged(["c"])).toEqual([
    ["c", false],
    ["a", true],
  ]);
});

// A final /v1 or /v1/chat/completions is cut off, but a path before it stays. Without a scheme,
// local names and private addresses get http, others https.
test.each([
  ["https://api.example.com/v1", "https://api.example.com"],
  ["https://api.example.com/api/v1/chat/completions", "https://api.example.com/api"],
  [" api.example.com/v1/ ", "https://api.example.com"],
  ["localhost:8420", "http://localhost:8420"],
  ["nas.lan/v1", "http://nas.lan"],
  ["192.168.1.5:11434", "http://192.168.1.5:11434"],
  ["https://gateway.example/v1/mine/open", "https://gateway.example/v1/mine/open"],
])("a model server entered as %s is found", (entered, url) => {
  const server = { id: "a", name: "A", url: entered, models: [] };
  expect(open().update({ servers: [server] }).servers[0]!.url).toBe(url);
});
