// Somebody plays the model by hand, against the real host. They see what a model sees, the
// request, and nothing else; so a description that misleads shows at once.
//
//   TZ=Europe/Berlin npx node tests/stand-ins/played-model.ts --port 8124
//   curl localhost:8124/say    -d 'Remind me at six to feed the cat'      as the user
//   curl localhost:8124/answer -d '{"calls":[{"name":"alarm_create","arguments":{"title":"Cat","hour":18}}]}'
//   curl localhost:8124/answer -d 'Done: it rings at 18:00.'              as the model
//   curl localhost:8124/new                                               the next message begins a conversation
//   curl localhost:8124/asked                                             what waits for an answer, as when a job runs
//   curl localhost:8124/shown?type=alarm                                  what stands on the screens
//   curl localhost:8124/heard                                             what rang
//   curl localhost:8124/web    -d 'https://museum.example/ Open on Dec 31 until 2 pm'   a page that there is
//   curl localhost:8124/user   -d no                                      the user's answer to questions, until another
//
// `say` and `answer` give what the model reads next, whole at the beginning of a conversation
// and then only what is new, or what the user reads when the conversation rests; and what the
// user was asked meanwhile.
//
// With --window 4096 the model takes in no more than that many tokens.
//
// With --alone it is a model server for an application that runs elsewhere: enter the address that
// it prints under Settings → Model, write in the chat there, and play with `asked` and `answer`.

import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import type { ChatRequest } from "../../main/agent/types.ts";
import { parseJson } from "../../shared/json.ts";
import { startTestServer } from "./account-server.ts";
import { household } from "./device.ts";
import { startModelServer, type ScriptedReply } from "./model-server.ts";

function numberAfter(option: string): number | undefined {
  const at = process.argv.indexOf(option);
  return at < 0 ? undefined : Number(process.argv[at + 1]);
}

/** Requests that wait for their answers. */
const asked: { request: ChatRequest; answer: (reply: ScriptedReply) => void }[] = [];
/** What the last `say` or `answer` waits for. */
let tell: (text: string) => void = () => {};
let known = { messages: 0, tools: new Set<string>() };
let conversationId: string | undefined;
const pages = new Map<string, string>();

const model = await startModelServer({
  play: (request) =>
    new Promise((answer) => {
      asked.push({ request, answer });
      tell(newsOf(request));
    }),
  web(path, { url }) {
    const found = [...pages].map(([address, text]) => ({ url: address, title: address, text }));
    const results = found.map(({ text, ...page }) => ({ ...page, snippet: text.slice(0, 300) }));
    return path.endsWith("search") ? { results } : found.find((page) => page.url === url);
  },
});

async function openHost() {
  const account = await startTestServer();
  process.env.ASSISTANT_SERVER_URL = account.url;
  const { startHost } = await import("../../main/host/start.ts");
  const home = household(account, startHost);
  const { page, shell } = await home.device("played");
  const models = [{ id: "m", manual: true, contextWindow: numberAfter("--window") }];
  await page.settingsUpdate({
    modelProvider: "server",
    servers: [{ id: "played", name: "played", url: model.url, models }],
    activeModel: { serverId: "played", modelId: "m" },
  } as never);
  return { page, shell, close: () => home.close().then(() => account.close()) };
}
const host = process.argv.includes("--alone") ? undefined : await openHost();

/** What the user was asked since the last time. */
function questions(): string {
  const asked = host?.shell.questions.splice(0) ?? [];
  const answer = host?.shell.answers.button === 0 ? "yes" : "no";
  return asked
    .map(({ message, detail }) => `The user was asked, and said ${answer}: ${message} ${detail}\n`)
    .join("");
}

function newsOf({ messages, tools = [] }: ChatRequest): string {
  const newTools = tools.filter((tool) => !known.tools.has(JSON.stringify(tool)));
  const newMessages = messages.slice(known.messages);
  known = { messages: messages.length, tools: new Set(tools.map((tool) => JSON.stringify(tool))) };
  return [...newTools, ...newMessages].map((part) => JSON.stringify(part)).join("\n");
}

function say(text: string, { page }: NonNullable<typeof host>): void {
  page.chatSend({ conversationId, text }).then(
    async ({ id, error }) => {
      conversationId = id;
      const { messages } = await page.transcriptGet(id);
      tell(`The user reads: ${error ?? messages.at(-1)?.content}`);
    },
    (error: unknown) => tell(`Refused: ${String(error)}`),
  );
}

type Told = string | undefined;
const actions: Record<string, (body: string, query: URLSearchParams) => Told | Promise<Told>> = {
  "/say": (body) => {
    if (asked.length) return "The model has not answered yet.";
    if (!host) return "Write in the chat of the application.";
    return new Promise<string>((resolve) => {
      tell = resolve;
      say(body, host);
    });
  },
  "/answer": (body) => {
    const { answer } = asked.shift() ?? {};
    if (!answer) return "Nobody has asked.";
    return new Promise<string>((resolve) => {
      tell = resolve;
      // Nobody waits for the end of a job's run.
      setTimeout(resolve, 5_000, "Nothing has followed yet.");
      answer((body.startsWith("{") && (parseJson(body) as ScriptedReply)) || { text: body });
    });
  },
  "/asked": () =>
    asked
      .flatMap(({ request: { tools = [], messages } }) => [...tools, ...messages])
      .map((each) => JSON.stringify(each))
      .join("\n"),
  "/web": (body) => {
    const [address = "", ...words] = body.split(/\s+/);
    pages.set(new URL(address).href, words.join(" "));
    return [...pages.keys()].join("\n");
  },
  "/user": (body) => {
    if (host) host.shell.answers.button = body === "no" ? 1 : 0;
    return "";
  },
  "/new": () => {
    conversationId = undefined;
    known = { messages: 0, tools: new Set() };
    return "";
  },
  "/shown": async (_body, query) => {
    const documents = await host?.page.docsList({ type: query.get("type") ?? undefined });
    return documents?.map((document) => JSON.stringify(document)).join("\n");
  },
  "/heard": () =>
    host &&
    [
      `${host.shell.beeps} beeps`,
      ...host.shell.notifications.map((each) => JSON.stringify(each)),
    ].join("\n"),
};

async function textOf(request: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = [];
  for await (const piece of request) pieces.push(piece as Buffer);
  return Buffer.concat(pieces).toString("utf8").trim();
}

const control = createServer((request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? "/", "http://localhost");
  const action = actions[pathname] ?? (() => `There is ${Object.keys(actions).join(", ")}.`);
  textOf(request)
    .then((body) => action(body, searchParams))
    .then(
      (answer) => response.end(`${questions()}${answer ?? ""}\n`),
      (error: unknown) => response.end(`${String(error)}\n`),
    );
});
control.listen(numberAfter("--port") ?? 0, "127.0.0.1", () => {
  console.log(`http://127.0.0.1:${(control.address() as AddressInfo).port}`);
  if (!host) console.log(`The model server for the application: ${model.url}`);
});

async function end(): Promise<void> {
  control.close();
  await host?.close();
  await model.close();
  process.exit();
}
process.once("SIGINT", () => void end());
