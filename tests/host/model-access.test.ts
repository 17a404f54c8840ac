import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, expect, test } from "vitest";
import { startModelServer } from "../stand-ins/model-server.ts";
import { FileCredentialStore } from "../../main/connections/credential-store.ts";
import type { Settings } from "../../shared/settings.ts";
import { defaultSettings, modelToAsk } from "../../shared/settings-rules.ts";
import { SilentServerError } from "../../main/agent/attempt-guard.ts";
import { plainFailure } from "../../main/host/model-failures.ts";

// The account server's address is fixed while the host loads.
const accountServer = await startModelServer({ replies: [{ text: "hello" }] });
const otherServer = await startModelServer({ replies: [{ text: "hi" }] });
process.env.ASSISTANT_SERVER_URL = accountServer.url;
const { defaultModelAccess, listServerModels, SIGNED_OUT_MESSAGE } =
  await import("../../main/host/model-access.ts");
const { ModelKeys } = await import("../../main/host/model-keys.ts");
afterAll(() => Promise.all([accountServer.close(), otherServer.close()]));

const folder = mkdtempSync(join(tmpdir(), "model-keys-"));
afterAll(() => rmSync(folder, { recursive: true }));
const keys = new ModelKeys(new FileCredentialStore(join(folder, "secrets.json")));
const logins = (token?: string) => ({
  account: { token: async () => token, refresh: async () => false },
  keys,
});
const request = { model: "auto", messages: [{ role: "user" as const, content: "Hello" }] };
const settings = (change: Partial<Settings> = {}) => ({
  ...defaultSettings(accountServer.url),
  ...change,
});
const other = { id: "other", name: "Other", url: otherServer.url, models: [] };

test("only the account's own server sees the account's token", async () => {
  const mine = defaultModelAccess(settings(), {}, logins("secret"));
  await mine.client.complete(request);
  await mine.listModels();
  expect(new Set(accountServer.tokens)).toEqual(new Set(["Bearer secret"]));

  const theirs = defaultModelAccess(settings({ servers: [other] }), {}, logins("secret"));
  await theirs.client.complete(request);
  await theirs.listModels();
  expect(new Set(otherServer.tokens)).toEqual(new Set([undefined]));
});

test("signed out, only the user's own servers answer", async () => {
  const asked = accountServer.requests.length;
  const { client } = defaultModelAccess(settings(), {}, logins());
  await expect(client.complete(request)).rejects.toThrow(SIGNED_OUT_MESSAGE);
  expect(accountServer.requests).toHaveLength(asked);

  const own = defaultModelAccess(settings({ servers: [other] }), {}, logins());
  await expect(own.client.complete(request)).resolves.toHaveProperty("choices");
});

test("an answer that takes long ends when the account server is kept out meanwhile", async () => {
  let isServerLet = true;
  const access = defaultModelAccess(
    settings(),
    { isServerLet: () => isServerLet },
    logins("secret"),
  );
  await access.client.complete(request);
  isServerLet = false;
  const asked = accountServer.requests.length;
  await expect(access.client.complete(request)).rejects.toThrow("another model");
  expect(accountServer.requests).toHaveLength(asked);
});

test("without any model the user reads what it takes to have one", async () => {
  // These are the account server's own words.
  const answer = { error: { message: "Set ACCOUNT_SERVER_MODEL_URL.", type: "no_model" } };
  const server = createServer((_request, response) =>
    response.writeHead(424).end(JSON.stringify(answer)),
  );
  await once(server.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { client } = defaultModelAccess(
    settings({ servers: [{ ...other, url }] }),
    {},
    logins("x"),
  );
  await expect(client.complete(request)).rejects.toThrow(/Add server.*On device.*models/s);
  server.close();
});

test("a server's stored models are listed without asking it", async () => {
  const model = { manual: true, contextWindow: 8, maxOutputTokens: null, pricing: null };
  const models = ["a", "b"].map((id) => ({ ...model, id, cacheTtlSeconds: null }));
  const servers = [{ ...other, url: "http://127.0.0.1:9", models }];
  const listed = await defaultModelAccess(settings({ servers }), {}, logins()).listModels();
  expect(listed.map(({ id }) => id)).toEqual(["a", "b"]);
});

test("a model on the device needs no account, and a stopped run starts no generation", async () => {
  const local = settings({ modelProvider: "local", localModel: "no such model" });
  const access = defaultModelAccess(local, { signal: AbortSignal.abort() }, logins());
  expect((await access.listModels()).map(({ id }) => id)).toEqual(["qwen3.5-0.8b-q4_k_m"]);
  await expect(access.client.complete(request)).rejects.toThrow("Run cancelled");
});

test("a server gets the key that was entered for its address, and no other server does", async () => {
  const locked = await startModelServer({ key: "sk-1" });
  const mine = { ...other, id: "locked", name: "Mine", url: locked.url };
  const ask = (server = mine) =>
    defaultModelAccess(settings({ servers: [server] }), {}, logins("x")).client.complete(request);

  await expect(ask()).rejects.toThrow(/asks for a key.*“Mine”/);
  await keys.set(mine, "sk-wrong");
  await expect(ask()).rejects.toThrow(/doesn't accept the key/);
  await keys.set(mine, " sk-1\n");
  await ask();
  expect(locked.requests).toHaveLength(1);

  // Somebody who can change an address must not get the key by that.
  await ask({ ...mine, url: otherServer.url });
  expect(otherServer.tokens.at(-1)).toBeUndefined();

  await expect(keys.set(mine, "schlüssel")).rejects.toThrow(/^((?!schl).)*$/);
  await keys.set(mine, "");
  await expect(ask()).rejects.toThrow(/asks for a key/);
  await locked.close();
});

test("each way to fail is told apart, when models are listed and when a message is sent", async () => {
  const website = createServer((_request, response) =>
    response.writeHead(200, { "content-type": "text/html" }).end("<h1>Hello</h1>"),
  );
  await once(website.listen(0, "127.0.0.1"), "listening");
  const page = `http://127.0.0.1:${(website.address() as AddressInfo).port}`;

  const gone = await startModelServer();
  await gone.close();

  const cases: [string, RegExp][] = [
    [gone.url, /^Nothing answers at 127\.0\.0\.1:\d+\./],
    ["http://127.0.0.1:9", /^Cannot reach 127\.0\.0\.1:9: bad port\. Check/],
    ["http://no-such-host.invalid:80", /^There is no server called no-such-host\.invalid\./],
    [page, /answers, but not as a model server/],
    [`${otherServer.url}/v1`, /answers, but not as a model server|no such route/],
    ["localhost:8420", /“Other” has no valid address/],
    ["http://me:pass@127.0.0.1:9", /^((?!pass@).)*name or password in it/],
  ];
  const failures = await Promise.all(
    cases.map(async ([url]) => {
      const server = { ...other, url };
      const { client } = defaultModelAccess(settings({ servers: [server] }), {}, logins("x"));
      return Promise.all(
        [listServerModels(server, logins("x")), client.complete(request)].map((asked) =>
          asked.then(String, (error: Error) => error.message),
        ),
      );
    }),
  );
  for (const [at, [url, sentence]] of cases.entries()) {
    expect(failures[at], url).toEqual([
      expect.stringMatching(sentence),
      expect.stringMatching(sentence),
    ]);
  }
  website.close();
});

test.each([
  {
    name: "a connection that breaks in the middle of an answer",
    answer: (response: ServerResponse) => response.write("data: {}\n\n", () => response.destroy()),
    says: /^The connection to 127\.0\.0\.1:\d+ broke off/,
  },
  {
    name: "the error page of a proxy",
    answer: (response: ServerResponse) => response.writeHead(502).end("<html>Bad Gateway</html>"),
    says: /^127\.0\.0\.1:\d+ answers with an error page \(502\)[^<]*$/,
  },
])("$name is told in a sentence", async ({ answer, says }) => {
  const broken = createServer((asked, response) =>
    asked.resume().on("end", () => answer(response)),
  );
  await once(broken.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(broken.address() as AddressInfo).port}`;
  const { client } = defaultModelAccess(
    settings({ servers: [{ ...other, url }] }),
    {},
    logins("x"),
  );
  await expect(client.complete(request).finally(() => broken.close())).rejects.toThrow(says);
});

test("while it tries again, the chat says why", async () => {
  const gone = await startModelServer();
  await gone.close();
  const reasons: unknown[] = [];
  const onRetry = ({ error }: { error: unknown }) => void reasons.push(String(error));
  const away = settings({ servers: [{ ...other, url: gone.url }] });
  const { client } = defaultModelAccess(away, { onRetry }, logins("x"));
  await expect(client.complete(request)).rejects.toThrow("Nothing answers at");
  expect(reasons[0]).toContain("Nothing answers at");
});

test("silence is told as such, not as a wrong address", () => {
  const server = { name: "Home", url: "http://home:1" };
  const listTimedOut = new Error("Cannot reach home:1", {
    cause: new DOMException("The operation was aborted due to timeout", "TimeoutError"),
  });
  for (const error of [new SilentServerError(120_000), listTimedOut]) {
    expect(String(plainFailure(error, server, true))).toContain("home:1 takes too long to answer");
  }
});

const model = { manual: false, contextWindow: 8, maxOutputTokens: null, pricing: null };
const offered = (id: string, ownedBy = "") => ({ ...model, id, ownedBy, cacheTtlSeconds: null });
const askedFor = [
  {
    name: "its own model",
    wanted: "b",
    chosen: "a",
    models: [offered("a"), offered("b")],
    is: "b",
  },
  { name: "the chosen one, for a chat begun elsewhere", wanted: "auto", chosen: "b", is: "b" },
  { name: "the first one, when nothing was chosen", wanted: "auto", chosen: "", is: "a" },
  { name: "a choice it has lost, and may still know", wanted: "x", chosen: "x", is: "x" },
  {
    name: "the first one that can chat",
    wanted: "auto",
    chosen: "",
    models: [offered("text-embedding-ada-002"), offered("whisper-1"), offered("b")],
    is: "b",
  },
  {
    name: "its own choice, where it has routes",
    wanted: "b",
    chosen: "",
    models: [offered("a"), offered("auto", "route")],
    is: "auto",
  },
];
for (const { name, wanted, chosen, models = [offered("a"), offered("b")], is } of askedFor) {
  test(`a server is asked for ${name}`, () => {
    expect(modelToAsk(wanted, { ...other, models }, chosen)).toBe(is);
  });
}
