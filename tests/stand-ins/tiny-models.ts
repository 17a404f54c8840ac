// Writes tiny GGUF model files that the real llama.cpp runtime loads, for tests.
//
//   writeChatModel(file, rules)     a qwen3-arch model that follows a script
//   writeEmbeddingModel(file, opts) a bert-arch model: a bag of word pieces
//
//   npx node tests/stand-ins/tiny-models.ts chat  out.gguf ['<rules as JSON>']
//   npx node tests/stand-ins/tiny-models.ts embed out.gguf
//
// The chat model is no random one: its weights are computed, so that its answers are
// known. A rule is one of
//   {say}                        the reply when no other rule holds (the first rule)
//   {when: word, say}            the reply when the word occurs anywhere in the context
//   {when: word, call, params}   likewise, but a function call
// and the LAST rule whose `when` occurs (case-sensitive, also inside a longer word and in
// the descriptions of the functions) wins. How it works: attention averages "word seen"
// flags over the context, and every token of a reply points at its successor.
import { writeFileSync } from "node:fs";

/** The last rule whose `when` occurs in the context wins; the first one has none. */
export interface ChatRule {
  when?: string;
  say?: string;
  /** The function to call. */
  call?: string;
  params?: unknown;
}

/** Name, type, value and, for a list, the type of its items. */
type Meta = [key: string, type: number, value: unknown, item?: number];
type Tensor = ReturnType<typeof tensor>;

const U32 = 4,
  I32 = 5,
  F32 = 6,
  BOOL = 7,
  STR = 8,
  ARR = 9;
const TENSOR_F32 = 0,
  TENSOR_BF16 = 30;
const SPACE = "\u2581";

function encodeGguf(meta: Meta[], tensors: Tensor[]): Buffer {
  const parts: Buffer[] = [];
  const u32 = (n: number) => {
    const b = Buffer.alloc(4);
    b.writeUInt32LE(n);
    parts.push(b);
  };
  const u64 = (n: number) => {
    const b = Buffer.alloc(8);
    b.writeBigUInt64LE(BigInt(n));
    parts.push(b);
  };
  const str = (s: string) => {
    const b = Buffer.from(s, "utf8");
    u64(b.length);
    parts.push(b);
  };
  const value = (type: number, v: unknown) => {
    if (type === STR) str(v as string);
    else if (type === BOOL) parts.push(Buffer.from([v ? 1 : 0]));
    else {
      const b = Buffer.alloc(4);
      if (type === U32) b.writeUInt32LE(v as number);
      else if (type === I32) b.writeInt32LE(v as number);
      else b.writeFloatLE(v as number);
      parts.push(b);
    }
  };
  parts.push(Buffer.from("GGUF"));
  u32(3);
  u64(tensors.length);
  u64(meta.length);
  for (const [key, type, v, item] of meta) {
    str(key);
    u32(type);
    if (type === ARR) {
      const items = v as unknown[];
      u32(item!);
      u64(items.length);
      for (const x of items) value(item!, x);
    } else value(type, v);
  }
  const pad = (n: number) => (32 - (n % 32)) % 32;
  const data: Buffer[] = [];
  let offset = 0;
  for (const { name, shape, values, bf16 } of tensors) {
    str(name);
    u32(shape.length);
    for (const n of shape) u64(n);
    u32(bf16 ? TENSOR_BF16 : TENSOR_F32);
    u64(offset);
    let bytes = Buffer.from(values.buffer);
    if (bf16) {
      // the upper half of each 32-bit float
      const words = new Uint16Array(values.buffer);
      bytes = Buffer.from(
        Uint16Array.from({ length: values.length }, (_, i) => words[2 * i + 1]!).buffer,
      );
    }
    const fill = pad(bytes.length);
    data.push(bytes, Buffer.alloc(fill));
    offset += bytes.length + fill;
  }
  const head = Buffer.concat(parts);
  return Buffer.concat([head, Buffer.alloc(pad(head.length)), ...data]);
}

/** A tensor of `shape` (llama.cpp's order: the input width first), filled by set(row, column, value). */
function tensor(name: string, shape: number[], fill = 0, bf16 = false) {
  const values = new Float32Array(shape.reduce((a, b) => a * b, 1)).fill(fill);
  return {
    name,
    shape,
    values,
    bf16,
    set(row: number, col: number, v: number) {
      values[row * shape[0]! + col] = v;
    },
  };
}

// The well-known ChatML form with <tool_call> calls; the binding recognises it as its "Qwen" wrapper.
const CHAT_TEMPLATE = String.raw`{%- if tools %}
    {{- '<|im_start|>system\n' }}
    {%- if messages[0].role == 'system' %}
        {{- messages[0].content + '\n\n' }}
    {%- endif %}
    {{- "# Tools\n\nYou may call one or more functions to assist with the user query.\n\nYou are provided with function signatures within <tools></tools> XML tags:\n<tools>" }}
    {%- for tool in tools %}
        {{- "\n" }}
        {{- tool | tojson }}
    {%- endfor %}
    {{- "\n</tools>\n\nFor each function call, return a json object with function name and arguments within <tool_call></tool_call> XML tags:\n<tool_call>\n{\"name\": <function-name>, \"arguments\": <args-json-object>}\n</tool_call><|im_end|>\n" }}
{%- elif messages[0].role == 'system' %}
    {{- '<|im_start|>system\n' + messages[0].content + '<|im_end|>\n' }}
{%- endif %}
{%- for message in messages %}
    {%- if message.role == "user" or (message.role == "system" and not loop.first) %}
        {{- '<|im_start|>' + message.role + '\n' + message.content + '<|im_end|>\n' }}
    {%- elif message.role == "assistant" %}
        {{- '<|im_start|>assistant\n' + (message.content or '') }}
        {%- for tool_call in message.tool_calls or [] %}
            {%- if (loop.first and message.content) or (not loop.first) %}
                {{- '\n' }}
            {%- endif %}
            {%- set call = tool_call.function or tool_call %}
            {{- '<tool_call>\n{"name": "' + call.name + '", "arguments": ' }}
            {{- call.arguments if call.arguments is string else call.arguments | tojson }}
            {{- '}\n</tool_call>' }}
        {%- endfor %}
        {{- '<|im_end|>\n' }}
    {%- elif message.role == "tool" %}
        {%- if loop.first or messages[loop.index0 - 1].role != "tool" %}
            {{- '<|im_start|>user' }}
        {%- endif %}
        {{- '\n<tool_response>\n' + message.content + '\n</tool_response>' }}
        {%- if loop.last or messages[loop.index0 + 1].role != "tool" %}
            {{- '<|im_end|>\n' }}
        {%- endif %}
    {%- endif %}
{%- endfor %}
{%- if add_generation_prompt %}
    {{- '<|im_start|>assistant\n' }}
{%- endif %}`;

const DEFAULT_RULES: ChatRule[] = [
  { say: "Hello from the tiny model." },
  { when: "ponder", say: "<think>\nLet me think.\n</think>\n\nThought it over." },
  { when: "</think>", say: "Thinking is over." }, // reached when the binding cuts a thought short
  { when: "forecast", call: "get_weather", params: { city: "Oslo" } },
  { when: "<tool_response>", say: "It is sunny there." },
];

export function writeChatModel(
  file: string,
  rules = DEFAULT_RULES,
  { contextLength = 32768, name = "tiny" } = {},
): void {
  const NORMAL = 1,
    UNKNOWN = 2,
    CONTROL = 3,
    USER = 4,
    BYTE = 6;
  const tokens: [string, number][] = [
    ["<unk>", UNKNOWN],
    ["<s>", CONTROL],
    ["<|im_end|>", CONTROL],
    ["<|im_start|>", CONTROL],
  ];
  const END = 2;
  for (let i = 0; i < 256; i++)
    tokens.push([`<0x${i.toString(16).toUpperCase().padStart(2, "0")}>`, BYTE]);
  tokens.push([SPACE, NORMAL]);
  const callEnd = tokens.push(["</tool_call>", USER]) - 1; // nothing follows a call
  const triggers = rules.slice(1).map((rule) => tokens.push([rule.when!, USER]) - 1);
  const known = new Map(tokens.map(([text], i) => [text, i]));
  const add = (text: string) => {
    if (known.has(text)) throw new Error(`this piece occurs twice: ${text}`);
    known.set(text, tokens.push([text, NORMAL]) - 1);
    return tokens.length - 1;
  };
  const callStart = !rules.some((rule) => rule.call)
    ? []
    : ["<tool_call>", '\n{"name":', ` "`].map((s) => add(s.replaceAll(" ", SPACE)));
  // A reply is a list of chains; a later chain is what the model falls back on where the binding's grammar forbids the earlier ones.
  const replies = rules.map(({ say = "", call, params }): number[][] => {
    if (call)
      return [callStart, [add(call)], [add(JSON.stringify(params ?? {}).replaceAll(" ", SPACE))]];
    const pieces: string[] = []; // words, joined to the next (or at the end to the one before) where the vocabulary has them already
    let piece = "";
    for (const word of say.match(/\s*\S+|\s+$/g) ?? []) {
      piece += word.replaceAll(" ", SPACE);
      if (known.has(piece) || pieces.includes(piece)) continue;
      pieces.push(piece);
      piece = "";
    }
    if (piece) pieces.push((pieces.pop() ?? "") + piece);
    return [pieces.map(add)];
  });
  const next = new Map<number, number>([[callEnd, END]]); // token -> its successor
  for (const [r, reply] of replies.entries()) {
    const [chain = []] = reply;
    if (!rules[r]!.call) chain.forEach((t, i) => next.set(t, chain[i + 1] ?? END));
    else callStart.slice(1).forEach((t, i) => next.set(callStart[i]!, t));
  }
  // Widths: 0 "any token", then a seen-flag and a start-flag per trigger, then one per token with a successor.
  const V = tokens.length,
    n = triggers.length,
    linked = [...next.keys()];
  const seenDim = (r: number) => 1 + r,
    startDim = (r: number) => 1 + n + r,
    ff = 32;
  const d = Math.ceil((1 + 2 * n + linked.length) / 32) * 32;
  const embd = tensor("token_embd.weight", [d, V]),
    out = tensor("output.weight", [d, V]);
  const v = tensor("blk.0.attn_v.weight", [d, d]),
    o = tensor("blk.0.attn_output.weight", [d, d]);
  for (let t = 0; t < V; t++) if (!next.has(t)) embd.set(t, 0, 1);
  linked.forEach((t, i) => {
    embd.set(t, 1 + 2 * n + i, 1e8);
    out.set(next.get(t)!, 1 + 2 * n + i, 20);
  });
  triggers.forEach((t, r) => {
    embd.set(t, seenDim(r), 10);
    v.set(seenDim(r), seenDim(r), 1);
    o.set(startDim(r), seenDim(r), 1000 * 30 ** r);
  });
  replies.forEach((reply, r) =>
    reply.forEach(([t], i) => out.set(t!, r ? startDim(r - 1) : 0, 20 / 2 ** i)),
  );
  writeFileSync(
    file,
    encodeGguf(
      [
        ["general.architecture", STR, "qwen3"],
        ["general.name", STR, name],
        ["qwen3.context_length", U32, contextLength],
        ["qwen3.embedding_length", U32, d],
        ["qwen3.block_count", U32, 1],
        ["qwen3.feed_forward_length", U32, ff],
        ["qwen3.attention.head_count", U32, 1],
        ["qwen3.attention.head_count_kv", U32, 1],
        ["qwen3.attention.key_length", U32, d],
        ["qwen3.attention.value_length", U32, d],
        ["qwen3.attention.layer_norm_rms_epsilon", F32, 1e-6],
        ["qwen3.vocab_size", U32, V],
        ["tokenizer.chat_template", STR, CHAT_TEMPLATE],
        ["tokenizer.ggml.model", STR, "llama"],
        ["tokenizer.ggml.tokens", ARR, tokens.map((t) => t[0]), STR],
        ["tokenizer.ggml.scores", ARR, tokens.map((_, i) => -i), F32],
        ["tokenizer.ggml.token_type", ARR, tokens.map((t) => t[1]), I32],
        ["tokenizer.ggml.bos_token_id", U32, 1],
        ["tokenizer.ggml.eos_token_id", U32, END],
        ["tokenizer.ggml.unknown_token_id", U32, 0],
        ["tokenizer.ggml.add_bos_token", BOOL, false],
        ["tokenizer.ggml.add_space_prefix", BOOL, false],
      ],
      [
        embd,
        out,
        v,
        o,
        tensor("output_norm.weight", [d], 1),
        tensor("blk.0.attn_norm.weight", [d], 1),
        tensor("blk.0.attn_q.weight", [d, d]),
        tensor("blk.0.attn_k.weight", [d, d]),
        tensor("blk.0.attn_q_norm.weight", [d], 1),
        tensor("blk.0.attn_k_norm.weight", [d], 1),
        tensor("blk.0.ffn_norm.weight", [d], 1),
        tensor("blk.0.ffn_gate.weight", [d, ff]),
        tensor("blk.0.ffn_up.weight", [d, ff]),
        tensor("blk.0.ffn_down.weight", [ff, d]),
      ],
    ),
  );
}

/** Texts that share words (or word pieces) are near each other; the words of one `synonyms` group count as the same word. */
export function writeEmbeddingModel(
  file: string,
  { dims = 384, contextLength = 512, synonyms = [["car", "automobile"]] } = {},
): void {
  let seed = 1; // mulberry32, so that the file is the same on every run
  const random = () => {
    seed = (seed + 0x6d2b79f5) | 0;
    let t = Math.imul(seed ^ (seed >>> 15), 1 | seed);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 31 - 1;
  };
  const tokens = ["[PAD]", "[UNK]", "[CLS]", "[SEP]", "[MASK]"],
    groups = new Map<number, string[]>();
  for (const group of synonyms)
    for (const word of group) groups.set(tokens.push(SPACE + word) - 1, group);
  const chars = [..."abcdefghijklmnopqrstuvwxyz0123456789"],
    letters = chars.slice(0, 26);
  const pieces = [
    ...chars,
    ...letters.flatMap((a) => letters.map((b) => a + b)),
    ...".,;:!?'\"()[]{}<>-_/\\@#$%^&*+=|~`",
  ];
  for (const piece of pieces)
    for (const text of [SPACE + piece, piece]) if (!tokens.includes(text)) tokens.push(text);
  const V = tokens.length,
    ff = 32,
    b = "blk.0.";
  const embd = tensor("token_embd.weight", [dims, V], 0, true),
    vectors = new Map<number | string[], number[]>();
  for (let t = 5; t < V; t++) {
    const key = groups.get(t) ?? t;
    if (!vectors.has(key)) vectors.set(key, Array.from({ length: dims }, random));
    vectors.get(key)!.forEach((x, i) => embd.set(t, i, x));
  }
  const norm = (name: string) => [
    tensor(`${name}.weight`, [dims], 1),
    tensor(`${name}.bias`, [dims]),
  ];
  const linear = (name: string, from: number, to: number) => [
    tensor(`${name}.weight`, [from, to], 0, true),
    tensor(`${name}.bias`, [to]),
  ];
  writeFileSync(
    file,
    encodeGguf(
      [
        ["general.architecture", STR, "bert"],
        ["general.name", STR, "tiny-embed"],
        ["bert.context_length", U32, contextLength],
        ["bert.embedding_length", U32, dims],
        ["bert.block_count", U32, 1],
        ["bert.feed_forward_length", U32, ff],
        ["bert.attention.head_count", U32, 1],
        ["bert.attention.layer_norm_epsilon", F32, 1e-12],
        ["bert.attention.causal", BOOL, false],
        ["bert.pooling_type", U32, 1],
        ["tokenizer.ggml.model", STR, "bert"],
        ["tokenizer.ggml.tokens", ARR, tokens, STR],
        ["tokenizer.ggml.token_type_count", U32, 2],
        ["tokenizer.ggml.token_type", ARR, tokens.map((_, i) => (i < 5 ? 3 : 1)), I32],
        ["tokenizer.ggml.padding_token_id", U32, 0],
        ["tokenizer.ggml.unknown_token_id", U32, 1],
        ["tokenizer.ggml.bos_token_id", U32, 2],
        ["tokenizer.ggml.cls_token_id", U32, 2],
        ["tokenizer.ggml.eos_token_id", U32, 3],
        ["tokenizer.ggml.seperator_token_id", U32, 3],
        ["tokenizer.ggml.mask_token_id", U32, 4],
      ],
      [
        embd,
        tensor("position_embd.weight", [dims, contextLength]),
        tensor("token_types.weight", [dims, 2]),
        ...norm("token_embd_norm"),
        ...["attn_q", "attn_k", "attn_v", "attn_output"].flatMap((n) => linear(b + n, dims, dims)),
        ...norm(`${b}attn_output_norm`),
        ...linear(`${b}ffn_up`, dims, ff),
        ...linear(`${b}ffn_down`, ff, dims),
        ...norm(`${b}layer_output_norm`),
      ],
    ),
  );
}

if (import.meta.main) {
  const [kind, file, rules] = process.argv.slice(2);
  if (kind === "chat" && file)
    writeChatModel(file, rules ? (JSON.parse(rules) as ChatRule[]) : undefined);
  else if (kind === "embed" && file) writeEmbeddingModel(file);
  else {
    console.error("usage: tiny-models.ts chat|embed FILE [RULES]");
    process.exit(2);
  }
}
