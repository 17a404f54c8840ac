// Explains to the user and the model why a tool server can't be used. The errors of the client
// library have only numbers and the server's answer, which may be a whole web page.

import { isRecord } from "../../shared/json.ts";
import { errorText } from "../lib/errors.ts";

const LONGEST_ANSWER = 300;

const NO_TOOL_SERVER = "There is no tool server at this address";
const REFUSED = "The server refuses the sign-in";
const OTHER_KEY = "To give another key, remove the connection and add it again";
const BY_STATUS: Record<number, string> = {
  401: REFUSED,
  403: REFUSED,
  404: NO_TOOL_SERVER,
  405: NO_TOOL_SERVER,
  429: "The server asks to be called less often",
};

export function serverFailureText(error: unknown): string {
  // If an answer has the wrong form, the library lists every broken rule, which may fill pages.
  if (isRecord(error) && Array.isArray(error.issues)) error = new SyntaxError();
  if (error instanceof SyntaxError) return "The server's answer doesn't have the form of one";
  const message = errorText(error);
  const text = message.replace(/^((MCP error -?\d+|Streamable HTTP error|SSE error|Error): )+/, "");
  if (/^(terminated|Connection closed)$/.test(text)) return "The server ended the connection";
  if (text === "Request timed out") return "The server didn't answer in time";
  // This text comes from the server itself, with its own error number.
  if (message.startsWith("MCP error ")) return text;
  // One of the transports repeats the error that caused this one.
  if (text.startsWith("Couldn't reach ")) return text.replace(/: TypeError: .*/s, "");
  const [, target] = /Redirect to (\S+) not followed/.exec(text) ?? [];
  if (target) return `The server sends on to ${target}. Connect to that address if you trust it`;
  const [, contentType] = /^Unexpected content type: (.*)/.exec(text) ?? [];
  if (contentType)
    return `${NO_TOOL_SERVER}: what comes is ${contentType === "null" ? "empty" : contentType}`;

  const status = statusOf(error, text);
  if (!status) return text;
  const answer = text.replace(/^Error POSTing to endpoint[^:]*: /, "").trim();
  const isReadable = answer !== "" && answer !== text.trim() && !answer.startsWith("<");
  const reason = status < 300 ? NO_TOOL_SERVER : (BY_STATUS[status] ?? "The server has a problem");
  const details = isReadable ? `: ${answer.slice(0, LONGEST_ANSWER)}` : "";
  const advice = reason === REFUSED ? `. ${OTHER_KEY}` : "";
  return `${reason} (HTTP ${status})${details}${advice}`;
}

/** The HTTP status. One transport has it as a field, the other only in its message. */
function statusOf(error: unknown, text: string): number | undefined {
  const code = isRecord(error) ? error.code : undefined;
  if (typeof code === "number" && code >= 100) return code;
  const [, status] =
    /\(HTTP (\d+)\)|^Non-200 status code \((\d+)\)/.exec(text)?.filter(Boolean) ?? [];
  return status ? Number(status) : undefined;
}
