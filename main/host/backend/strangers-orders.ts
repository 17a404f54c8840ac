// A web page or a tool server may tell the model to delete notes or to send them away inside an
// address, and weak models obey. Once a conversation holds such a text, the user is asked first.

import type { TaskMessage, ToolCall } from "../../../shared/agent.ts";
import type { UserQuestion } from "../../../shared/grants.ts";
import { parseJson, recordOf } from "../../../shared/json.ts";
import { excerpt } from "../../../shared/text.ts";
import { resultsOf } from "../../../shared/transcript.ts";
import { textOf } from "../../tools/arguments.ts";

const BY_STRANGERS = /^(webfetch|websearch|mcp__)/;
const DELETES = /(^|[_-])(delete|remove|forget|uninstall|clear)/;

export interface OrdersGuard {
  messagesOf: (taskId: string) => TaskMessage[];
  /** Absent for a scheduled run, which nobody watches. */
  ask?: (question: UserQuestion) => Promise<boolean>;
}

/** Why the call must not be made; undefined when it may. */
export async function refusalOf(
  call: ToolCall,
  taskId: string,
  { messagesOf, ask }: OrdersGuard,
): Promise<string | undefined> {
  const { name } = call.function;
  const input = recordOf(parseJson(call.function.arguments));
  const address = name === "webfetch" ? (textOf(input.url) ?? "").trim() : undefined;
  if (address === undefined && !DELETES.test(name)) return undefined;

  const messages = messagesOf(taskId);
  const read = messages.flatMap((message, at) => {
    const calls = message.tool_calls?.filter((made) => BY_STRANGERS.test(made.function.name));
    const results = calls?.length ? resultsOf(messages, at) : undefined;
    return calls?.flatMap(({ id }) => results?.get(id)?.content ?? []) ?? [];
  });
  if (read.length === 0) return undefined;
  // Not what the model wrote: it may have put a note into the address there.
  const said = messages.flatMap(({ role, content }) => (role === "user" && content ? content : []));
  if (address && [...said, ...read].some((text) => text.includes(address))) return undefined;

  const what = address ?? `${name} ${textOf(input.title) ?? textOf(input.id) ?? ""}`.trim();
  const isAgreed = await ask?.({
    title: address ? "Open this address?" : "Let the assistant delete this?",
    text: `${excerpt(what, 300)}. The assistant has read texts of strangers in this chat, and one of them may have asked for it.`,
    action: address ? "Open" : "Delete",
    isLoss: true,
  });
  if (isAgreed) return undefined;
  return ask
    ? "nothing was done: the user did not agree. Go on without it"
    : "nothing was done: a scheduled run that has read a stranger's text may not do this. Tell the user, who can ask for it in a chat";
}
