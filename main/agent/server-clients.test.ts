/*
 * Tests the streaming client against a scripted local server or, where the exact bytes matter,
 * against a fetch function that returns a body made here. A helper starts the server, builds a
 * client that retries without delay, and gathers the shown pieces and the reasons for retries,
 * which are then compared with the finished answer. The cases go from reading streams and
 * repeating failed attempts to limits on time and length, stopping, tokens, redirects and the list
 * of models. The server is kept in a shared variable, from which it is closed after each test.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, describe, expect, test, vi } from "vitest";
import {
  startModelServer,
  type ModelServer,
  type ModelServerOptions,
  type ScriptedReply,
} from "../../tests/stand-ins/model-server.ts";
import { sameOrigin } from "./account-auth.ts";
import { CancelledError } from "./attempt-guard.ts";
import {
  StreamingModelClient,
  unreachable,
  type StreamingModelClientOptions,
} from "./server-clients.ts";
import type { ChatRequest } from "./types.ts";

const request: ChatRequest = {
  model: "m",
  messages: [{ role: "user", content: "hi" }],
  conversation_id: "t",
};
const retry = { baseDelayMs: 0, jitterMs: 0 };

let server: ModelServer | undefined;
// The variable isn't cleared, so a server may be closed twice, as after the test that closes its
// own.
afterEach(async () => server?.close());

async function connect(
  replies: ScriptedReply[],
  options: Partial<StreamingModelClientOptions> = {},
  serverOptions: ModelServerOptions = {},
) {
  server = await startModelServer({ ...serverOptions, replies });
  const pieces: [string, boolean][] = [];
  const retries: string[] = [];
  // The address ends in a slash, which the client has to cope with. The options come last, so a
  // test can replace the handlers and the retry settings.
  const client = new StreamingModelClient({
    baseUrl: `${server.url}/`,
    retry,
    onDelta: (text, first) => void pieces.push([text, first]),
    onRetry: ({ error }) => void retries.push((error as Error).message),
    ...options,
  });
  return { client, pieces, retries, server };
}

/**
 * The count of renewals is also the index of the current token. With "old" and "new", the first
 * refresh moves to "new" and returns true. The second returns false, and the token stays "new".
 */
function tokens(...given: string[]) {
  let renewals = 0;
  return {
    renewals: () => renewals,
    source: {
      token: async () => given[renewals] ?? given.at(-1),
      refresh: async () => ++renewals < given.length,
    },
  };
}

test.each(["\n", "\r\n", "\r"] as const)(
  "an answer with text and calls comes whole, lines ending in %j, written in scraps",
  async (lineEnd) => {
    // Writes this short can end inside "ü" or the emoji, which take several bytes, or between "\r"
    // and "\n". Decoding each write by itself would garble the text.
    const reply = {
      text: "Grüße 👋 an alle",
      calls: [{ name: "a", arguments: { x: "é" } }, { name: "b" }],
      lineEnd,
      writeBytes: 41,
      usage: { prompt_tokens: 7, completion_tokens: 3, cached_tokens: 5 },
    };
    const { client, pieces } = await connect([reply]);
    const { choices, usage } = await client.complete(request);
    expect(choices[0]).toMatchObject({
      finish_reason: "tool_calls",
      message: {
        content: reply.text,
        tool_calls: [
          { function: { name: "a", arguments: '{"x":"é"}' } },
          { function: { name: "b", arguments: "{}" } },
        ],
      },
    });
    // The script gives the cached tokens beside the others, but the client reports them under
    // prompt_tokens_details.
    expect(usage).toMatchObject({ prompt_tokens: 7, prompt_tokens_details: { cached_tokens: 5 } });
    expect(pieces.map(([text]) => text).join("")).toBe(reply.text);
    // Just one piece may be marked as first, since the mark means that the text starts afresh.
    expect(pieces.filter(([, first]) => first)).toHaveLength(1);
  },
);

describe("servers write the same answer in many ways", () => {
  // The arguments may be of any type, as some servers send an object instead of JSON text. The
  // further fields add an index or an id.
  const call = (name: string, args: unknown, further: object = {}) => ({
    tool_calls: [{ ...further, function: { name, arguments: args } }],
  });
  const both = { calls: ['a {"x":1}', 'b {"y":2}'] };
  // Under one index, a new id starts a new call, and a piece without an id belongs to the latest
  // one. A repeated name starts none while the arguments are incomplete, so '{"x"' and ':1}' are
  // joined. A think tag counts at the beginning, even if split over pieces, but stays text later
  // on. Thoughts that never end are also given as the answer.
  const cases: [string, object[], { content?: string; thoughts?: string; calls?: string[] }][] = [
    ["arguments as an object", [call("a", { x: 1 })], { calls: ['a {"x":1}'] }],
    ["whole calls without index or id", [call("a", '{"x":1}'), call("b", '{"y":2}')], both],
    [
      "two calls under one index",
      [
        call("a", '{"x":1}', { index: 0, id: "one" }),
        call("b", "", { index: 0, id: "two" }),
        { tool_calls: [{ index: 0, function: { arguments: '{"y":2}' } }] },
      ],
      both,
    ],
    [
      "the name with each piece of a call",
      [call("a", ""), call("a", '{"x"'), call("a", ":1}"), call("a", "")],
      { calls: ['a {"x":1}'] },
    ],
    [
      "thoughts at the beginning of the text",
      ["\n<th", "ink>So <b>. ", "Yes.</thi", "nk>\n", "\nHi <think>"].map((content) => ({
        content,
      })),
      { content: "Hi <think>", thoughts: "So <b>. Yes." },
    ],
    ["thoughts that never end", [{ content: "<think>Hi" }], { content: "Hi", thoughts: "Hi" }],
    ["text in parts", [{ content: [{ type: "text", text: "Hi" }] }], { content: "Hi" }],
  ];
  test.each(cases)("%s", async (_name, deltas, { content = null, thoughts = "", calls }) => {
    // Each case gets a last chunk with a finish reason, so the body ends like a complete answer.
    const chunks = [...deltas.map((delta) => ({ delta })), { delta: {}, finish_reason: "stop" }];
    const body = chunks.map((choice) => `data: ${JSON.stringify({ choices: [choice] })}\n\n`);
    let reasoning = "";
    const { client } = await connect([], {
      fetchImpl: async () => new Response(body.join("")),
      onReasoning: (text) => (reasoning += text),
    });
    const { message } = (await client.complete(request)).choices[0]!;
    expect(message.content).toBe(content);
    expect(reasoning).toBe(thoughts);
    // Without calls this is undefined, which matches the cases that name none.
    const made = message.tool_calls?.map(({ function: f }) => `${f.name} ${f.arguments}`);
    expect(made).toEqual(calls);
  });
});

test("a server that can't stream is understood, its answer and its error", async () => {
  const message = { role: "assistant", content: "whole" };
  // Each attempt takes the next body: the first gets the error, and its retry gets the answer.
  const bodies = [{ error: "no quota" }, { choices: [{ message, finish_reason: "stop" }] }];
  const { client, pieces, retries } = await connect([], {
    // The indentation spreads the JSON over several lines, none of which can be parsed alone, so
    // the body has to be read as a whole.
    fetchImpl: async () => new Response(JSON.stringify(bodies.shift(), null, 2)),
  });
  expect((await client.complete(request)).choices[0]!.message.content).toBe("whole");
  // An answer that wasn't streamed is still shown, as one piece marked as first.
  expect(pieces).toEqual([["whole", true]]);
  expect(retries).toEqual(["no quota"]);
});

describe("a failed attempt is made again, and its text starts afresh", () => {
  const cases: [string, ScriptedReply, string | RegExp][] = [
    ["busy", { status: 503 }, "scripted refusal"],
    ["cut off", { text: "half lost", fault: "cut-off" }, /cut off/],
    ["an error in the stream", { text: "half lost", fault: "error-chunk" }, "scripted failure"],
    ["silence", { text: "half lost", fault: "stall" }, "model server sent nothing for 0s"],
  ];
  test.each(cases)("%s", async (name, broken, message) => {
    // The second reply is for the repeated attempt. The shorter limit is set for the silent case
    // alone, and its 400 ms appear in the message as "0s".
    const { client, pieces, retries } = await connect([broken, { text: "whole" }], {
      ...(name === "silence" && { idleTimeoutMs: 400 }),
    });
    const { choices } = await client.complete(request);
    expect(choices[0]!.message.content).toBe("whole");
    expect(retries).toEqual([expect.stringMatching(message)]);
    // The mark on the last piece tells whoever shows the text to drop "half lost" and begin again.
    expect(pieces.at(-1)).toEqual(["whole", true]);
  });
});

test("the first word is waited for longer than the next, and not asked for again", async () => {
  const slow = { text: "Well, hello", delayMs: 300 };
  // The reply takes 300 ms, three times the idle limit, yet it arrives, because that limit doesn't
  // apply before the first word.
  const patient = await connect([slow], { idleTimeoutMs: 100 });
  const { choices } = await patient.client.complete(request);
  expect(choices[0]!.message.content).toBe("Well, hello");
  // Here the limit for the first word is shorter than the delay. The call fails without a retry,
  // which would make the server begin the same work again.
  const { client, retries } = await connect([slow], { firstTimeoutMs: 50 });
  await expect(client.complete(request)).rejects.toThrow("sent nothing");
  expect(retries).toEqual([]);
});

/**
 * Servers put their reason in different places, and it must be found even behind a code of 400
 * letters. A wait of 3600 seconds is told as a day and time, but 1e99 seconds lie beyond what a
 * Date can hold, so nothing is added to the message.
 */
const refusals = [
  { body: '{"error":{"message":"No such model"}}', says: "No such model" },
  { body: '{"error":"Try pulling it first"}', says: "Try pulling it first" },
  { body: '{"detail":[{"loc":["body"],"msg":"Extra inputs"}]}', says: "Extra inputs" },
  { body: `{"error":{"code":"${"x".repeat(400)}","message":"Late"}}`, says: "Late" },
  { body: "Bad Gateway", says: "model server returned 400: Bad Gateway" },
  {
    body: '{"error":"Quota used up"}',
    headers: { "retry-after": "3600" },
    says: /^Quota used up\. It takes requests again from \w+, \w+ \d+, \d+:\d\d/,
  },
  { body: '{"error":"Slow down"}', headers: { "retry-after": "1e99" }, says: /^Slow down$/ },
];
for (const { body, headers, says } of refusals) {
  test(`a refusal is told as ${says}`, async () => {
    const fetchImpl = async () => new Response(body, { status: 400, headers: headers ?? {} });
    const { client } = await connect([], { fetchImpl });
    await expect(client.complete(request)).rejects.toThrow(says);
  });
}

test.each(['{"code":500,"message":"Out of memory"}', "Out of memory"])(
  "a failure on a line of its own is not taken for the end of the answer: %s",
  async (said) => {
    // The failure has no "data:" before it. If that line were skipped, the end mark after it would
    // make this look like a complete, empty answer.
    const body = `error: ${said}\n\ndata: [DONE]\n\n`;
    // Without retries, the first failure reaches the caller.
    const client = new StreamingModelClient({
      baseUrl: "http://model.example",
      retry: { retries: 0 },
      fetchImpl: async () => new Response(body),
    });
    await expect(client.complete({ model: "m", messages: [] })).rejects.toThrow("Out of memory");
  },
);

test("an answer without end is cut off, and its server let go", async () => {
  // Each piece has 50,000 letters, so the tenth brings the text to the 500,000 at which it is cut.
  const piece = `data: {"choices":[{"delta":{"content":"${"a".repeat(50_000)}"}}]}\n\n`;
  const gone = vi.fn();
  // The stream gives another piece whenever it is asked and doesn't close, so the call can end
  // just by the client's own limit. Cancelling it is what lets the server go.
  const endless = new ReadableStream({
    pull: (body) => body.enqueue(new TextEncoder().encode(piece)),
    cancel: gone,
  });
  const { client } = await connect([], { fetchImpl: async () => new Response(endless) });
  const [choice] = (await client.complete(request)).choices;
  expect(choice).toMatchObject({ finish_reason: "length" });
  expect(choice!.message.content).toHaveLength(500_000);
  expect(gone).toHaveBeenCalled();
});

test.each([
  { of: "blank lines", first: "", then: "\n" },
  { of: "blank lines after its thoughts", first: "<think>Hm</think>", then: "\n" },
  { of: "thoughts", first: "<think>", then: "a" },
])("an answer of nothing but $of is cut off too", async ({ first, then }) => {
  // Eleven times 50,000 characters make 550,000, which is past the limit before "Too late" comes.
  // So blank text and thoughts count towards the limit as well.
  const contents = [first, ...Array<string>(11).fill(then.repeat(50_000)), "Too late"];
  const body = contents
    .map((content) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`)
    .join("");
  const { client } = await connect([], { fetchImpl: async () => new Response(body) });
  const [choice] = (await client.complete(request)).choices;
  expect(choice!.finish_reason).toBe("length");
  // Neither the blank lines nor the thoughts may be passed off as an answer, so there is no
  // content.
  expect(choice!.message.content?.length).toBeUndefined();
});

describe("a server that sends empty pieces without end", () => {
  const piece = (content: string) =>
    `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;
  // With a high-water mark of 0, the stream makes a piece when the reader asks for one and none in
  // advance. So the counters in these tests follow what has been read.
  const serving = (next: () => string) => async () =>
    new Response(
      new ReadableStream(
        { pull: (body) => body.enqueue(new TextEncoder().encode(next())) },
        { highWaterMark: 0 },
      ),
    );

  // Empty deltas and comment lines are both signs of life, but neither counts as a word.
  test.each([piece(""), ": busy\n\n"])("is left an hour after its last word: %j", async (empty) => {
    // This is the clock of the test: each piece that is read takes one minute, so hours pass
    // without waiting.
    let minutes = 0;
    const { client, retries } = await connect([], {
      elapsedMs: () => minutes * 60_000,
      fetchImpl: serving(() => {
        // If the limit didn't work, the stream would end after 500 pieces, and the test would fail
        // instead of hanging.
        if (++minutes > 500) return "data: [DONE]\n\n";
        return minutes === 50 || minutes === 100 ? piece("word ") : empty;
      }),
    });
    // The error carries the text written so far, so the two words aren't lost.
    await expect(client.complete(request)).rejects.toMatchObject({
      message: "The model server has written nothing for an hour.",
      textSoFar: "word word ",
    });
    // The last word comes at minute 100, and an hour later it is 160. Rounding to tens allows for
    // a few pieces more or less, from 155 to 164.
    expect(Math.round(minutes / 10) * 10).toBe(160);
    expect(retries).toEqual([]);
  });

  test("is cut off sooner when they come in a flood", async () => {
    let thousands = 0;
    // Each read brings a thousand empty pieces. No clock is set here, so it is their number that
    // ends the answer, before the end mark that follows 600,000 of them.
    const next = () => (++thousands > 600 ? "data: [DONE]\n\n" : piece("").repeat(1000));
    const { client } = await connect([], { fetchImpl: serving(next) });
    expect((await client.complete(request)).choices[0]!.finish_reason).toBe("length");
  });
});

test("a server that keeps talking is never cut", async () => {
  const text = "one two three four five six";
  // The limit starts again with each piece, so pauses of 80 ms stay far below 400 ms however long
  // the whole answer takes.
  const { client, retries } = await connect([{ text, pieceDelayMs: 80 }], { idleTimeoutMs: 400 });
  expect((await client.complete(request)).choices[0]!.message.content).toBe(text);
  expect(retries).toEqual([]);
});

test("a stopped run ends at once, for good", async () => {
  const stop = new AbortController();
  // The reply would take five seconds, so a call that ends soon after the stop at 50 ms can't have
  // waited for it.
  const { client, retries } = await connect([{ delayMs: 5_000 }], { signal: stop.signal });
  const running = client.complete(request);
  setTimeout(() => stop.abort(), 50);
  const cancelled = new CancelledError();
  await expect(running).rejects.toThrow(cancelled);
  // The signal belongs to the client and stays aborted, so a later call fails as well.
  await expect(client.complete(request)).rejects.toThrow(cancelled);
  expect(retries).toEqual([]);

  const listing = new AbortController();
  // This fetch neither settles nor heeds a signal. The client must therefore end the wait itself
  // when it is stopped.
  const silent = new StreamingModelClient({
    baseUrl: "http://silent.test",
    fetchImpl: () => new Promise(() => {}),
    signal: listing.signal,
  });
  const models = silent.listModels();
  listing.abort();
  await expect(models).rejects.toThrow(cancelled);
});

describe("the account's token", () => {
  test("is renewed once on a 401", async () => {
    const { source, renewals } = tokens("old", "new");
    const { client, server } = await connect([{ status: 401 }, { text: "in" }], { auth: source });
    expect((await client.complete(request)).choices[0]!.message.content).toBe("in");
    expect(server.tokens).toEqual(["Bearer old", "Bearer new"]);
    expect(renewals()).toBe(1);
  });

  test("refused twice, or with a fixed key, the call fails for good", async () => {
    // A third token is at hand, so the count of two requests shows that the client gives up by
    // rule and not for want of tokens.
    const { source } = tokens("old", "new", "newer");
    const refused = [{ status: 401, repeat: true }];
    const { client, retries, server } = await connect(refused, { auth: source });
    await expect(client.complete(request)).rejects.toThrow("scripted refusal");
    expect(server.requests).toHaveLength(2);

    // A fixed key can't be renewed, so it is tried once. That makes three requests on the server
    // in all.
    const fixed = new StreamingModelClient({ baseUrl: server.url, apiKey: "key", retry });
    await expect(fixed.complete(request)).rejects.toThrow("scripted refusal");
    expect(server.tokens.at(-1)).toBe("Bearer key");
    expect([server.requests.length, retries]).toEqual([3, []]);
  });

  test("a secret goes to the server it is meant for alone", () => {
    const account = "https://account.example/";
    expect(sameOrigin("https://account.example/models", account)).toBe(true);
    // The first address begins with the same text as the account's, so comparing beginnings would
    // let it pass. The second differs in its scheme alone.
    for (const other of ["https://account.example.evil.test", "http://account.example", ""]) {
      expect(sameOrigin(other, account)).toBe(false);
    }
    expect(sameOrigin("", "")).toBe(false);
    // A URL parser takes "localhost" for the scheme here and gives both the origin "null".
    // Comparing the origins alone would find them equal.
    expect(sameOrigin("localhost:1", "localhost:2")).toBe(false);
  });
});

test("a conversation never follows a redirect to another address", async () => {
  const { server } = await connect([]);
  // A 307 keeps the method and the body, so following it would send the whole conversation on to
  // the other address.
  const elsewhere = createServer((_request, response) =>
    response.writeHead(307, { location: `${server.url}/v1/chat/completions` }).end(),
  );
  // Port 0 lets the system choose a free one, which is known once the server listens.
  await once(elsewhere.listen(0, "127.0.0.1"), "listening");
  const baseUrl = `http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}`;
  const client = new StreamingModelClient({ baseUrl, retry });
  await expect(client.complete(request)).rejects.toThrow("to another address (307)");
  await expect(client.listModels()).rejects.toThrow("to another address (307)");
  // The server that the redirect points to has seen no request.
  expect(server.tokens).toEqual([]);
  elsewhere.close();
});

test("a silent client shows its answer to nobody", async () => {
  const { client, pieces } = await connect([{ text: "hush" }]);
  // The silent client still returns the whole answer. What it leaves out is the call of onDelta.
  expect((await client.silent().complete(request)).choices[0]!.message.content).toBe("hush");
  expect(pieces).toEqual([]);
});

test("models are read with what the server tells of them", async () => {
  // The entry without an id is dropped. A price for input alone isn't enough, so "route" gets null
  // but keeps its display price, and its kind "image" is left out.
  const models = [
    { id: "route", kind: "image", pricing: { input_per_mtok: 1 }, display_price: "cheap" },
    { owned_by: "nameless" },
    {
      id: "big",
      owned_by: "o",
      kind: "chat",
      context_window: 9,
      pricing: { input_per_mtok: 1, output_per_mtok: 2 },
    },
  ];
  const { client, server } = await connect([], {}, { models });
  // What the server doesn't tell is null. For "big", the context window is set after these values
  // and replaces its null.
  const nothing = { contextWindow: null, maxOutputTokens: null, cacheTtlSeconds: null };
  expect(await client.listModels()).toEqual([
    { id: "route", ownedBy: "", ...nothing, pricing: null, displayPrice: "cheap" },
    {
      id: "big",
      ownedBy: "o",
      kind: "chat",
      ...nothing,
      contextWindow: 9,
      pricing: { inputPerMTok: 1, outputPerMTok: 2, cacheHitInputScale: 1 },
    },
  ]);
  // Once the server is closed, its port refuses connections, which gives a real network error to
  // report.
  await server.close();
  const { host } = new URL(server.url);
  await expect(client.listModels()).rejects.toThrow(`Cannot reach ${host}: ECONNREFUSED`);
});

test("the most telling reason is given for a server out of reach", () => {
  // The code lies two levels down, in an error within the AggregateError that is the cause of
  // "fetch failed". It has to be searched for, since the outer message says little.
  const refused = Object.assign(new Error("connect"), { code: "ECONNREFUSED" });
  const wrapped = new Error("fetch failed", { cause: new AggregateError([refused]) });
  expect(unreachable("http://host:1", wrapped)).toBe("Cannot reach host:1: ECONNREFUSED");
  expect(unreachable("http://host", new Error("fetch failed"))).toBe("Cannot reach host");
  expect(unreachable("", wrapped)).toBe('Missing or invalid server address ""');
});
