/*
 * Runs the chat and embedding clients on tiny model files, which the tests write into one
 * temporary folder, with one runtime for all. The folder and the runtime must exist before any
 * client is built, and the runtime ends before the folder is deleted. Chat tests get their client
 * from a helper that writes the model first, while a few tests begin without a file or with a
 * model of the wrong width to see how loading fails. The remaining tests generate nothing: they
 * check how messages are converted, when a model file counts as complete and how settings fall
 * back.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getLlama, LlamaLogLevel, type Llama } from "node-llama-cpp";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { writeChatModel, writeEmbeddingModel } from "../../../tests/stand-ins/tiny-models.ts";
import { AgentRunner } from "../agent-runner.ts";
import { SqliteTaskStore } from "../task-store.ts";
import { ToolRegistry } from "../../tools/tool-registry.ts";
import type { ChatRequest } from "../types.ts";
import { listLocalModels, resolveLocalSpec } from "./catalogue.ts";
import { contextSizeFrom, LocalModelClient, type LocalModelClientOptions } from "./chat-client.ts";
import { LocalEmbeddingsClient, LocalEmbeddingsError } from "./embeddings.ts";
import { toHistory } from "./history.ts";

// These tests use the real runtime, with models small enough to be written here.
let folder: string;
let llama: Llama;
/**
 * When it ends, the runtime waits for every model, even those that nothing refers to any more. So
 * all of them are kept here.
 */
const inUse: unknown[] = [];
/**
 * Returns what it is given, so that a constructor call can be wrapped where it stands.
 */
const kept = <Client>(client: Client) => {
  inUse.push(client);
  return client;
};
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "models-"));
  const logLevel = LlamaLogLevel.error;
  // With "never", a missing binary fails the tests instead of starting a compilation.
  llama = await getLlama({ gpu: false, build: "never", maxThreads: 1, logLevel });
});
afterAll(async () => {
  // The runtime goes first, since it may still hold the model files open.
  await llama.dispose();
  rmSync(folder, { recursive: true });
});

function chatClient(options: Partial<LocalModelClientOptions> = {}) {
  const file = join(folder, "chat.gguf");
  writeChatModel(file);
  // The options come last, so a test can replace the path or set a cap. The default file is
  // written even then.
  return kept(new LocalModelClient({ modelPath: file, contextSize: 2048, llama, ...options }));
}

function ask(content: string, further: Partial<ChatRequest> = {}): ChatRequest {
  return { model: "tiny", messages: [{ role: "user", content }], ...further };
}

describe("chat on this machine", () => {
  test("text and thoughts are told apart as they come", async () => {
    const client = chatClient();
    // Each entry is the kind, the piece and whether it was announced as the first of its kind.
    const heard: [string, string, boolean][] = [];
    const completion = await client.complete(ask("ponder this"), {
      onText: (text, first) => void heard.push(["text", text, first]),
      onThought: (text, first) => void heard.push(["thought", text, first]),
    });
    const [choice] = completion.choices;
    expect(choice!.finish_reason).toBe("stop");
    expect(choice!.message.content!.trim()).toBe("Thought it over.");
    // Where one piece ends and the next begins is up to the runtime, so the pieces are joined by
    // kind before they are compared.
    const joined = (kind: string) =>
      heard
        .flatMap(([of, text]) => (of === kind ? [text] : []))
        .join("")
        .trim();
    expect([joined("thought"), joined("text")]).toEqual(["Let me think.", "Thought it over."]);
    // Each kind is announced as first exactly once, and the thoughts come before the text.
    expect(heard.filter(([, , first]) => first).map(([kind]) => kind)).toEqual(["thought", "text"]);
    expect(completion.usage.prompt_tokens).toBeGreaterThan(0);
    expect(completion.usage.completion_tokens).toBeGreaterThan(0);
  });

  test("a whole run calls a tool and answers from its result", async () => {
    const asked: unknown[] = [];
    const tools = new ToolRegistry([
      {
        name: "get_weather",
        description: "The forecast",
        inputSchema: {
          type: "object",
          properties: { city: { type: "string" } },
          required: ["city"],
        },
        execute: async (input) => {
          asked.push(input);
          return { sky: "clear" };
        },
      },
    ]);
    const store = new SqliteTaskStore(":memory:");
    const runner = new AgentRunner({ store, tools, client: chatClient() });
    const task = await runner.startTask({ prompt: "The forecast?", policy: { model: "tiny" } });
    // This takes two turns of the model: one that asks for the weather, and one that answers after
    // the tool's result has been handed back.
    expect(task).toMatchObject({ status: "completed", result: "It is sunny there." });
    expect(asked).toEqual([{ city: "Oslo" }]);
  });

  test("an answer cut by the cap says so, and requests wait for each other", async () => {
    // Two tokens are too few for the greeting, so the reason is "length" and not "stop".
    const cut = await chatClient({ maxTokens: 2 }).complete(ask("hi"));
    expect(cut.choices[0]!.finish_reason).toBe("length");
    const client = chatClient();
    // Both requests start at once on one client. If they mixed in the runtime, at least one text
    // would differ.
    for (const { choices } of await Promise.all([1, 2].map(() => client.complete(ask("hi"))))) {
      expect(choices[0]!.message.content).toBe("Hello from the tiny model.");
    }
  });

  test("a stop ends the answer under way, and no later one", async () => {
    const client = chatClient();
    const stop = new AbortController();
    const heard: string[] = [];
    // Stopping from within the callback makes sure that the answer has begun and isn't finished,
    // without any timer.
    const onText = (text: string) => {
      heard.push(text);
      stop.abort();
    };
    await expect(client.complete(ask("hi"), { onText }, stop.signal)).rejects.toThrow();
    expect(heard.join("").length).toBeLessThan("Hello from the tiny model.".length);
    // The same client is asked again without a signal, which shows that the stop left nothing
    // behind in it.
    const whole = await client.complete(ask("hi"));
    expect(whole.choices[0]!.message.content).toBe("Hello from the tiny model.");
  });

  test("a model whose file arrives late works then", async () => {
    // The helper writes chat.gguf, but the client is pointed at this other file, which doesn't
    // exist yet.
    const file = join(folder, "late.gguf");
    const client = chatClient({ modelPath: file });
    await expect(client.complete(ask("hi"))).rejects.toThrow(
      `The model file late.gguf is missing. Put it into ${folder}`,
    );
    // The client stays the same, so a failed load must not be remembered.
    writeChatModel(file);
    expect((await client.complete(ask("hi"))).choices[0]!.finish_reason).toBe("stop");
  });
});

test("calls stand with their own results, even where ids repeat", () => {
  // All calls share the id "call_0", so a lookup by id alone would give them the same result.
  const call = (name: string, text = "") => ({
    role: "assistant" as const,
    content: null,
    tool_calls: [{ id: "call_0", type: "function" as const, function: { name, arguments: text } }],
  });
  const result = (content: string) => ({ role: "tool" as const, content, tool_call_id: "call_0" });
  const image = { type: "image_url" as const, image_url: { url: "data:" } };
  const history = toHistory([
    { role: "system", content: "a" },
    { role: "system", content: "b" },
    { role: "user", content: [{ type: "text", text: "see" }, image] },
    call("one", '{"x":1}'),
    result('{"ok":true}'),
    call("two"),
    result("plain"),
    call("three"),
  ]);
  const turn = (name: string, params: unknown, result: unknown) => ({
    type: "model",
    response: [{ type: "functionCall", name, params, result }],
  });
  // The third call has no tool message after it. Its result is null and not "plain", which belongs
  // to the call before.
  expect(history).toEqual([
    { type: "system", text: "a\n\nb" },
    {
      type: "user",
      text: "see\n[an image was attached — this on-device model cannot see images]",
    },
    turn("one", { x: 1 }, { ok: true }),
    turn("two", {}, "plain"),
    turn("three", {}, null),
  ]);
});

describe("embeddings on this machine", () => {
  test("texts with words in common are near, long ones are cut, blank ones are zeros", async () => {
    const modelPath = join(folder, "embed.gguf");
    const client = kept(new LocalEmbeddingsClient({ modelPath, llama }));
    // The client is used before its file exists and again afterwards, so this failure must not be
    // final.
    await expect(client.embed(["a"])).rejects.toThrow(/failed to load \(embed\.gguf\)/);
    writeEmbeddingModel(modelPath);

    // The order matters, as the checks below use the indexes: 0 and 1 share the word "red", 2
    // shares nothing with them, 3 is blank and 4 is very long.
    const vectors = await client.embed([
      "the red car",
      "a red automobile",
      "quantum physics",
      " ",
      "word ".repeat(5000),
    ]);
    // The dot product, which equals the cosine for vectors of length one.
    const near = (a: number, b: number) =>
      vectors[a]!.reduce((sum, x, at) => sum + x * vectors[b]![at]!, 0);
    expect(near(0, 1)).toBeGreaterThan(near(0, 2) + 0.2);
    // A vector times itself is its squared length: 1 for normal and for cut texts, 0 for the blank
    // one. Rounding to six places absorbs floating-point error.
    expect([near(0, 0), near(3, 3), near(4, 4)].map((x) => Math.round(x * 1e6) / 1e6)).toEqual([
      1, 0, 1,
    ]);
    // A query gets another vector than the same words given as a text, so embed and embedQuery
    // can't stand in for each other.
    expect(await client.embedQuery("the red car")).not.toEqual(vectors[0]);
    expect(await client.embed([])).toEqual([]);
  });

  test("a model of another width is refused for good", async () => {
    const modelPath = join(folder, "narrow.gguf");
    writeEmbeddingModel(modelPath, { dims: 64 });
    const client = kept(new LocalEmbeddingsClient({ modelPath, llama }));
    // One client is asked twice. The first error is about the width that the model reports, the
    // second about the width of a vector it returned, and neither may be retried.
    for (const message of [
      "catalog says 384, model reports 64",
      "returned 64 dims, expected 384",
    ]) {
      // The rejection is turned into a value, so that its class and its fields can both be
      // checked. An array of vectors would fail the first check.
      const error: unknown = await client.embed(["a"]).catch((thrown: unknown) => thrown);
      expect(error).toBeInstanceOf(LocalEmbeddingsError);
      expect(error).toMatchObject({ message: expect.stringContaining(message), retryable: false });
    }
  });
});

test("a model is ready when its file is complete", async () => {
  // The old value is put back in the end. If there was none, the variable must be deleted, because
  // assigning undefined would store the text "undefined".
  const before = process.env.ASSISTANT_MODEL_DIR;
  process.env.ASSISTANT_MODEL_DIR = folder;
  try {
    const [whole, partial] = await listLocalModels();
    for (const [row, missing] of [
      [whole!, 0],
      [partial!, 1],
    ] as const) {
      const file = join(folder, resolveLocalSpec(row.id).file);
      writeFileSync(file, "");
      // Truncating to a larger size extends the empty file, so nothing of a real model's size has
      // to be written. The second file ends one byte short.
      truncateSync(file, row.sizeBytes - missing);
    }
    // The list is read again, because readiness depends on what is in the folder now. One missing
    // byte is enough for false.
    const ready = (await listLocalModels()).map((row) => row.ready);
    expect(ready).toEqual([true, false, false, false, false, false, false]);
  } finally {
    if (before === undefined) delete process.env.ASSISTANT_MODEL_DIR;
    else process.env.ASSISTANT_MODEL_DIR = before;
  }
});

test("settings that name no model or no sensible size fall back", () => {
  expect(resolveLocalSpec("gone").id).toBe("qwen3.5-0.8b-q4_k_m");
  // "1024" is a number but too small, so it falls back like the text that isn't one, while "4096"
  // is accepted.
  expect(["1024", "", "abc", undefined, "4096"].map(contextSizeFrom)).toEqual([
    32768, 32768, 32768, 32768, 4096,
  ]);
});
