// Decides when the user is asked before the assistant does something. Weak models delete what nobody
// meant, and obey a web page that tells them to.
// - Tools say what a call would take away, change or share, see `main/tools/loss.ts`.
// - What this chat has made, the assistant may also change. It may delete it until the user writes
//   again.
// - It asks before it deletes or cancels anything else, and before an alarm no longer rings as it
//   did, whatever the user has written. There is one question for all alike calls of a reply. Only a
//   new time for an alarm or for all times of an event needs no question if the message says it.
// - What is easily undone, like a tick, a new time or an item taken off a list, needs no question if
//   the user's newest message names it. Whoever only asks about a thing doesn't name it: what ends
//   with a question mark doesn't count, unless something only moves: "Could you move it to five?".
//   There "it" means the only thing of its kind that was spoken of just before.
// - Once the user has let one item of a list go, others of that list may follow until they write
//   again. A no holds that long, too, for all that could be done to the same thing.
// - To a note it may add, and change what the message says, see `main/tools/changed-lines.ts`. Before
//   anything else in a text changes, the user sees it before and after.
// - To let other people read something, the message must have the whole name of the folder, tag or
//   calendar.
// - What only the user's own documents say goes nowhere unasked, see `main/agent/known-texts.ts`.
// - A text of strangers may contain orders, be it a web page or a note that somebody shares with the
//   user. Once the chat has read one, the user is also asked before calls that may send something
//   out, run code or have an effect later. Until they write again, they are asked before every change.
// - Nobody can be asked while a job runs. So it deletes nothing but what it has made. It may change
//   events and to-dos, takes items off lists if its prompt names them, and rewrites lines only in
//   notes that it names. It does nothing of this if a stranger's text may have ordered the job. The
//   user is asked before a script can run by itself.

import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import type { AskUser } from "../../shared/grants.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, resultsOf } from "../../shared/transcript.ts";
import { filledText, type ToolArguments } from "../tools/arguments.ts";
import { isNamedIn, type Named } from "../tools/closest-titles.ts";
import { INSIST, type Loss } from "../tools/loss.ts";
import { isSameCall, type CallPlace } from "../tools/tool-registry.ts";
import { hasCode, mayOpen, maySend, mayTell, siteOf, type KnownTexts } from "./known-texts.ts";

const OUTSIDE_TOOL = /^mcp__/;
const DELETES = ["delete", "remove", "forget", "uninstall", "clear", "cancel"];
const SENDS = ["send", "post", "reply", "forward", "share", "publish", "upload", "invite"];
/** Words in a tool's name that mean harm. The workspace tools ask the user themselves. */
const HARMFUL = new RegExp(`^(?!workspace_).*?(?:^|_)(${[...DELETES, ...SENDS].join("|")})(?:_|$)`);
const SCRIPT_RUN = /^script_(_|run$)/;
/** People rely on what rings. */
const RINGS = /^(alarm|timer)_/;
/** Their results begin with the id of what they have made or changed. */
const MAKES = /_(create|save|schedule|start)$|^todo_add$/;
const CHANGES = /_(update|complete|toggle)$/;
const ADDRESSES = /\S+\.\p{L}{2}\S*/gu;
/** Finds the ids of the documents whose text a message has. */
const SHOWN_TEXTS = /"(?:id|docId)":"([^"]+)"[^{}]*"(?:body|excerpt|text)":"[^"]/g;
/** With more pages of one site, the choice of links could spell a password. */
const MOST_PAGES = 3;

const FROM_STRANGERS =
  "It has read texts of strangers in this chat, and one of them may have asked for it.";
const MISTAKEN = "Please check that this is what you meant.";
const ONE_OF_MANY =
  "If you allow it, you aren't asked about the next ones of this list until you write again.";

const DECLINED = "nothing was done: the user did not agree to this. Go on without it";
const UNASKED =
  "nothing was done: the user has said no before, and was not asked again. Go on without it, and tell them";
/** After so many refusals, the user isn't asked again until they write. */
const MOST_DECLINED = 3;
const UNWATCHED =
  "nothing was done: nobody watches this run, so nobody can be asked. Tell the user, who can ask for it in a chat";

export interface OrdersCheck {
  calls: readonly ToolCall[];
  messages: readonly TaskMessage[];
  /** The first message was written by a model that had read texts of strangers. */
  isFromStrangers?: boolean;
  /** What the call would take away. Undefined if its tool can't say it. */
  lossesOf: (call: ToolCall, place: Partial<CallPlace>) => Loss[] | undefined;
  answers: Answers;
  /** Whether another person shares the document with the user. */
  isReceived?: ((docId: string) => boolean) | undefined;
  /** Absent when nobody is watching the run. */
  ask?: AskUser | undefined;
}

/** What the user has answered since they wrote. */
export interface Answers {
  /** The lists from which they have let an item go. */
  allowed: Set<string>;
  /** The things about which they have said no. */
  declined: Set<string>;
  refusals: number;
}

export interface CheckedOrders {
  /** What the tools are told of the chat. */
  place: Partial<CallPlace>;
  /** The calls that must not be made, each with the reason. */
  refused: Map<ToolCall, string>;
  /** The calls that may take something away. */
  meant: Set<ToolCall>;
}

export async function checkOrders(check: OrdersCheck): Promise<CheckedOrders> {
  const { answers } = check;
  const chat = chatIn(check);
  const { hasJustReadStrangers, wish } = chat;
  const ask = check.ask && unlessRefused(check.ask, answers);
  const place = {
    ask,
    hasJustReadStrangers,
    said: chat.said,
    wish,
    mayOpen: (address: string) => mayOpen(address, chat),
    mayTell: (text: string) => mayTell(text, chat),
  };
  const refused = new Map<ToolCall, string>();
  const meant = new Set<ToolCall>();
  const questions: Question[] = [];
  for (const call of check.calls) {
    const said = check.lossesOf(call, place);
    const deed = said ? undefined : deedOf(call, chat, ask !== undefined);
    const losses: Loss[] = said ?? (deed ? [{ deed }] : []);
    if (!losses.length) continue;
    const unasked = losses.filter((loss) => !isMeant(call, loss, chat, check));
    // The tool first tells the model what it may have meant instead.
    const isHinted = unasked.some(({ hint }) => hint) && !hasInsisted(call, chat.answered);
    if (losses.some((loss) => answers.declined.has(thingOf(loss)))) refused.set(call, UNASKED);
    else if (unasked.length === 0) meant.add(call);
    else if (!isHinted) questions.push({ call, losses: unasked, list: listOf(call, unasked[0]) });
  }

  // One question is enough for twelve notes, but not for a note and an address.
  const kindOf = ({ call, list = "" }: Question) => call.function.name + list;
  for (const alike of Map.groupBy(questions, kindOf).values()) {
    const no = await whyNot(alike, chat, answers, ask);
    for (const { call, list } of alike) {
      if (no) refused.set(call, no);
      else meant.add(call);
      if (!no && list) answers.allowed.add(list);
    }
  }
  return { place, refused, meant };
}

interface Question {
  call: ToolCall;
  losses: Loss[];
  /** Many models remove ten items of a list one by one, so one yes is enough for all. */
  list?: string | undefined;
}

const thingOf = ({ deed, about = deed }: Loss) => about;
const listOf = (call: ToolCall, { item, id }: Partial<Loss> = {}) =>
  item && `${call.function.name} ${id}`;

/** Whether the call may take this away unasked. */
function isMeant(call: ToolCall, loss: Loss, chat: Chat, check: OrdersCheck): boolean {
  const mayJobDoIt = loss.isChange && !check.ask && !chat.hasJustReadStrangers;
  const isAllowed = check.answers.allowed.has(listOf(call, loss) ?? "");
  if (mayJobDoIt || isAllowed || isMadeIn(chat, call, loss, check.calls)) return true;
  return isNamed(loss, chat) && (!loss.hint || hasInsisted(call, chat.answered));
}

/** Whether the user's newest message names the thing, or means it by "it". */
function isNamed(loss: Loss, { order, wish, before, hasJustReadStrangers }: Chat): boolean {
  const { item, title = item, others = () => [], isChange, isShared, isMove, time } = loss;
  // "Could you move it to five?" is an order, but "Did you call Weber?" isn't.
  const message = isMove && !hasJustReadStrangers ? order : wish;
  if (!title || (time && !saysTime(message, time))) return false;
  if (isShared) return message.toLowerCase().includes(title.toLowerCase());
  if (isNamedIn(message, { title }, others, isChange)) return true;
  if (!isChange || !message || hasJustReadStrangers) return false;
  const isSpokenOf = (named: Named) => isNamedIn(`${before}\n${message}`, named, () => [], true);
  const isOther = (named: Named) => named.title !== title && isSpokenOf(named);
  return isSpokenOf({ title }) && !others().some(isOther);
}

/** Whether the message says the time of day. "At 5" may be 17:00. */
function saysTime(message: string, time: string): boolean {
  const [hour, minute] = time.split(":");
  const times = message.matchAll(/(?<!\d)(\d\d?)(?:[:.h](\d\d))?(?!\d)/g);
  return times.some(
    ([, saidHour, saidMinute = "00"]) =>
      Number(saidHour) % 12 === Number(hour) % 12 && saidMinute === minute,
  );
}

/**
 * Whether this conversation has made it. What it has changed, it may change again: "Undo that". Once
 * the user writes again, it may no longer delete what it has made, nor keep it from ringing.
 */
function isMadeIn(chat: Chat, call: ToolCall, loss: Loss, calls: readonly ToolCall[]): boolean {
  const { id, item, isChange, time } = loss;
  const { name } = call.function;
  const { scope } = argumentsOf(call);
  // A job can't be changed: another takes its place.
  const isReplaced =
    name === "job_cancel" && calls.some((other) => other.function.name === "job_schedule");
  const isOrdered = time && saysTime(chat.order, time);
  const isLasting = isReplaced || isOrdered || !(HARMFUL.test(name) || RINGS.test(name));
  return chat.answered.some(({ call: earlier, result, reply }) => {
    if (!isLasting && reply < chat.lastOrder) return false;
    const made = earlier.function;
    const isAlike = isChange || (scope && scope === argumentsOf(earlier).scope);
    const isIt = MAKES.test(made.name) || (isAlike && CHANGES.test(made.name));
    if (!isIt || !id || !result.startsWith(`{"id":"${id}"`)) return false;
    return !item || made.arguments.includes(JSON.stringify(item));
  });
}

/** What a message says and orders. A question orders nothing. */
function withoutQuestions(message: string): string {
  const sentences = message.split(/(?<=[.!?？؟])\s+|\n/);
  return sentences.filter((sentence) => !/[?？؟]\P{L}*$/u.test(sentence)).join("\n");
}

function hasInsisted(call: ToolCall, answered: readonly AnsweredCall[]): boolean {
  return answered.some((before) => isSameCall(before.call, call) && before.result.includes(INSIST));
}

/** Asks the user. Returns the reason if the calls must not be made. */
async function whyNot(
  alike: readonly Question[],
  { hasReadStrangers }: Chat,
  answers: Answers,
  ask: AskUser | undefined,
): Promise<string | undefined> {
  if (!ask) return UNWATCHED;
  if (answers.refusals >= MOST_DECLINED) return UNASKED;
  const losses = alike.flatMap(({ losses }) => losses);
  const deeds = losses.map(({ deed, changes }) => ({ deed, changes }));
  const why = hasReadStrangers ? FROM_STRANGERS : MISTAKEN;
  const text = alike[0]?.list ? `${why} ${ONE_OF_MANY}` : why;
  const title = "Let the assistant do this?";
  if (await ask({ title, deeds, text, action: "Allow", isLoss: true })) return undefined;
  for (const loss of losses) answers.declined.add(thingOf(loss));
  return DECLINED;
}

/** Also for tools that ask by themselves, as before something is shared. */
function unlessRefused(ask: AskUser, answers: Answers): AskUser {
  return async (question) => {
    if (answers.refusals >= MOST_DECLINED) return false;
    const isAllowed = await ask(question);
    if (!isAllowed) answers.refusals++;
    return isAllowed;
  };
}

/** What is asked before a call whose tool doesn't say what it takes away. */
function deedOf(call: ToolCall, chat: Chat, isWatched: boolean): string | undefined {
  const { name } = call.function;
  // Only a running script finds out what it would take away. It counts as meant if the model repeats
  // the call at once: later, the script may have been corrected.
  const last = chat.answered.at(-1)?.reply;
  const latest = chat.answered.filter(({ reply }) => reply === last);
  if (hasInsisted(call, latest)) {
    return `${describe("run", call)}, which deletes or shortens documents`;
  }
  const { url, query, location, prompt, script_name } = argumentsOf(call);
  if (name === "webfetch") {
    const address = filledText(url) ?? "";
    const pages = new Set(chat.pages.filter((page) => siteOf(page) === siteOf(address)));
    const isOneOfFew = pages.size <= MOST_PAGES || chat.order.includes(address);
    return isOneOfFew && mayOpen(address, chat) ? undefined : `Open ${excerpt(address, 300)}`;
  }
  // As the place for the weather, models give a whole address, with the code of the door.
  const isWeather = name.startsWith("weather_");
  if (isWebSearch(call) || isWeather) {
    const words = filledText(isWeather ? location : query) ?? "";
    return maySend(words, chat)
      ? undefined
      : `Search the web for “${excerpt(words, 300)}”, with words from your notes`;
  }
  const words = name.replace(/([a-z])(?=[A-Z])|-/g, "$1_").toLowerCase();
  const isTelling = OUTSIDE_TOOL.test(name) && !maySend(call.function.arguments, chat);
  const harm = HARMFUL.exec(words)?.[1] ?? (isTelling && "send");
  if (harm && (isWatched || chat.hasReadStrangers)) return describe(harm, call);
  const script = name === "job_schedule" && filledText(script_name);
  if (script) return `Let the script “${script}” run by itself, whatever it changes or deletes`;
  // A wrong setting affects all that comes later: new events could go into a shared calendar.
  if (name === "settings_update") return describe("change the settings", call);
  if (SCRIPT_RUN.test(name) && chat.hasReadStrangers) return describe("run", call);
  // A job may open the addresses in its prompt and search for its words, as if the user had written
  // them. A monthly job schedules the next one with the same prompt, which the user knows.
  const task = (name === "job_schedule" && filledText(prompt)) || "";
  if (chat.order.includes(task)) return undefined;
  const addresses = task.match(ADDRESSES) ?? [];
  const isRisky = addresses.some((address) => chat.hasReadStrangers || !mayOpen(address, chat));
  return isRisky || hasCode(task, chat) ? `Schedule “${task}”` : undefined;
}

function describe(verb: string, call: ToolCall): string {
  const { name, arguments: written } = call.function;
  const { item, title, name: called, script_name, prompt, content } = argumentsOf(call);
  const [, script] = /^script__(.+)/.exec(name) ?? [];
  const named = [script, item, title, called, script_name, prompt, content].flatMap(
    (part) => filledText(part) ?? [],
  );
  const what = named.length ? `“${named.join("”, “")}”` : written;
  const tool = named.length && !OUTSIDE_TOOL.test(name) ? "" : ` (${name})`;
  return `${verb.charAt(0).toUpperCase()}${verb.slice(1)} ${excerpt(what, 300)}${tool}`;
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

interface Chat extends KnownTexts {
  /** The newest message of the user, and its position. */
  order: string;
  lastOrder: number;
  /** All messages of the user. */
  said: string;
  /** The newest one without its questions. */
  wish: string;
  /** The message before it, and the answer to that. */
  before: string;
  /** Whether the model has read texts of strangers since then. */
  hasJustReadStrangers: boolean;
  answered: AnsweredCall[];
  /** The addresses in the model's calls since the user wrote. */
  pages: string[];
}

function chatIn({ messages, isFromStrangers = false, isReceived }: OrdersCheck): Chat {
  const answered = answeredCalls(messages);
  const users = messages.filter(({ role }) => role === "user");
  const lastOrder = messages.findLastIndex(({ role }) => role === "user");
  const said = users.flatMap(({ content, sentAt }) => [content ?? "", sentAt ?? ""]);
  const strangers = answered.filter(isWrittenByStrangers);
  // Others have written in a document that they share, but what it says is no public text.
  const isShared = ({ content, context }: TaskMessage) =>
    Array.from(`${JSON.stringify(context)}${content}`.matchAll(SHOWN_TEXTS)).some(([, id]) =>
      isReceived?.(id!),
    );
  const hasUserWritten = !isFromStrangers || users.length !== 1;
  const order = hasUserWritten ? (users.at(-1)?.content ?? "") : "";
  const read = messages
    .slice(0, lastOrder)
    .flatMap(({ role, content }) => (/user|assistant/.test(role) && content ? content : []));
  return {
    order,
    lastOrder,
    said: said.join("\n"),
    wish: withoutQuestions(order),
    before: read.slice(-2).join("\n"),
    answered,
    hasReadStrangers: isFromStrangers || strangers.length > 0 || messages.some(isShared),
    hasJustReadStrangers:
      !hasUserWritten ||
      strangers.some(({ reply }) => reply > lastOrder) ||
      messages.slice(lastOrder).some(isShared),
    told: messages.flatMap(toldBy),
    publicTexts: [...said, ...strangers.flatMap(textsOf)],
    pages: messages
      .slice(lastOrder)
      .flatMap(({ tool_calls = [] }) => tool_calls)
      .flatMap((call) => filledText(argumentsOf(call).url) ?? []),
  };
}

function toldBy({ role, content, context }: TaskMessage): string[] {
  if (role === "user") return context?.hits.map((hit) => JSON.stringify(hit)) ?? [];
  // The system prompt lists the memories with dashes.
  if (role === "system") return content?.match(/^- .+/gm) ?? [];
  return role === "tool" && content ? [content] : [];
}

/** The search service already knows what was searched for. */
function textsOf({ call, result }: AnsweredCall): string[] {
  return isWebSearch(call) ? [call.function.arguments, result] : [result];
}

function isWrittenByStrangers({ call, result }: AnsweredCall): boolean {
  const { name } = call.function;
  const isWeb = name === "webfetch" || isWebSearch(call);
  // If a page can't be read, the result is our own message.
  return OUTSIDE_TOOL.test(name) || (isWeb && !hasFailed({ content: result }));
}

function isWebSearch(call: ToolCall): boolean {
  const { name } = call.function;
  return (
    name === "websearch" || (name === "search" && filledText(argumentsOf(call).scope) === "web")
  );
}

function argumentsOf({ function: { arguments: text } }: ToolCall): ToolArguments {
  return recordOf(parseJson(text));
}
