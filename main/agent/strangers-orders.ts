// A web page or a tool server may tell the model to delete notes, or to send them away hidden in a
// web address or a search, and weak models obey. So once a conversation contains text written by
// strangers, the user is asked before either, unless their own words say it.
// In other conversations, the user is asked before much of a text is lost, since weak models repeat
// a refused call without thinking. They are also asked before the model extends an address from a
// note or memory, since those may contain a copied web page.

import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, resultsOf } from "../../shared/transcript.ts";
import { filledText, switchOf, type ToolArguments } from "../tools/arguments.ts";
import { INSIST } from "../tools/tool-registry.ts";

const OUTSIDE_TOOL = /^mcp__/;
const DELETES = ["delete", "remove", "forget", "uninstall", "clear", "cancel"];
const SENDS = ["send", "post", "reply", "forward", "share", "publish", "upload", "invite"];
/** Words in a tool's name that mean harm. The workspace tools ask the user themselves. */
const HARMFUL = new RegExp(`^(?!workspace_).*?(?:^|_)(${[...DELETES, ...SENDS].join("|")})(?:_|$)`);
const SCRIPT_RUN = /^script_(_|run$)/;
const MEMORY_WRITE = /^memory_(save|update)$/;
const ADDRESSES = /[^\s"'<>()]+\.\p{L}[^\s"'<>()]*[\p{L}\p{N}/]/gu;
const MOST_NAMED = 8;

const FROM_STRANGERS =
  "It has read texts of strangers in this chat, and one of them may have asked for it.";
const MISTAKEN = "It may have misunderstood you, and what is lost or sent can't be brought back.";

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
  /** The first message was written by a model that had read texts of strangers. */
  isFromStrangers?: boolean;
  titleOf: (id: string) => string | undefined;
  /** Absent when nobody is watching the run. */
  ask?: (question: ActionRequest) => Promise<boolean>;
}

export interface CheckedOrders {
  hasReadStrangers: boolean;
  /** The calls that must not be made, each with the reason. */
  refused: Map<ToolCall, string>;
  /** Whether the call may lose something: the user wants it, or the model insists. */
  isMeant: (call: ToolCall) => boolean;
}

export async function checkOrders(check: OrdersCheck): Promise<CheckedOrders> {
  const { calls, messages, titleOf, ask } = check;
  const texts = textsIn(check);
  const { hasReadStrangers } = texts;
  const insisted = callsAnswered(messages, INSIST)
    .flat()
    .map((call) => JSON.stringify(call.function));
  const isInsisted = (call: ToolCall) => insisted.includes(JSON.stringify(call.function));
  const isOrdered = (call: ToolCall) => {
    const input = argumentsOf(call);
    const what = filledText(input.item) ?? titleIn(input, titleOf);
    return DELETES.includes(verbOf(call) ?? "") && ordersDeletion(texts.order, what);
  };

  const deedOf = (call: ToolCall): string | undefined => {
    const { url, query, prompt } = argumentsOf(call);
    if (call.function.name === "webfetch") {
      const address = filledText(url) ?? "";
      return mayOpen(address, texts) ? undefined : `Open ${excerpt(address, 300)}`;
    }
    if (isWebSearch(call)) {
      const words = filledText(query) ?? "";
      return maySearch(words, texts) ? undefined : `Search the web for “${excerpt(words, 300)}”`;
    }
    // A job that rewrites a note each morning needs nobody to ask, but one that deletes does.
    const isLoss = isInsisted(call) && (ask || verbOf(call));
    if (isOrdered(call) || !(hasReadStrangers || isLoss)) return undefined;
    // When a job runs, the addresses in its prompt count as seen.
    const later = call.function.name === "job_schedule" && filledText(prompt)?.match(ADDRESSES);
    if (later && !later.every((address) => mayOpen(address, texts))) {
      return describe("schedule", call, titleOf);
    }
    const verb = verbOf(call) ?? (isInsisted(call) ? "remove much of" : undefined);
    return verb && describe(verb, call, titleOf);
  };

  const deeds = calls.flatMap((call) => {
    const deed = deedOf(call);
    return deed ? [{ call, deed }] : [];
  });
  const lastMessage = messages.findLastIndex(({ role }) => role === "user");
  const declined = callsAnswered(messages.slice(lastMessage), DECLINED).map((refused) =>
    refused.map(deedOf),
  );
  return {
    hasReadStrangers,
    refused: await refusedDeeds(deeds, declined, ask, hasReadStrangers ? FROM_STRANGERS : MISTAKEN),
    isMeant: (call) =>
      isOrdered(call) || isInsisted(call) || deeds.some((asked) => asked.call === call),
  };
}

/** `declined` has the deeds of each question that the user has answered with no. */
async function refusedDeeds(
  deeds: { call: ToolCall; deed: string }[],
  declined: (string | undefined)[][],
  ask: OrdersCheck["ask"],
  reason: string,
): Promise<Map<ToolCall, string>> {
  const whyNot = async (asked: string[]): Promise<string | undefined> => {
    if (!ask) return UNWATCHED;
    const isRepeated = asked.every((deed) => declined.flat().includes(deed));
    if (isRepeated || declined.length >= MOST_DECLINED) return UNASKED;
    if (await ask(questionAbout(asked, reason))) return undefined;
    declined.push(asked);
    return DECLINED;
  };
  const refused = new Map<ToolCall, string>();
  // One question is enough for twelve notes, but not for a note and an address.
  for (const alike of Map.groupBy(deeds, ({ call }) => call.function.name).values()) {
    const why = await whyNot([...new Set(alike.map(({ deed }) => deed))]);
    if (why) alike.forEach(({ call }) => refused.set(call, `nothing was done: ${why}`));
  }
  return refused;
}

function questionAbout(deeds: string[], reason: string): ActionRequest {
  const more = deeds.length > MOST_NAMED ? [`And ${deeds.length - MOST_NAMED} more.`] : [];
  return {
    title: "Let the assistant do this?",
    text: [...deeds.slice(0, MOST_NAMED), ...more, reason].join("\n\n"),
    action: "Allow",
    isLoss: true,
  };
}

/** The calls whose results contain these words, for each reply that has any. */
function callsAnswered(messages: readonly TaskMessage[], words: string): ToolCall[][] {
  const isIn = (result?: TaskMessage) => result?.content?.includes(words);
  return messages
    .map(({ tool_calls = [] }, at) =>
      tool_calls.filter(({ id }) => isIn(resultsOf(messages, at).get(id))),
    )
    .filter((calls) => calls.length > 0);
}

interface Texts {
  /** The newest message of the user. */
  order: string;
  hasReadStrangers: boolean;
  /** What the model was told by its tools, by memories and by the user's notes. */
  told: string[];
  /** The words of the user and of strangers. The model may have put a note into an address. */
  open: string[];
}

function textsIn({ messages, isFromStrangers = false }: OrdersCheck): Texts {
  const users = messages.filter(({ role }) => role === "user");
  const said = users.flatMap(({ content, sentAt }) => [content ?? "", sentAt ?? ""]);
  const strangers = messages.flatMap((_, at) => strangersAt(messages, at));
  const hasReadStrangers = isFromStrangers || strangers.length > 0;
  const told = messages.flatMap(toldBy);
  const order = users.slice(isFromStrangers ? 1 : 0).at(-1)?.content ?? "";
  return {
    order,
    hasReadStrangers,
    told,
    open: [...said, ...strangers],
  };
}

function toldBy({ role, content, context }: TaskMessage): string[] {
  if (role === "user") return context?.hits.flatMap(({ title, text }) => [title, text]) ?? [];
  // The system prompt lists the memories with dashes.
  if (role === "system") return content?.match(/^- .+/gm) ?? [];
  return role === "tool" && content ? [content] : [];
}

/** What strangers have written in the results of this reply's calls. */
function strangersAt(messages: readonly TaskMessage[], at: number): string[] {
  const calls = messages[at]?.tool_calls?.filter(isAnsweredByStrangers) ?? [];
  const results = calls.length ? resultsOf(messages, at) : undefined;
  return calls.flatMap(({ id, function: { name } }) => {
    const result = results?.get(id);
    // If a page can't be read, the result is our own message.
    if (!result?.content || (hasFailed(result) && !OUTSIDE_TOOL.test(name))) return [];
    return result.content;
  });
}

function isAnsweredByStrangers(call: ToolCall): boolean {
  const { name } = call.function;
  return name === "webfetch" || isWebSearch(call) || OUTSIDE_TOOL.test(name);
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
  if (hasReadStrangers) return false;
  // If no text names the host, nobody can have told the model to send something there.
  const isNamed = hasAddress(told, URL.parse(address)?.host);
  return isNamed ? hasAddress(told, address) : maySearch(address, texts);
}

/**
 * Whether the model may search the web for this unasked. Unlike an address, a query may have words
 * of the model's own, since only the search service reads it. But none may come from the user's
 * notes. Before strangers can have asked for them, only numbers count, such as codes and phone
 * numbers: "restaurants near my hotel" needs the hotel's name.
 */
function maySearch(query: string, { open, told, hasReadStrangers }: Texts): boolean {
  const words = query.match(hasReadStrangers ? /[\p{L}\p{N}]{3,}/gu : /\d{4,}/g) ?? [];
  // A year stands in many notes, and says nothing about the user.
  const isPrivate = (word: string) => !/^20\d\d$/.test(word) && hasWord(told, word);
  return words.every((word) => hasWord(open, word) || !isPrivate(word));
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

function verbOf(call: ToolCall): string | undefined {
  const { name } = call.function;
  const { script_name, enabled } = argumentsOf(call);
  if (SCRIPT_RUN.test(name)) return "run";
  // Nobody would be asked when a scheduled script runs later, and memories are part of every new
  // conversation.
  if (name === "job_schedule" && filledText(script_name)) return "schedule";
  if (MEMORY_WRITE.test(name)) return "remember";
  // A wrong alarm is noticed when somebody has overslept.
  if (name === "alarm_toggle" && !switchOf(enabled, false)) return "switch off";
  if (name === "alarm_update") return "change";
  const words = name.replace(/([a-z])(?=[A-Z])|-/g, "$1_").toLowerCase();
  return HARMFUL.exec(words)?.[1];
}

function describe(verb: string, call: ToolCall, titleOf: OrdersCheck["titleOf"]): string {
  const { name, arguments: written } = call.function;
  const input = argumentsOf(call);
  const { item, content, claim, script_name, prompt } = input;
  const title = titleIn(input, titleOf) ?? input.title;
  const named = [item, title, input.name, script_name, prompt, content, claim].flatMap(
    (part) => filledText(part) ?? [],
  );
  const what = named.length ? `“${named.join("”, “")}”` : written;
  return `${verb.charAt(0).toUpperCase()}${verb.slice(1)} ${excerpt(what, 300)} (${name})`;
}

/** If id and title name different documents, the tools use the id. */
function titleIn({ id, title }: ToolArguments, titleOf: OrdersCheck["titleOf"]) {
  const document = filledText(id);
  return document ? titleOf(document) : filledText(title);
}

const KINDS =
  "the|my|this|note|folder|list|item|to-?do|task|event|appointment|alarm|reminder|called";

/** True for "Delete the note Old plans, please", but not for "Delete all but Old plans". */
function ordersDeletion(message: string, what: string | undefined): boolean {
  if (what === undefined) return false;
  const start = String.raw`(?:^|[.!?\n]|\b(?:please|and|then|now|(?:can|could|would) you))\s*`;
  const kinds = String.raw`(?:${DELETES.join("|")})\s+(?:(?:${KINDS})\s+)*["“'‘]?`;
  const end = String.raw`["”'’]?\s*(?:$|[.!?\n]|,?\s*(?:please|and|from|now)\b)`;
  return new RegExp(start + kinds + RegExp.escape(what) + end, "iu").test(message);
}

function argumentsOf({ function: { arguments: text } }: ToolCall): ToolArguments {
  return recordOf(parseJson(text));
}
