/*
 * Tries the choice of a model against small HTTP servers on this machine. Two of them run for the
 * whole file and record what they are asked, so a test that counts requests has to compare with an
 * earlier count. The address of the first one must be in the environment before the tested module
 * is loaded.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, expect, test } from "vitest";
import { startModelServer } from "../../tests/stand-ins/model-server.ts";
import type { Settings } from "../../shared/settings.ts";
import { defaultSettings } from "../../shared/settings-rules.ts";

// The account server's address is fixed while the host loads.
const accountServer = await startModelServer({ replies: [{ text: "hello" }] });
const otherServer = await startModelServer({ replies: [{ text: "hi" }] });
process.env.ASSISTANT_SERVER_URL = accountServer.url;
/**
 * A static import would run before the assignment above, so the module is loaded here by hand.
 */
const { defaultModelAccess, SIGNED_OUT_MESSAGE } = await import("./model-access.ts");
afterAll(() => Promise.all([accountServer.close(), otherServer.close()]));

const tokens = (token?: string) => ({ token: async () => token, refresh: async () => false });
const request = { model: "auto", messages: [{ role: "user" as const, content: "Hello" }] };
/**
 * A changed field replaces the default one as a whole: `servers` given here is the full list.
 */
const settings = (change: Partial<Settings> = {}) => ({
  ...defaultSettings(accountServer.url),
  ...change,
});
/**
 * With no stored models, `listModels` has to ask this server.
 */
const other = { id: "other", name: "Other", url: otherServer.url, models: [] };

test("only the account's own server sees the account's token", async () => {
  const mine = defaultModelAccess(settings(), {}, tokens("secret"));
  await mine.client.complete(request);
  await mine.listModels();
  // The set folds equal tokens into one entry, so a single request with another token would show
  // up as a second.
  expect(new Set(accountServer.tokens)).toEqual(new Set(["Bearer secret"]));

  const theirs = defaultModelAccess(settings({ servers: [other] }), {}, tokens("secret"));
  await theirs.client.complete(request);
  await theirs.listModels();
  expect(new Set(otherServer.tokens)).toEqual(new Set([undefined]));
});

test("signed out, a run fails for good without asking the server", async () => {
  // The earlier test has already used this server, so the count doesn't start at zero.
  const asked = accountServer.requests.length;
  const { client } = defaultModelAccess(settings(), {}, tokens());
  await expect(client.complete(request)).rejects.toThrow(SIGNED_OUT_MESSAGE);
  expect(accountServer.requests).toHaveLength(asked);
});

test("without any model the user reads what it takes to have one", async () => {
  // As the account server says it.
  const answer = { error: { message: "Set ACCOUNT_SERVER_MODEL_URL.", type: "no_model" } };
  // A 424 with a JSON body gets no sentence from `plainFailure`. The refusal passes through
  // unchanged, and its body can still be searched for "no_model".
  const server = createServer((_request, response) =>
    response.writeHead(424).end(JSON.stringify(answer)),
  );
  // Port 0 lets the system pick a free port, which is known once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { client } = defaultModelAccess(
    settings({ servers: [{ ...other, url }] }),
    {},
    tokens("x"),
  );
  await expect(client.complete(request)).rejects.toThrow(/npm start.*On device.*models/s);
  server.close();
});

test("a server's stored models are listed without asking it", async () => {
  const model = { manual: true, contextWindow: 8, maxOutputTokens: null, pricing: null };
  const models = ["a", "b"].map((id) => ({ ...model, id, cacheTtlSeconds: null }));
  // The stored models are enough for the list, so nothing needs to listen at this address.
  const servers = [{ ...other, url: "http://127.0.0.1:9", models }];
  const listed = await defaultModelAccess(settings({ servers }), {}, tokens()).listModels();
  expect(listed.map(({ id }) => id)).toEqual(["a", "b"]);
});

test("a model on the device needs no account, and a stopped run starts no generation", async () => {
  const local = settings({ modelProvider: "local", localModel: "no such model" });
  // The signal is aborted before the call. Whatever error the model then throws is replaced by the
  // one for a cancelled run.
  const access = defaultModelAccess(local, { signal: AbortSignal.abort() }, tokens());
  expect((await access.listModels()).map(({ id }) => id)).toEqual(["qwen3.5-0.8b-q4_k_m"]);
  await expect(access.client.complete(request)).rejects.toThrow("Run cancelled");
});
