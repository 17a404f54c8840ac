// A web page or a tool server may tell the model to delete notes, or to send them away inside an
// address, and weak models obey. Once a conversation holds such a text, the user is asked before
// either. In any other they are asked before much of a text is lost, since weak models repeat a
// refused call without a thought, and before the model adds to an address that stands in a note or
// a memory, since those may hold such a page. One question is for all calls of a reply, and a "no"
// holds until the user writes again.

import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, resultsOf } from "../../shared/transcript.ts";
import { filledText, type ToolArguments } from "../tools/arguments.ts";

const OUTSIDE_TOOL = /^mcp__/;
const WEB_TOOL = /^web(fetch|search)$/;
/** As words of a tool's name. Workspace tools ask the user themselves. */
const HARMFUL =
  /^(?!workspace_).*?(?:^|_)(delete|remove|forget|uninstall|clear|cancel|send|post|reply|forward|share|publish|upload|invite)(?:_|$)/;
const SCRIPT_RUN = /^script_(_|run$)/;
const MEMORY_WRITE = /^memory_(save|update)$/;
const MOST_NAMED = 8;

const FROM_STRANGERS =
  "It has read texts of strangers in this chat, and one of them may have asked for it.";
const MISTAKEN = "It may have misunderstood you, and what is lost or sent can't be brought back.";

const DECLINED = "the user did not agree";

/** What strangers have written, as far as the conversation holds it. */
export function textsOfStrangers(messages: readonly TaskMessage[]): string[] {
  return messages.flatMap((message, at) => {
    const calls = message.tool_calls?.filter(isAnsweredByStrangers) ?? [];
    const results = calls.length ? resultsOf(messages, at) : undefined;
    return calls.flatMap(({ id, function: { name } }) => {
      const result = results?.get(id);
      // That a page can't be read we say ourselves.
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
  /** The model makes a call again that was refused since something would be lost. */
  isInsisted: (call: ToolCall) => boolean;
  titleOf: (id: string) => string | undefined;
  /** Absent for a run that nobody watches. */
  ask: ((question: ActionRequest) => Promise<boolean>) | undefined;
}

/** Why some of the calls must not be made. */
export async function refusedOrders(check: OrdersCheck): Promise<Map<ToolCall, string>> {
  const { calls, messages, hasReadStrangers, ask } = check;
  const told = textsOf(messages, "system", "tool");
  // Not what the model wrote: it may have put a note into the address there.
  const seen = [
    ...textsOf(messages, "user"),
    ...(hasReadStrangers ? textsOfStrangers(messages) : told),
  ];
  // Nobody can have told the model to write to a host that no text names.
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

/** What the user would be asked about; undefined for a harmless call. */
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
  // A job that writes a note anew each morning has nobody to ask.
  if (!hasReadStrangers && !(isInsisted(call) && ask)) return undefined;
  const verb = verbOf(name, input) ?? (isInsisted(call) ? "remove much of" : undefined);
  if (!verb) return undefined;
  // The tools go by the id where the two differ.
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
  // What they do later nobody would be asked about. Memories open each new conversation.
  if (name === "job_schedule" && filledText(input.script_name)) return "schedule";
  if (MEMORY_WRITE.test(name)) return "remember";
  const words = name.replace(/([a-z])(?=[A-Z])|-/g, "$1_").toLowerCase();
  return HARMFUL.exec(words)?.[1];
}

function textsOf(messages: readonly TaskMessage[], ...roles: TaskMessage["role"][]): string[] {
  return messages.flatMap(({ role, content }) => (content && roles.includes(role) ? content : []));
}

/** "museum.example" is what the user writes, and nothing can be hidden in the difference. */
function holds(texts: readonly string[], address: string | undefined): boolean {
  const bare = address?.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  return bare !== undefined && texts.some((text) => text.includes(bare));
}

function argumentsOf({ function: { arguments: text } }: ToolCall): ToolArguments {
  return recordOf(parseJson(text));
}
