// Decides when the user is asked before the assistant does something. Weak models delete what nobody
// meant, and obey a web page that tells them to.
// - Tools say what a call would take away, change or share, see `main/tools/loss.ts`.
// - The assistant may take away what this chat has made, and what the user's newest message names,
//   in any language. To delete a note, folder, memory or script, the message must order just that.
//   To let other people read something, it must have the whole name of the folder, tag or calendar.
// - To a note it may add, and change what the message says, see `main/tools/changed-lines.ts`. Before
//   anything else in a text changes, the user sees it before and after.
// - To change an event, a to-do or an alarm, it is enough that the chat has named it before.
// - Whoever only asks about a thing has ordered nothing.
// - The user is asked about everything else, with one question for all alike calls of a reply. Once
//   they have let one item of a list go, others of that list may follow until they write again. A no
//   holds that long, too, for all that could be done to the same thing.
// - A text of strangers may contain orders. Once the chat has read one, the user is also asked
//   before calls that may send something out, run code or have an effect later. Until they write
//   again, they are asked before every change.
// - Nobody can be asked while a job runs. It may change events and to-dos, but takes away only what
//   its prompt names. It rewrites lines only in notes that it names, and takes none away. It does
//   nothing of this if a stranger's text may have ordered the job. The user is asked before a script
//   can run by itself.

import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, resultsOf } from "../../shared/transcript.ts";
import { filledText, type ToolArguments } from "../tools/arguments.ts";
import { isNamedIn } from "../tools/closest-titles.ts";
import { INSIST, type Loss } from "../tools/loss.ts";
import { isSameCall, type CallPlace } from "../tools/tool-registry.ts";
import { mayOpen, maySearch, type KnownTexts } from "./known-texts.ts";

const OUTSIDE_TOOL = /^mcp__/;
const DELETES = ["delete", "remove", "forget", "uninstall", "clear", "cancel"];
const SENDS = ["send", "post", "reply", "forward", "share", "publish", "upload", "invite"];
/** Words in a tool's name that mean harm. The workspace tools ask the user themselves. */
const HARMFUL = new RegExp(`^(?!workspace_).*?(?:^|_)(${[...DELETES, ...SENDS].join("|")})(?:_|$)`);
const SCRIPT_RUN = /^script_(_|run$)/;
/** Their results begin with the id of what they have made or changed. */
const MAKES = /_(create|save|schedule|start|add)$/;
const CHANGES = /_(update|complete|toggle)$/;
const ALWAYS = /from now on|for good|always|immer|ab jetzt|ab sofort|künftig|toujours|désormais/i;
const ENDS =
  /delete|remove|cancel|\boff\b|can go|no longer|any ?more|kann weg|nicht mehr|lösch|streich|absag|abgesagt|fällt|annul|tombe/i;
const ADDRESS = /\S\.\p{L}{2}/u;

const FROM_STRANGERS =
  "It has read texts of strangers in this chat, and one of them may have asked for it.";
const MISTAKEN = "It may have misunderstood you.";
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
  /** What the call would take away. "unsaid" if its tool can't tell. */
  lossOf: (call: ToolCall, place: Partial<CallPlace>) => Loss | "unsaid" | undefined;
  answers: Answers;
  /** Absent when nobody is watching the run. */
  ask?: (question: ActionRequest) => Promise<boolean>;
}

/** What the user has answered since they wrote. */
export interface Answers {
  /** The lists from which they have let an item go. */
  allowed: Set<string | undefined>;
  /** What each question was about that they have declined. */
  declined: string[][];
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
  const chat = chatIn(check);
  const { hasJustReadStrangers, wish } = chat;
  const isOpenable = (address: string) => mayOpen(address, chat);
  const place = { hasJustReadStrangers, wish, mayOpen: isOpenable };
  const refused = new Map<ToolCall, string>();
  const meant = new Set<ToolCall>();
  const questions: Question[] = [];
  for (const call of check.calls) {
    const said = check.lossOf(call, place);
    const deed = said === "unsaid" ? deedOf(call, chat, check.ask !== undefined) : undefined;
    const loss = said === "unsaid" ? deed && { deed } : said;
    if (!loss) continue;
    const verdict = judge(call, loss, chat, check);
    if (check.answers.declined.flat().includes(thingOf(loss))) refused.set(call, UNASKED);
    else if (verdict === "meant") meant.add(call);
    else if (verdict) questions.push(verdict);
  }

  // One question is enough for twelve notes, but not for a note and an address.
  const kindOf = ({ call, list = "" }: Question) => call.function.name + list;
  for (const alike of Map.groupBy(questions, kindOf).values()) {
    const no = await whyNot(alike, chat, check);
    for (const { call, list } of alike) {
      if (no) refused.set(call, no);
      else meant.add(call);
      if (!no && list) check.answers.allowed.add(list);
    }
  }
  return { place, refused, meant };
}

interface Question {
  call: ToolCall;
  loss: Loss;
  /** The list of an item. Many models remove ten of them one by one, so one yes is enough for all. */
  list?: string;
}

const thingOf = ({ deed, about = deed }: Loss) => about;

/** "meant" if the call may take this away unasked. Undefined if the tool itself refuses it. */
function judge(
  call: ToolCall,
  loss: Loss,
  { wish, known, answered, hasJustReadStrangers }: Chat,
  { answers, ask }: OrdersCheck,
): "meant" | Question | undefined {
  const { id, title, data, others = () => [], hint, isChange } = loss;
  const item = loss.item ?? (id && filledText(argumentsOf(call).item));
  const question = { call, loss, list: item && id };
  const hasTicked = answered.some(({ call }) => call.function.name === "list_check");
  if (isMadeIn(answered, loss, item) || (loss.isTicked && !hasTicked)) return "meant";
  const isNamed = [title, item].some((name) => {
    if (name === undefined) return false;
    if (loss.isShared) return wish.toLowerCase().includes(name.toLowerCase());
    if (loss.isLarge) return ordersDeletion(wish, name);
    const thing = { title: name, data };
    if (loss.isSeries) return ALWAYS.test(wish) && isNamedIn(wish, thing, others);
    // "The dentist is on Friday now" names an event, but doesn't order its deletion.
    if (hint && data && !ENDS.test(wish)) return false;
    if (isNamedIn(wish, thing, others, isChange)) return true;
    return isChange && wish !== "" && !hasJustReadStrangers && isNamedIn(known, thing, others);
  });
  // The tool first tells the model what it may have meant instead.
  if (hint && !hasInsisted(call, answered) && !(isNamed && ENDS.test(wish))) return undefined;
  if (isNamed || (isChange && !ask && !hasJustReadStrangers)) return "meant";
  return question.list && answers.allowed.has(question.list) ? "meant" : question;
}

/** Whether this conversation has made it. What it has changed, it may change again. */
function isMadeIn(answered: readonly AnsweredCall[], { id, isChange }: Loss, item = "") {
  return answered.some(({ call: { function: made }, result }) => {
    const isIt = MAKES.test(made.name) || (isChange && CHANGES.test(made.name));
    if (!isIt || !id || !result.startsWith(`{"id":"${id}"`)) return false;
    return !item || made.arguments.includes(JSON.stringify(item));
  });
}

const KINDS =
  "the|my|this|that|note|folder|list|item|to-?do|task|event|appointment|alarm|reminder|called|please|bitte|die|den|das|meine?n?|notiz|ordner|liste";

/** True for "Delete the note Old plans, please", but not for "Delete all but Old plans". */
function ordersDeletion(message: string, what: string): boolean {
  const start = String.raw`(?:^|[.!?\n]|\b(?:please|and|then|now|(?:can|could|would) you|bitte|und|(?:kannst|könntest) du))\s*`;
  const verbs = `(?:${DELETES.join("|")}|lösche?|entferne?|vergiss)`;
  const named = String.raw`(?:(?:${KINDS})\s+)*["“„'‘]?${RegExp.escape(what)}["“”'’]?`;
  const end = String.raw`\s*(?:$|[.!?\n]|,?\s*(?:please|and|from|now|bitte|und)\b)`;
  const order = String.raw`(?:${verbs}\s+${named}|${named}\s+(?:löschen|entfernen))`;
  return new RegExp(start + order + end, "iu").test(message);
}

const ASKS =
  /(?<!\p{L})(when|what|where|who|why|how|which|whether|is|wann|was(?! (?:at|in|on|to) )|wo|wer|wie|warum|ob|welche\p{L}*|ist|quand|quel\p{L}*|où)(?!\p{L})/iu;
const REQUEST =
  /(can|could|would|will) (you|we)|(kannst|könntest|würdest) du|(können|könnten|würden) (sie|wir)|please|bitte|(peux|pourrais)-tu|tu peux|pouvez/i;

/** What a message says and orders: "Can you delete it?" is an order, "When is it?" isn't. */
function withoutQuestions(message: string): string {
  const isOrder = (text: string) => {
    const at = text.search(ASKS);
    return /[?]\s*$/.test(text) ? at < 0 && REQUEST.test(text) : at !== 0 || text.includes(",");
  };
  return message
    .split(/(?<=[.!?])\s+|\n/)
    .filter(isOrder)
    .join("\n");
}

function hasInsisted(call: ToolCall, answered: readonly AnsweredCall[]): boolean {
  return answered.some((before) => isSameCall(before.call, call) && before.result.includes(INSIST));
}

/** Asks the user. Returns the reason if the calls must not be made. */
async function whyNot(
  alike: readonly Question[],
  { hasReadStrangers }: Chat,
  { answers: { declined }, ask }: OrdersCheck,
): Promise<string | undefined> {
  if (!ask) return UNWATCHED;
  if (declined.length >= MOST_DECLINED) return UNASKED;
  const deeds = alike.map(({ loss: { deed, changes } }) => ({ deed, changes }));
  const why = hasReadStrangers ? FROM_STRANGERS : MISTAKEN;
  const text = alike[0]?.list ? `${why} ${ONE_OF_MANY}` : why;
  const title = "Let the assistant do this?";
  if (await ask({ title, deeds, text, action: "Allow", isLoss: true })) return undefined;
  declined.push(alike.map(({ loss }) => thingOf(loss)));
  return DECLINED;
}

/** What is asked before a call whose tool doesn't say what it takes away. */
function deedOf(call: ToolCall, chat: Chat, isWatched: boolean): string | undefined {
  const { name } = call.function;
  // Only a running script finds out what it would take away. The model then has to repeat the call
  // at once, because the script may be corrected later.
  const { reply: last } = chat.answered.at(-1) ?? {};
  const hasJustInsisted = hasInsisted(
    call,
    chat.answered.filter(({ reply }) => reply === last),
  );
  if (hasJustInsisted) return `${describe("run", call)}, which deletes or shortens documents`;
  const { url, query, location, prompt, script_name, content } = argumentsOf(call);
  if (name === "webfetch") {
    const address = filledText(url) ?? "";
    return mayOpen(address, chat) ? undefined : `Open ${excerpt(address, 300)}`;
  }
  // As the place for the weather, models give a whole address, with the code of the door.
  const isWeather = name.startsWith("weather_");
  if (isWebSearch(call) || isWeather) {
    const words = filledText(isWeather ? location : query) ?? "";
    return maySearch(words, chat) ? undefined : `Search the web for “${excerpt(words, 300)}”`;
  }
  const words = name.replace(/([a-z])(?=[A-Z])|-/g, "$1_").toLowerCase();
  const [, harm] = HARMFUL.exec(words) ?? [];
  if (harm && (isWatched || chat.hasReadStrangers)) return describe(harm, call);
  const script = name === "job_schedule" && filledText(script_name);
  if (script) return `Let the script “${script}” run by itself, whatever it changes or deletes`;
  // A mistake here would affect every later conversation. New events could go to a shared calendar.
  if (name === "settings_update") return describe("change the settings", call);
  if (!chat.hasReadStrangers) return undefined;
  if (SCRIPT_RUN.test(name)) return describe("run", call);
  const isSaid = isNamedIn(chat.wish, { title: filledText(content) ?? "" }, () => []);
  if (name === "memory_save" && !isSaid) return describe("remember", call);
  // A job may open the addresses in its prompt. A monthly job schedules the next one with the same
  // prompt, which the user knows.
  const task = filledText(prompt) ?? "";
  const isRisky = ADDRESS.test(task) && !chat.order.includes(task);
  return name === "job_schedule" && isRisky ? `Schedule “${task}”` : undefined;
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
  /** The newest message of the user. */
  order: string;
  /** The same without its questions. */
  wish: string;
  /** What the user has written or read in this chat. */
  known: string;
  /** Whether the model has read texts of strangers since then. */
  hasJustReadStrangers: boolean;
  answered: AnsweredCall[];
}

function chatIn({ messages, isFromStrangers = false }: OrdersCheck): Chat {
  const answered = answeredCalls(messages);
  const users = messages.filter(({ role }) => role === "user");
  const lastOrder = messages.findLastIndex(({ role }) => role === "user");
  const said = users.flatMap(({ content, sentAt }) => [content ?? "", sentAt ?? ""]);
  const strangers = answered.filter(isWrittenByStrangers);
  const hasUserWritten = !isFromStrangers || users.length !== 1;
  const order = hasUserWritten ? (users.at(-1)?.content ?? "") : "";
  const read = messages.slice(0, lastOrder).filter(({ role }) => /user|assistant/.test(role));
  return {
    order,
    wish: withoutQuestions(order),
    known: read.map(({ content }) => content).join("\n"),
    answered,
    hasReadStrangers: isFromStrangers || strangers.length > 0,
    hasJustReadStrangers: !hasUserWritten || strangers.some(({ reply }) => reply > lastOrder),
    told: messages.flatMap(toldBy),
    publicTexts: [...said, ...strangers.map(({ result }) => result)],
  };
}

function toldBy({ role, content, context }: TaskMessage): string[] {
  if (role === "user") return context?.hits.flatMap(({ title, text }) => [title, text]) ?? [];
  // The system prompt lists the memories with dashes.
  if (role === "system") return content?.match(/^- .+/gm) ?? [];
  return role === "tool" && content ? [content] : [];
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
