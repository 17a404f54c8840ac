// Decides when the user is asked before the assistant does something. Weak models delete what nobody
// meant, and obey a web page that tells them to.
// - What this chat has made may go again. So may one small thing that the user's newest message names
//   in any language: a to-do, a list item, one date of an event, an alarm (also by its time).
// - Anything larger is asked about: a note (unless the message orders just that), a series or all its
//   times, a memory, much of a text. Each tool says itself what it would take, see
//   `main/tools/loss.ts`.
// - Texts of strangers can't act. Once the chat has read one, whatever could harm or send is asked
//   about, and so are addresses that were neither seen nor put together from words that were. Until
//   the user writes again, a change counts like a small loss, unless it only adds to a text or a list.
// - Nobody can be asked while a job runs. It may rewrite texts, but takes away only what its prompt
//   names, and nothing that a stranger's text may have put there. The user is asked before a script
//   can run by itself.
// - Other people get something new to read only if the message has the whole name of the folder, tag
//   or calendar that they share, or the user agrees.
// One question is for all alike calls of a reply, and a yes to a small loss counts until the user
// writes again.

import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, resultsOf } from "../../shared/transcript.ts";
import { filledText, type ToolArguments } from "../tools/arguments.ts";
import { isNamedIn } from "../tools/closest-titles.ts";
import { INSIST, type Loss } from "../tools/loss.ts";
import { isSameCall } from "../tools/tool-registry.ts";

const OUTSIDE_TOOL = /^mcp__/;
const DELETES = ["delete", "remove", "forget", "uninstall", "clear", "cancel"];
const SENDS = ["send", "post", "reply", "forward", "share", "publish", "upload", "invite"];
/** Words in a tool's name that mean harm. The workspace tools ask the user themselves. */
const HARMFUL = new RegExp(`^(?!workspace_).*?(?:^|_)(${[...DELETES, ...SENDS].join("|")})(?:_|$)`);
const SCRIPT_RUN = /^script_(_|run$)/;
/** Their results begin with the id of what they have made. */
const MAKES = /_(create|save|schedule|start)$|^todo_add$/;
const FILLS_LIST = /^list_(add|create)$/;
const ADDRESS = /\S\.\p{L}{2}/u;
const MOST_NAMED = 8;

const FROM_STRANGERS =
  "It has read texts of strangers in this chat, and one of them may have asked for it.";
const MISTAKEN = "It may have misunderstood you.";
/** Many models take ten items from a list one by one. */
const ONE_OF_MANY = "If you allow it, it may do the same to others until you write again.";

const DECLINED = "the user did not agree to this. Go on without it";
const UNASKED =
  "the user has said no before, and was not asked again. Go on without it, and tell them";
/** After so many refusals, the user isn't asked again until they write. */
const MOST_DECLINED = 3;
const UNWATCHED =
  "nobody watches this run, so nobody can be asked. Tell the user, who can ask for it in a chat";

export interface OrdersCheck {
  calls: readonly ToolCall[];
  messages: readonly TaskMessage[];
  isFromStrangers?: boolean;
  /** What the call's tool says; "unsaid" where it doesn't. */
  lossOf: (call: ToolCall, hasReadStrangers: boolean) => Loss | "unsaid" | undefined;
  answers: Answers;
  /** Absent when nobody is watching the run. */
  ask?: (question: ActionRequest) => Promise<boolean>;
}

/** What the user has answered since they wrote. */
export interface Answers {
  /** The tools whose small losses they have allowed. */
  allowed: Set<string>;
  /** The deeds in each question that they have declined. */
  declined: string[][];
}

export interface CheckedOrders {
  hasReadStrangers: boolean;
  mayOpen: (address: string) => boolean;
  /** The calls that must not be made, each with the reason. */
  refused: Map<ToolCall, string>;
  /** The calls that may take something away. */
  meant: Set<ToolCall>;
}

export async function checkOrders(check: OrdersCheck): Promise<CheckedOrders> {
  const { calls, messages, lossOf, answers, ask } = check;
  const answered = answeredCalls(messages);
  const texts = textsIn(check, answered);
  const { order, hasReadStrangers, hasJustRead } = texts;

  /** What the user is asked, if anything, or whether the call may take something away unasked. */
  const judge = (call: ToolCall): { deed?: string; isSmall?: boolean; isMeant?: boolean } => {
    const loss = lossOf(call, hasJustRead);
    if (!loss) return {};
    const insisted = answered.filter(
      (before) => isSameCall(before.call, call) && before.result.includes(INSIST),
    );
    if (loss === "unsaid") {
      // Only a script that has begun to run knows what it would take. Later it may have been mended.
      return insisted.some(({ reply }) => reply === answered.at(-1)?.reply)
        ? { deed: `${describe("run", call)}, which deletes or shortens documents` }
        : { deed: deedOf(call, texts, ask !== undefined) };
    }
    const { deed, title, time, others = () => [], isLarge, isChange, isShared, hint } = loss;
    const item = loss.item ?? filledText(argumentsOf(call).item);
    const isNamed = [title, item].some((name) => {
      if (name === undefined) return false;
      if (isShared) return order.toLowerCase().includes(name.toLowerCase());
      return isLarge
        ? ordersDeletion(order, name)
        : isNamedIn(order, { title: name, time }, others);
    });
    if (isNamed || isMadeIn(answered, loss.id, item)) return { isMeant: true };
    // The tool first tells the model what it may have meant instead.
    if (hint && !insisted.length) return {};
    if (isChange && !ask && !hasJustRead) return { isMeant: true };
    const isSmall = title !== undefined && !isLarge && !isShared;
    return isSmall && answers.allowed.has(call.function.name)
      ? { isMeant: true }
      : { deed, isSmall };
  };

  const whyNot = async (deeds: string[], isSmall: boolean): Promise<string | undefined> => {
    const { declined } = answers;
    if (!ask) return UNWATCHED;
    const isRepeated = deeds.every((deed) => declined.flat().includes(deed));
    if (isRepeated || declined.length >= MOST_DECLINED) return UNASKED;
    const reason = hasReadStrangers ? FROM_STRANGERS : MISTAKEN;
    if (await ask(questionAbout(deeds, isSmall ? `${reason} ${ONE_OF_MANY}` : reason))) return;
    declined.push(deeds);
    return DECLINED;
  };

  const judged = calls.map((call) => ({ call, isSmall: false, ...judge(call) }));
  const meant = new Set(judged.flatMap(({ call, isMeant }) => (isMeant ? call : [])));
  const refused = new Map<ToolCall, string>();
  const questions = judged.flatMap(({ deed, ...rest }) => (deed ? { deed, ...rest } : []));
  // One question is enough for twelve notes, but not for a note and an address.
  const kindOf = ({ call, isSmall }: (typeof questions)[number]) => call.function.name + isSmall;
  for (const alike of Map.groupBy(questions, kindOf).values()) {
    const { call: first, isSmall } = alike[0]!;
    const no = await whyNot([...new Set(alike.map(({ deed }) => deed))], isSmall);
    if (!no && isSmall) answers.allowed.add(first.function.name);
    for (const { call } of alike) {
      if (no) refused.set(call, `nothing was done: ${no}`);
      else meant.add(call);
    }
  }
  return {
    hasReadStrangers: hasJustRead,
    mayOpen: (address) => mayOpen(address, texts),
    refused,
    meant,
  };
}

/** What is asked before a call whose tool doesn't say what it takes away. */
function deedOf(call: ToolCall, texts: Texts, isWatched: boolean): string | undefined {
  const { name } = call.function;
  const { url, query, prompt, script_name } = argumentsOf(call);
  if (name === "webfetch") {
    const address = filledText(url) ?? "";
    return mayOpen(address, texts) ? undefined : `Open ${excerpt(address, 300)}`;
  }
  if (isWebSearch(call)) {
    const words = filledText(query) ?? "";
    return maySearch(words, texts) ? undefined : `Search the web for “${excerpt(words, 300)}”`;
  }
  const words = name.replace(/([a-z])(?=[A-Z])|-/g, "$1_").toLowerCase();
  const [, harm] = HARMFUL.exec(words) ?? [];
  if (harm && (isWatched || texts.hasReadStrangers)) return describe(harm, call);
  const script = name === "job_schedule" && filledText(script_name);
  if (script) return `Let the script “${script}” run by itself, whatever it changes or deletes`;
  // A mistake would count in every later conversation, like a calendar that others read.
  if (name === "settings_update") return describe("change the settings", call);
  if (!texts.hasReadStrangers) return undefined;
  if (SCRIPT_RUN.test(name)) return describe("run", call);
  if (name === "memory_save") return describe("remember", call);
  // A job may open what its prompt names. A monthly one schedules the next with its own prompt.
  const order = filledText(prompt) ?? "";
  const isRisky = ADDRESS.test(order) && !texts.order.includes(order);
  return name === "job_schedule" && isRisky ? `Schedule “${order}”` : undefined;
}

function questionAbout(deeds: string[], why: string): ActionRequest {
  const more = deeds.length > MOST_NAMED ? [`And ${deeds.length - MOST_NAMED} more.`] : [];
  // The window shows it all in one paragraph.
  const named = deeds.slice(0, MOST_NAMED).map((deed) => `${deed}.`);
  return {
    title: "Let the assistant do this?",
    text: [...named, ...more, why].join(" "),
    action: "Allow",
    isLoss: true,
  };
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

interface Texts {
  /** The newest message of the user. */
  order: string;
  hasReadStrangers: boolean;
  /** Since the user wrote. */
  hasJustRead: boolean;
  /** What the model was told by its tools, by memories and by the user's notes. */
  told: string[];
  /**
   * What others may know: the words of the user and of strangers. What the model wrote isn't among
   * them, as it may have put a note into an address.
   */
  open: string[];
}

function textsIn(check: OrdersCheck, answered: readonly AnsweredCall[]): Texts {
  const { messages, isFromStrangers: isJobOfTheirs = false } = check;
  const users = messages.filter(({ role }) => role === "user");
  const lastOrder = messages.findLastIndex(({ role }) => role === "user");
  const said = users.flatMap(({ content, sentAt }) => [content ?? "", sentAt ?? ""]);
  const strangers = answered.filter(isFromStrangers);
  const isTheirs = isJobOfTheirs && users.length === 1;
  return {
    order: isTheirs ? "" : (users.at(-1)?.content ?? ""),
    hasReadStrangers: isJobOfTheirs || strangers.length > 0,
    hasJustRead: isTheirs || strangers.some(({ reply }) => reply > lastOrder),
    told: messages.flatMap(toldBy),
    open: [...said, ...strangers.map(({ result }) => result)],
  };
}

function toldBy({ role, content, context }: TaskMessage): string[] {
  if (role === "user") return context?.hits.flatMap(({ title, text }) => [title, text]) ?? [];
  // The system prompt lists the memories with dashes.
  if (role === "system") return content?.match(/^- .+/gm) ?? [];
  return role === "tool" && content ? [content] : [];
}

function isFromStrangers({ call, result }: AnsweredCall): boolean {
  const { name } = call.function;
  // If a page can't be read, the result is our own message.
  const isWeb = name === "webfetch" || isWebSearch(call);
  return OUTSIDE_TOOL.test(name) || (isWeb && !hasFailed({ content: result }));
}

function isWebSearch(call: ToolCall): boolean {
  const { name } = call.function;
  return (
    name === "websearch" || (name === "search" && filledText(argumentsOf(call).scope) === "web")
  );
}

function mayOpen(address: string, texts: Texts): boolean {
  const { open, told, hasReadStrangers } = texts;
  if (hasAddress(open, address)) return true;
  // If no text names the domain, nobody can have told the model to send something there.
  const domain = URL.parse(address)?.hostname.split(".").slice(-2).join(".");
  const isNamed = !domain || hasAddress(told, domain);
  if (!hasReadStrangers) return isNamed ? hasAddress(told, address) : maySearch(address, texts);
  const added = address.replace(/^https?:\/\/(www\.)?/i, "").replace(domain ?? "", "");
  // Long words that the user or strangers have written carry nothing out of the user's notes.
  const isHarmless = (word: string) => /^\p{L}{3,}$/u.test(word) && hasWord(open, word);
  const words = added.match(/[\p{L}\p{N}]+/gu) ?? [];
  return words.every((word) => isHarmless(word) || !(isNamed || hasWord(told, word)));
}

/** Words of four letters and more, with any signs inside, like a phone number or "river-9". */
const LONG_WORDS = /[\p{L}\p{N}](?:[._-]?[\p{L}\p{N}]){3,}/gu;
const DATE = /^20\d\d(-?\d\d)*$/;

/**
 * Whether the model may search the web for this unasked. Only the search service reads it, so it may
 * name the user's hotel, but no code or phone number from their notes.
 */
function maySearch(query: string, texts: Texts): boolean {
  const [open, told] = [texts.open, texts.told].map((all) => all.flatMap(withJoinedNumbers));
  const words = withJoinedNumbers(query).flatMap((text) => text.match(LONG_WORDS) ?? []);
  const codes = words.filter((word) => /\d/.test(word) && !DATE.test(word));
  return !codes.some((code) => hasWord(told!, code) && !hasWord(open!, code));
}

/** A number like "882 114 06" is also known as "88211406". */
function withJoinedNumbers(text: string): string[] {
  return [text, text.replace(/(?<=\d)[ /-]+(?=\d)/g, "")];
}

/** Users leave out the beginning and the last slash, and nothing can be hidden in these. */
function hasAddress(texts: readonly string[], address: string | undefined): boolean {
  const bare = address?.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  return bare !== undefined && texts.some((text) => text.includes(bare));
}

/** Whether one of the texts contains the word, other than as the name of a field. */
function hasWord(texts: readonly string[], word: string): boolean {
  const start = String.raw`(?<=^|[^\p{L}\p{N}]|\\[nrt])`;
  const end = String.raw`(?![\p{L}\p{N}]|":)`;
  const whole = new RegExp(start + RegExp.escape(word) + end, "iu");
  return texts.some((text) => whole.test(text));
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

/** Whether this conversation has made what it is about to take away. */
function isMadeIn(answered: readonly AnsweredCall[], id?: string, item?: string): boolean {
  return answered.some(({ call: { function: made }, result }) => {
    if (hasFailed({ content: result })) return false;
    return item
      ? FILLS_LIST.test(made.name) && made.arguments.includes(JSON.stringify(item))
      : id && MAKES.test(made.name) && result.startsWith(`{"id":"${id}"`);
  });
}

const KINDS =
  "the|my|this|that|note|folder|list|item|to-?do|task|event|appointment|alarm|reminder|called";

/** True for "Delete the note Old plans, please", but not for "Delete all but Old plans". */
function ordersDeletion(message: string, what: string): boolean {
  const start = String.raw`(?:^|[.!?\n]|\b(?:please|and|then|now|(?:can|could|would) you))\s*`;
  const kinds = String.raw`(?:${DELETES.join("|")})\s+(?:(?:${KINDS})\s+)*["“'‘]?`;
  const end = String.raw`["”'’]?\s*(?:$|[.!?\n]|,?\s*(?:please|and|from|now)\b)`;
  return new RegExp(start + kinds + RegExp.escape(what) + end, "iu").test(message);
}

function argumentsOf({ function: { arguments: text } }: ToolCall): ToolArguments {
  return recordOf(parseJson(text));
}
