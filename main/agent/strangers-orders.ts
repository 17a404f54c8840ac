// A web page or a tool server may tell the model to delete notes, or to send them away hidden in a
// web address, and weak models obey. So once a conversation contains text written by strangers, the
// user is asked before either.
// In other conversations, the user is asked before much of a text is lost, since weak models repeat
// a refused call without thinking. They are also asked before the model extends an address from a
// note or memory, since those may contain a copied web page. One question covers all calls of a
// reply, and a "no" counts until the user writes again.

import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, resultsOf } from "../../shared/transcript.ts";
import { filledText, type ToolArguments } from "../tools/arguments.ts";

const OUTSIDE_TOOL = /^mcp__/;
const WEB_TOOL = /^web(fetch|search)$/;
/** Words in a tool's name that mean harm. The workspace tools ask the user themselves. */
const HARMFUL =
  /^(?!workspace_).*?(?:^|_)(delete|remove|forget|uninstall|clear|cancel|send|post|reply|forward|share|publish|upload|invite)(?:_|$)/;
const SCRIPT_RUN = /^script_(_|run$)/;
const MEMORY_WRITE = /^memory_(save|update)$/;
const ALARM_CHANGE = /^alarm_(update|toggle)$/;
const MOST_NAMED = 8;

const FROM_STRANGERS =
  "It has read texts of strangers in this chat, and one of them may have asked for it.";
const MISTAKEN = "It may have misunderstood you, and what is lost or sent can't be brought back.";

const DECLINED = "the user did not agree";

/** What strangers have written in this conversation. */
export function textsOfStrangers(messages: readonly TaskMessage[]): string[] {
  return messages.flatMap((message, at) => {
    const calls = message.tool_calls?.filter(isAnsweredByStrangers) ?? [];
    const results = calls.length ? resultsOf(messages, at) : undefined;
    return calls.flatMap(({ id, function: { name } }) => {
      const result = results?.get(id);
      // If a page can't be read, the result is our own message.
      if (!result?.content || (hasFailed(result) && !OUTSIDE_TOOL.test(name))) return [];
      return result.content;
    });
  });
}

function isAnsweredByStrangers(call: ToolCall): boolean {
  const { name } = call.function;
  if (name === "search") return argumentsOf(call).scope === "web";
  return WEB_TOOL.test(name) || OUTSIDE_TOOL.test(name);
}

export interface OrdersCheck {
  calls: readonly ToolCall[];
  messages: readonly TaskMessage[];
  hasReadStrangers: boolean;
  /** Whether the model repeats a call that was refused because something would be lost. */
  isInsisted: (call: ToolCall) => boolean;
  titleOf: (id: string) => string | undefined;
  /** Absent when nobody is watching the run. */
  ask: ((question: ActionRequest) => Promise<boolean>) | undefined;
}

/** The calls that must not be made, each with the reason. */
export async function refusedOrders(check: OrdersCheck): Promise<Map<ToolCall, string>> {
  const { calls, messages, hasReadStrangers, ask } = check;
  const told = textsOf(messages, "system", "tool");
  // What the model wrote doesn't count, as it may have put a note into the address.
  const seen = [
    ...textsOf(messages, "user"),
    ...(hasReadStrangers ? textsOfStrangers(messages) : told),
  ];
  // If no text names the host, nobody can have told the model to send something there.
  const isFree = (address: string) =>
    holds(seen, address) || (!hasReadStrangers && !holds(told, URL.parse(address)?.host));
  const harmful = calls.flatMap((call) => {
    const deed = deedOf(call, isFree, check);
    return deed ? [{ call, deed }] : [];
  });
  if (harmful.length === 0) return new Map();

  const refuse = (why: string) =>
    new Map(harmful.map(({ call }) => [call, `nothing was done: ${why}`]));
  if (!ask) {
    return refuse(
      "nobody watches this run, and a text that it has read may have asked for it. Tell the user, who can ask for it in a chat",
    );
  }
  const asked = messages.findLastIndex(({ role }) => role === "user");
  const isDeclined = messages.slice(asked).some(({ content }) => content?.includes(DECLINED));
  const deeds = [...new Set(harmful.map(({ deed }) => deed))];
  const more = deeds.length > MOST_NAMED ? [`And ${deeds.length - MOST_NAMED} more.`] : [];
  const isAgreed =
    !isDeclined &&
    (await ask({
      title: "Let the assistant do this?",
      text: [
        ...deeds.slice(0, MOST_NAMED),
        ...more,
        hasReadStrangers ? FROM_STRANGERS : MISTAKEN,
      ].join("\n\n"),
      action: "Allow",
      isLoss: true,
    }));
  return isAgreed ? new Map() : refuse(`${DECLINED}. Go on without it`);
}

/** What the user would be asked about this call; undefined if it is harmless. */
function deedOf(
  call: ToolCall,
  isFree: (address: string) => boolean,
  { hasReadStrangers, isInsisted, titleOf, ask }: OrdersCheck,
): string | undefined {
  const { name } = call.function;
  const input = argumentsOf(call);
  if (name === "webfetch") {
    const address = filledText(input.url) ?? "";
    return isFree(address) ? undefined : `Open ${excerpt(address, 300)}`;
  }
  // A job that rewrites a note each morning has nobody to ask.
  if (!hasReadStrangers && !(isInsisted(call) && ask)) return undefined;
  const verb = verbOf(name, input) ?? (isInsisted(call) ? "remove much of" : undefined);
  if (!verb) return undefined;
  // If id and title name different documents, the tools use the id.
  const title = titleOf(filledText(input.id) ?? "") ?? filledText(input.title);
  const { item, content, claim, script_name } = input;
  const named = [item, title, input.name, script_name, content, claim].flatMap(
    (part) => filledText(part) ?? [],
  );
  const what = named.length ? `“${named.join("”, “")}”` : call.function.arguments;
  return `${verb.charAt(0).toUpperCase()}${verb.slice(1)} ${excerpt(what, 300)} (${name})`;
}

function verbOf(name: string, input: ToolArguments): string | undefined {
  if (SCRIPT_RUN.test(name)) return "run";
  // Nobody would be asked when a scheduled script or job runs later. Memories are part of every new
  // conversation, and an alarm that was switched off is noticed when somebody has overslept.
  if (name === "job_schedule" && filledText(input.script_name)) return "schedule";
  if (MEMORY_WRITE.test(name)) return "remember";
  if (ALARM_CHANGE.test(name)) return "change";
  const words = name.replace(/([a-z])(?=[A-Z])|-/g, "$1_").toLowerCase();
  return HARMFUL.exec(words)?.[1];
}

function textsOf(messages: readonly TaskMessage[], ...roles: TaskMessage["role"][]): string[] {
  return messages.flatMap(({ role, content }) => (content && roles.includes(role) ? content : []));
}

/**
 * Whether one of the texts contains the address. Users write "museum.example" without the beginning
 * and the last slash, and nothing can be hidden in these.
 */
function holds(texts: readonly string[], address: string | undefined): boolean {
  const bare = address?.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  return bare !== undefined && texts.some((text) => text.includes(bare));
}

function argumentsOf({ function: { arguments: text } }: ToolCall): ToolArguments {
  return recordOf(parseJson(text));
}
