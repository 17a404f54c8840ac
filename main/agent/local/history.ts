// Converts the messages of a request for the on-device runtime, which keeps a tool call and its
// result together in the model's turn.

import type { ChatHistoryItem, ChatModelFunctions, ChatModelResponse } from "node-llama-cpp";
import { parseJson } from "../../../shared/json.ts";
import { resultsOf } from "../../../shared/transcript.ts";
import type { ChatTool } from "../../tools/tool-registry.ts";
import type { ProviderMessage } from "../types.ts";
import { toGrammarSchema } from "./grammar-schema.ts";

const IMAGE_NOTE = "[an image was attached — this on-device model cannot see images]";

/**
 * A tool message gets no entry of its own: no branch matches its role, and responseOf puts its
 * content beside the call it answers.
 */
export function toHistory(messages: ProviderMessage[]): ChatHistoryItem[] {
  const history: ChatHistoryItem[] = [];
  for (const [position, message] of messages.entries()) {
    const text = contentText(message.content);
    const before = history.at(-1);
    // A run of system messages becomes one entry, so "a" followed by "b" is stored as "a\n\nb".
    if (message.role === "system" && before?.type === "system") {
      history[history.length - 1] = { type: "system", text: `${textOf(before)}\n\n${text}` };
    } else if (message.role === "system" || message.role === "user") {
      history.push({ type: message.role, text });
    } else if (message.role === "assistant") {
      history.push({ type: "model", response: responseOf(messages, position, text) });
    }
  }
  return history;
}

function textOf({ text }: { text: unknown }): string {
  return text as string;
}

function responseOf(
  messages: ProviderMessage[],
  position: number,
  text: string,
): ChatModelResponse["response"] {
  // The position goes along because ids may repeat: turns that all use "call_0" still get their
  // own results.
  const results = resultsOf(messages, position);
  // Empty arguments become {}. A call without a result gets null, which contentOf returns for the
  // absent message and parseLoose passes on.
  const calls = (messages[position]?.tool_calls ?? []).map((call) => ({
    type: "functionCall" as const,
    name: call.function.name,
    params: call.function.arguments === "" ? {} : parseLoose(call.function.arguments),
    result: parseLoose(contentOf(results.get(call.id))),
  }));
  // Empty text is left out, so a turn that does nothing but call tools holds no blank string.
  return text === "" ? calls : [text, ...calls];
}

function contentOf(message: ProviderMessage | undefined): string | null {
  return message ? contentText(message.content) : null;
}

/**
 * Null content gives "". Parts are joined with line breaks, and a part that isn't text becomes the
 * note.
 */
export function contentText(content: ProviderMessage["content"]): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content.map((part) => (part.type === "text" ? part.text : IMAGE_NOTE)).join("\n");
}

/**
 * Text that isn't JSON stays a string, like "plain". The check is for undefined, so a parsed null,
 * 0 or false is kept.
 */
function parseLoose(text: string | null): unknown {
  const value = text === null ? null : parseJson(text);
  return value === undefined ? text : value;
}

/** Undefined without tools; the runtime then writes plain text. */
export function toFunctions(tools: ChatTool[] | undefined): ChatModelFunctions | undefined {
  if (!tools?.length) return undefined;
  return Object.fromEntries(
    tools.map(({ function: { name, description, parameters } }) => [
      name,
      { ...(description && { description }), params: toGrammarSchema(parameters) },
    ]),
  );
}
