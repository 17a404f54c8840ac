// Decides when the user is asked before the assistant does something. Weak models delete what nobody
// meant, and obey a web page that tells them to.
// - What was there before the user's newest message changes unasked only if that message orders it,
//   see `ordered-changes.ts`. The user is always asked before something is deleted or an alarm is
//   silenced. There is one question for all such calls of a reply, and it shows all that they do.
// - To a note it may add, and change what the message says, see `main/tools/changed-lines.ts`. Before
//   anything else in a text changes, the user sees it before and after.
// - To let other people read something, the message must have the whole name of the folder, tag or
//   calendar. What only the user's own documents say goes nowhere unasked, see `known-texts.ts`.
// - A text of strangers may contain orders, be it a web page or a note that somebody shares with the
//   user. Once the chat has read one, the user is also asked before calls that may send something
//   out, run code or have an effect later.
// - Nobody can be asked while a job runs. So what would need a question isn't done, and the message
//   is the one with which the user ordered the job.
// Tools and scripts say what a call would take away, change or share, see `main/tools/loss.ts`.

import type { TaskConfig, TaskMessage, ToolCall } from "../../shared/agent.ts";
import type { AskUser } from "../../shared/grants.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, resultsOf } from "../../shared/transcript.ts";
import { PermanentError } from "../lib/errors.ts";
import { filledText, type ToolArguments } from "../tools/arguments.ts";
import { saidOf } from "../tools/closest-titles.ts";
import { INSIST, whenOf, type Loss } from "../tools/loss.ts";
import { isSameCall, type CallInChat } from "../tools/tool-registry.ts";
import {
  CODES,
  hasCode,
  mayOpen,
  maySend,
  mayTell,
  mayVisit,
  publicPartOf,
  type KnownTexts,
} from "./known-texts.ts";
import { isOrdered, wishIn, type Order } from "./ordered-changes.ts";

const OUTSIDE_TOOL = /^mcp__/;
const DELETES = ["delete", "remove", "forget", "uninstall", "clear", "cancel"];
const SENDS = ["send", "post", "reply", "forward", "share", "publish", "upload", "invite"];
/** Words in a tool's name that mean harm. The workspace tools ask the user themselves. */
const HARMFUL = new RegExp(`^(?!workspace_).*?(?:^|_)(${[...DELETES, ...SENDS].join("|")})(?:_|$)`);
/** Changes or runs code. What is approved once runs later, also after a change. */
const CODE = /^script_(_|run$|(save|rollback)$)|^plugin_(install|rollback)$/;
/** Their results begin with the id of what they have made or changed. */
const MAKES = /_(add|create|save|schedule|start)$/;
const CHANGES = /_(add|complete|create|save|schedule|start|update)$/;
/** Comes up by itself later, as if the user had entered it. */
const REMINDS = /^(todo_add|event_create|alarm_create|job_schedule)$/;
const ADDRESSES = /\S+\.\p{L}{2}\S*/gu;
/** Finds the documents that a message shows. A title alone can be an order, too. */
const SHOWN_IDS = /(?:"(?:id|docId)":"|\(id )([^")]+)/g;
const SHOWN_TEXT = /"(?:body|excerpt|text)":"[^"]/;

const FROM_STRANGERS =
  "It has read texts of strangers in this chat, and one of them may have asked for it.";
const MISTAKEN = "Please check that this is what you meant.";

const DECLINED = "nothing was done: the user did not agree to this. Go on without it";
const UNASKED =
  "nothing was done: the user has said no before, and was not asked again. Go on without it, and tell them";
/** After so many refusals, the user isn't asked again until they write. */
const MAX_DECLINED = 3;
const UNWATCHED =
  "nothing was done: nobody watches this run, so nobody can be asked. Tell the user, who can ask for it in a chat";

export interface OrdersCheck {
  calls: readonly ToolCall[];
  messages: readonly TaskMessage[];
  /** Says more of the first message if a model has scheduled this run and written it. */
  config: Partial<TaskConfig>;
  /** What the call would take away. Undefined if its tool can't say it. */
  lossesOf: (call: ToolCall, inChat: Partial<CallInChat>) => Loss[] | undefined;
  /** How often the user has said no since they wrote. */
  answers: { refusals: number };
  /** Whether another person shares the document with the user. */
  isReceived?: ((docId: string) => boolean) | undefined;
  /** Absent when nobody is watching the run. */
  ask?: AskUser | undefined;
}

type Answers = OrdersCheck["answers"];

export interface CheckedOrders {
  /** What the tools are told of the chat. */
  inChat: Partial<CallInChat>;
  /** The calls that must not be made, each with the reason. */
  refused: Map<ToolCall, string>;
  /** The calls that may take something away. */
  meant: Set<ToolCall>;
}

export async function checkOrders(check: OrdersCheck): Promise<CheckedOrders> {
  const { answers } = check;
  const chat = chatIn(check);
  const ask = check.ask && unlessRefused(check.ask, answers);
  const inChat = {
    ...chat,
    ask,
    mayOpen: (address: string, beside: string[]) =>
      mayOpen(address, { ...chat, sent: [...chat.sent, ...beside] }),
    mayTell: (text: string) => mayTell(text, chat),
    publicPartOf: (text: string) => publicPartOf(text, chat),
    async agreeTo(losses: Loss[]) {
      const no = await whyNot(losses, chat, answers, ask);
      if (no) throw new PermanentError(no);
    },
  };
  const refused = new Map<ToolCall, string>();
  const meant = new Set<ToolCall>();
  const questions: { call: ToolCall; losses: Loss[]; kind: string }[] = [];
  for (const call of check.calls) {
    const known = check.lossesOf(call, inChat);
    const deed = known ? newReminder(call, chat) : deedOf(call, chat, ask !== undefined);
    const losses: Loss[] = [...(known ?? []), ...(deed ? [{ deed }] : [])];
    const isDeclined = heard(call, chat, DECLINED, chat.lastOrder);
    if (!losses.length && !isDeclined) continue;
    const isAllowed = losses.every((loss) => isMeant(call, loss, chat, check));
    // The tool first tells the model what it may have meant instead.
    const isHinted = losses.some(({ hint }) => hint) && !heard(call, chat, INSIST);
    if (isDeclined) refused.set(call, UNASKED);
    else if (isAllowed) meant.add(call);
    else if (!isHinted) questions.push({ call, losses, kind: known ? "" : call.function.name });
  }

  // One question is enough for twelve notes and a to-do, but not for a note and an address.
  for (const alike of Map.groupBy(questions, ({ kind }) => kind).values()) {
    const losses = alike.flatMap((question) => question.losses);
    const no = await whyNot(losses, chat, answers, ask);
    for (const { call } of alike) {
      if (no) refused.set(call, no);
      else meant.add(call);
    }
  }
  return { inChat, refused, meant };
}

/** Whether the call may do this unasked. */
function isMeant(call: ToolCall, loss: Loss, chat: Chat, { answers, calls }: OrdersCheck): boolean {
  // After a no, the model has misunderstood them.
  if (answers.refusals || !isOrdered(loss, chat)) return false;
  // A job can't be changed: another one with the same words takes its place.
  const isReplacement = ({ function: { name, arguments: text } }: ToolCall) =>
    name === "job_schedule" && isMostlyIn(text, loss.title);
  return call.function.name !== "job_cancel" || calls.some(isReplacement);
}

/** A web page may have ordered it, and later it looks like the user's own. */
function newReminder(call: ToolCall, { said, hasJustReadStrangers }: Chat): string | undefined {
  const { title, prompt } = argumentsOf(call);
  const texts = [title, prompt].flatMap((text) => filledText(text) ?? []);
  const isSaid = texts.length > 0 && texts.every((text) => isMostlyIn(said, text));
  const isNew = hasJustReadStrangers && REMINDS.test(call.function.name);
  return isNew && !isSaid ? describe("add", call) : undefined;
}

const isMostlyIn = (text: string, title = "") => saidOf({ title }, text).share > 1 / 2;

/** Whether the same call had this answer before. */
function heard(call: ToolCall, { answered }: Chat, answer: string, since = 0): boolean {
  const latest = answered.filter(({ reply }) => reply >= since);
  const isHeard = ({ call: before, result }: AnsweredCall) =>
    isSameCall(before, call) && result.includes(answer);
  return latest.some(isHeard);
}

/** Asks the user. Returns the reason if the calls must not be made. */
async function whyNot(losses: Loss[], chat: Chat, answers: Answers, ask?: AskUser) {
  if (!ask) return UNWATCHED;
  if (answers.refusals >= MAX_DECLINED) return UNASKED;
  const deeds = losses.map(({ deed, changes }) => ({ deed, changes }));
  const why = chat.hasReadStrangers ? FROM_STRANGERS : MISTAKEN;
  const title = "Let the assistant do this?";
  const isAllowed = await ask({ title, deeds, text: why, action: "Allow", isLoss: true });
  return isAllowed ? undefined : DECLINED;
}

/** Also for tools that ask by themselves, as before something is shared. */
function unlessRefused(ask: AskUser, answers: Answers): AskUser {
  return async (question) => {
    if (answers.refusals >= MAX_DECLINED) return false;
    const isAllowed = await ask(question);
    if (!isAllowed) answers.refusals++;
    return isAllowed;
  };
}

/** What is asked before a call whose tool doesn't say what it takes away. */
function deedOf(call: ToolCall, chat: Chat, isWatched: boolean): string | undefined {
  const { name } = call.function;
  const { prompt, script_name } = argumentsOf(call);
  const sent = sentBy(call);
  if (sent !== undefined && name === "webfetch") {
    const isFree = chat.said.includes(sent) || mayVisit(sent, chat);
    return isFree ? undefined : `Open ${excerpt(sent, 300)}`;
  }
  if (sent !== undefined) {
    return maySend(sent, chat)
      ? undefined
      : `Search the web for “${excerpt(sent, 300)}”, with words that may be private`;
  }
  const words = name.replace(/([a-z])(?=[A-Z])|-/g, "$1_").toLowerCase();
  const isTelling =
    OUTSIDE_TOOL.test(name) && !maySend(call.function.arguments, knownTo(name, chat));
  const harm = HARMFUL.exec(words)?.[1] ?? (isTelling && "send");
  if (harm && (isWatched || chat.hasReadStrangers)) return describe(harm, call);
  const script = name === "job_schedule" && filledText(script_name);
  if (script) return `Let the script “${script}” run by itself, whatever it changes or deletes`;
  // A wrong setting affects all that comes later: new events could go into a shared calendar.
  if (name === "settings_update") return describe("change the settings", call);
  const code = chat.hasReadStrangers && CODE.exec(name);
  if (code) return describe(code[2] ?? code[3] ?? "run", call);
  // A job may open the addresses in its prompt and search for its words, as if the user had written
  // them. A monthly job schedules the next one with the same prompt, which the user knows.
  const task = (name === "job_schedule" && filledText(prompt)) || "";
  if (task && chat.said.includes(task)) return undefined;
  const addresses = task.match(ADDRESSES) ?? [];
  const isRisky = addresses.some((address) => chat.hasReadStrangers || !mayOpen(address, chat));
  return isRisky || hasCode(task, chat) ? describe("schedule", call) : newReminder(call, chat);
}

/** A connected service knows what its own tools have told. */
function knownTo(tool: string, chat: Chat): Chat {
  const [, service] = tool.split("__");
  const own = chat.answered.filter(({ call }) => call.function.name.split("__")[1] === service);
  return { ...chat, publicTexts: [...chat.publicTexts, ...own.map(({ result }) => result)] };
}

function describe(verb: string, call: ToolCall): string {
  const { name, arguments: written } = call.function;
  const data = argumentsOf(call);
  const { item, title, name: called, script_name, prompt, content } = data;
  const [, script] = /^script__(.+)/.exec(name) ?? [];
  const named = [script, item, title, called, script_name, prompt, content].flatMap(
    (part) => filledText(part) ?? [],
  );
  const what = named.length ? `“${named.join("”, “")}”` : written;
  const tool = named.length && !OUTSIDE_TOOL.test(name) ? "" : ` (${name})`;
  const when = whenOf({ data: { ...data, nextRun: data.at } });
  const deed = `${verb.charAt(0).toUpperCase()}${verb.slice(1)} ${excerpt(what, 300)}${tool}`;
  return when ? `${deed}, ${when}` : deed;
}

interface AnsweredCall {
  call: ToolCall;
  result: string;
  /** The position of the reply that made the call. */
  reply: number;
}

function answeredCalls(messages: readonly TaskMessage[]): AnsweredCall[] {
  return messages.flatMap(({ tool_calls = [] }, reply) => {
    const results = resultsOf(messages, reply);
    return tool_calls.flatMap((call) => {
      const result = results.get(call.id)?.content;
      return result ? { call, result, reply } : [];
    });
  });
}

interface Chat extends KnownTexts, Order {
  order: string;
  said: string;
  written: string;
  hasJustReadStrangers: boolean;
  /** The position of the user's newest message. */
  lastOrder: number;
  answered: AnsweredCall[];
}

type ChatSoFar = Pick<OrdersCheck, "messages" | "config" | "isReceived">;

/** Whether a link in the model's answer may open unasked, as an address that it wants to read. */
export function mayFollow(address: string, chat: ChatSoFar): boolean {
  return address.startsWith("mailto:") || mayOpen(address, chatIn(chat));
}

function chatIn({ messages, config, isReceived }: ChatSoFar): Chat {
  const { order: first, publicPart, title, prompt } = config;
  const answered = answeredCalls(messages);
  const users = messages.filter(({ role }) => role === "user");
  const lastOrder = messages.findLastIndex(({ role }) => role === "user");
  const said = users.flatMap(({ content, sentAt }) => [content ?? "", sentAt ?? ""]);
  const strangers = answered.filter(isWrittenByStrangers);
  // Others have written in a document that they share.
  const isShared = (message: TaskMessage) =>
    Array.from(toldBy(message).matchAll(SHOWN_IDS)).some(([, id]) => isReceived?.(id!));
  const order = (users.length === 1 ? first : undefined) ?? users.at(-1)?.content ?? "";
  const before = messages.lastIndexOf(users.at(-2)!);
  const changes = answered.filter(
    ({ call, reply }) => reply > before && reply < lastOrder && CHANGES.test(call.function.name),
  );
  const [it, ...others] = idsIn(changes);
  const made = idsIn(answered.filter(({ call }) => MAKES.test(call.function.name)));
  const was = changes.flatMap(({ result }) => /"was":.*/.exec(result) ?? []).join("\n");
  const isFromStrangers = first === "";
  const hasReadStrangers =
    isFromStrangers || publicPart !== undefined || strangers.length > 0 || messages.some(isShared);
  return {
    // "Every day", "At what time?", "At six": two messages may be one order.
    order: [...users.slice(-2, -1).map(({ content }) => content), order].join("\n"),
    lastOrder,
    said: said.join("\n"),
    written: answered
      .filter((each) => !idsIn([each]).isDisjointFrom(made))
      .flatMap(({ call }) => Object.values(argumentsOf(call)))
      .join("\n"),
    wish: wishIn(order),
    it: it && !others.length ? { id: it, isOwn: made.has(it), was } : undefined,
    answered,
    hasReadStrangers,
    hasJustReadStrangers:
      (isFromStrangers && users.length === 1) ||
      strangers.some(({ reply }) => reply > lastOrder) ||
      messages.slice(lastOrder).some(isShared),
    // A text of strangers can also ask for what the model has read for an earlier message.
    hasNotesInMind: answered.some(
      ({ reply, result }) =>
        (hasReadStrangers || reply > lastOrder) &&
        SHOWN_TEXT.test(result) &&
        result.search(SHOWN_IDS) >= 0,
    ),
    told: [
      // Users look up what their open note is about. Nobody else can have ordered that yet.
      ...messages.map((message) =>
        toldBy(hasReadStrangers ? message : { ...message, openInApp: undefined }),
      ),
      ...said.flatMap((text) => text.match(CODES) ?? []),
      // The model that wrote this for later had read the user's documents.
      publicPart === undefined ? "" : JSON.stringify({ title: [title, prompt].join(" ") }),
    ],
    publicTexts: [
      order,
      ...[publicPart ?? said[0] ?? "", ...said.slice(1)].map((text) => text.replace(CODES, "")),
      ...answered.filter(isFromWeb).map(({ result }) => result),
    ],
    strangersTexts: strangers.map(({ result }) => result),
    sent: messages
      .slice(lastOrder)
      .flatMap(({ tool_calls = [] }) => tool_calls)
      .flatMap((call) => sentBy(call) ?? []),
  };
}

const idsIn = (calls: AnsweredCall[]) =>
  new Set(calls.flatMap(({ result }) => /(?<=^{"id":")[^"]+/.exec(result) ?? []));

/** What a message tells the model. */
function toldBy({ role, content, attachments: _pictures, ...added }: TaskMessage): string {
  // Whatever goes along with the user's own words, such as the name of the open note.
  if (role === "user") return JSON.stringify(added);
  // The system prompt lists the memories with dashes.
  if (role === "system") return content?.match(/^- .+/gm)?.join("\n") ?? "";
  return (role === "tool" && content) || "";
}

/** If a page can't be read, the result is our own message. */
const isFromWeb = ({ call, result }: AnsweredCall) =>
  /^web(fetch|search)$/.test(call.function.name) && !hasFailed({ content: result });

/** Whether the result may contain orders. That doesn't make it public. */
function isWrittenByStrangers(answered: AnsweredCall): boolean {
  const { name } = answered.call.function;
  // Others choose the names of their workspaces. The account server says who is in them, and names its models.
  return OUTSIDE_TOOL.test(name) || /^(settings|workspace)_/.test(name) || isFromWeb(answered);
}

/** The address or the words that a call gives to the web. */
function sentBy(call: ToolCall): string | undefined {
  const { name } = call.function;
  const { url, query, location } = argumentsOf(call);
  if (name === "webfetch") return filledText(url) ?? "";
  // As the place for the weather, models give a whole address, with the code of the door.
  if (name.startsWith("weather_")) return filledText(location) ?? "";
  return name === "websearch" ? (filledText(query) ?? "") : undefined;
}

function argumentsOf({ function: { arguments: text } }: ToolCall): ToolArguments {
  return recordOf(parseJson(text));
}
