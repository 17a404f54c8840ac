// Model servers as people have them at home and elsewhere: strict about requests, with a small
// context window, and added with nothing but an address.

import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, expect, test } from "vitest";
import type { ChatRequest } from "../../main/agent/types.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { household } from "../stand-ins/device.ts";

const account = await startTestServer();
process.env.ASSISTANT_SERVER_URL = account.url;
const { startHost } = await import("../../main/host/start.ts");
const home = household(account, startHost);
const { page } = await home.device("desk");
afterAll(async () => {
  await home.close();
  await account.close();
});

const KNOWN_FIELDS = ["messages", "model", "stream", "tools"];
const ENGLISH = "Nobody has watered the tomatoes since Thursday, so I would like to ask Anna. ";
const JAPANESE = "木曜日から誰もトマトに水をやっていないので、アンナに聞いてみたいと思います。";

/** Each Japanese character counts as a token. */
function tokensOf({ messages, tools = [] }: ChatRequest): number {
  const text = JSON.stringify(messages);
  const signs = text.match(/[\u3000-\u9fff]/g)?.length ?? 0;
  return signs + (text.length - signs) / 4.2 + JSON.stringify(tools).length / 5.8;
}

/** Refuses requests with unknown fields, and those that are too long. */
async function startStrictServer(windowTokens: number, answer: string, listed: object = {}) {
  const requests: ChatRequest[] = [];
  let refusals = 0;
  const server = createServer((request, response) => {
    if (request.headers.authorization !== "Bearer sk-1") return response.writeHead(401).end("{}");
    if (request.url === "/v1/models") {
      const data = [{ id: "text-embedding-3-small" }, { id: "chatty", ...listed }];
      return response.end(JSON.stringify({ data }));
    }
    let body = "";
    request.setEncoding("utf8").on("data", (piece) => (body += piece));
    request.on("end", () => {
      const asked = JSON.parse(body) as ChatRequest;
      const unknown = Object.keys(asked).filter((field) => !KNOWN_FIELDS.includes(field));
      const tokens = tokensOf(asked);
      const problem =
        asked.model !== "chatty" || request.url !== "/v1/chat/completions"
          ? "This is not a chat model."
          : unknown.length > 0
            ? `Unrecognized request arguments: ${unknown.join()}`
            : tokens > windowTokens && `This model's maximum context length is ${windowTokens}.`;
      if (problem) {
        refusals++;
        response.writeHead(400).end(JSON.stringify({ error: { message: problem } }));
        return;
      }
      requests.push(asked);
      const content = asked.tools ? answer : JSON.stringify({ state: answer, decisions: [answer] });
      const choices = [{ index: 0, delta: { content }, finish_reason: "stop" }];
      response.end(`data: ${JSON.stringify({ choices })}\n\ndata: [DONE]\n\n`);
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    address: `127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    refusals: () => refusals,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/** Adds a server in the same way as the settings screen. */
async function addServer(url: string) {
  const { servers } = await page.settingsGet();
  const id = `srv-${servers.length}`;
  await page.settingsUpdate({ servers: [...servers, { id, name: id, url, models: [] }] });
  await page.serverKeySet({ serverId: id, key: "sk-1" });
  return { id, settings: await page.serverModelsRefresh(id) };
}

test("a server that is added answers at once, also in a workspace that copies the settings", async () => {
  await using server = await startStrictServer(128_000, "Good morning");
  const { id, settings } = await addServer(server.address);
  expect(settings.activeModel).toEqual({ serverId: id, modelId: "" });
  expect(await page.chatSend({ text: "Hello" })).toMatchObject({ error: null });

  // Without its key, the server refuses. But the account server must not answer in its place.
  await page.workspaceCreate({ name: "Without keys", copySettings: false });
  expect(await page.chatSend({ text: "Hello" })).toMatchObject({ status: "failed" });
  expect((await page.settingsGet()).activeModel.serverId).toBe(id);

  await page.workspaceSwitch("default");
  await page.workspaceCreate({ name: "Trip", copySettings: true });
  expect(await page.chatSend({ text: "Hello" })).toMatchObject({ error: null });
});

const conversations = [
  { name: "in English", text: ENGLISH, listed: { context_length: 16_384 } },
  { name: "in Japanese", text: JAPANESE, listed: { context_length: 16_384 } },
  { name: "without a word about it", text: JAPANESE, listed: {} },
];
for (const { name, text, listed } of conversations) {
  test(`a conversation outgrows a small window and goes on, ${name}`, async () => {
    await using server = await startStrictServer(16_384, text.repeat(8), listed);
    const { id } = await addServer(server.address);
    await page.settingsUpdate({ activeModel: { serverId: id, modelId: "" } });
    let chat = await page.chatSend({ text: "Hello" });
    for (let turn = 1; turn < 40; turn++) {
      const isTooLong = turn === 30;
      const question = `${turn}. ${text.repeat(isTooLong ? 800 : 6)}`;
      chat = await page.chatSend({ conversationId: chat.id, text: question });
      if (isTooLong) expect(chat.error).toMatch(/^Your message .* more than this model has room/);
      else expect(chat.error).toBeNull();
      if (!isTooLong) expect(JSON.stringify(server.requests.at(-1)!.messages)).toContain(question);
    }
    if ("context_length" in listed) expect(server.refusals()).toBe(1);
  });
}

test.each([
  { window: 4096, sentences: 10, error: null },
  { window: 4096, sentences: 80, error: expect.stringMatching(/^Your message [^\d]* \(/) },
  { window: 8192, sentences: 80, error: null },
])("$window tokens and $sentences sentences: all arrives, or one says why not", async (one) => {
  await using server = await startStrictServer(one.window, "Well.");
  const { id } = await addServer(server.address);
  await page.settingsUpdate({ activeModel: { serverId: id, modelId: "" } });
  const text = `${ENGLISH.repeat(one.sentences)}Delete what is old, but not the passports!`;
  expect(await page.chatSend({ text })).toMatchObject({ error: one.error });
  const isAnswered = JSON.stringify(server.requests).includes(text);
  expect(isAnswered).toBe(one.error === null);
});
